// The cutters on drawn shapes whose cuts can be told by hand, and on random ink.
#include <gtest/gtest.h>

#include <random>

#include "cutter_settings.h"
#include "hypothesis_models/cutters/key_point_table.h"
#include "hypothesis_models/cutters/recutting/recutter.h"
#include "hypothesis_models/cutters/slice_cutter.h"
#include "hypothesis_models/cutters/stroke_segment_model.h"
#include "hypothesis_models/shared/segment_intersection.h"
#include "support/scripted_ink_view.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Strokes = std::vector<ScriptedStroke>;
using Pieces = std::vector<std::array<u32, 3>>;

/// Draws a stroke from equal steps. y grows downwards.
struct Pen {
  // A new pen already holds its starting point, so n steps give n + 1 points and point i is where
  // step i ends. The expected cut numbers below rest on this.
  explicit Pen(f32 x = 0, f32 y = 0) : points{{x, y}} {}
  // Each step sets out from the last point, and 0 steps leave the stroke as it is. The reference
  // returned is to the same pen, so a chain of calls draws one stroke, and a pen made within an
  // expression dies at the end of it.
  Pen& go(f32 dx, f32 dy, u32 steps) {
    while (steps--) points.push_back({points.back().x + dx, points.back().y + dy});
    return *this;
  }
  // A step of (3, 4) is exactly 5 long, which matches the point distance in the settings, and
  // whole coordinates keep the drawn points free of rounding. From (0, 0), 20 steps end at (60,
  // 80) after a length of 100.
  Pen& down(u32 steps) { return go(3, 4, steps); }
  Pen& up(u32 steps) { return go(3, -4, steps); }
  // The conversion copies the points, so a temporary pen can stand in a list of strokes and a
  // named pen can be used in several rows.
  operator ScriptedStroke() const { return points; }
  ScriptedStroke points;
};

/// An "l" from (0, 100): it crosses itself at (40, 46.7), between points 13 and 14, and turns down at point 24.
Pen& drawL(Pen&& pen, u32 stepsDown = 20) {
  // The result refers to the pen passed in. When that is a temporary, the caller has to copy or
  // convert the result within the same expression.
  return pen.up(20).go(-5, 0, 4).go(0, 5, stepsDown);
}
/// A "j" that turns left at point 20 and crosses itself at (40, 73.3), between points 30 and 31; it ends at (95, 0).
Pen drawJ() {
  return Pen(40, 0).go(0, 5, 20).go(-5, 0, 4).up(25);
}

// Each test draws ink with write, runs a cutter on group 1 and turns the outcome into plain lists
// of numbers. These can be compared as a whole, and piecesOf gives the same form for each kind of
// cutter, so expectCover can check them alike.
class CuttersTest : public testing::Test {
 protected:
  /// The strokes are group 1, with other ink before and after them.
  const InkSegment& write(const Strokes& strokes, f32 base = 100) {
    // The new view replaces the one of the call before, so a reference to a group from an earlier
    // call must not be used any more.
    view = create<ScriptedInkView>(ctx);
    const i32 line = view->addLine(base, 100);
    // This one stroke gets number 0, hence the group under test begins at stroke 1, the number
    // that expected pieces and direct calls use. The neighbours lie 900 units away on both sides,
    // so a cutter that strays into them gives visibly different results.
    view->addGroup(ctx, {Pen(900, 0).down(5)}, line);
    view->addGroup(ctx, strokes, line);
    view->addGroup(ctx, {Pen(-900, 0).up(5)}, line);
    return view->segments[1];
  }

  /// What a cutter made of group 1.
  template <class PieceAt>
  static Pieces piecesOf(size_t count, PieceAt pieceAt) {
    // A piece becomes stroke, first point and end, where the end is one past the last point: {1,
    // 0, 27} holds points 0 to 26 of stroke 1.
    Pieces pieces;
    for (u32 i = 0; i < count; i++) {
      const Piece piece = pieceAt(i);
      pieces.push_back({piece.stroke, piece.first, piece.end});
    }
    return pieces;
  }
  Pieces piecesOf(std::span<const SegmentationPoint> cuts) {
    // There is one piece per cut. A stroke's start must therefore be among the cuts, or the points
    // before its first inner cut would belong to no piece.
    return piecesOf(cuts.size(), [&](u32 i) { return pieceAfterCut(cuts, i, view->ink); });
  }
  Pieces piecesOf(const KeyPointTable& table) {
    return piecesOf(table.segmentCount(ctx), [&](u32 i) {
      Piece piece;
      table.segmentPiece(ctx, i, &piece);
      return piece;
    });
  }
  static std::vector<Pieces> slicesOf(const SliceCutter& cutter) {
    // The outer index is the slice. One slice may hold several pieces, even of the same stroke: a
    // line that runs right and comes back has both its ends in the first slice.
    std::vector<Pieces> slices;
    for (u32 slice = 0; slice < cutter.sliceCount(); slice++) {
      slices.push_back(piecesOf(cutter.pieceCount(slice), [&](u32 i) { return cutter.piece(slice, i); }));
    }
    return slices;
  }
  bool recut(Recutter& cutter, const RecutParameters& parameters, CutLimit limit = cutLimitSettings) {
    // This cutter is handed the view itself, where the others get its ink, because it adds points
    // to the strokes. Point numbers noted before the call can be out of date after it.
    return cutter.cut(ctx, parameters, limit, ProcessedInkView::of(ctx, view.get()), view->segments[1], view->lines[0]);
  }

