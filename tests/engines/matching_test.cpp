/*
 * Checks the parts that compare ink by shape: a least squares fit of scale and shift, a matcher
 * that warps one row of points onto another, a quantizer that turns distances to templates into
 * features, and a resampler that scores how far strokes are retraced. The Matching fixture builds
 * the ink, runs one of them and returns plain values. Data runs from ink through
 * extractMatchFeatures to warpedDistance, and the quantizer does both with the matcher it is
 * given. Results are compared with numbers worked out by hand, with a plain second implementation
 * of the warping, or with checksums.
 */
#include "engines/drawn_ink.h"
#include "engines/matching/ink_box_quantizer.h"
#include "engines/matching/stroke_resampler.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Values = std::vector<i16>;
using Settings = InkInterpolator::Parameters;

// Band, fit passes and weights are neutral by default. Feature set 127 stands for all seven values
// of a point and 6 for x and y alone.
Settings settingsOf(u16 points, u16 band = 0, u8 fitPasses = 0, u8 absolute = 1, u8 featureSet = 127) {
  return {points, band, fitPasses, absolute, featureSet, {1, 1, 1, 1, 1, 1, 1}};
}

/// Points that have nothing but a place.
Values placed(const std::vector<Point<i16>>& points) {
  // A point has seven values: whether it starts a stroke, x, y, then cosine and sine of its
  // direction and of its turn.
  Values values;
  for (const auto [x, y] : points) values.insert(values.end(), {0, x, y, 0, 0, 0, 0});
  return values;
}

struct Matching : testing::Test {
  Values extract(const Settings& settings, const Strokes& strokes) {
    const PointSequenceList ink = inkOf(ctx, strokes);
    Values values(settings.pointCount * 7u, 7777);
    EXPECT_TRUE(create<InkInterpolator>(ctx, settings)->extractMatchFeatures(ctx, &ink, values.data()));
    return values;
  }
  /// Of all points together.
  f32 distance(const Settings& settings, const Values& a, const Values& b) {
    // The matcher returns a mean over the points with 8192 as one; multiplying brings back the
    // plain sum that the tests work out.
    return create<InkInterpolator>(ctx, settings)->warpedDistance(ctx, a.data(), b.data()) *
           f32(settings.pointCount * 8192);
  }
  bool addTemplate(InkBoxQuantizer& quantizer, const Strokes& strokes) {
    const PointSequenceList ink = inkOf(ctx, strokes);
    return quantizer.addTemplate(ctx, &ink);
  }
  Values quantize(InkBoxQuantizer& quantizer, const Strokes& strokes, i32 baseline, i16 unit, const i16* lows = nullptr,
                  const i16* highs = nullptr) {
    const PointSequenceList ink = inkOf(ctx, strokes);
    // The features must be computed before they are written, as writeQuantizedFeatures gets no ink
    // of its own.
    EXPECT_TRUE(quantizer.computeShapeFeatures(ctx, &ink, baseline, unit));
    Values values(quantizer.quantizerFeatureCount(ctx), 7777);
    quantizer.writeQuantizedFeatures(ctx, lows, highs, values.data());
    return values;
  }
  f32 retrace(StrokeResampler& resampler, const WideStrokes& strokes) {
    const WideSequenceList ink = wideInkOf(ctx, strokes);
    EXPECT_TRUE(resampler.resampleAllStrokes(ctx, &ink));
    return resampler.retraceAverage(ctx);
  }

  TestEngine engine{describe<LeastSquaresAccumulator>(KindConcrete, 3), describe<InkInterpolator>(KindConcrete, 3),
                    describe<InkBoxQuantizer>(KindConcrete, 3), describe<StrokeResampler>(KindConcrete, 3)};
  // Refers into engine and so has to be declared after it, because members are initialised in the
  // order of declaration.
  Context& ctx = engine.ctx;
};

TEST_F(Matching, LeastSquaresFindScaleAndShift) {
  auto fitter = create<LeastSquaresAccumulator>(ctx);
  f64 scale = 0, x = 0, y = 0;
  // Without pairs the call fails but still sets the scale to 1.
  EXPECT_TRUE(!fitter->solveScaleOffset(ctx, &scale, &x, &y) && scale == 1);
  fitter->addPointPair(ctx, 1, 2, 5, 3);
  EXPECT_TRUE(fitter->solveScaleOffset(ctx, &scale, &x, &y) && scale == 1 && x == 4 && y == 1);
  // Twice as wide and four times as high.
  fitter->addPointPair(ctx, 3, 4, 9, 11);
  // There is one scale for both directions, here the mean of 2 and 4. The middle (2, 3) must land
  // on (7, 7), so the shift is 7 - 3 * 2 = 1 and 7 - 3 * 3 = -2.
  EXPECT_TRUE(fitter->solveScaleOffset(ctx, &scale, &x, &y) && scale == 3 && x == 1 && y == -2);
  fitter->resetSums(ctx);
  EXPECT_FALSE(fitter->solveScaleOffset(ctx, &scale, &x, &y));
}

