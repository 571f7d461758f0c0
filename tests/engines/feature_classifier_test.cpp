/*
 * Feeds drawn and random ink to feature classifiers and compares the three vectors they give with
 * values worked out by hand, with those of related ink, or with a checksum. A Classifier sets the
 * part up on construction; calling it loads an ink, extracts runs, shapes and directions, and
 * resets the part for the next ink. Features lie on a scale where -1024 stands for nothing and
 * 1024 for 1.0. The settings start from the shared `usual`, of which a test copies and changes
 * what it needs.
 */
#include "engines/features/feature_classifier.h"

#include <ctime>

#include "engines/drawn_ink.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

constexpr i16 GridSide = 4;
// The grid pointers lead to GridSide, which lasts as long as the program, so copies of these
// settings stay valid wherever they go.
constexpr FeatureClassifierSettings usual = {.featureMask = 0x5011,
                                             .globalFeatureBits = 0x1E1FFF,
                                             .guideFeatureBits = 0x1FF,
                                             .runFeatureBits = 0xE1FFF,
                                             .shapeFeatureBits = 0xE1FFF,
                                             .directionFeatureBits = 0xFF,
                                             .targetPointCount = 60,
                                             .crossingCellSteps = 16,
                                             .runCount = 16,
                                             .shapeGridCount = 1,
                                             .shapeGridColumns = &GridSide,
                                             .shapeGridRows = &GridSide,
                                             .directionGridCount = 1,
                                             .directionGridColumns = &GridSide,
                                             .directionGridRows = &GridSide,
                                             .tightExtents = 1,
                                             .variant = 1};

/// Places of features of the whole ink in every vector.
enum Place {
  // Slot 0 holds a constant 1024, so the 17 features of the whole ink begin at 1 and Parts comes
  // to 18, where the first run or cell begins. With a mask that leaves these features out, the
  // runs begin at 1 instead.
  Width = 1,
  Height,
  StrokeCount,
  Length,
  MeanX,
  MeanY,
  XVariance,
  YVariance,
  Covariance,
  XMaxima,
  XMinima,
  YMinima,
  YMaxima,
  OwnCrossings,
  OtherCrossings,
  Loops,
  LoopInterior,
  Parts
};
// Three of a kind make 1.0. The division drops the fraction before the shift: none gives -1024,
// one gives 682 - 1024 = -342, two give 1365 - 1024 = 341.
constexpr i16 counted(i32 count) {
  return i16(count * 2048 / 3 - 1024);
}

struct Vectors {
  std::vector<i16> runs, shapes, directions;
  bool operator==(const Vectors&) const = default;
};

struct Classifier {
  explicit Classifier(Context& context, const FeatureClassifierSettings& settings = usual) : ctx(context) {
    EXPECT_TRUE(classifier.init(ctx) && classifier->initFeatureClassifier(ctx, settings));
  }
  /// Features as they are, or stretched to the built-in ranges.
  Vectors operator()(const Strokes& strokes, i16 baseline = 0, i16 bandHeight = 0, bool stretched = false) {
    const PointSequenceList ink = inkOf(ctx, strokes);
    EXPECT_TRUE(classifier->loadFeatureClassifierInput(ctx, &ink, 0, i32(ink.count()), baseline, bandHeight));
    Vectors out;
    // With zeros as both low and high bounds the ranges are empty, and a feature with an empty
    // range is passed on unchanged. A null pointer selects the built-in ranges instead.
    const std::vector<i16> equal(2000);
    const i16* const range = stretched ? nullptr : equal.data();
    // The letters of counts and extractors do not run in parallel: the vector that group A counts
    // is written by extractor C, and the one that group C counts by extractor A. Sized by the
    // letter of its extractor, the buffer for the 274 usual features of the runs would have 146
    // places.
    out.runs.resize(size_t(classifier->featureCountGroupA()));
    out.shapes.resize(size_t(classifier->featureCountGroupB()));
    out.directions.resize(size_t(classifier->featureCountGroupC()));
    classifier->extractFeatureVectorC(range, range, out.runs.data());
    classifier->extractFeatureVectorB(range, range, out.shapes.data());
    classifier->extractFeatureVectorA(range, range, out.directions.data());
    classifier->resetFeatureClassifier();
    return out;
  }
  Context& ctx;
  LightPart<FeatureClassifier> classifier;
};