  /// None is empty, and each goes on where the one before ended, or `shared` points earlier.
  void expectCover(const Pieces& pieces, u32 shared) {
    // One iterator walks through the pieces once, so they have to be sorted by stroke and then by
    // first point.
    auto piece = pieces.begin();
    for (u32 stroke = view->segments[1].firstStroke; stroke <= view->segments[1].lastStroke; stroke++) {
      // An end of 0 stands for "no piece yet", which is unambiguous because a piece that passed
      // the checks ends at 1 or later. For the same reason end - shared cannot wrap below 0 for
      // the 0 or 1 that callers pass.
      u32 end = 0;
      for (; piece != pieces.end() && (*piece)[0] == stroke; end = (*piece++)[2]) {
        ASSERT_EQ((*piece)[1], end == 0 ? 0 : end - shared);
        ASSERT_LT((*piece)[1], (*piece)[2]);
      }
      // A stroke without points passes with no piece at all, since end is still 0. A failed ASSERT
      // leaves just this helper, and the caller goes on.
      ASSERT_EQ(end, view->ink.sequence(stroke).size());
    }
    // A piece with a stroke number outside the group, or out of order, is never stepped over above
    // and is caught here.
    ASSERT_EQ(piece, pieces.end());
  }

  TestEngine engine{ScriptedInkView::descriptor(), describe<KeyPointTable>(KindConcrete, 3),
                    describe<SegmentGrid>(KindConcrete, 3), describe<StrokeSegmentModel>(KindConcrete, 3)};
  // Members are set up in this order and destroyed in reverse. The engine has to come first, so
  // that ctx has something to refer to and the view is released while the engine still exists.
  Context& ctx = engine.ctx;
  Owned<ScriptedInkView> view;
};

// ---- the grid ----

TEST_F(CuttersTest, GridReportsCrossingsWithTheirNearEnds) {
  // The same grid is set up anew for each drawing below, so these calls also show that nothing of
  // the previous ink remains in it.
  Owned<SegmentGrid> grid = create<SegmentGrid>(ctx, SegmentGrid::Parameters{5, 10});
  ASSERT_TRUE(grid->setupSegmentGrid(ctx, {0, 0, 60, 20}));
  EXPECT_EQ(grid->cellCount(), 13u * 5);

  using Found = std::vector<std::array<u32, 4>>;  // the two steps' ends, then their near points
  const auto crossings = [&](const Strokes& strokes) {
    view = create<ScriptedInkView>(ctx);
    view->addGroup(ctx, strokes, -1);
    EXPECT_TRUE(grid->setupSegmentGrid(ctx, boundsOfPointsF32(view->ink.points)));
    Found found;
    // The lambda captures nothing and can thus be passed as a plain function pointer; the list to
    // fill travels through user.
    const auto note = [](Context&, void* user, const GridCrossing& at) {
      static_cast<Found*>(user)->push_back({at.stored.end, at.current.end, at.storedNear, at.currentNear});
      return 1;
    };
    for (u32 stroke = 0, point = 0; stroke < strokes.size(); stroke++) {
      // ends counts points through all strokes, so point is not set back at a new stroke. Steps
      // are tested in drawing order, and a step meets those tested before it: the earlier one is
      // reported as stored, the later one as current.
      while (point < view->ink.ends[stroke]) {
        EXPECT_TRUE(grid->testSegmentCrossing(ctx, view->ink, {point++, stroke}, note, &found));
      }
    }
    return found;
  };
  // The crossing at (40, 46.7) is a third of the way from point 13 to 14, so 13 is nearer. On the
  // way down it lies between point 29 at y 45 and point 30 at y 50, and 29 is nearer.
  EXPECT_EQ(crossings({drawL(Pen(0, 100))}), (Found{{14, 30, 13, 29}}));
  // The second stroke has points 2 and 3. The steps share the stretch from x 4 to 5, and the near
  // points are the ends that lie in it: point 1 at x 5 and point 2 at x 4.
  EXPECT_EQ(crossings({{{0, 0}, {5, 0}}, {{4, 0}, {9, 0}}}), (Found{{1, 3, 1, 2}})) << "on one line";
  EXPECT_EQ(crossings({{{4, 0}, {9, 0}}, {{0, 0}, {5, 0}}}), (Found{{1, 3, 0, 3}}));
  // Two near misses: a gap of 1 on the same line, and a parallel step at a distance of 1.
  EXPECT_EQ(crossings({{{0, 0}, {5, 0}}, {{6, 0}, {9, 0}}, {{0, 1}, {5, 1}}}), Found{});
  // The long stroke takes points 0 to 400, so the short one has 401 and 402. They meet at (11, 0),
  // between points 2 and 3 at x 10 and 15.
  EXPECT_EQ(crossings({Pen().go(5, 0, 400), {{11, -1}, {11, 4}}}), (Found{{3, 402, 2, 401}})) << "in the border";
  EXPECT_EQ(grid->cellCount(), 98u * 3);
  EXPECT_EQ(crossings({Pen().go(5, 0, 4), {{19, 3}, {19, -2}}}), (Found{{4, 6, 4, 6}})) << "from the cell before";
}

// ---- key points ----

