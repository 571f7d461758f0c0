// The graphs above the union: separators between words, gap labels, and what a classifier's options add.
#include "core/object/making.h"
#include "families/front_stand_in.h"
#include "families/hypothesis_lattice.h"
#include "graphs/graph_fixture.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

// Silent is a string of one NUL. The braces are needed, since the literal "\0" would give an empty
// string.
const std::string NoBreak = "\u00A0", Enclose = "\U000F0000", Private = "\U000F0010", Silent = {'\0'};

class GrammarGraphTest : public GraphTest {
 protected:
  GrammarGraph& useGrammar(std::vector<DrawnArc> arcs, std::set<u32> finals = {}) {
    use(stack<GrammarGraph>(drawn(std::move(arcs), std::move(finals))));
    return static_cast<GrammarGraph&>(*graph);
  }
  /// "a", then these symbols in a row, then "b"; every state but the one behind "a" accepts.
  void useChain(const Texts& symbols) {
    std::vector<DrawnArc> chain = {{0, "a", 1}};
    // chain.size() is the number of the state reached so far. Every hidden arc costs 1 and the
    // final b costs 100, so the expected totals tell how many arcs were passed: +102 means two and
    // the b.
    for (const std::string& symbol : symbols) chain.push_back({u32(chain.size()), symbol, u32(chain.size() + 1), 1});
    chain.push_back({u32(chain.size()), "b", u32(chain.size() + 1), 100});
    useGrammar(chain, {2, 3, 4, 5, 6, 7, 8, 9, 10});
  }
};

TEST_F(GrammarGraphTest, GivesTheLettersBehindHiddenArcs) {
  // The symbols passed show before the letter, and k is the kind of the strongest separator: a
  // line break wins over a space, and a space over a no-break space. Seven hidden arcs may come in
  // a row; an eighth leaves nothing. The last symbol is given by itself like a letter, so its own
  // cost of 1 is all.
  const std::pair<Texts, Texts> cases[] = {
      {{" "}, {"_b. +101 k2"}},
      {{NoBreak}, {"~b. +101 k3"}},
      {{"\n", " "}, {"/_b. +102 k1"}},
      {{NoBreak, " ", NoBreak}, {"~_~b. +103 k2"}},
      {{Enclose, "\U000F0006"}, {"<@b. +102 k5"}},
      {{Silent, "\U000F000C"}, {"|b. +102"}},
      {Texts(7, Private), {"@@@@@@@b. +107"}},
      {Texts(8, Private), {}},
      {{"\U000F0022"}, {"#. +1"}},
  };
  for (const auto& [symbols, expected] : cases) {
    useChain(symbols);
    EXPECT_EQ(shown({{1, 0}}), expected);
  }
  for (const auto& [symbol, count] : {std::pair{"\n", 0u}, {"\U000F0007", 0u}, {"\U000F0006", 1u}}) {
    useChain({symbol});
    EXPECT_EQ(arcs({{1, 0}, Letters, 3, 3}).size(), count) << "before the first ink";
  }

  useGrammar({{0, "a", 1},
              {1, "x", 4},
              {1, " ", 2},
              {1, "y", 4},
              {2, " ", 2},
              {2, "p", 4},
              {2, "\n", 3},
              {2, "q", 4},
              {3, " ", 1},
              {3, "r", 4},
              {3, "s", 4}},
             {2, 3});
  // Ways through hidden arcs are given at the place of the arc that opens them, so _p stands
  // between x and y. A state already on the way is not entered again, which ends both the loop at
  // 2 and the way from 3 back to 1.
  EXPECT_EQ(shown({{1, 0}}), (Texts{"x", "_p k2", "_/r k1", "_/s k1", "_q k2", "y"}));
  expectResumable(1, {Letters, WordEnds, Alternates});
}

