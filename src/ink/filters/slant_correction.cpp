/*
 * Measures one slant over all written strokes and shears every segment by it. Ink with too few
 * extrema stays as it is, which counts as success.
 */
#include "ink/filters/slant_correction.h"

namespace tavorine {

namespace {

/// With fewer the slant is that of the letters themselves, as in a "7".
constexpr u32 LeastExtrema = 20;

bool showsSlant(const ProcessedInk& ink) {
  u32 extrema = 0;
  for (u32 stroke = 0; stroke < ink.strokeCount() && extrema < LeastExtrema; stroke++) {
    if (ink.isWritten(stroke)) extrema += extremumCount(ink.ink.sequence(stroke));
  }
  return extrema >= LeastExtrema;
}

}  // namespace

f64 InkFilter588::meanSlant(Context& ctx, const ProcessedInk& ink) const {
  const f64 least = settings_.minSlantAngle, most = settings_.maxSlantAngle;
  f64 sum = 0, weight = 0;
  forEachWrittenStroke(ink, [&](StrokePoints stroke) {
    forEachDownwardStep(stroke, [&](f32 dx, f32 dy) {
      // With dx first, the angle is taken from the vertical: straight down is 0, and a step of 3
      // across and 10 down is about 0.29, within the default bounds.
      const f64 angle = ctx.maths->hostAtan2(dx, dy);
      if (!(least <= angle && angle <= most)) return;
      const f64 length = chordLength(dx, dy);
      sum += angle * length;
      weight += length;
    });
  });
  // Without a step in range there is no weight to divide by, and a slant of 0 stands for upright
  // writing.
  return weight == 0 ? 0 : sum / weight;
}

bool InkFilter588::apply(Context& ctx, ProcessedInk& ink) {
  if (!showsSlant(ink)) return true;
  const f64 slant = meanSlant(ctx, ink);
  const f32 cosine = f32(std::cos(slant)), sine = f32(std::cos(std::numbers::pi / 2 - slant));
  for (const InkSegment& segment : ink.segments) {
    const std::span<Point<f32>> points = pointsOf(ink, segment);
    const Box box = boundsOfPointsF32(points);
    const f32 centreX = (box.minX + box.maxX) / 2, centreY = (box.minY + box.maxY) / 2;
    for (Point<f32>& point : points) {
      const f32 x = point.x - centreX, y = point.y - centreY;
      // For a step of (7, 24) along the slant, cosine is 0.96 and sine 0.28, so its x becomes 6.72
      // - 6.72 = 0 and its y 23.04.
      point = {centreX + cosine * x - sine * y, centreY + cosine * y};
    }
  }
  return true;
}

constinit const InkFilter588::Methods InkFilter588::table = filterMethods<InkFilter588>();
constinit const InterfaceEntry InkFilter588::interfaces[] = {storable<InkFilter588>, {}};

}  // namespace tavorine
