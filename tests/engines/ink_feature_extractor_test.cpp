/*
 * Checks how InkFeatureExtractor turns a run of strokes into a block of i16 features, whose groups
 * and length follow from layout flags. Extractor sets one up for a grid of 16 zones of 8 and a
 * path of 30 points; a call to it builds the ink, extracts into a block of the promised length and
 * returns that block. The tests compare parts of the block at fixed offsets with numbers worked
 * out by hand, or whole blocks for ink that was moved or scaled. Stroke pairs, refused settings
 * and failing allocations are tried on a bare InkFeatureExtractor instead.
 */
#include "engines/features/ink_feature_extractor.h"

#include "engines/drawn_ink.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

constexpr i16 PointCount = 30, ZoneCount = 16, ZoneSize = 8;
constexpr u32 AllGlobal = 63;

struct Extractor {
  explicit Extractor(TestEngine& engine, u16 flags) : ctx(engine.ctx), layoutFlags(flags) {
    EXPECT_TRUE(extractor.initFeatureExtractor(ctx, 0, flags, AllGlobal, 0, PointCount, ZoneCount, ZoneSize, 10));
  }
  /// In a block of exactly the promised length, so that the address checks see what is written beyond it.
  std::vector<i16> operator()(const Strokes& strokes, i16 baseline = 0, i16 height = 0, const i16* lows = nullptr,
                              const i16* highs = nullptr) {
    const PointSequenceList ink = inkOf(ctx, strokes);
    // 0x7777 is 30583, far beyond the values worked out below, so a feature that was left
    // unwritten shows up in a comparison with them.
    std::vector<i16> out(size_t(featureCountForFlags(layoutFlags, PointCount, ZoneCount)), 0x7777);
    EXPECT_TRUE(extractor.extractFeatures(ctx, out.data(), &ink, 0, i32(ink.count()), baseline, height, lows, highs));
    return out;
  }
  Context& ctx;
  u16 layoutFlags;
  InkFeatureExtractor extractor;
};

/// Ends before the first stroke that the path has no room for.
Strokes readable(Strokes strokes) {
  // Strokes without points take no room and are not counted. The 16th stroke with points is the
  // first to go: 15 strokes and 14 gaps need 29 of the 30 points, 16 strokes and 15 gaps would
  // need 31.
  i32 count = 0;
  const auto isTooMany = [&](const auto& stroke) { return !stroke.empty() && ++count > PointCount / 2; };
  strokes.erase(std::ranges::find_if(strokes, isTooMany), strokes.end());
  return strokes;
}

std::vector<i16> part(const std::vector<i16>& features, size_t from, size_t count) {
  return {features.begin() + i64(from), features.begin() + i64(from + count)};
}
std::vector<i16> repeated(size_t count, i16 value) {
  return std::vector<i16>(count, value);
}
std::vector<i16> zones(i16 others, size_t zone, i16 value) {
  std::vector<i16> result(ZoneCount, others);
  result[zone] = value;
  return result;
}

TEST(InkFeatureExtractor, CountsTheFeaturesOfEachSide) {
  // 210 is 6 values for the whole path, 3 for each of 30 points, 2 for each of the 29 steps and 2
  // for each of the 28 turns.
  EXPECT_EQ(featureCountForFlags(1, 30, 16), 210);
  EXPECT_EQ(rasterFeatureCount(1, 30, 16), 0);
  EXPECT_EQ(featureCountForFlags(0x2000, 30, 16), 96);
  EXPECT_EQ(rasterFeatureCount(0x2000, 30, 16), 96);
  EXPECT_EQ(trajectoryFeatureCount(0x2000, 30), 0);
  // Without the turns, 6 + 90 + 58 remain.
  EXPECT_EQ(basePointFeatureCount(0x1113, 30), 154);
  EXPECT_EQ(trajectoryFeatureCount(0x1113, 30), 154 + 7 + 9);
  // The groups of 7 and 9 count on the trajectory side and on the raster side alike, though a
  // block holds them once. The two sides therefore don't add up to the length of a block.
  EXPECT_EQ(rasterFeatureCount(0x1113, 30, 16), 7 + 9 + 192);
  EXPECT_EQ(countMaskBitsPlusOne(0x1FFFF), 18);
}

