// The models 596, 684 and 673: their costs, worked out by hand, and their stored forms.
//
// With t = slope * (x - centre), a sigmoid costs nothing above t = 4 and -8192 t below -4; between them its table gives
// 32917 at t = -4, 5743 at 0 and 149 at 4.
#include <gtest/gtest.h>

#include "hypothesis_models/regrouping_model.h"
#include "hypothesis_models/shared/cost_curves.h"
#include "hypothesis_models/stroke_geometry_model.h"
#include "hypothesis_models/whole_stroke_model.h"
#include "model_tables.h"

namespace tavorine {
namespace {

using enum StepKind;
// A unit is 8192, so an offset of 1.5 shows as 12288 and a quarter as 2048. AtCentre is the price
// of a gap that lies exactly on a centre.
constexpr Cost Unit = CostUnit, AtCentre = 5743;
constexpr SearchGroupKind Uri = SearchGroupKind::Uri;

void fill(StepTable<f32>& table, f32 value) {
  for (auto& row : table) std::ranges::fill(row, value);
}

/// In all three: slope 4, joins centred at a gap of 0.5, breaks at 2 (at 3 in row 1, column 2), inner gaps at 1.
template <class Parameters>
Parameters withUsualCurves(Parameters p) {
  p.gapSlope = 4;
  // A default gap unit is itself the join centre, here 0.5. A unit that comes with the ink is
  // multiplied by its factor first, so 0.125 * 2 puts the centre at 0.25.
  p.defaultGapUnit = 0.5f;
  fill(p.gapCentres, 2);
  // One entry differs from the rest, so touching boxes cost 12 units there and 8 elsewhere. That
  // shows whether row and column are looked up the right way round.
  p.gapCentres[1][2] = 3;
  p.gapUnitFactor = 2;
  // For breaks, a unit from the ink scales the table until its first centre equals unit * 4. A
  // unit of 1 doubles the first centre from 2 to 4, so the centre of 3 becomes 6 and touching
  // boxes pay 4 * 6 = 24 units.
  p.matrixUnitFactor = 4;
  p.innerGapCentre = 1;
  // Caps this high change nothing until a row lowers one of them.
  p.innerGapCap = p.joinCostCap = p.breakCostCap = CostImpossible;
  p.boxFitWeight = 2;
  p.overlapWeight = 3;
  p.useVerticalConsistency = 1;
  // Consistency costs 2 * difference - 1.5, with a ceiling of 3. Boxes that agree therefore earn
  // 1.5 units, which appears as a negative cost.
  p.consistencyWeight = 2;
  p.consistencyOffset = 1.5f;
  p.consistencyCap = 3;
  p.lineChangeCost = 777;
  return p;
}

using Geometry = StrokeGeometryModel::Parameters;
MakeModel geometry(const std::function<void(Geometry&)>& change = {}) {
  // Edge centres of -1000 lie far below the edges drawn here, so the edge term adds nothing until
  // a row sets a centre. The leftward unit and factors differ from the rightward ones, so that the
  // cost reveals which direction was taken.
  Geometry p = withUsualCurves(Geometry{.cuts = {0.4f, 1, 0.07f, 0.3f, 0.5f, 0.05f},
                                        .rtlEdgeGapCentre = -1000,
                                        .edgeGapCentre = -1000,
                                        .rtlDefaultGapUnit = 0.25f,
                                        .rtlGapUnitFactor = 1,
                                        .rtlMatrixUnitFactor = 8,
                                        .wideCostLimit = CostImpossible,
                                        .rtlJoinCostCap = CostImpossible,
                                        .rtlBreakCostCap = CostImpossible});
  // Twice the usual rightward centre: with a gap of 0, a break costs 4 * 4 = 16 units leftward and
  // 8 rightward.
  fill(p.rtlGapCentres, 4);
  return modelWith<StrokeGeometryModel>(p, change);
}

using Whole = HypothesisModel684::Parameters;
MakeModel whole(const std::function<void(Whole&)>& change = {}) {
  // The boxes drawn here advance by far more than -100, so the advance term stays silent until a
  // row raises the threshold.
  return modelWith<HypothesisModel684>(
      withUsualCurves(Whole{.advanceThreshold = -100, .innerGapLimit = CostImpossible}), change);
}

using Regrouping = HypothesisModel673::Parameters;
/// By default each piece of the stroke-geometry model is a segment.
MakeModel regrouping(const std::function<void(Regrouping&)>& change = {}, u8 maxGroupPieces = 1) {
  // The parameters are made anew inside the function, because two of them are objects that are
  // created in the context of the scene at hand and handed over to its model. They could not be
  // captured once and used for several scenes.
  return [=](LatticeScene& scene) -> Owned<HypothesisModel> {
    scene.know<StrokeSegmentModel>(3);
    Regrouping p = withUsualCurves(Regrouping{.wideMinRatio = 1000, .edgeGapCentre = 0.25f, .advanceThreshold = -100});
    p.pieceSource = geometry()(scene).give();
    p.segmenter =
        create<StrokeSegmentModel>(scene.ctx, StrokeSegmentModel::Parameters{maxGroupPieces, 0.5f, 0, 0}).give();
    // Applied last, so a change finds complete parameters, with both inner models in place.
    if (change) change(p);
    return scene.makeModel<HypothesisModel673>(p);
  };
}

DrawInk then(const DrawInk& first, const DrawInk& second) {
  // Both functions are copied and run on one scene in the given order. The second may therefore
  // alter what the first has drawn, such as stroke flags or segments.
  return [=](LatticeScene& scene) {
    first(scene);
    second(scene);
  };
}
/// A step from the right box to the left one, by strokes that are flagged so.
DrawInk leftwardApart(f32 gap, f32 gapUnit = -1) {
  // For a gap of 2 the first box lies at 250 to 300 and the second at 0 to 50. Read leftward the
  // gap is 250 - 50, 2 heights; read rightward it is 0 - 300, which is -3.
  return then(boxesOnLine({{50 + 100 * gap, 0, 100 + 100 * gap, 100}, {0, 0, 50, 100}}, gapUnit),
              [](LatticeScene& scene) {
                scene.ink->strokeFlags = {1, 1};
              });
}
const DrawInk twoLines = then(boxesOnLine({{0, 0, 50, 100}}), boxesOnLine({{300, 0, 350, 100}}));
/// On one line, and touching.
const DrawInk twoFreeGroups = [](LatticeScene& scene) {
  const i32 line = scene.ink->addLine(100, 100);
  for (const f32 x : {0, 50}) {
    // The curve would charge 8 units for a space between touching boxes. A cost of 0 between these
    // groups therefore shows that the pre-check has decided.
    scene.ink->addGroup(scene.ctx, {boxStroke(x, 0, x + 50, 100)}, line).groupClass = InkGroupClass::Text;
  }
};
/// One stroke, cut in the middle of its level part.
const DrawInk cutStroke = [](LatticeScene& scene) { scene.addLine({{{0, 0}, {10, 100}, {90, 100}, {100, 0}}}); };
const DrawInk typedThenInk = [](LatticeScene& scene) {
  // The item ends at 50 and the ink begins at 250, so a join that the pre-check leaves open costs
  // 4 (2 - 0.5) = 6 units.
  scene.ink->addItem(scene.ctx, {{SmallA, 1}}, {0, 0, 50, 100}, scene.ink->addLine(100, 100));
  scene.ink->addGroup(scene.ctx, {boxStroke(250, 0, 300, 100)}, 0);
};
/// A run of two boxes from x = 100 to 300 after one that ends at 80, and a symbol for them.
DrawInk enclosing(const Box& symbol) {
  // The first box is the ink before the run. A symbol that begins at 70 reaches 10 into it, a
  // tenth of the line height. Fit and overlap are rounded one by one: 327.68 and 2457.6 give 328 +
  // 2458, where their sum would round to 2785.
  return boxesOnLine({{0, 0, 80, 100}, {100, 0, 200, 100}, {200, 0, 300, 100}, symbol});
}
// With one node skipped, the step leads from node 1, where the run begins, over node 2 to the
// symbol at node 3.
constexpr SceneStep Enclosing{.kind = Enclose, .position = 3, .skipped = 1};

// The arguments are centre, slope and x, so (1, 2, 3) gives t = 2 (3 - 1) = 4, the last entry. At
// t = 0 the index 127.5 is cut to 127, which is why the value is -0.701021 and not the exact
// -0.693147. Outside the table the result is 0 above and t itself below. A cost too large for 32
// bits stops at INT32_MAX.
TEST(CostCurves, TableEndsAndRounding) {
  EXPECT_EQ(logSigmoidLookup(1, 2, 3), -0.0181499f);
  EXPECT_EQ(logSigmoidLookup(0, 1, 4.0001f), 0);
  EXPECT_EQ(logSigmoidLookup(0, 1, 0), -0.701021f);
  EXPECT_EQ(logSigmoidLookup(0, -1, 4), -4.01815f);
  EXPECT_EQ(logSigmoidLookup(0, 1, -5), -5);
  EXPECT_EQ(costOfLogSigmoid(-4.01815f), 32917);
  EXPECT_EQ(costOfLogSigmoid(-3e36f), INT32_MAX);
  for (int i = 0; i < 256; i++) EXPECT_NEAR(logSigmoidTable[i], -std::log1p(std::exp(4 - 8.0 * i / 255)), 6e-6) << i;
}

TEST(SegmentPath, PiecesThatShareAPointAreJoined) {
  // An end is one past the last point, so 0 to 10 and 9 to 15 share point 9, and 14 to 20 shares
  // point 14: together they become 0 to 20. The pieces 0 to 5 and 5 to 8 of stroke 4 merely adjoin
  // and stay apart.
  const Piece first[] = {{3, 0, 10}}, second[] = {{3, 9, 15}}, third[] = {{3, 14, 20}, {4, 0, 5}},
              apart[] = {{4, 5, 8}};
  const PieceList lists[] = {{first}, {second}, {third}, {apart}};
  const auto piecesBy = [&](PathJoining joining) {
    // Called with null, the function returns the number of pieces; after that it is called once
    // for each index to fetch the piece.
    std::vector<Piece> pieces(pieceOfPath({lists, 4}, joining, 0, nullptr));
    for (u32 i = 0; i < pieces.size(); i++) pieceOfPath({lists, 4}, joining, i, &pieces[i]);
    return pieces;
  };
  EXPECT_EQ(piecesBy(PathJoining::AtSharedPoints), (std::vector<Piece>{{3, 0, 20}, {4, 0, 5}, {4, 5, 8}}));
  EXPECT_EQ(piecesBy(PathJoining::None), (std::vector<Piece>{first[0], second[0], third[0], third[1], apart[0]}));
}

/// What the three have in common.
template <class Parameters, class Make>
void checkSharedCosts(const Make& make) {
  const MakeModel usual = make({});
  const auto with = [&](const std::function<void(Parameters&)>& change) { return make(change); };
  // Three different caps tell which one took effect. The inner cap holds for the sum of a
  // character's gaps: 6 and 8 units together are cut to 300, not to 300 each.
  const MakeModel capped = with([](Parameters& p) { p.joinCostCap = 100, p.breakCostCap = 200, p.innerGapCap = 300; });
  const DrawInk touching = twoBoxesApart(0), wide = twoBoxesApart(2);
  // The gaps are 300 - 50 = 250 and 650 - 350 = 300, so 2.5 and 3 line heights.
  const DrawInk threeApart = boxesOnLine({{0, 0, 50, 100}, {300, 0, 350, 100}, {650, 0, 700, 100}});
  // Two settings in a row, so that null can be seen to bring back the loaded centre of 2 and not
  // the 3 that was set before the 5. Steps are prepared again afterwards, as the question reads
  // prepared costs.
  const CostQuestion floatSetting = [](LatticeScene& scene) {
    const f32 first = 3, second = 5;
    scene.model->setFloatSetting(scene.ctx, &first);
    scene.model->setFloatSetting(scene.ctx, &second);
    scene.model->setFloatSetting(scene.ctx, nullptr);
    EXPECT_TRUE(scene.run() && scene.prepareAll());
    return stepCost({.kind = Space})(scene);
  };
  // A join pays slope * (gap - centre) and a break slope * (centre - gap), so touching boxes pay 4
  // (2 - 0) = 8 units for a space. In the row about the lead, the second box ends at 20 but the
  // first at 100; the gap to 300 is taken from 100 and is 2, not 2.8. A hypothesis of span 1 at
  // position 2 covers nodes 1 and 2, so the gap before it is the one from 50 to 300: 4 (2.5 - 0.5)
  // = 8.
  checkCosts({
      {"join at its centre", usual, twoBoxesApart(0.5f), stepCost(), {AtCentre}},
      {"join over a gap of 2: 4 (2 - 0.5)", usual, wide, stepCost(), {6 * Unit}},
      {"costs add up, also from below 0", usual, wide, stepCost({.costBefore = -7 * Unit}), {-Unit}},
      {"join cap", capped, wide, stepCost(), {100}},
      {"gap unit 0.125: the centre is 0.25", usual, twoBoxesApart(2, 0.125f), stepCost(), {7 * Unit}},
      {"break without a gap: 4 * 2", usual, touching, stepCost({.kind = Space}), {8 * Unit}},
      {"break by row and column",
       usual,
       touching,
       stepCost({.kind = NoBreakSpace, .row = 1, .column = 2}),
       {12 * Unit}},
      {"gap unit 1: centres grow by 4 / 2",
       usual,
       twoBoxesApart(0, 1),
       stepCost({.kind = Space, .row = 1, .column = 2}),
       {24 * Unit}},
      {"no scaling by a first centre of 0",
       with([](Parameters& p) { p.gapCentres[0][0] = 0; }),
       twoBoxesApart(0, 1),
       stepCost({.kind = Space, .row = 1, .column = 2}),
       {12 * Unit}},
      {"break cap", capped, touching, stepCost({.kind = Space, .row = 4, .column = 4}), {200}},
      {"column 5 is not capped", capped, touching, stepCost({.kind = Space, .column = 5}), {8 * Unit}},
      {"row 5 is one less, not capped", capped, touching, stepCost({.kind = Space, .row = 5}), {8 * Unit - 1}},
      {"a category beyond the table", usual, touching, stepCost({.kind = Space, .row = 6}), Impossible},
      {"a null setting restores the loaded centre", usual, touching, floatSetting, {8 * Unit}},
      {"the lead is the furthest ink so far",
       usual,
       boxesOnLine({{0, 0, 100, 100}, {10, 0, 20, 100}, {300, 0, 350, 100}}),
       stepCost({.position = 2}),
       {6 * Unit}},
      {"the gap before two nodes", usual, threeApart, stepCost({.position = 2, .span = 1}), {8 * Unit}},
      {"nothing stands before the first", usual, wide, stepCost({.position = 1, .span = 1}), Impossible},
      {"the pre-check decides across groups", usual, twoLines, stepCost({.kind = Space}), {0}},
      {"and leaves a step from a boxed item open", usual, typedThenInk, stepCost(), {6 * Unit}},
      {"no line break within a line", usual,
       then(wide, [](LatticeScene& s) { s.ink->segments[0].inputGroupCode = InkGroupClass::Text; }),
       stepCost({.kind = LineBreak}), Refused},
      {"free ink of the first group is not pre-checked",
       usual,
       then(touching,
            [](LatticeScene& s) {
              // The code Word alone would make a space Impossible, as a later row shows. With
              // class Text beside it the step is left to the curve, which asks 4 * 2 units.
              s.ink->segments[0].inputGroupCode = InkGroupClass::Word;
              s.ink->segments[0].groupClass = InkGroupClass::Text;
            }),
       stepCost({.kind = Space}),
       {8 * Unit}},
      {"that of the next one is", usual, twoFreeGroups, stepCost({.kind = Space}), {0}},
      {"a word is", usual,
       then(touching, [](LatticeScene& s) { s.ink->segments[0].inputGroupCode = InkGroupClass::Word; }),
       stepCost({.kind = Space}), Impossible},
      {"spacing leaves enclosures alone", usual, wide, stepCost({.kind = Enclose}), {0}},

      {"one piece has no inner gap", usual, wide, costOfHypothesis(1, 0), {0}},
      {"inner gaps of 2.5 and 3: 4 * 1.5 + 4 * 2", usual, threeApart, costOfHypothesis(2, 2), {14 * Unit}},
      {"an inner gap to the left", usual, leftwardApart(3), costOfHypothesis(1, 1), {8 * Unit}},
      {"inner gap cap", capped, threeApart, costOfHypothesis(2, 2), {300}},
      {"two groups on lines that span 200 together: 4 (600 / 200 - 1)",
       usual,
       [](LatticeScene& scene) {
         // Without this setting the two groups would not share a hypothesis.
         scene.latticeParameters.mergeAcrossGroups = 1;
         scene.addLine({boxStroke(0, 0, 50, 100)});
         // The first line reaches from 0 to 100 and this one from 150 to 200, so together they
         // span 200. The gap of 600 is divided by that and not by either line's own height.
         scene.ink->addGroup(scene.ctx, {boxStroke(650, 0, 700, 100)}, scene.ink->addLine(200, 50));
       },
       costOfHypothesis(1, 1),
       {8 * Unit}},

      {"equal boxes of equal shapes earn the offset", usual, wide, geometryCost(), {-12288}},
      {"a tall shape that is not: 2 * 1 - 1.5", usual, wide, geometryCost({.shape = TallShape}), {4096}},
      {"a descender after a tall letter, as it should be",
       usual,
       boxesOnLine({{0, -100, 50, 100}, {60, 0, 110, 150}}),
       geometryCost({.previousShape = TallShape, .shape = DescendingShape}),
       {-12288}},
      {"consistency cap", usual, boxesOnLine({{0, 0, 50, 100}, {60, 200, 110, 300}}), geometryCost(), {3 * Unit}},
      {"skipped ink belongs to the previous box",
       usual,
       boxesOnLine({{0, 0, 50, 100}, {60, -100, 70, 0}, {80, 0, 130, 100}}),
       geometryCost({.position = 2, .skipped = 1}),
       {4096}},
      {"a change of line", usual, twoLines, geometryCost(), {777}},
      {"consistency off", with([](Parameters& p) { p.useVerticalConsistency = 0; }), wide, geometryCost(), {0}},
      {"no consistency from the start", usual, wide, geometryCost({.position = 0}), {0}},
      {"nor with a label that has no shape", usual, wide, geometryCost({.shape = -1}), {0}},

      {"margins 25 inside, 75, 150 and 0 outside: 2 * 0.4",
       usual,
       enclosing({125, -150, 375, 100}),
       geometryCost(Enclosing),
       {6554}},
      {"30 outside, and 10 into the ink before: 2 * 0.02 + 3 * 0.1",
       usual,
       enclosing({70, 0, 300, 100}),
       geometryCost(Enclosing),
       {328 + 2458}},
      {"a symbol beside its run", usual, enclosing({301, 0, 400, 100}), geometryCost(Enclosing), Impossible},
      {"a run that ends before it begins", usual, enclosing({100, 0, 300, 100}),
       geometryCost({.kind = Enclose, .position = 2, .skipped = -1}), Refused},
  });
}

TEST(SpacingCosts, SharedRules) {
  {
    // The three models run through the same rows, so the trace has to say which of them failed.
    SCOPED_TRACE("596");
    checkSharedCosts<Geometry>([](const std::function<void(Geometry&)>& change) { return geometry(change); });
  }
  {
    SCOPED_TRACE("684");
    checkSharedCosts<Whole>([](const std::function<void(Whole&)>& change) { return whole(change); });
  }
  SCOPED_TRACE("673");
  checkSharedCosts<Regrouping>([](const std::function<void(Regrouping&)>& change) { return regrouping(change); });
}

/// The third box is a bar that is drawn back into the gap before the second.
const DrawInk barOverGap = boxesOnLine({{0, 0, 50, 100}, {350, 0, 400, 100}, {250, 0, 420, 10}});
/// Its two boxes differ by 0.001 in height.
const DrawInk nearlyEqual = boxesOnLine({{0, 0, 50, 100}, {60, 0.1f, 110, 100}});
// The strokes carry no flag, though the second box lies to the left of the first. Only the first
// of the three models still prices consistency here; the other two leave the cost at 0.
const DrawInk backwards = boxesOnLine({{100, 0, 150, 100}, {0, 0, 50, 100}});

TEST(SpacingCosts, StrokeGeometryModel) {
  const MakeModel usual = geometry();
  const DrawInk wide = twoBoxesApart(2);
  // On leftward ink with a gap of 2, a rightward break costs 4 (2 + 3) = 20 units and a leftward
  // one 4 (4 - 2) = 8. The labels choose between them, and digits, which fit both directions, pay
  // the smaller. For a join of two digits that is the rightward way, where a gap of -3 costs
  // nothing.
  const auto between = [](Label previous, Label label, StepKind kind = Join) {
    return stepCost({.kind = kind, .previousLabel = previous, .label = label});
  };
  // Read leftward, touching boxes in this order overlap: the first begins at 0 and the second ends
  // at 100, a gap of -1. With the centre moved to 3 the two breaks cost 12 and 16 units.
  const CostQuestion afterSetting = [](LatticeScene& scene) {
    const f32 centre = 3;
    scene.model->setFloatSetting(scene.ctx, &centre);
    EXPECT_TRUE(scene.prepareAll());
    const Cost rightward = stepCost({.kind = Space})(scene).cost;
    return CostAnswer{rightward + stepCost({.kind = Space, .label = HebrewAlef})(scene).cost};
  };
  // With the prepared costs gone, the step must pass and leave the 5 it came with.
  const CostQuestion afterReset = [](LatticeScene& scene) {
    scene.model->resetStepCosts(scene.ctx);
    return stepCost({.costBefore = 5})(scene);
  };
  // The edge term compares right edges: over a gap of 2 that is 300 - 50, so 2.5, and for touching
  // boxes 0.5, which falls short of a centre of 4 by 3.5 and adds 14 units. A loose join adds 4 (3
  // - 1.5) = 6 to the 10 of the plain join. The limit on inner gaps is inclusive: 8 units pass a
  // limit of 8 units and fail one that is smaller by 1.
  checkCosts({
      {"gaps reach to the own left edge", usual, barOverGap, stepCost(), {10 * Unit}},
      {"ink that runs leftward does not hand the lead on",
       usual,
       then(boxesOnLine({{400, 0, 450, 100}, {0, 0, 50, 100}, {250, 0, 300, 100}}),
            [](LatticeScene& s) {
              // The first stroke runs leftward, so its right edge at 450 does not count as the
              // lead. The gap is taken from 50 to 250, which makes 2.
              s.ink->strokeFlags = {1, 0, 0};
            }),
       stepCost({.position = 2}),
       {6 * Unit}},
      {"the edge at 2.5 falls short of 4 by 4 * 1.5",
       geometry([](Geometry& p) { p.edgeGapCentre = 4; }),
       wide,
       stepCost(),
       {12 * Unit}},
      {"also in a break",
       geometry([](Geometry& p) { p.edgeGapCentre = 4; }),
       twoBoxesApart(0),
       stepCost({.kind = Space}),
       {(8 + 14) * Unit}},
      {"a loose join, 4 (3 - 1.5), comes on top", usual, twoBoxesApart(3), stepCost({.groupKind = Uri}), {16 * Unit}},
      {"Hebrew runs leftward: 4 (2 - 0.25)", usual, leftwardApart(2), between(SmallA, HebrewAlef), {7 * Unit}},
      {"so does a joined form", usual, leftwardApart(2), between(FinalBeh, SmallA), {7 * Unit}},
      {"and its letter", usual, leftwardApart(2), between(DigitOne, ArabicBeh), {7 * Unit}},
      {"letters with case run rightward", usual, leftwardApart(2), between(SmallA, CapitalB, Space), {20 * Unit}},
      {"a digit takes the cheaper way", usual, leftwardApart(2), between(SmallA, DigitOne, Space), {8 * Unit}},
      {"whichever it is", usual, leftwardApart(2), between(DigitOne, DigitOne), {0}},
      {"so does a virtual label", usual, leftwardApart(2), between(SmallA, SceneLabelCount + 1, Space), {8 * Unit}},
      {"leftward edge: 7 + 4 (4 - 2.5)",
       geometry([](Geometry& p) { p.rtlEdgeGapCentre = 4; }),
       leftwardApart(2),
       between(HebrewAlef, HebrewAlef),
       {13 * Unit}},
      {"leftward unit 0.5: join centre 0.5",
       usual,
       leftwardApart(2, 0.5f),
       between(HebrewAlef, HebrewAlef),
       {6 * Unit}},
      {"leftward unit 1: break centre 8",
       usual,
       leftwardApart(2, 1),
       between(HebrewAlef, HebrewAlef, Space),
       {24 * Unit}},
      {"leftward join cap",
       geometry([](Geometry& p) { p.rtlJoinCostCap = 9; }),
       leftwardApart(2),
       between(HebrewAlef, HebrewAlef),
       {9}},
      {"leftward break cap",
       geometry([](Geometry& p) { p.rtlBreakCostCap = 8; }),
       leftwardApart(2),
       between(HebrewAlef, HebrewAlef, Space),
       {8}},
      {"the lead does not pass through leftward ink",
       usual,
       then(boxesOnLine({{900, 0, 1000, 100}, {0, 0, 50, 100}, {250, 0, 300, 100}}),
            [](LatticeScene& scene) {
              // Here the leftward stroke stands in the middle. The lead of 1000 stops at it, and
              // the last box is measured from 50.
              scene.ink->strokeFlags = {0, 1, 0}, scene.latticeParameters.spanClasses = 1;
            }),
       stepCost({.position = 2}),
       {6 * Unit}},
      {"the setting moves both first centres: 4 * 3 + 4 (3 + 1)", usual, twoBoxesApart(0), afterSetting, {28 * Unit}},
      {"no break within a stroke", usual, cutStroke, stepCost({.kind = Space}), Refused},
      {"but in a plain step", usual, cutStroke, plainStepCost({.kind = Space}), {8 * Unit}},
      {"no gap labels", usual, wide, stepCost({.kind = Gap}), Impossible},
      {"but free ones in a plain step", usual, wide, plainStepCost({.kind = Gap}), {0}},
      {"nothing prepared, no cost", usual, wide, afterReset, {5}},
      {"inner gaps at the limit",
       geometry([](Geometry& p) { p.wideCostLimit = 8 * Unit; }),
       twoBoxesApart(3),
       costOfHypothesis(1, 1),
       {8 * Unit}},
      {"and above it", geometry([](Geometry& p) { p.wideCostLimit = 8 * Unit - 1; }), twoBoxesApart(3),
       costOfHypothesis(1, 1), Refused},
      {"a box of one character has none",
       usual,
       [](LatticeScene& s) {
         // The strokes are almost 9 heights apart, far beyond the inner centre of 1, yet the group
         // forms a single node and pays nothing.
         s.addLine({boxStroke(0, 0, 9, 9), boxStroke(900, 0, 909, 9)}, InkGroupClass::Character);
       },
       costOfHypothesis(0, 0),
       {0}},
      {"consistency is rounded: -12271.6", usual, nearlyEqual, geometryCost(), {-12272}},
      {"also backwards", usual, backwards, geometryCost(), {-12288}},
      {"a change of line costs without it too",
       geometry([](Geometry& p) { p.useVerticalConsistency = 0; }),
       twoLines,
       geometryCost(),
       {777}},
  });
}

TEST(SpacingCosts, WholeStrokeModel) {
  // Disabling takes away the step costs and inner gaps. Consistency is still priced, and an
  // enclosure becomes Impossible even where the symbol fits its run exactly.
  const MakeModel usual = whole(), disabled = whole([](Whole&p) { p.spacingDisabled = 1; });
  const DrawInk wide = twoBoxesApart(2);
  const DrawInk noLine = [](LatticeScene& s) {
    // Line -1 stands for none, so there is no height to measure gaps by. Questions that need one
    // are answered with Impossible and not with a cost of 0.
    s.ink->addGroup(s.ctx, {boxStroke(0, 0, 9, 9), boxStroke(9, 0, 19, 9)}, -1);
  };
  // The bar begins at 250, so the gap after the first box is 2, although the second box itself
  // begins at 350. Under the plain decoder the unit 0.125 is the centre without a factor: 4 (2 -
  // 0.125) = 7.5 units, or 61440. The missing advance of 0.7 comes to 2.8 units and is cut to 2
  // before it is added to the 6 of the join.
  checkCosts({
      {"later ink closes the gap", usual, barOverGap, stepCost(), {6 * Unit}},
      {"one hypothesis of the first group does not spare the others the pre-check",
       usual,
       then(twoFreeGroups, [](LatticeScene& s) { s.latticeParameters.mergeAcrossGroups = 1; }),
       stepCost({.kind = Space}),
       {0}},
      {"no loose join", usual, wide, stepCost({.groupKind = Uri}), {6 * Unit}},
      {"no test of labels", usual, wide, stepCost({.previousLabel = DigitOne, .label = DigitOne}), {6 * Unit}},
      {"the plain decoder takes the unit as it is",
       usual,
       then(twoBoxesApart(2, 0.125f), [](LatticeScene& s) { s.modelOptions.decoderIsPlain = 1; }),
       stepCost(),
       {61440}},
      {"for breaks too",
       usual,
       then(twoBoxesApart(0, 1.5f), [](LatticeScene& s) { s.modelOptions.decoderIsPlain = 1; }),
       stepCost({.kind = Space}),
       {6 * Unit}},
      {"advance 2.5 of 3.2: 4 * 0.7, in whole units",
       whole([](Whole& p) { p.advanceThreshold = 3.2f; }),
       wide,
       stepCost(),
       {(6 + 2) * Unit}},
      {"a falling slope punishes too much advance: 4 * 1.5, and joins are free",
       whole([](Whole& p) { p.gapSlope = -4, p.advanceThreshold = 1; }),
       wide,
       stepCost(),
       {6 * Unit}},
      {"no gap labels", usual, wide, plainStepCost({.kind = Gap}), Impossible},
      {"inner gaps above the limit", whole([](Whole& p) { p.innerGapLimit = 8 * Unit - 1; }), twoBoxesApart(3),
       costOfHypothesis(1, 1), Refused},
      {"consistency is cut: -12271.6", usual, nearlyEqual, geometryCost(), {-12271}},
      {"and not asked backwards", usual, backwards, geometryCost(), {0}},
      {"without it a change of line is free",
       whole([](Whole& p) { p.useVerticalConsistency = 0; }),
       twoLines,
       geometryCost(),
       {0}},
      {"no line: no step", usual, noLine, stepCost(), Impossible},
      {"no line: no character of two pieces", usual, noLine, costOfHypothesis(1, 1), Impossible},
      {"no line: no enclosure", usual, noLine, geometryCost({.kind = Enclose}), Impossible},
      {"disabled: steps", disabled, wide, stepCost({.kind = Gap}), {0}},
      {"disabled: inner gaps", disabled, twoBoxesApart(3), costOfHypothesis(1, 1), {0}},
      {"disabled: enclosures", disabled, enclosing({100, 0, 300, 100}), geometryCost(Enclosing), Impossible},
      {"disabled: consistency stays", disabled, wide, geometryCost(), {-12288}},
  });
}

TEST(SpacingCosts, RegroupingModel) {
  // Measured to the right edge the distance is 2.5 and not 2, so the gap label costs 4 (2.5 -
  // 0.25) = 9 units in place of 7.
  const MakeModel usual = regrouping(), fromRight = regrouping([](Regrouping&p) { p.edgeFromRight = 1; });
  // A span of 1 means two nodes, so a single node is exempt however wide it is. Two boxes from 0
  // to 300 count as 301 wide, which is 3.01 heights and just above the ratio of 3.
  const MakeModel narrow = regrouping([](Regrouping& p) { p.wideMinSpan = 1, p.wideMinRatio = 3; });
  // A descender that misses its place by 0.5 pays 0.5 * 0.5 = 0.25 units, or 2048. The term is
  // added to that of the inner gaps.
  const MakeModel placed = regrouping([](Regrouping& p) { p.usePositionCost = 1, p.positionWeight = 0.5f; });
  const DrawInk wide = twoBoxesApart(2), farApart = twoBoxesApart(4);
  // Between two labels without case the smaller of join and break counts. At a gap of 4 a join
  // would cost 14 units and a break nothing, so the join is free. At a gap of -1 a break would
  // cost 12 and a join nothing, so the space costs that nothing plus 1.
  const auto digits = [](StepKind kind) {
    return stepCost({.kind = kind, .previousLabel = DigitOne, .label = Hyphen});
  };
  const CostQuestion edgeAfterOtherLine = [](LatticeScene& scene) {
    Cost cost;
    // The 5 that is already in the sum makes an overflow visible: adding the largest edge cost
    // must stop at CostImpossible.
    PathStep step = SceneStep{.kind = Gap, .costBefore = 5}.in(scene, cost);
    step.previousPosition = 1;  // within the group, so that the pre-check leaves it open
    const bool possible = scene.model->addStepCost(scene.ctx, step);
    return CostAnswer{cost, possible};
  };
  checkCosts({
      {"later ink closes the gap", usual, barOverGap, stepCost(), {6 * Unit}},
      {"a loose join instead: 4 (3 - 1.5)", usual, twoBoxesApart(3), stepCost({.groupKind = Uri}), {6 * Unit}},
      {"labels without case join as cheaply as they part", usual, farApart, digits(Join), {0}},
      {"and part for one more", usual, twoBoxesApart(-1), digits(Space), {1, true, true}},
      {"but not by a no-break space", usual, twoBoxesApart(0), digits(NoBreakSpace), {8 * Unit}},
      {"nor when the test is skipped",
       regrouping([](Regrouping& p) { p.skipLabelTest = 1; }),
       farApart,
       digits(Join),
       {14 * Unit}},
      {"nor beside a letter", usual, farApart, stepCost({.label = DigitOne}), {14 * Unit}},
      {"advance 0.5 of 1: 4 * 0.5",
       regrouping([](Regrouping& p) { p.advanceThreshold = 1; }),
       twoBoxesApart(0),
       stepCost({.kind = Space}),
       {(8 + 2) * Unit}},
      {"edge: 4 (2 - 0.25), without advance",
       regrouping([](Regrouping& p) { p.advanceThreshold = 9; }),
       wide,
       stepCost({.kind = Gap}),
       {7 * Unit}},
      {"from the right edge", fromRight, wide, stepCost({.kind = Gap}), {9 * Unit}},
      {"which must begin a stroke", fromRight, cutStroke, stepCost({.kind = Gap}), Refused},
      {"and end one", fromRight,
       [](LatticeScene& s) {
         // The step goes to the first half of the second stroke. That piece begins a stroke but
         // does not end one, so an edge measured from the right is refused.
         s.addLine({boxStroke(-99, 0, -50, 100), {{0, 0}, {10, 100}, {90, 100}, {100, 0}}});
       },
       stepCost({.kind = Gap}), Refused},
      {"but not in a plain step: the edge is at its centre",
       regrouping([](Regrouping& p) { p.edgeFromRight = 1, p.edgeGapCentre = 0.5f; }),
       cutStroke,
       plainStepCost({.kind = Gap}),
       {AtCentre}},
      {"an edge with nothing before it saturates, and the sum does not wrap", usual, twoLines, edgeAfterOtherLine,
       Impossible},
      {"3.01 heights are too wide", narrow, wide, costOfHypothesis(1, 1), Refused},
      {"unless nothing is pruned",
       narrow,
       then(wide, [](LatticeScene& s) { s.modelOptions.noPruning = 1; }),
       costOfHypothesis(1, 1),
       {32917}},
      {"or it is a single node", narrow, boxesOnLine({{0, 0, 900, 100}}), costOfHypothesis(0, 0), {0}},
      {"or a loop round something",
       regrouping([](Regrouping& p) { p.wideMinRatio = 3; }),
       then(boxesOnLine({{0, 0, 900, 100}}), [](LatticeScene& s) { s.ink->shapeDescriptors = {0.5f}; }),
       costOfHypothesis(0, 0),
       {0}},
      {"a small letter where it belongs", placed, wide, costOfHypothesis(0, 0), {0}},
      {"a descender that does not descend: 0.5 * 0.5", placed, wide, costOfHypothesis(0, 0, DescendingShape), {2048}},
      {"position and inner gap: 0.5 * 1 + 8", placed, twoBoxesApart(3), costOfHypothesis(1, 1, TallShape), {69632}},
      {"same line: -1.5 + (3 - 2) * 0.25",
       regrouping([](Regrouping& p) { p.sameLineOffset = 3, p.sameLineWeight = 0.25f; }),
       wide,
       geometryCost(),
       {-10240}},
      {"consistency is cut: -12271.6", usual, nearlyEqual, geometryCost(), {-12271}},
      {"and not asked backwards", usual, backwards, geometryCost(), {0}},
  });
}

// ---- segments ----

TEST(ModelSegments, LawsOfCutting) {
  // With up to four pieces to a segment, the last model is also tried on segments that join pieces
  // across strokes, which its default of one would not produce.
  for (const MakeModel& model : {geometry(), whole(), regrouping({}, 4)}) checkCutting(model);
}

TEST(ModelSegments, RegroupingModelPutsPiecesOfSeveralStrokesTogether) {
  // An x, a stroke of two pieces, and a group on no line.
  const auto segments = [](u8 mostPieces, u32 inputFlags, const std::vector<f32>& weights) {
    LatticeScene scene;
    scene.addLine({boxStroke(0, 0, 20, 100), boxStroke(0, 100, 20, 0), {{300, 0}, {310, 100}, {390, 100}, {400, 0}}});
    scene.ink->addGroup(scene.ctx, {boxStroke(500, 0, 550, 100)}, -1);
    // The call with flags 1 leaves the third stroke uncut: its one piece has the four points that
    // were drawn and no added one.
    scene.ink->inputFlags = inputFlags;
    // One weight for four strokes must give the same segments as no weights.
    scene.ink->strokeWeights = weights;
    scene.model = regrouping({}, mostPieces)(scene);
    EXPECT_TRUE(scene.build());
    std::vector<std::vector<Piece>> found;
    for (i32 position = 0; position < scene.positionCount(); position++) found.push_back(scene.piecesOf(position, 0));
    return found;
  };
  using Segments = std::vector<std::vector<Piece>>;
  // Cutting adds a point in the middle of the level part, so the stroke now has five. Both halves
  // contain it as point 2: 0 to 3 and 2 to 5. The group without a line yields no segment.
  EXPECT_EQ(segments(1, 0, {}), (Segments{{{0, 0, 2}}, {{1, 0, 2}}, {{2, 0, 3}}, {{2, 2, 5}}}));
  // With two pieces allowed, the crossing strokes form one segment. The halves of the third stroke
  // share a point and so come back as the single piece 0 to 5.
  EXPECT_EQ(segments(2, 0, {}), (Segments{{{0, 0, 2}, {1, 0, 2}}, {{2, 0, 5}}}));
  EXPECT_EQ(segments(2, 0, {1}), segments(2, 0, {}));
  EXPECT_EQ(segments(1, 1, {}), (Segments{{{0, 0, 2}}, {{1, 0, 2}}, {{2, 0, 4}}}));
}

// ---- stored forms ----

TEST(StoredModels, SurviveDamage) {
  for (const MakeModel& model : {geometry(), whole(), regrouping()}) checkStoredForm(model);
}

TEST(StoredModels, StrokeGeometryModelOfEveryVersion) {
  for (const u16 version : {263, 264, 265, 266, 267}) {
    // Nearly every number in these parameters differs from its neighbours, so that two fields read
    // in the wrong order change the stored bytes.
    Geometry p = withUsualCurves(Geometry{{1, 2, 3, 4, 5, 6}});
    p.rtlEdgeGapCentre = 11, p.edgeGapCentre = 12, p.rtlDefaultGapUnit = 13, p.rtlGapCentres[2][3] = 14;
    p.rtlGapUnitFactor = 15, p.rtlMatrixUnitFactor = 16, p.innerGapCap = 17, p.wideCostLimit = 18;
    p.rtlJoinCostCap = 19, p.joinCostCap = 20, p.rtlBreakCostCap = 21, p.breakCostCap = 22;
    StoredBytes bytes(TypeId::StrokeGeometryModel, version);
    bytes.add(1.f, 2.f, 3.f, 4.f);
    if (version >= 264) bytes.add(5.f, 6.f, u16(512), u16(SceneLabelCount));
    // The oldest body ends its cuts after four values and has no label count. The loader is
    // expected to fill in 4 and 0 for the two ratios it lacks.
    if (version < 264) bytes.add(u16(512)), p.cuts.wavyLoopLengthRatio = 4, p.cuts.bulgeRatio = 0;
    addSceneClasses(bytes).add(2.f, 3.f);
    if (version >= 265) bytes.add(u8(1), 2.f, 1.5f, 3.f);
    // Before 265 there were no consistency fields, and such a model must load with the term
    // switched off.
    if (version < 265) p.useVerticalConsistency = 0, p.consistencyWeight = p.consistencyOffset = p.consistencyCap = 0;
    if (version >= 267) bytes.add(777);
    if (version < 267) p.lineChangeCost = 0;
    // The inner centre comes first, then the leftward and rightward edge centres, then the two
    // default units in the same order.
    bytes.add(1.f, 11.f, 12.f, 13.f, 0.5f).addAll(p.rtlGapCentres).addAll(p.gapCentres).add(17, 18);
    if (version >= 266) bytes.add(15.f, 16.f, 2.f, 4.f);
    // A body without factors takes 1.5 for the join units and 1 for the tables, in both
    // directions.
    if (version < 266) p.rtlGapUnitFactor = p.gapUnitFactor = 1.5f, p.rtlMatrixUnitFactor = p.matrixUnitFactor = 1;
    // The tail holds the caps, leftward before rightward for joins and then for breaks, and last
    // the slope. It is appended to the same object, so the load below sees the complete stream.
    checkLoadsAs(bytes.add(19, 20, 21, 22, 4.f), modelWith<StrokeGeometryModel>(p));

    LatticeScene withoutLabelSource;
    withoutLabelSource.know<StrokeGeometryModel>();
    // The engine's own load supplies no label source in this scene. Bodies from 264 on carry their
    // label count and load; the one of 263 must be refused.
    EXPECT_EQ(bool(withoutLabelSource.engine.load(bytes.bytes())), version >= 264);
  }
}

TEST(StoredModels, WholeStrokeModelOfEveryVersion) {
  for (const u16 version : {256, 257}) {
    // The older body has no flag for disabled spacing, so it must load with spacing on.
    Whole p = withUsualCurves(Whole{.spacingDisabled = version > 256, .advanceThreshold = 11});
    p.innerGapCap = 12, p.innerGapLimit = 13, p.joinCostCap = 14, p.breakCostCap = 15, p.matrixUnitFactor = 16;
    StoredBytes bytes(TypeId::WholeStrokeModel, version);
    if (version > 256) bytes.add(u8(1));
    addSceneClasses(bytes.add(u16(512), u16(SceneLabelCount)))
        .add(2.f, 3.f, u8(1), 2.f, 1.5f, 3.f, 777, 1.f, 0.5f, 11.f);
    // After the table come the slope, the factor for joins, the one for tables, and then the inner
    // cap and limit before the caps for joins and breaks.
    checkLoadsAs(bytes.addAll(p.gapCentres).add(4.f, 2.f, 16.f, 12, 13, 14, 15), modelWith<HypothesisModel684>(p));
  }
}

TEST(StoredModels, RegroupingModelOfEveryVersion) {
  // The inner models are stored as whole streams with headers of their own. The segmenter's four
  // values are those that regrouping gives it by default, so the expected model needs no change
  // there.
  std::vector<u8> source, segmenter = StoredBytes(TypeId::StrokeSegmentModel, 256).add(u8(1), 0.5f, 0.f, 0.f).bytes();
  {
    LatticeScene scene;
    host::Object model = scene.engine.adopt(geometry()(scene).give());
    // Taken out of the scene as bytes, since the model itself goes with the scene at the end of
    // this block.
    source = *scene.engine.save(model);
  }
  const Regrouping usual = withUsualCurves(Regrouping{});
  // The two inner streams are parameters so that the last checks can put a wrong kind in either
  // place.
  const auto streamWith = [&](u16 version, const std::vector<u8>& first, const std::vector<u8>& second) {
    StoredBytes bytes(TypeId::SpacingModel, version);
    addSceneClasses(bytes.addAll(first).addAll(second).add(u8(5), 6.f, u16(512), u16(SceneLabelCount)));
    bytes.add(7.f, 8.f, 2.f, 3.f, u8(9), 10.f, u8(1), 2.f, 1.5f, 3.f);
    // The cost of a line change is the one field in which the two versions differ. Without it the
    // model must load with 0.
    if (version > 256) bytes.add(777);
    return bytes.add(u8(11), 1.f, 0.5f, 0.25f, -100.f)
        .addAll(usual.gapCentres)
        .add(4.f, u8(12), 2.f, 17.f, 13, 14, 15, 16);
  };
  for (const u16 version : {256, 257}) {
    checkLoadsAs(streamWith(version, source, segmenter), regrouping([&](Regrouping& p) {
                   p.wideMinSpan = 5, p.wideMinRatio = 6, p.sameLineOffset = 7, p.sameLineWeight = 8;
                   p.usePositionCost = 9, p.positionWeight = 10, p.skipLabelTest = 11, p.edgeFromRight = 12;
                   // The value named spare has no row about costs, but it must still come back
                   // from the stream in its place.
                   p.innerGapCap = 13, p.spare = 14, p.joinCostCap = 15, p.breakCostCap = 16, p.matrixUnitFactor = 17;
                   if (version == 256) p.lineChangeCost = 0;
                 }));
  }
  LatticeScene scene;
  // The model made here is thrown away. The call makes the types it uses known to the scene, so
  // that the load below can create them.
  regrouping()(scene);
  EXPECT_TRUE(scene.engine.load(streamWith(257, source, segmenter).bytes()));
  // The first place takes a piece source and the second a segmenter. Each stream is well formed by
  // itself, as the load before shows, so the refusal comes from its kind.
  EXPECT_FALSE(scene.engine.load(streamWith(257, segmenter, segmenter).bytes()));
  EXPECT_FALSE(scene.engine.load(streamWith(257, source, source).bytes()));
}

}  // namespace
}  // namespace tavorine