TEST_F(CuttersTest, KeyPointsOfDrawnShapes) {
  using P = KeyPointParameters;
  using Keys = std::vector<std::array<u32, 3>>;  // kind number, cut, turn; without the stroke's start
  // v has its bottom at point 20, (60, 80), and ends at point 40 at y 0. In n the stroke goes down
  // again, which makes point 40 a top, so the rise has a known height of 80.
  const Pen v = Pen().down(20).up(20), n = Pen(v).down(20);
  // A wiggle is 24 wide and 3 high and ends at the height where it began.
  const auto wiggle = [](Pen& pen) -> Pen& { return pen.go(4, -1, 3).go(4, 1, 3); };
  // Its middle turns are 8 apart: too steep for a run by themselves, flat enough over the width of three.
  const Pen wave = Pen().down(20).go(5, -1, 8).go(5, 1, 8).up(20);
  // down returns a reference to an lvalue, which drawL accepts only after std::move, and ul copies
  // the result before the temporary is gone. The 20 steps in front shift the numbers of the "l":
  // it crosses itself between points 33 and 34 and turns down at 44.
  const Pen ul = drawL(std::move(Pen(-60, 20).down(20)));
  // Kind 2 is a bottom, 4 a top, 3 a low loop, 5 a loop, and 6 and 7 are flat passages after a
  // rise and after a fall. In n the bottom is point 20 and 0.53 of the rise of 80 is 42.4. Ten
  // steps climb 40 and an eleventh would climb 44, so the cut is point 30. With the unit held to
  // 55 the limit is 29.15, which seven steps reach, giving point 27.
  const struct {
    const char* what;
    ScriptedStroke stroke;
    Keys keys;
    void (*change)(P&) = [](P&) {};
  } cases[] = {
      {"a line", Pen().down(20), {}},
      {"the cut climbs 53 % of the end unit", v, {{2, 33, 20}}},
      {"the stroke ends too low", Pen().down(20).up(12), {}},
      {"53 % of the way to the top", n, {{2, 30, 20}, {4, 40, 40}}},
      {"the unit has a ceiling", n, {{2, 27, 20}, {4, 40, 40}}, [](P& p) { p.bottomUnitMax = 55; }},
      {"and a floor", n, {{2, 35, 20}, {4, 40, 40}}, [](P& p) { p.bottomUnitMin = 120; }},
      {"it reaches no higher than its top", n, {{2, 25, 20}, {4, 40, 40}}, [](P& p) { p.bottomUnitTop = 40; }},
      {"length counts", n, {{2, 25, 20}, {4, 40, 40}}, [](P& p) { p.bottomLengthWeight = 0.01f; }},
      {"from the clip on",
       n,
       {{2, 27, 20}, {4, 40, 40}},
       [](P& p) { p.bottomLengthWeight = 0.01f, p.bottomClipY = 61; }},
      {"the rise begins at the floor", n, {{2, 32, 20}, {4, 40, 40}}, [](P& p) { p.bottomFloorY = 60; }},
      {"moving left is rising", Pen().down(20).up(2).go(-3, -4, 18), {{2, 29, 20}}},
      {"a later bend beats the top", Pen().up(20).go(5, 0.25f, 6).go(0, 5, 20), {{4, 26, 20}}},
      {"the stroke's end beats it", Pen().up(20).down(6), {}, [](P& p) { p.topEndCurvature = 1; }},
      {"the line slopes up to its cap",
       Pen().up(20).down(20),
       {{4, 25, 20}},
       [](P& p) { p.topSlope = 10, p.topSlopeCap = 150; }},
      {"a bend of 0.1 beats the capped top",
       Pen().up(20).down(4).go(0, 5, 20),
       {{4, 24, 20}},
       [](P& p) { p.topHeightWeight = 0, p.topStartCurvatureCap = 0.05f; }},
      {"wiggles merge", wiggle(wiggle(Pen().down(20))).up(20), {{2, 45, 32}}},
      {"into the end", wiggle(wiggle(Pen().down(20))), {}},
      {"three at once", wave, {{2, 49, 36}}, [](P& p) { p.flatHeightPerWidth = 0.15f; }},
      {"from a top to a bottom", Pen().up(20).go(4, 1, 3).up(20), {{6, 36, 23}}},
      {"an advance of 0.8 is too little",
       Pen().up(20).go(4, 1, 3).up(20),
       {{4, 20, 20}, {2, 36, 23}},
       [](P& p) { p.flatMinAdvance = 0.9f; }},
      {"10 before a top",
       Pen().up(20).go(4, 1, 3).up(20).down(20),
       {{4, 43, 43}},
       [](P& p) { p.minFlatBeforeKeyPoint = 11; }},
      {"23 after a bottom's cut", Pen(v).go(4, 1, 3).up(20), {{2, 33, 20}}, [](P& p) { p.minFlatAfterKeyPoint = 24; }},
      {"from a bottom to a top", Pen().down(20).go(4, -1, 3).go(0, 5, 20), {{7, 23, 23}}},
      {"a loop is cut where it begins", drawL(Pen(0, 100)), {{5, 13, 24}}},
      {"not if it stays open", drawL(Pen(0, 100), 4), {}},
      {"nor straight after a bottom", ul, {{2, 30, 20}}},
      {"unless no depth is asked", ul, {{2, 30, 20}, {5, 33, 44}}, [](P& p) { p.loopTopDepth = -1; }},
      {"it holds the bottom's cut back", ul, {{2, 33, 20}}, [](P& p) { p.bottomReachLimit = 0.9f; }},
      {"a low loop is cut after its crossing", drawJ(), {{3, 31, 20}}, [](P& p) { p.bottomReachLimit = 0; }},
      {"near the end", v, {}, [](P& p) { p.minToStrokeEnd = 8; }},
      {"just far enough", v, {{2, 33, 20}}, [](P& p) { p.minToStrokeEnd = 7, p.minFromStrokeStart = 33; }},
      {"near the start", v, {}, [](P& p) { p.minFromStrokeStart = 34; }},
      {"a top soon after a bottom", n, {{2, 30, 20}}, [](P& p) { p.minTopAfterBottom = 11; }},
      {"or before one", Pen().up(20).down(20).up(20), {{2, 53, 40}}, [](P& p) { p.minTopBeforeBottom = 21; }},
      {"a low loop before a top", drawJ().down(20), {{4, 49, 49}}, [](P& p) { p.minLoopBeforeKeyPoint = 13; }},
  };
  for (const auto& [what, stroke, expected, change] : cases) {
    // Each row changes its own copy, so no setting carries over to the next row.
    P parameters = keyPointSettings;
    change(parameters);
    Owned<KeyPointTable> table = create<KeyPointTable>(ctx, parameters);
    write({stroke});
    ASSERT_TRUE(table->buildKeyPoints(ctx, view->ink, 1, 1));
    Keys keys;
    std::array<u32, 3> key;
    // The count begins at 1 because entry 0 is the start of the stroke. keyPointInfo returns false
    // past the last entry, which ends the loop without asking for a count.
    for (u32 i = 1; table->keyPointInfo(ctx, i, &key[0], nullptr, &key[1], &key[2]); i++) keys.push_back(key);
    EXPECT_EQ(keys, expected) << what;
  }
}