TEST_F(GrammarGraphTest, BeginsAWordWithWhatPartsItFromTheOneBefore) {
  GrammarGraph& grammar = useGrammar({{0, "a", 1}, {0, NoBreak, 2}, {2, "b", 1}});
  const auto afterWord = [&](EndKind kind) { return shown({{0, AtWordStart | u32(kind) << 13}}); };
  // With no end noted in the state word, the graph puts in a separator itself, such as a space
  // before a. A noted line break takes that place instead and gives k1 to both words.
  EXPECT_EQ(afterWord(EndKind::None), (Texts{"_a k2", "~~b k3"}));
  EXPECT_EQ(afterWord(EndKind::LineBreak), (Texts{"/a k1", "/~b k1"}));
  EXPECT_EQ(afterWord(EndKind::Space), (Texts{"_a k2", "_~b k2"}));
  EXPECT_EQ(shown({{0, AtWordStart}, Letters, 2, 2}), (Texts{"a", "~b k3"}));
  EXPECT_EQ(shown({{2, AtWordStart}}), Texts{"|b"});
  EXPECT_EQ(shown({{2, AtWordStart | JoinerRestart}}), Texts{"b"});

  // The recognizer's resource points to this local table, so the old one must be put back before
  // the test ends. With classifier index 3 the grammar label decides what parts two words: with
  // LabelNone they meet at a bare joint, LabelSpace gives a space, and a label outside the
  // alphabet gives nothing.
  ClassifierResource::Methods ideographic = ScriptedResource::table;
  ideographic.classifierIndex = always<3>;
  recognizer->resource->methodTable = &ideographic.base.object;
  for (const auto& [label, expected] : {std::pair{LabelNone, "|a"}, {LabelSpace, "_a k2"}, {Label(9999), "a"}}) {
    statics<GrammarGraph>(ctx).setGrammarLabel(ctx, &grammar, label);
    EXPECT_TRUE(bind());
    EXPECT_EQ(afterWord(EndKind::None)[0], expected);
  }
  recognizer->resource->methodTable = &ScriptedResource::table.base.object;
}

TEST_F(GrammarGraphTest, FindsWhereWordsEnd) {
  useChain({Private, " ", "\U000F000C"});
  // Each stretch of the chain that stops in an accepting state is an end, the longest first. The
  // costs 3, 2 and 1 count the hidden arcs taken.
  EXPECT_EQ(shown({{1, 0}, WordEnds}), (Texts{"@|. +3 k2", "@(_). +2 k2", "@. +1"}));
  EXPECT_EQ(arcs({{1, LabelAccepted}, WordEnds})[2].targetWord, Accepting | LabelAccepted);

  useChain({" ", "\n"});
  EXPECT_EQ(shown({{1, 0}, WordEnds}), (Texts{"(/). +2 k1", "(_). +1 k2"})) << "of two separators the stronger counts";
  useChain({"\n"});
  EXPECT_EQ(shown({{1, 0}, WordEnds, 8}), Texts{"(/). +1 k1"});
  EXPECT_EQ(shown({{1, 0}, WordEnds, 9}), Texts{}) << "after the last ink";

  useGrammar({{0, "a", 1}, {1, " ", 1, 1}}, {1});
  EXPECT_EQ(shown({{1, Accepting}, WordEnds}), (Texts{"(_). +2 k2", "(_). +1 k2"})) << "a loop is followed once";

  useGrammar({{1, Private, 2, 1}, {2, " ", 5}, {1, Enclose, 3, 2}, {3, "b", 5}, {1, NoBreak, 5, 4}}, {5});
  EXPECT_EQ(shown({{1, 0}, Alternates}), (Texts{"@. +1", "(~). +4 k3"}));
}

/// Kinds of hidden arcs, of which each may follow each, with so many letters behind each.
TEST_F(GrammarGraphTest, RefusesAGrammarWithTooManyWaysThroughItsHiddenArcs) {
  const Texts kinds = {" ", NoBreak, "\n", "\U000F0006", "\U000F0007", "\U000F000C", Private};
  // The limit is on ways, not on arcs: 4 kinds make 65 ways, which with 600 letters each give
  // 39000 arcs and pass, while 7 kinds make 13700 ways and are refused. Word ends and alternates
  // are refused with 6 kinds already, where letters still pass.
  const std::tuple<Expansion, u32, u32, bool> cases[] = {{WordEnds, 6, 1, false},
                                                         {Alternates, 6, 1, false},
                                                         {Letters, 7, 1, false},
                                                         {Letters, 4, 600, true},
                                                         {Letters, 6, 1, true}};
  for (const auto& [expansion, count, letters, isRead] : cases) {
    std::vector<DrawnArc> all;
    // Counts the ways that enter no state twice. For 4 kinds the value grows 1, 2, 5, 16, 65, and
    // for 6 it ends at 1957.
    size_t ways = 1;
    for (u32 from = 1; from <= count + 1; from++) {
      all.insert(all.end(), letters, {from, "b", 0});
      for (u32 to = 2; to <= count + 1; to++) all.push_back({from, kinds[to - 2], to});
      if (from <= count) ways = 1 + from * ways;
    }
    useGrammar(all, {2});
    engine.clearError();
    EXPECT_EQ(tryArcs({{1, 0}, expansion}).value_or(ArcList()).size(), isRead ? ways * letters : 0) << count;
    EXPECT_EQ(engine.lastError(), isRead ? ErrorNone : ErrorSyntaxTooComplex);
    // If the ways were added up over requests, 80 times 1957 would go far beyond the 13700 that
    // are refused.
    for (u32 i = 0; isRead && i < 80; i++) ASSERT_TRUE(tryArcs({{1, 0}})) << "each request is counted by itself";
  }
}

