/*
 * Turns ink into a single vector of fixed-point features, where `one_` stands for 1. After
 * initialisation has fixed layout and precision, each extraction lets `path_` follow the strokes
 * and then appends the groups that the layout flags select: points, whole ink, guide, raster. The
 * sums over pen-down points must be ready before the whole-ink and guide groups, and the picture
 * must be drawn before the guide and raster groups. Ink without extent takes a separate branch
 * that fills the same groups mostly with constants.
 */
#include "engines/features/ink_feature_extractor.h"

#include "core/maths/numbers.h"

namespace tavorine {

bool InkFeatureExtractor::initFeatureExtractor(Context& ctx, u32 reserved, u16 layoutFlags, u32 globalMask,
                                               u32 pairMask, i16 pointCount, i16 zoneCount, i16 zoneSize,
                                               i16 fractionBits) {
  if (reserved != 0) return ctx.fail(ErrorNotReady, reserved);
  const i32 side = zoneCount * zoneSize;
  // No flags switch the extractor off: the sizes go unchecked, and `extractFeatures` succeeds
  // without writing.
  if (layoutFlags != 0) {
    // Within these bounds no sum below leaves 32 bits, and the length of a vector fits 16.
    const bool sound = pointCount >= 2 && pointCount <= 2048 && zoneCount >= 1 && zoneCount <= 1024 && zoneSize >= 1 &&
                       side >= 3 && side <= 2048 && fractionBits >= 0 && fractionBits <= 14;
    if (!sound) return ctx.fail(ErrorInvalidArgument, layoutFlags);
  }
  layoutFlags_ = layoutFlags;
  globalMask_ = globalMask;
  pairMask_ = pairMask;
  pointCount_ = pointCount;
  side_ = side;
  fractionBits_ = u32(fractionBits);
  // 10 fraction bits make it 1024; the limit of 14 makes it 16384, which still fits a signed
  // 16-bit feature.
  one_ = u16(shiftLeft(1u, fractionBits_));
  path_.init(side, pointCount);
  const u32 form = layoutFlags & 0xF000;
  // The guide group needs the raster too, as it counts drawn pixels.
  return !(layoutFlags & 0xFF00) || raster_.init(ctx, zoneCount, zoneSize, form != 0 && form != 0x2000);
}

void InkFeatureExtractor::releaseExtractorWork() {
  path_.release();
  raster_.releasePixels();
}

bool InkFeatureExtractor::extractFeatures(Context& ctx, i16* out, const PointSequenceList* ink, i32 first, i32 end,
                                          i16 baseline, i16 height, const i16* lows, const i16* highs) {
  if (layoutFlags_ == 0) return true;
  if (!path_.follow(ctx, *ink, first, end)) return false;
  if (path_.isDot()) {
    writeDotFeatures(out, baseline, height);
    // Leaves before the stretching, so `lows` and `highs` have no effect on a dot.
    return true;
  }
  measurePenDown();
  i16* next = out;
  if (layoutFlags_ & 0x0003) next = writePointFeatures(next);
  if (layoutFlags_ & 0x00F0) next = writeGlobalFeatures(next);
  if (layoutFlags_ & 0xFF00) {
    if (!drawPath(ctx)) return false;
    if (layoutFlags_ & 0x0F00) next = writeGuideFeatures(next, baseline, height);
    if (layoutFlags_ & 0xF000) {
      raster_.writeFeatures(one_, next);
      next += raster_.featureCount();
    }
    // The next ink must start on an empty picture; `drawPath` does the same when it fails.
    raster_.clear();
  }
  if (lows && highs) {
    for (i16* feature = out; feature != next; feature++, lows++, highs++) {
      // For a range from 100 to 300 and `one_` 1024, a value of 200 becomes 100 * 2048 / 200 -
      // 1024 = 0. An empty range would divide by zero, so its feature stays as it is.
      if (*highs != *lows) *feature = i16(((*feature - *lows) * 2 * one_) / (*highs - *lows) - one_);
    }
  }
  return true;
}

// ---- the point group ----

i16* InkFeatureExtractor::writePointFeatures(i16* out) const {
  const std::span<const PathPoint> points = path_.points();
  const i32 count = pointCount_, one = one_;

  // How far the pen moves towards each side, and how much it turns either way.
  struct Balance {
    i32 first = 0, second = 0;
    void add(i32 sign, i32 length) {
      // A sign of 0 favours neither side and gives each half the length, rounded down.
      if (sign >= 0) first += sign == 0 ? length >> 1 : length;
      if (sign <= 0) second += sign == 0 ? length >> 1 : length;
    }
  } rightLeft, downUp, turns;
  for (i32 i = 0; i + 1 < count; i++) {
    const PathPoint& point = points[i];
    const bool isLast = i + 2 == count;
    if (!point.penDown || (!isLast && !points[i + 1].penDown)) continue;
    rightLeft.add(point.dx, point.length);
    downUp.add(point.dy, point.length);
    // The last segment has no successor to turn into.
    if (isLast) break;
    const PathPoint& next = points[i + 1];
    const i32 turn = next.dy * point.dx - next.dx * point.dy;
    // The cross product of two successive steps. From 0 to 255 it counts as going straight on.
    turns.add(turn >= 256 ? 1 : turn >= 0 ? 0 : -1, point.length + next.length);
  }
  for (const Balance& balance : {rightLeft, downUp, turns}) {
    // Lengths of 30 and 10 with `one` 1024 give 512 and -512. Without any length both sides get
    // -1024.
    const i32 total = balance.first + balance.second;
    for (const i32 part : {balance.first, balance.second}) {
      *out++ = i16(total == 0 ? -one : i32(i64(2 * one) * part / total) - one);
    }
  }

  const i32 unit = 2 * one / side_;
  // The six balances are followed by three rows of `count` values, two of `count - 1` and two of
  // `count - 2`, 7 * `count` values in all. The pointers must keep this order, as the return value
  // is the end of the last row written.
  i16 *const pens = out, *const xs = pens + count, *const ys = xs + count;
  i16 *const cosines = ys + count, *const sines = cosines + count - 1;
  i16 *const turnCosines = sines + count - 1, *const turnSines = turnCosines + count - 2;
  for (i32 i = 0; i < count; i++) {
    pens[i] = i16(points[i].penDown ? one : -one);
    xs[i] = i16(points[i].x * unit - one);
    ys[i] = i16(points[i].y * unit - one);
  }
  for (i32 i = 0; i + 1 < count; i++) {
    const i32 length = points[i].length;
    cosines[i] = i16(length == 0 ? 0 : points[i].dx * one / length);
    sines[i] = i16(length == 0 ? 0 : points[i].dy * one / length);
  }
  // This flag leaves out the turns, so the vector goes on where they would have begun.
  if (layoutFlags_ & 0x2) return turnCosines;
  for (i32 i = 0; i + 2 < count; i++) {
    // Cosine and sine of the angle between two steps, from the addition theorems. A product has
    // twice the fraction bits, hence the shift: for a right angle 1024 * 1024 >> 10 gives 1024
    // again.
    turnCosines[i] = i16((cosines[i] * cosines[i + 1] + sines[i] * sines[i + 1]) >> fractionBits_);
    turnSines[i] = i16((cosines[i] * sines[i + 1] - sines[i] * cosines[i + 1]) >> fractionBits_);
  }
  return turnSines + count - 2;
}

// ---- the global group ----

void InkFeatureExtractor::measurePenDown() {
  penDown_ = {};
  const std::span<const PathPoint> points = path_.points();
  for (size_t i = 0; i < points.size(); i++) {
    if (!points[i].penDown) continue;
    penDown_.count++;
    penDown_.sumX += points[i].x;
    penDown_.sumY += points[i].y;
    // Only steps with the pen down at both ends count, which leaves out the jumps between strokes.
    if (i + 1 < points.size() && points[i + 1].penDown) penDown_.length += points[i].length;
  }
}

i16* InkFeatureExtractor::writeGlobalFeatures(i16* out) const {
  const i32 one = one_, unit = 2 * one / side_;
  const i64 length = penDown_.length;
  // Height against width reaches `one` at 8 to 1, the stroke count at 8 strokes. Both means divide
  // by the number of pen-down points, so `measurePenDown` must have found at least one.
  const i32 features[] = {
      std::min(one, one / 4 * (path_.height() + 1) / (path_.width() + 1) - one),
      penDown_.sumX * unit / penDown_.count - one,
      penDown_.sumY * unit / penDown_.count - one,
      one / 4 * path_.strokeCount() - one,
      i32(std::clamp<i64>(length * (2 * one / (8 * side_)) / 16 - one, -one, one)),
      path_.totalLength() == 0 ? -one : i32(2 * one * length / path_.totalLength()) - one,
  };
  *out++ = i16(one);
  // A feature that is switched off still takes its place, as 0, so the group always has seven
  // values.
  for (u32 i = 0; i < 6; i++) *out++ = i16(globalMask_ >> i & 1 ? features[i] : 0);
  return out;
}

// ---- the picture and the guide group ----

bool InkFeatureExtractor::drawPath(Context& ctx) {
  const std::span<const PathPoint> points = path_.points();
  for (size_t i = 0; i < points.size(); i++) {
    if (!points[i].penDown) continue;
    const bool begins = i == 0 || !points[i - 1].penDown, ends = i + 1 == points.size() || !points[i + 1].penDown;
    // Each line covers its end point as well, so the last point of a stroke needs drawing only if
    // it is also the first.
    const bool drawn = !ends    ? raster_.drawLine(ctx, points[i].x, points[i].y, points[i + 1].x, points[i + 1].y)
                       : begins ? raster_.drawDot(ctx, points[i].x, points[i].y)
                                : true;
    if (drawn) continue;
    raster_.clear();
    return false;
  }
  return true;
}

i16* InkFeatureExtractor::writeGuideFeatures(i16* out, i32 baseline, i32 height) const {
  const i64 one = one_, y = path_.yOnGrid(baseline), h = path_.heightOnGrid(height);
  // Without a height, the features measured against it keep `one`; the three pixel shares are
  // replaced in either case.
  i64 features[9] = {one, one, one, one, one, one, one, one, one};
  if (h != 0) {
    features[0] = one / 2 * (path_.width() + 1) / h - one;
    features[1] = one / 2 * (path_.height() + 1) / h - one;
    features[2] = std::max(one / 4 * (penDown_.sumY / penDown_.count - y) / h, -one);
    features[3] = (penDown_.length >> 4) * (one / 4) / h - one;
    // How far the ink rises above the band. Nothing gives -`one`, two heights give 0 and four give
    // `one`.
    features[7] = std::max(one / 2 * (y - path_.minY() - h) / h - one, -one);
    features[8] = std::max(one / 2 * (path_.maxY() - y) / h - one, -one);
  }
  const i64 pixelCount = i64(raster_.pixels().size());
  i64 above = 0, below = 0;
  for (const auto pixel : raster_.pixels()) {
    above += pixel.y < y - h;
    below += pixel.y > y;
  }
  features[4] = 2 * one * above / pixelCount - one;
  // What is neither above nor below, pixels on the edges included, so the three counts add up to
  // the whole picture.
  features[5] = 2 * one * (pixelCount - above - below) / pixelCount - one;
  features[6] = 2 * one * below / pixelCount - one;
  for (const i64 feature : features) *out++ = clampTo<i16>(std::min(feature, one));
  return out;
}

// ---- ink without any extent ----

void InkFeatureExtractor::writeDotFeatures(i16* out, i32 baseline, i32 height) const {
  // What `writeGlobalFeatures` yields for equal width and height and also for a single stroke: 256
  // - 1024 = -768.
  const i16 one = i16(one_), quarter = i16(one_ / 4 - one_);
  if (const i32 count = basePointFeatureCount(layoutFlags_, pointCount_); count != 0) {
    std::fill_n(out, count, 0);
    // Skips the six balances to reach the pen states, in the order of `writePointFeatures`.
    std::fill_n(out + 6, pointCount_, one);
    out += count;
  }
  if (layoutFlags_ & 0x00F0) {
    const i16 features[] = {quarter, 0, 0, quarter, one, i16(-one)};
    *out++ = one;
    for (u32 i = 0; i < 6; i++) *out++ = globalMask_ >> i & 1 ? features[i] : i16(0);
  }
  if (layoutFlags_ & 0x0F00) out = writeGuideFeaturesOfDot(out, baseline, height);
  if (layoutFlags_ & 0xF000) {
    out = std::fill_n(out, raster_.runFeatureCount(), i16(-one));
    std::fill_n(out, raster_.featureCount() - raster_.runFeatureCount(), one);
  }
}

i16* InkFeatureExtractor::writeGuideFeaturesOfDot(i16* out, i32 baseline, i32 height) const {
  const i64 one = one_, below = path_.origin().y - baseline;
  const auto perHeight = [&](i64 value) { return height == 0 ? one : value / height; };
  const auto perHalf = [&](i64 distance) { return height == 0 ? one : one / 2 * distance / height - one; };
  // A dot 20 below the baseline at height 40 gets 256 * 20 / 40 = 128 as its third feature.
  // Exactly one of features 4 to 6 then changes to `one`, as a dot lies wholly in one zone.
  i64 features[9] = {-one, -one, std::clamp(perHeight(one / 4 * below), -one, one), -one, -one, -one, -one, -one, -one};
  if (below > 0) {
    features[6] = one;
    features[8] = perHalf(-below - height);
  } else if (below - height >= 0) {
    features[5] = one;
  } else {
    features[4] = one;
    features[7] = perHalf(below);
  }
  for (const i64 feature : features) *out++ = clampTo<i16>(feature);
  return out;
}

}  // namespace tavorine