// ---- the matcher ----

TEST_F(Matching, PointsTellPlaceDirectionAndTurn) {
  Values bar;
  // The width of 100 becomes 8192, in four steps of 2048. A flat bar is centred at 4096. The empty
  // strokes and the repeated point change nothing.
  for (i16 i = 0; i < 5; i++) bar.insert(bar.end(), {i16(i ? -8192 : 8192), i16(2048 * i), 4096, 8192, 0, 8192, 0});
  EXPECT_EQ(extract(settingsOf(5), {{}, {{10, 7}, {30, 7}, {30, 7}, {110, 7}}, {}}), bar);

  // 8192 / sqrt(2) = 5793
  Settings settings = settingsOf(3);
  const Strokes corner = {{{0, 0}, {100, 0}, {100, 100}}};
  // The three points are 100 apart. The middle one lies on the corner: its direction is halfway
  // between right and down, and its turn is a full right angle.
  EXPECT_EQ(extract(settings, corner), (Values{8192,  0,    0,    8192, 0,    5793, 5793,  //
                                               -8192, 8192, 0,    5793, 5793, 0,    8192,  //
                                               -8192, 8192, 8192, 0,    8192, 5793, 5793}));
  std::ranges::copy(std::array{0.0f, 2.0f, 9.0f, 0.5f, -0.5f, 1.0f, 1.0f}, settings.weights);
  const Values weighted = extract(settings, corner);
  // The weights apply to rounded values: 5793 / 2 = 2896.5 goes to 2897, away from zero. 9 * 8192
  // = 73728 doesn't fit and is held at 32767.
  EXPECT_EQ(Values(weighted.begin() + 7, weighted.begin() + 17),
            (Values{0, 16384, 0, 2897, -2897, 0, 8192, 0, 16384, 32767}));
}

TEST_F(Matching, StepsRunOnAcrossStrokes) {
  // Steps of 40: the second stroke has its first point after 20.
  const Values values = extract(settingsOf(5), {{{0, 0}, {60, 0}}, {{0, 50}, {100, 50}}});
  std::vector<std::array<i16, 3>> points;
  for (size_t i = 0; i < values.size(); i += 7) points.push_back({values[i], values[i + 1], values[i + 2]});
  // The length of 160 gives four steps of 40. The third point is 80 along, 20 into the second
  // stroke: 8192 * 20 / 100 = 1638. The ink is half as high as wide and is centred, so y is 2048
  // or 6144.
  EXPECT_EQ(points,
            (decltype(points){
                {8192, 0, 2048}, {-8192, 3277, 2048}, {8192, 1638, 6144}, {-8192, 4915, 6144}, {-8192, 8192, 6144}}));

  // Dots: the last is repeated, or those beyond the count are left out.
  EXPECT_EQ(extract(settingsOf(2), {{{5, 5}}}), (Values{8192, 0, 0, 0, 0, 0, 0, 8192, 0, 0, 0, 0, 0, 0}));
  // The third dot is left out but still counts for the extent, so the second lies in the middle at
  // 4096.
  EXPECT_EQ(extract(settingsOf(2), {{{0, 0}}, {{4, 4}}, {{8, 8}}}),
            (Values{8192, 0, 0, 0, 0, 0, 0, 8192, 4096, 4096, 0, 0, 0, 0}));
}