TEST(FeatureClassifier, IsSetUpOnceAndKnowsItsLengths) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  LightPart<FeatureClassifier> classifier;
  ASSERT_TRUE(classifier.init(ctx));
  EXPECT_EQ(classifier->featureClassifierScale(), 0);
  EXPECT_EQ(classifier->featureClassifierComplexity(ctx), 0.0f);
  EXPECT_EQ(classifier->featureCountGroupA(), 0);
  const PointSequenceList ink = inkOf(ctx, circle);
  EXPECT_FALSE(classifier->loadFeatureClassifierInput(ctx, &ink, 0, 1, 0, 0));

  FeatureClassifierSettings settings = usual;
  settings.variant = 3;
  EXPECT_FALSE(classifier->initFeatureClassifier(ctx, settings));
  settings.variant = 1;
  settings.runCount = 0;
  EXPECT_FALSE(classifier->initFeatureClassifier(ctx, settings));
  // With 16 features a run this would make 18 + 5000 * 16 = 80018 places, more than 16 bits can
  // count.
  settings.runCount = 5000;
  EXPECT_FALSE(classifier->initFeatureClassifier(ctx, settings)) << "a vector that no count could tell";
  engine.failAllocation(1, true);
  EXPECT_FALSE(classifier->initFeatureClassifier(ctx, usual));
  engine.failAllocation(0);
  EXPECT_EQ(classifier->featureCountGroupA(), 0);
  EXPECT_TRUE(classifier->initFeatureClassifier(ctx, usual));
  settings = usual;
  settings.runCount = 3;
  settings.variant = 2;
  // A classifier that is set up reports success and ignores new settings. Three runs would have
  // made 18 + 3 * 16 = 66 features, yet the length stays 1 + 17 + 16 * 16 = 274.
  EXPECT_TRUE(classifier->initFeatureClassifier(ctx, settings)) << "nothing to do any more";
  EXPECT_EQ(classifier->featureClassifierScale(), 1024);
  EXPECT_EQ(classifier->featureCountGroupA(), 274);
  EXPECT_EQ(classifier->featureCountGroupB(), 274);
  EXPECT_EQ(classifier->featureCountGroupC(), 1 + 17 + 16 * 8);

  // Each mask needs a classifier of its own, since the first settings stick. The lengths add up
  // from the constant, 256 for the runs, 17 for the whole ink (0x0010) and 9 for the relation to
  // the band (0x0100 or 0x0200). A mask without runs, such as 0x3010, gives 0 and not 18.
  const auto count = [&](u16 mask) {
    settings = usual;
    settings.featureMask = mask;
    return Classifier(ctx, settings).classifier->featureCountGroupA();
  };
  EXPECT_EQ(count(0x0001), 257);
  EXPECT_EQ(count(0x0111), 274 + 9);
  EXPECT_EQ(count(0x0211), 274 + 9);
  EXPECT_EQ(count(0x3010), 0);
}

