/*
 * Checks the numbers that drawn strokes yield at three stages: shapes fitted to a set of paths,
 * strokes joined or cut into a wanted number of groups, and the 16-bit vector written for the
 * subsets of those groups. fit() and grouped() build a fresh object for each call, while setup()
 * and features() share the fixture's analyzer, so one setup stays in force until the next. Many
 * expected values are closed formulas over ink with whole lengths, such as 3-4-5 triangles, and
 * the scribble test pins the rest with a checksum.
 */
#include "engines/drawn_ink.h"
#include "engines/shapes/stroke_group_analyzer.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

// Wrap is about 0.637 and serves as an angle in the rising line and the ellipse arcs. Exact is the
// tolerance for results that follow from a closed formula.
constexpr f64 Pi = std::numbers::pi, Wrap = 2 / Pi, Exact = 1e-5;
using Path = Strokes::value_type;

struct Shapes : testing::Test {
  /// As part of an ink of 300 by 400.
  SubsetRecord fit(const Strokes& strokes, InkExtent extent = {300, 400, 500}) {
    const std::vector<PointRun> paths(strokes.begin(), strokes.end());
    std::vector<u8> all(paths.size());
    // Selects each path by its index, so the record describes the whole ink. The indices are
    // bytes, which limits one call to 256 paths.
    std::iota(all.begin(), all.end(), 0);
    ShapeFitter fitter;
    EXPECT_TRUE(fitter.setPaths(ctx, paths, extent));
    return fitter.fitShapes(ctx, all);
  }
  Strokes grouped(const Strokes& strokes, u32 count) {
    StrokeGroups groups;
    EXPECT_TRUE(groups.form(ctx, inkOf(ctx, strokes), count));
    Strokes result;
    // Copied into plain Strokes so that the result outlives the local grouping and compares with
    // ==.
    for (const PointRun group : groups.groups()) result.emplace_back(group.begin(), group.end());
    return result;
  }
  // Takes the group count before the point count, the reverse of the analyzer's order, so that the
  // point count can default to 60.
  bool setup(u16 flags, u32 mask, i16 groupCount, i32 pointCount = 60) {
    return analyzer.setupStrokeGroupAnalyzer(ctx, flags, mask, pointCount, groupCount, 1);
  }
  std::vector<i16> features(const Strokes& strokes, const i16* lows = nullptr, const i16* highs = nullptr) {
    const PointSequenceList ink = inkOf(ctx, strokes);
    EXPECT_TRUE(analyzer.computeGroupGeometry(ctx, &ink, 0, i32(ink.count())));
    // The filler 7777 lies outside -1024 to 1024, so without bounds an entry that was not written
    // stands out.
    std::vector<i16> vector(size_t(analyzer.groupFeatureCount()), 7777);
    analyzer.writeGroupFeatures(lows, highs, vector.data());
    return vector;
  }

  TestEngine engine;
  Context& ctx = engine.ctx;
  StrokeGroupAnalyzer analyzer;
};

/// Of an ellipse around (2500, 2000) with half axes 2000 and 1000.
Path arcOf(f64 tilt, f64 from, f64 to) {
  Path path;
  for (int i = 0; i <= 60; i++) {
    // t is the parameter of the ellipse, not the polar angle: 0 is the end of the long half axis
    // and pi / 2 that of the short one. The tilt is applied afterwards, and rounding to whole
    // coordinates is why the arc tests need wider tolerances than Exact.
    const f64 t = from + (to - from) * i / 60, x = 2000 * std::cos(t), y = 1000 * std::sin(t);
    path.push_back({roundTo<i16>(2500 + x * std::cos(tilt) - y * std::sin(tilt)),
                    roundTo<i16>(2000 + x * std::sin(tilt) + y * std::cos(tilt))});
  }
  return path;
}
// Puts the centre (2500, 2000) at 0.5 of the width and 0.25 of the height.
constexpr InkExtent AroundArcs = {5000, 8000, 10000};

// ---- fits ----

