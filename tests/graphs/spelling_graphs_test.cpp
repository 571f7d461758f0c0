// The decorators that offer other spellings of a resource's words.
#include "graphs/graph_fixture.h"

namespace tavorine {
namespace {

using CasePatternTest = GraphTest;

TEST_F(CasePatternTest, ReadsAWordAsStoredCapitalisedAndInCapitals) {
  useLatinAnd("éÉîÎñçÇ");
  // Every letter read otherwise than it is stored costs 1, also when a capital loses its accent:
  // CAT costs 3, and so does ILE from Île. Accents go or stay together, so ÉTE is not offered, and
  // a stored capital is not read small. Each part after a hyphen or a space may take its own
  // capital.
  const std::pair<std::string, Costs> cases[] = {
      {"cat", {{"cat", 0}, {"Cat", 1}, {"CAT", 3}}},
      {"McKay", {{"McKay", 0}, {"MCKAY", 3}}},
      {"USA", {{"USA", 0}}},
      {"4x4", {{"4x4", 0}, {"4X4", 1}}},
      {"été", {{"été", 0}, {"Été", 1}, {"Eté", 1}, {"ÉTÉ", 3}, {"ETE", 3}}},
      {"Île", {{"Île", 0}, {"ÎLE", 2}, {"Ile", 1}, {"ILE", 3}}},
      {"ñu", {{"ñu", 0}, {"Nu", 1}, {"NU", 2}}},  // there is no Ñ
      {"x-ab", {{"x-ab", 0}, {"x-Ab", 1}, {"x-AB", 2}, {"X-ab", 1}, {"X-Ab", 2}, {"X-AB", 3}}},
      {"a b", {{"a_b", 0}, {"a_B", 1}, {"A_b", 1}, {"A_B", 2}}},
  };
  for (const auto& [word, expected] : cases) {
    use(stack<TransitionTableGraph>(lexicon({word})));
    EXPECT_EQ(accepted(), expected);
  }

  use(stack<TransitionTableGraph>(lexicon({"été", "ça", "cat", "Île", "7"})));
  expectResumable(3);
  // é is read as é, É and E, and b as b and B, while A is not a small letter and drops out. Five
  // arcs with room for three need more than one call.
  EXPECT_EQ(resolved(LabelLowerClass, "éAb", {1, 0}, 3), "éÉEbB");
  EXPECT_EQ(CasePatternBits::of(classArcs[2].state.stateWord), 7u);
  EXPECT_EQ(resolved(LabelLowerClass, "éAb", after("ÉT")), "ÉB");
  // The case bits are dropped at a new word but kept over a joiner restart, where the same word
  // goes on.
  EXPECT_EQ(graph->nextWordState(ctx, {after("CA")}).stateWord, AtWordStart);
  EXPECT_EQ(graph->nextWordState(ctx, {{1, JoinerRestart | 8u << 24}}).stateWord, 8u << 24);
  allowOnly("ET");
  EXPECT_EQ(accepted().count("ETE"), 1u);
  EXPECT_EQ(accepted().count("CAT"), 0u);

  use(stack<TransitionTableGraph>(lexicon({"é7"})));
  // The four labels are é, É, E and 7, each reported once.
  EXPECT_EQ(std::ranges::count(charactersOf(reportedLabels()), "E"), 1);
  EXPECT_EQ(charactersOf(reportedLabels()).size(), 4u);
}

TEST_F(CasePatternTest, ReadsTheSameWordsWithAClassModel) {
  useLatinAnd("éÉîÎ");
  LabeledResource& all = keep(compiled("[aBéÎ7][aBéÎ7][aBéÎ7][aBéÎ7]"));
  use(stack<TransitionTableGraph>(all));
  const Costs without = accepted();
  const PatternClassModel model = {};
  graph = stack(all);
  ASSERT_TRUE(wrapIn<TransitionTableGraph>(ctx, graph, &model) && bind());
  EXPECT_EQ(accepted(), without);
}

TEST_F(CasePatternTest, AddsTheCostsOfItsClassModel) {
  DrawnResource& resource = drawn({{0, "a", 1}, {0, "B", 1}, {1, "c", 2}, {0, ".", 3}, {0, ",", 3}, {3, ".", 4}}, {});
  resource.classes = 3;
  use(stack<TransitionTableGraph>(resource));
  EXPECT_EQ(std::tuple(graph->classCount(ctx), graph->classOfState(ctx, after("Ac"), 0)), std::tuple(3, 2));
  EXPECT_EQ(graph->classPairScore(ctx, 1, 2, after("Ac")), 51202);

  PatternClassModel model = {.classOffsets = {9, 0.5f, 9}, .classScales = {9, 2, 9}};
  // The low digits of 0x13 and of the state's class 0x22 pick entry 3 * 9 + 2. That gives 4096 -
  // 16384 - 0.5 = -12288.5, rounded to -12289. The trigram puts the 7 of 0x27 in front and gives
  // 8192.5, rounded to 8193.
  model.classBigram[3 * 9 + 2] = -1 - 0.25f / 8192;
  model.classTrigram[7 * 81 + 3 * 9 + 2] = 0.25f + 0.25f / 8192;
  graph = stack(resource);
  ASSERT_TRUE(wrapIn<TransitionTableGraph>(ctx, graph, &model) && bind());
  // Each of the resource's 3 classes is split in 16. The high digit is the resource's class, the
  // low one depends on how the word is written: ac, Ac and AC all have 2 in front.
  EXPECT_EQ(graph->classCount(ctx), 48);
  const std::pair<std::string, u16> classes[] = {{"ac", 0x20}, {"Bc", 0x21}, {"Ac", 0x22}, {"A", 0x12}, {"B", 0x13},
                                                 {"AC", 0x24}, {"BC", 0x25}, {",", 0x06},  {".", 0x07}, {"..", 0x18}};
  for (const auto& [word, expected] : classes) {
    EXPECT_EQ(graph->classOfState(ctx, after(word), label(word.substr(word.size() - 1))), expected) << word;
  }
  // 8192 (0.5 + 2 x), halves away from zero.
  EXPECT_EQ(graph->classScore(ctx, 0x13, 0, after("Ac")), 30102 - 12289);
  EXPECT_EQ(graph->classPairScore(ctx, 0x27, 0x13, after("Ac")), 52102 + 8193);
  EXPECT_EQ(graph->classPairBaseScore(ctx, 0x27, 0x13, after("Ac")), 42102);
  EXPECT_EQ(graph->classPairScore(ctx, 0x2F, 0x13, after("Ac")), 52102) << "no such class";
}

TEST_F(GraphTest, EveryLetterMayBeReadInItsOtherCase) {
  use(stack<StateCacheGraph657>(lexicon({"aB7"})));
  EXPECT_EQ(accepted(), (Costs{{"aB7", 0}, {"AB7", 1}, {"ab7", 1}, {"Ab7", 2}}));
  EXPECT_EQ(charactersOf(reportedLabels()).size(), 5u);
  // A letter stays as long as either of its cases is allowed, so A, b and 7 keep all four
  // readings.
  allowOnly("Ab7");
  EXPECT_EQ(accepted().size(), 4u);

  use(stack<StateCacheGraph657>(drawn({{0, "a", 1}, {0, "\n", 2}, {1, "-", 2}, {1, "\n", 3}, {1, " ", 3}}, {})));
  const auto targets = [&](GraphState state) {
    std::vector<u32> ids;
    for (const GraphArc& arc : arcs({state})) ids.push_back(arc.target);
    return ids;
  };
  // Ids are the resource's state times 8 plus low bits, where 4 marks a letter read in its other
  // case: a leads to 8, A to 12. The resource is asked without these bits, hence 51201 for state
  // 1.
  EXPECT_EQ(targets({}), (std::vector<u32>{8, 8 + 4, 16 + 1}));
  EXPECT_EQ(targets(after("A")), (std::vector<u32>{16 + 1, 24, 24 + 1}));
  EXPECT_EQ(std::tuple(graph->stateIdLimit(ctx), graph->classPairScore(ctx, 1, 2, after("A"))), std::tuple(32u, 51201));
  EXPECT_EQ(resolved(LabelLowerClass, "a", after("A")), "a");
  EXPECT_EQ(classArcs[0].state.id, 8u);
  expectResumable(2);
}

TEST_F(GraphTest, EveryLetterMayBeReadWithOtherAccents) {
  useLatinAnd("éèêà\u200D");
  use(stack<StateCacheGraph659>(drawn({{0, "è", 1, 10}, {0, "x", 2}, {1, "ñ", 2}, {0, "\u200D", 3}}, {2})));
  // The stored è keeps its cost of 10 and the other letters of the ring add 1. When the stored
  // letter is missing from the alphabet, as ñ is below, its substitute n costs nothing extra.
  EXPECT_EQ(shown({}), (Texts{"è +10", "ê +11", "e +11", "é +11", "x."}));
  // The resource's state 1 is shifted by three bits, and 2 is the place of e counted from the
  // stored è. In the same way the joiner arc to state 3 makes the restart 3 << 3 = 24.
  EXPECT_EQ(after("e").id, 1u << 3 | 2) << "a ring of four takes three bits";
  EXPECT_EQ(shown({after("e")}), Texts{"n."}) << "the alphabet has no ñ";
  EXPECT_EQ(std::tuple(graph->stateIdLimit(ctx), graph->stateScore(ctx, after("e"))), std::tuple(32u, 20001));
  EXPECT_EQ(graph->nextWordState(ctx, {{16, JoinerRestart}}).id, 24u);
  expectResumable(1);

  use(stack<StateCacheGraph659>(lexicon({"a"})));
  EXPECT_EQ(reportedLabels(), "àa");
  allowOnly("à");
  EXPECT_EQ(accepted(), (Costs{{"a", 0}, {"à", 1}}));
}

TEST_F(GraphTest, GermanLettersMayBeSpelledOut) {
  useLatinAnd("ßäöüÄÖÜ");
  // Each letter spelled out costs 8192, so suess costs twice that. The added e follows the case of
  // the letter behind it: ÖL gives OEL and Äpfel gives Aepfel, while a lone Ü allows both. TÜr,
  // with a capital before and a small letter behind, is left alone.
  const std::pair<std::string, Costs> cases[] = {
      {"Straße", {{"Straße", 0}, {"Strasse", 8192}}},
      {"süß", {{"süß", 0}, {"sueß", 8192}, {"süss", 8192}, {"suess", 16384}}},
      {"Äpfel", {{"Äpfel", 0}, {"Aepfel", 8192}}},
      {"ÖL", {{"ÖL", 0}, {"OEL", 8192}}},
      {"TÜr", {{"TÜr", 0}}},
      {"Ü", {{"Ü", 0}, {"UE", 8192}, {"Ue", 8192}}},
      {"Bö", {{"Bö", 0}, {"Boe", 8192}}},
  };
  for (const auto& [word, expected] : cases) {
    use(stack<GermanTransliterationGraph>(lexicon({word})));
    EXPECT_EQ(accepted(), expected);
  }
  use(stack<GermanTransliterationGraph>(lexicon({"Äpfel", "Ära", "ÄRA", "süß", "ä", "ö"})));
  expectResumable(2);

  use(stack<GermanTransliterationGraph, TransitionTableGraph>(lexicon({"Fuß"})));
  // FUSS costs 8192 for the spelling and 3 for the capitals U, S and S. This alphabet has no
  // capital ß, so it stays as it is in FUß.
  EXPECT_EQ(accepted(), (Costs{{"Fuß", 0}, {"Fuss", 8192}, {"FUß", 1}, {"FUSS", 8195}}));
  allowOnly("FUS");
  EXPECT_TRUE(accepted().count("FUSS"));

  use(stack<GermanTransliterationGraph>(lexicon({"ä"})));
  EXPECT_EQ(reportedLabels(), "aeä");
  useAlphabet("ßäa");
  use(stack<GermanTransliterationGraph>(lexicon({"ß", "ä"})));
  EXPECT_EQ(accepted(), (Costs{{"ß", 0}, {"ä", 0}}));
}

TEST_F(GraphTest, ArabicLettersTakeTheFormsOfTheirPlace) {
  // Beh and alef with their final, initial and medial forms; lam without its medial one; hamza; shadda.
  const std::string b = "\u0628", bFinal = "\uFE90", bInitial = "\uFE91", bMedial = "\uFE92", a = "\u0627",
                    aFinal = "\uFE8E", l = "\u0644", lFinal = "\uFEDE", lInitial = "\uFEDF", hamza = "\u0621",
                    shadda = "\u0651";
  useAlphabet(b + bFinal + bInitial + bMedial + a + aFinal + l + lFinal + lInitial + hamza + shadda + "7\uFEFC",
              {l + a});
  const auto spelled = [&](const std::string& word) -> LabeledResource& {
    std::vector<DrawnArc> letters;
    for (const std::string& letter : charactersOf(word))
      letters.push_back({u32(letters.size()), letter, u32(letters.size() + 1)});
    return drawn(letters, {u32(letters.size())});
  };
  // Alef joins only backwards, so the letter after it begins anew; hamza joins on neither side, so
  // the beh before it takes its final form. Shadda passes the join on but cannot begin a word. Lam
  // has no medial form in this alphabet and keeps its stored one.
  const std::pair<std::string, std::string> cases[] = {
      {b, b},
      {b + b + b + b, bInitial + bMedial + bMedial + bFinal},
      {b + b + a + b + b + a, bInitial + bMedial + aFinal + bInitial + bMedial + aFinal},
      {b + a + b, bInitial + aFinal + b},
      {a + a + b + b, a + a + bInitial + bFinal},
      {b + b + hamza + b, bInitial + bFinal + hamza + b},
      {b + shadda + b + shadda, bInitial + shadda + bFinal + shadda},
      {b + "7" + b + " " + b, b + "7" + b + "_" + b},
      {b + "\U000F0010" + b, bInitial + "@" + bFinal},
      {b + l + b, bInitial + l + bFinal},
      {shadda + b, ""},
  };
  for (const auto& [word, expected] : cases) {
    use(stack<ArabicFormGraph>(spelled(word)));
    EXPECT_EQ(accepted(), (expected.empty() ? Costs{} : Costs{{expected, 0}}));
  }

  use(stack<ArabicFormGraph>(lexicon({b + b + a, b + l, a + b, l + b, hamza})));
  expectResumable(4);
  // A candidate in one form stands for its letter, and the state decides which forms are given. At
  // the start beh may stand alone or open a join, which sets bit 29; after the initial form the
  // join must be taken up, so 7 drops out.
  EXPECT_EQ(resolved(LabelAnyClass, bFinal + "7" + a, {1, Accepting}, 4), b + bInitial + "7" + a);
  EXPECT_EQ(classArcs[1].state.stateWord, Accepting | 1u << 29);
  EXPECT_EQ(resolved(LabelAnyClass, bFinal + "7" + a, after(bInitial)), bMedial + bFinal + aFinal);
  // A letter passes the mask in any of its forms: allowing bInitial and lFinal lets lInitial +
  // bFinal through too.
  allowOnly(bInitial + lFinal);
  EXPECT_EQ(accepted(), (Costs{{bInitial + lFinal, 0}, {lInitial + bFinal, 0}}));

  DrawnResource& ligature = drawn({{0, l + a, 1}}, {1});
  ligature.operations.forEachLabel = [](Context& context, LabeledResource*, LabeledResource::VisitLabel visit,
                                        void* user) { return visit(context, 0, user); };
  use(stack<ArabicFormGraph>(ligature));
  EXPECT_EQ(reportedLabels(), l + a + "\uFEFC" + l + lInitial + lFinal + a + aFinal);
}

TEST_F(GraphTest, AKoreanWordMayEndWithAJoinerAndGoOnWithAnEnding) {
  useAlphabet("학교생에\u200D");
  LabeledResource& list = lexicon({"학", "학교", "학생", "\u200D에"});
  use(stack<WordEndJoinerGraph>(list));
  EXPECT_TRUE(graph->searchGroup(ctx, 0)->flags & GroupStartsAnywhere);
  // A word that accepts may go on with a joiner, which keeps the state's id and sets a flag. So
  // each of the three words counts twice, with and without it, which makes six.
  EXPECT_EQ(shown({after("학")}), (Texts{"\u200D.", "교.", "생."}));
  EXPECT_EQ(after("학\u200D"), (GraphState{after("학").id, Accepting | AfterJoiner}));
  EXPECT_EQ(accepted().size(), 6u);
  expectResumable(1);

  use(stack<WordEndJoinerGraph, GrammarGraph>(list));
  EXPECT_EQ(accepted(), (Costs{{"학", 0}, {"학교", 0}, {"학생", 0}}));
  // With the grammar graph on top, the joiner becomes a way to end the word, and the restart it
  // leaves leads straight to the letters of the ending.
  const GraphArc end = arcs({after("학교"), WordEnds}).at(0);
  EXPECT_EQ(std::tuple(textOf(end), end.state().has(JoinerRestart)), std::tuple("(\u200D)", true));
  EXPECT_EQ(accepted(graph->nextWordState(ctx, {end.state()})), (Costs{{"에", 0}})) << "with nothing between";

  useAlphabet("학교");
  use(stack<WordEndJoinerGraph>(list));
  EXPECT_EQ(shown({after("학")}), Texts{"교."});
}

}  // namespace
}  // namespace tavorine