TEST(FeatureClassifier, DescribesABar) {
  TestEngine engine;
  const Vectors bar = Classifier(engine.ctx)({{{20, 9}, {84, 9}, {148, 9}}});
  const auto& runs = bar.runs;
  EXPECT_EQ(runs[0], 1024);
  EXPECT_EQ(runs[Width], 2 * (128 * 1024 / 129) - 1024);
  EXPECT_EQ(runs[StrokeCount], -1024);
  EXPECT_EQ(runs[XVariance], 1024);
  EXPECT_EQ(runs[YVariance], -1024);
  EXPECT_EQ(runs[XMaxima], counted(1));
  EXPECT_EQ(runs[XMinima], counted(1));
  EXPECT_EQ(runs[YMinima], counted(0)) << "y does not change";
  EXPECT_EQ(runs[Loops], counted(0));
  // The first run has the start of the stroke, the last one its end, and x grows from run to run.
  for (size_t run = 0; run < 16; run++) {
    const i16* features = &runs[Parts + run * 16];
    // Sixteen runs share the range from -1024 to 1024, 128 units each, so the middle of the first
    // is -960. The tolerance is half a run.
    EXPECT_NEAR(features[0], i32(run) * 128 - 960, 64) << run;
    EXPECT_EQ(features[4], run == 0 ? 1024 : -1024);
    EXPECT_EQ(features[5], run == 15 ? 1024 : -1024);
  }
  // It lies in the topmost row of the grid and leads east: a quarter of the path in each cell, where a sixteenth is 1.0
  // above none.
  for (size_t cell = 0; cell < 16; cell++) {
    const i16* features = &bar.directions[Parts + cell * 8];
    // A quarter is four sixteenths, each of which adds 2048 to -1024. The result, 7168, shows that
    // features may go well beyond 1024.
    EXPECT_NEAR(features[0], cell < 4 ? 4 * 2048 - 1024 : -1024, 300) << cell;
    for (size_t direction = 1; direction < 8; direction++) EXPECT_EQ(features[direction], -1024);
    EXPECT_EQ(bar.shapes[Parts + cell * 16 + 2] > -1024, cell < 4) << "points";
  }
}

TEST(FeatureClassifier, CountsTurnsCrossingsAndLoops) {
  TestEngine engine;
  Classifier classifier(engine.ctx);
  const auto places = [&](const Strokes& strokes) {
    const std::vector<i16> runs = classifier(strokes).runs;
    return std::vector<i16>(runs.begin() + XMaxima, runs.begin() + LoopInterior);
  };
  const Strokes down = {{{0, 0}, {300, 300}}}, up = {{{0, 300}, {300, 0}}};
  EXPECT_EQ(places({down[0], up[0]}),
            (std::vector<i16>{counted(2), counted(2), counted(2), counted(2), counted(0), counted(2), counted(0)}))
      << "a cross";
  // The ends of a stroke count as turning points. x rises to 300, stays there and falls back,
  // which gives one maximum and two minima; y runs 0, 300, 0, 300 and has two of both. The one
  // crossing counts twice, once for each segment, as it counts once for each stroke in the cross
  // above.
  EXPECT_EQ(places({{{0, 0}, {300, 300}, {300, 0}, {0, 300}}}),
            (std::vector<i16>{counted(1), counted(2), counted(2), counted(2), counted(2), counted(0), counted(1)}))
      << "the same in one stroke";
  EXPECT_EQ(places({{{0, 0}, {0, 300}}, {{100, 0}, {100, 300}}}),
            (std::vector<i16>{counted(0), counted(0), counted(2), counted(2), counted(0), counted(0), counted(0)}))
      << "two lines that do not meet";
  EXPECT_GT(classifier({{{0, 0}, {300, 300}, {300, 0}, {0, 300}}}).runs[LoopInterior], 0) << "most of it";

  // Nothing of an ink stays behind for the next one.
  const Vectors dot = Classifier(engine.ctx)({{{5, 5}}});
  EXPECT_EQ(classifier({{{5, 5}}}), dot);
  EXPECT_EQ(dot.runs[OwnCrossings], counted(0));
  EXPECT_EQ(classifier({{}}), dot) << "no point at all";

  const PointSequenceList plain = inkOf(engine.ctx, down), tangle = inkOf(engine.ctx, circle);
  const auto complexity = [&](const PointSequenceList& ink) {
    EXPECT_TRUE(classifier.classifier->loadFeatureClassifierInput(engine.ctx, &ink, 0, 1, 0, 0));
    classifier.classifier->resetFeatureClassifier();
    return classifier.classifier->featureClassifierComplexity(engine.ctx);
  };
  // The straight line counts as 4 on a logistic curve with its middle at 40 and a slope of 0.1: 1
  // / (1 + e^3.6) is about 0.027.
  EXPECT_FLOAT_EQ(complexity(plain), f32(1 / (1 + std::exp(0.1 * (40 - 4)))));
  EXPECT_GT(complexity(tangle), complexity(plain));
}

