// From what networks say to what labels cost, rule by rule, with numbers worked out by hand.
#include "classifiers/fixed_output_fixture.h"

namespace tavorine {
namespace {

using Costs = std::vector<Cost>;
// A label at this cost is out of the running. The tables below write it as a share of 0.
constexpr Cost Never = CostImpossible;
// These three labels have no character of their own to show, so the tests refer to them by name.
constexpr const char *BarLeft = "\U000F0002", *BarRight = "\U000F0003", *Enclosing = "\U000F0001";
/// Three quarters of it go to the left.
const DrawnStroke mostlyLeft = {{100, 50}, {25, 50}, {50, 50}};
// The bends make this stroke rich enough for the tests that measure distances to stored examples.
const DrawnStroke hook = {{10, 10}, {20, 90}, {70, 80}, {60, 30}};

// Turns hand-computed shares of 32768 into costs. A cost is -8192 times the natural logarithm of
// share / 32768, so half of everything, 16384, costs about 5678 and the whole costs nothing.
Costs costsOfShares(const std::vector<i32>& shares) {
  Costs costs;
  // Zero has no logarithm, so it is mapped to the impossible cost before costOfShare sees it.
  for (const i32 share : shares) costs.push_back(share == 0 ? Never : costOfShare(share));
  return costs;
}
// The inverse of the log odds: 0 gives 0.5, and logistic(x) + logistic(-x) is 1.
f32 logistic(f32 x) {
  return 1 / (1 + std::exp(-x));
}

// ---- alphabets: what holds for cut ink and for boxes ----

template <class Resource>
struct AlphabeticScoring : FixedOutputs {
  // The same tests run for both alphabetic resources. Where their rules differ, the expected value
  // is chosen by this constant.
  static constexpr bool cutsInk = std::is_same_v<Resource, ClassifierResource514>;
};
using AlphabeticResources = testing::Types<ClassifierResource514, ClassifierResource513>;
TYPED_TEST_SUITE(AlphabeticScoring, AlphabeticResources);

// Each row gives fixed network outputs and the shares that should come out, so the rules can be
// checked without any trained network. The drawn stroke matters only to the rows about bars, which
// look at its direction.
TYPED_TEST(AlphabeticScoring, CorrectsWhatTheNetworksSay) {
  constexpr bool cutsInk = TestFixture::cutsInk;
  // The geometric mean, cut to a whole number as the expected shares are. Two shares of 32768
  // multiply to 2^30, which still fits the signed product. Nested calls give the fourth root for
  // four networks: 16384, 4096, 256 and 1024 come to 2048.
  const auto mean = [](i32 x, i32 y) { return i32(isqrt(u32(x * y))); };
  // In the first row junk has 8192. Boxes divide it out, so 6144 of the remaining 24576 becomes
  // 8192 of 32768, while cut ink leaves 6144 as it is. In the row about a product of 0, 400 beside
  // 0 counts as 400 / 4 = 100, whose root is 10.
  const struct {
    const char* rule;
    // An empty list among the outputs means that this network is absent. The position in the list
    // still says which network it is.
    FixedOutputModel model;
    // One entry for each label. They need not add up to 32768, because geometric means of several
    // networks fall short of it.
    std::vector<i32> shares;
    // Label numbers from best to worst. It is left empty where just the length of the ranking is
    // checked.
    std::vector<Label> ranked;
  } cases[] = {
      {"only where ink is cut has junk a share",
       {{"a", "b", "<junk>"}, {{6144, 18432, 8192}}},
       cutsInk ? std::vector{6144, 18432, 0} : std::vector{8192, 24576, 0},
       {1, 0}},
      {"two networks", {{"a", "b"}, {{16384, 16384}, {4096, 28672}}}, {8192, mean(16384, 28672)}, {1, 0}},
      {"both sides", {{"a", "b"}, {{16384, 16384}, {}, {1024, 31744}}}, {4096, mean(16384, 31744)}, {1, 0}},
      {"four networks",
       {{"a", "b"}, {{16384, 16384}, {4096, 28672}, {256, 32512}, {1024, 31744}}},
       {2048, mean(mean(16384, 28672), mean(32512, 31744))},
       {1, 0}},
      {"without runs the grid goes with the picture",
       {{"a", "b"}, {{16384, 16384}, {4096, 28672}, {}, {256, 32512}}},
       {4096, mean(mean(32512, 28672), 16384)},
       {1, 0}},
      {"a quarter of one output stands in for a product of 0",
       {{"a", "b", "c", "d"}, {{0, 64, 0, 32704}, {400, 0, 4, 32364}}},
       {10, 4, cutsInk ? 1 : 0, mean(32704, 32364)},
       {3, 0, 1, 2}},
      {"from 5 on for both classifiers", {{"a", "b"}, {{0, 32768}, {5, 32763}}}, {1, mean(32768, 32763)}, {1, 0}},
      {"0 alone", {{"a", "b"}, {{0, 32768}}}, {cutsInk ? 0 : 1, 32768}, {1, 0}},
      // 16384, 16384 and 16220 share 32768.
      {"bars share a class, and the low line has 0.99 of it",
       {{"<bar>", "a", "_", "-"}, {{16384, 16384}}},
       {0, 10959, 10849, 10959},
       {}},
      // 16384, 13653 and 4551 share 32768.
      {"a bar's direction counts over 0.9",
       {{"<bar>", "a", BarLeft, BarRight}, {{16384, 16384}}},
       {0, 15521, 12934, 4311},
       {}},
      // 16384, 10919 and 8192 share 32768.
      {"a lookalike moves a third of the way to the best",
       {.labels = {"a", "b", "c"}, .outputs = {{16384, 8192, 8192}}, .lookalikes = {1, 0}},
       {15125, 10080, 7562},
       {0, 1, 2}},
  };
  for (const auto& [rule, description, shares, ranked] : cases) {
    // The base class depends on the type parameter, so its members are reached through this, and
    // member templates need the word template as well.
    this->template use<TypeParam>(description);
    ASSERT_TRUE(this->draw(mostlyLeft) && this->run()) << rule;
    EXPECT_EQ(this->costsAt(), costsOfShares(shares)) << rule;
    // In the rows about bars three labels have a cost, yet the ranking holds only two.
    EXPECT_TRUE(ranked.empty() ? this->rankingAt().size() == 2 : this->rankingAt() == ranked) << rule;
    // Costs keep the raw means, but probabilities are taken over their sum. With two networks b
    // has 21673 of 8192 + 21673, which is about 0.726 and not 21673 / 32768.
    const f32 total = f32(std::accumulate(shares.begin(), shares.end(), 0));
    EXPECT_NEAR(this->probabilityOf(1), f32(shares[1]) / total, 1e-4) << rule;
  }
}

// The ranks count from 0, so label 200 is the last to keep a cost. The shares fall by 16 from
// label to label here: 80 for label 200 and 64 for label 201.
TYPED_TEST(AlphabeticScoring, GivesUpLabelsBeyondRank200) {
  this->template use<TypeParam>(this->manyLabels());
  ASSERT_TRUE(this->drawBox() && this->run());
  EXPECT_EQ(this->costOf(200), costOfShare(80));
  EXPECT_EQ(this->costOf(201), Never);
  EXPECT_NEAR(this->probabilityOf(201), 64.0 / 32768, 1e-6) << "it keeps its probability";
  // The cut at rank 200 and the length of the ranking are separate matters: cut ink lists 20
  // labels, while boxes list all 202, the one given up included.
  EXPECT_EQ(this->rankingAt().size(), TestFixture::cutsInk ? 20u : 202u);
  // Without pruning the same label gets the cost of its share, which shows that the limit alone
  // took it away. The box is entered anew so that it is scored under the new setting.
  this->pipeline->steppingSetting[StepOptions] = StepOptionNoPruning;
  ASSERT_TRUE(this->clear() && this->drawBox() && this->run());
  EXPECT_EQ(this->costOf(201), costOfShare(64));
}

// Confidence comes from the output stages and not from the shares. Each stage is shifted and
// scaled by the cell for its label and network, goes through the logistic function, and the
// networks are joined by a geometric mean.
TYPED_TEST(AlphabeticScoring, CalibratesOutputStages) {
  auto& resource = this->template use<TypeParam>({.labels = {"<bar>", "a", "-"},
                                                  .outputs = {{8192, 24576}, {}, {8192, 24576}},
                                                  .stages = {{-1, 0.5f}, {}, {3, 2}}});
  // One row for each of the three labels and one column for each network that is present. The
  // absent second network takes no column, so column 1 belongs to the third.
  ASSERT_TRUE(resource.calibration.create(this->ctx, 3, 2));
  // The stage of "a" is 0.5 here, and (0.5 - 0.25) * 2 gives 0.5 again.
  resource.calibration.setCell(1, 0, {.offset = 0.25f, .slope = 2});
  // The stage is 2 in the other network, and (2 - 1) * 3 gives 3.
  resource.calibration.setCell(1, 1, {.offset = 1, .slope = 3});
  // The hyphen reads the stages of the bar class, -1 and 3, but the cells of its own row. The
  // second cell is not set and scales by 0.575, hence 0.575 * 3 below.
  resource.calibration.setCell(2, 0, {.offset = 0, .slope = 1});
  ASSERT_TRUE(this->drawBox() && this->run());
  EXPECT_NEAR(this->confidenceOf(1), std::sqrt(logistic(0.5f) * logistic(3)), 1e-6);
  EXPECT_NEAR(this->confidenceOf(2), std::sqrt(logistic(-1) * logistic(0.575f * 3)), 1e-6) << "by the class of bars";
  EXPECT_EQ(this->classifier->getSegmentProbability(this->ctx, 0, 0), this->confidenceOf(1));
  // The class of bars is not a character itself and has no confidence.
  EXPECT_EQ(this->confidenceOf(0), 0);

  // With this flag the selector picks a single network, and the answer is its stage before
  // calibration: 2 and not 3 for the second column.
  this->classifier->setRecognizerFlags(this->ctx, NoCandidateTrim);
  ASSERT_TRUE(this->run());
  EXPECT_EQ(this->classifier->getProgressScale(this->ctx), 2);
  // Two networks are present, so column 2 finds nothing and gives 0.
  for (const auto& [column, value] : {std::pair(0u, 0.5f), {1, 2}, {2, 0}}) {
    this->pipeline->candidateTableSelector = column;
    EXPECT_EQ(this->confidenceOf(1), value) << "each network's own";
  }
}

// A label with an example pays for its distance from the ink, measured against 10000: a nearer
// example lowers the cost of the network and a farther one raises it.
TYPED_TEST(AlphabeticScoring, ComparesWithExamples) {
  auto& resource = this->template use<TypeParam>({{"a", "b", "c", "d"}, {{16384, 8192, 8189, 3}}});
  const auto distances = this->template teach<FeatureStageA>(resource, hook, {{"a", 9}, {"b", 1}, {"d", 0}});
  // The expected values below mean little unless the two distances differ and neither is 0.
  ASSERT_TRUE(distances[0] > distances[1] && distances[1] > 0);
  ASSERT_TRUE(this->draw(hook) && this->run());
  // Cut ink uses a whole factor, so its costs must match exactly. The factor for boxes is 9.6,
  // which leaves room for rounding and explains the tolerance of 1.5.
  const f64 weight = TestFixture::cutsInk ? 8 : 0.15 * 64;
  const f64 a = costOfShare(16384) + weight * (distances[0] - 10000),
            b = costOfShare(8192) + weight * (distances[1] - 10000);
  EXPECT_NEAR(this->costOf(0), a, TestFixture::cutsInk ? 0 : 1.5);
  EXPECT_NEAR(this->costOf(1), b, TestFixture::cutsInk ? 0 : 1.5);
  EXPECT_EQ(this->costOf(2), costOfShare(8189)) << "has no example";
  EXPECT_EQ(this->costOf(3), costOfShare(3)) << "is not worth comparing";
  // Probability is shared between the compared labels alone. With two of them the logistic
  // function of the cost difference gives the part of "a", and the others are left with 0.
  EXPECT_NEAR(this->probabilityOf(0), logistic(f32(b - a) / 8192), 1e-5);
  EXPECT_TRUE(this->probabilityOf(2) == 0 && this->probabilityOf(3) == 0);
}

// The example of "a" lies as close as can be, so a cost that differed between the two labels would
// show that it was compared after all.
TYPED_TEST(AlphabeticScoring, LeavesExamplesOutWhereTheirStageDeclines) {
  auto& resource = this->template use<TypeParam>({{"a", "b"}, {{16384, 16384}}});
  resource.featureSizeA = 30;
  this->pipeline->steppingSetting[StepSegmentSpan] = 10;
  this->template teach<FeatureStageA>(resource, hook, {{"a", 0}});
  for (u32 i = 0; i < 10; i++) ASSERT_TRUE(this->draw(hook) && this->run());
  // Cut ink can join all ten strokes into one segment, which ends at position 9 and reaches back
  // over nine more. Boxes are asked about position 0 alone.
  const i32 last = TestFixture::cutsInk ? 9 : 0;
  // A segment of cut ink pays its label once for each stroke, here ten times, so long and short
  // segments weigh alike along a path. The parentheses make a vector of two equal costs, not one
  // that holds 2 and the cost.
  EXPECT_EQ(this->costsAt(last, u16(last)), Costs(2, (last + 1) * costOfShare(16384)));
}

using BoxedLetterScoring = FixedOutputs;

// The stroke runs wholly to the left, so the left bar has 0.5 * 1 / 0.9 and "a" has 0.5. The right
// bar keeps a probability of 1e-7 before division by the sum, but no cost that a decoder could
// use.
TEST_F(BoxedLetterScoring, LeavesATraceToTheOtherDirectionOfABar) {
  use<ClassifierResource513>({{"<bar>", "a", BarLeft, BarRight}, {{16384, 16384}}});
  ASSERT_TRUE(draw({{90, 5}, {0, 5}}) && run());
  const f64 sum = 0.5 + 0.5 / 0.9;
  EXPECT_NEAR(probabilityOf(2), 0.5 / 0.9 / sum, 1e-6);
  EXPECT_NEAR(probabilityOf(3), 1e-7 / sum, 1e-12);
  EXPECT_EQ(costOf(3), Never);
}

// ---- a single character on its guide ----

struct GuideScoring : FixedOutputs {
  /// Half a line high and wide, standing on the base line.
  template <class Resource>
  Costs guideCosts(f32 lineHeight = 64) {
    // The labels differ in the pair of shapes they may have, and "a" has no entry of its own. Two
    // labels have a quarter of the output each and four have an eighth, with nothing left for
    // junk.
    use<Resource>({.labels = {"a", "b", ".", ",", "n", "z"},
                   .outputs = {{8192, 8192, 4096, 4096, 4096, 4096}},
                   .shapes = {{"b", {Model::Tall, Model::Small}},
                              {".", {Model::Dot, Model::NoShape}},
                              {",", {Model::Dot, Model::Tall}},
                              {"n", {Model::NoShape, Model::NoShape}},
                              {"z", {Model::Flat, Model::NoShape}}}});
    // A fatal assertion can only stand in a function that returns nothing, so this helper uses
    // EXPECT_TRUE and goes on.
    EXPECT_TRUE(guide(100, lineHeight) && drawBox({0, 68, 32, 100}) && run());
    // The cost of the network is taken off again, so that only what the guide adds remains.
    Costs costs = costsAt();
    for (size_t label = 0; label < costs.size(); label++) {
      // An impossible cost must stay as it is. After a subtraction it would look like a very high
      // but possible one.
      if (costs[label] < Never) costs[label] -= costOfShare(label < 2 ? 8192 : 4096);
    }
    return costs;
  }
};

// The box is 32 high on a line of 64. A whole line is worth 8192, so one 64th costs 128 and one
// eighth costs 1024: 112 * 128 and 14 * 1024 are both 14336.
TEST_F(GuideScoring, WeighsSizeAndPlace) {
  // In 64ths of the line: small 3 * 32 + 16; a dot 3 * 16 + 8, and 1 for the full stop's width.
  EXPECT_EQ(guideCosts<ClassifierResource514>(), (Costs{112 * 128, 112 * 128, 57 * 128, 56 * 128, 0, 0}));
  // In eighths: small 3 * 4 + 2; a dot 3 * 2 + 1, and 3 * 2 for its width.
  EXPECT_EQ(guideCosts<ClassifierResource513>(), (Costs{14336, 14336, 13312, 7168, Never, 14336}));
  // The ideographic classifier charges the comma for its width as well, 13 * 1024, where the
  // alphabetic one stops at 7 * 1024.
  EXPECT_EQ(guideCosts<ClassifierResource516>(), (Costs{14336, 14336, 13312, 13312, Never, 14336}));
  // A line height that is zero, negative or not a number makes no guide. Even "n", which a real
  // guide rules out for boxes, then costs nothing extra.
  for (const f32 odd : {0.0f, -64.0f, std::nanf("")}) {
    EXPECT_EQ(guideCosts<ClassifierResource513>(odd), Costs(6, 0));
  }
}

// ---- where ink is cut ----

using CutInkScoring = FixedOutputs;

// The symbol has no output of its own here. It gets the sum of the round class and the round
// letters, 8192 + 4096 + 2048 = 14336, while those letters keep their shares and the class itself
// is no answer.
TEST_F(CutInkScoring, LetsRoundLettersCountForTheEnclosingSymbol) {
  use<ClassifierResource514>({{"<round>", "o", "0", "a", Enclosing}, {{8192, 4096, 2048, 18432}}});
  ASSERT_TRUE(drawBox() && run());
  EXPECT_EQ(costsAt(), costsOfShares({0, 4096, 2048, 18432, 14336}));
}

TEST_F(CutInkScoring, MeasuresInTheUnitsOfTheInk) {
  use<ClassifierResource514>({.labels = {"a", "b", "n", "z"},
                              .outputs = {{8192, 8192, 8192, 8192}},
                              .shapes = {{"b", {Model::Tall, Model::Small}},
                                         {"n", {Model::NoShape, Model::NoShape}},
                                         {"z", {Model::Flat, Model::NoShape}}}});
  // With the pen the letters are 32 high. The first stroke has nothing to do with them.
  ASSERT_TRUE(drawBox({-2000, 0, -1000, 5}) && drawBox({0, 0, 10, 31}) && drawBox({34, 0, 44, 31}) &&
              drawBox({92, 0, 102, 31}) && drawBox({151, 0, 161, 31}) && run());
  // A gap of 24 is 6144 / 8192 of a small letter's line and twice that of a tall one's; 4096 are free.
  const Cost two = 2 * costOfShare(8192);
  // What exceeds the free part costs ten times its size: 10 * (6144 - 4096) is 20480 and 10 *
  // (12288 - 4096) is 81920. The last two labels have shapes that tell nothing about the line, so
  // the gap costs them nothing.
  EXPECT_EQ(costsAt(2, 1), (Costs{two + 20480, two + 81920, two, two}));
  // The gap from 44 to 92 is 48, exactly 1.5 times the height of 32, and that much is free here.
  EXPECT_EQ(ask(&CharacterRecognizer::checkBoundary, {.position = 3}), 0) << "one and a half lines apart";
  // The gap from 102 to 151 is 49, one unit more. It measures 12544 / 8192 of the height, of which
  // 12288 are free, so ten times 256 remains.
  EXPECT_EQ(ask(&CharacterRecognizer::checkBoundary, {.position = 4}), 10 * 256);

  // A shape without height tells nothing about the line.
  EXPECT_EQ(ask(&CharacterRecognizer::addContextCost, {.position = 3, .shape = Model::Flat}), 0);
  EXPECT_EQ(ask(&CharacterRecognizer::addBoundaryCost, {.position = 3, .kind = StepKind::Space, .shape = Model::Flat}),
            0);
}

TEST_F(CutInkScoring, LimitsTheCostOfAPlaceAndTrustsReliableShapes) {
  use<ClassifierResource514>({{"a", "b"}, {{16384, 16384}}});
  ASSERT_TRUE(drawBox({-20, 640, -10, 703}) && drawBox({0, 0, 10, 63}) && drawBox({20, 48, 35, 63}) && run());
  // The limit is 24576, three times the cost of a whole line. Without it ten lines would cost far
  // more and outweigh what the networks say.
  EXPECT_EQ(ask(&CharacterRecognizer::addContextCost, {.position = 1}), 128 * 2 * 96) << "ten lines apart";
  // Only the dot is measured, and counts twice. Its height and place fit; a third of its width of 16 is left.
  EXPECT_EQ(ask(&CharacterRecognizer::addContextCost, {.position = 2, .shape = Model::Dot}), 256 * 5);
}

// The pair network gives 1/4 to a new character and 3/4 to joining the strokes. The wide gap turns
// this round.
TEST_F(CutInkScoring, LetsAWideGapOverruleThePairNetwork) {
  auto& resource = use<ClassifierResource514>({{"a", "b"}, {{16384, 16384}}});
  resource.maskedFeatureSet = 1;
  resource.maskedNetwork = blobWithShares(ctx, {8192, 24576});
  resource.limitCount = 2;
  // The gap is half of the whole width: 2 / (exp(-2.5) + 1) - 1 is 27796.6 / 32768.
  ASSERT_TRUE(drawBox({0, 0, 10, 99}) && drawBox({30, 0, 40, 99}) && run());
  // The single stroke begins a new character and pays for the parting, whose share now comes from
  // the gap.
  EXPECT_EQ(costOf(0, 1, 0), costOfShare(16384) + costOfShare(27796));
  // Both shares are cut to whole numbers separately: 32768 - 27796.6 gives 4971, so the two add up
  // to 32767.
  EXPECT_EQ(costOf(0, 1, 1), 2 * costOfShare(16384) + costOfShare(4971));
}

TEST_F(CutInkScoring, GivesUpUnlikelySegments) {
  // The split is the share for parting two neighbouring strokes, and the rest is for joining them.
  // The answer holds the costs at the second stroke, first alone and then together with the stroke
  // before it.
  const auto read = [&](i32 split, f32 threshold, i32 firstStep) {
    auto& resource = use<ClassifierResource514>({{"a", "b"}, {{16384, 16384}}});
    resource.maskedFeatureSet = 1;
    resource.maskedNetwork = blobWithShares(ctx, {split, 32768 - split});
    resource.limitCount = 1;
    resource.probabilityFloor = threshold;
    EXPECT_TRUE(drawBox() && drawBox() && drawBox() && prepare() && step(firstStep) >= 0 && run());
    return Costs{costOf(0, 1, 0), costOf(0, 1, 1)};
  };
  // The first two strokes are one character with 3/4, and the third parts from them with 1/4.
  const Cost single = costOfShare(16384) + costOfShare(8192), both = 2 * costOfShare(16384) + costOfShare(24576);
  EXPECT_EQ(read(8192, 0.187f, 3), (Costs{single, both}));
  // 3/4 * 1/4 is exactly 0.1875, so a segment whose probability only equals the floor is given up.
  // The row before, with 0.187, lies just below it.
  EXPECT_EQ(read(8192, 0.1875f, 3), (Costs{single, Never}));
  // Giving up a segment takes away all its labels, not just their costs.
  EXPECT_TRUE(rankingAt(1, 1).empty());
  EXPECT_EQ(read(8192, 0.74f, 2), (Costs{single, both})) << "what follows the step is not known";
  // The first step ends before the third stroke, so only the 3/4 for joining is held against the
  // floor, which again must be exceeded.
  EXPECT_EQ(read(8192, 0.75f, 2), (Costs{single, Never}));
  // With a share of 0 for parting, joining has the whole 32768 and adds no cost.
  EXPECT_EQ(read(0, 0, 2), (Costs{Never, 2 * costOfShare(16384)})) << "no character begins with the second stroke";
}

// ---- ideographs ----

struct IdeographicScoring : FixedOutputs {
  // Attaches the model, draws one stroke and reads it. Callers that need to change the resource
  // further get it back.
  ClassifierResource516& read(const Model& description, const DrawnStroke& stroke = hook) {
    auto& resource = use<ClassifierResource516>(description);
    EXPECT_TRUE(draw(stroke) && run());
    return resource;
  }
};

// The costs are averaged over all five networks, which is a geometric mean of their shares. An
// output of 0 counts as 1 of 32768 and costs 85173, so one network alone cannot rule a label out.
TEST_F(IdeographicScoring, TakesTheMeanCostOfAllNetworks) {
  const std::vector<i32> even = {16384, 16384}, low = {4096, 28672}, none = {0, 32768};
  read({{"a", "b"}, {even, low, none, even, low}});
  EXPECT_EQ(costsAt(), (Costs{(2 * costOfShare(16384) + 2 * costOfShare(4096) + 85173) / 5,
                              (2 * costOfShare(16384) + 2 * costOfShare(28672)) / 5}));
  // With two labels the difference of their costs decides alone, since dividing both by their sum
  // leaves it unchanged.
  EXPECT_NEAR(probabilityOf(1), logistic(f32(costOf(0) - costOf(1)) / 8192), 1e-6);
  // Four flags silence four of the five networks. What is left must have the outputs called low,
  // and its costs come back undivided.
  classifier->setRecognizerFlags(ctx, NoPointFeatures | NoClassifierGroupA | NoClassifierGroupB | NoClassifierGroupC);
  ASSERT_TRUE(clear() && draw(hook) && run());
  EXPECT_EQ(costsAt(), costsOfShares(low));
}

// Two limits work here: a share of 8 or less is given up, and so is a label beyond the first 200.
TEST_F(IdeographicScoring, GivesUpUnlikelyLabels) {
  const Model unlikely = {{"a", "b", "c", "d", "e", "<junk>"}, {{32749, 9, 8, 2, 0, 500}}};
  read(unlikely);
  EXPECT_EQ(costsAt(), costsOfShares({32749, 9, 0, 0, 0, 0}));
  read(manyLabels());
  // Label 199 is the last one kept. That is one rank earlier than for the alphabets, which still
  // keep label 200.
  EXPECT_TRUE(costOf(199) == costOfShare(96) && costOf(200) == Never && rankingAt().size() == 20);

  pipeline->steppingSetting[StepOptions] = StepOptionNoPruning;
  read(unlikely);
  // Without pruning the shares 8 and 2 return, but an output of 0 and the junk class stay
  // impossible.
  EXPECT_EQ(costsAt(), costsOfShares({32749, 9, 8, 2, 0, 0}));
  read(manyLabels());
  EXPECT_EQ(costOf(201), costOfShare(64));
}

// The order among equals does not follow the label numbers. A change to the sorting that reorders
// ties shows up here.
TEST_F(IdeographicScoring, RanksEqualCostsInOneOrder) {
  read({{"a", "b", "c", "d"}, {{8192, 8192, 8192, 8192}}});
  EXPECT_EQ(rankingAt(), (std::vector<Label>{2, 3, 0, 1}));
}

// One class stands for all bars, and each bar starts from its cost. The hyphen takes it unchanged,
// and the low line pays 82, which is -8192 ln(0.99). The directed bars compare their part of the
// path with 0.9.
TEST_F(IdeographicScoring, TellsBarsApart) {
  const Model bars = {{"<bar>", "a", "-", "_", "\u30FC", "\u4E00", BarLeft, BarRight}, {{24576, 8192}}};
  const Cost bar = costOfShare(24576), letter = costOfShare(8192);
  // 8192 ln(0.9 / 0.75) and 8192 ln(0.9 / 0.25)
  read(bars, mostlyLeft);
  EXPECT_EQ(costsAt(), (Costs{Never, letter, bar, bar + 82, bar + 41, bar - 41, bar + 1494, bar + 10493}));
  // The right bar, at bar + 10493, now costs more than "a" but still stands before it: the ranking
  // is not sorted again once the bars have their own costs.
  EXPECT_TRUE(rankingAt().size() == 7 && rankingAt().back() == 1) << "as they were before";
  f32 sum = 0;
  for (Label label = 0; label < 8; label++) sum += probabilityOf(label);
  EXPECT_NEAR(sum, 1, 1e-5);
  // A vertical stroke runs neither left nor right, so each direction counts one half: 8192 ln(0.9
  // / 0.5) is 4815.
  read(bars, {{5, 0}, {5, 90}});
  EXPECT_TRUE(costOf(6) == bar + 4815 && costOf(7) == bar + 4815);
  // The whole path runs to the right. 8192 ln(0.9 / 1) is -863, so a clear direction is cheaper
  // than the plain bar.
  read(bars, {{0, 5}, {90, 5}});
  EXPECT_TRUE(costOf(6) == Never && costOf(7) == bar - 863);

  // The hyphen has an output of its own besides the class of bars. Its 0 replaces the half that
  // the class would have given.
  read({{"<bar>", "-", "a"}, {{16384, 0, 16384}}});
  EXPECT_EQ(costsAt(), costsOfShares({0, 0, 16384})) << "a bar's own output comes later here";

  // Only "a" and label 5 are of use to the listener. The other bars lose their costs even though
  // their class was scored.
  listener.useful = {1, 5};
  read(bars);
  EXPECT_EQ(costsAt(), (Costs{Never, letter, Never, Never, Never, bar - 41, Never, Never}));
}

// A small network picks clusters first, and only the classes in the chosen ones are scored. The
// outputs are all equal, so the labels that get a cost show which clusters were taken.
TEST_F(IdeographicScoring, ScoresOnlyTheBestClusters) {
  const Model clustered = {.labels = {"a", "b", "c", "d", "e", "f", "g", "h", "<junk>"},
                           .outputs = {std::vector(9, 4096)},
                           .clusters = {{7}, {0}, {1}, {2}, {3}, {4, 0}, {5}, {6}},
                           .clusterOutputs = {256, 16384, 8192, 2048, 2048, 1024, 512, 2304}};
  const auto chosen = [&](i32 clusterCount) {
    pipeline->pipelineTuningWord = clusterCount;
    read(clustered);
    std::string labels;
    // Spells the labels that have a cost, in the order of their numbers.
    for (Label label = 0; label < 8; label++) labels += costOf(label) < Never ? clustered.labels[label] : "";
    return labels;
  };
  // A negative setting still leaves the best cluster, the one with 16384.
  EXPECT_EQ(chosen(-5), "a");
  // The class "a" and junk have 4096 each, and once the other classes are gone each holds half of
  // what is left.
  EXPECT_EQ(costOf(0), costOfShare(16384)) << "junk takes its share";
  // The three best clusters have 16384, 8192 and 2304, and the last of these holds "g".
  EXPECT_EQ(chosen(2), "abg") << "one more than the setting says";
  // The fourth place is shared by two clusters with 2048, so both come in, with "c" and "d".
  EXPECT_EQ(chosen(3), "abcdg") << "and those that are as good";
  EXPECT_EQ(chosen(7), "abcdefgh");
  // A setting of 7 chooses all eight clusters but still divides by the nine equal classes. With 8
  // no choice is made and the raw output of 4096 stands.
  EXPECT_NEAR(costOf(0), costOfShare(32768 / 9), 64);  // a ninth has no exact share
  EXPECT_EQ(chosen(8), "abcdefgh");
  EXPECT_EQ(costOf(0), costOfShare(4096)) << "so many clusters save nothing";
  // With a setting of 2, "h" is missing because its cluster has only 256. With 3 the setting
  // exceeds the two useful labels, so no clusters are chosen and "h" comes back.
  listener.useful = {1, 7};
  EXPECT_EQ(chosen(2), "b");
  EXPECT_EQ(chosen(3), "bh") << "nor do they with so few labels";
}

TEST_F(IdeographicScoring, IsNotSureOfALabelWhoseClassWasLeftOut) {
  // The hyphen comes back as the lookalike of "a".
  use<ClassifierResource517>({.labels = {"<bar>", "a", "b", "-"},
                              .outputs = {{16384, 8192, 8192}},
                              .lookalikes = {1, 3},
                              .clusters = {{0}, {1}, {2}},
                              .clusterOutputs = {8192, 16384, 8192}});
  // With 3 every class is scored. With 0 only the best cluster remains, which holds "a", so the
  // class of bars that the hyphen's confidence rests on is missing.
  for (const i32 clusterCount : {3, 0}) {
    pipeline->pipelineTuningWord = clusterCount;
    ASSERT_TRUE(clear() && drawBox() && run());
    EXPECT_LT(costOf(3), Never);
    EXPECT_EQ(confidenceOf(3) > 0, clusterCount == 3);
  }
}

// The labels with examples, "a" and "b", keep their common 0.5 + 0.125 = 0.625 but divide it anew
// by distance. "c" has no example and keeps its 0.375.
TEST_F(IdeographicScoring, SharesProbabilityByExamples) {
  auto& resource = use<ClassifierResource516>({{"a", "b", "c"}, {{16384, 4096, 12288}}});
  const std::vector<i32> distances = teach<FeatureStageB>(resource, hook, {{"a", 300}, {"b", 1}});
  ASSERT_TRUE(draw(hook) && run());
  const f64 a = 0.5 * std::exp(-9.0 * distances[0] / 8192), b = 0.125 * std::exp(-9.0 * distances[1] / 8192);
  // This makes the ranking below certain: "b" then has more than 2/3 of 0.625, about 0.417, and
  // "a" less than 0.209, with the 0.375 of "c" between them.
  ASSERT_GT(b, 2 * a);
  EXPECT_NEAR(costOf(0), -8192 * std::log(0.625 * a / (a + b)), 2);
  EXPECT_NEAR(costOf(1), -8192 * std::log(0.625 * b / (a + b)), 2);
  EXPECT_EQ(costOf(2), costOfShare(12288));
  EXPECT_EQ(rankingAt(), (std::vector<Label>{1, 2, 0}));
  EXPECT_NEAR(probabilityOf(2), 0.375, 1e-4);

  // A stream may have entries without examples, which are endlessly far away.
  const auto setExampleCounts = [&](i32 count) {
    for (const KeyedEntry& entry : resource.examples(ctx)->entries())
      const_cast<KeyedEntry&>(entry).vectorCount = count;
  };
  setExampleCounts(0);
  // An ASSERT would return from the test here and leave the counts at 0.
  EXPECT_TRUE(clear() && draw(hook) && run());
  setExampleCounts(1);
  // With every example endlessly far away the distances decide nothing, and the shares of the
  // network stand.
  EXPECT_EQ(costsAt(), costsOfShares({16384, 4096, 12288}));
  EXPECT_NEAR(probabilityOf(0), 0.5, 1e-4);
}

// In this classifier the cells act on the outputs, not on the stages, and the networks are joined
// by an ordinary mean.
TEST_F(IdeographicScoring, CalibratesOutputs) {
  const Model staged = {.labels = {"a", "b"},
                        .outputs = {{8192, 24576}, {}, {16384, 16384}},
                        .stages = {{0, -9}, {}, {0, -9}},
                        .clusters = {{1}, {0}},
                        .clusterOutputs = {32768, 0}};
  pipeline->pipelineTuningWord = 2;
  auto& resource = use<ClassifierResource516>(staged);
  ASSERT_TRUE(resource.calibration.create(ctx, 2, 2));
  // The output for "b" is 24576 / 32768 = 0.75, and 4 * 0.75 gives 3. In the other network 2 * 0.5
  // gives 1.
  resource.calibration.setCell(1, 0, {4});
  resource.calibration.setCell(1, 1, {2});
  ASSERT_TRUE(draw(hook) && run());
  // This is the mean of 2 * logistic(x) - 1 over both networks, so a calibrated value of 0 would
  // mean no confidence.
  EXPECT_NEAR(confidenceOf(1), logistic(3) + logistic(1) - 1, 1e-6);
  classifier->setRecognizerFlags(ctx, NoCandidateTrimToo);
  // The selector picks the second network present, and its plain output for "b" is 16384 / 32768.
  pipeline->candidateTableSelector = 1;
  EXPECT_TRUE(run() && confidenceOf(1) == 0.5f);

  pipeline->flags |= RecognitionPipeline::LogisticOutput;
  // This would keep only the best cluster, the one with "b", if clusters were used.
  pipeline->pipelineTuningWord = 0;
  read(staged);
  // A stage of 0 becomes 0.5, or 16384. A stage of -9 becomes about 4 of 32768, too little to
  // keep.
  EXPECT_EQ(costsAt(), (Costs{costOfShare(16384), Never})) << "the stages speak, and no cluster has a say";
}

TEST_F(IdeographicScoring, StretchesFeaturesToTheirBounds) {
  auto& resource = use<ClassifierResource516>({{"a"}, {{32768}, {}, {32768}, {32768}, {32768}}});
  resource.classifierFlags |= 0x0010;  // the first features are those of the whole ink
  PointSequenceList ink;
  ASSERT_TRUE(openPointSequence(ctx, ink) && appendSequencePoint(ctx, ink, 0, 0) &&
              appendSequencePoint(ctx, ink, 9, 70));
  const auto& methods = classifier->methods();
  u8 computed = 0;
  // Computes one group of features and returns the second network input, or -99 if the computation
  // fails.
  const auto secondInput = [&](u32 group) {
    EXPECT_TRUE(classifier->setRecognizerFlags(ctx, classifier->getRecognizerFlags(ctx) ^ NoStepping));
    if (!methods.computeInkFeatures(ctx, classifier.get(), &ink, 0, i32(group), 0, 0, &computed)) return -99.0f;
    return methods.getRecognizerParameter(ctx, classifier.get(), 0, group)->getInputF32(ctx, 1);
  };
  const std::pair<u32, FeatureBoundsTable*> tables[] = {{TrajectoryFeatures, &resource.pointFeatureBounds},
                                                        {RunFeatures, &resource.runFeatureBounds},
                                                        {ShapeGridFeatures, &resource.shapeFeatureBounds},
                                                        {DirectionGridFeatures, &resource.directionFeatureBounds}};
  // The four groups go through the same steps, each with its own bounds, so a table mixed up with
  // that of another group would be noticed.
  for (const auto& [group, bounds] : tables) {
    // The network gets two inputs, enough for the one that is looked at.
    resource.networksA[group] = blobWithSums(ctx, {0}, 2);
    // The table is marked as present while it is still empty. That has to be an error, not a read
    // past its end.
    bounds->present = 1;
    EXPECT_TRUE(secondInput(group) == -99 && engine.lastError() == ErrorBadFormat) << "the table is too short";
    // In units of 8192 the bounds are -1 and 1, which leaves a feature where it is.
    ASSERT_TRUE(bounds->low.assign(ctx, 100, -8192) && bounds->high.assign(ctx, 100, 8192));
    const f32 centred = secondInput(group);
    // The upper bound is now 3. A range twice as wide halves the distance from the lower bound, so
    // a feature at 0 moves to -0.5.
    ASSERT_TRUE(bounds->high.assign(ctx, 100, 24576));
    EXPECT_NEAR(secondInput(group), (centred + 1) / 2 - 1, 0.002) << group;
  }
  // Two more strokes make three. The call succeeds but reports that nothing was computed, so too
  // many strokes are no error.
  ASSERT_TRUE(openPointSequence(ctx, ink) && openPointSequence(ctx, ink));
  EXPECT_TRUE(computed && methods.computeInkFeatures(ctx, classifier.get(), &ink, 0, -1, 0, 0, &computed) && !computed)
      << "as many strokes as a character may have are too many here";
}

}  // namespace
}  // namespace tavorine
