// The graph of one resource, and the union of several.
#include "core/object/making.h"
#include "graphs/graph_fixture.h"
#include "linguistic/symbol_set.h"

namespace tavorine {
namespace {

using LabelMappedGraphTest = GraphTest;

TEST_F(LabelMappedGraphTest, ListsTheWordsThatTheRecognizerCanSpell) {
  // café is missing from the result because the alphabet has no é; it comes back as cafe once
  // diacritics are folded. Without a grammar graph on top, a request for word ends fails.
  use(stack(lexicon({"a", "an", "and", "café", "zoo"})));
  EXPECT_EQ(accepted(), (Costs{{"a", 0}, {"an", 0}, {"and", 0}, {"zoo", 0}}));
  EXPECT_EQ(arcs({})[0].targetWord, WordInitial | Accepting);
  EXPECT_EQ(after("an").stateWord, Accepting);
  EXPECT_EQ(graph->nextWordState(ctx, {after("an")}), (GraphState{0, AtWordStart}));
  EXPECT_FALSE(tryArcs({after("a"), WordEnds}));
  expectResumable(1);

  // Through any decorator, and from the next binding on.
  ASSERT_TRUE(wrapIn<GrammarGraph>(ctx, graph) && bind());
  const u8 on = 1;
  ASSERT_TRUE(ctx.queries->setObjectProperty(ctx, graph.get(), FoldDiacriticsProperty, &on, 1));
  EXPECT_FALSE(accepted().count("cafe"));
  ASSERT_TRUE(bind());
  EXPECT_TRUE(accepted().count("cafe"));

  graph->unbindRecognizer(ctx);
  EXPECT_FALSE(tryArcs({}));
}

TEST_F(LabelMappedGraphTest, GivesALargeStateInBatchesAndFetchesItOnce) {
  DrawnResource& resource = drawn(std::vector<DrawnArc>(300, {1, "a", 2, 7}), {2});
  use(stack(resource));
  ArcList buffer(128);
  ExpansionRequest request = requestFor({.state = {1, 0}, .tag = 3}, buffer);
  resource.expansions = 0;
  // skip moves on by the number of arcs given, so 300 arcs in a buffer of 128 come as 128 + 128 +
  // 44, and a final 0 tells that there are no more.
  for (i32 count : {128, 128, 44, 0}) {
    EXPECT_EQ(graph->expandStateArcs(ctx, request), count);
    request.skip += count;
  }
  // Index 43 is the last arc of the third batch, since the empty fourth one leaves the buffer as
  // it was. All four calls read the state from the resource once.
  EXPECT_EQ(textOf(buffer[43]), "a. +7 t3");
  EXPECT_EQ(resource.expansions, 1u);

  // State 2 has not been read before, so its failure shows in the request. A failure of state 0
  // already stops the binding.
  resource.failingState = 2;
  EXPECT_FALSE(tryArcs({{2, 0}}));
  resource.failingState = 0;
  EXPECT_FALSE(bind());
}

TEST_F(LabelMappedGraphTest, TakesAMaskWithTheNextPosition) {
  use(stack(drawn({{0, "a", 1}, {0, " ", 1}, {0, "b", 1}}, {})));
  ArcList buffer(8);
  ExpansionRequest request = requestFor({}, buffer);
  EXPECT_EQ(graph->expandStateArcs(ctx, request), 3);
  allowOnly("b");
  // The mask has changed but the position has not, so the old answer still stands; only the step
  // of positionB makes the graph look at the mask again. Then the space and b pass, and skip
  // counts only those.
  EXPECT_EQ(graph->expandStateArcs(ctx, request), 3);
  request.positionB++;
  request.skip = 1;
  ASSERT_EQ(graph->expandStateArcs(ctx, request), 1);
  EXPECT_EQ(textOf(buffer[0]), "b");
  request.skip = 0;
  for (const u32 ignoresMask : {1, 0}) {
    request.ignoresMask = ignoresMask;
    EXPECT_EQ(graph->expandStateArcs(ctx, request), ignoresMask ? 3 : 2);
  }
}

TEST_F(LabelMappedGraphTest, GivesSpecialSymbolsTheirReservedLabels) {
  // Being in the alphabet changes nothing for these four: the space still gets its reserved label,
  // and the other three still give no arc.
  useLatinAnd(" \uFFFD\U000F0009\U000F000B");
  // 65535 is LabelNone and stands for an arc that was left out. The NUL symbol is written as a
  // list of one character, because a plain literal would end before it.
  const std::pair<std::string, Label> cases[] = {
      {{'\0'}, 65533},       {"\u00A0", 65532},     {" ", 65531},          {"\U000F000C", 65530}, {"\n", 65529},
      {"\U000F0006", 65528}, {"\U000F0007", 65527}, {"\U000F0000", 65526}, {"\U000F0010", 65523}, {"\U000F0018", 65515},
      {"\U000F0005", 65514}, {"\U000F0020", 65513}, {"\U000F0026", 65507}, {"\uFFFD", 65535},     {"\U000F0009", 65535},
      {"\U000F000B", 65535}, {" \u0301", 65535}};
  for (const auto& [symbol, expected] : cases) {
    use(stack(drawn({{0, symbol, 1}}, {})));
    const ArcList found = arcs({});
    EXPECT_EQ(found.empty() ? LabelNone : found[0].label, expected);
    EXPECT_TRUE(found.empty() || (found[0].path == nullptr) == (expected == LabelSilent));
  }
}

TEST_F(LabelMappedGraphTest, KeepsTheReservedLabelsOfAResourceSeenThroughAnotherAlphabet) {
  ASSERT_TRUE(engine.registerType(describe<SymbolSetResource>(KindAbstract, TypeId::LabeledResource)));
  ASSERT_TRUE(engine.registerType(describe<SymbolSet>(KindConcrete, TypeId::SymbolSetResource)));
  const host::Object few = makeAlphabet(engine, {"b", "a"});
  // The view reads the compiled resource through an alphabet of b and a, so ac is lost with its c,
  // and three labels remain: a, b and the reserved space.
  const Owned<SymbolSet> view = create<SymbolSet>(ctx, few.as<HostAlphabet>(), &keep(compiled("a b|ac")));
  use(stack(*view));
  EXPECT_EQ(accepted(), (Costs{{"a_b", 0}}));
  EXPECT_EQ(reportedLabels().size(), 3u);
  // The graph belongs to the fixture and would outlive the local view it reads, so it has to go
  // first.
  graph.reset();
}

TEST_F(LabelMappedGraphTest, StartsOnlyEndingsWithTheJoiner) {
  useLatinAnd(Joiner);
  use(stack(lexicon({"ab", "\u200Ds"})));
  EXPECT_EQ(accepted(), (Costs{{"ab", 0}}));
  // An entry that starts with the joiner is reached only from a restart, where the joiner is
  // already behind: the word read is s. Without such an entry there is nowhere to restart.
  const GraphState restart = graph->nextWordState(ctx, {{1, JoinerRestart}});
  EXPECT_EQ(restart.stateWord, 0x0D00u);
  EXPECT_EQ(accepted(restart), (Costs{{"s", 0}}));

  use(stack(lexicon({"ab"})));
  EXPECT_TRUE(graph->nextWordState(ctx, {{1, JoinerRestart}}).isNone());
}

TEST_F(LabelMappedGraphTest, ResolvesClassesIntoTheBestThreeCandidates) {
  useLatinAnd("éÉ\uFFFD\U000F0001");
  use(stack(drawn({{0, "a", 1}}, {})));
  const std::pair<Label, std::string> cases[] = {
      {LabelAnyClass, "-é9"},   {LabelLowerClass, "éza"},      {LabelUpperClass, "ÉZA"},
      {LabelDigitClass, "90"},  {LabelLatinLowerClass, "za"},  {LabelLatinUpperClass, "ZA"},
      {LabelLatinClass, "zZa"}, {LabelLatinDigitClass, "9zZ"}, {LabelSpace, ""}};
  // Candidates are taken in the order given, at most three, and a capacity of 1 must give the same
  // letters as 16. The Latin classes pass over é, and a space is no class.
  for (const auto& [classLabel, expected] : cases) {
    for (size_t capacity : {1, 16}) {
      EXPECT_EQ(resolved(classLabel, "\uFFFD-\U000F0001é9ÉzZaA0", {1, 0}, capacity), expected) << classLabel;
    }
  }
  // Here 6 comes before 5, so the digits form no unbroken run, and of the letters there is only a;
  // neither counts for the class.
  useAlphabet("0123465789a");
  ASSERT_TRUE(bind());
  EXPECT_EQ(resolved(LabelLatinDigitClass, "01a"), "") << "only whole runs count";
}

TEST_F(LabelMappedGraphTest, DescribesItsSearchGroup) {
  using enum SearchGroupKind;
  // The kind comes from what follows the last dot, or from a mul-lk- name taken as a whole: a dot
  // before it or an s behind it leaves the group ordinary, as does uri without a dot.
  const std::pair<std::string, SearchGroupKind> cases[] = {{"x.ool_lower", OutOfLexiconLower},
                                                           {"x.y.ool_upper", OutOfLexiconUpper},
                                                           {".ool_any", OutOfLexiconAny},
                                                           {"x.email", Email},
                                                           {std::string(52, 'x') + ".uri", Uri},
                                                           {"mul-lk-phone_number", Pattern},
                                                           {"x.mul-lk-email", Ordinary},
                                                           {"mul-lk-emails", Ordinary},
                                                           {"uri", Ordinary}};
  LabeledResource& grammar = keep(compiled("a"));
  for (const auto& [name, kind] : cases) {
    setName(grammar, name);
    use(stack(grammar));
    EXPECT_EQ(graph->searchGroup(ctx, 0)->flags, GroupIsAutomaton | u32(kind) << 6) << name;
  }
  auto& list = static_cast<LinguisticResource&>(lexicon({"a"}));
  setName(list, "x.uri");
  // Shares are stored in parts of 65536: 0x4000 is 16384 / 65536 = 0.25.
  list.minShare = 0x4000;
  use(stack(list));
  const SearchGroup& group = *graph->searchGroup(ctx, 0);
  EXPECT_EQ(std::tuple(group.flags, group.minShare, group.maxShare), std::tuple(4u << 6, 0.25f, 1.0f));

  DrawnResource& weighted = drawn({{0, "a", 1}}, {});
  weighted.operations.hasWordAttributeB = always<1>;
  graph = stack(weighted);
  EXPECT_FALSE(bind()) << "without its cost table";
}

class GraphUnionTest : public GraphTest {
 protected:
  GraphUnion& useUnion(std::initializer_list<LabeledResource*> resources) {
    Owned<GraphUnion> made = create<GraphUnion>(ctx);
    for (LabeledResource* resource : resources) {
      Graph member = stack(*resource);
      EXPECT_TRUE(made->addMember(ctx, member));
    }
    use(std::move(made));
    return static_cast<GraphUnion&>(*graph);
  }
};

TEST_F(GraphUnionTest, NumbersGroupsStatesAndClassesFromTheLargestMember) {
  DrawnResource& small = drawn({{0, "s", 1}, {1, "t", 2, 5}}, {2});
  DrawnResource& large = drawn({{0, "l", 1}, {0, "m", 9}}, {1, 9});
  DrawnResource& twin = drawn({{0, "u", 2}}, {2});
  small.classes = 3;
  large.classes = 4;
  small.minShare = large.minShare = twin.minShare = 0x8000;
  // Groups run from the largest member: large has states 0 to 9 and gets base 0, small starts at
  // 10 and twin at 13, which makes the limit 16. Classes add up the same way, 4 + 3 + 1 = 8.
  // Members themselves keep the order in which they were added, so member 1 is large but group 1
  // is small.
  GraphUnion& all = useUnion({&small, &large, &twin});

  EXPECT_EQ(shown({}), (Texts{"l.", "m.", "s", "u."}));
  EXPECT_EQ(accepted(), (Costs{{"l", 0}, {"m", 0}, {"st", 5}, {"u", 0}}));
  EXPECT_EQ(std::tuple(graph->groupCount(ctx), graph->stateIdLimit(ctx), graph->classCount(ctx)),
            std::tuple(3u, 16u, 8));
  EXPECT_EQ(graph->groupResource(ctx, 1), &small);
  EXPECT_EQ(graph->groupResource(ctx, 3), nullptr);
  // Three minimum shares of 0.5 ask for 1.5 in all, so each is scaled to 0.5 / 1.5. Once a member
  // is removed, the two left fit and keep 0.5.
  EXPECT_FLOAT_EQ(graph->searchGroup(ctx, 2)->minShare, 1.0f / 3);

  const GraphState end = after("st");
  EXPECT_EQ(end, (GraphState{12, Accepting | 1}));
  EXPECT_EQ(graph->nextWordState(ctx, {end}), (GraphState{0, AtWordStart | 1}));
  EXPECT_EQ(graph->classOfState(ctx, end, 0), 4 + 2);
  EXPECT_EQ(std::tuple(graph->groupOfClass(ctx, 3), graph->groupOfClass(ctx, 4), graph->groupOfClass(ctx, 8)),
            std::tuple(0, 1, 3));
  // Each member is asked in its own numbers: state 12 reaches small as 2, and classes 5 and 6 lose
  // their base of 4 and become 1 and 2, which the digits of 41202 show.
  EXPECT_EQ(std::tuple(graph->stateBaseScore(ctx, end), graph->stateScore(ctx, end), graph->stateExtraScore(ctx, end)),
            std::tuple(10002, 20002, 60002));
  EXPECT_EQ(graph->classScore(ctx, 5, 0, end), 30102);
  EXPECT_EQ(graph->classPairBaseScore(ctx, 5, 6, end), 41202);
  EXPECT_EQ(graph->classPairScore(ctx, 6, 5, end), 52102);
  EXPECT_EQ(resolved(LabelDigitClass, "7", end), "7");
  EXPECT_EQ(classArcs[0].state, end);

  EXPECT_EQ(all.removeMember(ctx, 1)->groupResource(ctx, 0), &large);
  EXPECT_EQ(all.memberAt(ctx, 1)->groupResource(ctx, 0), &twin);
  ASSERT_TRUE(bind());
  // With large gone, small and twin have three states each. The one added first goes first, so u
  // leads to 3 + 2 = 5 in group 1.
  EXPECT_EQ(after("u"), (GraphState{5, WordInitial | Accepting | 1}));
  EXPECT_EQ(graph->searchGroup(ctx, 0)->minShare, 0.5f);
}

TEST_F(GraphUnionTest, ServesItsStartToSeveralRequestsInTurns) {
  useLatinAnd(Joiner);
  useUnion({&lexicon({"a", "b", "\u200Dc"}), &lexicon({"é"}), &keep(compiled("[d-h]x?")), &lexicon({"i", "j"})});
  // Two words come from the first list, ten from the pattern and two from the last; é is not in
  // the alphabet, and the joiner entry waits for a restart.
  EXPECT_EQ(accepted().size(), 14u);
  expectResumable(1);
  EXPECT_EQ(accepted(graph->nextWordState(ctx, {{after("a").id, JoinerRestart | 1}})), (Costs{{"c", 0}}));
  allowOnly("bex");
  EXPECT_EQ(accepted(), (Costs{{"b", 0}, {"e", 0}, {"ex", 0}}));
}

TEST_F(GraphUnionTest, HoldsNoneTo128Members) {
  GraphUnion& all = useUnion({});
  EXPECT_EQ(std::tuple(arcs({}).size(), graph->stateIdLimit(ctx), graph->classCount(ctx)), std::tuple(0u, 0u, 0));
  LabeledResource& resource = lexicon({"ab"});
  for (u32 i = 0; i <= 128; i++) {
    Graph member = stack(resource);
    // This call takes a bare pointer. Once a member is accepted the union has it and the local
    // handle must let go; the 129th is refused and stays with its handle.
    EXPECT_EQ(statics<GraphUnion>(ctx).addMember(ctx, &all, member.get()), i < 128);
    if (i < 128) static_cast<void>(member.give());
  }
  ASSERT_TRUE(bind());
  EXPECT_EQ(shown({arcs({}).at(127).state()}), Texts{"b."});
}

TEST_F(GraphTest, DecoratorsAreMadeFromTheirBlocksAndLeaveARefusedGraphToTheCaller) {
  graph = newObjectFromBlock<LinguisticGraph>(ctx, TypeId::LabelMappedGraph, &lexicon({"a"}));
  // A cursor graph needs a grammar graph below it, a transition table needs its whole parameter
  // block, and null is no graph at all. The refused calls must leave graph alive, because the
  // wrapping below goes on with it.
  EXPECT_FALSE(newObjectFromBlock<LinguisticGraph>(ctx, TypeId::GrammarCursorGraph, graph.get()));
  EXPECT_FALSE(newObjectFromBlock<LinguisticGraph>(ctx, TypeId::TransitionTableGraph, graph.get()));
  EXPECT_FALSE(newObjectFromBlock<LinguisticGraph>(ctx, TypeId::GrammarGraph, nullptr));
  ASSERT_TRUE(wrapObject(ctx, graph, TypeId::TransitionTableGraph, TransitionTableParams{graph.get()}));
  for (u32 type : {TypeId::WordEndJoinerGraph, TypeId::GermanTransliterationGraph, TypeId::VariantRingGraph,
                   TypeId::ArabicFormGraph, TypeId::GrammarGraph, TypeId::GrammarCursorGraph}) {
    ASSERT_TRUE(wrapObject(ctx, graph, type)) << type;
  }
  ASSERT_TRUE(wrapObject(ctx, graph, TypeId::LigatureGraph, LigatureGraph::Parameters{graph.get()}));
  ASSERT_TRUE(wrapObject(ctx, graph, TypeId::LookaheadGraph, LookaheadGraph::Parameters{graph.get(), 1}));
  ASSERT_TRUE(bind());
  EXPECT_EQ(accepted(), (Costs{{"a", 0}, {"A", 1}}));
}

}  // namespace
}  // namespace tavorine
