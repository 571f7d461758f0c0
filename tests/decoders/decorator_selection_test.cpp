// Which decorators a resource and a classifier get, and in which order.
#include "decoders/lexical/decorator_selection.h"

#include "graphs/graph_fixture.h"
#include "linguistic/old_streams.h"

namespace tavorine {
namespace {

// Builds the graph of a resource, or rebuilds a stack, and reads back the type numbers of its
// decorators, so that a test compares plain lists. The outcome hangs on the resource's name and
// mode word, the classifier's name and options, and the pipeline, so these must be set before the
// graph is made.
class DecoratorSelectionTest : public GraphTest {
 protected:
  using Types = std::vector<u32>;
  enum : u32 { Joiner = 661, German = 675, Patterns = 658, OtherCase = 657, Rings = 659, Arabic = 660 };

  /// The innermost first.
  Types decoratorsOf(LinguisticGraph* top) {
    Types types;
    // Walks from the outermost decorator inwards and stops at the first graph that is none.
    // Inserting at the front turns the order round.
    for (; ctx.isInstanceOf(top, TypeId::GraphDecorator); top = static_cast<GraphDecorator*>(top)->inner()) {
      types.insert(types.begin(), ctx.types->descriptorOfClass(ctx, top->methodTable->getClass(ctx, top))->typeId);
    }
    return types;
  }
  Graph member(LabeledResource& resource) { return makeMemberGraph(ctx, resource, recognizer->resource, pipeline); }

  /// Gives the classifier a list of options, as a model bundle has.
  void useOptions() {
    const u8 depth = 2;
    // Labels are numbers of the alphabet in use, so a test has to choose its alphabet before it
    // calls this.
    const LigatureRecord record = {label("a"), label("b"), LabelNone, label("z")};
    options.push_back(engine.create(TypeId::LookaheadOption, &depth, 1));
    options.push_back(makeAlphabet(engine, {"no option"}));
    options.push_back(engine.load(StoredBytes(TypeId::LigatureOption, 256).add(1u, record).bytes()));
    withOptions.tuningObjectCount = always<3>;
    // A lambda without captures can become a plain function pointer, which is why the list of
    // options is static.
    withOptions.tuningObject = [](Context&, ClassifierResource*, u32 index) { return options[index].as<Object>(); };
    recognizer->resource->methodTable = &withOptions.base.object;
    pipeline.tolerance50 = 50;
  }
  // The table in use may be withOptions, which dies with this fixture, so the resource gets the
  // static one back first. The options are let go while the engine still lives.
  void TearDown() override {
    options.clear();
    recognizer->resource->methodTable = &ScriptedResource::table.base.object;
  }