TEST(FeatureClassifier, RelatesInkToItsBand) {
  TestEngine engine;
  FeatureClassifierSettings settings = usual;
  settings.featureMask = 0x0101;
  // Half of the line lies in the band, a quarter above and a quarter below.
  const auto runs =
      Classifier(engine.ctx, settings)({{{50, 100}, {50, 200}, {50, 300}, {50, 400}, {50, 500}}}, 400, 200).runs;
  // The band spans y from 200 to 400, the line y from 100 to 500. The last three values are the
  // shares above, in and below the band: a quarter is 2048 / 4 - 1024 = -512, a half is 0. The
  // nine features follow the runs at 1 + 16 * 16 = 257, because this mask leaves out the 17 of the
  // whole ink.
  const std::vector<i32> expected = {
      -1024, 2 * 512 - 1024, 2 * 256 - 1024, 4096 / 4 - 512 / 4 - 1024, 512 / 2 - 1024, 512 / 2 - 1024, -512, 0, -512};
  for (size_t i = 0; i < 9; i++) EXPECT_NEAR(runs[257 + i], expected[i], 50) << i;
}

TEST(FeatureClassifier, StretchesFeaturesAndNarrowsThemAsItsVariantDoes) {
  TestEngine engine;
  FeatureClassifierSettings second = usual;
  second.variant = 2;
  const Vectors plain = Classifier(engine.ctx)(circle);
  EXPECT_EQ(Classifier(engine.ctx, second)(circle), plain);
  const Vectors stretched = Classifier(engine.ctx, second)(circle, 0, 0, true);
  for (size_t i = 1; i < 274; i++) {
    const auto expect = [&](const FeatureRanges& ranges, i16 from, i16 to) {
      const i32 low = ranges.lows[i], range = ranges.highs[i] - low;
      // The low bound goes to -1024 and the high one to 1024: with bounds of 0 and 512 a feature
      // of 128 becomes 128 * 2048 / 512 - 1024 = -512.
      EXPECT_EQ(to, range == 0 ? from : (from - low) * 2048 / range - 1024);
    };
    expect(usualRunRanges, plain.runs[i], stretched.runs[i]);
    expect(usualShapeRanges, plain.shapes[i], stretched.shapes[i]);
  }
  EXPECT_EQ(stretched.runs[0], 1024);
  EXPECT_EQ(stretched.directions, plain.directions);

  // 17 dots in one run.
  FeatureClassifierSettings settings = usual;
  settings.runCount = 1;
  Strokes dots(17, {{0, 0}});
  const size_t starts = Parts + 4;
  // Each dot starts in the single run and adds 2048, so 17 of them give 33792, above the 32767
  // that an i16 can hold. Variant 1 keeps the low 16 bits, which gives -31744; variant 2 stops at
  // 32767.
  EXPECT_EQ(Classifier(engine.ctx, settings)(dots).runs[starts], i16(17 * 2048 - 1024));
  settings.variant = 2;
  EXPECT_EQ(Classifier(engine.ctx, settings)(dots).runs[starts], 32767);
}

TEST(FeatureClassifier, DoesNotCareWhereInkLiesOrHowLargeItIs) {
  TestEngine engine;
  FeatureClassifierSettings settings = usual;
  settings.featureMask = 0xA111;
  Classifier classifier(engine.ctx, settings);
  std::mt19937 random(3);
  for (int round = 0; round < 50; round++) {
    Strokes strokes = scribble(random, 40);
    // This segment survives the division by 8 below as (1, 0), so the small ink still has some
    // extent.
    strokes.push_back({{0, 0}, {10, 1}});
    const Vectors vectors = classifier(strokes, 30, 25);
    EXPECT_EQ(classifier(moved(strokes, 1, 12345, -30000), 30 - 30000, 25), vectors);
    // The longest segment of such ink allows no more than 128 / 113 before it is scaled down again.
    Strokes small = strokes;
    for (auto& stroke : small) {
      for (auto& point : stroke) point = {i16(point.x / 8), i16(point.y / 8)};
    }
    // Both sides come from the divided ink, because the division rounds and `strokes` itself is no
    // exact multiple of it. Baseline and band height have to grow with the ink: 4 and 3 become 8
    // and 6.
    EXPECT_EQ(classifier(moved(small, 2, 0, 0), 8, 6), classifier(small, 4, 3));
  }
}

