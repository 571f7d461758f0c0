/*
 * Finds one shear that sets slanted writing upright and applies it to the ink and boxes of the
 * lines. `apply` limits the range of shears by the evidence in the characters, and to the
 * neighbourhood of the previous run's shear if there is one. Within it the result is the mean of
 * two estimates: the direction of the downward steps, and the shear that opens the widest gaps.
 * Both read the ink before it is sheared, and need the metrics of each line to be set.
 */
#include "ink/filters/gap_shear.h"

#include <optional>

#include "core/maths/numbers.h"
#include "ink/measures/result_measures.h"

namespace tavorine {

namespace {

constexpr u32 MostShears = 1000;
constexpr f32 Lowest = std::numeric_limits<f32>::lowest();

struct ShearRange {
  f32 least, most, step;
};

f32 shearedX(Point<f32> point, f32 shear, f32 baseline) {
  return point.x - shear * point.y + shear * baseline;
}

bool isSmallLetter(Context& ctx, const HostAlphabet* alphabet, Label label) {
  Label cases[3];
  return alphabet && alphabet->labelTest(ctx, label) && alphabet->labelPairOf(ctx, label, 0, cases) &&
         cases[0] == label;
}

/// How much of the range is searched: less with few gaps, and with few small letters.
f32 evidenceOf(Context& ctx, ProcessedInk& ink, const GapShearSettings& settings) {
  f32 all = 0, small = 0;
  for (const InkSegment& segment : ink.segments) {
    if (!isLined(segment)) continue;
    for (const SegmentResult& result : resultsOf(ink, segment)) {
      if (result.labels[0] == LabelNone) continue;
      all += result.scores[0].score;
      if (isSmallLetter(ctx, ink.symbolSet, result.labels[0])) small += result.scores[0].score;
    }
  }
  const f32 byGaps = evidenceRamp(characterGapCount(ink), settings.minShearGaps, settings.fullShearGaps);
  if (all == 0) return byGaps;
  // Small letters with scores of 3 out of 10 and a scale of 0.5 give 3 / 5 = 0.6. Without an
  // alphabet `small` is 0 and `minLabelFactor` decides.
  return byGaps * std::max(settings.minLabelFactor, std::min(small / (all * settings.labelShareScale), 1.0f));
}

/// A quarter of the range, about the shear of the run before.
ShearRange narrowedAbout(const ShearRange& range, f32 before) {
  constexpr f32 Reach = 0.125f;
  constexpr i32 MostSteps = 10;
  if (!(range.least <= before && before <= range.most)) return range;
  const f32 reach = (range.most - range.least) * Reach;
  // The range -0.4 to 0.4 about 0.1 becomes 0 to 0.2; a step of 0.01 would take 20 tries there and
  // is widened to 0.02.
  const f32 least = std::max(before - reach, range.least), most = std::min(before + reach, range.most);
  return {least, most,
          truncateTo<i32>((most - least) / range.step) > MostSteps ? (most - least) / MostSteps : range.step};
}

/// The sum of the gaps between the characters of all lines, in line heights. Nothing when there is no gap.
std::optional<f32> gapsAtShear(ProcessedInk& ink, f32 shear) {
  std::optional<f32> sum;
  for (const InkSegment& segment : ink.segments) {
    if (!isLined(segment)) continue;
    const LineMetrics& line = ink.lineMetrics[u32(segment.lineIndex)];
    f32 rightEnd = Lowest;
    for (const SegmentResult& result : resultsOf(ink, segment)) {
      f32 left = -Lowest, right = Lowest;
      for (const ResultItem& range : result.ranges) {
        for (const Point<f32> point : pointsOfRange(ink.ink, range)) {
          const f32 x = shearedX(point, shear, line.baseline);
          left = std::min(left, x);
          right = std::max(right, x);
        }
      }
      if (left > right) continue;  // a typed character has no ink
      // Measured from the furthest right end so far in this line. Overlap counts as a negative
      // gap: at height 20, a left end of 46 after a right end of 50 adds -0.2.
      if (rightEnd > Lowest) sum = sum.value_or(0) + (left - rightEnd) / line.height;
      rightEnd = std::max(rightEnd, right);
    }
  }
  return sum;
}

f32 shearWithWidestGaps(ProcessedInk& ink, const ShearRange& range) {
  f32 best = 0, widest = Lowest, shear = range.least;
  // `range.most` itself is not tried. An empty range or a step not above 0 leaves the answer at 0,
  // and of equal sums the first wins.
  for (u32 i = 0; i < MostShears && range.step > 0 && shear < range.most; i++, shear += range.step) {
    const std::optional<f32> gaps = gapsAtShear(ink, shear);
    if (!gaps || !(*gaps > widest)) continue;
    widest = *gaps;
    best = shear;
  }
  return best;
}

/// The mean dx / dy of the steps within the range, weighted by their length.
f32 shearOfStrokes(const ProcessedInk& ink, const ShearRange& range) {
  f64 sum = 0, weight = 0;
  forEachWrittenStroke(ink, [&](StrokePoints stroke) {
    forEachDownwardStep(stroke, [&](f32 dx, f32 dy) {
      // Nearly level steps would divide by almost 0. Those outside the range are left out, not
      // clamped, so that they do not pull the mean.
      if (!(dy > 1e-10f && range.least <= dx / dy && dx / dy <= range.most)) return;
      const f64 length = chordLength(dx, dy);
      sum += f64(dx / dy) * length;
      weight += length;
    });
  });
  return weight >= 1e-10 ? f32(sum / weight) : 0;
}

/// Within two degrees or a quarter the shear of the run before stays, and with it what was read.
bool isNear(f32 shear, f32 before) {
  constexpr f32 TwoDegrees = 0.03492077f;
  return std::abs(before - shear) < std::max(TwoDegrees, std::abs(shear * 0.25f));
}

void shearLine(ProcessedInk& ink, const InkSegment& segment, f32 shear) {
  const f32 baseline = ink.lineMetrics[u32(segment.lineIndex)].baseline;
  // The points move first, because the boxes are then measured from them.
  for (Point<f32>& point : pointsOf(ink, segment)) point.x = shearedX(point, shear, baseline);
  for (SegmentResult& result : resultsOf(ink, segment)) {
    if (!result.ranges.empty()) {
      measureResultBox(ink.ink, result);
      continue;
    }
    // Without ink only the middle is sheared and the size stays: with shear 0.5, a middle 10 above
    // the base line moves right by 5.
    const f32 halfWidth = 0.5f * (result.maxX - result.minX), halfHeight = 0.5f * (result.maxY - result.minY);
    const f32 y = (result.minY + result.maxY) / 2, x = shearedX({(result.minX + result.maxX) / 2, y}, shear, baseline);
    setBoxOfResult(result, {x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight});
  }
}

}  // namespace

GapShearSettings GapShearSettings::of(const GapShearBlock& b) {
  GapShearSettings settings = {b.minShearGaps,
                               b.fullShearGaps,
                               b.minLabelFactor,
                               b.labelShareScale,
                               f32(radiansOf(b.lowestAngle)),
                               f32(radiansOf(b.highestAngle)),
                               f32(radiansOf(b.angleStep))};
  settings.deriveShears();
  return settings;
}

void GapShearSettings::deriveShears() {
  minShear = f32(std::tan(f64(minShearAngle)));
  maxShear = f32(std::tan(f64(maxShearAngle)));
  // The steps are even in shear, not in angle: -45 to 45 degrees by 4.5 makes 20 steps of 2 / 20 =
  // 0.1. These values must be derived again when an angle changes.
  shearStep = (maxShear - minShear) / ((maxShearAngle - minShearAngle) / shearAngleStep);
}

bool InkFilter589::apply(Context& ctx, ProcessedInk& ink) {
  const f32 evidence = evidenceOf(ctx, ink, settings_);
  ShearRange range = {evidence * settings_.minShear, evidence * settings_.maxShear, settings_.shearStep};
  if (ink.previous) range = narrowedAbout(range, ink.previous->shearValue);

  ink.shearValue = (shearOfStrokes(ink, range) + shearWithWidestGaps(ink, range)) * 0.5f;
  // Settled before any line is sheared, so that all lines get the same value.
  if (ink.previous && isNear(ink.shearValue, ink.previous->shearValue)) ink.shearValue = ink.previous->shearValue;
  for (const InkSegment& segment : ink.segments) {
    if (isLined(segment)) shearLine(ink, segment, ink.shearValue);
  }
  return true;
}

constinit const InkFilter589::Methods InkFilter589::table = filterMethods<InkFilter589>();
constinit const InterfaceEntry InkFilter589::interfaces[] = {storable<InkFilter589>, {}};

}  // namespace tavorine