TEST_F(Shapes, LinePaysForGapsAndSpread) {
  // The centroid is weighted by length, not by points. The pieces are 50 and 100 long with middles
  // at x = 45 and 90, which gives (45 x 50 + 90 x 100) / 150 = 75, where the mean of the three
  // points would be 70. A lone line leaves both reaches at 2, the value for lines that do not
  // meet.
  const SubsetRecord straight = fit({{{30, 40}, {60, 80}, {120, 160}}});
  EXPECT_NEAR(straight.lineQuality, 1, Exact);
  EXPECT_NEAR(straight.lineOrientation, 0.6 * 0.6 - 0.8 * 0.8, Exact);
  EXPECT_NEAR(straight.lineLength, 150 / 500.0, Exact);
  EXPECT_NEAR(straight.centroidX, 75 / 300.0, Exact);
  EXPECT_NEAR(straight.centroidY, 100 / 400.0, Exact);
  EXPECT_NEAR(straight.boxWidth, 90 / 300.0, Exact);
  EXPECT_NEAR(straight.boxHeight, 120 / 400.0, Exact);
  EXPECT_TRUE(straight.twoLineQuality == 0 && straight.firstLineReach == 2 && straight.secondLineReach == 2);

  // A third of the section is bare; all ink lies 5 off the axis.
  EXPECT_NEAR(fit({{{0, 0}, {100, 0}}, {{200, 0}, {300, 0}}}).lineQuality, 1 / (1 + 8 * 14.1 / 9), Exact);
  // Spread counts as squared distance over squared section length: 25 / 100^2, weighted by 8 x
  // 725, makes 14.5, so the quality drops to 1 / 15.5, about 0.065.
  EXPECT_NEAR(fit({{{0, 0}, {100, 0}}, {{0, 10}, {100, 10}}}).lineQuality, 1 / (1 + 8 * 725 * 25 / 1e4), Exact);
}

// The stroke's angle atan2(-4, 3) is about -0.927, and the expected axis lies Wrap further on, at
// about -0.291. The 200 long stroke covers 200 x cos(0.637), about 161, of that axis, hence a
// length of 0.32 instead of 0.4. The falling line of the test before has a positive angle and is
// not turned.
TEST_F(Shapes, RisingLineIsTurnedByTheOddWrap) {
  const SubsetRecord rising = fit({{{0, 160}, {120, 0}}});
  EXPECT_NEAR(rising.lineOrientation, std::cos(2 * (std::atan2(-4, 3) + Wrap)), Exact);
  EXPECT_NEAR(rising.lineLength, 200 * std::cos(Wrap) / 500, Exact);
  // Seen on the true axis the section leaves sin^2 of the stroke out.
  EXPECT_NEAR(rising.lineQuality, 1 / (1 + 8 * 14.1 * std::pow(std::sin(Wrap), 4) / std::pow(std::cos(Wrap), 2)),
              Exact);
}

// The flatter line counts as the first and gives the orientation, the cosine of twice its angle. A
// reach tells where the lines cross: 0 in the middle of a line, 1 at its end, 0.5 a quarter along,
// and 2 when they are parallel.
TEST_F(Shapes, PairOfLinesComesBack) {
  const SubsetRecord corner = fit({{{30, 40}, {0, 0}, {100, 0}}});
  EXPECT_NEAR(corner.twoLineQuality, 1, Exact);
  EXPECT_NEAR(corner.twoLineOrientation, 1, Exact);
  EXPECT_NEAR(corner.twoLineCosine, 0.6, Exact);
  // The sign tells which line is longer: 4 for a flatter leg of 100 against 50, and -4 in the
  // cross below, where the flatter line has 100 and the steeper one 200.
  EXPECT_NEAR(corner.twoLineLengthRatio, 4, Exact);
  EXPECT_NEAR(corner.firstLineReach, 1, Exact);
  EXPECT_NEAR(corner.secondLineReach, 1, Exact);
  EXPECT_EQ(corner.triangleQuality, 0);

  // They cross at (80, 60): in the middle of the flatter one, a quarter along the steeper one.
  const SubsetRecord cross = fit({{{50, 20}, {170, 180}}, {{40, 30}, {120, 90}}});
  EXPECT_NEAR(cross.twoLineOrientation, 0.8 * 0.8 - 0.6 * 0.6, Exact);
  EXPECT_NEAR(cross.twoLineLengthRatio, -4, Exact);
  EXPECT_NEAR(cross.firstLineReach, 0, Exact);
  EXPECT_NEAR(cross.secondLineReach, 0.5, Exact);

  const SubsetRecord parallel = fit({{{0, 0}, {30, 0}}, {{0, 60}, {300, 60}}});
  EXPECT_TRUE(parallel.firstLineReach == 2 && parallel.secondLineReach == 2 && parallel.twoLineCosine == 1);
  // Lengths of 30 and 300 run into the bound of 10. Both lines are equally flat, so the test
  // leaves open which is the first and ignores the sign.
  EXPECT_EQ(std::fabs(parallel.twoLineLengthRatio), 10);

  // The two dashes merge, and a third of their section is bare.
  EXPECT_NEAR(fit({{{0, 0}, {30, 0}}, {{0, 60}, {90, 180}}, {{60, 0}, {90, 0}}}).twoLineQuality,
              1 / (1 + 0.5 * 14.1 / 9), Exact);
}