// ---- turning points ----

TEST_F(CuttersTest, TurningPointsOfDrawnShapes) {
  using P = TurningPointCutter::Parameters;
  // leftwardV turns with a cosine of (9 - 16) / 25 = -0.28. That is above the limit of -0.9 but
  // below 0, so it is cut in the row that raises the limit. The rising stroke meets the stem at x
  // 32 after 10.67 steps, hence the cut at point 11.
  const Pen leftwardV = Pen().go(-3, 4, 20).go(-3, -4, 20), stem = Pen(32, -50).go(0, 5, 20);
  // The rows come in pairs on either side of a limit. Turns at 7 and 17 fail in a stroke that ends
  // at point 23, while 8 and 18 pass in one that ends at 25. Turns 3 points apart compete and the
  // bottom wins, but at 4 apart both stay. A stroke that begins 151 to the left of the one before
  // gets no cut, and one that begins 149 to the left does.
  const struct {
    const char* what;
    Strokes strokes;
    std::vector<u32> cuts;  ///< of the last stroke, without its start
    void (*change)(P&) = [](P&) {};
  } cases[] = {
      {"bottom and top", {Pen().down(20).up(20).down(20)}, {20, 40}},
      {"steps too low", {Pen().down(20).up(20)}, {}, [](P& p) { p.turnStep = 0.04f; }},
      {"seven points from either end", {Pen().down(7).up(10).down(6)}, {}},
      {"eight", {Pen().down(8).up(10).down(7)}, {8, 18}},
      {"a bottom beats a top after it", {Pen().down(20).up(3).down(20)}, {20}},
      {"and before it", {Pen().up(20).down(3).up(20)}, {23}},
      {"four apart both stay", {Pen().up(20).down(4).up(20)}, {20, 24}},
      {"a round turn to the left", {leftwardV}, {}},
      {"a sharp one", {leftwardV}, {20}, [](P& p) { p.turnMaxCosine = 0; }},
      {"a stroke that goes back", {Pen(151, 200), Pen().down(20).up(20)}, {}},
      {"not far enough back", {Pen(149, 200), Pen().down(20).up(20)}, {20}},
      {"the rising passage, first", {drawL(Pen(0, 100))}, {13}},
      {"or second", {drawJ()}, {31}},
      {"too flat a crossing", {drawJ()}, {}, [](P& p) { p.crossingMinSine = 0.7f; }},
      {"rising through another stroke", {stem, Pen().up(20)}, {11}},
      {"falling through it", {stem, Pen().down(20)}, {}},
      {"in the border of a small grid", {drawJ()}, {31}, [](P& p) { p.gridColumnsMax = p.gridRowsMax = 4; }},
      {"a crossing inside a loop", {Pen(50, 28).go(5, 0, 2), drawL(Pen(0, 100))}, {13}},
  };
  // One cutter serves all rows, so a cut must also discard the results of the call before.
  TurningPointCutter cutter;
  for (const auto& [what, strokes, expected, change] : cases) {
    P parameters = turningPointSettings;
    change(parameters);
    const InkSegment& group = write(strokes);
    ASSERT_TRUE(cutter.cut(ctx, parameters, view->ink, group.firstStroke, group.lastStroke, 100));
    std::vector<u32> cuts;
    for (const SegmentationPoint cut : cutter.cuts()) {
      // cut.point counts within its stroke, so 0 is the stroke's start, which is a cut in itself
      // and is left out of the expected lists.
      if (cut.stroke == group.lastStroke && cut.point > 0) cuts.push_back(cut.point);
    }
    EXPECT_EQ(cuts, expected) << what;
  }
}

// ---- slices ----

TEST_F(CuttersTest, SlicesOfDrawnShapes) {
  // In "there and back" the line reaches x 54 at point 27 and returns. The border falls between x
  // 26 and 28: points 0 to 13 and 41 to 54 lie left of it and form one slice, and points 14 to 40
  // form the other.
  const struct {
    const char* what;
    Strokes strokes;
    std::vector<Pieces> slices;
  } cases[] = {
      {"109 columns, 110 points: 27.25 wide",
       {Pen().go(1, 0, 109)},
       {{{1, 0, 27}}, {{1, 27, 55}}, {{1, 55, 82}}, {{1, 82, 110}}}},
      {"four times as wide, where numbers have only every fourth column",
       {Pen(1 << 25).go(4, 0, 109)},
       {{{1, 0, 27}}, {{1, 27, 55}}, {{1, 55, 82}}, {{1, 82, 110}}}},
      {"the cut at 54 moves into the gap",
       {Pen().go(1, 0, 44), Pen(50).go(1, 0, 64)},
       {{{1, 0, 27}}, {{1, 27, 45}}, {{2, 0, 31}}, {{2, 31, 65}}}},
      {"of two gaps it takes the farther",
       {Pen().go(1, 0, 24), Pen(26).go(1, 0, 5), Pen(33).go(1, 0, 21)},
       {{{1, 0, 25}, {2, 0, 5}}, {{2, 5, 6}, {3, 0, 22}}}},
      {"there and back", {Pen().go(2, 0, 27).go(-2, 0, 27)}, {{{1, 0, 14}, {1, 41, 55}}, {{1, 14, 41}}}},
      {"no width, left of 0", {Pen(-0.5f).go(0, 1, 99)}, {{{1, 0, 100}}}},
      {"none is empty", {Pen().go(0, 1, 99), Pen(9).go(0, 1, 99)}, {{{1, 0, 100}}, {{2, 0, 100}}}},
  };
  SliceCutter cutter;
  for (const auto& [what, strokes, expected] : cases) {
    const InkSegment& group = write(strokes);
    ASSERT_TRUE(cutter.cut(ctx, view->ink, group.firstStroke, group.lastStroke)) << what;
    EXPECT_EQ(slicesOf(cutter), expected) << what;
  }
  // A false return alone is no error. A group whose one stroke has no points gives no slices and
  // leaves ErrorNone, whereas ink that is too wide reports ErrorCapacityExhausted. The cutter
  // still holds slices from the rows above, so the count of 0 also shows that a refused call drops
  // them.
  for (const auto& [strokes, error] : {std::pair(Strokes{{}}, ErrorNone),
                                       {{{{0, 0}, {2e8f, 0}}}, ErrorCapacityExhausted},
                                       {{Pen().go(0, 1, 299), Pen(2e5f)}, ErrorCapacityExhausted}}) {
    const InkSegment& group = write(strokes);
    EXPECT_FALSE(cutter.cut(ctx, view->ink, group.firstStroke, group.lastStroke));
    EXPECT_EQ(cutter.sliceCount(), 0u);
    EXPECT_EQ(engine.lastError(), error);
  }
}

