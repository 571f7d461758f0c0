// Every type that the component offers, in the order in which the host is told.
#include "type_table.h"

#include "candidate_models/ink/model.h"
#include "candidate_models/lam_alef_candidates.h"
#include "candidate_models/terminal_label_candidates.h"
#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/alphabetic_mixed/classifier.h"
#include "classifiers/composite/composite.h"
#include "classifiers/ideographic_ink/classifier.h"
#include "classifiers/ideographic_mixed/classifier.h"
#include "classifiers/segment/classifier.h"
#include "classifiers/typed_text_classifier.h"
#include "core/object/class_kit.h"
#include "core/task_runner.h"
#include "decoders/two_pass_decoder.h"
#include "engines/features/quick_feature_stage.h"
#include "engines/features/thorough_feature_stage.h"
#include "engines/images/image_ink_tracer.h"
#include "engines/images/ink_rasterizer.h"
#include "engines/images/raster_feature_stage.h"
#include "engines/matching/ink_box_quantizer.h"
#include "engines/matching/stroke_resampler.h"
#include "engines/networks/packed_weight_blob.h"
#include "engines/networks/weight_matrix_set.h"
#include "graphs/grammar_cursor_graph.h"
#include "graphs/graph_union.h"
#include "graphs/label_mapped_graph.h"
#include "graphs/options/ligature_graph.h"
#include "graphs/options/lookahead_graph.h"
#include "graphs/spelling/arabic_form_graph.h"
#include "graphs/spelling/german_transliteration_graph.h"
#include "graphs/spelling/other_case_graph.h"
#include "graphs/spelling/transition_table_graph.h"
#include "graphs/spelling/variant_ring_graph.h"
#include "graphs/spelling/word_end_joiner_graph.h"
#include "hypothesis_models/cutters/stroke_segment_model.h"
#include "hypothesis_models/key_point_model.h"
#include "hypothesis_models/recutting_model.h"
#include "hypothesis_models/regrouping_model.h"
#include "hypothesis_models/slice_model.h"
#include "hypothesis_models/special_label_model.h"
#include "hypothesis_models/stroke_geometry_model.h"
#include "hypothesis_models/stroke_pair_model.h"
#include "hypothesis_models/stroke_stats_model.h"
#include "hypothesis_models/turning_point_model.h"
#include "hypothesis_models/views/lam_alef_model_view.h"
#include "hypothesis_models/views/special_label_model_view.h"
#include "hypothesis_models/whole_stroke_model.h"
#include "ink/analysis/detectors/crossing_detector.h"
#include "ink/analysis/detectors/double_strike_detector.h"
#include "ink/analysis/detectors/lone_mark_detector.h"
#include "ink/analysis/detectors/scribble_detector.h"
#include "ink/analysis/detectors/strike_detector.h"
#include "ink/analysis/marked_line_assembler.h"
#include "ink/filters/chord_line_filters.h"
#include "ink/filters/gap_shear.h"
#include "ink/filters/line_grouping.h"
#include "ink/filters/segment_joining.h"
#include "ink/filters/skew_line_filter.h"
#include "ink/filters/slant_correction.h"
#include "ink/filters/smoothing.h"
#include "ink/filters/stroke_weights.h"
#include "ink/filters/word_gap_filters.h"
#include "ink/lines/drift_line_assembler.h"
#include "ink/lines/fit_line_assembler.h"
#include "ink/lines/fit_line_segmenter.h"
#include "ink/processor/ink_processor.h"
#include "ink/samples/archive.h"
#include "ink/samples/distorter.h"
#include "lattice/lam_alef_lattice_view.h"
#include "lattice/lattice_range_view.h"
#include "lattice/position_lattice.h"
#include "linguistic/class_sequence_resource.h"
#include "linguistic/grammar/nodes/automaton_builder.h"
#include "linguistic/grammar/nodes/leaf_nodes.h"
#include "linguistic/grammar/nodes/list_nodes.h"
#include "linguistic/grammar/nodes/unary_nodes.h"
#include "linguistic/grammar/regex_resource.h"
#include "linguistic/language_resource.h"
#include "linguistic/lexicon/lexicon_word_iterator.h"
#include "linguistic/linguistic_resource.h"
#include "linguistic/symbol_set.h"
#include "recognizer/api/public_tables.h"
#include "recognizer/front/front.h"
#include "recognizer/front/tuning_table.h"
#include "recognizer/full_recognizer.h"
#include "recognizer/ink_analyzer.h"
#include "recognizer/recognition_filter/filter.h"
#include "recognizer/reuse/decoder_port.h"
#include "recognizer/simple_recognizer.h"
#include "recognizer/text_recognizer.h"
#include "resources/alphabetic_ink_resource.h"
#include "resources/keyed_object_table.h"
#include "resources/label_filter_resource.h"
#include "resources/model_bundle.h"
#include "resources/punctuation_resource.h"
#include "results/iterators/label_alternatives.h"
#include "results/iterators/labels_of_word.h"
#include "results/iterators/parts_of_label.h"
#include "results/iterators/text_alternatives.h"
#include "results/iterators/word_alternatives.h"
#include "results/iterators/words_of_text.h"

