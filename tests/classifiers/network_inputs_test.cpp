// The networks' inputs, and the bonds between strokes that come out of them.
#include <gtest/gtest.h>

#include <random>

#include "classifiers/alphabetic_ink/stroke_bonds.h"
#include "classifiers/alphabetic_ink/training_view.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

using Stroke = std::vector<Point<f32>>;

/// Strokes of whole numbers, of halves, or none at all.
Stroke scribble(std::mt19937& random) {
  // Wide strokes run from -15000 to 44999, so they can span more than the 32767 that fits into 16
  // bits; the others run from -75 to 224. Half units halve both.
  const i32 extent = random() % 3 == 0 ? 60000 : 300;
  const f32 unit = random() % 3 == 0 ? 0.5f : 1.0f;
  const bool isStraight = random() % 6 == 0;
  Stroke stroke(random() % 8 == 0 ? 0 : random() % 12 + 1);
  for (auto& [x, y] : stroke) {
    // The remainder becomes signed before the subtraction; an unsigned one would wrap round
    // instead of falling below zero.
    x = f32(i32(random() % u32(extent)) - extent / 4) * unit;
    y = isStraight ? 7 : f32(i32(random() % u32(extent)) - extent / 4) * unit;
  }
  return stroke;
}

TEST(StrokeFitter, KeepsCentresOrScales) {
  TestEngine engine;
  const auto fitted = [&](const Stroke& stroke, FitSettings settings) {
    PointSequenceList out;
    // An ASSERT returns without a value, so in a lambda that returns points only an EXPECT
    // compiles.
    EXPECT_TRUE(StrokeFitter(StrokeExtent(stroke), settings).fit(engine.ctx, stroke, out));
    return std::vector<Point<i16>>(out.points.begin(), out.points.end());
  };
  using Fitted = std::vector<Point<i16>>;
  const FitSettings whenNeeded = {false, false, 1000};
  EXPECT_EQ(fitted({{0, 10}, {1000, 20}}, whenNeeded), (Fitted{{0, 10}, {1000, 20}}));
  EXPECT_EQ(fitted({{0.5f, 10}, {500.5f, 20}}, whenNeeded), (Fitted{{0, 0}, {1000, 20}}));
  // The ink is 201 by 10 around (0.5, 15). Its ends lie 100.5 from that centre, and the fractions
  // are cut off towards zero.
  EXPECT_EQ(fitted({{-100, 10}, {101, 20}}, whenNeeded), (Fitted{{-100, -5}, {100, 5}}));
  // The width of 4000 becomes 1000, and the height shrinks by the same factor of 4, from 2000 to
  // 500.
  EXPECT_EQ(fitted({{1000, 0}, {5000, 2000}}, whenNeeded), (Fitted{{0, 0}, {1000, 500}}));
  EXPECT_EQ(fitted({{3, 4}}, {true, false, 1000}), (Fitted{{0, 0}}));
  EXPECT_EQ(fitted({{3, 4}, {5, 4}}, {false, true, 1000}), (Fitted{{0, 0}, {2, 0}})) << "a flat line keeps its length";
  EXPECT_EQ(fitted({{3, 0}, {3, 32767}}, whenNeeded), (Fitted{{0, 0}, {0, 32767}}));
  EXPECT_EQ(fitted({{3, 0}, {3, 32768}}, whenNeeded), (Fitted{{0, 0}, {0, 1000}})) << "as far as there are bits";
  EXPECT_EQ(fitted({{3, 4}}, {false, true, 1000}), (Fitted{{0, 0}})) << "a dot";
}

