/*
 * Checks how drawn strokes are divided into groups along a row or a column. A helper is started
 * with a split factor and a scale, gets the whole ink again at each update, and is then read back
 * as the list of stroke numbers at which groups start. The tests cover the choice between keeping
 * strokes together and apart, the estimate of the scale, the promise that settled groups stay put
 * while ink grows, and recovery from failed allocations.
 */
#include "engines/grouping/stroke_stats.h"

#include <gtest/gtest.h>

#include "drawn_ink.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

using Starts = std::vector<u32>;

/// A cross that fills a square of 100.
Strokes crossAt(i32 x, i32 y = 0) {
  return moved({{{0, 50}, {100, 50}}, {{50, 0}, {50, 100}}}, 1, x, y);
}

Strokes operator+(Strokes first, const Strokes& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

class StrokeStatsTest : public testing::Test {
 protected:
  // Initialises the helper anew, so cases do not affect each other. The factor is handed over as
  // raw bytes with its size. A scale of 0 leaves the helper to estimate one from the ink.
  void start(f32 splitFactor, f32 scale = 0) {
    ASSERT_TRUE(stats.init(ctx, &splitFactor, sizeof splitFactor));
    stats->setStrokeStatsScale(scale);
  }
  WideSequenceList wideInk(const Strokes& strokes) {
    WideSequenceList ink;
    for (const auto& stroke : strokes) {
      // Opened before its points are added, so a stroke without points still counts as one.
      EXPECT_TRUE(openWideSequence(ctx, ink));
      for (const auto [x, y] : stroke) EXPECT_TRUE(appendWidePointI32(ctx, ink, x, y));
    }
    return ink;
  }
  Starts starts() {
    Starts starts;
    // Runs one past the last group on purpose: that item is the number of strokes. Three crosses
    // give 0, 2, 4, 6, and no ink gives a single 0.
    for (u32 i = 0; i <= stats->getStrokeStatsItemCount(); i++) starts.push_back(stats->getStrokeStatsItem(i));
    return starts;
  }
  Starts update(const Strokes& strokes, bool horizontal = true) {
    EXPECT_TRUE(stats->updateStrokeStats(ctx, wideInk(strokes), horizontal));
    return starts();
  }

  TestEngine engine;
  Context& ctx = engine.ctx;
  LightPart<StrokeStatsHelper> stats;
};

TEST_F(StrokeStatsTest, GroupsDrawnStrokes) {
  const Strokes near = {{{0, 0}, {30, 0}}, {{25, 0}, {55, 0}}};
  // Two bars of 60, the second further on by d. Apart they cost 2 x 1.1 x 0.3 + 0.5 x (1 - d / 100); together
  // 1.1 x sqrt(900 + d x d / 4) / 100 + 0.5 x |d - 40| / 100. At d = 60 that is 0.86 against 0.57.
  const Strokes touching = {{{0, 0}, {60, 0}}, {{60, 0}, {120, 0}}};
  // Bars of 100: apart 1.1 + 0.5 x (1 - d / 100), together 1.1 x sqrt(2500 + d x d / 4) / 100 + d / 200. They break
  // even at d = 87.
  const auto bars = [](i32 d) { return Strokes{{{0, 0}, {100, 0}}} + moved({{{0, 0}, {100, 0}}}, 1, d, 0); };
  // The bars at 86 and 88 lie on both sides of the break-even point: together against apart they
  // cost 1.155 to 1.17, then 1.173 to 1.16. The split factor asks for an overlap as a share of the
  // scale, so 0.05 of 100 is met by the 5 that the near bars share, and 0.06 is not.
  const struct {
    const char* what;
    Strokes strokes;
    Starts starts;
    f32 splitFactor = 0;
    bool horizontal = true;
  } cases[] = {
      {"nothing", {}, {0}},
      {"a row", crossAt(0) + crossAt(120) + crossAt(240), {0, 2, 4, 6}},
      {"a column", crossAt(0) + crossAt(0, 120), {0, 2, 4}, 0, false},
      {"together", bars(86), {0, 2}},
      {"apart", bars(88), {0, 1, 2}},
      {"a gap splits a run", {{{0, 0}, {20, 0}}, {{25, 0}, {45, 0}}}, {0, 1, 2}},
      {"touching does not", touching, {0, 2}},
      {"unless any overlap is asked", touching, {0, 1, 2}, 0.01f},
      {"an overlap of 5 is enough", near, {0, 2}, 0.05f},
      {"or not", near, {0, 1, 2}, 0.06f},
      {"a tail under the next stroke", {{{0, 0}, {10, 0}, {60, 70}}, {{40, 0}, {50, 70}}}, {0, 1, 2}},
      {"a circle begins a group", crossAt(50, 50) + circle + crossAt(50, 50), {0, 2, 5}},
  };
  for (const auto& [what, strokes, expected, splitFactor, horizontal] : cases) {
    start(splitFactor, 100);
    EXPECT_EQ(update(strokes, horizontal), expected) << what;
  }
  // Reads what the last case left behind, so the case with the circle must stay last. Its second
  // group begins with the circle.
  EXPECT_EQ(stats->strokeStatsDescriptor(0), 0);
  EXPECT_GT(stats->strokeStatsDescriptor(1), 0.9f);
}

TEST_F(StrokeStatsTest, EstimatesTheScaleOnceFromTheLongerStrokes) {
  Strokes strokes;
  for (i16 size = 10; size <= 60; size += 10) strokes.push_back({{0, 0}, {size, i16(2 * size)}});
  start(0);
  update(strokes);
  // The longest of the six strokes is 60 wide and 120 high, and the scale is the mean of both.
  EXPECT_EQ(stats->getStrokeStatsScale(), (60 + 120) / 2);
  strokes.push_back({{5, 5}});
  update(strokes);
  EXPECT_EQ(stats->getStrokeStatsScale(), (60 + 120) / 2);
  // Until this reset the first estimate stays, even though a stroke was added.
  stats->resetStrokeStats();
  update(strokes);
  EXPECT_EQ(stats->getStrokeStatsScale(), (50 + 100) / 2) << "of seven the longest is left out";
}

TEST_F(StrokeStatsTest, OnlyTheNewestGroupsChange) {
  std::mt19937 random(3);
  for (u32 round = 0; round < 20; round++) {
    start(0.1f, 100);
    Strokes strokes;
    Starts before = {0};
    for (i32 x = 0; strokes.size() < 40; x += i32(random() % 70) - 10) {
      // About one stroke in eight is a circle. Steps from -10 to 59 let strokes overlap, leave
      // gaps or fall behind their predecessor.
      strokes = strokes + moved(random() % 8 ? Strokes{{{0, 0}, {i16(random() % 100), i16(random() % 100)}}} : circle,
                                1, x, -i32(random() % 50));
      const Starts after = update(strokes);
      ASSERT_TRUE(after.front() == 0 && after.back() == strokes.size() && std::ranges::is_sorted(after));
      // Entries before the revision window may not change any more. The min keeps the unsigned
      // difference from wrapping while there are fewer entries than the window holds.
      const size_t settled = before.size() - std::min<size_t>(before.size(), stats->strokeStatsRevisionWindow());
      ASSERT_GE(after.size(), settled);
      ASSERT_TRUE(std::equal(before.begin(), before.begin() + ptrdiff_t(settled), after.begin()));
      before = after;
    }
  }
}

TEST_F(StrokeStatsTest, StartsAnewAfterAFailure) {
  // Built beforehand, so that failures strike the helper and not the making of the ink.
  const WideSequenceList first = wideInk(crossAt(0)), all = wideInk(crossAt(0) + crossAt(120) + crossAt(240));
  forEachFailingAllocation(engine, [&] {
    start(0);
    const bool done = stats->updateStrokeStats(ctx, first, true) && stats->updateStrokeStats(ctx, all, true);
    if (!done) {
      // A failed update drops the earlier groups as well. The next one gets the whole ink and must
      // arrive at the same result as an undisturbed run.
      EXPECT_EQ(starts(), Starts{0});
      EXPECT_TRUE(stats->updateStrokeStats(ctx, all, true));
    }
    EXPECT_EQ(starts(), (Starts{0, 2, 4, 6}));
    // Released within the round, since the fixture's member would otherwise live on into the next.
    stats.reset();
    return done;
  });
}

}  // namespace
}  // namespace tavorine