// The diagonal is the 500 of the extent, not that of the stroke, so the limit is 10. The middle
// point lies 9 and then 10 off the chord, and the limit itself already makes a corner.
TEST_F(Shapes, BendsBelowAFiftiethOfTheDiagonalMakeNoCorner) {
  EXPECT_EQ(fit({{{0, 0}, {100, 9}, {200, 0}}}).twoLineQuality, 0);
  EXPECT_GT(fit({{{0, 0}, {100, 10}, {200, 0}}}).twoLineQuality, 0);
}

// The extra point at (150, 0) lies on a side and must not count as a corner. With 60 of 300
// missing, the gap costs 14.1 x (1/5)^2, averaged over three sides: 0.188, so a quality of about
// 0.84.
TEST_F(Shapes, TriangleComesBack) {
  const SubsetRecord closed = fit({{{0, 0}, {150, 0}, {300, 0}, {90, 200}, {0, 0}}});
  EXPECT_NEAR(closed.triangleQuality, 1, Exact);
  EXPECT_EQ(closed.quadParallelMin, 0);
  // A fifth of one side is missing.
  EXPECT_NEAR(fit({{{60, 0}, {300, 0}, {90, 200}, {0, 0}}}).triangleQuality, 1 / (1 + 14.1 / 25 / 3), Exact);
  // Three sides of a rectangle: two of them are parallel and never meet, so they close no
  // triangle.
  EXPECT_EQ(fit({{{0, 0}, {90, 0}}, {{0, 60}, {90, 60}}, {{0, 0}, {0, 60}}}).triangleQuality, 0);
}

