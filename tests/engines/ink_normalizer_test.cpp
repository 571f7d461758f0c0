/*
 * Checks that estimateInkSkew finds the slope and the four guide lines of handwriting, and that
 * rotateInk levels the ink by them. Fit gathers what an estimate returns, and fit runs one with a
 * numbered preset. The ink is made up by writing, so slope, lines and the number of turning points
 * are known beforehand. The levelled ink is estimated once more to see that no slope is left.
 */
#include "engines/ink_normalizer.h"

#include <gtest/gtest.h>

#include "support/test_engine.h"

namespace tavorine {
namespace {

// The lines run from the lowest to the highest: descenders, base line, top of small letters,
// ascenders. As y grows downwards, the values fall from lines[0] to lines[3].
struct Fit {
  f64 slope = 0, lines[4] = {};
  u32 count = 0;
};

Fit fit(Context& ctx, const WideSequenceList& ink, u32 preset, bool withStrokeEnds = false) {
  InkNormalizer normalizer;
  presetNormalizer(preset, normalizer);
  Fit result;
  EXPECT_TRUE(estimateInkSkew(ctx, ink, 0, i32(ink.count()), normalizer, result.slope, result.lines, result.count,
                              withStrokeEnds));
  return result;
}

/// A line of writing: up and down between base line and x-height, with an ascender and a descender now and then.
WideSequenceList writing(Context& ctx, f32 slope) {
  WideSequenceList ink;
  for (int letter = 0; letter < 40; letter++) {
    EXPECT_TRUE(openWideSequence(ctx, ink));
    const f32 x = f32(letter) * 60;
    // Every fifth letter reaches up to 220 above the base line, and letters 3, 10, 17 and so on
    // reach 90 below it.
    const f32 top = letter % 5 == 0 ? -220.0f : -100.0f, bottom = letter % 7 == 3 ? 90.0f : 0.0f;
    for (const auto [dx, y] : {Point<f32>{0, -50}, {10, top}, {20, bottom}, {30, -100.0f}, {40, 0.0f}, {50, -50.0f}}) {
      EXPECT_TRUE(appendWidePointF32(ctx, ink, x + dx, 1000 + y + slope * (x + dx)));
    }
  }
  return ink;
}

TEST(InkNormalizer, FindsTheLinesOfWritingAndLevelsThem) {
  TestEngine engine;
  for (const f32 slope : {0.0f, 0.08f, -0.1f}) {
    const WideSequenceList ink = writing(engine.ctx, slope);
    const Fit found = fit(engine.ctx, ink, 5);
    EXPECT_NEAR(found.slope, slope, 0.01);
    // Each of the 40 letters turns at its four inner points; its two ends don't count.
    EXPECT_EQ(found.count, 160u);
    // The lines are given where x is 0, so the same 1000 is expected for each slope.
    EXPECT_NEAR(found.lines[1], 1000, 15) << "base line";
    EXPECT_NEAR(found.lines[2], 900, 15) << "top of small letters";
    EXPECT_GT(found.lines[0], found.lines[1]);
    EXPECT_LT(found.lines[3], found.lines[2] - 50);

    WideSequenceList level;
    f64 lines[4];
    ASSERT_TRUE(rotateInk(engine.ctx, ink, 0, i32(ink.count()), level, found.slope, found.lines, lines));
    EXPECT_EQ(level.count(), ink.count());
    const Fit again = fit(engine.ctx, level, 5);
    EXPECT_NEAR(again.slope, 0, 0.003);
    for (const int m : {1, 2}) EXPECT_NEAR(again.lines[m], lines[m], 10);
    EXPECT_EQ(lines[1], found.lines[1]) << "everything turns around its start";
  }
}

TEST(InkNormalizer, TakesInkWithoutTurningPoints) {
  TestEngine engine;
  WideSequenceList ink;
  ASSERT_TRUE(openWideSequence(engine.ctx, ink));
  const Fit none = fit(engine.ctx, ink, 5);
  EXPECT_TRUE(none.count == 0 && none.slope == 0) << "a stroke without points";
  for (const f32 x : {0, 100}) ASSERT_TRUE(appendWidePointF32(engine.ctx, ink, x, 40));
  const Fit found = fit(engine.ctx, ink, 0);
  // A bar has no turning point, so its two points count although stroke ends were not asked for.
  EXPECT_EQ(found.count, 2u);
  for (const f64 line : found.lines) EXPECT_NEAR(line, 40, 0.1);

  // A "u" has its lowest point, and with stroke ends both tips.
  clearWideSequenceList(ink);
  ASSERT_TRUE(openWideSequence(engine.ctx, ink));
  for (const auto [x, y] : {Point<f32>{0, 0}, {10, 50}, {20, 0}}) {
    ASSERT_TRUE(appendWidePointF32(engine.ctx, ink, x, y));
  }
  EXPECT_EQ(fit(engine.ctx, ink, 5).count, 1u);
  EXPECT_EQ(fit(engine.ctx, ink, 5, true).count, 3u);
}

TEST(InkNormalizer, SurvivesWithoutMemory) {
  TestEngine engine;
  const WideSequenceList ink = writing(engine.ctx, 0.05f);
  forEachFailingAllocation(engine, [&] {
    InkNormalizer normalizer;
    presetNormalizer(1, normalizer);
    Fit found;
    WideSequenceList level;
    f64 lines[4];
    // The estimate has to come first, because rotateInk works with the slope and lines that it
    // fills in.
    return estimateInkSkew(engine.ctx, ink, 0, 40, normalizer, found.slope, found.lines, found.count, true) &&
           rotateInk(engine.ctx, ink, 0, 40, level, found.slope, found.lines, lines);
  });
}

}  // namespace
}  // namespace tavorine
