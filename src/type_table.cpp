// Every type that the component offers, in the order in which the host is told. A class that is built has its row from
// `describe`; the others refuse to be created.
#include "type_table.h"

#include "classifiers/alphabetic_ink/classifier.h"
#include "classifiers/typed_text_classifier.h"
#include "core/object/class_kit.h"
#include "core/task_runner.h"
#include "decoders/plain/decoder.h"
#include "engines/features/quick_feature_stage.h"
#include "engines/features/thorough_feature_stage.h"
#include "engines/networks/packed_weight_blob.h"
#include "engines/networks/weight_matrix_set.h"
#include "linguistic/class_sequence_resource.h"
#include "linguistic/grammar/regex_resource.h"
#include "linguistic/language_resource.h"
#include "linguistic/lexicon/lexicon_word_iterator.h"
#include "linguistic/linguistic_resource.h"
#include "linguistic/symbol_set.h"
#include "recognizer/api/public_tables.h"
#include "recognizer/simple_recognizer.h"
#include "recognizer/text_recognizer.h"
#include "resources/alphabetic_ink_resource.h"
#include "resources/keyed_object_table.h"
#include "resources/label_filter_resource.h"
#include "resources/punctuation_resource.h"
#include "results/iterators/label_alternatives.h"
#include "results/iterators/labels_of_word.h"
#include "results/iterators/parts_of_label.h"
#include "results/iterators/text_alternatives.h"
#include "results/iterators/word_alternatives.h"
#include "results/iterators/words_of_text.h"

