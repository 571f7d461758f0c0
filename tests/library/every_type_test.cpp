// Every class that the built library offers is made through the library's own tables, and ends with nothing left.
// A new class whose initialiser needs more than nothing fails here until `Workshop::make` knows how.
#include "engines/images/bitmap_feature_extractor.h"
#include "engines/images/image_ink_tracer.h"
#include "engines/images/ink_rasterizer.h"
#include "engines/images/raster_feature_stage.h"
#include "engines/matching/stroke_resampler.h"
#include "engines/networks/weight_matrix_set.h"
#include "graphs/label_mapped_graph.h"
#include "graphs/options/ligature_graph.h"
#include "graphs/options/lookahead_graph.h"
#include "graphs/spelling/transition_table_graph.h"
#include "hypothesis_models/cutters/key_point_table.h"
#include "hypothesis_models/cutters/segment_grid.h"
#include "ink/analysis/marked_line_assembler.h"
#include "ink/processor/ink_processor.h"
#include "library_fixture.h"
#include "linguistic/grammar/nodes/regex_node.h"
#include "linguistic/symbol_set.h"
#include "results/iterable_result.h"

namespace tavorine {
namespace {

/// Makes objects and those that they need. All end with the workshop, the last one first.
class Workshop {
 public:
  explicit Workshop(TestEngine& engine) : engine_(engine), ctx_(engine.ctx) {}
  // A vector promises no order in which it destroys its elements, so they are popped from the back
  // by hand. An object that was made with the help of others was kept after them and so goes
  // before them.
  ~Workshop() {
    while (!made_.empty()) made_.pop_back();
  }