TEST_F(Shapes, QuadrilateralsComeBackWhateverTheOrderOfTheirSides) {
  const struct {
    Path corners;
    // The parallel values are the smaller and the product of the cosines between opposite sides.
    // In the last case the pairs give 0.6 and 0.8, hence 0.6 and 0.48. Slant lowers squareness by
    // the cosine of the corner: 20 / hypot(20, 100) is 0.196 and still passes, while 22 /
    // hypot(22, 100) is 0.215 and gives 0.
    f64 parallelMin, parallelProduct, squareness, aspect;
  } cases[] = {
      {{{0, 0}, {200, 0}, {200, 100}, {0, 100}}, 1, 1, 1, 0.5},
      {{{30, 0}, {190, 120}, {160, 160}, {0, 40}}, 1, 1, 1, 0.25},
      {{{0, 0}, {100, 0}, {100, 100}, {0, 100}}, 1, 1, 1, 1},
      {{{100, 0}, {200, 100}, {100, 200}, {0, 100}}, 1, 1, 0, 0},  // a diamond
      {{{0, 0}, {200, 0}, {222, 100}, {22, 100}}, 1, 1, 0, 0},     // too slanted
      {{{0, 0}, {200, 0}, {220, 100}, {20, 100}}, 1, 1, 1 - 20 / std::hypot(20, 100), 0.5},
      {{{0, 0}, {200, 0}, {125, 100}, {0, 100}}, 0.8, 0.8, 0, 0},
      {{{0, 0}, {300, 0}, {120, 240}, {0, 80}}, 0.6, 0.48, 0, 0},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(&expected - cases);
    // Must start sorted, for next_permutation stops after the last order; this way the loop tries
    // 24 orders of the sides.
    size_t order[] = {0, 1, 2, 3};
    do {
      Strokes sides;
      for (const size_t k : order) sides.push_back({expected.corners[k], expected.corners[(k + 1) % 4]});
      const SubsetRecord record = fit(sides);
      ASSERT_NEAR(record.quadParallelMin, expected.parallelMin, Exact);
      ASSERT_NEAR(record.quadParallelProduct, expected.parallelProduct, Exact);
      ASSERT_NEAR(record.rectangleSquareness, expected.squareness, Exact);
      // The slanted case is no true rectangle, so its aspect is checked more loosely.
      ASSERT_NEAR(record.rectangleAspect, expected.aspect, expected.squareness == 1 ? Exact : 0.02);
    } while (std::next_permutation(order, order + 4));
  }
  // Begun in the middle of a side: five pieces, of which the first and the last merge.
  EXPECT_NEAR(fit({{{80, 0}, {200, 0}, {200, 100}, {0, 100}, {0, 0}, {80, 0}}}).rectangleAspect, 0.5, Exact);
}

// Unlike a line's, the ellipse's orientation is the cosine of the plain angle. In the arc from 2
// to 2 pi - 2 the end becomes -2, and the seventh Wrap added is the first to pass the start: -2 +
// 7 x 0.637 = 2.456, a sweep of 0.456.
TEST_F(Shapes, EllipseComesBack) {
  const SubsetRecord half = fit({arcOf(0.5, -Pi / 2, Pi / 2)}, AroundArcs);
  EXPECT_NEAR(half.ellipseAxisRatio, 0.5, 1e-3);
  EXPECT_NEAR(half.ellipseCenterX, 0.5, 1e-3);
  EXPECT_NEAR(half.ellipseCenterY, 0.25, 1e-3);
  EXPECT_NEAR(half.ellipseOrientation, std::cos(0.5), 1e-3);
  EXPECT_NEAR(half.ellipseQuality, 1 / 1.999, Exact);  // the error of a close fit stops at 1
  // The extent is the sine of a quarter of the sweep, so half a turn gives sin(pi / 4), about
  // 0.707.
  EXPECT_NEAR(half.arcExtent, std::sin(Pi / 4), 0.01);
  // The middle of the arc lies 2000 from the centre along the tilted long axis, which is 0.2 of
  // the diagonal 10000.
  EXPECT_NEAR(half.arcBulgeX, 0.2 * std::cos(0.5), 0.005);
  EXPECT_NEAR(half.arcBulgeY, 0.2 * std::sin(0.5), 0.005);

  // A ring that is open only where the parameters wrap around counts as closed.
  EXPECT_NEAR(fit({arcOf(0.5, -3.05, 3.05)}, AroundArcs).arcExtent, std::sin(Wrap / 4), Exact);
  // An arc over that place: the end is snapped back to -2, then raised until it passes the start.
  EXPECT_NEAR(fit({arcOf(0.5, 2, 2 * Pi - 2)}, AroundArcs).arcExtent, std::sin((7 * Wrap - 4) / 4), 0.01);
  // 2500 / 2000 would be 1.25, so the value is held at 1.
  EXPECT_EQ(fit({arcOf(0, -1, 1)}, {2000, 1000, 1}).ellipseCenterX, 1);
}

