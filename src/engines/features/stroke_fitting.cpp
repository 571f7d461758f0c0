/*
 * Maps strokes of f32 points to i16 points. The constructor picks one mode from the extent and the
 * settings, and the fit calls then apply that same mapping to each stroke they are given. Strokes
 * that share a fitter therefore keep their places relative to each other, provided the extent
 * covers them all.
 */
#include "engines/features/stroke_fitting.h"

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

namespace {

bool isWholeNumber(f32 value) {
  return f32(truncateTo<i32>(value)) == value;
}

}  // namespace

StrokeExtent::StrokeExtent(std::span<const Point<f32>> points) {
  if (!points.empty()) box = boundsOfPointsF32(points);
  isWhole = std::ranges::all_of(
      points, [](const Point<f32>& point) { return isWholeNumber(point.x) && isWholeNumber(point.y); });
}

StrokeFitter::StrokeFitter(const StrokeExtent& extent, FitSettings settings) {
  const Box box = extent.bounds();
  const f32 width = box.maxX - box.minX, height = box.maxY - box.minY;
  const f32 side = f32(std::min<i32>(settings.side, INT16_MAX));
  const bool isOutside = box.minX < 0 || box.maxX > side || box.minY < 0 || box.maxY > side;
  if (settings.alwaysScale || width > side || height > side || !extent.isWhole) {
    mode_ = Scale;
    corner_ = {box.minX, box.minY};
    const f32 size = std::max(width, height);
    const bool isFlat = width == 0 || height == 0;
    // A dot or a level or upright line that fits 16 bits keeps scale 1, which also avoids dividing
    // by a size of 0. Otherwise the longer side fills the square: a box of 200 x 100 with side
    // 1000 gets scale 5 and becomes 1000 x 500.
    if (!isFlat || size > INT16_MAX) scale_ = side / size;
  } else if (settings.alwaysCentre || isOutside) {
    mode_ = Centre;
    corner_ = {box.minX, box.minY};
    // With a side of 250, x from 100 to 300 gives corner 100 and centre 100, so it becomes -100 to
    // 100.
    centre_ = {0.5f * width, 0.5f * height};
  } else {
    mode_ = Copy;
  }
}

bool StrokeFitter::fit(Context& ctx, std::span<const Point<f32>> stroke, PointSequenceList& out) const {
  const u32 before = out.points.count();
  if (!reservePointSequenceList(ctx, out, before + stroke.size(), out.count() + 1u)) return false;
  out.points.resizeForOverwriteReserved(before + u32(stroke.size()));
  openPointSequence(ctx, out);
  const auto write = [&](auto coordinate) {
    Point<i16>* next = out.points.data() + before;
    for (const Point<f32>& point : stroke) {
      *next++ = {coordinate(point.x - corner_.x - centre_.x), coordinate(point.y - corner_.y - centre_.y)};
    }
  };
  if (mode_ == Scale) {
    write([scale = scale_](f32 offset) { return roundTo<i16>(offset * scale); });
  } else {
    write([](f32 offset) { return truncateTo<i16>(offset); });
  }
  return true;
}

bool StrokeFitter::fitOutline(Context& ctx, std::span<const Point<f32>> stroke, const StrokeExtent& extent,
                              PointSequenceList& out) const {
  // An empty stroke has no front or back to read, so it goes to fit as it is.
  if (stroke.empty()) return fit(ctx, stroke, out);
  const Box& box = extent.box;
  const Point<f32> outline[OutlinePointCount] = {
      stroke.front(), {box.minX, box.minY}, {box.maxX, box.maxY}, stroke.back()};
  return fit(ctx, outline, out);
}

}  // namespace tavorine
