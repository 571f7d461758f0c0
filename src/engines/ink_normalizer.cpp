/*
 * Fits lines to the highs and lows of handwriting and rotates the ink by the slope found.
 * presetNormalizer fills the record of expectations, estimateInkSkew refines slope and lines from
 * it in repeated passes, and rotateInk takes both results to write levelled strokes. State passes
 * through the arguments alone. The record keeps its flags because the fit consults them once more
 * at its end.
 */
#include "engines/ink_normalizer.h"

namespace tavorine {

void presetNormalizer(u32 presetFlags, InkNormalizer& normalizer) {
  // Factors count standard deviations from the mean y. Positive ones lie below it, so each row
  // runs from the lowest line to the highest.
  constexpr InkNormalizer presets[] = {
      {.lineOffsetFactors = {4.0, 0.8f, -1.12f, -4.0}, .lineOffsetPriorVariance = {2, 4, 4, 2}},
      {.lineOffsetFactors = {3.0, 1.06f, 0.1f, -1.32f}, .lineOffsetPriorVariance = {2, 4, 1, 2}},
      {.lineOffsetFactors = {1.55f, -0.05f, -1.05f, -3.0}, .lineOffsetPriorVariance = {2, 1, 4, 2}},
      {.lineOffsetFactors = {2.6f, 0.5, -0.65f, -3.0}, .lineOffsetPriorVariance = {2, 4, 4, 2}},
  };
  // Flags 5 choose entry 2 + 1 = 3. The copy replaces the whole record, so the fields below have
  // to be set after it, and slopePriorMean returns to 0.
  normalizer = presets[(presetFlags & 4 ? 2 : 0) + (presetFlags & 1)];
  normalizer.presetFlags = presetFlags;
  normalizer.slopePriorVariance = 0.1f;
  for (f64& variance : normalizer.lineResidualVariance) variance = 0.25;
  for (f64& weight : normalizer.lineWeights) weight = 1;
  normalizer.acceptanceFactor = 0.75;
}

namespace {

struct TurningPoints {
  Array<Point<f32>> bottoms, tops;  ///< greatest and least y
  u32 count() const { return bottoms.count() + tops.count(); }
};

// Compares the direction of each step with that of the last step that was not flat. For y = 5, 3,
// 3, 6 the pen goes up, then down, and the second 3 becomes a top: of a plateau the last point is
// taken. With stroke ends, the first 5 is a bottom and the 6 another. A stroke that is flat
// throughout yields nothing.
bool findTurningPoints(Context& ctx, std::span<const Point<f32>> stroke, bool withStrokeEnds, TurningPoints& found) {
  if (stroke.size() < 2) return true;
  i32 direction = 0;  // 1 up, -1 down
  for (size_t i = 1; i < stroke.size(); i++) {
    const f32 before = stroke[i - 1].y, y = stroke[i].y;
    if (y == before) continue;
    const i32 now = y < before ? 1 : -1;
    const bool turns = now != direction && (withStrokeEnds || direction != 0);
    if (turns && !(now == 1 ? found.bottoms : found.tops).append(ctx, stroke[i - 1])) return false;
    direction = now;
  }
  if (!withStrokeEnds || direction == 0) return true;
  return (direction == -1 ? found.bottoms : found.tops).append(ctx, stroke.back());
}

/// Sums over the points that belong to a line. x counts from the mean.
struct Members {
  f64 count = 0, x = 0, xx = 0, y = 0, xy = 0;
  void add(f64 dx, f64 dy) {
    count += 1;
    x += dx;
    xx += dx * dx;
    y += dy;
    xy += dx * dy;
  }
};

}  // namespace

bool estimateInkSkew(Context& ctx, const WideSequenceList& ink, i32 first, i32 end, const InkNormalizer& normalizer,
                     f64& slope, f64 (&lines)[4], u32& count, bool withStrokeEnds) {
  TurningPoints found;
  const Point<f32>* anyPoint = nullptr;
  for (i32 i = first; i < end; i++) {
    const auto stroke = ink.sequence(i);
    if (!anyPoint && !stroke.empty()) anyPoint = &stroke.front();
    if (!findTurningPoints(ctx, stroke, withStrokeEnds, found)) return false;
  }
  // Ink without a turning point, such as a dot or a level bar, lends its first point as both
  // bottom and top. Only ink without points reaches the early return below.
  if (found.count() == 0 && anyPoint && (!found.bottoms.append(ctx, *anyPoint) || !found.tops.append(ctx, *anyPoint))) {
    return false;
  }
  count = found.count();
  if (count == 0) {
    slope = 0;
    return true;
  }

  const f64 n = count;
  // Variance starts a little above 0 because the fit divides by it, and all points may share one
  // y.
  f64 meanX = 0, meanY = 0, variance = 0.000001;
  const auto forAll = [&](const auto& action) {
    for (const auto [x, y] : found.bottoms) action(f64(x), f64(y));
    for (const auto [x, y] : found.tops) action(f64(x), f64(y));
  };
  forAll([&](f64 x, f64 y) {
    meanX += x;
    meanY += y;
  });
  meanX /= n;
  meanY /= n;
  forAll([&](f64, f64 y) { variance += (y - meanY) * (y - meanY); });
  variance /= n;

  const f64 deviation = ctx.maths->hostSqrt(variance);
  const auto& factors = normalizer.lineOffsetFactors;
  const bool linesAreGiven = std::all_of(std::begin(factors), std::end(factors), [](f64 f) { return f == 0; });
  f64 expected[4], expectedVariance[4], residualVariance[4], density[4];
  for (u32 m = 0; m < 4; m++) {
    expected[m] = linesAreGiven ? lines[m] : meanY + deviation * factors[m];
    // Scaled by the variance of the ink, so the same preset suits small and large writing.
    expectedVariance[m] = normalizer.lineOffsetPriorVariance[m] * variance;
    residualVariance[m] = normalizer.lineResidualVariance[m] * variance;
    density[m] = 1 / ctx.maths->hostSqrt(6.283185005187988 * residualVariance[m]);
    lines[m] = expected[m];
  }
  slope = normalizer.slopePriorMean;

  // A share of the mean peak density. With the presets' equal lines and factor 0.75, a point must
  // lie within about 0.38 deviations of its line. The first pass takes a quarter of this and
  // reaches about 0.91, since the lines are still rough.
  const f64 leastScore = normalizer.acceptanceFactor * (density[0] + density[1] + density[2] + density[3]) / 4;
  for (i32 pass = 0; pass < 20; pass++) {
    // Each point joins the likelier line of its pair, or none.
    const f64 threshold = pass == 0 ? leastScore / 4 : leastScore;
    Members members[4];
    const auto assign = [&](const Array<Point<f32>>& points, u32 pair) {
      for (const auto point : points) {
        const f64 x = f64(point.x) - meanX, y = point.y;
        const auto score = [&](u32 m) {
          const f64 distance = y - x * slope - lines[m];
          return ctx.maths->hostExp(-0.5 * f64(f32(distance * distance / residualVariance[m]))) *
                 normalizer.lineWeights[m] * density[m];
        };
        const f64 scores[] = {score(pair), score(pair + 1)};
        const u32 best = scores[1] > scores[0];
        // The test against 0 matters when the acceptance factor is 0: a point so far off that its
        // density vanishes still joins no line.
        if (scores[best] > 0 && scores[best] > threshold) members[pair + best].add(x, y);
      }
    };
    assign(found.bottoms, 0);
    assign(found.tops, 2);

    // The slope is solved from the sums and the expected lines, not from the current ones. The
    // lines follow below because they need the new slope.
    f64 a = 1 / normalizer.slopePriorVariance, b = normalizer.slopePriorMean / normalizer.slopePriorVariance;
    for (u32 m = 0; m < 4; m++) {
      const Members& line = members[m];
      const f64 d = line.count * expectedVariance[m] + n * residualVariance[m], e = residualVariance[m] * d;
      a += line.xx / residualVariance[m] - line.x * line.x * expectedVariance[m] / e;
      b += line.xy / residualVariance[m] - line.x * expectedVariance[m] * line.y / e - line.x * n * expected[m] / d;
    }
    slope = b / a;

    f64 change = 0;
    for (u32 m = 0; m < 4; m++) {
      const Members& line = members[m];
      const f64 before = lines[m];
      // A weighted mean of the members and the expected line. With 20 points, 10 of them members,
      // residual variance 0.25 and prior variance 4, the weights are 40 and 5. A line without
      // members falls back to its expected place.
      lines[m] = ((line.y - slope * line.x) / residualVariance[m] + n * expected[m] / expectedVariance[m]) /
                 (line.count / residualVariance[m] + n / expectedVariance[m]);
      change += (lines[m] - before) * (lines[m] - before);
    }
    // The outer lines may move farther with each pass.
    expectedVariance[0] *= 2;
    expectedVariance[3] *= 2;
    // Stops once the root mean square move of the four lines is at most 0.01, in the units of the
    // ink.
    if (ctx.maths->hostSqrt(change / 4) <= 0.01) break;
  }
  // During the fit x counted from meanX. This moves each height to x = 0, as rotateInk expects.
  for (f64& line : lines) line -= meanX * slope;
  if ((normalizer.presetFlags & 5) == 1) {
    // Small letters are at least half as high as tall ones.
    lines[2] = std::min(lines[2], lines[1] - (lines[1] - lines[3]) / 2);
  }
  return true;
}

bool rotateInk(Context& ctx, const WideSequenceList& source, i32 first, i32 end, WideSequenceList& target, f64 slope,
               const f64 (&lines)[4], f64 (&rotatedLines)[4]) {
  const f32 cosine = f32(1 / ctx.maths->hostSqrt(1 + slope * slope));
  f32 sine = f32(ctx.maths->hostSqrt(1 - cosine * cosine));
  // The root gives only the size of the sine. For slope 0.75 the cosine is 0.8 and the sine -0.6,
  // so the point (4, base + 3) goes to (5, base).
  if (slope > 0) sine = -sine;
  const f32 base = f32(lines[1]);
  for (i32 i = first; i < end; i++) {
    // Opened for empty strokes too, so target gains as many strokes as were given.
    if (!openWideSequence(ctx, target)) return false;
    for (const auto [x, y] : source.sequence(i)) {
      if (!appendWidePointF32(ctx, target, cosine * x - sine * (y - base), base + (cosine * (y - base) + sine * x))) {
        return false;
      }
    }
  }
  const f64 level = lines[1];
  // Distances at x = 0 shrink to distances square to the lines: at cosine 0.8, 10 becomes 8.
  for (u32 m = 0; m < 4; m++) rotatedLines[m] = level + f64(cosine) * (lines[m] - level);
  return true;
}

}  // namespace tavorine
