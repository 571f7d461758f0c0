/*
 * Covers the geometry helpers for ink: boxes, lines, small numeric tools, and affine transforms of
 * sequences and strided arrays. Most cases are small enough to work out by hand and are compared
 * exactly. Besides results they fix what callers may rely on afterwards, such as outputs left
 * alone on failure and transforms that write to their own source. The sequence transforms also run
 * under failing allocations.
 */
#include "core/ink/geometry.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

TEST(Geometry, Boxes) {
  Box box{0, 0, 4, 4};
  unionBox(box, {2, -1, 6, 3});
  EXPECT_EQ(box, (Box{0, -1, 6, 4}));
  // Boxes that do not meet give an inverted box, here with left 7 and right 6. normalizeBox swaps
  // such sides and makes a real box of it, so a test for emptiness has to come before it.
  intersectBox(box, {7, 0, 9, 2});
  EXPECT_EQ(box, (Box{7, 0, 6, 2}));
  normalizeBox(box);
  EXPECT_EQ(box, (Box{6, 0, 7, 2}));
  const BoxI16 small{0, 0, 10, 10};
  // The bits are 1 for left, 2 for above, 4 for right and 8 for below. Right and bottom edges lie
  // outside: 9 is in the box, 10 is not.
  const std::pair<Point<i16>, u32> sides[] = {{{0, 0}, 0},  {{9, 9}, 0},   {{10, 5}, 4},
                                              {{5, 10}, 8}, {{-1, -1}, 3}, {{11, -1}, 6}};
  for (const auto& [point, code] : sides) EXPECT_EQ(outcode(small, point), code) << point.x << ", " << point.y;
}

TEST(Geometry, LinesAndSegments) {
  const struct {
    // Beyond an end the distance is to that end: (13, 4) is 3 and 4 away from (10, 0), so 25. In
    // the last case both ends coincide, and there is no length to divide by.
    f64 px, py, ax, ay, bx, by, distanceSq;
  } cases[] = {{5, 3, 0, 0, 10, 0, 9}, {-3, 4, 0, 0, 10, 0, 25}, {13, 4, 0, 0, 10, 0, 25}, {3, 4, 0, 0, 0, 0, 25}};
  for (const auto& c : cases) EXPECT_EQ(pointSegmentDistanceSq(c.px, c.py, c.ax, c.ay, c.bx, c.by), c.distanceSq);

  f64 x = 9, y = 9;
  // Lines are given as a, b, c of ax + by + c = 0. These two are parallel, since 1 * 4 - 2 * 2 =
  // 0, and x must keep its old value.
  EXPECT_FALSE(intersectLines(x, y, 1, 2, 3, 2, 4, 5));
  EXPECT_EQ(x, 9);
  EXPECT_TRUE(intersectLines(x, y, 1, 1, -5, 1, -1, 1));  // x + y = 5, x - y = -1
  EXPECT_EQ(x, 2);
  EXPECT_EQ(y, 3);

  // The line runs through (1, 1) in direction (0, 1). The points project to 3 - 1 = 2 and -2 - 1 =
  // -3 along it, which puts the ends at y = 3 and y = -2.
  ProjectionLine line{1, 1, 0, 1};
  extendProjectionRange(line, 7, 3);
  extendProjectionRange(line, -7, -2);
  f64 ax, ay, bx, by;
  projectionRangeEnds(line, ax, ay, bx, by);
  EXPECT_EQ(std::vector({ax, ay, bx, by}), std::vector<f64>({1, -2, 1, 3}));

  TestEngine engine;
  const Moments diagonal{2, 2, 2, 4, 4, 4};  // (0, 0) and (2, 2)
  EXPECT_DOUBLE_EQ(momentOrientation(engine.ctx, diagonal), 0.78539816339744831);
  EXPECT_EQ(momentMeanX(diagonal), 1);
}