TEST_F(GrammarGraphTest, AsksAFilterInPlaceOfItsOwnRulesAndPassesFailuresOn) {
  DrawnResource& resource = drawn({{0, "a", 1}, {1, "b", 2}, {1, " ", 2}, {2, "c", 3}}, {2});
  use(stack<GrammarGraph>(resource));
  auto* grammar = static_cast<GrammarGraph*>(graph.get());
  // The filter sets emit and returns 1, so arcs are both given and followed: b ends at state 2 and
  // bc goes on from there. The graph's own rules are off, which is why the space appears as an arc
  // of its own, until a null filter brings them back.
  const ArcFilterFunction everything = [](Context&, ArcFilterRecord* record, void*) { return u32(record->emit = 1); };
  statics<GrammarGraph>(ctx).setStateArcFilter(ctx, grammar, everything, nullptr);
  statics<GrammarGraph>(ctx).setWordEndArcFilter(ctx, grammar, everything, nullptr);
  EXPECT_EQ(shown({{1, 0}}), (Texts{"bc", "b.", "_."}));
  EXPECT_EQ(shown({{1, 0}, WordEnds}), (Texts{"b.", "_."}));
  statics<GrammarGraph>(ctx).setStateArcFilter(ctx, grammar, nullptr, nullptr);
  EXPECT_EQ(shown({{1, 0}}), (Texts{"b.", "_c k2"}));

  resource.failingState = 2;
  ASSERT_TRUE(bind());
  for (Expansion expansion : {Letters, WordEnds, Alternates}) EXPECT_FALSE(tryArcs({{1, 0}, expansion}));
}

/// A front whose lattice has a soft break at position 7.
struct SoftBreakFront : Object {
  static constexpr u32 typeId = TypeId::RecognizerFront;
  // The lattice functions get no pointer to the front, so the setting is static. useFront has to
  // be followed by a binding before a graph takes notice.
  static inline u8 gapIsSpace;
  static HypothesisLattice* lattice(Context&, CharacterRecognizer*) {
    static const HypothesisLattice::Methods methods = {
        .directSeparatorCosts = [](Context&, HypothesisLattice*) { return gapIsSpace; },
        .separatorMarkAt = [](Context&, HypothesisLattice*, i32 position) { return u8(position == 7); }};
    static HypothesisLattice one;
    one.methodTable = &methods.object;
    return &one;
  }
  static constexpr FrontOperations::Statics statics = {.lattice = &lattice};
};

