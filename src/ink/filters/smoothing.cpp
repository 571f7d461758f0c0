/*
 * Fits a spline to each stroke and cuts its cubic pieces into points for an `InkWriter`. One
 * tolerance is settled per call, before any stroke is written, and sets the stiffness of each fit.
 * The range call and `apply` share this path and differ in where the line height comes from. Both
 * use `spline_`, whose knots are replaced for each stroke, so one filter can't run two calls at
 * once.
 */
#include "ink/filters/smoothing.h"

#include "ink/processor/ink_writer.h"

namespace tavorine {

namespace {

constexpr u32 LeastKnots = 4, MostHalvings = 16;

Point<f32> pointAt(PlaneVector place) {
  return {f32(place.x), f32(place.y)};
}

/// Writes the end of each flat part of a piece, found by de Casteljau's halving.
bool flattenBezier(InkWriter& writer, const Bezier& b, f64 squaredTolerance, u32 halvingsLeft, u32 source) {
  const auto strays = [&](PlaneVector control) {
    return pointSegmentDistanceSq(control.x, control.y, b.p0.x, b.p0.y, b.p3.x, b.p3.y) >= squaredTolerance;
  };
  if (halvingsLeft == 0 || (!strays(b.p1) && !strays(b.p2))) return writer.add(pointAt(b.p3), source);
  const auto between = [](PlaneVector from, PlaneVector to) { return (from + to) * 0.5; };
  const PlaneVector left = between(b.p0, b.p1), inner = between(b.p1, b.p2), right = between(b.p2, b.p3);
  const PlaneVector innerLeft = between(left, inner), innerRight = between(inner, right);
  const PlaneVector middle = between(innerLeft, innerRight);
  return flattenBezier(writer, {b.p0, left, innerLeft, middle}, squaredTolerance, halvingsLeft - 1, source) &&
         flattenBezier(writer, {middle, innerRight, right, b.p3}, squaredTolerance, halvingsLeft - 1, source);
}

}  // namespace

f32 SmoothingSettings::toleranceFor(f32 axisStepRatio, f32 cornerRatio) const {
  f32 tolerance = minTolerance;
  if (maxTolerance > minTolerance && axisRatioLow > 0 && axisRatioLow < axisRatioHigh &&
      axisStepRatio >= axisRatioLow) {
    // With tolerances from 0.05 to 0.25 and ratios from 2 to 6, a ratio of 3 gives a rise of 1 *
    // 0.2 / 4 = 0.05 and a tolerance of 0.1.
    const f32 rise = (axisStepRatio - axisRatioLow) * (maxTolerance - minTolerance) / (axisRatioHigh - axisRatioLow);
    tolerance = axisStepRatio > axisRatioHigh ? maxTolerance : minTolerance + rise;
  }
  if (cornerTolerance > 0 && cornerRatioLow > 0 && cornerRatioLow < cornerRatioHigh && cornerRatio > cornerRatioLow) {
    const f32 rise = cornerTolerance * (cornerRatio - cornerRatioLow) / (cornerRatioHigh - cornerRatioLow);
    tolerance += cornerRatio > cornerRatioHigh ? cornerTolerance : rise;
  }
  return tolerance;
}

f32 InkFilter613::toleranceOf(const WideSequenceList& ink, f32 axisStepRatio, f32 cornerRatio) const {
  if (axisStepRatio >= 0 && cornerRatio >= 0) return settings_.toleranceFor(axisStepRatio, cornerRatio);
  GridSteps steps;
  for (u32 stroke = 0; stroke < ink.count(); stroke++) steps.add(ink.sequence(stroke));
  return settings_.toleranceFor(steps.axisStepRatio(), steps.cornerRatio());
}

bool InkFilter613::smoothStroke(Context& ctx, InkWriter& writer, u32 stroke, f32 tolerance, f32 lineHeight) {
  if (!spline_.setKnots(ctx, writer.source.sequence(stroke))) return false;
  // So few knots are copied unsmoothed, which also keeps `solve` above the three knots it needs.
  if (spline_.knotCount() < LeastKnots) return writer.copyStroke(stroke);
  const auto fourthPower = [](f32 value) { return value * value * value * value; };
  // The stiffness is a length cubed, as the spline's penalty needs: if ink and line height both
  // double, it grows eightfold and the smoothed shape just doubles.
  const f64 stiffness =
      f64(f32(spline_.knotCount()) * fourthPower(tolerance) * fourthPower(lineHeight)) / spline_.length();
  if (!spline_.solve(stiffness)) return ctx.fail(ErrorProcessingFailed, stroke);

  const f64 squaredTolerance = lineHeight * settings_.flatness * lineHeight;
  // At a squared tolerance of 0 even a straight piece counts as straying and would be halved to
  // the limit. Without halvings just the smoothed knots are written.
  const u32 halvings = squaredTolerance > 0 ? MostHalvings : 0;  // no piece is ever that flat
  const u32 firstPoint = writer.source.startOf(stroke);
  if (!writer.beginStroke() || !writer.add(pointAt(spline_.piece(0).p0), firstPoint)) return false;
  for (u32 knot = 0; knot + 1 < spline_.knotCount(); knot++) {
    // All points cut from a piece map to the old point at its far end.
    const u32 source = firstPoint + spline_.pointOf(knot + 1);
    if (!flattenBezier(writer, spline_.piece(knot), squaredTolerance, halvings, source)) return false;
  }
  return true;
}

bool InkFilter613::smoothStrokeRange(Context& ctx, const WideSequenceList* ink, u32 first, u32 last, f32 axisStepRatio,
                                     f32 cornerRatio, f32 lineHeight, WideSequenceList* newInk, Array<u32>* pointMap) {
  if (last >= ink->count()) return ctx.fail(ErrorIndexOutOfRange, last);
  const f32 tolerance = toleranceOf(*ink, axisStepRatio, cornerRatio);
  InkWriter writer(ctx, *ink, ink->points.count(), *newInk, *pointMap);
  for (u32 stroke = first; stroke <= last; stroke++) {
    if (!smoothStroke(ctx, writer, stroke, tolerance, lineHeight)) return false;
  }
  return true;
}

bool InkFilter613::apply(Context& ctx, ProcessedInk& ink) {
  const f32 tolerance = toleranceOf(ink.ink, ink.axisStepRatio, ink.cornerRatio);
  return rewriteLinedStrokes(ctx, ink, [&](InkWriter& writer, u32 stroke, const LineMetrics& line) {
    return smoothStroke(ctx, writer, stroke, tolerance, line.height);
  });
}

bool InkFilter613::reset(Context&, i32 keep) {
  // The knots' memory is otherwise kept for the next stroke.
  if (!keep) spline_.release();
  return true;
}

constinit const InkFilter613::Statics InkFilter613::statics = {slot<&InkFilter613::smoothStrokeRange>};
constinit const InkFilter613::Methods InkFilter613::table = filterMethods<InkFilter613>();
constinit const InterfaceEntry InkFilter613::interfaces[] = {storable<InkFilter613>, {}};

}  // namespace tavorine