namespace tavorine {

namespace {

i32 refuse(Context& ctx, Object*) {
  ctx.fail(ErrorNotImplemented);
  return 0;
}

constexpr InitialiserTable refusingInitialisers = {
    .byDefault = &refuse,
    .copy = [](Context& ctx, Object* object, const Object*) { return refuse(ctx, object); },
    .block = [](Context& ctx, Object* object, const void*, u32) { return refuse(ctx, object); },
    .arguments = &refuse,
};
constexpr ObjectMethods missingMethods = {.destroy = [](Context&, Object*) {},
                                          .getClass = [](Context&, const Object*) -> Class* { return nullptr; }};
/// Stands for every class that this version does not have.
constexpr ClassRecord missingClass = {.instanceSize = [] { return u32(sizeof(SharedObject)); },
                                      .methods = &missingMethods,
                                      .initialisers = &refusingInitialisers,
                                      .queryInterface = nullptr,
                                      .findProperty = nullptr,
                                      .sixth = nullptr};

constexpr ExtendedTypeDescriptor notBuilt(u32 id, TypeKind kind, i32 parent, i32 compatible = -1,
                                          u32 flags = UsualFlags) {
  return {
      4, 2, {kind, id, parent, compatible, kind == KindStatic ? nullptr : &missingClass, nullptr, nullptr}, flags, 0};
}

/// The parts of an expression's tree, which only exist within it.
constexpr ExtendedTypeDescriptor expressionPart(u32 id, i32 parent, u32 flags = UsualFlags) {
  return notBuilt(id, KindConcrete, parent, -1, flags);
}

/// A plain class of the component's own that the host can make by its number, though it has no use for it.
template <class T, u32 Id>
struct Hosted final : Object {
  static constexpr u32 typeId = Id;
  bool init(Context& ctx) {
    if constexpr (requires { value.init(ctx); }) return value.init(ctx);
    return true;
  }
  T value;
};

/// A family that exists only as its members' common parent.
constexpr ExtendedTypeDescriptor familyType(u32 id, i32 parent, u32 flags = UsualFlags, const void* statics = nullptr) {
  return {4, 2, {KindAbstract, id, parent, -1, nullptr, statics, nullptr}, flags, 0};
}

/// An interface, with its table when the host's user may call it.
constexpr ExtendedTypeDescriptor interfaceType(u32 id, const void* publicTable = nullptr) {
  return {4, 2, {KindInterface, id, -1, -1, publicTable, nullptr, nullptr}, UsualFlags, 0};
}

}  // namespace

// clang-format off
constinit const TypeRow typeTable[TypeCount] = {
    {Basic, describe<RecognizerBase>(KindAbstract, 31)},
    {Basic, describe<RecognizerWithParts>(KindAbstract, TypeId::RecognizerBase)},
    {Basic, describe<RecognizerB>(KindConcrete, TypeId::RecognizerWithParts)},
    {Basic, notBuilt(TypeId::FullRecognizer, KindConcrete, TypeId::RecognizerWithParts)},
    {Extended, notBuilt(TypeId::DecoderPort, KindConcrete, 3)},
    {Extended, describe<RecognizerHost>(KindConcrete, 4, -1, 0x01010000)},
    {Basic, interfaceType(TypeId::TextRecognitionApi, &textRecognitionApi)},
    {Basic, describe<ResourceBase>(KindAbstract, 4)},
    {Basic, describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase)},
    {Basic, notBuilt(TypeId::SegmentClassifierResource, KindConcrete, TypeId::ClassifierResource)},
    {Basic, describe<ClassifierResource514>(KindConcrete, TypeId::ClassifierResource)},
    {Basic, notBuilt(TypeId::IdeographicInkResource, KindConcrete, TypeId::ClassifierResource, TypeId::AlphabeticInkResource)},
    {Basic, notBuilt(TypeId::AlphabeticMixedResource, KindConcrete, TypeId::ClassifierResource)},
    {Basic, notBuilt(TypeId::IdeographicMixedResource, KindConcrete, TypeId::ClassifierResource, TypeId::AlphabeticMixedResource)},
    {Basic, describe<PunctuationResource>(KindConcrete, TypeId::ClassifierResource)},
    {Extended, notBuilt(TypeId::ModelBundle, KindConcrete, TypeId::ClassifierResource)},
    {Basic, familyType(TypeId::PropertyResource, TypeId::ResourceBase)},
    {Extended, familyType(TypeId::LabeledResource, TypeId::PropertyResource, 0x01000002)},
    {Extended, describe<LinguisticResource>(KindAbstract, TypeId::LabeledResource, -1, 0x01000001)},
    {Extended, describe<RegexResource>(KindConcrete, TypeId::LinguisticResource, -1, 0x01000002)},
    {Extended, describe<LexiconResource>(KindConcrete, TypeId::LinguisticResource, -1, 0x01010001)},
    {Basic, interfaceType(TypeId::LexiconBuilderApi, &lexiconBuilderApi)},
    {Extended, describe<SymbolSetResource>(KindAbstract, TypeId::LabeledResource)},
    {Extended, describe<SymbolSet>(KindConcrete, TypeId::SymbolSetResource)},
    {Basic, describe<LexiconWordIterator>(KindConcrete, 8)},
    {Basic, interfaceType(TypeId::WordIteratorApi, &wordIteratorApi)},
    {Extended, describe<AutomatonResource316>(KindConcrete, TypeId::LinguisticResource, -1, 0x01000001)},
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
    {Extended, describe<CandidateIterator>(KindConcrete, TypeId::ScoredResultIterator, TypeId::ScoredResultIterator)},
    {Extended, describe<ScoredResultIterator622>(KindConcrete, TypeId::ScoredResultIterator, TypeId::ScoredResultIterator)},
    {Extended, describe<ScoredResultIterator623>(KindConcrete, TypeId::ScoredResultIterator, TypeId::ScoredResultIterator)},
    {Extended, describe<LabelHelper629>(KindConcrete, 3)},
    {Extended, describe<LabelHelper630>(KindConcrete, 3)},
    {Extended, describe<LabelHelper632>(KindConcrete, 3)},
    {Extended, describe<ItemBoxHelper>(KindConcrete, 3)},
    {Extended, describe<LabelResultIterator>(KindAbstract, TypeId::ResultIterator)},
    {Extended, describe<LabelKeyIterator>(KindConcrete, TypeId::LabelResultIterator, TypeId::LabelResultIterator)},
    {Extended, describe<LabelResultIterator625>(KindConcrete, TypeId::LabelResultIterator, TypeId::LabelResultIterator)},
    {Extended, describe<LabelResultIterator626>(KindConcrete, TypeId::LabelResultIterator, TypeId::LabelResultIterator)},
    {Basic, interfaceType(TypeId::ResultApi, &resultApi)},
    {Basic, interfaceType(TypeId::ScoredIteratorApi, &scoredIteratorApi)},
    {Basic, interfaceType(TypeId::LabelIteratorApi, &labelIteratorApi)},
    {Extended, interfaceType(TypeId::ResultProviderApi, &resultProviderApi)},
    {Extended, describe<CharacterRecognizerBase>(KindAbstract, 3, -1, 0x01001000)},
    {Basic, notBuilt(TypeId::AlphabeticMixedClassifier, KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<AlphabeticInkClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, notBuilt(TypeId::SegmentClassifier, KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, notBuilt(TypeId::IdeographicMixedClassifier, KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, notBuilt(TypeId::IdeographicInkClassifier, KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<TypedTextClassifier>(KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, notBuilt(TypeId::CompositeRecognizer, KindConcrete, TypeId::CharacterRecognizer)},
    {Basic, describe<TypedMemberList>(KindConcrete, 3)},
    {Extended, notBuilt(TypeId::CandidateDecoder, KindConcrete, TypeId::CharacterRecognizer)},
    {Extended, notBuilt(TypeId::DecoderWorkspace, KindConcrete, 3)},
    {Extended, familyType(TypeId::RecognitionDecoder, 3, 0x01020000)},
    {Basic, describe<PlainDecoder>(KindConcrete, TypeId::RecognitionDecoder)},
    {Basic, notBuilt(TypeId::LexicalDecoder, KindConcrete, TypeId::RecognitionDecoder)},
    {Extended, notBuilt(TypeId::TwoPassDecoder, KindConcrete, TypeId::RecognitionDecoder)},
    {Basic, describe<RecognizerPort>(KindConcrete, 3)},
    {Basic, describe<ResourceListOwner>(KindConcrete, 3)},
    {Basic, interfaceType(TypeId::ResourceConsumer)},
    {Basic, notBuilt(TypeId::InkSample, KindConcrete, 3)},
    {Basic, notBuilt(TypeId::InkArchive, KindConcrete, 4)},
    {Extended, familyType(TypeId::NeuralNetwork, 3)},
    {Extended, describe<FixedPointMlp>(KindConcrete, TypeId::NeuralNetwork, -1, 0x01010000)},
    {Extended, describe<FloatMlp>(KindConcrete, TypeId::NeuralNetwork)},
    {Extended, familyType(TypeId::WeightBlob, 3, 0x01010000, &WeightBlob::statics)},
    {Extended, describe<WeightMatrixSet>(KindConcrete, TypeId::WeightBlob, -1, 0x02000000)},
    {Extended, describe<PackedWeightBlob>(KindConcrete, TypeId::WeightBlob)},
    {Extended, interfaceType(TypeId::ProcessedInkView)},
    {Extended, notBuilt(TypeId::InkProcessor, KindConcrete, 3)},
    {Extended, familyType(TypeId::CandidateModel, 3)},
    {Extended, notBuilt(TypeId::InkCandidateModel, KindConcrete, TypeId::CandidateModel)},
    {Extended, notBuilt(TypeId::SpecialLabelCandidateModel, KindConcrete, TypeId::CandidateModel)},
    {Extended, notBuilt(TypeId::TerminalLabelCandidateModel, KindConcrete, TypeId::CandidateModel)},
    {Extended, interfaceType(TypeId::FeatureStage)},
    {Extended, describe<FeatureStageA>(KindConcrete, 3)},
    {Extended, describe<FeatureStageB>(KindConcrete, 3)},
    {Extended, notBuilt(TypeId::BitmapFeatureExtractor, KindConcrete, 3)},
    {Extended, notBuilt(TypeId::RasterFeatureStage, KindConcrete, 3)},
    {Extended, notBuilt(TypeId::ImageInkTracer, KindConcrete, 3)},
    {Extended, notBuilt(TypeId::InkRasterizer, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::StrokeResampler, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::LeastSquaresAccumulator, KindConcrete, 3)},
    {Extended, notBuilt(TypeId::InkInterpolator, KindConcrete, 3)},
    {Extended, notBuilt(TypeId::InkBoxQuantizer, KindConcrete, TypeId::InkFilter)},
    {Extended, familyType(TypeId::HypothesisLattice, 3)},
    {Extended, notBuilt(TypeId::PositionLattice, KindConcrete, TypeId::HypothesisLattice)},
    {Extended, notBuilt(TypeId::LamAlefLatticeView, KindConcrete, TypeId::HypothesisLattice)},
    {Extended, notBuilt(TypeId::LatticeRangeView, KindConcrete, 3)},
    {Extended, familyType(TypeId::HypothesisModel, 3)},
    {Extended, notBuilt(TypeId::SpecialLabelModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::LamAlefModelView, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::StrokePairModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::TurningPointModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::StrokeStatsModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::SpacingModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::StrokeSegmentModel, KindConcrete, 3)},
    {Extended, notBuilt(TypeId::SliceModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::StrokeGeometryModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::SpecialLabelModelView, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::RecuttingModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::WholeStrokeModel, KindConcrete, TypeId::HypothesisModel)},
    {Extended, notBuilt(TypeId::KeyPointModel, KindConcrete, TypeId::HypothesisModel, -1, 0x02000000)},
    {Extended, notBuilt(TypeId::KeyPointTable, KindConcrete, 3, -1, 0x01010000)},
    {Extended, notBuilt(TypeId::SegmentGrid, KindConcrete, 3, -1, 0x01010000)},
    {Extended, interfaceType(TypeId::ResourceBinder)},
    {Extended, interfaceType(TypeId::TuningApplier)},
    {Extended, notBuilt(TypeId::RecognizerFront, KindConcrete, TypeId::CharacterRecognizer)},
    {Extended, notBuilt(TypeId::TuningTable, KindConcrete, 3)},
    {Extended, interfaceType(TypeId::GraphFactoryOption)},
    {Extended, notBuilt(TypeId::LookaheadOption, KindConcrete, 3)},
    {Extended, notBuilt(TypeId::LigatureOption, KindConcrete, 3)},
    {Extended, familyType(TypeId::LinguisticGraph, 3)},
    {Extended, notBuilt(TypeId::LabelMappedGraph, KindConcrete, TypeId::LinguisticGraph)},
    {Extended, notBuilt(TypeId::GraphUnion, KindConcrete, TypeId::LinguisticGraph)},
    {Extended, notBuilt(TypeId::GraphDecorator, KindAbstract, TypeId::LinguisticGraph)},
    {Extended, notBuilt(TypeId::LookaheadGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::GrammarGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::OtherCaseGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::TransitionTableGraph, KindConcrete, TypeId::GraphDecorator, -1, 0x01000001)},
    {Extended, notBuilt(TypeId::VariantRingGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::ArabicFormGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::WordEndJoinerGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::GermanTransliterationGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::GrammarCursorGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, notBuilt(TypeId::LigatureGraph, KindConcrete, TypeId::GraphDecorator)},
    {Extended, familyType(TypeId::RegexNode, 3)},
    {Extended, expressionPart(TypeId::RegexAutomatonNode, TypeId::RegexNode)},
    {Extended, expressionPart(TypeId::RegexWeightedNode, TypeId::RegexUnaryNode)},
    {Extended, expressionPart(TypeId::RegexOptionalNode, TypeId::RegexUnaryNode)},
    {Extended, familyType(TypeId::RegexListNode, TypeId::RegexNode)},
    {Extended, expressionPart(TypeId::RegexSequenceNode, TypeId::RegexListNode)},
    {Extended, expressionPart(TypeId::RegexPlusNode, TypeId::RegexUnaryNode)},
    {Extended, expressionPart(TypeId::RegexReferenceNode, TypeId::RegexNode)},
    {Extended, expressionPart(TypeId::RegexClassNode, TypeId::RegexNode, 0x01000001)},
    {Extended, expressionPart(TypeId::RegexStarNode, TypeId::RegexUnaryNode)},
    {Extended, expressionPart(TypeId::RegexSymbolNode, TypeId::RegexNode, 0x01000001)},
    {Extended, describe<Hosted<WordTrie, TypeId::AutomatonBuilder>>(KindConcrete, 3)},
    {Extended, familyType(TypeId::RegexUnaryNode, TypeId::RegexNode)},
    {Extended, expressionPart(TypeId::RegexAlternationNode, TypeId::RegexListNode)},
    {Extended, describe<Hosted<RegexParser, TypeId::RegexParser>>(KindConcrete, 3)},
    {Extended, describe<Hosted<WordTrie, TypeId::WordTrie>>(KindConcrete, 3)},
    {Extended, describe<Hosted<WordListCompiler, TypeId::WordListCompiler>>(KindConcrete, 3)},
    {Extended, describe<Hosted<SortedIntSet, TypeId::SortedIntSet>>(KindConcrete, 3)},
    {Extended, describe<Hosted<SortedArcSet, TypeId::SortedArcSet>>(KindConcrete, 3)},
    {Extended, describe<Hosted<MutableAutomaton, TypeId::MutableAutomaton>>(KindConcrete, 3)},
    {Extended, describe<Hosted<AutomatonCompiler, TypeId::AutomatonCompiler>>(KindConcrete, 3)},
    {Extended, describe<AutomatonTask572>(KindConcrete, 3)},
    {Extended, notBuilt(TypeId::InkDistorter, KindStatic, 3, -1, 0x01010000)},
    {Extended, familyType(TypeId::InkFilter, 3)},
    {Extended, notBuilt(TypeId::SegmentRecognitionFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, interfaceType(TypeId::InkRangeOps)},
    {Extended, notBuilt(TypeId::SkewLineFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::CharacterLineFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::LineNormalisingFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::LineGroupingFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::SymmetricLineFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::SlantFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::GapShearFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::WordGapFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::RefinedWordGapFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::SmoothingFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::SegmentJoiningFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::StrokeWeightFilter, KindConcrete, TypeId::InkFilter)},
    {Extended, describe<TaskRunner>(KindConcrete, 3)},
    {Basic, interfaceType(TypeId::WeightedTask)},
    {Extended, interfaceType(TypeId::RecognizerAttachment)},
    {Extended, notBuilt(TypeId::InkAnalyzer, KindConcrete, TypeId::RecognizerBase)},
    {Extended, interfaceType(TypeId::AnalyzerApi)},
    {Extended, notBuilt(TypeId::AnalysisResultList, KindConcrete, 4)},
    {Extended, interfaceType(TypeId::AnalysisListApi)},
    {Extended, notBuilt(TypeId::AnalysisResultCursor, KindConcrete, 8)},
    {Extended, interfaceType(TypeId::AnalysisCursorApi)},
    {Extended, notBuilt(TypeId::AnalysisEngine, KindConcrete, TypeId::InkFilter)},
    {Extended, notBuilt(TypeId::StrokeDetector, KindAbstract, 3)},
    {Extended, notBuilt(TypeId::DetectorList, KindConcrete, TypeId::StrokeDetector)},
    {Extended, notBuilt(TypeId::LoneMarkDetector, KindConcrete, TypeId::StrokeDetector)},
    {Extended, notBuilt(TypeId::StrikeDetector, KindConcrete, TypeId::StrokeDetector)},
    {Extended, notBuilt(TypeId::DoubleStrikeDetector, KindConcrete, TypeId::StrokeDetector)},
    {Extended, notBuilt(TypeId::CrossingDetector, KindConcrete, TypeId::StrokeDetector)},
    {Extended, notBuilt(TypeId::ScribbleDetector, KindConcrete, TypeId::StrokeDetector)},
    {Extended, notBuilt(TypeId::StrokeClassifier, KindConcrete, 3, -1, 0x00000000)},
    {Extended, familyType(TypeId::LineSegmenter, 3)},
    {Extended, notBuilt(TypeId::SpreadLineSegmenter, KindConcrete, TypeId::LineSegmenter)},
    {Extended, notBuilt(TypeId::FitLineSegmenter, KindConcrete, TypeId::LineSegmenter)},
    {Extended, familyType(TypeId::LineAssembler, 3)},
    {Extended, notBuilt(TypeId::DriftLineAssembler, KindConcrete, TypeId::LineAssembler)},
    {Extended, notBuilt(TypeId::FitLineAssembler, KindConcrete, TypeId::LineAssembler)},
    {Extended, notBuilt(TypeId::StrokeInfo, KindConcrete, 4)},
};
// clang-format on

}  // namespace tavorine