TEST(InkFeatureExtractor, RefusesSettingsThatItCannotWorkWith) {
  TestEngine engine;
  InkFeatureExtractor extractor;
  EXPECT_FALSE(extractor.initFeatureExtractor(engine.ctx, 1, 1, 0, 0, 30, 16, 8, 10));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  // Each row gives points, zones, zone size and bits. The flags ask for the path and for zones, so
  // both kinds of size matter here.
  const i16 sizes[][4] = {{1, 16, 8, 10},     {30, 0, 8, 10},  {30, 1, 2, 10},
                          {30, 300, 300, 10}, {30, 16, 8, 15}, {3000, 16, 8, 10}};
  for (const auto [points, zoneCount, zoneSize, bits] : sizes) {
    EXPECT_FALSE(extractor.initFeatureExtractor(engine.ctx, 0, 0x1001, 0, 0, points, zoneCount, zoneSize, bits));
  }
  // With no layout flags the zeros for points and zones are accepted, although the loop above
  // shows them refused when a layout needs them.
  EXPECT_TRUE(extractor.initFeatureExtractor(engine.ctx, 0, 0, 0, 0x1FFFF, 0, 0, 0, 10)) << "enough for stroke pairs";
}

TEST(InkFeatureExtractor, DescribesABar) {
  TestEngine engine;
  Extractor extract(engine, 0x2011);
  // The bar fills the grid from 0 to 127, but steps are whole sixteenths: the path ends at 126.
  const auto level = extract({{{10, 5}, {60, 5}, {264, 5}}});
  EXPECT_EQ(part(level, 0, 6), (std::vector<i16>{1024, -1024, 0, 0, 0, 0})) << "to the right, without a turn";
  EXPECT_EQ(part(level, 6, 30), repeated(30, 1024)) << "pen";
  // A place on the grid becomes 16 times itself less 1024, so that 0 to 128 covers -1024 to 1024.
  EXPECT_EQ(level[36], -1024) << "first x";
  // 127 units are 2032 sixteenths, and 2032 / 29 steps is 70 in whole numbers. 29 steps of 70 end
  // at 2030 / 16 = 126.875, which lies in column 126.
  EXPECT_EQ(level[65], 126 * 16 - 1024) << "last x";
  EXPECT_EQ(part(level, 66, 30), repeated(30, 63 * 16 - 1024)) << "y";
  EXPECT_EQ(part(level, 96, 29), repeated(29, 1024)) << "cosine";
  EXPECT_EQ(part(level, 125, 29), repeated(29, 0)) << "sine";
  EXPECT_EQ(part(level, 154, 28), repeated(28, 1024)) << "cosine of the turn";
  EXPECT_EQ(part(level, 182, 28), repeated(28, 0)) << "sine of the turn";
  EXPECT_EQ(level[210], 1024);
  // The bar is one pixel high and 128 wide. Upright, the same sum gives 256 * 128 - 1024, far
  // above the limit of 1024.
  EXPECT_EQ(level[211], 256 / 128 - 1024) << "height to width";
  EXPECT_EQ(level[213], -16) << "mean y";
  EXPECT_EQ(level[214], 256 - 1024) << "one stroke";
  EXPECT_EQ(level[216], 1024) << "the pen was always down";
  // One run in a single row, one in each column. A row without pixels is 128 deep.
  EXPECT_EQ(part(level, 217, 16), zones(-1024, 7, 64 - 1024)) << "row runs";
  // A run counts 64. Zones of 8 columns have 8 runs, but the last has only 7, since column 127
  // stays empty.
  EXPECT_EQ(part(level, 233, 16), zones(8 * 64 - 1024, 15, 7 * 64 - 1024)) << "column runs";
  EXPECT_EQ(part(level, 249, 16), zones(1024, 7, 7 * 128 * 2 - 1024)) << "from the left";
  EXPECT_EQ(part(level, 265, 16), zones(8 * 63 * 2 - 1024, 15, (7 * 63 + 128) * 2 - 1024)) << "from the top";
  // Row 63 ends at column 126, one short of the right edge, hence the 1; the other 7 rows of its
  // zone are empty and count 128 each.
  EXPECT_EQ(part(level, 281, 16), zones(1024, 7, (7 * 128 + 1) * 2 - 1024)) << "from the right";
  EXPECT_EQ(part(level, 297, 16), zones(8 * 64 * 2 - 1024, 15, (7 * 64 + 128) * 2 - 1024)) << "from the bottom";

  const auto upright = extract({{{5, 10}, {5, 60}, {5, 264}}});
  EXPECT_EQ(part(upright, 0, 6), (std::vector<i16>{0, 0, 1024, -1024, 0, 0}));
  EXPECT_EQ(part(upright, 36, 30), part(level, 66, 30));
  EXPECT_EQ(part(upright, 66, 30), part(level, 36, 30));
  EXPECT_EQ(upright[211], 1024) << "height to width, at its limit";
  // A quarter turn swaps rows with columns, so each group must match its partner: runs, then
  // distances from left and top, then from right and bottom.
  for (const auto& [rows, columns] : {std::pair{217, 233}, {249, 265}, {281, 297}}) {
    EXPECT_EQ(part(upright, size_t(rows), 16), part(level, size_t(columns), 16));
    EXPECT_EQ(part(upright, size_t(columns), 16), part(level, size_t(rows), 16));
  }
}