/// The gap labels are shown as N (line break), S (space) and B (no-break space).
class GrammarCursorGraphTest : public GraphTest {
 protected:
  void SetUp() override {
    GraphTest::SetUp();
    ASSERT_TRUE(engine.registerType(describe<SoftBreakFront>(KindConcrete, 3)));
    useAlphabet("a(),'x-\U000F0009\U000F000A\U000F000B");
    ClassModel& classes = classifier.as<ScriptedResource>()->compactModel;
    // Two steps lead from a label to its category, groupValues[labelGroup[label]]. With labels in
    // the order of the alphabet above, a has group 4 and so category 0; ( ends at 1, ) at 2, - at
    // 3, the comma at 4, ' at 5 and x at 6.
    ASSERT_TRUE(classes.groupValues.assign(ctx, std::vector<u32>{5, 4, 2, 1, 0, 6, 3}));
    ASSERT_TRUE(classes.labelGroup.assign(ctx, std::vector<i8>{4, 3, 2, 1, 0, 5, 6}));
  }
  void useFront(bool gapIsSpace) {
    SoftBreakFront::gapIsSpace = gapIsSpace;
    recognizer->operations.object.getClass = objectMethods<SoftBreakFront>().getClass;
  }
  void useCursor(std::vector<DrawnArc> arcs, std::set<u32> finals = {}) {
    use(stack<GrammarGraph, GrammarCursorGraph>(drawn(std::move(arcs), std::move(finals))));
  }
  Texts gaps(GraphState state, u32 at = 5) {
    Texts texts = shown({.state = state, .positionA = at});
    for (std::string& text : texts) {
      for (const auto& [gap, mark] : {std::pair{"\U000F0009", "N"}, {"\U000F000A", "S"}, {"\U000F000B", "B"}}) {
        if (const size_t place = text.find(gap); place != text.npos) text.replace(place, 4, mark);
      }
    }
    return texts;
  }
  GraphState afterWord(u32 category, u8 endKind = 0) {
    return graph->nextWordState(ctx, {.state = {1, Accepting}, .wordClass = category, .endKind = endKind});
  }
};

TEST_F(GrammarCursorGraphTest, PricesTheFirstLetterOfAWordThatFollowsWithoutAGap) {
  useCursor({{0, "a", 1, 5}, {0, "(", 1}, {0, ")", 1}, {0, ",", 1}, {0, "'", 1}, {0, "x", 1}});
  // Behind a word the graph waits in a state of its own, whose id counts down from the top by
  // category: 2 gives -1 - 2 = -3.
  EXPECT_EQ(afterWord(2), (GraphState{u32(-3), AtWordStart}));
  // After category 0 an a without a gap is not offered, while an opening bracket costs 122880.
  // Such a price is added to the arc's own cost, so a after category 2 costs 122880 + 5. Behind a
  // gap only the own cost is left.
  EXPECT_EQ(gaps(afterWord(0)), (Texts{"_(S) k2", "|( +122880", "|)", "|,", "|x"}));
  EXPECT_EQ(gaps(afterWord(2)), (Texts{"_(S) k2", "|a +122885", "|( +122880", "|)", "|,", "|x"}));
  EXPECT_EQ(gaps(afterWord(4)), (Texts{"_(S) k2", "|a +122885", "|( +122880", "|)", "|, +122880", "|x"}));
  EXPECT_EQ(gaps(afterWord(6)), (Texts{"_(S) k2", "|a +5", "|(", "|)", "|,", "|x"}));
  EXPECT_EQ(afterWord(12), afterWord(6));
  EXPECT_EQ(gaps(after("\U000F000A", afterWord(0)))[0], "a +5 k2");
  EXPECT_TRUE(graph->nextWordState(ctx, {{1, JoinerRestart}}).isNone()) << "as the resource says";

  // First letters of the categories 0 to 5, after words that end with one of them.
  const Texts allowed[] = {{"|( +122880", "|)", "|-", "|,"},
                           {"|a", "|(", "|)", "|-", "|,"},
                           {"|a +122880", "|( +122880", "|)", "|- +122880", "|,"},
                           {"|a", "|( +122880", "|)", "|-", "|,"},
                           {"|a +122880", "|( +122880", "|)", "|- +122880", "|, +122880"},
                           {"|a", "|(", "|)", "|-", "|,"}};
  useCursor({{0, "a", 1}, {0, "(", 1}, {0, ")", 1}, {0, "-", 1}, {0, ",", 1}, {0, "'", 1}});
  for (u32 category = 0; category < std::size(allowed); category++) {
    Texts found = gaps(afterWord(category));
    found.erase(found.begin());  // the gap
    EXPECT_EQ(found, allowed[category]) << category;
  }

  useCursor({{0, "a", 1, 5}, {0, "(", 1}, {0, ")", 1}, {0, ",", 1}, {0, "'", 1}, {0, "x", 1}});
  useFront(false);
  // With gapIsSpace false the price is only 8192 and no letter is barred: a comes back at 8192 +
  // 5, and ' appears as well. The new front counts from this binding on.
  ASSERT_TRUE(bind());
  EXPECT_EQ(gaps(afterWord(0)), (Texts{"|(S) k2", "|a +8197", "|( +8192", "|)", "|,", "|' +8192", "|x"}));

  recognizer->operations.getLabelClasses = always<nullptr>;
  ASSERT_TRUE(bind());
  EXPECT_EQ(gaps(afterWord(0), 7), Texts{});
}