TEST_F(Matching, WarpingAndFittingByHand) {
  const Values a = placed({{0, 0}, {100, 0}, {200, 0}, {300, 0}}), b = placed({{0, 0}, {0, 0}, {100, 0}, {300, 0}});
  EXPECT_EQ(distance(settingsOf(4), a, b), 200);
  EXPECT_EQ(distance(settingsOf(4, 1), a, b), 200);
  // Within the wider band the first point of a can meet both zeros of b, its 100 meets the 100,
  // and only its 200 is left 100 away. In the narrower bands the pairs (100, 0) and (200, 100)
  // cost 200.
  EXPECT_EQ(distance(settingsOf(4, 2), a, b), 100);
  EXPECT_EQ(distance(settingsOf(4, 2, 0, 0), a, b), 100 * 100 / 8192);
  // Feature set 5 is neither of the two sets used elsewhere here, and it gives no match.
  EXPECT_EQ(create<InkInterpolator>(ctx, settingsOf(4, 2, 0, 1, 5))->warpedDistance(ctx, a.data(), b.data()),
            InkInterpolator::NoMatch);

  // This is a, three times as large and shifted by (50, -70), which a single fit pass undoes
  // completely.
  const Values larger = placed({{50, -70}, {350, -70}, {650, -70}, {950, -70}});
  EXPECT_GT(distance(settingsOf(4, 2), a, larger), 1000);
  EXPECT_EQ(distance(settingsOf(4, 2, 1), a, larger), 0);
}

/// Warping with whole matrices.
u64 plainWarpedSum(const Settings& settings, const Values& a, const Values& b, LeastSquaresAccumulator& fitter,
                   Context& ctx) {
  const int n = settings.pointCount, w = settings.bandWidth;
  f64 s = 1, t[3] = {};
  const auto moved = [&](int i, int k) { return s * a[7 * i + k] + t[k]; };
  const auto d = [&](int i, int j, bool all) {
    u64 sum = 0;
    for (int k = all ? 0 : 1; k < (all ? 7 : 3); k++) {
      // Only x and y are scaled and shifted, and the difference is rounded before it is summed up.
      const i64 e = std::llround((k == 1 || k == 2 ? moved(i, k) : a[7 * i + k]) - b[7 * j + k]);
      sum += settings.absolute ? std::abs(e) : e * e;
    }
    // Squares are divided by 8192 to bring them back to the scale of the plain differences.
    return settings.absolute ? sum : sum >> 13;
  };
  const auto fit = [&](const std::vector<Point<int>>& pairs) {
    fitter.resetSums(ctx);
    for (const auto [i, j] : pairs)
      fitter.addPointPair(ctx, f32(moved(i, 1)), f32(moved(i, 2)), b[7 * j + 1], b[7 * j + 2]);
    f64 factor, x, y;
    fitter.solveScaleOffset(ctx, &factor, &x, &y);
    // The fit was made on points that had already been moved, so it is put on top of the earlier
    // one: factor * (s * p + t) + x.
    s *= factor, t[1] = x + factor * t[1], t[2] = y + factor * t[2];
  };
  const auto warp = [&] {
    std::map<std::pair<int, int>, std::pair<u64, std::vector<Point<int>>>> cells;
    for (int i = 0; i < n; i++) {
      for (int j = 0; j < n; j++) {
        // The band reaches from i - w to i + w - 1, and the cell in column 0 at its lower edge is
        // left out as well.
        if (j >= i + w || j < i - w || (j == 0 && i == w)) continue;
        std::pair<u64, std::vector<Point<int>>> best{i + j ? UINT32_MAX : 0, {}};
        for (const auto& from : {std::pair{i - 1, j}, {i, j - 1}, {i - 1, j - 1}}) {
          // Only a smaller sum replaces the best, so the order of the three neighbours decides
          // ties. It matters, because the path decides the next fit.
          if (cells.contains(from) && cells[from].first < best.first) best = cells[from];
        }
        best.first += d(i, j, settings.featureSet == 127);
        // The first pair is left out of the path; its cost is added back at the end.
        if (i + j) best.second.insert(best.second.begin(), {i, j});
        cells[{i, j}] = best;
      }
    }
    return cells[{n - 1, n - 1}].second;
  };
  const auto cost = [&](const std::vector<Point<int>>& path, bool all) {
    return std::accumulate(path.begin(), path.end(), u64(0), [&](u64 sum, auto p) { return sum + d(p.x, p.y, all); });
  };

  std::vector<Point<int>> path;
  for (int i = 0; i < n; i++) path.push_back({i, i});
  if (settings.fitPasses) fit(path);
  path = warp();
  u64 best = UINT32_MAX;
  // A path that turns out no better than the one before ends the loop, yet it is the one that is
  // kept, together with the latest fit.
  for (int pass = 1; pass < settings.fitPasses && cost(path, settings.featureSet == 127) < best; pass++) {
    best = cost(path, settings.featureSet == 127);
    fit(path);
    path = warp();
  }
  // The result counts all seven values, even where the path was found by x and y alone.
  return cost(path, true) + d(0, 0, true);
}

