#include "classifiers/common/stroke_input.h"

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

namespace {

/// Farther out, neighbouring numbers lie more than one unit apart.
constexpr f32 FarthestCoordinate = 1 << 24;

template <f32 Point<f32>::*Axis>
void mendCoordinates(std::span<Point<f32>> points) {
  const auto isSound = [](const Point<f32>& point) {  // not so for what is no number at all
    return point.*Axis >= -FarthestCoordinate && point.*Axis <= FarthestCoordinate;
  };
  const auto first = std::ranges::find_if(points, isSound);
  f32 last = first == points.end() ? 0 : (*first).*Axis;
  for (Point<f32>& point : points) {
    if (isSound(point)) last = point.*Axis;
    point.*Axis = last;
  }
}

/// Ink may be long: its lists grow by half, so that no point is moved again and again.
u64 withRoom(u64 needed, u32 capacity) {
  return needed > capacity ? needed + needed / 2 : needed;
}

}  // namespace

bool appendHostStroke(Context& ctx, WideSequenceList& ink, const HostStroke& stroke) {
  const auto [xs, xStride, ys, yStride, count, hasIntegers] = stroke;
  if (count < 1) return ctx.fail(ErrorInvalidArgument, u32(count));
  const auto append = hasIntegers ? appendWideSequenceI32 : appendWideSequenceF32;
  if (!reserveWideSequenceList(ctx, ink, withRoom(u64(ink.points.count()) + u32(count), ink.points.capacity()),
                               withRoom(ink.count() + 1u, ink.ends.capacity())) ||
      !append(ctx, ink, xs, xStride, ys, yStride, count)) {
    return false;
  }
  const std::span<Point<f32>> points = ink.sequence(ink.count() - 1);
  mendCoordinates<&Point<f32>::x>(points);
  mendCoordinates<&Point<f32>::y>(points);
  return true;
}

void findVerticalExtent(const WideSequenceList& ink, i32* top, i32* bottom) {
  const Box box = boundsOfPointsF32(ink.points);
  *top = roundTo<i32>(box.minY);
  *bottom = roundTo<i32>(box.maxY);
}

}  // namespace tavorine
