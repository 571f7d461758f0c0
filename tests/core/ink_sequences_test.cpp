/*
 * Checks the two lists of strokes, which keep their points in one array and the end of each stroke
 * in another. The main test applies random operations both to a WideSequenceList and to a plain
 * vector of strokes, and compares the two after each step. Further tests cover strided input,
 * refused arguments and the growth of storage. Failed operations must leave the list as it was, so
 * that the caller can simply try again.
 */
#include "core/ink/ink_sequences.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

using Stroke = std::vector<Point<f32>>;

// Copies the list into separate vectors and checks on the way that the last end equals the number
// of points, so that no points are left over behind the last stroke.
std::vector<Stroke> strokesOf(const WideSequenceList& list) {
  std::vector<Stroke> strokes;
  for (u32 i = 0; i < list.count(); i++) {
    strokes.emplace_back(wideSequenceBegin(list, i), wideSequenceEnd(list, i));
  }
  EXPECT_EQ(list.points.count(), list.ends.empty() ? 0 : list.ends.last());
  return strokes;
}

// Each operation first runs without memory: it fails with nothing changed, or it needed none.
TEST(WideSequenceList, DoesWhatAPlainListOfStrokesDoes) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  WideSequenceList list;
  std::vector<Stroke> model;
  // A fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  const auto below = [&](size_t n) { return u32(random() % n); };
  for (int step = 0; step < 5000; step++) {
    const u32 count = u32(model.size()), i = count ? below(count) : 0;
    Stroke stroke(9);  // an empty one has storage, too
    stroke.resize(below(9));
    for (auto& point : stroke) point = {f32(below(100)), -f32(below(100))};
    // keep may equal the length and to may equal the count, so splitting at the very end and
    // inserting behind the last stroke are covered too.
    const u32 length = count ? u32(model[i].size()) : 0, keep = below(length + 1), to = below(count + 1);
    // Operations from 8 on remove a stroke. They are drawn once there are more than 20, and then 6
    // of 14 remove while 4 of 14 add one, which keeps the list small.
    const u32 operation = below(count > 20 ? 14 : 8);
    // The operations from 3 on need an existing stroke.
    if (count == 0 && operation >= 3) continue;

    const std::vector<Stroke> before = model;
    // Changes the model first and then the list, and returns whether the list succeeded. The
    // random choices are made outside, so a second call repeats exactly the same operation.
    const auto run = [&] {
      const i32 points = i32(stroke.size());
      switch (operation) {
        case 0:
          model.emplace_back();
          return openWideSequence(ctx, list);
        case 1:
          model.push_back(stroke);
          return appendWideSequenceF32(ctx, list, &stroke.data()->x, 8, &stroke.data()->y, 8, points);
        case 2:
          model.insert(model.begin() + to, stroke);
          return insertWideSequence(ctx, list, to, stroke);
        case 3:
        case 4:
          model.back().push_back({1, 2});
          return appendWidePointF32(ctx, list, 1, 2);
        case 5:
          // The tail has to be copied before the resize below cuts it off.
          model.insert(model.begin() + i + 1, Stroke(model[i].begin() + keep, model[i].end()));
          model[i].resize(keep);
          return splitWideSequence(ctx, list, i, keep);
        case 6:
        case 7: {
          const Stroke moved = model[i];
          model.erase(model.begin() + i);
          // to counts positions before the stroke is taken out, so it drops by one behind i.
          // Moving 1 to 3 in A B C D gives A C B D: B lands in front of D.
          model.insert(model.begin() + (to > i ? to - 1 : to), moved);
          moveWideSequence(list, i, to);
          return true;
        }
        case 8:
          model.pop_back();
          dropLastWideSequence(list);
          return true;
        default:
          model.erase(model.begin() + i);
          removeWideSequence(list, i);
          return true;
      }
    };
    // Makes the first allocation of the operation fail; 0 switches this off again.
    engine.failAllocation(1);
    const bool done = run();
    engine.failAllocation(0);
    if (!done) {
      // run has already changed the model, so it must be put back before the list is compared and
      // the operation repeated.
      model = before;
      ASSERT_EQ(strokesOf(list), model) << "changed by failed operation " << operation;
      ASSERT_TRUE(run());
    }
    ASSERT_EQ(strokesOf(list), model) << "operation " << operation;
  }
}