  /// Empty when that fails.
  host::Object make(u32 type) {
    // The function calls itself through `lent` and `given` to get what a class needs. For
    // LabelAlternatives this goes down through LabelsOfWord, WordAlternatives, WordsOfText and
    // TextAlternatives to the result of a typed text. A new case must not lead back to itself on
    // that way.
    switch (type) {
      // From an empty block; a stream or a user fills them later.
      case TypeId::SegmentClassifierResource:
      case TypeId::AlphabeticInkResource:
      case TypeId::AlphabeticMixedResource:
      case TypeId::IdeographicInkResource:
      case TypeId::IdeographicMixedResource:
      case TypeId::ModelBundle:
      case TypeId::ClassSequenceResource:
      case TypeId::Language:
      case TypeId::KeyedObjectTable:
        return engine_.create(type, nullptr, 0);

      // From a block.
      case TypeId::InkProcessor:
        return fromBlock(type, InkProcessorParams{});
      case TypeId::KeyPointTable:
        return fromBlock(type, KeyPointParameters{.pointStep = 1, .gridCellSize = 4});
      case TypeId::SegmentGrid:
        return fromBlock(type, SegmentGrid::Parameters{.pointStep = 1, .cellSize = 4});
      case TypeId::StrokeResampler:
        return fromBlock(type, StrokeResampler::Parameters{.pointCount = 20});
      case TypeId::InkRasterizer:
        // The block points into the workshop itself, at `ink_` and `image_`. The test declares the
        // object that it gets after the workshop, so the object ends while both still exist.
        return fromBlock(type, InkRasterizer::Parameters{&ink_, image_, Side, Side, Side, 1, 1});
      case TypeId::ImageInkTracer:
        return fromBlock(type, ImageInkTracer::Parameters{&ink_, image_, Side, Side, 1});
      case TypeId::BitmapFeatureExtractor:
        return fromBlock(type, BitmapFeatureExtractor::Parameters{.width = Side, .height = Side});
      case TypeId::WeightMatrixSet:
        return fromBlock(type, WeightMatrixSet::Parameters{.fractionBits = 10, .inputCount = 500, .outputCount = 3});
      case TypeId::RasterFeatureStage:
        return fromBlock(type, RasterFeatureStage::Parameters{.blob = weights(), .rejectClass = 1});
      case TypeId::StrokeInfo:
        return fromBlock(type, StrokeInfo::Parameters{.engine = lent<AnalysisEngine>(TypeId::AnalysisEngine)});
      case TypeId::SymbolSet: {
        const host::AlphabetEntry letters[] = {{"a"}};
        // The braces fix the order from left to right: the alphabet is kept first and the lexicon
        // after it. Both stay the workshop's.
        return fromBlock(type, SymbolSet::Parameters{keep<HostAlphabet>(engine_.makeAlphabet(letters)), lexicon()});
      }
      case TypeId::LabelMappedGraph:
        return fromBlock(type, LabelMappedGraph::Parameters{lexicon()});
      case TypeId::GrammarGraph:
      case TypeId::OtherCaseGraph:
      case TypeId::VariantRingGraph:
      case TypeId::ArabicFormGraph:
      case TypeId::WordEndJoinerGraph:
      case TypeId::GermanTransliterationGraph:
        return fromBlock(type, GraphDecorator::Parameters{graph()});
      case TypeId::GrammarCursorGraph:
        // A chain of four: the cursor graph takes a GrammarGraph, which was given a
        // LabelMappedGraph, which stands on a lexicon that the workshop keeps.
        return fromBlock(type, GraphDecorator::Parameters{given<LinguisticGraph>(TypeId::GrammarGraph)});
      case TypeId::TransitionTableGraph:
        return fromBlock(type, TransitionTableParams{graph()});
      case TypeId::LookaheadGraph:
        return fromBlock(type, LookaheadGraph::Parameters{graph(), 2});
      case TypeId::LigatureGraph:
        return fromBlock(type, LigatureGraph::Parameters{graph(), {}});

      // From arguments.
      case TypeId::TaskRunner:
        // The casts choose the initialiser's signature. A bare `nullptr` would be deduced as
        // `std::nullptr_t` and name another `Initialisers` type than the one with a `void*`.
        return fromArguments(type, Progress(nullptr), static_cast<void*>(nullptr));
      case TypeId::TypedMemberList:
        return fromArguments(type, ctx_.classOf(TypeId::LabelFilter));
      case TypeId::WordPosition:
        return fromArguments(type, i32(0), i32(1));
      case TypeId::Result:
        return fromArguments(type, lent<ClassifierResource>(TypeId::PunctuationResource));
      case TypeId::TextAlternatives:
        return fromArguments(type, keep<Object>(resultOfTypedText()));
      case TypeId::WordsOfText:
        return fromArguments(type, lent<Object>(TypeId::TextAlternatives));
      case TypeId::WordAlternatives:
        return fromArguments(type, lent<Object>(TypeId::WordsOfText));
      case TypeId::LabelsOfWord:
        return fromArguments(type, lent<Object>(TypeId::WordAlternatives));
      case TypeId::LabelAlternatives:
        return fromArguments(type, lent<Object>(TypeId::LabelsOfWord));
      case TypeId::AnalysisResultCursor:
        return fromArguments(type, lent<ResultList>(TypeId::AnalysisResultList));
      case TypeId::RegexOptionalNode:
      case TypeId::RegexPlusNode:
      case TypeId::RegexStarNode:
        return fromArguments(type, node());
      case TypeId::RegexWeightedNode:
        return fromArguments(type, node(), i32(1));
      case TypeId::RegexSequenceNode:
      case TypeId::RegexAlternationNode:
        // Two calls, since each node is given away. One node passed twice would be handed over
        // twice.
        return fromArguments(type, node(), node());
      case TypeId::RegexAutomatonNode:
        return fromArguments(type, given<MutableAutomaton>(TypeId::MutableAutomaton));
      case TypeId::RegexReferenceNode: {
        const auto definition = DefinitionEntry::make(ctx_);
        *definition = {ctx_, node()};
        return fromArguments(type, &definition);
      }

      // Handed out by another object.
      case TypeId::FixedPointMlp:
        // `give` takes the raw pointer out of its owner and `adopt` puts it under a handle at
        // once, so there is one owner at each moment. The weights stay with the workshop.
        return engine_.adopt(weights()->createNetwork(ctx_).give());
      case TypeId::FloatMlp:
        return engine_.adopt(weights()->createFloatNetwork(ctx_).give());
      case TypeId::LexiconWordIterator: {
        // Called for its side effect: it leaves the lexicon as the last element of `made_`, where
        // the next line finds its handle. Nothing may be kept between these two lines.
        lexicon();
        return {user(), api<LexiconBuilderApi>().lexiconOpenWordIterator(user(), made_.back().handle())};
      }
      case TypeId::DecoderPort:
      case TypeId::CandidateDecoder:
        // What comes back is the recognizer and not an object of the wanted type. That is why the
        // test counts the live objects of the type and does not ask the returned object for it.
        return recognizerThatHasRead();  // it keeps these two inside

      default:
        return engine_.create(type);
    }
  }

 private:
  template <class Block>
  host::Object fromBlock(u32 type, const Block& block) {
    // Address and size come from the same deduced type, so the caller must name the class's own
    // parameter struct. A block of another type would compile here as well.
    return engine_.create(type, &block, sizeof block);
  }
  /// The types of the arguments must be those of the class's `Arguments`.
  template <class... Arguments>
  host::Object fromArguments(u32 type, Arguments... arguments) {
    using Table = Initialisers<i32 (*)(Context&, Object*, Arguments...)>;
    // The table comes back without a type, and this cast trusts the deduced arguments. An `i32`
    // where the class takes a `u16` compiles, but the function would then be called through a
    // wrong pointer type.
    const auto init = static_cast<const Table*>(ctx_.types->initTableOf(ctx_, type))->arguments;
    Object* object = ctx_.types->allocateObject(ctx_, ctx_.classOf(type));
    // The object goes under a handle only after its initialiser has agreed. With no such
    // initialiser, or when it refuses, the bare allocation is freed below and the caller gets an
    // empty handle.
    if (init && init(ctx_, object, arguments...)) return engine_.adopt(object);
    ctx_.types->freeObject(ctx_, object);
    return {};
  }

