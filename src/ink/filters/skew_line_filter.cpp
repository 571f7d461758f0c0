/*
 * Estimates the line of a group in one of three ways, chosen by its number of extrema: a simple
 * band, a fit blended with the level band, or the plain fit.
 */
#include "ink/filters/skew_line_filter.h"

#include "engines/ink_normalizer.h"

namespace tavorine {

namespace {

constexpr u32 InputWithOtherPreset = 2, UsualPreset = 5, OtherPreset = 1;

}  // namespace

bool InkFilter586::estimate(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, u32 inputFlags,
                            EstimatedLines& found) const {
  const StrokePoints points = pointsOfStrokes(ink, first, end);
  const u32 extrema = extremumCount(ink, first, end);
  if (extrema < settings_.minExtrema) {
    estimateSimpleBand(points, PointLike::WithoutWidthAndHeight, found);
    return true;
  }
  InkNormalizer normalizer;
  presetNormalizer(inputFlags & InputWithOtherPreset ? OtherPreset : UsualPreset, normalizer);
  u32 turningPoints;
  const bool fitted = estimateInkSkew(ctx, ink, i32(first), i32(end), normalizer, found.slope, found.lines,
                                      turningPoints, settings_.skewOption != 0);
  const f64 trust = evidenceRamp(extrema, settings_.minExtrema, settings_.fullBoundExtrema);
  // Trust scales the bounds and not the slope: at 0.5, bounds of -1 and 1 cut a slope of 0.8 to
  // 0.5 but leave 0.3 as it is.
  found.slope = boundedSlope(found.slope, f64(settings_.minSlope) * trust, f64(settings_.maxSlope) * trust);
  // With the default settings this concerns 10 to 19 extrema. The slope is halved after it was
  // bounded.
  if (fitted && extrema < ExtremaForPlainFit) blendWithSimpleBand(points, found);
  return fitted;
}

constinit const InkFilter586::Methods InkFilter586::table = filterMethods<InkFilter586>();
constinit const InterfaceEntry InkFilter586::interfaces[] = {
    storable<InkFilter586>, {InkRangeOps::interfaceId, &rangeOps<InkFilter586>}, {}};

}  // namespace tavorine