TEST(NetworkInputs, ComparesStrokesByTheirOutline) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  std::mt19937 random(3);
  ClassifierResource514 resource;
  resource.maskedFeatureSet = 0x7FFFF;
  resource.featureSizeD = 10;
  InkFeatureExtractor extractor;
  ASSERT_TRUE(resource.initExtractor(ctx, extractor, 0, resource.maskedFeatureSet));
  for (u32 round = 0; round < 2000; round++) {
    resource.scaleMode = random() % 2;
    resource.hasScale = random() % 2;
    WideSequenceList ink;
    StrokeExtent both;
    for (u32 i = 0; i < 2; i++) {
      const Stroke stroke = scribble(random);
      // A sequence is opened even for a stroke without points, so that 0 and 1 always name the two
      // strokes.
      ASSERT_TRUE(openWideSequence(ctx, ink));
      for (const auto [x, y] : stroke) ASSERT_TRUE(appendWidePointF32(ctx, ink, x, y));
      both += StrokeExtent(stroke);
    }
    TrainingView view;
    ASSERT_TRUE(view.init(ctx, resource) && view.readPair(ctx, ink, 0, 1));

    // Both strokes go through one fitter made from their common extent. Fitted each by its own
    // extent, they would lose their places relative to each other, which the pair's features
    // measure.
    const StrokeFitter fitter(both, {resource.scaleMode != 0, resource.hasScale != 0, resource.scale});
    PointSequenceList fitted;
    ASSERT_TRUE(fitter.fit(ctx, ink.sequence(0), fitted) && fitter.fit(ctx, ink.sequence(1), fitted));
    i16 expected[20];
    extractor.measureStrokePair(expected, &fitted, 0, 1);
    ASSERT_TRUE(std::ranges::equal(view.pairVector(), expected)) << "round " << round;
  }
}

/// As the rule is stated, cut by cut and pair by pair.
i32 likelihoodOf(const StrokeBonds& bonds, i32 first, i32 last) {
  // A product of two Q15 shares, rounded. At most it is 32768 * 32768 = 2^30, so it fits into 32
  // bits with the rounding term.
  const auto both = [](i32 a, i32 b) { return (a * b + (1 << 14)) >> 15; };
  if (first == last) return bonds.split(last);
  i32 likelihood = OneQ15;
  for (i32 cut = first; cut < last; cut++) {
    i32 bridge = 0;
    // A cut is bridged by its strongest bond, but only bonds that touch one of the two strokes
    // beside it count. In a run of 0 to 3, the bond of 0 and 3 does not bridge the cut after 1.
    for (i32 a = first; a <= cut; a++) bridge = std::max(bridge, bonds.joined(a, cut + 1));
    for (i32 b = cut + 1; b <= last; b++) bridge = std::max(bridge, bonds.joined(cut, b));
    likelihood = cut == first ? bridge : both(likelihood, bridge);
  }
  return both(likelihood, bonds.split(first));
}

TEST(StrokeBonds, FindLikelihoodsOfRuns) {
  TestEngine engine;
  constexpr i32 StrokeCount = 40, SpanCount = 7;
  StrokeBonds bonds;
  ASSERT_TRUE(bonds.resize(engine.ctx, StrokeCount, SpanCount));
  std::mt19937 random(1);
  const auto share = [&] { return i32(random() % 4 == 0 ? random() % 2 * OneQ15 : random() % (OneQ15 + 1)); };
  for (i32 stroke = 0; stroke < StrokeCount; stroke++) {
    bonds.split(stroke) = share();
    // Only pairs that a run of SpanCount strokes can hold are filled: for stroke 10 those with 4
    // to 9.
    for (i32 before = std::max(0, stroke - SpanCount + 1); before < stroke; before++) {
      bonds.joined(before, stroke) = share();
    }
    std::vector<i32> likelihoods(size_t(std::min(stroke + 1, SpanCount)));
    bonds.findLikelihoods(stroke, likelihoods);
    for (i32 span = 0; span < i32(likelihoods.size()); span++) {
      // The comparison is exact, so the tested code has to multiply and round in the same order as
      // the rule above.
      ASSERT_EQ(likelihoods[size_t(span)], likelihoodOf(bonds, stroke - span, stroke)) << stroke << ", " << span;
    }
  }
}

}  // namespace
}  // namespace tavorine
