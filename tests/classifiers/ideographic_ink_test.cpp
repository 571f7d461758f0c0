// The rules of the ideographic ink classifier, on networks with fixed outputs. The strokes cross squares of 100 units,
// so that is the scale; with the pen a square measures 101 * 256 / 100 = 258.56 where its class has 256.
#include "classifiers/fixed_output_fixture.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Costs = std::vector<Cost>;
using Labels = std::vector<Label>;
using R = CharacterRecognizer;
constexpr Cost Never = CostImpossible;

struct IdeographicInk : FixedOutputs {
  // Shares of a half, a quarter and two eighths, which add up to 32768.
  static inline const Model abc = {.labels = {"a", "b", "c", "'"}, .outputs = {{16384, 8192, 4096, 4096}}};

  // Hides the inherited template, so tests here need not name the resource type.
  ClassifierResource517& use(const Model& description = abc) {
    return FixedOutputs::use<ClassifierResource517>(description);
  }
  // Each stroke is the diagonal of a square that starts at the given left edge.
  bool drawSquares(std::initializer_list<f32> lefts) {
    return std::ranges::all_of(lefts, [this](f32 left) { return drawBox({left, 0, left + 100, 100}); });
  }
  // Clearing removes earlier ink but not a guide, so a guide may be set before reading.
  bool read(std::initializer_list<f32> lefts) { return clear() && drawSquares(lefts) && run(); }
  /// Without those for size and place.
  Costs labelCosts(std::initializer_list<f32> lefts = {0}) {
    // The flag is added to those already set and stays on until a new classifier is employed.
    classifier->setRecognizerFlags(ctx, classifier->getRecognizerFlags(ctx) | NoContextCost);
    EXPECT_TRUE(read(lefts));
    // Asks for the segment that covers all squares. For two squares that is position 1 with span
    // 1, since a span counts the units beyond the first.
    return costsAt(i32(lefts.size() - 1), u16(lefts.size() - 1));
  }
  /// The first and the last stroke of each unit.
  std::vector<std::pair<u32, u32>> units() {
    std::vector<std::pair<u32, u32>> found;
    for (i32 position = 0; position < classifier->getPositionCount(ctx); position++) {
      std::remove_pointer_t<decltype(CallerItemBuffer::items)> range;
      CallerItemBuffer out = {&range, 1};
      // Each unit lies between two boundaries, 2 * position and the one after it.
      classifier->getInputRange(ctx, 2 * position, 2 * position + 1, 0, &out);
      // The range is viewed as six 16-bit numbers; the cast compiles only if it is exactly 12
      // bytes long.
      const auto numbers = std::bit_cast<std::array<u16, 6>>(range);
      found.emplace_back(numbers[1], numbers[4]);
    }
    return found;
  }
};

// ---- labels ----

TEST_F(IdeographicInk, LongSegmentsPayTheMeanCostForEachUnit) {
  ClassifierResource517& resource = use({.labels = {"a", "b"}, .outputs = {{16384, 16384}, {}, {}, {}, {8192, 24576}}});
  // Two networks answer, and their costs are averaged. For "a" the shares 0.5 and 0.25 give about
  // (5678 + 11357) / 2 = 8517.
  const Cost a = (costOfShare(16384) + costOfShare(8192)) / 2, b = (costOfShare(16384) + costOfShare(24576)) / 2;
  EXPECT_EQ(labelCosts(), (Costs{a, b}));
  EXPECT_EQ(labelCosts({0, 150}), (Costs{2 * a, 2 * b}));
  EXPECT_EQ(rankingAt(1, 1), (Labels{1, 0}));
  // Averaging costs is a geometric mean of shares: sqrt(0.5 * 0.25) for "a", sqrt(0.5 * 0.75) for
  // "b", a ratio of 1 to sqrt(3). That makes 0.366.
  EXPECT_NEAR(classifier->getLabelProbability(ctx, 1, 1, 0), 1 / (1 + std::sqrt(3.0)), 1e-3);
  EXPECT_NEAR(confidenceOf(0), (std::tanh(0.575 * 0.5 / 2) + std::tanh(0.575 * 0.25 / 2)) / 2, 1e-4);
  EXPECT_EQ(labelCosts({0, 150, 300}), (Costs{Never, Never})) << "three strokes are too many for nine points";
  // The mean is multiplied by the number of units to this power: 2 * 2 = 4 for two units, where
  // the default gave 2.
  resource.tuning.spanExponent = 2;
  EXPECT_EQ(labelCosts({0, 150}), (Costs{4 * a, 4 * b}));

  // Turns on the limits for the shape of longer segments.
  resource.tuningFlag = 1;
  EXPECT_EQ(labelCosts({0, 102})[0], Never) << "203 by 101";
  // The proportion of 203 to 101 is 2.01, below 2.1, so the segment is no longer wide enough to be
  // refused.
  resource.tuning.minimumWidth = 2.1f;
  EXPECT_EQ(labelCosts({0, 102})[0], 4 * a);
  // Assigning the whole struct also puts the exponent back to its default, hence 2 * a again.
  resource.tuning = {.maximumAspect = 2.1f};
  EXPECT_EQ(labelCosts({0, 102})[0], 2 * a) << "wide, but not thin";
  resource.tuning = {.minimumWidth = 0, .maximumAspect = 0};
  EXPECT_EQ(labelCosts()[0], a) << "a single unit is always read";
}