TEST(InkFeatureExtractor, DescribesACircle) {
  TestEngine engine;
  const auto features = Extractor(engine, 0x1011)(circle);
  for (size_t i = 0; i < 4; i++) EXPECT_NEAR(features[i], 0, 60) << "as far to one side as to the other";
  EXPECT_GT(features[4], 900) << "always turning the same way";
  EXPECT_NEAR(features[212], 0, 40) << "mean x";
  EXPECT_NEAR(features[213], 0, 40) << "mean y";
  // In every direction, lines through the middle meet the circle twice. Zones of diagonals are twice as wide.
  for (const size_t group : {0, 2}) EXPECT_NEAR(features[217 + group * 16 + 8], 2 * 8 * 64 - 1024, 64);
  // Both sums are the same: 2 hits on 8 lines at 64 and 2 hits on 16 lines at 32 give 1024, which
  // less 1024 is 0.
  for (const size_t group : {1, 3}) EXPECT_NEAR(features[217 + group * 16 + 8], 2 * 16 * 32 - 1024, 64);
  for (const size_t group : {4, 6, 8, 10}) EXPECT_NEAR(features[217 + group * 16 + 8], -1024, 40) << "hit at once";
}

TEST(InkFeatureExtractor, GivesADotItsOwnFeatures) {
  TestEngine engine;
  Extractor extract(engine, 0x2F11);
  std::vector<i16> expected = repeated(210, 0);
  // Of the 210 path features of a dot only the 30 pen values differ from 0, as it has no direction
  // and no extent.
  std::fill_n(expected.begin() + 6, 30, 1024);
  for (const i16 feature : {1024, 256 - 1024, 0, 0, 256 - 1024, 1024, -1024}) expected.push_back(feature);
  // 50 above a line of height 100, then without a guide.
  std::vector<i16> unguided = expected;
  // The third value is 256 * -50 / 100 = -128, the height of the dot over the line. The eighth
  // measures from the top of the band at -100, which lies 50 above the dot: 512 * -50 / 100 -
  // 1024.
  for (const i16 feature : {-1024, -1024, -128, -1024, 1024, -1024, -1024, -256 - 1024, -1024})
    expected.push_back(feature);
  for (const i16 feature : {-1024, -1024, 1024, -1024, -1024, -1024, 1024, -1024, 1024}) unguided.push_back(feature);
  for (std::vector<i16>* vector : {&expected, &unguided}) {
    vector->insert(vector->end(), 32, -1024);
    vector->insert(vector->end(), 64, 1024);
  }
  // Two strokes on the same spot give what a single dot gives, the stroke count included.
  EXPECT_EQ(extract({{{7, -50}, {7, -50}}, {{7, -50}}}, 0, 100), expected);
  EXPECT_EQ(extract({{{7, 50}}}), unguided);
  EXPECT_EQ(extract({{}, {}}), extract({{{0, 0}}})) << "strokes without points";
}