TEST_F(GrammarCursorGraphTest, ShowsTheGrammarsSeparatorsAsGaps) {
  useFront(true);
  useCursor({{0, "a", 1},
             {0, NoBreak, 4, 9},
             {4, "x", 3},
             {1, " ", 2, 7},
             {1, "\n", 5},
             {1, NoBreak, 6},
             {1, ",", 3},
             {2, "x", 3},
             {5, "a", 3},
             {5, NoBreak, 6},
             {6, " ", 3}},
            {2, 3});
  EXPECT_EQ(gaps({}), (Texts{"a", "~x. +9 k3"}));
  // Of several separators the strongest counts.
  EXPECT_EQ(gaps(after("a")), (Texts{"_(S) +7 k2", "/~_(N) k1", "/~(N) k1", "/(N) k1", "~_(S) k2", "~(B) k3", ",."}));
  // The gap label leads to state 2 behind the space and notes kind 2 in the state word, so the
  // letter read next still carries k2.
  EXPECT_EQ(after("a\U000F000A"), (GraphState{2, 2 << 13}));
  EXPECT_EQ(gaps(after("a\U000F000A")), Texts{"x. k2"});

  EXPECT_EQ(gaps(afterWord(0, 1)), (Texts{"|~(S) +9 k3", "_(N) k1", "~(N) +9 k1"}));
  EXPECT_EQ(gaps(afterWord(0, 3)), (Texts{"_(S) k2", "~(S) +9 k2"}));
  // The gap has been read but the next word has not begun. Such waiting states also count down
  // from the top, and no word can end in one.
  EXPECT_EQ(arcs({afterWord(0, 1)})[1].target, u32(-10));
  EXPECT_EQ(gaps({u32(-10), 0}), Texts{"a k1"});
  EXPECT_EQ(arcs({{u32(-11), 0}, WordEnds}).size(), 0u);
  expectResumable(1, {Letters, WordEnds, Alternates}, {{}, afterWord(0), afterWord(1), afterWord(0, 1)});

  // At a soft break no gap label is needed.
  EXPECT_EQ(gaps(after("a"), 7), (Texts{"^x. +7", "^a.", ",."}));
  EXPECT_EQ(gaps(afterWord(0, 2), 7), (Texts{"_(S) k2", "~(S) +9 k2", "^a k2"}));
  EXPECT_EQ(gaps({u32(-11), 0}, 7), Texts{"a k2"});

  // This alphabet lacks the no-break gap, so the way that ended in B disappears; the other ways
  // stay as they were.
  useAlphabet("ax,\U000F0009\U000F000A");
  ASSERT_TRUE(bind());
  EXPECT_EQ(gaps(after("a")), (Texts{"_(S) +7 k2", "/~_(N) k1", "/~(N) k1", "/(N) k1", "~_(S) k2", ",."}));
}

TEST_F(GrammarCursorGraphTest, FindsTheLatticeThroughAStandIn) {
  EXPECT_EQ(latticeOf(ctx, *recognizer), nullptr);
  useFront(true);
  ASSERT_TRUE(engine.registerType(familyOf(TypeId::CandidateDecoder, 3)));
  const ObjectMethods methods = {
      .getClass = [](Context& c, const Object*) { return c.classOf(TypeId::CandidateDecoder); }};
  FrontStandIn standIn = {};
  standIn.methodTable = &methods;
  standIn.front = &*recognizer;
  EXPECT_NE(latticeOf(ctx, standIn), nullptr);
}

class GraphOptionTest : public GraphTest {
 protected:
  // Runs the option on a pipeline that holds nothing but the tolerance set here. The option
  // replaces the fixture's graph through the pointer it is given and does not bind it, so callers
  // bind afterwards.
  bool apply(const host::Object& option, u8 tolerance = 0) {
    RecognitionPipeline pipeline;
    pipeline.tolerance50 = tolerance;
    Object* object = option.as<Object>();
    return interfaceOf<GraphFactoryOption>(ctx, object)->wrapGraph(ctx, object, {&pipeline, &graph}) != 0;
  }
  host::Object ligatures(const std::vector<LigatureRecord>& records) {
    return engine.load(StoredBytes(TypeId::LigatureOption, 256).add(u32(records.size())).addAll(records).bytes());
  }
  host::Object lookahead(u8 maxDepth) { return engine.create(TypeId::LookaheadOption, &maxDepth, 1); }
  void useLookahead(LabeledResource& resource, u8 depth) {
    graph = stack<GrammarGraph>(resource);
    ASSERT_TRUE(wrapIn<LookaheadGraph>(ctx, graph, depth) && bind());
  }
};

