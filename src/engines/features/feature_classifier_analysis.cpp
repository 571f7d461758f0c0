// What happens between receiving strokes and writing vectors: the ink is resampled, measured and distributed over the
// runs and grid cells.

#include "core/maths/fixed_maths.h"
#include "engines/features/feature_classifier.h"
#include "engines/features/point_statistics.h"
#include "engines/features/q10.h"

namespace tavorine {
namespace {

/// Marks where one coordinate turns back, and both ends. A plateau counts at its last point.
template <i16 Point<i16>::*Coordinate>
void markExtrema(std::span<const Point<i16>> stroke, u16* traits, PointTrait minimum, PointTrait maximum) {
  // Stays 0 until the coordinate first moves, so a stroke that never moves along this axis gets no
  // mark, not even at its ends.
  i32 direction = 0;
  for (size_t i = 1; i < stroke.size(); i++) {
    const i32 change = stroke[i].*Coordinate - stroke[i - 1].*Coordinate;
    if (change == 0) continue;
    const i32 now = change > 0 ? 1 : -1;
    if (direction == 0) {
      traits[0] |= now > 0 ? minimum : maximum;
    } else if (now != direction) {
      // A turn shows one point late, so the mark goes to the point before. For x of 0, 3, 3, 1 the
      // pause is skipped, the second 3 becomes the maximum, and both ends become minima.
      traits[i - 1] |= now > 0 ? minimum : maximum;
    }
    direction = now;
  }
  if (direction != 0) traits[stroke.size() - 1] |= direction > 0 ? maximum : minimum;
}

/// The first part whose upper bound lies above the value; the last part has none.
u32 partOf(i32 value, std::span<const i32> upperBounds) {
  // The bounds must not fall. A value equal to a bound belongs to the part after it, and a bound
  // that occurs twice leaves the part between empty.
  u32 part = 0;
  while (part < upperBounds.size() && value >= upperBounds[part]) part++;
  return part;
}

}  // namespace

bool FeatureClassifier::loadFeatureClassifierInput(Context& ctx, const PointSequenceList* ink, i32 first, i32 end,
                                                   i16 baseline, i16 bandHeight) {
  if (variant_ == 0) return ctx.fail(ErrorNotReady);
  if (!resampleEvenly(ctx, *ink, first, end, targetPointCount_, ink_, scale_)) return false;
  if (ink_.points.empty()) {  // strokes without any point count as a dot
    // The substitute point also keeps the point count above zero, by which `measureGuide` divides.
    if (!openPointSequence(ctx, ink_) || !appendSequencePoint(ctx, ink_, 0, 0)) return false;
  }
  // Has to precede the crossing search and both measurements: it clears the traits of the previous
  // ink and sets the width, height and length that they read.
  if (!measureInk(ctx)) return false;
  crossings_.reset();
  if (scale_.step != 0 && !crossings_.find(ctx, ink_, width_, height_, scale_.step, traits_)) return false;
  if (globalOn()) measureGlobal();
  if (guideOn()) measureGuide(baseline, bandHeight);
  if (runs_.vectorLength != 0) splitRuns();
  // Bit 0x1000 or 0x4000 asks for cells of equal size; without it the bounds follow the
  // distribution of the points.
  return splitGrids(ctx, shapes_, !(featureMask_ & 0x1000)) && splitGrids(ctx, directions_, !(featureMask_ & 0x4000));
}

bool FeatureClassifier::measureInk(Context& ctx) {
  const u32 pointCount = ink_.points.count();
  if (!arcLengths_.resizeForOverwrite(ctx, pointCount) || !traits_.assign(ctx, pointCount, 0)) return false;
  i64 length = 0;
  i32 maxX = 0, maxY = 0;
  for (u32 s = 0; s < ink_.count(); s++) {
    const auto stroke = std::as_const(ink_).sequence(s);
    i32* const arcLengths = arcLengths_.data() + ink_.startOf(s);
    u16* const traits = traits_.data() + ink_.startOf(s);
    for (size_t i = 0; i < stroke.size(); i++) {
      if (i > 0) {
        const i32 dx = stroke[i].x - stroke[i - 1].x, dy = stroke[i].y - stroke[i - 1].y;
        // Only steps within a stroke add up, so a stroke starts at the arc length at which the one
        // before ended.
        length += isqrt(u32(dx * dx) + u32(dy * dy));
      }
      arcLengths[i] = clampTo<i32>(length);
      maxX = std::max<i32>(maxX, stroke[i].x);
      maxY = std::max<i32>(maxY, stroke[i].y);
    }
    traits[0] |= StrokeStart;
    // A stroke of one point carries both marks. `writeDirections` needs the end mark to know where
    // no segment follows.
    traits[stroke.size() - 1] |= StrokeEnd;
    markExtrema<&Point<i16>::x>(stroke, traits, XMinimum, XMaximum);
    markExtrema<&Point<i16>::y>(stroke, traits, YMinimum, YMaximum);
  }
  length_ = clampTo<i32>(length);
  // One unit of the original ink in resampled units. At shift 3 it is 8, so a greatest x of 40
  // gives a width of 48, or 40 with tight extents. Neither extent falls below 1, as both serve as
  // divisors.
  const i32 unit = scale_.shift > 0 ? 1 << scale_.shift : 1;
  width_ = tightExtents_ ? std::max(maxX, 1) : maxX + unit;
  height_ = tightExtents_ ? std::max(maxY, 1) : maxY + unit;
  return true;
}

void FeatureClassifier::measureGlobal() {
  const i32 pointCount = i32(ink_.points.count());
  const PointStatistics all = measurePoints(ink_.points.data(), traits_.data(), IndexRange{0, ink_.points.count()});
  // No occurrence gives -1024, one gives 682 - 1024 = -342 and three give 1024; more go beyond
  // that.
  const auto countFeature = [](i32 count) { return count * 2048 / 3 - 1024; };
  const i32 sides = width_ + height_;
  i32* const features = globalFeatures_;
  features[0] = 2 * ratioQ10(width_, sides) - 1024;
  features[1] = 2 * ratioQ10(height_, sides) - 1024;
  features[2] = i32(ink_.count() - 1) * 2048 / 5 - 1024;
  // A path three times as long as width and height together has the ratio 3072 and so reaches
  // 1024.
  features[3] = i32(i64(ratioQ10(length_, sides)) * 2048 / 3072 - 1024);
  features[4] = 2 * ratioQ10(all.meanX, width_) - 1024;
  features[5] = 2 * ratioQ10(all.meanY, height_) - 1024;
  features[6] = 2 * all.varianceX - 1024;
  features[7] = 2 * all.varianceY - 1024;
  features[8] = 2 * all.covariance;
  features[9] = countFeature(all.countOf(XMaximum));
  features[10] = countFeature(all.countOf(XMinimum));
  features[11] = countFeature(all.countOf(YMinimum));
  features[12] = countFeature(all.countOf(YMaximum));
  features[17] = countFeature(all.countOf(OwnCrossing));
  features[18] = countFeature(all.countOf(OtherCrossing));
  features[19] = countFeature(crossings_.loopCount());
  features[20] = 2 * ratioQ10(all.countOf(InsideLoop), pointCount) - 1024;
  turningPoints_ = all.countOf(XMaximum) + all.countOf(XMinimum) + 2 * all.countOf(YMaximum) +
                   all.countOf(OwnCrossing) + all.countOf(OtherCrossing);
}

void FeatureClassifier::measureGuide(i32 baseline, i32 bandHeight) {
  if (!scale_.onlyDots) {
    const i32 shift = scale_.shift;
    // The band arrives in original units and must follow the ink into the resampled ones. At shift
    // -2 with `minY` 100, a baseline of 180 becomes 20 and a band height of 40 becomes 10.
    baseline = shift < 0 ? (baseline - scale_.minY) >> -shift : (baseline - scale_.minY) << shift;
    bandHeight = shift < 0 ? bandHeight >> -shift : bandHeight << shift;
  }
  // Shifting right can leave nothing of a low band, and the height is a divisor below.
  bandHeight = std::max(bandHeight, 1);
  const i32 top = baseline - bandHeight;
  i32 above = 0, below = 0;
  i64 sumY = 0;
  for (const auto [x, y] : ink_.points) {
    // Points exactly on either edge of the band count as inside.
    above += y < top;
    below += y > baseline;
    sumY += y;
  }
  const i32 pointCount = i32(ink_.points.count());
  const i32 inside = pointCount - above - below;
  const auto perBand = [&](i64 distance) { return i64(ratioQ10(distance, bandHeight)); };
  // In the order of the bits. Width and height reach 1024 at four bands, the path at eight. The
  // mean height gives 0 on the baseline and 1024 four bands below it.
  const i64 features[] = {
      perBand(width_) * 2048 / 4096 - 1024,   perBand(height_) * 2048 / 4096 - 1024,
      perBand(length_) * 2048 / 8192 - 1024,  (perBand(sumY / pointCount - baseline) + 4096) * 2048 / 8192 - 1024,
      perBand(top) * 2048 / 4096 - 1024,      perBand(height_ - baseline) * 2048 / 4096 - 1024,
      2 * ratioQ10(above, pointCount) - 1024, 2 * ratioQ10(inside, pointCount) - 1024,
      2 * ratioQ10(below, pointCount) - 1024,
  };
  std::transform(std::begin(features), std::end(features), guideFeatures_, clampTo<i32>);
}

void FeatureClassifier::splitRuns() {
  CellGrid& runs = runs_.grids[0];
  const u32 runCount = u32(runs.columns), pointCount = ink_.points.count();
  if (runCount >= pointCount) {
    // One point for each run until they are used up: 3 points in 5 runs give the ends 1, 2, 3, 3,
    // 3, so the last two runs are empty.
    for (u32 i = 0; i < runCount; i++) runs.ends[i] = std::min(i + 1, pointCount);
    return;
  }
  // Kept in Q10 so that the error does not grow from run to run. A length of 100 in 16 runs gives
  // 6400, and the first bounds round to 6 and 13.
  const i64 runLength = i64(length_) * 1024 / runCount;
  u32 run = 0;
  for (u32 i = 1; i < pointCount && run + 1 < runCount; i++) {
    // Point `i` already belongs to the next run. At most one run closes at each point, so a long
    // segment across several bounds skips none of them.
    if (arcLengths_[i] > (runLength * (run + 1) + 512) >> 10) runs.ends[run++] = i;
  }
  while (run < runCount) runs.ends[run++] = pointCount;
}

/// The bounds between columns and rows lie at equal distances, or so that each has about as many points.
bool FeatureClassifier::splitGrids(Context& ctx, Group& group, bool quantiles) {
  const u32 pointCount = ink_.points.count();
  if (group.grids.empty()) return true;
  if (!cellOfPoint_.resizeForOverwrite(ctx, pointCount)) return false;
  if (quantiles) {
    if (!sortedX_.resizeForOverwrite(ctx, pointCount) || !sortedY_.resizeForOverwrite(ctx, pointCount)) return false;
    for (u32 i = 0; i < pointCount; i++) {
      sortedX_[i] = ink_.points[i].x;
      sortedY_[i] = ink_.points[i].y;
    }
    std::sort(sortedX_.begin(), sortedX_.end());
    std::sort(sortedY_.begin(), sortedY_.end());
  }
  const auto fillBounds = [&](i32* bounds, i32 parts, i32 extent, const Array<i32>& sorted) {
    // Bounds are in Q10. An extent of 100 in 3 parts gives 34133 and 68266, so 33 falls into the
    // first part and 34 into the second. By quantiles, 10 points in 3 parts take the sorted values
    // 3 and 6 as bounds.
    const i32 size = extent * 1024 / parts;
    for (i32 i = 1; i < parts; i++) {
      *bounds++ = quantiles ? sorted[u32(u64(i) * pointCount / u32(parts))] * 1024 : i * size;
    }
    return bounds;
  };

  for (CellGrid& grid : group.grids) {
    if (!grid.points.resizeForOverwrite(ctx, pointCount)) return false;
    i32* const columns = bounds_.data();
    i32* const rows = fillBounds(columns, grid.columns, width_, sortedX_);
    // Both sets share one scratch array, the rows right behind the columns, each with one bound
    // fewer than it has parts.
    i32* const end = fillBounds(rows, grid.rows, height_, sortedY_);

    std::fill(grid.ends.begin(), grid.ends.end(), 0);
    for (u32 i = 0; i < pointCount; i++) {
      const auto [x, y] = ink_.points[i];
      cellOfPoint_[i] = partOf(y * 1024, {rows, end}) * u32(grid.columns) + partOf(x * 1024, {columns, rows});
      grid.ends[cellOfPoint_[i]]++;
    }
    u32 begin = 0;
    // Counts become the beginnings of the slices, and filling then moves each beginning to its
    // end. Counts 2, 0, 3 turn into 0, 2, 2 and finally 2, 2, 5, which is what `cell` expects.
    for (u32& cell : grid.ends) begin += std::exchange(cell, begin);
    for (u32 i = 0; i < pointCount; i++) grid.points[grid.ends[cellOfPoint_[i]]++] = i;
  }
  return true;
}

}  // namespace tavorine