TEST_F(IdeographicInk, PruningLeavesFiveLabelsAtLeastAndTwoHundredAtMost) {
  use({.labels = {"a", "b", "c", "d", "e", "f"}, .outputs = {{2, 2, 32754, 4, 2, 4}}});
  const Cost two = costOfShare(2), four = costOfShare(4), best = costOfShare(32754);
  // The best label, both fours and the first two of the three equal twos make five. Label "e", the
  // last of the twos, is dropped.
  EXPECT_EQ(labelCosts(), (Costs{two, two, best, four, Never, four}));
  pipeline->steppingSetting[StepOptions] = StepOptionNoPruning;
  EXPECT_EQ(labelCosts()[4], two);
  pipeline->steppingSetting[StepOptions] = 0;
  use(manyLabels());
  const Costs costs = labelCosts();
  // Labels 0 to 199 fill the two hundred places, so the share of 96 is the last to stay, and 80
  // and 64 go.
  EXPECT_EQ(Costs(costs.begin() + 199, costs.end()), (Costs{costOfShare(96), Never, Never}));
}

TEST_F(IdeographicInk, LookalikesShareTheirScores) {
  Model pooled = abc;
  pooled.lookalikes = {0, 1};
  use(pooled);
  EXPECT_NEAR(labelCosts()[1], 9002, 3) << "0.333 / 2 + 0.667 / 4";
  // The pooled share replaces the quarter without touching the others, so the sum is 0.5 + 0.33325
  // + 0.125 + 0.125 = 1.08325.
  EXPECT_NEAR(probabilityOf(1), 0.33325 / 1.08325, 1e-3);
  EXPECT_NEAR(labelCosts({0, 150})[1], 2 * 9002, 6);

  use({.labels = {"a", "<bar>", "-", "_", "\u30FC", "\u4E00"}, .outputs = {{16384, 16384}}});
  const Cost half = costOfShare(16384);
  // The bar itself is refused, and its share goes to the labels for horizontal lines. Their small
  // fixed differences are paid once for each unit, so they double here.
  EXPECT_EQ(labelCosts({0, 150}),
            (Costs{2 * half, Never, 2 * half, 2 * (half + 82), 2 * (half + 41), 2 * (half - 41)}));

  use({.labels = {"a", "<bar>", "\U000F0002", "\U000F0003"}, .outputs = {{16384, 16384}}});
  // A new resource means a new classifier, so the flag has to be set again.
  classifier->setRecognizerFlags(ctx, NoContextCost);
  // The stroke goes 150 units out and 50 back along the same line: three quarters and one quarter
  // of its 200 units.
  ASSERT_TRUE(clear() && draw({{0, 0}, {90, 120}, {60, 80}}) && run());
  // The parts are divided by 0.9 before they become costs: 0.25 / 0.9 = 0.278 costs 10493, and
  // 0.75 / 0.9 = 0.833 costs 1494.
  EXPECT_EQ(costsAt(0, 0), (Costs{half, Never, half + 10493, half + 1494})) << "a quarter and three quarters, for 0.9";
}

TEST_F(IdeographicInk, ExamplesDivideWhatTheirLabelsHaveTogether) {
  const DrawnStroke stroke = {{0, 0}, {100, 100}};
  // The example for "b" is the stroke itself, while the one for "a" is moved by 3 and so lies
  // further away.
  const std::vector<i32> distances = teach<FeatureStageB>(use(), stroke, {{"a", 3}, {"b", 0}});
  // Each share is weighted by how near its example is.
  const f64 a = 0.5 * std::exp(-7.0 * distances[0] / 8192), b = 0.25 * std::exp(-7.0 * distances[1] / 8192);
  ASSERT_GT(distances[0], distances[1] + 10);
  const Costs costs = labelCosts();
  // The two labels have 0.5 + 0.25 = 0.75 together. The examples change how that is divided, not
  // the sum, so "c" below keeps its eighth.
  EXPECT_NEAR(costs[0], -8192 * std::log(0.75 * a / (a + b)), 4);
  EXPECT_NEAR(costs[1], -8192 * std::log(0.75 * b / (a + b)), 4);
  EXPECT_EQ(costs[2], costOfShare(4096));
}