TEST(FeatureClassifier, TakesAnyInkAndGivesTheSameOnEveryProcessor) {
  TestEngine engine;
  std::mt19937 random(2);
  u64 checksum = 0;
  for (const u16 mask : {0x5111, 0xA1F1}) {
    for (const i32 cellSteps : {0, 2, 1000}) {
      FeatureClassifierSettings settings = usual;
      settings.featureMask = mask;
      settings.crossingCellSteps = cellSteps;
      settings.tightExtents = cellSteps != 0;
      settings.variant = mask == 0x5111 ? 1 : 2;
      settings.targetPointCount = cellSteps == 1000 ? 500 : 60;
      Classifier classifier(engine.ctx, settings);
      for (const i32 extent : {1, 3, 40, 500, 32767}) {
        for (int round = 0; round < 20; round++) {
          // std::mt19937 gives the same numbers on every platform, and they are drawn in a fixed
          // order: baseline, band height, ink. The checksum hangs on this order and on that of the
          // loops.
          const i16 baseline = i16(random()), bandHeight = i16(random() % 200);
          const Vectors vectors = classifier(scribble(random, extent), baseline, bandHeight);
          for (const auto* vector : {&vectors.runs, &vectors.shapes, &vectors.directions}) {
            checksum = mixed(checksum, *vector);
          }
        }
      }
    }
  }
  EXPECT_EQ(checksum, 11744764476269650124u);

  Strokes longest(1);
  // Neighbouring points are 65535 apart in x, too far for a 16-bit difference, and the whole path
  // is longer than 6.5 billion, too long for a 32-bit sum.
  for (int i = 0; i < 100000; i++) longest[0].push_back({i16(i % 2 ? -32768 : 32767), i16(random())});
  Classifier classifier(engine.ctx);
  classifier(longest);
  const PointSequenceList ink = inkOf(engine.ctx, longest);
  const u64 allocations = engine.allocationCount();
  EXPECT_TRUE(classifier.classifier->loadFeatureClassifierInput(engine.ctx, &ink, 0, 1, 0, 0));
  EXPECT_EQ(engine.allocationCount(), allocations) << "room for one ink is room for the next";
}

TEST(FeatureClassifier, IsSoonDoneWithHatching) {
  TestEngine engine;
  std::mt19937 random(3);
  Strokes strokes(30000);
  for (auto& stroke : strokes) {
    // Every stroke passes through (499.5, 500), so any two of them cross or coincide. Going
    // through the pairs one by one would mean about 450 million comparisons.
    const i16 x = i16(random() % 1000);
    stroke = {{x, 0}, {i16(999 - x), 1000}};
  }
  Classifier classify(engine.ctx);
  const std::clock_t start = std::clock();
  EXPECT_NE(classify(strokes).directions[OtherCrossings], counted(0));
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 5) << "each stroke was compared with each";
}

TEST(FeatureClassifier, SurvivesWithoutMemory) {
  TestEngine engine;
  const PointSequenceList ink = inkOf(engine.ctx, circle);
  FeatureClassifierSettings settings = usual;
  settings.featureMask = 0xA011;
  settings.targetPointCount = 300;
  forEachFailingAllocation(engine, [&] {
    LightObject* object = newLightObject(engine.ctx, FeatureClassifier::record, nullptr, 0);
    if (!object) return false;
    auto& classifier = *static_cast<FeatureClassifier*>(object);
    // The && keeps ink from being loaded where the setup failed. In either case the object is
    // deleted below, so one that is half set up goes through its cleanup too.
    const bool done = classifier.initFeatureClassifier(engine.ctx, settings) &&
                      classifier.loadFeatureClassifierInput(engine.ctx, &ink, 0, 1, 0, 0);
    deleteLightObject(engine.ctx, object);
    return done;
  });
}

}  // namespace
}  // namespace tavorine