TEST_F(Matching, WarpingInABandEqualsWarpingInWholeMatrices) {
  std::mt19937 random(1);
  auto fitter = create<LeastSquaresAccumulator>(ctx);
  for (u32 i = 0; i < 200; i++) {
    const auto below = [&](u32 n) { return u8(random() % n); };
    // Values in braces are evaluated from left to right, so the random draws keep their order with
    // every compiler. There are 2 to 8 points, bands of 1 to 5 and up to 4 passes.
    const Settings settings = {u16(2 + below(7)), u16(1 + below(5)), below(5), below(2), u8(below(2) ? 6 : 127)};
    Values a(settings.pointCount * 7u), b = a;
    for (Values* values : {&a, &b}) {
      for (i16& value : *values) value = i16(i % 2 ? below(3) * 500 : below(200) * 40);  // with ties and without
    }
    ASSERT_NEAR(distance(settings, a, b), f64(plainWarpedSum(settings, a, b, *fitter, ctx)), 0.1) << i;
  }
}

TEST_F(Matching, MatcherRefusesWhatItCannotDescribe) {
  // 9363 points would have 65541 values, more than 16 bits can count; 9362 would still fit with
  // 65534.
  for (const u16 points : {0, 1, 9363}) EXPECT_FALSE(create<InkInterpolator>(ctx, settingsOf(points)));
  i16 out[14];
  const PointSequenceList empty = inkOf(ctx, {{}}), ink = inkOf(ctx, circle);
  EXPECT_FALSE(create<InkInterpolator>(ctx, settingsOf(2))->extractMatchFeatures(ctx, &empty, out));
  EXPECT_FALSE(create<InkInterpolator>(ctx)->extractMatchFeatures(ctx, &ink, out));
  EXPECT_FALSE(create<InkBoxQuantizer>(ctx)->computeShapeFeatures(ctx, &ink, 0, 1));
  EXPECT_FALSE(create<InkBoxQuantizer>(ctx)->addTemplate(ctx, &ink));
}

// ---- the quantizer ----

const Strokes flat = {{{0, 0}, {100, 0}}}, upright = {{{0, 0}, {0, 100}}};

TEST_F(Matching, QuantizerGivesSimilarities) {
  auto matcher = create<InkInterpolator>(ctx, settingsOf(2));
  auto quantizer = create<InkBoxQuantizer>(ctx, InkBoxQuantizer::Parameters{matcher.get(), 0.2f, 0x80});
  // Ink without points is refused as a template and must not take a place among the others.
  ASSERT_TRUE(addTemplate(*quantizer, flat) && !addTemplate(*quantizer, {}) && addTemplate(*quantizer, upright));
  // Each point differs by half in x and y and by one in cosine and sine: 3 times 0.2.
  EXPECT_EQ(quantize(*quantizer, flat, 0, 10), (Values{1024, 1024, 1024 * 4 / 16}));
  const i16 lows[] = {0, -1024, 7}, highs[] = {4096, 1024, 7};
  // The first is stretched to 1024 * 2048 / 4096 - 1024 = -512. The last has an empty range and
  // stays as it is.
  EXPECT_EQ(quantize(*quantizer, flat, 0, 10, lows, highs), (Values{-512, 1024, 256}));
  EXPECT_EQ(quantizer->templateMemorySize(ctx), 4 * 2 + 4 + 2 * 14 * 3 + 4u);
}

TEST_F(Matching, QuantizerMeasuresInWholeSteps) {
  auto matcher = create<InkInterpolator>(ctx, settingsOf(2));
  const auto measures = [&](u32 flags, i32 baseline, i16 unit) {
    // 79 wide and 100 high, of length 179, with a mean y of 100 / 6.
    const Strokes strokes = {{{0, 0}, {79, 0}}, {{0, 0}, {0, 100}}, {{1, 0}}, {{2, 0}}};
    return quantize(*create<InkBoxQuantizer>(ctx, InkBoxQuantizer::Parameters{matcher.get(), 1, flags}), strokes,
                    baseline, unit);
  };
  // One value leads and one follows for each flag. The length of 179 gives 256 * 179 / 10 - 1024 =
  // 3558.
  EXPECT_EQ(measures(127, 55, 10), (Values{1024, 0, 2048, 4096, 3558, -1024, 1024, 1024}));
  EXPECT_EQ(measures(0x70, -30, 10), (Values{1024, 1024, -3072, 5120}));
  // Results too large for an i16 are held at 32767.
  EXPECT_EQ(measures(0x42, INT32_MIN, 1), (Values{1024, 32767, 32767}));
  // A unit of 0 is accepted and must not lead to a division by zero.
  EXPECT_EQ(measures(127, 55, 0), (Values{1024, 0, -1024, -1024, -1024, 0, -1024, -1024}));
}