// Five points leave the ellipse fields at their defaults, quality 0 and bulge -1, and the sixth
// makes a fit possible. Seven points on one line still give none.
TEST_F(Shapes, EllipseNeedsSixPointsOffALine) {
  Path path = {{0, 50}, {30, 0}, {100, 4}, {130, 50}, {90, 100}};
  EXPECT_TRUE(fit({path}).ellipseQuality == 0 && fit({path}).arcBulgeX == -1 && fit({path}).arcBulgeY == -1);
  path.push_back({20, 90});
  EXPECT_GT(fit({path}).ellipseQuality, 0);
  EXPECT_EQ(fit({{{0, 5}, {1, 5}, {2, 5}, {3, 5}, {4, 5}, {5, 5}, {6, 5}}}).ellipseQuality, 0);

  // Dots make an ellipse but no line.
  Strokes dots;
  for (const Point<i16> point : path) dots.push_back({point});
  // The ellipse is fitted to the points whatever strokes they belong to, so both ratios are equal
  // to the last bit. The centroid needs length, which dots lack, and stays 0.
  EXPECT_TRUE(fit(dots).ellipseAxisRatio == fit({path}).ellipseAxisRatio && fit(dots).centroidX == 0);
}

// ---- groups ----

TEST_F(Shapes, StrokesAreJoinedAtTheShortestJumps) {
  const Path a = {{0, 0}, {10, 0}}, b = {{20, 0}, {30, 0}};
  EXPECT_EQ(grouped({a, b, {{39, 0}}}, 2), (Strokes{a, {{20, 0}, {30, 0}, {39, 0}}}));
  EXPECT_EQ(grouped({a, b, {{40, 0}}}, 2), (Strokes{{{0, 0}, {10, 0}, {20, 0}, {30, 0}}, {{40, 0}}}));
  EXPECT_EQ(grouped({a, {{10, 0}, {10, 5}}}, 1), (Strokes{{{0, 0}, {10, 0}, {10, 5}}}));
  EXPECT_EQ(grouped({a, b}, 2), (Strokes{a, b}));
}

// The point of the cut belongs to both parts. With one cut to make, it falls on the zigzag's
// corner at (20, 60) and spares the shallow stroke. A straight stroke is cut in its middle, and
// groups that no stroke can fill stay empty.
TEST_F(Shapes, StrokesAreCutAtTheirSharpestCorners) {
  const Path zigzag = {{0, 0}, {10, 30}, {20, 60}, {30, 30}, {40, 0}, {50, 10}, {60, 20}};
  EXPECT_EQ(grouped({zigzag}, 3),
            (Strokes{{{0, 0}, {10, 30}, {20, 60}}, {{20, 60}, {30, 30}, {40, 0}}, {{40, 0}, {50, 10}, {60, 20}}}));
  const Path shallow = {{0, 0}, {5, 1}, {10, 0}};
  EXPECT_EQ(grouped({shallow, zigzag}, 3)[1], (Path{{0, 0}, {10, 30}, {20, 60}}));
  EXPECT_EQ(grouped({{{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}}}, 2)[0], (Path{{0, 0}, {1, 0}, {2, 0}}));
  EXPECT_EQ(grouped({shallow}, 4), (Strokes{{{0, 0}, {5, 1}}, {{5, 1}, {10, 0}}, {}, {}}));
}

// ---- the vector ----

/// Resampling scales them by 4. Their centroids lie at 1/8, 1/2 and 7/8 of the width.
const Strokes threeDashes = {{{0, 0}, {16, 0}}, {{24, 8}, {40, 8}}, {{48, 32}, {64, 32}}};
constexpr u32 CentroidX = 1;

// Three groups have 2^3 - 1 = 7 subsets, and the constant 1024 comes first. A share s becomes 2048
// s - 1024, so 1/8 gives -768. Groups 0 and 1 together have their centroid at 20 / 64, hence -384.
TEST_F(Shapes, SubsetsComeBySizeThenInOrder) {
  ASSERT_TRUE(setup(StrokeGroupAnalyzer::StrokeOrder, CentroidX, 3, 12));
  for (int run = 0; run < 2; run++) {
    EXPECT_EQ(features(threeDashes), (std::vector<i16>{1024, -768, 0, 768, -384, 0, 384, 0}));
  }
  // The generator's first two orders are 0 1 2 and 0 2 1.
  ASSERT_TRUE(setup(StrokeGroupAnalyzer::RandomOrder, CentroidX, 3, 12));
  EXPECT_EQ(features(threeDashes), (std::vector<i16>{1024, -768, 0, 768, -384, 0, 384, 0}));
  // A random order is drawn anew for each call. With 0 2 1 the pairs come as {0, 2}, {0, 1} and
  // {2, 1}.
  EXPECT_EQ(features(threeDashes), (std::vector<i16>{1024, -768, 768, 0, 0, -384, 384, 0}));
}