TEST(SequenceLists, ReadStridedCoordinatesOfAllKinds) {
  TestEngine engine;
  const i16 small[] = {1, 2, 3, -4, -5, -6};
  const i32 large[] = {1, 2, 3, -4, -5, -6};
  WideSequenceList wide;
  PointSequenceList points;
  // Strides are in bytes and may be negative: from small + 5 with -2 the y values are read
  // backwards as -6, -5, -4.
  ASSERT_TRUE(appendWideSequenceI16(engine.ctx, wide, small, 2, small + 5, -2, 3));
  ASSERT_TRUE(appendWideSequenceI32(engine.ctx, wide, large, 4, large + 5, -4, 3));
  ASSERT_TRUE(appendPointSequence(engine.ctx, points, small, 2, small + 5, -2, 3));
  const Stroke expected = {{1, -6}, {2, -5}, {3, -4}};
  EXPECT_EQ(strokesOf(wide), (std::vector<Stroke>{expected, expected}));
  EXPECT_EQ(boundsOfPointsF32(wide.sequence(1)), (Box{1, -6, 3, -4}));
  EXPECT_EQ(boundsOfPointsI16(points.sequence(0)), (BoxI16{1, -6, 3, -4}));
  EXPECT_EQ(boundsOfPointsF32({}), Box{});
}

TEST(SequenceLists, RefuseWhatMakesNoSense) {
  TestEngine engine;
  WideSequenceList wide;
  PointSequenceList points;
  const f32 value = 0;
  // A point needs an open stroke to go into. The error carries the x coordinate, 7.
  EXPECT_FALSE(appendWidePointF32(engine.ctx, wide, 7, 8));
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
  EXPECT_EQ(engine.lastErrorArgument(), 7u);
  EXPECT_FALSE(appendSequencePoint(engine.ctx, points, 7, 8));
  EXPECT_FALSE(appendWideSequenceF32(engine.ctx, wide, &value, 0, &value, 0, -1));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  EXPECT_FALSE(reserveWideSequenceList(engine.ctx, wide, u64(1) << 40, 1));
  ASSERT_TRUE(openWideSequence(engine.ctx, wide));
  // The open stroke is empty, so there is no first point to keep; the failed split must not add a
  // stroke.
  EXPECT_FALSE(splitWideSequence(engine.ctx, wide, 0, 1));
  EXPECT_EQ(wide.count(), 1u);
}

TEST(SequenceLists, GrowInBlocks) {
  TestEngine engine;
  PointSequenceList points;
  ASSERT_TRUE(openPointSequence(engine.ctx, points));
  for (int i = 0; i < 64; i++) ASSERT_TRUE(appendSequencePoint(engine.ctx, points, 1, 1));
  EXPECT_EQ(points.points.capacity(), 64u);
  ASSERT_TRUE(appendSequencePoint(engine.ctx, points, 1, 1));
  EXPECT_EQ(points.points.capacity(), 128u);
  PointSequenceList reserved;
  WideSequenceList wide;
  ASSERT_TRUE(reservePointSequenceList(engine.ctx, reserved, 128, 9));
  ASSERT_TRUE(reserveWideSequenceList(engine.ctx, wide, 128, 9));
  // The two lists round differently: for 128 points the PointSequenceList takes a further block of
  // 64, while the wide list stays at the exact multiple.
  EXPECT_EQ(reserved.points.capacity(), 192u);
  EXPECT_EQ(wide.points.capacity(), 128u);
  EXPECT_EQ(wide.ends.capacity(), 16u);
}

}  // namespace
}  // namespace tavorine