TEST_F(GraphOptionTest, LigaturesStandForTheirLetters) {
  useLatinAnd("ﬀﬁﬃﬄ");
  const Label f = label("f"), i = label("i"), l = label("l");
  // The fourth label stands for the letters before it, and LabelNone as the third makes a pair.
  // Label 9999 is not in the alphabet, and a record that begins with the silent label is no
  // ligature, so neither gives an arc.
  const std::vector<LigatureRecord> records = {{f, f, i, label("ﬃ")},
                                               {f, f, l, label("ﬄ")},
                                               {f, i, LabelNone, label("ﬁ")},
                                               {f, i, LabelNone, 9999},
                                               {LabelSilent, f, LabelNone, f}};
  DrawnResource& resource = drawn({{0, "a", 1},
                                   {1, "f", 2, 1},
                                   {2, "f", 3, 10},
                                   {3, "i", 4, 100},
                                   {3, "l", 5, 200},
                                   {2, "i", 4, 20},
                                   {2, " ", 6},
                                   {6, "i", 4},
                                   {0, " ", 1, 1000},
                                   {0, Silent, 1}},
                                  {4});
  graph = stack<GrammarGraph>(resource);
  ASSERT_TRUE(apply(ligatures(records)) && bind());  // the option is gone already
  // A ligature costs the sum of its letters: 1 + 10 + 100 for ﬃ, 1 + 20 for ﬁ. The single f stays
  // beside them. The way f, space, i makes no ligature, because a hidden arc parts its letters.
  EXPECT_EQ(shown({after("a")}), (Texts{"ﬃ. +111", "ﬄ +211", "ﬁ. +21", "f +1"}));
  EXPECT_EQ(shown({after("af")}), (Texts{"ﬁ. +110", "f +10", "i. +20", "_i. k2"}));
  EXPECT_EQ(shown({}), (Texts{"a", "_ﬃ. +1111", "_ﬄ +1211", "_ﬁ. +1021 k2", "_f +1001 k2"}));
  expectResumable(1);
  allowOnly("ﬁ");
  EXPECT_EQ(shown({.state = {2, 0}, .positionA = position}), (Texts{"ﬁ. +110", "f +10", "i. +20", "_i. k2"}))
      << "where its letters cannot be read";
  // State 3 is read only to find the third letter, yet its failure fails the whole request for
  // state 1.
  resource.failingState = 3;
  ASSERT_TRUE(bind());
  EXPECT_FALSE(tryArcs({{1, 0}}));

  graph = stack(resource);
  resource.failingState = NoStateId;
  ASSERT_TRUE(apply(ligatures(records)) && bind());
  EXPECT_EQ(shown({}), (Texts{"a", "_ +1000", "(@)"}));

  graph = stack(lexicon({"f"}));
  ASSERT_TRUE(apply(ligatures({records[0]})) && bind());
  EXPECT_EQ(reportedLabels(), "fﬃ");
}

