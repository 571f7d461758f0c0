/*
 * Counts crossings by testing every pair of steps without a division, so the work grows with the
 * product of the two lengths; a stroke of fewer than two points has no steps and crosses nothing.
 */
#include "ink/analysis/detectors/crossings.h"

namespace tavorine {

namespace {

struct PenStep {
  PenStep(StrokePoints stroke, size_t end)
      : from(stroke[end - 1]), to(stroke[end]), dx(to.x - from.x), dy(to.y - from.y), isFirst(end == 1) {}

  /// With its beginning, without its end.
  bool holds(Point<f32> point) const {
    if ((point.x - from.x) * dy != (point.y - from.y) * dx) return false;
    return from.x == to.x ? from.y <= point.y && point.y < to.y : from.x <= point.x && point.x < to.x;
  }

  Point<f32> from, to;
  f32 dx, dy;
  bool isFirst;
};

bool cross(const PenStep& p, const PenStep& q) {
  const f32 determinant = p.dx * q.dy - p.dy * q.dx;
  if (determinant == 0) return false;
  // An inner point ends one step and begins the next, so testing only beginnings keeps it from
  // counting twice. The first point of a stroke is left out: starting on the other stroke is not
  // crossing it.
  if ((!p.isFirst && q.holds(p.from)) || (!q.isFirst && p.holds(q.from))) return true;
  // Where the two lines meet, as a share of each step, times the determinant.
  const f32 wx = q.from.x - p.from.x, wy = q.from.y - p.from.y;
  // For steps from (0, 0) to (2, 2) and from (0, 2) to (2, 0) the determinant is -8 and both
  // shares are -4. That is strictly between -8 and 0, so they cross.
  const auto isInside = [&](f32 share) {
    return determinant > 0 ? 0 < share && share < determinant : determinant < share && share < 0;
  };
  return isInside(wx * q.dy - wy * q.dx) && isInside(wx * p.dy - wy * p.dx);
}

}  // namespace

u32 countCrossings(StrokePoints one, StrokePoints other) {
  u32 count = 0;
  for (size_t j = 1; j < one.size(); j++) {
    const PenStep step(one, j);
    for (size_t k = 1; k < other.size(); k++) count += cross(step, PenStep(other, k));
  }
  return count;
}

}  // namespace tavorine