  RecognitionPipeline pipeline;
  ClassifierResource::Methods withOptions = ScriptedResource::table;
  static inline std::vector<host::Object> options;
};

TEST_F(DecoratorSelectionTest, FollowsNamesAlphabetAndModes) {
  // The low bits of modes pick nothing for 0, Patterns for 1 and OtherCase for 2, and 8 adds
  // Rings. A matchMode or caseMode other than -1 overrules them: in the fourth row 8 alone would
  // give Rings, but 2 and 0 make it OtherCase.
  const struct {
    // German needs a classifier name that is de_DE or goes on with a hyphen, and a word with an
    // umlaut or sharp s. Joiner follows the resource's own name, in which upper and lower case
    // differ.
    std::string word, name, classifierName;
    u32 modes;
    i32 matchMode, caseMode;
    Types expected;
  } cases[] = {
      {"a", "", "", 1, -1, -1, {Patterns}},
      {"a", "", "", 0, -1, -1, {}},
      {"a", "", "", 2 | 8, -1, -1, {OtherCase, Rings}},
      {"a", "", "", 0 | 8, 2, 0, {OtherCase}},
      {"a", "", "", 1, 0, 1, {Rings}},
      {"7", "", "", 1, 1, -1, {}},
      {"ä", "", "de_DE-ak-cur", 1, -1, -1, {German, Patterns}},
      {"Ü", "", "de_DE", 0, -1, -1, {German}},
      {"ä", "", "de_DE2-ak", 0, -1, -1, {}},
      {"ä", "de_DE", "-de_DE", 0, -1, -1, {}},
      {"a", "", "de_DE", 0, -1, -1, {}},
      {"\u0628", "", "", 1, -1, -1, {Arabic}},
      {"학", "ko_KR_johab-lk-text.lex.level1", "", 1, -1, -1, {Joiner}},
      {"학", "korean_wansung-lk-free_basic.lex.level1", "", 1, -1, -1, {Joiner}},
      {"학", "ko_KR-lk-free.lex.level1", "", 1, -1, -1, {}},
      {"학", "korean-lk-free.lex", "", 1, -1, -1, {}},
      {"학", "ko_kr-lk-text.lex", "", 1, -1, -1, {}},
      {"ß\u0628", "ko_KR-lk-standard_lexicon", "de_DE", 1 | 8, -1, -1, {Joiner, German, Patterns, Rings, Arabic}},
  };
  for (const auto& each : cases) {
    auto& resource = static_cast<LinguisticResource&>(lexicon({each.word}));
    setName(resource, each.name);
    setName(*recognizer->resource, each.classifierName);
    resource.modeWord = each.modes;
    pipeline.optionalModeA = each.matchMode;
    pipeline.optionalModeB = each.caseMode;
    EXPECT_EQ(decoratorsOf(member(resource).get()), each.expected) << &each - cases;
  }
}

TEST_F(DecoratorSelectionTest, HandsOnALexiconsClassModel) {
  // The word "a" in a lexicon of one class; the numbers of its model count up from 0, and all else is worth nothing.
  StoredBytes bytes(LexiconResource::typeId, LexiconResource::formatVersion);
  addBaseWithAlphabet(bytes, 769, "a");
  bytes.add(u8(4 | 2), 0u, u16(1)).add(0.0f, 0.0f, 0.0f, u16(3));
  bytes.add(0.0f, 0.0f, u16(2), u8(0)).add(0.0f, 0.0f, u16(2), u8(0)).fill(18 * 4).add(u8(1));
  for (u32 i = 0; i < 81 + 729; i++) bytes.add(f32(i));
  bytes.add(9.0f, 9.0f, 1.0f, 0.5f, 9.0f, 9.0f);
  bytes.add(-50000, -50000, -50000, u8(0), u16(1), 2u, u8(1), u8(1)).add(u8(0), u8(0x80), u8(1), u8(0));
  host::Object loaded = engine.load(bytes.bytes());
  ASSERT_TRUE(loaded);
  auto& resource = static_cast<LinguisticResource&>(keep(std::move(loaded)));
  // Mode 1 lays Patterns over the lexicon, so the scores below, asked after a capital A, have to
  // pass through a decorator.
  resource.modeWord = 1;
  use(member(resource));
  // Entry i of the model holds i, so a score tells which entry was read: 9 + 2 is entry 11, among
  // the first 81, and 81 + 81 + 2 is entry 164, among the 729 after them.
  EXPECT_EQ(graph->classScore(ctx, 1, 0, after("A")), 8192 + 4096 * (9 + 2));
  EXPECT_EQ(graph->classPairScore(ctx, 1, 0, after("A")), 8192 + 4096 * (81 + 81 + 2));
}

TEST_F(DecoratorSelectionTest, RebuildsWhatLiesOverTheGrammarGraph) {
  graph = stack<GrammarGraph>(lexicon({"ab"}));
  const LinguisticGraph* grammar = graph.get();
  // Each call starts again from the same grammar graph, so that graph has to survive the
  // rebuilding, while the decorators laid over it by the call before must be gone.
  const auto rebuilt = [&] {
    EXPECT_TRUE(rebuildTopDecorators(ctx, graph, grammar, *recognizer->resource, pipeline));
    return decoratorsOf(graph.get());
  };
  EXPECT_EQ(rebuilt(), Types{656});
  useLatinAnd("\U000F0009");
  useOptions();
  EXPECT_EQ(rebuilt(), (Types{656, 662, 655, 670}));
  pipeline.tolerance50 = 0;
  EXPECT_EQ(rebuilt(), (Types{656, 662, 670}));
}

TEST_F(DecoratorSelectionTest, AWholeStackSurvivesEveryFailingAllocation) {
  useAlphabet("abzsSßABé\u0628\u200D\U000F0009\U000F000A");
  useOptions();
  setName(*recognizer->resource, "de_DE");
  auto& list = static_cast<LinguisticResource&>(lexicon({"abß", "á", "\u0628"}));
  auto& pattern = static_cast<LinguisticResource&>(keep(compiled("a b")));
  setName(list, "ko_KR-lk-text.lex");
  list.modeWord = 1 | 8;
  pattern.modeWord = 2;
  const auto scenario = [&] {
    Owned<GraphUnion> members = create<GraphUnion>(ctx);
    for (LabeledResource* resource : {&list, &pattern}) {
      Graph one = members ? member(*resource) : Graph();
      if (!one || !members->addMember(ctx, one)) return false;
    }
    graph = std::move(members);
    const GrammarGraph* grammar = wrapIn<GrammarGraph>(ctx, graph);
    if (!grammar || !rebuildTopDecorators(ctx, graph, grammar, *recognizer->resource, pipeline) || !bind())
      return false;
    // Under ever longer paths, until the trie has had to grow.
    LabelPathNode* parent = nullptr;
    for (u32 i = 0; i < 30; i++) {
      const auto found = tryArcs({.parent = parent});
      if (!found || !tryArcs({.state = found->back().state(), .expansion = WordEnds, .parent = parent})) return false;
      parent = found->back().path;
    }
    return true;
  };
  // Leaves no graph and a released trie behind whether or not the scenario got through, so that
  // each repetition has to ask for their memory again.
  const auto cleanScenario = [&] {
    const bool done = scenario();
    graph.reset();
    trie.release();
    return done;
  };
  ASSERT_TRUE(cleanScenario());  // alphabets keep what they have found out about their labels
  forEachFailingAllocation(engine, cleanScenario);
}

}  // namespace
}  // namespace tavorine