  // Many of these classes are only declared here, so the casts cannot be checked.
  template <class T>
  T* keep(host::Object object) {
    // The vector may move its handles when it grows, but the objects stay where they are, so the
    // returned pointer holds until the workshop ends.
    return reinterpret_cast<T*>(made_.emplace_back(std::move(object)).get());
  }
  // For arguments that the receiver merely uses: the workshop goes on owning the object. When the
  // receiver takes over the reference, `given` is the one to use.
  template <class T>
  T* lent(u32 type) {
    return keep<T>(make(type));
  }
  // The handle lets go of its reference here, so the receiver must take it over. Given to a class
  // that does not, the object would be left over when the engine counts at its end.
  template <class T>
  T* given(u32 type) {
    return reinterpret_cast<T*>(make(type).give());
  }

  WeightBlob* weights() { return lent<WeightBlob>(TypeId::WeightMatrixSet); }
  LinguisticGraph* graph() { return given<LinguisticGraph>(TypeId::LabelMappedGraph); }
  RegexNode* node() { return given<RegexNode>(TypeId::RegexSymbolNode); }
  // Each call makes another lexicon with the single word "a" and compiles it before it is used.
  // The checks are EXPECT and not ASSERT because ASSERT leaves with a plain `return`, which does
  // not compile in a function that returns a value.
  LabeledResource* lexicon() {
    host::Object words = engine_.create(TypeId::Lexicon);
    const CallerText word{"a", 1};
    EXPECT_TRUE(api<LexiconBuilderApi>().lexiconAddWords(user(), words.handle(), 0, &word) && engine_.compile(words));
    return keep<LabeledResource>(std::move(words));
  }
  // Both local handles close on return, after the result has been fetched. So the result has to
  // live on without a reader held by the workshop.
  host::Object resultOfTypedText() {
    host::Object reader = engine_.create(TypeId::SimpleRecognizer), signs = engine_.create(TypeId::PunctuationResource);
    EXPECT_TRUE(engine_.addResource(reader, signs) && engine_.input(reader).text("a") && engine_.run(reader));
    return {user(), api<ResultProviderApi>().getRecognitionResult(user(), reader.handle())};
  }
  host::Object recognizerThatHasRead() {
    const host::Point<f32> stroke[] = {{0, 0}, {0, 200}};
    host::Object reader = engine_.create(TypeId::FullRecognizer);
    host::Object model = engine_.loadFile(TAVORINE_SOURCE_DIR "/models/latin_words.res");
    EXPECT_TRUE(engine_.addResource(reader, model));
    // The input is not cleared between the runs, so the second one starts from a reader that has
    // already read and gets the same stroke once more.
    for (u32 run = 0; run < 2; run++) EXPECT_TRUE(engine_.input(reader).stroke<f32>(stroke) && engine_.run(reader));
    return reader;
  }

  template <class Api>
  const Api& api() {
    return *engine_.publicTable<Api>();
  }
  u32 user() const { return engine_.handle(); }

  static constexpr u16 Side = 8;
  TestEngine& engine_;
  Context& ctx_;
  u8 image_[Side * Side] = {};
  WideSequenceList ink_;
  // Emptied in the destructor's body, that is, while the ink and the image, to which kept objects
  // may point, are still there.
  std::vector<host::Object> made_;
};

// Learns the type ids by registering the library's types with a callback that merely writes them
// down. Types of other kinds than concrete ones cannot be made and are passed over, but the
// callback still answers 1 for them.
std::vector<u32> concreteTypes() {
  host::Engine engine({.capabilities = {}});  // is offered the basic form
  std::vector<u32> types;
  // It captures nothing, as it has to become a plain function pointer; the vector reaches it
  // through `to`. The cast to the basic descriptor relies on the empty capabilities above.
  const AcceptType note = [](Context&, const void* descriptor, void* to) -> i32 {
    const auto& type = *static_cast<const BasicTypeDescriptor*>(descriptor);
    if (type.kind == KindConcrete) static_cast<std::vector<u32>*>(to)->push_back(type.typeId);
    return 1;
  };
  libraryRecord().registerTypes(engine.context(), note, &types);
  return types;
}

TEST(LibraryTypes, canAllBeMadeAndLeaveNothing) {
  const std::vector<u32> types = concreteTypes();
  // With an empty list the loop below would pass without having tested anything.
  ASSERT_FALSE(types.empty());
  for (const u32 type : types) {
    SCOPED_TRACE("type " + std::to_string(type));
    // A new engine for each type keeps one type's leftovers out of the next one's count. It is
    // declared first and so ends last, after the made object and the workshop have let go of
    // theirs.
    TestEngine engine{libraryRecord()};  // counts what is left at its end
    Workshop workshop(engine);
    const host::Object made = workshop.make(type);
    EXPECT_TRUE(made) << "error " << std::hex << engine.lastError();
    // At least one and not exactly one, since helpers may be of the same type as what is tested.
    EXPECT_GE(engine.liveObjects(type), 1u);
  }
}

}  // namespace
}  // namespace tavorine