TEST_F(Matching, QuantizerIsStoredWithItsMatcher) {
  const std::vector<u8> matcher = StoredBytes(TypeId::InkInterpolator, 256)
                                      .add(u16(2), u16(1), u8(2), u8(1), u8(6))
                                      .addAll(std::array{1.f, 1.f, 1.f, 1.f, 1.f, 1.f, 1.f})
                                      .bytes();
  // The matcher is stored inside the quantizer, followed by the number of templates, their values,
  // the distance weight and the flags.
  const std::vector<u8> stored = StoredBytes(TypeId::InkBoxQuantizer, 256)
                                     .addAll(matcher)
                                     .add(u16(1))
                                     .addAll(extract(settingsOf(2), upright))
                                     .add(0.2f, u32(1))
                                     .bytes();
  host::Object loaded = engine.load(stored);
  ASSERT_TRUE(loaded);
  EXPECT_EQ(quantize(*loaded.as<InkBoxQuantizer>(), flat, 0, 10), (Values{1024, 256, -1024}));
  EXPECT_EQ(engine.save(loaded), stored);
  sweepStoredForm(engine, loaded,
                  [&](host::Object& damaged) { quantize(*damaged.as<InkBoxQuantizer>(), circle, 0, 9); });

  sweepDamagedForm(engine, matcher, [&](host::Object& damaged) {
    // Damaged bytes can load as something else, which the cast would not notice.
    if (!ctx.isInstanceOf(damaged.as<InkInterpolator>(), TypeId::InkInterpolator)) return;
    InkInterpolator& own = *damaged.as<InkInterpolator>();
    // Sized by the loaded matcher itself, since its point count may have changed. Both sides are
    // the same values, so the distance can only be 0 or no match.
    const Values values(own.matcherValueCount(ctx), 100);
    const f32 result = own.warpedDistance(ctx, values.data(), values.data());
    EXPECT_TRUE(result == 0 || result == InkInterpolator::NoMatch);
  });
  host::Object blank = engine.create(TypeId::InkBoxQuantizer);
  // Without a matcher there is nothing complete to store.
  EXPECT_FALSE(engine.save(blank));
}

// ---- retracing ----

/// Nine points over a length of 200 are 25 apart.
constexpr StrokeResampler::Parameters retracing = {9, 0.1f, 0.2f, 0.4f, 0.5f, 0.88f, 2, 0.25f, 0.75f};

TEST_F(Matching, RetracedStepsScoreByNearnessAndAngle) {
  auto resampler = create<StrokeResampler>(ctx, retracing);
  EXPECT_EQ(resampler->retraceValue(ctx), 1);
  EXPECT_EQ(retrace(*resampler, {{{0, 0}, {200, 0}}}), 0);
  // Of seven steps four have a twin; the two at the turn are each other's neighbours.
  EXPECT_FLOAT_EQ(retrace(*resampler, {{{0, 0}, {100, 0}, {0, 0}}}), 4 * 0.4f / 7);
  // At 10 apart the strokes are as far from each other as the radius reaches, and nothing scores.
  EXPECT_EQ(retrace(*resampler, {{{0, 0}, {100, 0}}, {{0, 10}, {100, 10}}}), 0);
  // Of eight steps four have a twin at half the radius.
  EXPECT_FLOAT_EQ(retrace(*resampler, {{{0, 0}, {100, 0}}, {{0, 5}, {100, 5}}}), 0.25f);
  // The average of 0.25 is taken from 1 and goes through a logistic curve with its middle at 0.88
  // and steepness 2, which is then fitted between 0.25 and 0.75.
  EXPECT_NEAR(resampler->retraceValue(ctx), 0.25 + 0.5 / (1 + std::exp(-2 * (0.75 - 0.88))), 1e-6);
  EXPECT_EQ(resampler->retraceComplement(ctx), 1 - resampler->retraceValue(ctx));
  // Two steps cross in their middles at a sine of 0.28.
  EXPECT_NEAR(retrace(*resampler, {{{0, 0}, {100, 0}}, {{1.5, -10.5}, {97.5, 17.5}}}),
              0.44 * (2 + 2 * (1 - std::hypot(1, 7) / 9.6)) / 8, 1e-5);
}