TEST_F(IdeographicInk, OnlyTheBestClustersAreScored) {
  Model clustered = abc;
  clustered.clusters = {{0, 3}, {1, 2}};
  clustered.clusterOutputs = {24576, 8192};
  use(clustered);
  // With this at 0, only the labels of the better cluster, 0 and 3, are left.
  pipeline->pipelineTuningWord = 0;
  labelCosts();
  EXPECT_EQ(rankingAt(), (Labels{0, 3}));
  classifier->setRecognizerFlags(ctx, NoClassPreselection);
  // Without preselection label 1 is scored again, at its plain quarter.
  EXPECT_EQ(labelCosts()[1], costOfShare(8192));
  EXPECT_EQ(rankingAt()[0], 0);
}

// ---- sizes and places ----

TEST_F(IdeographicInk, LabelsPayForTheSizeOfTheirShape) {
  use();
  const auto extra = [&](const InkStep& asked) {
    classifier->selectSegment(ctx, asked.position, asked.span, 0, nullptr);
    // Takes off what the network charges for each unit, so the rest is the cost of size and place.
    // Labels other than 0 count as an eighth, which fits "'" and its virtual form.
    return ask(&R::checkSegmentLabel, asked) - (asked.span + 1) * costOfShare(asked.label == 0 ? 16384 : 4096);
  };
  ASSERT_TRUE(read({0, 150}));
  // Width and height each pay twice their distance from the class, cut to a whole number: 2 *
  // (258.56 - 256) = 5.12 gives 5.
  EXPECT_EQ(extra({}), 32 * (5 + 5));
  // The 506 fits a class height of 512: 2 * (512 - 258.56) = 506.88.
  EXPECT_EQ(extra({.shape = Model::Tall}), 32 * (506 + 5));
  // Both squares together are 251 wide with the pen, which is 642.56 at this scale, and 2 *
  // (642.56 - 256) gives 773.
  EXPECT_EQ(extra({.span = 1}), 32 * (5 + 773));
  EXPECT_EQ(extra({.shape = Model::NoShape}), 0);
  EXPECT_EQ(extra({.label = 5}), 0) << "the virtual apostrophe";
  EXPECT_EQ(costOf(6), Never) << "there is no quotation mark";

  // Characters of 120 units, from 30 on: 215.47 for 256, and 64 too high.
  ASSERT_TRUE(guide(110, 40) && read({0, 150}));
  EXPECT_EQ(extra({.position = 0}), 32 * (81 + 81 + 64));
  EXPECT_EQ(extra({}), 32 * (5 + 5)) << "only the first character";
  // A height of 0 takes the guide away, and the scale comes from the ink again.
  ASSERT_TRUE(guide(110, 0) && read({0, 150}));
  EXPECT_EQ(extra({.position = 0}), 32 * (5 + 5));
}

