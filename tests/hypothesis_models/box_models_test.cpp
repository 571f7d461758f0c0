// The costs of the models that cut no stroke and remember their steps: for special labels, stroke pairs and stroke
// statistics.
#include <gtest/gtest.h>

#include "../engines/network_fixture.h"
#include "core/maths/fixed_maths.h"
#include "hypothesis_models/special_label_model.h"
#include "hypothesis_models/stroke_pair_model.h"
#include "ideographic_classes.h"

namespace tavorine {
namespace {

using enum StepKind;
// It comes to 8192: the literal costs below are rounded products with it, as 0.6 gives 4915.
constexpr Cost U = CostUnit;

/// Read as small, the square suggests a line height of 100. Read as descending, the other suggests 160, and its errors
/// beside the square are 0.9 in size and 0.05 in place. Read as tall it suggests 120; its errors are then 0.4 and 0.8,
/// and the square's 1 / 6 and 0.75.
constexpr Box square{0, 0, 99, 99}, large{110, -40, 159, 199}, largeBefore{-60, -40, -11, 199};
constexpr Box farSquare{224, 0, 323, 99};  ///< 1.25 line heights on
constexpr Box offLine{0, 20, 50, 110};
constexpr Box enclosing{10, -30, 130, 69};  ///< its margins to a box of 100 come to 45

void fillThresholds(StepTable<f32>& thresholds) {
  // A gap of 1.25 falls short of these by 1, and of the raised entry by 2. At 8 per line height a
  // space in column 1 costs 16 units, so a mixed-up index would show as 8.
  for (auto& row : thresholds) std::ranges::fill(row, 2.25f);
  thresholds[0][1] = 3.25f;
}

// The ink comes first, because the changes reach into lines and groups that it has made.
DrawInk changed(DrawInk ink, DrawInk change) {
  return [=](LatticeScene& scene) { ink(scene), change(scene); };
}
/// Ink that may run over several lines.
DrawInk text(const std::vector<Box>& boxes) {
  return changed(boxesOnLine(boxes), [](LatticeScene& scene) {
    scene.ink->segments[0].inputGroupCode = scene.ink->segments[0].groupClass = InkGroupClass::Text;
  });
}
DrawInk inCell(DrawInk ink, f32 top, f32 height) {
  return changed(ink, [=](LatticeScene& scene) {
    scene.ink->guides.push_back({0, top, 100, height});
    for (InkSegment& group : scene.ink->segments) group.gapGuideIndex = 0;
  });
}
// A scene in which costs that would be refused come back as numbers, so that the sum behind a
// refusal can be checked.
DrawInk unpruned(DrawInk ink) {
  return changed(ink, [](LatticeScene& scene) { scene.modelOptions.noPruning = 1; });
}
void enclosure(LatticeScene& scene) {
  // Each stroke is on a line of its own. The margins of 45 against a size of 100 give the 0.45 in
  // the tests below, weighted by 5 or by 3.
  scene.addLine({boxStroke(0, 0, 100, 100)});
  scene.addLine({boxStroke(enclosing.minX, enclosing.minY, enclosing.maxX, enclosing.maxY)});
}

const CostQuestion toDescending = geometryCost({.shape = DescendingShape}), toTall = geometryCost({.shape = TallShape});

/// With another code for the descending shape.
CostQuestion withShapeCode(u32 code, CostQuestion question) {
  return [=](LatticeScene& scene) {
    const_cast<ClassModel*>(scene.model->classModel(scene.ctx))->shapeCodes[DescendingShape] = code;
    return question(scene);
  };
}

// ---- special labels ----

using P578 = SpecialLabelModel::Parameters;
// With these values an error in size counts double and one in place once: 2 x 0.9 + 0.05 is the
// 1.85 of the tests. A join costs 8 for each line height beyond 0.5, so a gap of 1.25 makes 6
// units.
MakeModel special(const std::function<void(P578&)>& change = {}) {
  P578 parameters{.verticalWeight = 2,
                  .geometryOn = 1,
                  .positionWeight = 1,
                  .sizeWeight = 2,
                  .gapCostOn = 1,
                  .joinGapThreshold = 0.5f,
                  .gapWeight = 8};
  fillThresholds(parameters.breakGapThresholds);
  return modelWith<SpecialLabelModel>(parameters, change);
}

DrawInk items(const std::vector<Box>& boxes) {
  return [=](LatticeScene& scene) {
    const i32 line = scene.ink->addLine(100, 100);
    for (const Box& box : boxes) scene.ink->addItem(scene.ctx, {{SmallA, 1}}, box, line);
  };
}

TEST(BoxModels, SpecialLabelCosts) {
  const DrawInk gapAlphabet = changed(items({square, farSquare}), [](LatticeScene& scene) {
    // The second label is a private use character that the model takes for a gap: it has no shape
    // to compare, and a gap step costs nothing.
    scene.alphabet = makeAlphabet(scene.engine, {"a", "\U000F0009"});
  });
  const auto characters = [](u8 mark) {
    return [=](LatticeScene& scene) {
      for (const Box& box : {square, large}) {
        scene.addLine({boxStroke(box.minX, box.minY, box.maxX, box.maxY)}, InkGroupClass::Character);
      }
      scene.ink->segments[0].groupMark = mark;
    };
  };
  // Each row gives a name, a model, ink, a question and the answer. A pair adds the errors of both
  // boxes and takes off 4 units, so a perfect pair comes to -4. Read as tall, the boxes cost 2 x
  // 0.4 + 0.8 = 1.6, which is 13107, and 2 / 6 + 0.75 = 1.083, which is 8875. Where one shape is
  // reliable, the other's error counts twice instead. With a huge weight the answer stops at 4
  // units.
  checkCosts({
      {"2 x (0.1 + 0.2)", special(), items({offLine}), costOfHypothesis(0, 0), {4915}},
      {"in a cell, 2 x (0.8 + 1.6)", special(), inCell(items({offLine}), 0, 200), costOfHypothesis(0, 0), {39322}},
      {"only the first", special(), items({square, offLine}), costOfHypothesis(1, 0), {0}},
      {"or all, by the line",
       special([](P578& p) { p.lineCostForAll = 1; }),
       inCell(items({square, offLine}), 0, 200),
       costOfHypothesis(1, 0),
       {4915}},

      {"a perfect pair", special(), items({square, farSquare}), geometryCost(), {-4 * U}},
      {"twice 1.85 by the reliable shape", special(), items({square, large}), toDescending, {30310 - 4 * U}},
      {"also when that comes second",
       special(),
       items({largeBefore, square}),
       geometryCost({.previousShape = DescendingShape}),
       {30310 - 4 * U}},
      {"1.6 and 1.083 by both", special(), items({square, large}), toTall, {13107 + 8875 - 4 * U}},
      {"backwards, sizes alone", special(), items({square, largeBefore}), toTall, {6554 + 2731 - 4 * U}},
      {"a dot's width", special(), items({square, large}), withShapeCode(14, toDescending), {2 * 31539 - 4 * U}},
      {"a mark's", special(), items({square, large}), withShapeCode(11, toDescending), {2 * 23347 - 4 * U}},
      {"the ceiling", special([](P578& p) { p.sizeWeight = 1e30f; }), items({square, large}), toDescending, {4 * U}},
      {"switched off", special([](P578& p) { p.geometryOn = 0; }), items({square, large}), toDescending, {0}},
      {"groups of ink", special(), characters(0), toDescending, {30310 - 4 * U}},
      {"a marked one", special(), characters(1), toDescending, {0}},
      {"nothing encloses", special(), items({square, enclosing}), geometryCost({Enclose}), Refused},
      {"a gap label has no shape", special(), gapAlphabet, geometryCost({.label = 1}), {0}},

      {"a join", special(), items({square, farSquare}), stepCost(), {6 * U}},
      {"a space, after the lattice's 5",
       special(),
       items({square, farSquare}),
       stepCost({.kind = Space, .column = 1}),
       {21 * U}},
      {"no such category", special(), items({square, farSquare}), stepCost({.kind = Space, .column = 6}), Impossible},
      {"gaps switched off", special([](P578& p) { p.gapCostOn = 0; }), items({square, farSquare}), stepCost(), {0}},
      {"what the lattice leaves open", special(), items({square}), stepCost({.position = 0}), Refused},
      {"gaps are labels", special(), gapAlphabet, stepCost({Gap}), {0}},
  });
}

// ---- stroke pairs ----

using P579 = HypothesisModel579::Parameters;

/// Its network takes the gap as a share of the pair's width. Without a weight both readings cost ln 2, 5678.
struct PairNetwork {
  f32 joinWeight = 0;
  u32 inputCount = 2, outputCount = 3;
};

MakeModel pairs(const std::function<void(P579&)>& change = {}, std::optional<PairNetwork> network = {}) {
  return [=](LatticeScene& scene) {
    // Joins are free while the gap is between 0.25 and 0.5 line heights. Beyond that they cost 8
    // per line height, below it 4: a gap of 1.25 makes 6 units, a gap of 0 makes 1. In text a
    // shift off the line is charged at 8 as well, after the first 0.125.
    P579 parameters{.pairFeatureMask = 4,
                    .pairFeatureShift = 10,
                    .pairTargetSize = 1000,
                    .limitMinSpan = 1,
                    .pairCostLimit = 99 * U,
                    .positionWeight = 1,
                    .sizeWeight = 2,
                    .offsetCap = 0.02f,
                    .useStepCosts = 1,
                    .wideGapThreshold = 0.5f,
                    .narrowGapThreshold = 0.25f,
                    .backThreshold = -4,
                    .offsetThreshold = 0.125f,
                    .gapPenaltySlope = 8,
                    .narrowGapSlope = 4};
    fillThresholds(parameters.breakGapThresholds);
    if (network) {
      for (const u32 family : {TypeId::NeuralNetwork, TypeId::WeightBlob})
        scene.engine.registerType(scene.family(family));
      scene.know<FloatMlp>(TypeId::NeuralNetwork);
      scene.know<FixedPointMlp>(TypeId::NeuralNetwork);
      scene.know<WeightMatrixSet>(TypeId::WeightBlob);
      Owned<FloatMlp> trained =
          trainedNetwork(scene.ctx, {.inputCount = network->inputCount, .outputCount = network->outputCount}, 0);
      // The one weight set by hand leads from input 1, the gap's share, to the last output, which
      // is the one for a join.
      trained->weights().first.weight(network->outputCount - 1, 1) = network->joinWeight;
      // The parameters hold a plain pointer, so the blob is let go of here and outlives the
      // trained network it was made from.
      parameters.pairWeights = fixedBlob(scene.ctx, *trained).give();
    }
    return modelWith<HypothesisModel579>(parameters, change)(scene);
  };
}

TEST(BoxModels, StrokePairCostsWithoutANetwork) {
  // `lower` begins 0.4 line heights after the square, where the gap is free, and lies one line
  // height further down: 8 x (1 - 0.125) makes 7 units. `farLarge` begins 125 on; read as tall it
  // suggests 120, the mean with the square's 100 is 110, and 8 x (125 / 110 - 0.5) comes to 41705.
  const Box lower{139, 100, 238, 199}, farLarge{224, -40, 273, 199};
  const DrawInk guided =
      changed(boxesOnLine({offLine}), [](LatticeScene& scene) { scene.ink->lines[0].fromGuide = 1; });
  const MakeModel farOffLine = pairs([](P579& p) { p.offsetThreshold = 10; });
  // Unlike with the special labels, nothing is taken off a pair, and within a line one that runs
  // backwards is charged in full. In text the error in place is capped at 0.02, which makes 2 x
  // 0.9 + 0.02 = 1.82, or 14909, and backwards it is left out: 1.8, or 14746.
  checkCosts({
      {"2 x 0.1 + 0.15", pairs(), guided, costOfHypothesis(0, 0), {2867}},
      {"a dot: 2 x (0.6 + 1) + 0.1",
       pairs(),
       guided,
       withShapeCode(14, costOfHypothesis(0, 0, DescendingShape)),
       {27034}},
      {"in a cell: 2 x 0.8 + 1.2", pairs(), inCell(boxesOnLine({offLine}), 0, 200), costOfHypothesis(0, 0), {22938}},
      {"an estimated line is not trusted", pairs(), boxesOnLine({offLine}), costOfHypothesis(0, 0), {0}},

      {"a wide join", pairs(), boxesOnLine({square, farSquare}), stepCost(), {6 * U}},
      {"in the reliable shape's unit",
       pairs(),
       boxesOnLine({square, farLarge}),
       stepCost({.shape = DescendingShape}),
       {6 * U}},
      {"in the mean of two", pairs(), boxesOnLine({square, farLarge}), stepCost({.shape = TallShape}), {41705}},
      {"a narrow one", pairs(), boxesOnLine({square, {99, 0, 150, 99}}), stepCost(), {U}},
      {"off the line", pairs(), text({square, lower}), stepCost(), {7 * U}},
      {"not within a given line", pairs(), boxesOnLine({square, lower}), stepCost(), {0}},
      {"backwards", pairs(), text({square, largeBefore}), stepCost(), Impossible},
      {"a space", pairs(), boxesOnLine({square, farSquare}), stepCost({.kind = Space, .column = 1}), {16 * U}},
      {"not far back",
       pairs([](P579& p) { p.backThreshold = 6.77f; }),
       boxesOnLine({square, farSquare}),
       stepCost({Space}),
       {80 * U}},
      {"not off the line", farOffLine, text({square, farSquare}), stepCost({Space}), {80 * U}},
      {"a space backwards", farOffLine, text({square, largeBefore}), stepCost({Space}), {0}},
      {"a line break there", pairs(), text({square, largeBefore}), stepCost({LineBreak}), {0}},
      {"and forwards", pairs(), text({square, farSquare}), stepCost({LineBreak}), Impossible},
      {"a gap label", pairs(), boxesOnLine({square, farSquare}), stepCost({Gap}), Impossible},
      {"free beside an item", pairs(), items({square, farSquare}), stepCost(), {0}},
      {"switched off",
       pairs([](P579& p) { p.useStepCosts = 0; }),
       boxesOnLine({square, farSquare}),
       stepCost({Gap}),
       {0}},

      {"twice 1.85", pairs(), boxesOnLine({square, large}), toDescending, {30310}},
      {"backwards too", pairs(), boxesOnLine({square, largeBefore}), toDescending, {30310}},
      {"in text the offset is capped", pairs(), text({square, large}), toDescending, {2 * 14909}},
      {"and free backwards", pairs(), text({square, largeBefore}), toDescending, {2 * 14746}},
      {"no sum wraps", pairs([](P579& p) { p.sizeWeight = 1e30f; }), boxesOnLine({square, large}), toTall, Impossible},
      {"an enclosure: 5 x 0.45", pairs(), enclosure, geometryCost({Enclose}), {18432}},
  });
}

TEST(BoxModels, StrokePairCostsWithANetwork) {
  // Neighbours have a gap of half their width, which gives a break the probability 0.848: 1348, and a join 15448.
  const auto row = [](std::vector<f32> lefts) {
    std::vector<Box> boxes;
    for (const f32 left : lefts) boxes.push_back({left, 0, left + 50, 99});
    return boxesOnLine(boxes);
  };
  const MakeModel even = pairs({}, PairNetwork{});
  // The limit applies to more than the cost that is returned: two strokes joined out of four cost
  // 15448, but the breaks on both sides count too. So a limit of 15448 + 2 x 1348 still lets them
  // pass, and one less refuses them.
  const auto limited = [](Cost limit) { return pairs([=](P579& p) { p.pairCostLimit = limit; }, PairNetwork{}); };
  // Eight strokes in one piece need the lattice to allow as many, and make seven joins of 5678
  // each.
  const DrawInk many =
      changed(row({0, 1, 2, 3, 4, 5, 6, 7}), [](LatticeScene& scene) { scene.latticeParameters.spanClasses = 8; });
  checkCosts({
      {"a break by the gap", even, row({0, 150}), geometryCost(), {1348}},
      {"a join by the gap", even, row({0, 150}), costOfHypothesis(1, 1), {15448}},
      {"a break by the network", even, row({0, 50}), geometryCost(), {5678}},
      {"a join by the network", even, row({0, 50}), costOfHypothesis(1, 1), {5678}},
      {"a third stroke joins both", even, row({0, 150, 10}), costOfHypothesis(2, 2), {2 * 5678}},
      {"a break after the last stroke", even, row({0, 10, 160}), geometryCost({.position = 2}), {1348}},
      {"eight strokes", even, many, costOfHypothesis(7, 7), {7 * 5678}},
      {"at the limit", limited(15448 + 2 * 1348), row({0, 150, 300, 450}), costOfHypothesis(2, 1), {15448}},
      {"beyond it", limited(15448 + 2 * 1348 - 1), row({0, 150, 300, 450}), costOfHypothesis(2, 1), Refused},
      {"without pruning", limited(0), unpruned(row({0, 150})), costOfHypothesis(1, 1), {15448}},
  });

  LatticeScene scene;
  row({0, 150})(scene);
  scene.model = pairs({}, PairNetwork{.joinWeight = -6})(scene);
  ASSERT_TRUE(scene.build());
  Owned<NeuralNetwork> network =
      static_cast<WeightBlob*>(scene.model->auxiliaryObject(scene.ctx))->createNetwork(scene.ctx);
  // 1024 stands for 1, by the shift of 10 in the parameters. The second input is then 0.5, the gap
  // of 100 in a width of 200.
  const i16 halfAGap[] = {1024, 512};
  ASSERT_TRUE(network->setInputsI16(scene.ctx, 0, halfAGap, 2, 1024) && network->evaluateSoftmax(scene.ctx));
  // Output 1 is the break and output 2 the join; each cost is the negative logarithm of its
  // probability.
  EXPECT_EQ(geometryCost()(scene).cost, -fixedLog(network->getOutputQ15(scene.ctx, 1)));
  EXPECT_EQ(costOfHypothesis(1, 1)(scene).cost, -fixedLog(network->getOutputQ15(scene.ctx, 2)));

  for (const PairNetwork unfit : {PairNetwork{.inputCount = 3}, PairNetwork{.outputCount = 2}}) {
    LatticeScene other;
    other.model = pairs({}, unfit)(other);
    EXPECT_FALSE(other.attach());
  }
}

// ---- stroke statistics ----

using P581 = StrokeStatsModel::Parameters;
// Gaps and lengths are shares of the typical size, which is set to 100 before the model is made,
// so they can be read off the boxes in hundredths.
MakeModel statistics(const std::function<void(P581&)>& change = {}) {
  P581 parameters{.splitFactor = 0.2f,
                  .minSpan = 1,
                  .minExtent = 1.5f,
                  .maxAspect = 2,
                  .positionWeight = 1,
                  .sizeWeight = 2,
                  .spanGapOffset = 0.5f,
                  .spanGapWeightClose = 4,
                  .spanGapWeightFar = 1,
                  .containWeight = 3,
                  .gapCostForKind0 = 1,
                  .kind0GapCentre = 0.5f,
                  .gapSlope = 8};
  fillThresholds(parameters.gapCentres);
  if (change) change(parameters);
  return [model = strokeStatsModelWith(parameters)](LatticeScene& scene) {
    scene.ink->typicalSize = 100;
    return model(scene);
  };
}

TEST(BoxModels, StrokeStatsCosts) {
  // As the half-size shape it suggests a cell of 120 whose top is 10 lower than the square's.
  const auto smallAt = [](f32 left) { return Box{left, 35, left + 49, 94}; };
  const auto column = [](const std::vector<Box>& boxes) {
    return changed(text(boxes), [](LatticeScene& scene) { scene.ink->segments[0].horizontal = 0; });
  };
  const Box below{35, 224, 84, 283};
  const CostQuestion toHalf = geometryCost({.shape = 1}), both = costOfHypothesis(1, 1);
  const DrawInk apart = text({square, smallAt(224)}), back = text({square, smallAt(-99)});
  // The pair `apart` runs from 0 to 273, 2.74 long. It is refused because length, aspect and span
  // all pass their thresholds; three rows each raise one of these, and the cost comes back: 2 x
  // 1.74 + 1 = 4.48, or 36700. Between neighbours a gap of 1.25 earns 0.75 for being beyond 0.5, a
  // gap of 0.25 costs 4 x 0.25, a whole unit, and an overlap of 0.1 costs 4 x 0.1.
  checkCosts({
      {"a line height from the line", statistics(), apart, costOfHypothesis(0, 0), {U}},
      {"in a cell: 2 x 2 x 0.75 + 0.25",
       statistics(),
       inCell(column({square}), -10, 100),
       costOfHypothesis(0, 0, 1),
       {26624}},
      {"later ones by size: 2 x 0.1", statistics(), apart, costOfHypothesis(1, 0, 1), {1638}},
      {"2.74 long", statistics(), apart, both, Refused},
      {"without pruning: 2 x 1.74 + 1", statistics(), unpruned(apart), both, {36700}},
      {"not long enough", statistics([](P581& p) { p.minExtent = 3; }), apart, both, {36700}},
      {"not oblong enough", statistics([](P581& p) { p.maxAspect = 3; }), apart, both, {36700}},
      {"too few segments", statistics([](P581& p) { p.minSpan = 2; }), apart, both, {36700}},
      {"a column is long downwards", statistics(), column({square, below}), both, Refused},

      {"a join", statistics(), apart, stepCost(), {6 * U}},
      {"downwards", statistics(), column({square, below}), stepCost(), {6 * U}},
      {"switched off", statistics([](P581& p) { p.gapCostForKind0 = 0; }), apart, stepCost(), {0}},
      {"beside an item", statistics(), items({square, farSquare}), stepCost(), {6 * U}},
      {"a space", statistics(), apart, stepCost({.kind = Space, .column = 1}), {16 * U}},
      {"backwards", statistics(), back, stepCost({Space}), {-1}},
      {"a line break there", statistics(), back, stepCost({LineBreak}), {0}},
      {"and forwards", statistics(), apart, stepCost({LineBreak}), Impossible},
      {"a gap label", statistics(), apart, stepCost({Gap}), Impossible},

      {"0.1 + 0.075, far by 0.75", statistics(), apart, toHalf, {1434 - 6144}},
      {"close by 0.25", statistics(), text({square, smallAt(124)}), toHalf, {1434 + U}},
      {"overlapping by 0.1", statistics(), text({square, smallAt(89)}), toHalf, {1434 + 3277}},
      {"in a column tops do not count", statistics(), column({square, below}), toHalf, {819 - 6144}},
      {"backwards nothing does", statistics(), back, toHalf, {0}},
      {"an enclosure: 3 x 0.45", statistics(), enclosure, geometryCost({Enclose}), {11059}},
  });
}

TEST(BoxModels, StrokeStatsGroupsStrokesAtAnyScale) {
  // Crosses that are turned round, tiny or large must fall into the same groups. Each is a level
  // stroke and an upright one through its middle.
  for (const f32 scale : {1.0f, -1.0f, 0.013f, 100.0f}) {
    LatticeScene scene;
    scene.addLine({boxStroke(0, 0, 1, 1)});
    std::vector<ScriptedStroke> crosses;
    for (const f32 left : {0.0f, 120.0f}) {
      crosses.push_back(boxStroke(left * scale, 50 * scale, (left + 100) * scale, 50 * scale));
      crosses.push_back(boxStroke((left + 50) * scale, 0, (left + 50) * scale, 100 * scale));
    }
    scene.addLine(crosses);
    scene.model = statistics()(scene);
    // Replaces the 100 that the model maker has set, so it must come after that and before the
    // build.
    scene.ink->typicalSize = 100 * std::abs(scale);
    ASSERT_TRUE(scene.build());
    ASSERT_EQ(scene.positionCount(), 3) << scale;
    EXPECT_EQ(scene.piecesOf(2, 0), (std::vector<Piece>{{3, 0, 2}, {4, 0, 2}}));
  }
}

// ---- all three ----

TEST(BoxModels, RememberTheFirstAnswerForAStep) {
  LatticeScene scene;
  text({farSquare, {-99, 0, -50, 99}, square})(scene);
  scene.model = statistics()(scene);
  ASSERT_TRUE(scene.build());
  // The second round is answered from memory and has to set lineBreakJoined again.
  for (int round = 0; round < 2; round++) {
    Cost cost;
    PathStep step = SceneStep().in(scene, cost);
    EXPECT_TRUE(scene.model->addStepCost(scene.ctx, step));
    EXPECT_EQ(step.lineBreakJoined, 1);
  }

  const auto space = [&](Cost before) { return stepCost({.kind = Space, .position = 2, .costBefore = before})(scene); };
  // The second question differs only in the cost before it and gets the first answer back,
  // although -5 would leave room. After the reset it is worked out anew: the gap is 0.5, and 8 x
  // (2.25 - 0.5) makes 14 units.
  EXPECT_EQ(space(CostImpossible - 1), Impossible);
  EXPECT_EQ(space(-5), Impossible);
  EXPECT_TRUE(scene.model->resetStepCosts(scene.ctx));
  // Even when the next allocation fails, the answers have to stay right.
  scene.engine.failAllocation(1);
  for (const Cost before : {1, 20, -300}) EXPECT_EQ(space(before), CostAnswer{before + 14 * U});
}

TEST(BoxModels, TheCacheTellsStepsApartByEveryField) {
  TestEngine engine;
  StepCostCache cache;
  for (const bool known : {false, true}) {
    // Twelve bits cover eleven fields and the part, and each combination has its own number as its
    // cost. Two steps that were taken for the same would return the wrong one.
    for (u32 bits = 0; bits < 1 << 12; bits++) {
      const auto bit = [&](u32 index) { return u8(bits >> index & 1); };
      Cost cost = 7;
      PathStep step{bit(0),      -bit(1),     bit(2), bit(3), bit(4),           bit(5),
                    i8(-bit(6)), i8(-bit(7)), bit(8), bit(9), StepKind(bit(10))};
      // The label changes between the rounds and must not count, or the second round would find
      // nothing.
      step.cost = &cost, step.bound = CostImpossible, step.label = known;
      const auto part = bit(11) ? StepCostCache::Part::Geometry : StepCostCache::Part::Spacing;
      // In the second round the function fails if it is called, so each cost has to come from the
      // cache. It is added to the 7 that is already there.
      ASSERT_TRUE(cache.addCost(engine.ctx, step, part, [&] { return !known && addToStep(step, Cost(bits)); }));
      ASSERT_EQ(cost, Cost(7 + bits));
    }
  }
}

TEST(BoxModels, SurviveRandomInk) {
  checkCutting(statistics());
  checkCutting(pairs());
}
TEST(BoxModels, SurviveTheirStoredForms) {
  checkStoredForm(special());
  checkStoredForm(statistics());
  // With a network, so that a model with a blob of weights is covered too.
  checkStoredForm(pairs({}, PairNetwork{}));
}

}  // namespace
}  // namespace tavorine
