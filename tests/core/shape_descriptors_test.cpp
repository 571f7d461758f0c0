#include "core/ink/shape_descriptors.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

bool addArc(Context& ctx, WideSequenceList& ink, f32 x, f32 radius, f64 turns) {
  bool added = openWideSequence(ctx, ink);
  for (int i = 0; i <= 40; i++) {
    const f64 angle = i * turns * 2 * M_PI / 40;
    added = added && appendWidePointF32(ctx, ink, x + radius * f32(std::cos(angle)), radius * f32(std::sin(angle)));
  }
  return added;
}

TEST(ShapeDescriptorSet, FindsCirclesAroundOtherStrokes) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  forEachFailingAllocation(engine, [&] {
    LightPart<ShapeDescriptorSet> set;
    if (!set.init(ctx) || !set->computeShapeDescriptors(ctx)) return false;
    EXPECT_EQ(set->describedSequenceCount(), 0u);

    WideSequenceList ink;
    if (!addArc(ctx, ink, 0, 100, 1) || !set->addWideSequencesToShapeSet(ctx, ink)) return false;
    if (!set->computeShapeDescriptors(ctx)) return false;
    EXPECT_EQ(set->shapeDescriptor(0), 0) << "nothing in it yet";

    const bool added = openWideSequence(ctx, ink) &&     // 1: empty
                       addArc(ctx, ink, 0, 5, 0) &&      // 2: a dot in the first circle
                       addArc(ctx, ink, 0, 100, 0.5) &&  // 3: no loop
                       addArc(ctx, ink, 300, 100, 1) &&  // 4: a circle with nothing in it
                       addArc(ctx, ink, 20, 100, 1);     // 5: a circle around the dot
    if (!added || !set->addWideSequencesToShapeSet(ctx, ink)) return false;
    if (!set->computeShapeDescriptors(ctx)) {
      EXPECT_EQ(set->describedSequenceCount(), 1u);
      return false;
    }
    EXPECT_EQ(set->previousDescribedCount(), 1u);
    EXPECT_EQ(set->describedSequenceCount(), 6u);
    for (u32 i : {0, 1, 2, 3, 4}) EXPECT_EQ(set->shapeDescriptor(i), 0) << i;
    EXPECT_NEAR(set->shapeDescriptor(5), 1, 0.05);

    set->resetShapeDescriptorSet();
    if (!set->addWideSequencesToShapeSet(ctx, ink) || !set->computeShapeDescriptors(ctx)) return false;
    EXPECT_EQ(set->previousDescribedCount(), 0u);
    EXPECT_NEAR(set->shapeDescriptor(0), 1, 0.05);
    return true;
  });
}

// A square with corners at (0, 0) and (30, 30), left open by 10 at its end, around a dot. The best loop leaves nothing
// out: 110 of way, a gap of 10, and the polygon of all points but the last.
TEST(ShapeDescriptorSet, MeasuresTheLoop) {
  TestEngine engine;
  PointSequenceList ink;
  const i16 xs[] = {0, 30, 30, 0, 0}, ys[] = {0, 0, 30, 30, 10}, dot = 15;
  ASSERT_TRUE(appendPointSequence(engine.ctx, ink, xs, 2, ys, 2, 5));
  ASSERT_TRUE(appendPointSequence(engine.ctx, ink, &dot, 2, &dot, 2, 1));
  LightPart<ShapeDescriptorSet> set;
  ASSERT_TRUE(set.init(engine.ctx) && set->addPointSequencesToShapeSet(engine.ctx, ink));
  ASSERT_TRUE(set->computeShapeDescriptors(engine.ctx));
  const f64 roundness = 900.0 / (120 * 120), openness = 20.0 / 120;
  EXPECT_FLOAT_EQ(set->shapeDescriptor(0), f32(12.566 * roundness * (1 - openness)));
  EXPECT_EQ(set->shapeDescriptor(1), 0);
}

TEST(ShapeDescriptorSet, AVeryLongScribbleIsNoLoopAndSoonDone) {
  // To and fro, at first so often that turns no longer count, then more widely and less often.
  for (const f32 width : {200.0f, 20000.0f}) {
    std::vector<Point<f32>> scribble;
    for (u32 i = 0; i < 300000; i++) {
      const f32 x = std::abs(std::remainder(f32(i), 2 * width));
      scribble.push_back({x, x / 2});
    }
    TestEngine engine;
    WideSequenceList ink;
    ASSERT_TRUE(insertWideSequence(engine.ctx, ink, 0, scribble));
    LightPart<ShapeDescriptorSet> set;
    ASSERT_TRUE(set.init(engine.ctx) && set->addWideSequencesToShapeSet(engine.ctx, ink));
    const std::clock_t start = std::clock();
    ASSERT_TRUE(set->computeShapeDescriptors(engine.ctx));
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 5) << "each point was compared with each";
    EXPECT_EQ(set->shapeDescriptor(0), 0);
  }
}

}  // namespace
}  // namespace tavorine