TEST_F(IdeographicInk, StepsBetweenSegments) {
  using enum StepKind;
  constexpr LabelCategory Narrow = LabelCategory(3), None = LabelCategory::Gap;
  // Each row asks one question about the step from a square at 0 to a second one. A negative left
  // puts the second square back before the first, as on a new line.
  const struct {
    Question question;
    f32 left;     ///< of the second square
    f32 wordGap;  ///< 0: the resource has none
    InkStep step;
    Cost cost;
  } cases[] = {
      {&R::checkBoundary, 150, 0, {}, 0},
      {&R::checkBoundary, 150, 0.25f, {}, 10 * (4096 - 2048)},
      {&R::checkBoundary, 150, 1, {}, 0},
      {&R::checkBoundary, 150, 1, {.kind = Gap}, 10 * (8192 - 4096)},
      {&R::checkBoundary, -150, 1, {.kind = Gap}, 0},
      {&R::addBoundaryCost, 150, 0, {}, -1},
      {&R::addBoundaryCost, 150, 0, {.kind = Space, .category = Narrow}, 10 * (8192 - 4096)},
      {&R::addBoundaryCost, 150, 0, {.kind = LineBreak}, Never},
      {&R::addBoundaryCost, -150, 1, {.kind = LineBreak}, -1},
      {&R::addBoundaryCost, 150, 0.25f, {}, 10 * (4096 - 2048)},
      {&R::addBoundaryCost, 150, 2, {.kind = Space, .category = Narrow}, 10 * (5406 - 4096)},
      {&R::addBoundaryCost, 150, 2, {.kind = Space, .previousCategory = LabelCategory(1)}, 0},
      {&R::addBoundaryCost, 150, 2, {.kind = Space, .category = LabelCategory(1)}, 10 * (16384 - 4096)},
      {&R::addBoundaryCost, 150, 2, {.kind = Space, .category = None}, Never},
      {&R::addContextCost, 150, 0, {}, 32 * (25 - 128)},
      {&R::addContextCost, 105, 0, {}, 32 * 5 * 12},
      {&R::addContextCost, 90, 0, {}, 32 * 5 * 25},
      {&R::addContextCost, -150, 0, {}, 0},
      // 2 * 775.68 / 4 for the height, 128 * 3 / 4 for the top.
      {&R::addContextCost, 150, 0, {.shape = Model::Dash}, 32 * (25 - 128 + 484)},
      {&R::addContextCost, 150, 0, {.shape = Model::Flat}, 32 * (25 - 128)},
  };
  ClassifierResource517& resource = use();
  for (const auto& each : cases) {
    // The resource is changed in place while the classifier stays attached, so each row sets both
    // fields and leaves nothing to the next.
    resource.costTermMode = each.wordGap != 0;
    resource.costTermOffset = each.wordGap != 0 ? each.wordGap : 1;
    ASSERT_TRUE(read({0, each.left}));
    EXPECT_EQ(ask(each.question, each.step), each.cost) << "case " << &each - cases;
  }
}

TEST_F(IdeographicInk, GroupsOfInkPartCharacters) {
  use();
  // Strokes 0 and 1 lie in one group, stroke 2 in another.
  ASSERT_TRUE(close(1) && drawSquares({0, 150}) && close(1) && drawSquares({300}) && run());
  // Position 1, the default, lies inside the first group, where no space may fall.
  EXPECT_EQ(ask(&R::addBoundaryCost, {.kind = StepKind::Space}), Never);
  EXPECT_EQ(ask(&R::addBoundaryCost, {.position = 2, .kind = StepKind::Space}), 0);
  EXPECT_EQ(ask(&R::checkBoundary, {.position = 2}), 0);
  // This segment would join strokes 1 and 2 across the border between the groups.
  EXPECT_EQ(ask(&R::checkBoundary, {.position = 2, .span = 1}), Never);
}

TEST_F(IdeographicInk, ALoopEnclosesWhatItSurrounds) {
  use({.labels = {"a", "\U000F0001"}, .outputs = {{32768}}});
  DrawnStroke loop;
  // 24 steps of 15 degrees make 25 points, the last on top of the first, so the loop is closed.
  for (i32 step = 0; step <= 24; step++) {
    loop.push_back(
        {f32(std::round(50 + 50 * std::cos(step * M_PI / 12))), f32(std::round(50 + 50 * std::sin(step * M_PI / 12)))});
  }
  ASSERT_TRUE(drawBox({20, 20, 80, 80}) && draw(loop) && drawSquares({300}) && run());
  // The box inside encloses nothing, so it cannot be the enclosing label.
  EXPECT_EQ(costOf(1, 0), Never);
  EXPECT_TRUE(costOf(1, 1) < Never && costOf(1, 1) % 15 == 0) << costOf(1, 1);
  // The network gives "a" everything, so its probability is 1 / (1 + m) for an additional mass m,
  // and this solves for m. A probability of 0.8 would mean 0.25.
  const f64 loopiness = 1 / f64(classifier->getLabelProbability(ctx, 1, 0, 0)) - 1;  // what the mass has beside "a"
  EXPECT_NEAR(costOf(1, 1), -15 * 8192 * std::log(loopiness), 50);
  // The margin of 20 units gives 3.38 on each of the four sides, cut to 3.
  EXPECT_EQ(ask(&R::addContextCost, {.label = 1}), 160 * 4 * 3) << "20 * 256 / (15 * 101) on each side";
  EXPECT_EQ(ask(&R::addContextCost, {.position = 2, .label = 1}), Never);
}

// ---- steps ----