TEST_F(CuttersTest, PiecesOfSlicesMergeWhereTheyTouch) {
  // Stroke 2 comes in three parts, out of order and spread over both slices, but 0 to 7, 7 to 20
  // and 20 to 30 touch and become one piece. In stroke 3 point 7 is in neither part, so the two
  // stay apart.
  const Piece first[] = {{2, 20, 30}, {3, 0, 7}, {2, 0, 7}}, second[] = {{2, 7, 20}, {3, 8, 15}};
  const PieceList lists[] = {{first}, {second}};
  const SegmentPath path{lists, 2};
  const auto pieceAt = [&](u32 index) {
    Piece piece{};
    mergedSlicePiece(path, index, &piece);
    return piece;
  };
  // Without a piece to fill, mergedSlicePiece is used for its return value, the number of merged
  // pieces.
  EXPECT_EQ(piecesOf(mergedSlicePiece(path, 0, nullptr), pieceAt), (Pieces{{2, 0, 30}, {3, 0, 7}, {3, 8, 15}}));
}

// ---- cuts between points ----

TEST_F(CuttersTest, RecutsOfDrawnShapes) {
  using P = RecutParameters;
  // The flat run goes from (30, 40) to (102, 32) and is 72.5 long, with its bottom at (38, 40).
  // The middle of the rest behind that bottom is (70, 36). The middle of the whole run is 36.25
  // along it, at (66.03, 36.5), which becomes a cut as well once the run counts as long.
  const Pen earlyBottom = Pen().down(10).go(8, 0, 1).go(8, -1, 8).up(10).down(10);
  const Pen lateBottom = Pen().down(10).go(5, 0, 9).up(10).down(10);
  // farRight is a single point whose one effect is that a stroke drawn after it from x 0 goes back
  // a long way.
  const Pen bar = Pen(0, 20).go(5, 0, 24), farRight(500, 0);
  // This is an "l" whose top has a dent 6 deep at (48, 26). The dent counts as a reversal at the
  // usual limit of 0.05, which is 5 units, and is ignored at 0.07, so that the loop is seen again.
  const Pen dentedL = Pen(0, 100).up(20).go(-8, 0, 1).go(-4, 6, 1).go(-4, -6, 1).go(-4, 0, 1).go(0, 5, 20);
  const auto stem = [](f32 x) { return Pen(x, 2).go(0, 5, 20); };
  // A row that sets base has to give change too, because the fields are filled in order, and this
  // one changes nothing.
  const auto same = [](P&) {};
  // Cuts are given as places and not as numbers, since added points shift the numbers. The rows
  // with the "j" show how the base moves one cut: the bottom at (20, 100) serves for base 100, the
  // crossing for base 80, and for base 60 the first point above the line, (53, 56), after (50,
  // 60), which lies right on it.
  const struct {
    const char* what;
    Strokes strokes;
    std::vector<Point<f32>> cuts;  ///< of the last stroke, without its start
    u32 inserted = 0;
    void (*change)(P&) = [](P&) {};
    f32 base = 60;
  } cases[] = {
      {"bottom and top", {Pen().down(20).up(20).down(20)}, {{60, 80}, {120, 0}}},
      {"a top reached leftwards", {Pen().go(-3, -4, 20).down(20)}, {}},
      {"within the end zones", {Pen().down(2).up(20).down(2)}, {}},
      {"a stroke that goes back", {farRight, Pen().down(20).up(20)}, {}},
      {"is cut without a base", {farRight, Pen().down(20).up(20)}, {{60, 80}}, 0, same, StrokeRules::NoBase},
      {"a straight run", {Pen().down(10).go(5, 0, 9).down(10)}, {{52.5f, 40}}, 1},
      {"a short one", {Pen().down(10).go(5, 0, 6).down(10)}, {}},
      {"one not flat enough", {Pen().down(10).go(5, 2, 9).down(10)}, {}},
      {"a bent one", {Pen().down(10).go(5, 0, 3).go(5, 2, 6).down(10)}, {{45, 40}}},
      {"up, then down", {Pen().down(10).go(8, 0, 2).go(8, 4, 3).go(8, 0, 2).down(10)}, {{58, 46}}, 1},
      {"down, then up", {Pen().down(10).go(8, 4, 2).go(8, 0, 4).go(8, 4, 2).down(10)}, {}},
      {"a bottom at its end", {lateBottom}, {{75, 40}, {105, 0}}},
      {"which is no split", {lateBottom}, {{105, 0}}, 0, [](P& p) { p.lastSplitOnly = 1; }},
      {"a bottom early in it", {earlyBottom}, {{70, 36}, {132, -8}}, 1},
      {"in a long one",
       {earlyBottom},
       {{66.03f, 36.5f}, {70, 36}, {132, -8}},
       2,
       [](P& p) { p.runSplitLength = 0.5f; }},
      {"the last split",
       {earlyBottom},
       {{70, 36}, {132, -8}},
       2,
       [](P& p) { p.runSplitLength = 0.5f, p.lastSplitOnly = 1; }},
      {"with a cut close behind", {earlyBottom}, {{38, 40}, {132, -8}}, 0, [](P& p) { p.minPieceLength = 0.6f; }},
      {"a bottom in the middle of a long one stays",
       {Pen().down(10).go(8, 1, 4).go(8, -1, 4).up(10).down(10)},
       {{62, 44}, {78, 42}, {124, 0}},
       1,
       [](P& p) { p.runSplitLength = 0.5f; }},
      {"a final flourish", {Pen().down(10).go(8, -1, 8)}, {{30, 40}}},
      {"a wavy run",
       {Pen().down(10).go(8, -1, 1).go(8, 1, 1).go(8, -1, 4).go(8, 1, 3).down(10)},
       {{30, 40}, {90, 37.5f}},
       1},
      {"a loop is no cut", {drawL(Pen(0, 100))}, {}, 2},
      {"unless it begins low", {drawL(Pen(0, 100))}, {{40, 46.67f}}, 2, [](P& p) { p.loopRiseMin = -0.6f; }},
      {"or a long way leads on", {drawL(Pen(0, 100)).down(10).up(10)}, {{40, 46.67f}, {70, 160}}, 2},
      {"or the way to it is bent",
       {Pen(-30, 60).down(10).go(1, -5, 6).go(4, -3, 15).go(-5, 0, 5).go(0, 5, 8)},
       {{0, 100}, {41, 43.75f}},
       2},
      {"three reversals make no loop", {dentedL}, {{48, 26}}},
      {"unless they are close", {dentedL}, {}, 2, [](P& p) { p.reversalMinDistance = 0.07f; }},
      {"a loop within a loop", {drawL(Pen(0, 100), 10).go(-5, 0, 6)}, {{40, 46.67f}}, 4},
      {"between two loops", {drawJ().go(-5, 0, 4).go(0, 5, 12)}, {{20, 100}, {57.5f, 50}}, 5, same, 100},
      {"a low loop on the line", {drawJ().down(10)}, {{20, 100}, {95, 0}}, 2, same, 100},
      {"with its crossing there", {drawJ().down(10)}, {{40, 73.33f}, {95, 0}}, 2, same, 80},
      {"below the line", {drawJ().down(10)}, {{53, 56}, {95, 0}}, 2},
      {"all of it", {drawJ().down(10)}, {{83, 16}, {95, 0}}, 2, same, 10},
      {"a descender", {Pen().down(40).up(45).down(10)}, {{165, 100}, {255, -20}}, 0, same, 100},
      {"whose top stays below 0", {Pen().down(40).up(35).down(10)}, {{120, 160}, {225, 20}}, 0, same, 100},
      {"a bar through two stems", {stem(22), stem(92), farRight, bar}, {{57.5f, 20}}, 1, same, 100},
      {"through one", {stem(22), bar}, {}, 1, same, 100},
      {"the weakest of six cuts goes",
       {Pen().up(10).down(10).up(5).down(5).up(10).down(10)},
       {{30, -40}, {60, 0}, {90, 0}, {120, -40}},
       0,
       same,
       0},
      {"pieces of 4 and 15 weigh less than two of 8",
       {Pen().up(4).down(14).up(7).down(7).up(10).down(10)},
       {{54, 40}, {75, 12}, {96, 40}, {126, 0}}},
      {"bottoms stay",
       {Pen().go(0, 5, 9).go(1, -5, 9).go(0, 5, 9).go(1, -5, 9).go(0, 5, 9).go(1, -5, 9)},
       {{0, 45}, {9, 45}, {18, 45}}},
  };
  Recutter cutter;
  for (const auto& [what, strokes, expected, inserted, change, base] : cases) {
    SCOPED_TRACE(what);
    P parameters = recutSettings;
    change(parameters);
    // The points are counted after write has made the new view, as the two variables are set from
    // left to right, and before the cutter adds any.
    const u32 stroke = write(strokes, base).lastStroke, before = view->ink.points.count();
    ASSERT_TRUE(recut(cutter, parameters, {5, 3.53f}));
    EXPECT_EQ(view->ink.points.count() - before, inserted);
    std::vector<Point<f32>> cuts;
    for (const SegmentationPoint cut : cutter.cuts()) {
      // The place is looked up in the ink as it is after the cut, because cut.point already counts
      // the added points.
      if (cut.stroke == stroke && cut.point > 0) cuts.push_back(view->ink.sequence(stroke)[cut.point]);
    }
    EXPECT_EQ(cuts.size(), expected.size());
    // The shorter length bounds the loop, so a wrong number of cuts is reported above without
    // reading past either list.
    for (size_t i = 0; i < std::min(cuts.size(), expected.size()); i++) {
      // Added points lie at computed places such as 46.667, where the rows have 46.67, so the
      // comparison leaves room for rounding.
      EXPECT_NEAR(cuts[i].x, expected[i].x, 0.01);
      EXPECT_NEAR(cuts[i].y, expected[i].y, 0.01);
    }
  }
}