TEST_F(Matching, ResamplerTakesRangesAndUnsoundInk) {
  StrokeResampler::Parameters parameters = retracing;
  parameters.outputLow = parameters.outputHigh = 5;
  auto resampler = create<StrokeResampler>(ctx, parameters);
  const WideSequenceList ink = wideInkOf(ctx, {{{9, 9}, {0, 900}}, {{0, 0}, {100, 0}}, {}, {{0, 5}, {100, 5}}});
  // Takes the strokes at 1, 2 and 3. The long first one is left out and the empty one changes
  // nothing, so the average is 0.25 again.
  EXPECT_TRUE(resampler->resampleStrokes(ctx, &ink, 1, 3));
  EXPECT_FALSE(resampler->resampleStrokes(ctx, &ink, 1, 4) || resampler->resampleStrokes(ctx, &ink, -1, 3));
  // The refused ranges leave the last result in place. As the low and high outputs are equal, the
  // curve is used unstretched from 0 to 1.
  EXPECT_NEAR(resampler->retraceValue(ctx), 1 / (1 + std::exp(-2 * (0.75 - 0.88))), 1e-6);

  for (const WideStrokes& strokes : unsoundInks()) {
    const f32 average = retrace(*resampler, strokes);
    EXPECT_TRUE(average >= 0 && average <= 1);
  }
  // What a stored model asks for beyond all use costs neither minutes nor gigabytes.
  parameters.pointCount = StrokeResampler::MostPoints;
  auto fine = create<StrokeResampler>(ctx, parameters);
  parameters.pointCount = UINT32_MAX;
  auto finest = create<StrokeResampler>(ctx, parameters);
  const WideStrokes retraced = {{{0, 0}, {100, 0}, {0, 0}}};
  // Counts above MostPoints are held at it, so both give the same average.
  EXPECT_EQ(retrace(*finest, retraced), retrace(*fine, retraced));
  parameters.pointCount = 1;
  EXPECT_FALSE(create<StrokeResampler>(ctx, parameters));
}

TEST_F(Matching, ScribblesGiveTheSameNumbersOnEveryProcessor) {
  std::mt19937 random(9);
  auto resampler = create<StrokeResampler>(ctx, StrokeResampler::Parameters{60, 0.15f, 0.3f, 0.4f, 0.5f, 0.88f, 2});
  const Settings settings = settingsOf(24, 4, 3, 0);
  u64 checksum = 0;
  for (int i = 0; i < 40; i++) {
    Strokes strokes = scribble(random, i % 2 ? 32767 : 40);
    // A dot makes sure that there is at least one point, as the matcher refuses ink without any.
    strokes.push_back({{1, 2}});
    const Values values = extract(settings, strokes);
    WideStrokes wide(strokes.size());
    for (size_t k = 0; k < strokes.size(); k++) {
      for (const auto [x, y] : strokes[k]) wide[k].push_back({f32(x), f32(y)});
    }
    // The order matters: retraceValue reports on the ink that retrace has just resampled, and
    // braces evaluate from left to right.
    const f32 results[] = {retrace(*resampler, wide), resampler->retraceValue(ctx),
                           distance(settings, values, extract(settings, circle))};
    // The three floats enter as their bits, so a difference in the very last place changes the
    // checksum.
    checksum = mixed(mixed(checksum, values), std::bit_cast<std::array<i16, 6>>(results));
  }
  EXPECT_EQ(checksum, 2906462639461522434u);
}

TEST_F(Matching, SurvivesFailingAllocations) {
  const PointSequenceList ink = inkOf(ctx, circle);
  const WideSequenceList wide = wideInkOf(ctx, {{{0, 0}, {100, 0}}, {{0, 5}, {100, 5}}});
  forEachFailingAllocation(engine, [&] {
    auto matcher = create<InkInterpolator>(ctx, settingsOf(70, 3));
    if (!matcher) return false;
    auto quantizer = create<InkBoxQuantizer>(ctx, InkBoxQuantizer::Parameters{matcher.get(), 1, 127});
    if (!quantizer) return false;
    const bool added = quantizer->addTemplate(ctx, &ink);
    // A template whose memory ran out must not be counted: there are 8 features without it and 9
    // with it.
    EXPECT_EQ(quantizer->quantizerFeatureCount(ctx), 8 + added);
    if (!added) return false;
    auto resampler = create<StrokeResampler>(ctx, retracing);
    return resampler && resampler->resampleAllStrokes(ctx, &wide);
  });
}

}  // namespace
}  // namespace tavorine