TEST_F(IdeographicInk, AddedStrokesReopenOnlyTheUnitsThatChange) {
  using Ranges = std::vector<std::array<i32, 3>>;
  use();
  // Fractions have the ink scaled, and by more when there is less of it.
  ASSERT_TRUE(read({0.5f}) && drawSquares({150.5f}) && run() && drawBox({250.5f, 0, 150.5f, 100}) && run());
  EXPECT_EQ(listener.ranges, (Ranges{{0, 1, 0}, {1, 2, 2}, {1, 2, 2}}));
  EXPECT_EQ(units(), (std::vector<std::pair<u32, u32>>{{0, 0}, {1, 2}}));
  EXPECT_EQ(costOf(0, 1), costOfShare(16384) + 32 * (5 + 5));

  // Forgets the ranges of the first part, so the list below holds those of the stepped run alone.
  listener.ranges.clear();
  pipeline->steppingSetting[StepSettleLag] = 3;
  pipeline->steppingSetting[StepSegmentSpan] = 1000;
  // The step with limit 0 reads nothing and gives the empty range. The next reads units 0 to 6 and
  // is not done either.
  ASSERT_TRUE(clear() && drawSquares({0, 150, 300, 450, 600, 750, 900, 1050}) && prepare() && step(0) == 0 &&
              step() == 0);
  // The ninth square arrives while the reading stands at unit 7. The run goes on from there, and
  // no earlier range is repeated.
  ASSERT_TRUE(drawSquares({1200}) && run());
  EXPECT_EQ(listener.ranges, (Ranges{{0, 0, 0}, {0, 7, 7}, {7, 8, 8}, {8, 9, 9}})) << "steps of 3 + 4 units";
}

TEST_F(IdeographicInk, TakesIntegersAndAnotherResource) {
  use();
  const auto& integers = *interfaceOf<ShortInkInput<i32>>(ctx, classifier.get(), InkInputShortI32);
  // Serves as both x and y, which gives the usual diagonal from 0 to 100.
  const i32 ends[] = {0, 100};
  EXPECT_FALSE(integers.addStroke(ctx, classifier.get(), ends, 4, ends, 4, 0));
  // This gap means a baseline of -10 + 160 * 3 / 4 = 110 and a height of 160 / 4 = 40, the guide
  // used above for characters of 120 units.
  ASSERT_TRUE(integers.setGuideByGap(ctx, classifier.get(), 0, -10, 0, 160) &&
              integers.addStroke(ctx, classifier.get(), ends, 4, ends, 4, 2) && run());
  EXPECT_EQ(costOf(0), costOfShare(16384) + 32 * (81 + 81 + 64));

  const host::Object larger = manyLabels().make<ClassifierResource517>(engine);
  // No stroke is added after the change, so ink and guide must both outlast the old resource.
  ASSERT_TRUE(classifier->attachClassifierResource(ctx, larger.as<ClassifierResource>()) && run());
  EXPECT_EQ(costOf(199), costOfShare(96) + 32 * (81 + 81 + 64));
  // The larger resource is local to this test, so the classifier is let go before it is.
  dismiss();
}

// ---- harm ----

TEST_F(IdeographicInk, SurvivesDamagedResourcesAndLackOfMemory) {
  // Uses lookalikes, clusters and two networks at once, so that damage and failures can strike in
  // all of them.
  const Model all = {.labels = {"a", "<bar>", "-"},
                     .outputs = {{}, {}, {}, {}, {16384, 16384}},
                     .lookalikes = {0, 2},
                     .clusters = {{0}, {1}},
                     .clusterOutputs = {24576, 8192}};
  const auto exercise = [&](const host::Object& resource) {
    // The second square group is added after a finished run, which brings in the path that extends
    // an earlier reading.
    const bool isRead = employ(resource) && drawSquares({0, 150}) && run() && drawSquares({300}) && run();
    // Questions are asked only after a successful run; otherwise there may be no segments to ask
    // about.
    if (isRead) costsAt(1, 1);
    for (const Question question : {&R::checkBoundary, &R::addBoundaryCost, &R::addContextCost}) {
      if (isRead) ask(question, {.kind = StepKind::Space, .shape = Model::Dash});
    }
    dismiss();
    return isRead;
  };
  // Sets the flag in the resource that model keeps, so both sweeps below also go through the shape
  // limits.
  use(all).tuningFlag = 1;
  dismiss();
  // The callback employs a classifier of its own each time and dismisses it, so every round starts
  // alike.
  forEachFailingAllocation(engine, [&] { return exercise(model); });
  sweepStoredForm(engine, model, exercise);
}

}  // namespace
}  // namespace tavorine