// ---- segments of several pieces ----

TEST_F(CuttersTest, SegmentsAreNarrowAndSplitWhereTheyHardlyOverlap) {
  const auto bar = [](f32 left, f32 right, f32 y = 0) { return ScriptedStroke{{left, y}, {right, y}}; };
  // Two pairs of bars, each 40 wide, with a gap of 60 between the pairs. A boundary at 2 falls
  // into that gap.
  const Strokes cross = {bar(0, 40), bar(0, 40, 9), bar(100, 140), bar(100, 140, 9)};
  const Strokes overlapping = {bar(0, 100), bar(90, 110)};
  const ScriptedStroke ring = Pen().go(10, 0, 6).go(0, 10, 6).go(-10, 0, 6).go(0, -10, 6);
  // Boundaries are numbers of pieces: {0, 2, 4} makes one segment of pieces 0 and 1 and another of
  // 2 and 3. flags[i] tells whether a boundary may lie before piece i, so there is one flag more
  // than pieces, and a longer list does no harm. In overlapping the bars share 10 units, which
  // meets a least overlap of 0.1 times the height of 100 but not one of 0.11.
  const struct {
    const char* what;
    StrokeSegmentModel::Parameters parameters;
    Strokes pieces;
    std::vector<u32> boundaries;
    std::vector<u8> flags = {1, 1, 1, 1, 1};
    std::vector<f32> values = {};
  } cases[] = {
      {"20 + 20 beats 54 and 4 x 20", {4, 1, 0, 0}, cross, {0, 2, 4}},
      {"one piece at most", {1, 1, 0, 0}, cross, {0, 1, 2, 3, 4}},
      {"none", {0, 1, 0, 0}, cross, {4}},
      {"one segment, split at its gap", {4, 0.1f, 0, 0}, cross, {0, 2, 4}},
      {"only at a flag", {4, 0.1f, 0, 0}, cross, {0, 4}, {1, 1, 0, 1, 1}},
      {"cheap single pieces", {4, 1, 0, 0}, cross, {0, 1, 2, 4}, {1, 1, 1, 1, 1}, {0.4f, 0.4f, 1, 1}},
      {"several end at flags", {4, 1, 0, 0}, cross, {0, 2, 3, 4}, {1, 1, 1, 1, 0}, {1, 1, 1, 1}},
      {"an overlap of 10", {4, 1, 0.1f, 0}, overlapping, {0, 2}},
      {"is below 11", {4, 1, 0.11f, 0}, overlapping, {0, 1, 2}},
      {"or a quarter of the way to 44", {4, 1, 0, 0.44f}, overlapping, {0, 1, 2}, {1, 1, 1}, {0.75f, 1}},
      {"a tail under the next piece", {4, 0.1f, 0, 0}, {{{0, 0}, {10, 0}, {90, 100}}, {{50, 0}, {60, 100}}}, {0, 1, 2}},
      {"at three quarters of its height it reaches 65.8",
       {4, 0.1f, 0, 0},
       {{{0, 0}, {90, 75}}, {{65, 0}, {70, 100}}},
       {0, 2}},
      {"and no farther", {4, 0.1f, 0, 0}, {{{0, 0}, {90, 75}}, {{66, 0}, {70, 100}}}, {0, 1, 2}},
      {"a ring begins a segment", {4, 0.1f, 0, 0}, {bar(20, 40, 30), ring, bar(20, 40, 90)}, {0, 1, 3}},
      {"an upright line", {4, 1, 0, 0}, {Pen(0.1f).go(0, 1, 998)}, {0, 1}},
  };
  for (const auto& [what, parameters, pieces, expected, flags, values] : cases) {
    view = create<ScriptedInkView>(ctx);
    view->addGroup(ctx, pieces, -1);
    forEachFailingAllocation(engine, [&] {
      // The model is made inside the repeated body, so its own creation is among the allocations
      // that fail, and a null model counts as a failed try.
      Owned<StrokeSegmentModel> model = create<StrokeSegmentModel>(ctx, parameters);
      if (!model) return false;
      const bool done = model->segmentPieces(ctx, view->ink, 100, flags, values);
      std::vector<u32> boundaries;
      // The loop reads boundary 0 even when there are no segments, as in the row "none". A failed
      // call is expected to yield an empty list, for which the count has to be negative, hence the
      // signed index.
      for (i32 i = 0; i <= model->getSegmentCount(ctx); i++)
        boundaries.push_back(model->getSegmentBoundary(ctx, u32(i)));
      EXPECT_EQ(boundaries, done ? expected : std::vector<u32>{}) << what;
      return done;
    });
  }

  // give hands the ownership over to the engine, which keeps the object while it is saved and
  // loaded.
  host::Object stored =
      engine.adopt(create<StrokeSegmentModel>(ctx, StrokeSegmentModel::Parameters{4, 1, 2, 3}).give());
  EXPECT_EQ(engine.save(stored)->size(), 16u + 13);
  sweepStoredForm(engine, stored, [&](host::Object& loaded) {
    // view still holds the ink of the last row, one upright line. It is a single piece, so two
    // flags are enough.
    EXPECT_TRUE(loaded.as<StrokeSegmentModel>()->segmentPieces(ctx, view->ink, 100, std::vector<u8>{1, 1}, {}));
  });
}

