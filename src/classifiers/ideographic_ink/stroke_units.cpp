/*
 * Shifts and scales a copy of the ink into one frame, has the statistics helper group its strokes,
 * and keeps the groups as units whose extents are in the ink's own coordinates. An update frames
 * just the strokes that are new, runs the helper over the copy, and compares stroke ends to find
 * how many leading units still hold. Helper, copy and units describe the same strokes, so they are
 * emptied together, and `init` must come before `update`.
 */
#include "classifiers/ideographic_ink/stroke_units.h"

namespace tavorine {

bool StrokeUnits::init(Context& ctx, f32 splitFactor) {
  forget();
  return statistics_.init(ctx, &splitFactor, sizeof splitFactor);
}

void StrokeUnits::forget() {
  if (statistics_) statistics_->resetStrokeStats();
  clearWideSequenceList(framed_);
  units_.clear();
}

StrokeExtent StrokeUnits::extentOf(i32 first, i32 last) const {
  StrokeExtent extent;
  for (i32 unit = first; unit <= last; unit++) extent += units_[u32(unit)].extent;
  return extent;
}

/// By the rules of `StrokeFitter`, but nothing is rounded.
StrokeUnits::Frame StrokeUnits::frameFor(const StrokeExtent& extent) {
  constexpr f32 Side = 8192;
  constexpr f32 LargestFactor = 1 << 30;  // so that the squares of later strokes stay finite
  const Box box = extent.bounds();
  const f32 width = box.maxX - box.minX, height = box.maxY - box.minY;
  const Point<f32> corner = {box.minX, box.minY};
  // Scaled so that the longer side becomes 8192: 16384 by 4096 gets the factor 0.5. Ink without
  // width or height is shifted but keeps its size.
  if (width > Side || height > Side || !extent.isWhole) {
    const bool isFlat = width == 0 || height == 0;
    return {.corner = corner, .factor = isFlat ? 1 : std::min(Side / std::max(width, height), LargestFactor)};
  }
  const bool isOutside = box.minX < 0 || box.maxX > Side || box.minY < 0 || box.maxY > Side;
  // Ink that fits but lies outside is moved until its middle is the origin: x from 9000 to 9100
  // becomes -50 to 50.
  return isOutside ? Frame{.corner = corner, .centre = {width / 2, height / 2}} : Frame{};
}

/// The statistics remember earlier strokes as they saw them, so the first frame serves all that follow.
bool StrokeUnits::frameNewStrokes(Context& ctx, const WideSequenceList& ink) {
  if (framed_.count() == 0) frame_ = frameFor(StrokeExtent(ink.points));
  if (!reserveWideSequenceList(ctx, framed_, ink.points.capacity(), ink.ends.capacity())) return false;
  const auto [corner, centre, factor] = frame_;
  for (u32 stroke = framed_.count(); stroke < ink.count(); stroke++) {
    if (!insertWideSequence(ctx, framed_, stroke, ink.sequence(stroke))) return false;
    for (Point<f32>& point : framed_.sequence(stroke)) {
      point = {(point.x - corner.x - centre.x) * factor, (point.y - corner.y - centre.y) * factor};
    }
  }
  return true;
}

std::optional<i32> StrokeUnits::update(Context& ctx, const WideSequenceList& ink) {
  StrokeStatsHelper& statistics = *statistics_;
  if (!frameNewStrokes(ctx, ink) || !statistics.updateStrokeStats(ctx, framed_, true)) return {};
  const u32 newCount = statistics.getStrokeStatsItemCount();
  if (!units_.reserve(ctx, newCount)) return {};
  // The helper measured the framed copy, so a size of 400 at factor 0.5 is 800 in the ink.
  scale_ = statistics.getStrokeStatsScale() / frame_.factor;

  const auto endOf = [&](u32 unit) { return statistics.getStrokeStatsItem(unit + 1); };
  // Strokes are only added, so equal ends up to here mean equal strokes. Old ends 3, 5, 8 against
  // new ends 3, 5, 7, 10 keep two units.
  u32 kept = 0;
  while (kept < std::min(units_.count(), newCount) && units_[kept].endStroke == endOf(kept)) kept++;
  units_.truncate(kept);
  for (u32 unit = kept; unit < newCount; unit++) {
    // `strokeCount()` is the end of the last unit held so far, and thus the first stroke of this
    // one.
    units_.appendReserved({.endStroke = endOf(unit),
                           .extent = StrokeExtent::of(ink, strokeCount(), endOf(unit)),
                           .loopiness = statistics.strokeStatsDescriptor(unit)});
  }
  return i32(kept);
}

}  // namespace tavorine