TEST(InkFeatureExtractor, RelatesInkToAGuide) {
  TestEngine engine;
  // Nothing is scaled: 127 units are the grid. The base line runs at 100 and the band is 64 high; the path has a pixel
  // in each row from 0 to 126.
  const auto features = Extractor(engine, 0x0100)({{{0, 0}, {0, 127}}}, 100, 64);
  // The band reaches from row 36 to row 100. Of the 127 rows with a pixel, 36 lie above it, 65 in
  // it and 26 below it, and these are the three shares of 2048.
  EXPECT_EQ(features, (std::vector<i16>{512 / 64 - 1024, 512 * 128 / 64 - 1024, 256 * (63 - 100) / 64,
                                        126 * 256 / 64 - 1024, 2048 * 36 / 127 - 1024, 2048 * 65 / 127 - 1024,
                                        2048 * 26 / 127 - 1024, 512 * (100 - 64) / 64 - 1024, 512 * 27 / 64 - 1024}));
  const auto unguided = Extractor(engine, 0x0100)({{{0, 0}, {0, 127}}});
  // With base line and height both 0 the band shrinks to row 0, so that one row lies in it and 126
  // below.
  EXPECT_EQ(unguided,
            (std::vector<i16>{1024, 1024, 1024, 1024, -1024, 2048 / 127 - 1024, 2048 * 126 / 127 - 1024, 1024, 1024}));
}

TEST(InkFeatureExtractor, SharesPointsBetweenStrokesAndGaps) {
  TestEngine engine;
  Extractor extract(engine, 0x0001);
  // Counts the points that fall into gaps, which have -1024 as their pen value. These values
  // follow the first 6 features.
  const auto gapPoints = [&](const Strokes& strokes) {
    const auto features = extract(strokes);
    return std::count(features.begin() + 6, features.begin() + 36, -1024);
  };
  EXPECT_EQ(gapPoints({{{0, 0}, {100, 0}}, {{100, 0}, {100, 100}}}), 1) << "the pen came down where it left";
  EXPECT_GT(gapPoints({{{0, 0}, {100, 0}}, {{0, 100}, {100, 100}}}), 5);
  // 15 strokes and the gaps between them take 29 points.
  Strokes row;
  for (i16 i = 0; i < 15; i++) row.push_back({{i16(i * 10), 0}});
  EXPECT_GE(gapPoints(row), 14);
  row.push_back({{150, 0}});
  const PointSequenceList tooMany = inkOf(engine.ctx, row);
  // The end is exclusive: from 0 there are 16 strokes, one too many for the path, and from 1 there
  // are 15.
  const auto canReadFrom = [&](i32 first) {
    i16 out[7 * PointCount];
    return extract.extractor.extractFeatures(engine.ctx, out, &tooMany, first, 16, 0, 0, nullptr, nullptr);
  };
  EXPECT_TRUE(!canReadFrom(0) && canReadFrom(1));
}

TEST(InkFeatureExtractor, DoesNotCareWhereInkLiesOrHowLargeItIs) {
  TestEngine engine;
  Extractor extract(engine, 0x1F13);
  std::mt19937 random(7);
  for (int round = 0; round < 50; round++) {
    Strokes strokes = moved(scribble(random, 63), 1, 63, 63);
    // A stroke from corner to corner comes first, so that readable keeps it and the ink spans at
    // least 127 each way.
    strokes.insert(strokes.begin(), {{0, 0}, {127, 127}});
    strokes = readable(strokes);
    const auto features = extract(strokes, 90, 50);
    EXPECT_EQ(extract(moved(strokes, 1, -30000, 12345), 12345 + 90, 50), features);
    // Guide and ink must grow together, or the guide features would change. Even at 128 the corner
    // at 127 * 128 = 16256 still fits an i16.
    for (const i32 scale : {2, 8, 128})
      EXPECT_EQ(extract(moved(strokes, scale, 0, 0), i16(scale * 90), i16(scale * 50)), features);
  }
}

TEST(InkFeatureExtractor, StretchesFeaturesToTheirRanges) {
  TestEngine engine;
  Extractor extract(engine, 0x0001);
  const auto features = extract(circle);
  std::vector<i16> lows(210, -300), highs(210, 500);
  // An empty range would mean dividing by zero; such a feature has to come through unchanged.
  lows[8] = highs[8] = 77;
  const auto stretched = extract(circle, 0, 0, lows.data(), highs.data());
  for (size_t i = 0; i < 210; i++) {
    // A low of -300 goes to -1024 and a high of 500 to 1024. Nothing is cut off outside: a pen
    // value of 1024 becomes 1324 * 2048 / 800 - 1024 = 2365.
    EXPECT_EQ(stretched[i], i == 8 ? features[i] : i16((features[i] + 300) * 2048 / 800 - 1024));
  }
}