TEST_F(GraphOptionTest, LookaheadPassesOverLetters) {
  useLatinAnd("\x03");
  DrawnResource& resource = drawn({{0, "a", 1, 1},
                                   {1, "b", 2, 10},
                                   {2, "c", 3, 100},
                                   {0, " ", 4, 2},
                                   {4, "x", 5},
                                   {5, "x", 5, 20},
                                   {3, " ", 6, 1000},
                                   {1, Private, 6, 5}},
                                  {2, 6});
  useLookahead(resource, 2);
  // Each letter passed over adds 1 to the tag and its cost to the arc: ab costs 1 + 10. The depth
  // of 2 counts from tag 0, so a request that already has tag 1 gets single letters only, and one
  // with tag 2 gets nothing.
  EXPECT_EQ(shown({}), (Texts{"ab. +11 t1", "a +1", "_xx +22 k2 t1", "_x +2 k2"}));
  EXPECT_EQ(shown({.tag = 1}), (Texts{"a +1 t1", "_x +2 k2 t1"}));
  EXPECT_EQ(shown({.tag = 2}), Texts{});

  useLookahead(resource, 200);
  EXPECT_EQ(shown({{5, 0}}), Texts{"x +20"}) << "a loop is not walked round";
  // Word ends may also lie behind letters passed over: b, c and the space add up to 10 + 100 +
  // 1000 with tag 2. Alternates do not look ahead.
  EXPECT_EQ(shown({{1, 0}, WordEnds}), (Texts{"bc(_). +1110 k2 t2", "b. +10 t1", "@. +5"}));
  EXPECT_EQ(shown({{1, 0}, Alternates}), Texts{"@. +5"});
  expectResumable(1, {Letters, WordEnds, Alternates});

  // The last position has no ink.
  EXPECT_EQ(shown({{0, AtWordStart}, Letters, 9, 0, 1}), Texts{"\x03. t1"});
  // Position 9 is the last. There the word start gives only the symbol U+0003, state 1 gives
  // neither letters nor ends, and no word may follow; at 8 a next word is still possible.
  EXPECT_EQ(arcs({{1, 0}, Letters, 9}).size() + arcs({{1, 0}, WordEnds, 9}).size() + arcs({NoState, Letters, 9}).size(),
            0u);
  EXPECT_TRUE(graph->isFinalPosition(ctx, 9) && !graph->isFinalPosition(ctx, 8));
  EXPECT_EQ(graph->nextWordState(ctx, {{2, 0}, 9}), NoState);
  EXPECT_EQ(graph->nextWordState(ctx, {{2, 0}, 8}).id, 0u);

  resource.failingState = 3;
  ASSERT_TRUE(bind());
  EXPECT_FALSE(tryArcs({}) || tryArcs({{1, 0}, WordEnds}));
}

TEST_F(GraphOptionTest, TheToleranceDecidesHowFarToLookAhead) {
  LabeledResource& resource = lexicon({"abcdefgh"});
  // The depth is tolerance / 50 + 1, capped by the option's maximum: 150 gives 3 + 1 = 4, and 255
  // gives 6 although 9 are allowed. A tolerance of 0 adds no graph at all, so a maximum of 0 does
  // no harm there, while with 150 it leaves no arcs.
  const std::tuple<u8, u8, size_t> cases[] = {{0, 0, 1},   {49, 6, 1},  {50, 6, 2}, {150, 6, 4},
                                              {255, 9, 6}, {150, 1, 1}, {150, 0, 0}};
  for (const auto& [tolerance, maxDepth, count] : cases) {
    graph = stack(resource);
    ASSERT_TRUE(apply(lookahead(maxDepth), tolerance) && bind());
    EXPECT_EQ(arcs({}).size(), count) << int(tolerance);
    EXPECT_EQ(ctx.isInstanceOf(graph.get(), TypeId::LookaheadGraph), tolerance != 0);
  }
}

TEST_F(GraphOptionTest, AreStored) {
  const LigatureRecord records[] = {{0, 1, LabelNone, 2}, {0, 1, 2, 3}};
  auto* block = static_cast<LigatureRecord*>(ctx.environment->allocate(ctx, sizeof records, 1));
  std::ranges::copy(records, block);
  const LigatureList list = {block, 2, 2};
  host::Object options[] = {engine.create(TypeId::LigatureOption, &list, sizeof list), lookahead(3)};
  EXPECT_EQ(engine.save(options[0]), StoredBytes(669, 256).add(2u).addAll(records).bytes());
  EXPECT_EQ(engine.save(options[1]), StoredBytes(647, 256).add(u8(3)).bytes());
  // Such a count must be refused: with records of 8 bytes, 0x20000001 of them need a size that
  // wraps to 8 in 32 bits.
  EXPECT_FALSE(engine.load(StoredBytes(669, 256).add(0x20000001u).addAll(records).bytes()));

  LabeledResource& resource = lexicon({"abc"});
  for (host::Object& option : options) {
    sweepStoredForm(engine, option, [&](host::Object& loaded) {
      graph = stack(resource);
      if (graph && interfaceOf<GraphFactoryOption>(ctx, loaded.as<Object>()) && apply(loaded, 150) && bind())
        tryArcs({});
      // The graph goes first and the trie after it, so that nothing of one round is left for the
      // next.
      graph.reset();
      trie.release();
    });
  }
}

}  // namespace
}  // namespace tavorine