TEST(Geometry, Numbers) {
  EXPECT_EQ(factorial(0), 1u);
  EXPECT_EQ(factorial(12), 479001600u);
  EXPECT_EQ(factorial(13), u32(6227020800));
  // Arguments above the limit count as 31. Multiplying on would give 0 for 40, because 40!
  // contains more than 32 factors of two.
  EXPECT_EQ(factorial(40), factorial(31));
  EXPECT_EQ(backwardSpanTriple(2, 100, 3, 4), (SpanTriple{97, 2.25f, 3}));
  EXPECT_EQ(forwardSpanTriple(3, 100, 3, 4), (SpanTriple{103, 2.25f, 3}));

  f64 values[5] = {1, 2, 3};
  u32 ids[5] = {10, 20, 30}, count = 3;
  // An equal value goes behind those already there, so id 21 follows 20. The arrays have two spare
  // places for the two insertions.
  insertSortedByValue(values, ids, count, 21, 2);
  insertSortedByValue(values, ids, count, 0, 0.5);
  EXPECT_EQ(std::vector(ids, ids + count), std::vector<u32>({0, 10, 20, 21, 30}));
  EXPECT_EQ(std::vector(values, values + count), std::vector<f64>({0.5, 1, 2, 2, 3}));

  TestEngine engine;
  DoubleMatrix matrix;
  ASSERT_TRUE(createDoubleMatrix(engine.ctx, matrix, 2, 3));
  zeroDoubleMatrix(matrix);
  matrix(1, 2) = 4;
  EXPECT_EQ(std::vector(matrix.data.begin(), matrix.data.end()), std::vector<f64>({0, 0, 0, 0, 0, 4}));
  // The number of elements must not be computed in 32 bits, where this product wraps to 1. A
  // refused size leaves the old matrix in place.
  EXPECT_FALSE(createDoubleMatrix(engine.ctx, matrix, 0xFFFFFFFF, 0xFFFFFFFF));
  EXPECT_EQ(matrix.rows, 2u);
}

TEST(Geometry, DistinctPoints) {
  TestEngine engine;
  DistinctPoints points;
  // Just the direct predecessor is compared: the second 1 is dropped, with success reported, and
  // the last one is kept.
  for (i16 x : {1, 1, 2, 1}) ASSERT_TRUE(appendDistinctPointI16(engine.ctx, points, x, 5));
  EXPECT_EQ(std::vector(points.begin(), points.end()), (std::vector<Point<i16>>{{1, 5}, {2, 5}, {1, 5}}));
}

TEST(Geometry, TransformsSequencesAlsoInPlace) {
  TestEngine engine;
  // Maps (x, y) to (10 - y, x + 20), so (2, 1) becomes (9, 22).
  const f32 turn[6] = {0, -1, 10, 1, 0, 20};
  const f64 turnD[6] = {0, -1, 10, 1, 0, 20};
  forEachFailingAllocation(engine, [&] {
    WideSequenceList source, target;
    for (f32 x : {1, 2, 3}) {
      if (!openWideSequence(engine.ctx, source)) return false;
      for (f32 y = 0; y < x; y++) {
        if (!appendWidePointF32(engine.ctx, source, x, y)) return false;
      }
    }
    // The range 1 to 3 excludes its end and takes the strokes of two and three points. The
    // transform into target has to come first, because the next one replaces source.
    if (!transformWideSequencesD(engine.ctx, turnD, source, 1, 3, target)) return false;
    if (!transformWideSequences(engine.ctx, turn, source, 1, 3, source)) return false;
    for (const WideSequenceList* list : {&target, &source}) {
      EXPECT_EQ(std::vector(list->ends.begin(), list->ends.end()), std::vector<u32>({2, 5}));
      EXPECT_EQ(std::vector(list->points.begin(), list->points.end()),
                (std::vector<Point<f32>>{{10, 22}, {9, 22}, {10, 23}, {9, 23}, {8, 23}}));
    }
    return transformWideSequences(engine.ctx, turn, source, 0, 0, target) && target.count() == 0;
  });
}

TEST(Geometry, TransformsPointArraysOfAnyStride) {
  TestEngine engine;
  const f32 shift[6] = {1, 0, 100, 0, 1, 200};
  for (i32 from : {1, 2}) {
    for (i32 to : {1, 2}) {
      f32 source[8] = {1, 2, 3, 4, 5, 6, 7, 8}, target[8] = {};
      PointArrayView view;
      EXPECT_EQ(initPointArrayView(view, ElementF32, source, 4 * from, source + 4, 4 * from, ElementF32, target, 4 * to,
                                   target + 4, 4 * to, 2),
                4u);
      // The low half describes the source and the high half the target; 13 stands for coordinates
      // without gaps, 1 for a wider stride.
      EXPECT_EQ(view.flags, (from == 1 ? 13u : 1u) | (to == 1 ? 13u : 1u) << 16);
      ASSERT_TRUE(transformPointArrayView(engine.ctx, shift, view));
      EXPECT_EQ(target[0], 101);
      EXPECT_EQ(target[to], 101 + from);
      EXPECT_EQ(target[4 + to], 205 + from);
    }
  }
  i16 small[2] = {};
  PointArrayView view;
  // Differing element kinds still give a view, but transforming it fails.
  EXPECT_EQ(initPointArrayView(view, ElementF32, small, 2, small, 2, ElementI16, small, 2, small, 2, 1), 2u);
  EXPECT_FALSE(transformPointArrayView(engine.ctx, shift, view));
  EXPECT_EQ(initPointArrayView(view, 5, small, 2, small, 2, 5, small, 2, small, 2, 1), 0u);
  EXPECT_FALSE(transformPointArrayView(engine.ctx, shift, view));
}

}  // namespace
}  // namespace tavorine