TEST_F(Shapes, EachBitOfTheMaskGivesItsValueInItsRange) {
  using R = SubsetRecord;
  const struct {
    // The rows stand in the order in which the values are written, which is not the order of their
    // bits; the index k below relies on it.
    u32 bit;
    f32 R::*value;
    f64 low = 0, high = 1;
  } table[] = {{0, &R::centroidX},
               {1, &R::centroidY},
               {13, &R::boxWidth},
               {14, &R::boxHeight},
               {2, &R::lineQuality},
               {3, &R::lineOrientation, -1},
               {4, &R::lineLength},
               {5, &R::triangleQuality},
               {21, &R::quadParallelMin},
               {22, &R::quadParallelProduct},
               {23, &R::rectangleSquareness},
               {15, &R::rectangleAspect},
               {24, &R::ellipseQuality},
               {25, &R::ellipseCenterX},
               {26, &R::ellipseCenterY},
               {27, &R::ellipseAxisRatio},
               {28, &R::ellipseOrientation},
               {30, &R::arcBulgeX, -1},
               {31, &R::arcBulgeY, -1},
               {29, &R::arcExtent},
               {16, &R::twoLineQuality},
               {17, &R::twoLineCosine, -1},
               {18, &R::firstLineReach, 0, 2},
               {19, &R::secondLineReach, 0, 2},
               {6, &R::twoLineOrientation, -1},
               {20, &R::twoLineLengthRatio, -10, 10}};
  const Strokes frame = {{{0, 5}, {200, 0}, {210, 110}}, {{200, 110}, {12, 100}, {3, 20}}};
  ASSERT_TRUE(setup(1, StrokeGroupAnalyzer::AllValues, 2));
  const std::vector<i16> all = features(frame);
  ASSERT_EQ(all.size(), 1u + 3 * 26);
  // Makes sure that the frame is seen as a rectangle, or those rows would compare mere zeros.
  EXPECT_GT(analyzer.records()[2].rectangleAspect, 0);
  for (size_t k = 0; k < 26; k++) {
    ASSERT_TRUE(setup(1, 1u << table[k].bit, 2));
    const std::vector<i16> one = features(frame);
    for (size_t i = 0; i < 3; i++) {
      const f64 share = (analyzer.records()[i].*table[k].value - table[k].low) / (table[k].high - table[k].low);
      EXPECT_NEAR(one[1 + i], std::clamp(share, 0.0, 1.0) * 2048 - 1024, 1) << k;
      // A value asked for alone must equal its place in the full vector, where each subset takes
      // 26 entries in a row behind the constant.
      EXPECT_EQ(one[1 + i], all[1 + 26 * i + k]) << k;
    }
  }
}

TEST_F(Shapes, BoundsStretchAllButTheConstant) {
  ASSERT_TRUE(setup(1, CentroidX, 3, 12));
  // An entry v becomes (v - low) x 2048 / (high - low) - 1024. Equal bounds give 0. For 0 between
  // -1 and 2 a third of 2048 is cut to 682, hence -342. Results beyond 16 bits stop at their
  // limits, as for -384 between 0 and 1.
  const i16 lows[] = {0, -768, 5, 0, 0, -1, 0, -1000}, highs[] = {9, 0, 5, 768, 1, 2, 1, 1000};
  EXPECT_EQ(features(threeDashes, lows, highs), (std::vector<i16>{1024, -1024, 0, 1024, -32768, -342, 32767, 0}));
  EXPECT_EQ(features(threeDashes, lows, nullptr)[1], -768);
}