// ---- all of them ----

/// Strokes that curl, jump or stand still. Some have no point or just one.
Strokes scribble(std::mt19937& random) {
  // The remainder is taken straight from the generator, whose numbers the standard fixes, while
  // those of the library's distributions may differ between platforms. end must not be 0.
  const auto below = [&](u32 end) { return u32(random() % end); };
  // Gives whole numbers from -reach to reach, both included: reach 1 has the three values -1, 0
  // and 1.
  const auto within = [&](u32 reach) { return f32(below(2 * reach + 1)) - f32(reach); };
  Strokes strokes(1 + below(4));
  for (ScriptedStroke& stroke : strokes) {
    Point<f32> at{within(200) / 2, within(100)}, step{3, 0};
    // Style 0 takes tiny steps that may be (0, 0), and style 1 jumps by up to 30 each way. The
    // other two keep 0.8 of the last step, which makes the line curl. Their drift of 0.3 to the
    // right settles at 0.3 / 0.2 = 1.5 per step on average.
    const u32 style = below(4);
    // One stroke in five gets 0 to 2 points. The others get up to 149, and may be empty too.
    for (u32 left = below(5) == 0 ? below(3) : below(150); left > 0; left--) {
      stroke.push_back(at);
      step = style == 0   ? Point{within(1), within(1)}
             : style == 1 ? Point{within(30), within(30)}
                          : Point{0.8f * step.x + within(3) + 0.3f, 0.8f * step.y + within(3)};
      at = {at.x + step.x, at.y + step.y};
    }
  }
  return strokes;
}