TEST(InkFeatureExtractor, ComparesTwoStrokes) {
  TestEngine engine;
  InkFeatureExtractor extractor;
  ASSERT_TRUE(extractor.initFeatureExtractor(engine.ctx, 0, 0, 0, 0x7FFFF, 0, 0, 0, 10));
  // A bar that is 99 wide, and a dot below its end. Together they are 99 wide and 49 high.
  const PointSequenceList ink = inkOf(engine.ctx, {{{0, 0}, {99, 0}}, {{97, 49}, {99, 47}}});
  // The mask has 19 bits, and one value more is written than it has bits.
  std::vector<i16> out(20);
  extractor.measureStrokePair(out.data(), &ink, 0, 1);
  // Sizes count pixels and are divided by 100 and 50, while places are distances and are divided
  // by 99 and 49. The dot is 3 by 3 pixels and starts 97 to the right and 47 down.
  const std::vector<i16> expected = {1024,
                                     256 * 50 / 100 - 1024,
                                     256 * 100 / 50 - 1024,
                                     1024 * (97 - 99) / 99,
                                     1024 * (97 - 99) / 99,
                                     1024,
                                     -1024,
                                     1024,
                                     -1024,
                                     -1024,
                                     1024,
                                     2048 * 1 / 50 - 1024,
                                     2048 * 97 / 99 - 1024,
                                     1024,
                                     2048 * 47 / 49 - 1024,
                                     1024,
                                     2048 * 3 / 100 - 1024,
                                     2048 * 3 / 50 - 1024,
                                     -1024,
                                     1024};
  EXPECT_EQ(out, expected);
}

TEST(InkFeatureExtractor, TakesAnyInkAndGivesTheSameOnEveryProcessor) {
  TestEngine engine;
  std::mt19937 random(1);
  u64 checksum = 0;
  for (const u16 flags : {0x0001, 0x2FF2, 0x1F11}) {
    Extractor extract(engine, flags);
    for (const i32 extent : {1, 3, 40, 500, 32767}) {
      for (int round = 0; round < 40; round++) {
        // Drawn in a declaration of their own, since the order in which function arguments are
        // evaluated is not fixed and the checksum depends on the order of the draws.
        const i16 baseline = i16(random()), height = i16(random());
        checksum = mixed(checksum, extract(readable(scribble(random, extent)), baseline, height));
      }
    }
  }
  EXPECT_EQ(checksum, 15000484518073337667u);

  Strokes longest(1);
  // The pen jumps across the whole range of i16 each time. That makes a path of more than 99999 *
  // 65535 units, about 6.5 billion, which no 32 bits can hold.
  for (int i = 0; i < 100000; i++) longest[0].push_back({i16(i % 2 ? -32768 : 32767), i16(random())});
  Extractor(engine, 0x1F11)(longest, -32768, 32767);
}

TEST(InkFeatureExtractor, SurvivesWithoutMemoryAndThenNeedsNoMore) {
  TestEngine engine;
  const PointSequenceList ink = inkOf(engine.ctx, circle), small = inkOf(engine.ctx, {{{0, 0}, {5, 9}}});
  std::vector<i16> expected(500), out(500);
  const auto extract = [&](InkFeatureExtractor& extractor, const PointSequenceList& from, std::vector<i16>& to) {
    return extractor.extractFeatures(engine.ctx, to.data(), &from, 0, 1, 0, 0, nullptr, nullptr);
  };
  forEachFailingAllocation(engine, [&] {
    InkFeatureExtractor extractor;
    return extractor.initFeatureExtractor(engine.ctx, 0, 0x1011, AllGlobal, 0, 30, 16, 8, 10) &&
           extract(extractor, ink, expected);
  });

  // Whatever was drawn before the memory ran out is gone again.
  InkFeatureExtractor extractor;
  ASSERT_TRUE(extractor.initFeatureExtractor(engine.ctx, 0, 0x1011, AllGlobal, 0, 30, 16, 8, 10));
  // Results are ignored here: some of these runs fail halfway, and what matters is that the same
  // extractor works afterwards.
  for (u64 n = 1; n < 20; n++) {
    engine.failAllocation(n);
    extract(extractor, ink, out);
    engine.failAllocation(0);
  }
  const u64 allocations = engine.allocationCount();
  // A different, smaller ink goes first, so that anything it left behind in the reused memory
  // would spoil the circle that follows.
  EXPECT_TRUE(extract(extractor, small, out));
  EXPECT_TRUE(extract(extractor, ink, out));
  EXPECT_EQ(out, expected);
  EXPECT_EQ(engine.allocationCount(), allocations);
}

}  // namespace
}  // namespace tavorine
