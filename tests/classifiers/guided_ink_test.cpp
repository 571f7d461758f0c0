/*
 * Strokes are written into GuidedInk and groups closed, then the resulting group kinds, guides and
 * points are compared. The first stroke opens a group of kind 0, and closing a group opens the
 * next one, which further strokes fill. Refused calls are told apart by the engine's last error
 * and its argument.
 */
#include "classifiers/common/guided_ink.h"

#include <gtest/gtest.h>

#include <limits>

#include "support/test_engine.h"

namespace tavorine {
namespace {

struct GuidedInkTest : testing::Test {
  // Takes the address of the first point, so the list must not be empty.
  bool write(std::vector<Point<f32>> points = {{1, 2}}) {
    return ink.addStroke(ctx, {&points[0].x, sizeof points[0], &points[0].y, sizeof points[0], i32(points.size())});
  }
  bool close(u32 kind, i32 classified = 0) { return ink.closeGroup(ctx, kind, classified); }
  std::vector<u32> kinds() const {
    std::vector<u32> kinds;
    for (const GuidedInk::Group& group : ink.groups()) kinds.push_back(group.kind);
    return kinds;
  }

  TestEngine engine;
  Context& ctx = engine.ctx;
  GuidedInk ink;
};
using Kinds = std::vector<u32>;

TEST_F(GuidedInkTest, CutsInkIntoGroups) {
  EXPECT_TRUE(close(0)) << "nothing to open yet";
  EXPECT_TRUE(write() && write());
  EXPECT_EQ(kinds(), Kinds{0});
  EXPECT_TRUE(close(1) && close(1)) << "the first one stayed empty";
  EXPECT_EQ(kinds(), (Kinds{0, 1}));
  // The stroke fills group 1, then 3 opens and its repetition adds nothing. Kind 2 takes the place
  // of the empty 3, but the last 3 does not displace the 2.
  EXPECT_TRUE(write() && close(3) && close(3) && close(2) && close(3));
  EXPECT_EQ(kinds(), (Kinds{0, 1, 2})) << "a break replaces one that may be left out";
  EXPECT_TRUE(write() && close(7) && write());
  EXPECT_EQ(kinds(), (Kinds{0, 1, 2, 7}));
  // Strokes 0 and 1 lie in the first group, and strokes 2, 3 and 4 in one group each.
  EXPECT_TRUE(ink.groupIndexOf(1) == 0 && ink.groupIndexOf(2) == 1 && ink.groupIndexOf(4) == 3);

  EXPECT_FALSE(close(0));
  EXPECT_TRUE(engine.lastError() == ErrorNotReady && engine.lastErrorArgument() == 4);
  ink.clear();
  EXPECT_FALSE(close(2, 5));
  EXPECT_TRUE(engine.lastError() == ErrorNotReady && engine.lastErrorArgument() == 5);
  EXPECT_TRUE(close(1) && close(3)) << "an optional break needs something before it";
  EXPECT_EQ(kinds(), Kinds{});
}

TEST_F(GuidedInkTest, RefusesStrokesWithoutPoints) {
  for (const i32 count : {0, -1}) {
    // The count is refused before the null pointers matter, and no group is opened.
    EXPECT_FALSE(ink.addStroke(ctx, {nullptr, 8, nullptr, 8, count}));
    EXPECT_TRUE(engine.lastError() == ErrorInvalidArgument && ink.strokeCount() == 0 && ink.groups().empty());
  }
}

TEST_F(GuidedInkTest, GuidesGroupsThatAreNotWrittenIn) {
  ink.setGuideByGap(100, 40);
  EXPECT_TRUE(write() && close(1));
  // The gap gives 100 + 40 * 3 / 4 = 130 as baseline and 40 / 4 = 10 as height.
  EXPECT_TRUE(ink.groups()[0].guide.baseline == 130 && ink.groups()[0].guide.height == 10);
  EXPECT_TRUE(ink.setGuideByKind(ctx, 1, 5, 6));
  // The open group has kind 1, so a guide for kind 2 finds no taker.
  EXPECT_FALSE(ink.setGuideByKind(ctx, 2, 7, 8));
  EXPECT_TRUE(engine.lastError() == ErrorInvalidOperation && engine.lastErrorArgument() == 2);
  EXPECT_TRUE(write());
  ink.setGuideByGap(0, 1);
  // A stroke has been written in this group, so the later gap no longer moves its guide.
  EXPECT_TRUE(ink.groups()[1].guide.baseline == 5 && ink.groups()[1].guide.height == 6);
}

TEST_F(GuidedInkTest, RepeatsCoordinatesInPlaceOfBrokenOnes) {
  constexpr f32 NaN = std::numeric_limits<f32>::quiet_NaN(), Infinity = std::numeric_limits<f32>::infinity();
  EXPECT_TRUE(write({{NaN, 1}, {2, Infinity}, {-1e30f, 3}, {4, NaN}}) && write({{NaN, NaN}}));
  // A broken first x takes the next good one, 2; later ones repeat the value before. The finite
  // -1e30 counts as broken too. A stroke with nothing good becomes 0, 0 and borrows nothing from
  // the stroke before it.
  const std::vector<Point<f32>> expected = {{2, 1}, {2, 1}, {2, 3}, {4, 3}, {0, 0}};
  EXPECT_TRUE(std::ranges::equal(ink.strokes().points, expected));
}

TEST_F(GuidedInkTest, SurvivesFailingAllocations) {
  forEachFailingAllocation(engine, [&] {
    // Giving up the memory makes each round allocate from the start.
    ink.release();
    bool succeeded = true;
    for (u32 i = 0; i < 25; i++) {
      const i32 strokes = ink.strokeCount();
      // Goes on after a failure, so the checks below also see the ink in the state that a failed
      // call leaves.
      if (!write() || !close(1)) succeeded = false;
      EXPECT_LE(ink.strokeCount(), strokes + 1);
      // Whatever failed, the last stroke must still belong to an existing group.
      EXPECT_TRUE(ink.strokeCount() == 0 || ink.groupIndexOf(ink.strokeCount() - 1) < ink.groups().size());
    }
    ink.release();
    return succeeded;
  });
}

}  // namespace
}  // namespace tavorine