// The seed is fixed, so a failing round can be repeated, and the loop ends with the first round
// that fails. Within a round the recutter comes last because it changes the ink, and the other
// cutters need the strokes as they were drawn.
TEST_F(CuttersTest, PiecesCoverRandomInk) {
  std::mt19937 random(11);
  TurningPointCutter turningPoints;
  SliceCutter slices;
  Recutter recutter;
  for (u32 round = 0; round < 300 && !HasFailure(); round++) {
    SCOPED_TRACE(round);
    const InkSegment group = write(scribble(random), 30);
    const bool loose = round % 2;  // nothing keeps cuts apart

    KeyPointParameters keyPoints = keyPointSettings;
    // The seven one-byte fields from here on are cleared together. loopTopDepth comes right behind
    // them and keeps its value, so the count must follow any change to these fields.
    if (loose) std::memset(&keyPoints.minFromStrokeStart, 0, 7);
    Owned<KeyPointTable> table = create<KeyPointTable>(ctx, keyPoints);
    ASSERT_TRUE(table->buildKeyPoints(ctx, view->ink, group.firstStroke, group.lastStroke));
    // Neighbouring pieces share the point of the cut, so each one begins on the last point of the
    // piece before.
    expectCover(piecesOf(*table), 1);

    ASSERT_TRUE(turningPoints.cut(ctx, turningPointSettings, view->ink, group.firstStroke, group.lastStroke, 100));
    expectCover(piecesOf(turningPoints.cuts()), 1);

    // The result is not checked, because a scribble may have no points at all. There are no slices
    // then, and expectCover is content with no pieces.
    slices.cut(ctx, view->ink, group.firstStroke, group.lastStroke);
    Pieces sliced;
    for (const Pieces& slice : slicesOf(slices)) {
      EXPECT_FALSE(slice.empty());
      sliced.insert(sliced.end(), slice.begin(), slice.end());
    }
    // Slices follow the columns, so a stroke that comes back has its pieces scattered over them.
    // Sorting puts them in order of stroke and first point, as expectCover needs.
    std::ranges::sort(sliced);
    // Slices divide the points among them, so here a piece begins one point after the last of the
    // piece before.
    expectCover(sliced, 0);

    RecutParameters recutting = recutSettings;
    if (loose)
      recutting.runMinLength = recutting.runSplitLength = recutting.minPieceLength = recutting.endZoneLength = 0;
    // The copy takes in the neighbouring groups, so the check below also shows that their points
    // are unchanged.
    const std::vector<Point<f32>> old(view->ink.points.begin(), view->ink.points.end());
    ASSERT_TRUE(recut(recutter, recutting));
    expectCover(piecesOf(recutter.cuts()), 1);
    // Every old point is still there, followed by the new ones that lie on its step.
    u32 next = 0;
    for (u32 at = 0; at < view->ink.points.count(); at++) {
      const Point<f32> point = view->ink.points[at];
      // origins names the old point at which a point's step begins. If it equals next, this is
      // that old point itself and must be exactly the same. An added point still carries the
      // number of the old one just passed.
      if (view->origins[at] == next) {
        ASSERT_EQ(point, old[next++]);
      } else {
        ASSERT_EQ(view->origins[at], next - 1);
        // An added point is rounded and may lie slightly off its step, so a small box around it is
        // compared with the box of the step.
        const Box near{point.x - 0.001f, point.y - 0.001f, point.x + 0.001f, point.y + 0.001f};
        // at throws if an added point follows the last old one, where there is no step it could
        // lie on.
        ASSERT_TRUE(boxesMeet(near, boxOfStep(old[next - 1], old.at(next))));
      }
    }
    // If an old point had been lost, next would have stopped there.
    ASSERT_EQ(next, old.size());
  }
}

TEST_F(CuttersTest, AFailedAllocationLeavesNoCutsAndTheOldInk) {
  const Strokes strokes = {drawJ().down(10).go(5, 0, 9).down(10), drawL(Pen(300, 100))};
  // The ink is drawn once, outside the repeated bodies, so each try finds what the one before left
  // behind.
  write(strokes);
  forEachFailingAllocation(engine, [&] {
    Owned<KeyPointTable> table = create<KeyPointTable>(ctx, keyPointSettings);
    const bool done = table && table->buildKeyPoints(ctx, view->ink, 1, 2);
    // After a failed build the table must report no segments, so a caller can't take half a result
    // for a whole one. A table that could not be created counts as a failure as well.
    EXPECT_EQ(table && table->segmentCount(ctx) > 0, done);
    return done;
  });
  forEachFailingAllocation(engine, [&] {
    // A new cutter for each try has no memory left from the last one, so its allocations are made,
    // and can fail, again.
    TurningPointCutter cutter;
    const bool done = cutter.cut(ctx, turningPointSettings, view->ink, 1, 2, 100);
    EXPECT_EQ(cutter.cuts().empty(), !done);
    return done;
  });
  forEachFailingAllocation(engine, [&] {
    SliceCutter cutter;
    const bool done = cutter.cut(ctx, view->ink, 1, 2);
    EXPECT_EQ(cutter.sliceCount() > 0, done);
    return done;
  });
  const u32 before = view->ink.points.count();
  forEachFailingAllocation(engine, [&] {
    Recutter cutter;
    const bool done = recut(cutter, recutSettings);
    EXPECT_EQ(cutter.cuts().empty(), !done);
    // A failed try has to leave the old number of points, or the next one would start from longer
    // strokes and miss the sum. The 5 agrees with the rows above: two points for each of the two
    // loops and one for the straight run.
    EXPECT_EQ(view->ink.points.count(), done ? before + 5 : before);
    return done;
  });
}

}  // namespace
}  // namespace tavorine
