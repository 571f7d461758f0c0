// The costs of the models that cut at key points, at turning points, into slices and between points. With a slope of
// 8, a gap that lies d > 0.5 on the wrong side of a centre costs 8 d units.
#include <gtest/gtest.h>

#include "cutter_settings.h"
#include "hypothesis_models/key_point_model.h"
#include "hypothesis_models/recutting_model.h"
#include "hypothesis_models/slice_model.h"
#include "hypothesis_models/turning_point_model.h"
#include "model_tables.h"

namespace tavorine {
namespace {

using enum StepKind;
// Expected costs are written as multiples of the unit, so 6 * U reads as the 8 x 0.75 of the rule
// at the top.
constexpr Cost U = CostUnit;

// Column 1 of row 0 is the one cell that differs, so a price tells which cell was read. At a gap
// of 1.25 it costs 8 x (3.25 - 1.25) = 16 U, where the other cells give 8 x (2.25 - 1.25) = 8 U.
void fillCentres(StepTable<f32>& centres) {
  for (auto& row : centres) std::ranges::fill(row, 2.25f);
  centres[0][1] = 3.25f;
}

// Shared by the key point and turning point models. The centres and the slope are exact in binary,
// so a gap of 1.25 gives whole multiples of U: 8 x (1.25 - 0.375) = 7 U at the edge. Changing a
// centre here shifts expected costs in both pricing tests.
CompactSpacing compactSpacing() {
  CompactSpacing spacing{.boxFitWeight = 1,
                         .overlapWeight = 2,
                         .useVerticalConsistency = 1,
                         .baselineWeight = 1,
                         .heightWeight = 2,
                         .consistencyCap = 3,
                         .innerGapCentre = 0.25f,
                         .defaultGapUnit = 0.5f,
                         .edgeGapCentre = 0.375f,
                         .gapSlope = 8};
  fillCentres(spacing.gapCentres);
  return spacing;
}

using P593 = KeyPointModel::Parameters;
// The hook changes a copy of the default parameters, so one row can alter a single field. In this
// model the gap unit of the ink serves as the join centre as it is: with 0.25 a join costs 8 x
// (1.25 - 0.25) = 8 U instead of 6 U.
MakeModel keyPoints(const std::function<void(P593&)>& change = {}) {
  return [model = modelWith<KeyPointModel>({.keyPoints = keyPointSettings, .spacing = compactSpacing()}, change)](
             LatticeScene& scene) {
    // Both types are made known to each scene before the model is built in it, which is why this
    // maker wraps the one from modelWith instead of returning it directly.
    scene.know<KeyPointTable>(3);
    scene.know<SegmentGrid>(3);
    return model(scene);
  };
}

using P580 = HypothesisModel580::Parameters;
MakeModel turningPoints(const std::function<void(P580&)>& change = {}) {
  return modelWith<HypothesisModel580>({.cutting = turningPointSettings,
                                        .spacing = compactSpacing(),
                                        .gapUnitFactor = 2,
                                        .firstCentreFactor = 20,
                                        .innerGapCap = 99 * U,
                                        .innerGapLimit = 99 * U,
                                        .joinCostCap = 99 * U,
                                        .breakCostCap = 99 * U},
                                       change);
}

// Has no hook, since no row changes a parameter of this model. Its join centre is a fixed 0.5 that
// the gap unit of the ink does not move: a join still costs 6 U when the unit is 0.25.
MakeModel slices() {
  HypothesisModel582::Parameters parameters{.boxFitWeight = 1,
                                            .overlapWeight = 2,
                                            .innerGapCentre = 0.25f,
                                            .joinGapCentre = 0.5f,
                                            .edgeGapCentre = 0.375f,
                                            .gapSlope = 8};
  fillCentres(parameters.gapCentres);
  return modelWith<HypothesisModel582>(parameters);
}

using P663 = HypothesisModel663::Parameters;
// Vertical consistency is a weighted sum less an offset: deviations of 0.2 in height and 0.1 in
// base line give 3 x 0.3 - 0.5 = 0.4 U, which is the 3277 expected below. The cost of 777 for a
// change of line is no multiple of U, so it is easy to recognise in a result.
MakeModel recutting(const std::function<void(P663&)>& change = {}) {
  P663 parameters{.cutting = recutSettings,
                  .boxFitWeight = 1,
                  .overlapWeight = 2,
                  .useVerticalConsistency = 1,
                  .consistencyWeight = 3,
                  .consistencyOffset = 0.5f,
                  .consistencyCap = 3,
                  .lineChangeCost = 777,
                  .innerGapCentre = 0.25f,
                  .defaultGapUnit = 0.5f,
                  .edgeGapCentre = 0.375f,
                  .gapSlope = 8,
                  .gapUnitFactor = 2,
                  .matrixUnitFactor = 20,
                  .innerGapCap = 99 * U,
                  .innerGapLimit = 99 * U,
                  .joinCostCap = 99 * U,
                  .breakCostCap = 99 * U,
                  .cutLimit = cutLimitSettings};
  // The unit of the ink scales the whole table. With a unit of 0.225, 20 x 0.225 = 4.5 is twice
  // the first centre of 2.25, so the centre in column 1 becomes 2 x 3.25 = 6.5 and costs 8 x (6.5
  // - 1.25) = 42 U.
  fillCentres(parameters.gapCentres);
  return modelWith<HypothesisModel663>(parameters, change);
}

/// Two strokes 50 wide and 1.25 line heights apart, with enough points to be two slices.
DrawInk apart(f32 gapUnit = -1) {
  return [=](LatticeScene& scene) {
    std::vector<ScriptedStroke> strokes(2);
    // Small whole numbers are exact in f32, so the loop reaches 10 and each stroke gets 11 points.
    // The first ends at x = 50 and the second starts at 175: a gap of 125 on a height of 100.
    for (f32 step = 0; step <= 10; step++) {
      strokes[0].push_back({5 * step, 10 * step});
      strokes[1].push_back({175 + 5 * step, 10 * step});
    }
    scene.addLine(strokes);
    // With the default of -1 the models fall back on their own centres, as the price of 8 x (1.25
    // - 0.5) = 6 U for a join shows.
    scene.ink->gapUnit = gapUnit;
  };
}

/// One stroke that every model cuts at least twice.
void zigzag(LatticeScene& scene) {
  ScriptedStroke stroke;
  // The height runs 0, 80, 0, 80, 0 at steps 0, 20, 40, 60 and 80, which makes three sharp turns,
  // while x grows by 3 a step and never turns back.
  for (i32 step = 0; step <= 80; step++) stroke.push_back({f32(3 * step), f32(80 - 4 * std::abs(step % 40 - 20))});
  scene.addLine({stroke});
}

// The item ends at 50 and the stroke starts at 175, the same gap of 1.25 as in apart(). The models
// disagree on whether an item counts as a neighbour: one prices the join at 6 U, one makes it free
// and one finds it impossible.
void inkAfterItem(LatticeScene& scene) {
  const i32 line = scene.ink->addLine(100, 100);
  scene.ink->addItem(scene.ctx, {{SmallA, 1}}, {0, 0, 50, 100}, line);
  scene.ink->addGroup(scene.ctx, {boxStroke(175, 0, 225, 100)}, line);
}

// Without a line there is no line height to measure by. The key point model then finds the step
// impossible, while the turning point model charges nothing.
void itemsOnNoLine(LatticeScene& scene) {
  scene.ink->addItem(scene.ctx, {{SmallA, 1}}, {0, 0, 50, 100});
  scene.ink->addItem(scene.ctx, {{SmallA, 1}}, {60, 0, 110, 150});
}

/// A symbol whose margins are 10 and 31 inside and twice 30 outside: 45 in all.
void enclosure(LatticeScene& scene) {
  const i32 line = scene.ink->addLine(100, 100);
  scene.ink->addGroup(scene.ctx, {boxStroke(0, 0, 100, 100)}, line);
  scene.ink->addGroup(scene.ctx, {boxStroke(10, -30, 130, 69)}, line);
}

// The option is set after the ink is drawn and before the caller goes on with the scene. The
// member pointer lets one helper serve each byte-sized option.
DrawInk withOption(DrawInk ink, u8 ModelAttachment::*option) {
  return [=](LatticeScene& scene) {
    ink(scene);
    scene.modelOptions.*option = 1;
  };
}

/// Only whether the step is possible.
CostQuestion possibility(CostQuestion question) {
  // The cost is replaced by 0, so one expected value fits models that would price the step
  // differently.
  return [=](LatticeScene& scene) { return CostAnswer{0, question(scene).possible}; };
}

/// After the host has set the first break centre, and perhaps taken that back.
CostQuestion spaceAfterSetting(f32 centre, bool takenBack) {
  return [=](LatticeScene& scene) {
    // EXPECT is used because ASSERT needs a function that returns void, and this lambda returns an
    // answer. A failed call is therefore reported and the cost is still asked for.
    EXPECT_TRUE(scene.model->setFloatSetting(scene.ctx, &centre));
    EXPECT_TRUE(!takenBack || scene.model->setFloatSetting(scene.ctx, nullptr));
    // The lattice is finished and prepared again after the setting has changed, and only then is
    // the price read.
    EXPECT_TRUE(scene.model->finishLattice(scene.ctx) && scene.prepareAll());
    return stepCost({Space})(scene);
  };
}

// Each model gets the same ink and must return the same price. In the row on wrapping, the cost so
// far is only U below INT32_MAX, so adding a join of 6 U would overflow; the step has to become
// impossible instead of turning into a negative, and so very cheap, path.
TEST(CuttingModels, PriceWhatTheyHaveInCommon) {
  const std::pair<const char*, MakeModel> models[] = {{"slices", slices()},
                                                      {"key points", keyPoints()},
                                                      {"turning points", turningPoints()},
                                                      {"recutting", recutting()}};
  for (const auto& [name, model] : models) {
    SCOPED_TRACE(name);
    checkCosts({
        {"a join", model, apart(), stepCost(), {6 * U}},
        {"a space", model, apart(), stepCost({Space}), {8 * U}},
        {"by its column", model, apart(), stepCost({.kind = NoBreakSpace, .column = 1}), {16 * U}},
        {"a category without a row", model, apart(), stepCost({.kind = Space, .row = 6}), Impossible},
        {"the edge", model, apart(), stepCost({Gap}), {7 * U}},
        {"no sum wraps", model, apart(), stepCost({.costBefore = INT32_MAX - U}), Impossible},
        {"from the start", model, apart(), stepCost({.position = 0}), Impossible},
        {"an enclosure", model, enclosure, geometryCost({Enclose}), {3686}},
        {"a space inside a stroke, untested", model, zigzag, possibility(plainStepCost({Space})), {0}},
        {"an edge there", model, zigzag, possibility(stepCost({Gap})), {0}},
    });
    // The comparison by address works because the binding refers to the array element itself; with
    // a copy it would never match. Slices must stay first in the array. They are left out because
    // they charge a space after a quote in full and allow a space inside a stroke, as the next
    // test shows.
    if (&model == &models[0].second) continue;
    // A centre of 2.5 set by the host gives 8 x (2.5 - 1.25) = 10 U, and taking it back restores
    // the 8 U of the stored 2.25.
    checkCosts({
        {"after a quote", model, apart(), stepCost({.kind = Space, .row = 5}), {8 * U - 1}},
        {"a space inside a stroke", model, zigzag, stepCost({Space}), Refused},
        {"an edge there, with the option", model, withOption(zigzag, &ModelAttachment::noDelayedReach), stepCost({Gap}),
         Refused},
        {"the host's centre", model, apart(), spaceAfterSetting(2.5f, false), {10 * U}},
        {"taken back", model, apart(), spaceAfterSetting(2.5f, true), {8 * U}},
        {"an inner gap at the centre", model, twoBoxesApart(0.25f), costOfHypothesis(1, 1), {5743}},
    });
  }
}

// Each row's name starts with the number of the model's class, except that 593 stands for
// KeyPointModel. Rows that lower a cap to 7 expect exactly 7; those that set a limit to 8 U - 1
// expect a refusal, because the inner gap costs 8 x (1.25 - 0.25) = 8 U.
TEST(CuttingModels, PriceWhereTheyDiffer) {
  // Read as descending it suggests a line height of 120 and a base line at 110.
  const DrawInk descender = boxesOnLine({{0, 0, 50, 100}, {60, -10, 110, 170}});
  // The second box lies 125 to the left of the first but has the same top and bottom as the
  // descender. Inner gaps therefore differ between the models, while the vertical consistency of
  // the recutting model comes out as it does for the descender.
  const DrawInk backwards = boxesOnLine({{175, 0, 225, 100}, {0, -10, 50, 170}});
  const CostQuestion toDescender = geometryCost({.shape = DescendingShape}), both = costOfHypothesis(1, 1);
  // Both boxes have the same coordinates, so the change of line is what sets them apart.
  const DrawInk twoLines = [](LatticeScene& scene) {
    for (int line = 0; line < 2; line++) scene.addLine({boxStroke(0, 0, 50, 100)});
  };
  // Generic because both parameter types keep their table under spacing. A first centre of 0 means
  // opposite things: the key point model puts the unit of the ink in its place, the turning point
  // model keeps the 0 and charges nothing.
  const auto zeroCentre = [](auto& p) { p.spacing.gapCentres[0][0] = 0; };
  // For the descender 593 adds 2 x 0.2 for the height of 120 and 1 x 0.1 for the base line at 110,
  // each against a line of 100, which makes U / 2; 580 cuts the same sum to its cap of 0.25. From
  // the right edge the gap is 1.75, so the edge costs 8 x (1.75 - 0.375) = 11 U. In the row on
  // uncovered stretches the third box lies within the second, which leaves 50 to 175 bare and
  // costs 8 x (1.25 - 0.25) = 8 U.
  checkCosts({
      {"593: joins go by the unit", keyPoints(), apart(0.25f), stepCost(), {8 * U}},
      {"593: so does a first centre of 0", keyPoints(zeroCentre), apart(2.5f), stepCost({Space}), {10 * U}},
      {"593: no other", keyPoints(), apart(2.5f), stepCost({.kind = Space, .column = 1}), {16 * U}},
      {"593: from the right edge",
       keyPoints([](P593& p) { p.spacing.edgeFromRight = 1; }),
       apart(),
       stepCost({Gap}),
       {11 * U}},
      {"593: nothing before it in its group", keyPoints(), inkAfterItem, stepCost({.costBefore = 9}), Impossible},
      {"593: within the limit", keyPoints(), twoBoxesApart(0.55f), both, {20372}},
      {"593: beyond it", keyPoints(), twoBoxesApart(0.554f), both, Refused},
      {"593: no inner gap to the left", keyPoints(), backwards, both, {0}},
      {"593: 2 x 0.2 + 0.1", keyPoints(), descender, toDescender, {U / 2}},
      {"593: no line", keyPoints(), itemsOnNoLine, geometryCost(), Impossible},

      {"580: joins go by twice the unit", turningPoints(), apart(0.125f), stepCost(), {8 * U}},
      {"580: the first centre by 20", turningPoints(), apart(0.125f), stepCost({Space}), {10 * U}},
      {"580: unless it is 0", turningPoints(zeroCentre), apart(0.125f), stepCost({Space}), {0}},
      {"580: no other", turningPoints(), apart(0.125f), stepCost({.kind = Space, .column = 1}), {16 * U}},
      {"580: join cap", turningPoints([](P580& p) { p.joinCostCap = 7; }), apart(), stepCost(), {7}},
      {"580: break cap", turningPoints([](P580& p) { p.breakCostCap = 7; }), apart(), stepCost({Space}), {7}},
      {"580: after an item on its line", turningPoints(), inkAfterItem, stepCost(), {6 * U}},
      {"580: an inner gap to the left", turningPoints(), backwards, both, {8 * U}},
      {"580: its cap", turningPoints([](P580& p) { p.innerGapCap = 7; }), apart(), both, {7}},
      {"580: its limit", turningPoints([](P580& p) { p.innerGapLimit = 8 * U - 1; }), apart(), both, Refused},
      {"580: consistency cap",
       turningPoints([](P580& p) { p.spacing.consistencyCap = 0.25f; }),
       descender,
       toDescender,
       {U / 4}},
      {"580: switched off",
       turningPoints([](P580& p) { p.spacing.useVerticalConsistency = 0; }),
       descender,
       toDescender,
       {0}},
      {"580: no line", turningPoints(), itemsOnNoLine, geometryCost(), {0}},

      {"582: no unit", slices(), apart(0.25f), stepCost(), {6 * U}},
      {"582: no favour for quotes", slices(), apart(), stepCost({.kind = Space, .row = 5}), {8 * U}},
      {"582: a space inside a stroke", slices(), zigzag, possibility(stepCost({Space})), {0}},
      {"582: free beside an item", slices(), inkAfterItem, stepCost(), {0}},
      {"582: uncovered stretches",
       slices(),
       boxesOnLine({{175, 0, 225, 9}, {0, 0, 50, 9}, {10, 0, 30, 9}}),
       costOfHypothesis(0, 0),
       {8 * U}},
      {"582: no consistency", slices(), apart(), toDescender, {0}},

      {"663: joins go by twice the unit", recutting(), apart(0.125f), stepCost(), {8 * U}},
      {"663: by the unit for a plain decoder",
       recutting(),
       withOption(apart(0.125f), &ModelAttachment::decoderIsPlain),
       stepCost(),
       {9 * U}},
      {"663: every centre is scaled", recutting(), apart(0.225f), stepCost({.kind = Space, .column = 1}), {42 * U}},
      {"663: a loose join", recutting(), apart(), stepCost({.groupKind = SearchGroupKind::Uri}), {1047}},
      {"663: 2.8 units too little advance",
       recutting([](P663& p) { p.advanceThreshold = 2.1f; }),
       apart(),
       stepCost(),
       {8 * U}},
      {"663: from the right edge", recutting([](P663& p) { p.edgeFromRight = 1; }), apart(), stepCost({Gap}), {11 * U}},
      {"663: limit", recutting([](P663& p) { p.innerGapLimit = 8 * U - 1; }), apart(), both, Refused},
      {"663: 3 x 0.3 - 0.5, rounded", recutting(), descender, toDescender, {3277}},
      {"663: backwards too", recutting(), backwards, toDescender, {3277}},
      {"663: a new line", recutting([](P663& p) { p.useVerticalConsistency = 0; }), twoLines, toDescender, {777}},
      {"663: between shapes of no size",
       recutting(),
       twoLines,
       geometryCost({.previousShape = DescendingShape, .shape = DescendingShape}),
       {U}},
  });
}

TEST(CuttingModels, CutAtKeyPoints) {
  checkCutting(keyPoints());
  checkStoredForm(keyPoints());
}
TEST(CuttingModels, CutAtTurningPoints) {
  checkCutting(turningPoints());
  checkStoredForm(turningPoints());
  LatticeScene scene;
  // The maker gives back an empty owner when the settings are unusable: three rows are too few for
  // the grid.
  EXPECT_FALSE(turningPoints([](P580& p) { p.cutting.gridRowsMax = 3; })(scene));
}
TEST(CuttingModels, CutSlices) {
  checkCutting(slices());
  checkStoredForm(slices());
}
TEST(CuttingModels, CutBetweenPoints) {
  checkCutting(recutting());
  checkStoredForm(recutting());
}

}  // namespace
}  // namespace tavorine