namespace tavorine {

namespace {

/// For a class that inherits its parent's static functions: the host finds them there, and not here.
constexpr ExtendedTypeDescriptor withoutStatics(ExtendedTypeDescriptor type) {
  // The descriptor comes in by value, so only this row's copy loses its table and the class's own
  // functions stay as they are. To be used only where an ancestor's row still has a table:
  // SegmentClassifierResource goes without because ClassifierResource keeps its own.
  type.basic.statics = nullptr;
  // Kind, id, parent and flags go back as `describe` made them; the parent matters most, as it is
  // the way to the functions. That way can be longer than one step: RegexStarNode has no table
  // here, nor has its parent RegexUnaryNode, and the one that counts is in the row of RegexNode
  // above them. Clearing that one too would leave the whole branch without functions.
  return type;
}

/// A family that exists only as its members' common parent.
constexpr ExtendedTypeDescriptor familyType(u32 id, i32 parent, u32 flags = UsualFlags, const void* statics = nullptr) {
  // Written by hand because such a family has no class of its own to pass to `describe`. Most
  // families leave `statics` null. WeightBlob and RegexNode give theirs, and rows below them are
  // wrapped in `withoutStatics`, so they depend on this argument. The fields are filled by
  // position, so a change to the order of the descriptor's members has to be followed here and in
  // the two helpers below.
  return {4, 2, {KindAbstract, id, parent, -1, nullptr, statics, nullptr}, flags, 0};
}

/// A class without objects: only a table of functions.
constexpr ExtendedTypeDescriptor staticType(u32 id, const void* functions, u32 flags) {
  // The functions go in the field where `interfaceType` puts its public table, and not where
  // `familyType` puts its statics, which stays null here. The flags have no default, so a row has
  // to state them; InkDistorter, the one row made this way, does so. Kind and parent are fixed,
  // which leaves the id, the table and the flags to the caller.
  return {4, 2, {KindStatic, id, 3, -1, functions, nullptr, nullptr}, flags, 0};
}

/// An interface, with its table when the host's user may call it.
constexpr ExtendedTypeDescriptor interfaceType(u32 id, const void* publicTable = nullptr) {
  // The parent is fixed at -1, unlike that of the families and static types, and the flags are the
  // usual ones for each interface. Without a second argument the table is null: TextRecognitionApi
  // passes one, ResourceConsumer and FeatureStage do not. The result has the extended form even in
  // rows tagged Basic, so it is the tag of the row, and not this helper, that tells the two sorts
  // apart.
  return {4, 2, {KindInterface, id, -1, -1, publicTable, nullptr, nullptr}, UsualFlags, 0};
}

// clang-format off
constexpr TypeRow rows[] = {
    {Basic, describe<RecognizerBase>(KindAbstract, 31)},
    {Basic, describe<RecognizerWithParts>(KindAbstract, TypeId::RecognizerBase)},
    {Basic, describe<RecognizerB>(KindConcrete, TypeId::RecognizerWithParts)},
    {Basic, describe<RecognizerA>(KindConcrete, TypeId::RecognizerWithParts)},
    {Extended, describe<DecoderPort>(KindConcrete, 3)},
    {Extended, describe<RecognizerHost>(KindConcrete, 4, -1, 0x01010000)},
    {Basic, interfaceType(TypeId::TextRecognitionApi, &textRecognitionApi)},
    {Basic, describe<ResourceBase>(KindAbstract, 4)},
    {Basic, describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase)},
    {Basic, withoutStatics(describe<SegmentClassifierResource>(KindConcrete, TypeId::ClassifierResource))},
    {Basic, withoutStatics(describe<ClassifierResource514>(KindConcrete, TypeId::ClassifierResource))},
    {Basic, withoutStatics(describe<ClassifierResource517>(KindConcrete, TypeId::ClassifierResource, TypeId::AlphabeticInkResource))},
    {Basic, withoutStatics(describe<ClassifierResource513>(KindConcrete, TypeId::ClassifierResource))},
    {Basic, withoutStatics(describe<ClassifierResource516>(KindConcrete, TypeId::ClassifierResource, TypeId::AlphabeticMixedResource))},
    {Basic, describe<PunctuationResource>(KindConcrete, TypeId::ClassifierResource)},
    {Extended, withoutStatics(describe<CompositeClassifierResource>(KindConcrete, TypeId::ClassifierResource))},
    {Basic, describe<PropertyResource>(KindAbstract, TypeId::ResourceBase)},
    {Extended, describe<LabeledResource>(KindAbstract, TypeId::PropertyResource, -1, 0x01000002)},
    {Extended, describe<LinguisticResource>(KindAbstract, TypeId::LabeledResource, -1, 0x01000001)},
    {Extended, describe<RegexResource>(KindConcrete, TypeId::LinguisticResource, -1, 0x01000002)},
    {Extended, describe<LexiconResource>(KindConcrete, TypeId::LinguisticResource, -1, 0x01010001)},
    {Basic, interfaceType(TypeId::LexiconBuilderApi, &lexiconBuilderApi)},
    {Extended, describe<SymbolSetResource>(KindAbstract, TypeId::LabeledResource)},
    {Extended, describe<SymbolSet>(KindConcrete, TypeId::SymbolSetResource)},
    {Basic, describe<LexiconWordIterator>(KindConcrete, 8)},
    {Basic, interfaceType(TypeId::WordIteratorApi, &wordIteratorApi)},
    {Extended, withoutStatics(describe<AutomatonResource316>(KindConcrete, TypeId::LinguisticResource, -1, 0x01000001))},
    {Basic, describe<SimpleResource317>(KindConcrete, TypeId::PropertyResource)},
    {Extended, describe<KeyedObjectTable>(KindConcrete, 4)},
    {Basic, describe<LabelFilterResource>(KindConcrete, TypeId::ResourceBase)},
    {Basic, describe<ResourceList>(KindConcrete, TypeId::ResourceBase)},
    {Basic, interfaceType(TypeId::LabelFilterApi, &labelFilterApi)},
    {Basic, interfaceType(TypeId::LabelListApi, &labelListApi)},
    {Basic, interfaceType(TypeId::GrammarBuilderApi, &grammarBuilderApi)},
    {Extended, describe<LabelKeyTree>(KindConcrete, 3)},
    {Extended, describe<LabelHelper627>(KindConcrete, 3)},
    {Basic, describe<IterableResult>(KindConcrete, 4)},
    {Extended, describe<ResultIterator>(KindAbstract, 8)},
    {Extended, describe<ScoredResultIterator>(KindAbstract, TypeId::ResultIterator, -1, 0x01000001)},
    {Extended, withoutStatics(describe<CandidateIterator>(KindConcrete, TypeId::ScoredResultIterator, TypeId::ScoredResultIterator))},
    {Extended, withoutStatics(describe<ScoredResultIterator622>(KindConcrete, TypeId::ScoredResultIterator, TypeId::ScoredResultIterator))},
    {Extended, withoutStatics(describe<ScoredResultIterator623>(KindConcrete, TypeId::ScoredResultIterator, TypeId::ScoredResultIterator))},
    {Extended, describe<LabelHelper629>(KindConcrete, 3)},
    {Extended, describe<LabelHelper630>(KindConcrete, 3)},
    {Extended, describe<LabelHelper632>(KindConcrete, 3)},
    {Extended, describe<ItemBoxHelper>(KindConcrete, 3)},
    {Extended, describe<LabelResultIterator>(KindAbstract, TypeId::ResultIterator)},
    {Extended, withoutStatics(describe<LabelKeyIterator>(KindConcrete, TypeId::LabelResultIterator, TypeId::LabelResultIterator))},
    {Extended, withoutStatics(describe<LabelResultIterator625>(KindConcrete, TypeId::LabelResultIterator, TypeId::LabelResultIterator))},
    {Extended, withoutStatics(describe<LabelResultIterator626>(KindConcrete, TypeId::LabelResultIterator, TypeId::LabelResultIterator))},
    {Basic, interfaceType(TypeId::ResultApi, &resultApi)},
    {Basic, interfaceType(TypeId::ScoredIteratorApi, &scoredIteratorApi)},
    {Basic, interfaceType(TypeId::LabelIteratorApi, &labelIteratorApi)},
    {Extended, interfaceType(TypeId::ResultProviderApi, &resultProviderApi)},
    {Extended, describe<CharacterRecognizerBase>(KindAbstract, 3, -1, 0x01001000)},
    {Basic, describe<AlphabeticMixedClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<AlphabeticInkClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<SegmentClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<IdeographicMixedClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<IdeographicInkClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<TypedTextClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<CompositeRecognizer>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<TypedMemberList>(KindConcrete, 3)},
    {Extended, describe<CandidateDecoder>(KindConcrete, TypeId::CharacterRecognizer)},
    {Extended, describe<DecoderWorkspace>(KindConcrete, 3)},
    {Extended, familyType(TypeId::RecognitionDecoder, 3, 0x01020000)},
    {Basic, describe<PlainDecoder>(KindConcrete, TypeId::RecognitionDecoder)},
    {Basic, describe<LexicalDecoder>(KindConcrete, TypeId::RecognitionDecoder)},
    {Extended, describe<TwoPassDecoder>(KindConcrete, TypeId::RecognitionDecoder)},
    {Basic, describe<RecognizerPort>(KindConcrete, 3)},
    {Basic, describe<ResourceListOwner>(KindConcrete, 3)},
    {Basic, interfaceType(TypeId::ResourceConsumer)},
    {Basic, describe<InkSample>(KindConcrete, 3)},
    {Basic, describe<InkArchive>(KindConcrete, 4)},
    {Extended, familyType(TypeId::NeuralNetwork, 3)},
    {Extended, describe<FixedPointMlp>(KindConcrete, TypeId::NeuralNetwork, -1, 0x01010000)},
    {Extended, describe<FloatMlp>(KindConcrete, TypeId::NeuralNetwork)},
    {Extended, familyType(TypeId::WeightBlob, 3, 0x01010000, &WeightBlob::statics)},
    {Extended, withoutStatics(describe<WeightMatrixSet>(KindConcrete, TypeId::WeightBlob, -1, 0x02000000))},
    {Extended, withoutStatics(describe<PackedWeightBlob>(KindConcrete, TypeId::WeightBlob))},
    {Extended, interfaceType(TypeId::ProcessedInkView)},
    {Extended, describe<InkProcessor>(KindConcrete, 3)},
    {Extended, familyType(TypeId::CandidateModel, 3)},
    {Extended, describe<InkCandidateModel>(KindConcrete, TypeId::CandidateModel)},
    {Extended, describe<SpecialLabelCandidateModel>(KindConcrete, TypeId::CandidateModel)},
    {Extended, describe<TerminalLabelCandidateModel>(KindConcrete, TypeId::CandidateModel)},
    {Extended, interfaceType(TypeId::FeatureStage)},
    {Extended, describe<FeatureStageA>(KindConcrete, 3)},
    {Extended, describe<FeatureStageB>(KindConcrete, 3)},
    {Extended, describe<BitmapFeatureExtractor>(KindConcrete, 3)},
    {Extended, describe<RasterFeatureStage>(KindConcrete, 3)},
    {Extended, describe<ImageInkTracer>(KindConcrete, 3)},
    {Extended, describe<InkRasterizer>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<StrokeResampler>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<LeastSquaresAccumulator>(KindConcrete, 3)},
    {Extended, describe<InkInterpolator>(KindConcrete, 3)},
    {Extended, describe<InkBoxQuantizer>(KindConcrete, TypeId::InkFilter)},
    {Extended, familyType(TypeId::HypothesisLattice, 3)},
    {Extended, describe<PositionLattice>(KindConcrete, TypeId::HypothesisLattice)},
    {Extended, describe<LamAlefLatticeView>(KindConcrete, TypeId::HypothesisLattice)},
    {Extended, describe<LatticeRangeView>(KindConcrete, 3)},
    {Extended, familyType(TypeId::HypothesisModel, 3)},
    {Extended, describe<SpecialLabelModel>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<LamAlefModelView>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<HypothesisModel579>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<HypothesisModel580>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<StrokeStatsModel>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<HypothesisModel673>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<StrokeSegmentModel>(KindConcrete, 3)},
    {Extended, describe<HypothesisModel582>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<StrokeGeometryModel>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<SpecialLabelModelView>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<HypothesisModel663>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<HypothesisModel684>(KindConcrete, TypeId::HypothesisModel)},
    {Extended, describe<KeyPointModel>(KindConcrete, TypeId::HypothesisModel, -1, 0x02000000)},
    {Extended, describe<KeyPointTable>(KindConcrete, 3, -1, 0x01010000)},
    {Extended, describe<SegmentGrid>(KindConcrete, 3, -1, 0x01010000)},
    {Extended, interfaceType(TypeId::ResourceBinder)},
    {Extended, interfaceType(TypeId::TuningApplier)},
    {Extended, describe<RecognizerFront>(KindConcrete, TypeId::CharacterRecognizer)},
    {Extended, describe<TuningTable>(KindConcrete, 3)},
    {Extended, interfaceType(TypeId::GraphFactoryOption)},
    {Extended, describe<GraphOption647>(KindConcrete, 3)},
    {Extended, describe<GraphOption669>(KindConcrete, 3)},
    {Extended, familyType(TypeId::LinguisticGraph, 3)},
    {Extended, describe<LabelMappedGraph>(KindConcrete, TypeId::LinguisticGraph)},
    {Extended, describe<GraphUnion>(KindConcrete, TypeId::LinguisticGraph)},
    {Extended, describe<GraphDecoratorBase>(KindAbstract, TypeId::LinguisticGraph)},
    {Extended, describe<LookaheadGraph>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<GrammarGraph>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<StateCacheGraph657>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<TransitionTableGraph>(KindConcrete, TypeId::GraphDecorator, -1, 0x01000001)},
    {Extended, describe<StateCacheGraph659>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<ArabicFormGraph>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<WordEndJoinerGraph>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<GermanTransliterationGraph>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<GrammarCursorGraph>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, describe<LigatureGraph>(KindConcrete, TypeId::GraphDecorator)},
    {Extended, familyType(TypeId::RegexNode, 3, UsualFlags, &RegexNode::statics)},
    {Extended, withoutStatics(describe<RegexNode553>(KindConcrete, TypeId::RegexNode))},
    {Extended, withoutStatics(describe<RegexUnaryNode554>(KindConcrete, TypeId::RegexUnaryNode))},
    {Extended, withoutStatics(describe<RegexOptionalNode>(KindConcrete, TypeId::RegexUnaryNode))},
    {Extended, describe<RegexListNode>(KindAbstract, TypeId::RegexNode)},
    {Extended, withoutStatics(describe<RegexSequenceNode>(KindConcrete, TypeId::RegexListNode))},
    {Extended, withoutStatics(describe<RegexPlusNode>(KindConcrete, TypeId::RegexUnaryNode))},
    {Extended, withoutStatics(describe<RegexReferenceNode>(KindConcrete, TypeId::RegexNode))},
    {Extended, describe<RegexNode560>(KindConcrete, TypeId::RegexNode, -1, 0x01000001)},
    {Extended, withoutStatics(describe<RegexStarNode>(KindConcrete, TypeId::RegexUnaryNode))},
    {Extended, describe<RegexSymbolNode>(KindConcrete, TypeId::RegexNode, -1, 0x01000001)},
    {Extended, describe<AutomatonBuilder>(KindConcrete, 3)},
    {Extended, withoutStatics(describe<RegexUnaryNode>(KindAbstract, TypeId::RegexNode))},
    {Extended, withoutStatics(describe<RegexAlternationNode>(KindConcrete, TypeId::RegexListNode))},
    {Extended, describe<RegexParser>(KindConcrete, 3)},
    {Extended, describe<WordTrie>(KindConcrete, 3)},
    {Extended, describe<WordListCompiler>(KindConcrete, 3)},
    {Extended, describe<SortedIntSet>(KindConcrete, 3)},
    {Extended, describe<SortedArcSet>(KindConcrete, 3)},
    {Extended, describe<MutableAutomaton>(KindConcrete, 3)},
    {Extended, describe<AutomatonCompiler>(KindConcrete, 3)},
    {Extended, describe<AutomatonTask572>(KindConcrete, 3)},
    {Extended, staticType(TypeId::InkDistorter, &InkDistorter::statics, 0x01010000)},
    {Extended, familyType(TypeId::InkFilter, 3)},
    {Extended, describe<InkFilter585>(KindConcrete, TypeId::InkFilter)},
    {Extended, interfaceType(TypeId::InkRangeOps)},
    {Extended, describe<InkFilter586>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter587>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter612>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter641>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter671>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter588>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter589>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter590>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter667>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter613>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter614>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<InkFilter672>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<TaskRunner>(KindConcrete, 3)},
    {Basic, interfaceType(TypeId::WeightedTask)},
    {Extended, interfaceType(TypeId::RecognizerAttachment)},
    {Extended, describe<InkAnalyzer>(KindConcrete, TypeId::RecognizerBase)},
    {Extended, interfaceType(TypeId::AnalyzerApi, &analyzerParamApi)},
    {Extended, describe<ResultList>(KindConcrete, 4)},
    {Extended, interfaceType(TypeId::AnalysisListApi, &resultListApi)},
    {Extended, describe<ResultCursor>(KindConcrete, 8)},
    {Extended, interfaceType(TypeId::AnalysisCursorApi, &resultCursorApi)},
    {Extended, describe<AnalysisEngine>(KindConcrete, TypeId::InkFilter)},
    {Extended, describe<StrokeDetector>(KindAbstract, 3)},
    {Extended, describe<DetectorList>(KindConcrete, TypeId::StrokeDetector)},
    {Extended, describe<PairDetector602>(KindConcrete, TypeId::StrokeDetector)},
    {Extended, describe<Detector603>(KindConcrete, TypeId::StrokeDetector)},
    {Extended, describe<Detector604>(KindConcrete, TypeId::StrokeDetector)},
    {Extended, describe<CrossingDetector>(KindConcrete, TypeId::StrokeDetector)},
    {Extended, describe<Detector606>(KindConcrete, TypeId::StrokeDetector)},
    {Extended, describe<StrokeClassifier>(KindConcrete, 3, -1, 0x00000000)},
    {Extended, familyType(TypeId::LineSegmenter, 3)},
    {Extended, describe<ParamGraph608>(KindConcrete, TypeId::LineSegmenter)},
    {Extended, describe<ParamGraph681>(KindConcrete, TypeId::LineSegmenter)},
    {Extended, familyType(TypeId::LineAssembler, 3)},
    {Extended, describe<ParamGraph609>(KindConcrete, TypeId::LineAssembler)},
    {Extended, describe<ParamGraph683>(KindConcrete, TypeId::LineAssembler)},
    {Extended, describe<StrokeInfo>(KindConcrete, 4)},
};
// clang-format on

}  // namespace

// The span takes its length from the array, so a new row needs no count to be changed. It only
// points to the rows, which are constants and live as long as the program; `constinit` makes the
// build fail if the span could not be set up before any code runs, so other static objects may
// read it while they are being made. The order is not parents first: InkRasterizer stands well
// before its parent InkFilter, and RegexOptionalNode before RegexUnaryNode. Code that follows
// parent ids therefore can't count on having met the parent in an earlier row.
constinit const std::span<const TypeRow> typeTable = rows;

}  // namespace tavorine