TEST_F(Shapes, SetupAndEmptyInk) {
  ASSERT_TRUE(setup(0x10, ~0u, -5));
  EXPECT_EQ(features(circle), std::vector<i16>{1024});
  // Bit 7 stands for no value, yet it takes an entry, which is written as 0.
  ASSERT_TRUE(setup(1, 0x80 | CentroidX, 1));
  EXPECT_EQ(features({{{0, 0}, {64, 0}}}), (std::vector<i16>{1024, 0, 0}));
  // With these flags the record keeps its defaults: centroid 0, bulge -1 and reach 2, which scale
  // to -1024, -1024 and 1024.
  ASSERT_TRUE(setup(4, 0x40040001, 1));
  EXPECT_EQ(features(circle), (std::vector<i16>{1024, -1024, -1024, 1024}));

  ASSERT_TRUE(setup(1, ~0u, 3));
  for (const Strokes& strokes : {Strokes{}, Strokes{{}, {}}, Strokes{{{7, 7}, {7, 7}}, {}, {{-32768, 32767}}}}) {
    // Fills the records first, so that results left over from earlier ink would show.
    features(circle);
    features(strokes);
    for (const SubsetRecord& record : analyzer.records()) EXPECT_EQ(record, SubsetRecord{});
  }
  const PointSequenceList ink = inkOf(ctx, circle);
  // The circle is a single stroke, so a range of two runs past the end; a negative start is
  // refused too.
  EXPECT_FALSE(analyzer.computeGroupGeometry(ctx, &ink, 0, 2));
  EXPECT_FALSE(analyzer.computeGroupGeometry(ctx, &ink, -1, 1));

  // Ten groups with 32 bits make 1023 x 32 + 1 = 32737 entries and are accepted. Eleven with 26
  // values would make 2047 x 26 + 1 = 53223 and are refused.
  EXPECT_TRUE(setup(1, ~0u, 10) && analyzer.groupFeatureCount() == 1023 * 32 + 1);
  EXPECT_FALSE(setup(1, StrokeGroupAnalyzer::AllValues, 11) || setup(1, 0, 32) || setup(1, 1, 0) || setup(1, 1, 2, 0));
  EXPECT_FALSE(analyzer.setupStrokeGroupAnalyzer(ctx, 1, 1, 60, 2, 3));
  // After a refused setup the analyzer can still be run, but yields the constant alone.
  EXPECT_EQ(features(circle), std::vector<i16>{1024});
}

TEST_F(Shapes, ScribblesGiveTheSameNumbersOnEveryProcessor) {
  // The standard fixes the sequence of mt19937, so the seed gives the same numbers everywhere. A
  // change in the order of draws or in rounding anywhere in the chain alters the checksum below.
  std::mt19937 random(5);
  u64 checksum = 0;
  for (int i = 0; i < 40; i++) {
    ASSERT_TRUE(setup(u16(1 + i % 2), StrokeGroupAnalyzer::AllValues, i16(1 + i % 4), 30));
    const std::vector<i16> vector = features(scribble(random, i % 3 == 0 ? 32767 : i % 3 == 1 ? 300 : 3));
    EXPECT_TRUE(std::ranges::all_of(vector, [](i16 value) { return value >= -1024 && value <= 1024; }));
    checksum = mixed(checksum, vector);
  }
  EXPECT_EQ(checksum, 13587034241175544589u);
}

TEST_F(Shapes, AnalyzerSurvivesFailingAllocationsAndThenNeedsNone) {
  const PointSequenceList ink = inkOf(ctx, circle);
  forEachFailingAllocation(engine, [&] {
    LightPart<StrokeGroupAnalyzer> own;
    if (!own.init(ctx) || !own->setupStrokeGroupAnalyzer(ctx, 1, ~0u, 40, 2, 2) ||
        !own->computeGroupGeometry(ctx, &ink, 0, 1)) {
      return false;
    }
    const u64 allocations = engine.allocationCount();
    // A second run over the same ink must manage with the memory of the first.
    EXPECT_TRUE(own->computeGroupGeometry(ctx, &ink, 0, 1));
    EXPECT_EQ(engine.allocationCount(), allocations);
    return true;
  });
}

}  // namespace
}  // namespace tavorine
