// Rules of the lexical search that random input seldom decides, each with a case worked out by hand.
#include "decoders/lexical/alternatives.h"
#include "decoders/lexical_fixture.h"

namespace tavorine {
namespace {

// Pins down single rules of the search with a few letters and costs small enough to add up by
// hand. Two tests call the pruning and merging code directly; the others script ink, costs and
// words through the fixture, read, and compare readings, alternatives or scores. Where the
// classifier must answer differently, a test changes the copy `answers` and points the classifier
// at it, so TearDown has to put the shared table back before that copy is destroyed.
class LexicalRulesTest : public LexicalDecoderTest {
 protected:
  void TearDown() override { classifier.get()->methodTable = &ScriptedResource::table.base.object; }

  ClassifierResource::Methods answers = ScriptedResource::table;
};

TEST_F(LexicalRulesTest, PruningStopsAtTheFirstCountThatIsNearEnough) {
  const SearchGroup group = {.minShare = 0, .maxShare = 1};
  ActiveList active;
  ASSERT_TRUE(active.prepare(ctx, {.beamWidth = 100, .wordEndWidth = 100, .textCount = 1}, {&group, 1}));
  active.beginPosition();
  for (Cost score = 0; score < 300; score++) active.append({.score = score});
  // 149 are too few and 224 exceed the limit of 200, so the halving settles for 186 and does not
  // go on towards 200.
  active.prune(200);
  EXPECT_EQ(active.count(), 186u) << "halving tries 149, 224, 186";
  active.mergeEqual([](const SearchHypothesis& each) { return std::array<u32, 7>{u32(each.score)}; },
                    [](const SearchHypothesis&, const SearchHypothesis&) { return true; }, [](u32, u32) {});
  active.pruneOrder(100);
  EXPECT_EQ(active.order().size(), 100u) << "92, 138, 115, 103, 97, 100";
}

TEST_F(LexicalRulesTest, OfEqualAlternativesTheOtherListWins) {
  const auto alternative = [](Label label, Cost score) {
    PathAlternative made = {.score = score, .label = label};
    made.text.append(label);
    return made;
  };
  PathAlternative own[] = {alternative(0, 5), alternative(1, 7)}, other[] = {alternative(0, 6), alternative(2, 7)};
  // Label 0 keeps its own 5 over the 6; then labels 1 and 2 tie at 7, and the one from `other`
  // takes the last place.
  mergeLists(own, other, Head::Own);
  EXPECT_EQ(own[0].score, 5);
  EXPECT_EQ(own[1].label, 2);
}

TEST_F(LexicalRulesTest, AWordGainsByTheTwoClassesBeforeItInTheirOrder) {
  using Self = LabeledResource;
  DrawnResource& words = exactlyDrawn({{0, "a", 1}, {0, "b", 2}, {0, "c", 3}}, {1, 2, 3});
  words.classes = 4;  // a word's class is its state
  words.operations.hasWordAttributeB = always<1>;
  words.operations.wordCostAfterClass = [](Context&, Self*, CostTable*, u8 a, u32) { return 1000 * a; };
  words.operations.wordCostAfterClasses = [](Context&, Self*, CostTable*, u8 a, u8 b, u32) { return 100 * a + 10 * b; };
  write("a_b_c");
  read({&words});
  // "b" after "a" gains 1000 * 1, and "c" after both gains 100 * 1 + 10 * 2; with the classes
  // swapped that would be 210.
  EXPECT_EQ(readings(), (Readings{{-1120, "a b c"}}));
}

TEST_F(LexicalRulesTest, AWordKeepsItsAlternativesWhenALongerOneEndsAlike) {
  pipeline->candidateCountB = 2;
  write("a_aa");
  recognizer->positions[1][0].labels.push_back({label("b"), 1000});
  recognizer->boundaryCost = [](const PathStep& step) {
    return step.position == 1 && step.kind == StepKind::Join ? 100 : 0;  // so "aaa" is better than "a ba"
  };
  recognizer->spaceCost = 10;
  ASSERT_EQ(read({&exactGrammar("[ab]+")}), "a| |aa");
  // "aaa" ends at the same position with a cost between these two, yet it must not crowd out "ba".
  EXPECT_EQ(wordsAt(*store->candidates[0].segments[2].position), (Texts{"aa", "ba"}));
}

TEST_F(LexicalRulesTest, ALoneFirstLetterGainsNothingAmongItsAlternatives) {
  DrawnResource& words = exactlyDrawn({{0, "a", 1}, {0, "b", 2}, {0, "c", 3}}, {1, 2, 3});
  words.operations.wordCost = [](Context&, LabeledResource*, CostTable*, u32 word) { return word == 3 ? 5000 : 0; };
  pipeline->candidateCountB = 2;
  recognizer->positions = {{{.labels = {{label("a"), 0}, {label("b"), 1000}, {label("c"), 2000}}}}};
  ASSERT_EQ(read({&words}), "a");
  // Had the gain counted, "c" would cost 2000 - 5000 = -3000 and come first.
  EXPECT_EQ(wordsAt(*store->candidates[0].segments[0].position), (Texts{"a", "b"}));
}

TEST_F(LexicalRulesTest, ConfidenceIsBelowTheBestProbability) {
  recognizer->positions = {{{.labels = {{label("x"), 0}, {label("a"), CostUnit}}}}};
  ASSERT_EQ(read({&exactLexicon({"a"})}), "a");
  EXPECT_NEAR(store->score, 0.9 * std::exp(-1.0), 1e-6);
}

TEST_F(LexicalRulesTest, TextsAndWordsCountFromAFreeReadingWithSpaces) {
  answers.modelSettingB1 = always<1>;
  classifier.get()->methodTable = &answers.base.object;
  write("a_b");
  recognizer->positions[1][0].labels = {{label("x"), 40}, {label("b"), 2040}};
  read({&exactLexicon({"a", "b"})});
  // The free reading "a x" costs 40 and "a b" costs 2040; the difference is reported, for the text
  // and for its last word.
  ASSERT_EQ(readings(), (Readings{{2000, "a b"}}));
  const WordSegment& last = store->candidates[0].segments[2];
  ASSERT_EQ(wordsAt(*last.position), Texts{"b"});
  EXPECT_EQ(costIn(last.word().attribute, 1), 2000);
}

TEST_F(LexicalRulesTest, TheCheaperWayToAFreeReadingReplacesTheOther) {
  answers.modelSettingB1 = always<1>;
  classifier.get()->methodTable = &answers.base.object;
  recognizer->positions = {{{.labels = {{label("a"), 0}}}}, {{.labels = {{label("x"), 40}, {label("b"), 2040}}}}};
  recognizer->joinCost = 500;  // tried before the space, which costs nothing
  read({&exactLexicon({"ab"})});
  // The free reading costs 540 when joined and 40 with a space. Keeping the first would give 2000
  // here.
  EXPECT_EQ(readings(), (Readings{{2540 - 40, "ab"}}));
}

TEST_F(LexicalRulesTest, ScoresStayAmongTheCostsThatThereAre) {
  // Models may take a sum as low as numbers go.
  recognizer->operations.checkSegmentLabel = [](Context&, CharacterRecognizer*, PathStep* step) {
    *step->cost = step->position == 0 ? CostUnit : std::numeric_limits<Cost>::min();
    return 1;
  };
  write("ab");
  read({&exactLexicon({"ab"})});
  // The sum must stop at the lowest cost and not wrap round to a high one.
  EXPECT_EQ(readings(), (Readings{{CostLowest, "ab"}}));
}

TEST_F(LexicalRulesTest, NothingFollowsALoneQuoteInItsWord) {
  useAlphabet("ab'");
  useClasses([](Label of) { return of > 3 ? LabelClass{1, u32(LabelCategory::AltQuote)} : LabelClass{0, 0}; });
  recognizer->contextCost = [](const PathStep& step) { return step.previousClass == 1 ? -100 : 0; };
  write("a'b");
  read({&exactLexicon({"a'", "a'b"})});
  // Only the quote's other reading has shape 1, and "b" after it would earn -100. The 0 shows that
  // "b" followed the plain quote.
  EXPECT_EQ(readings(), (Readings{{0, "a'b"}}));
}

}  // namespace
}  // namespace tavorine
