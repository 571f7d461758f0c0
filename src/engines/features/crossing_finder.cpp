#include "engines/features/crossing_finder.h"

#include "core/maths/fixed_maths.h"
#include "engines/features/point_traits.h"

namespace tavorine {
namespace {

u32 squaredDistance(Point<i32> a, Point<i32> b) {
  const u32 dx = u32(a.x - b.x), dy = u32(a.y - b.y);
  return dx * dx + dy * dy;
}

/// The least number whose root is as great as this: spares the roots in the inner loop.
u32 leastWithRoot(u32 root) {
  u32 least = 0;
  for (u32 bit = 1u << 31; bit != 0; bit >>= 1) {
    if (isqrt(least + bit - 1) < root) least += bit;
  }
  return least;
}

i64 squaredDistance(Point<i64> a, Point<i32> b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

}  // namespace

bool CrossingFinder::init(Context& ctx, i32 cellSteps, u32 pointCount) {
  cellSteps_ = cellSteps;
  return heads_.assign(ctx, GridSide * GridSide, None) && segments_.reserve(ctx, pointCount);
}

CrossingFinder::Segment CrossingFinder::segmentBetween(Point<i16> start, Point<i16> end) {
  Segment segment{};
  segment.start = {start.x, start.y};
  segment.end = {end.x, end.y};
  segment.length = i32(isqrt(squaredDistance(segment.start, segment.end)));
  const bool rises = end.y < start.y;
  segment.low = rises ? segment.end : segment.start;
  segment.high = rises ? segment.start : segment.end;
  if (!segment.vertical()) {
    segment.slope = (segment.high.y - segment.low.y) * 1024 / (segment.high.x - segment.low.x);
    segment.offset = i64(segment.low.y) * 1024 - i64(segment.low.x) * segment.slope;
  }
  return segment;
}

/// Whether a point of the segment's line lies on the segment. The longer extent decides.
bool CrossingFinder::holds(const Segment& segment, i64 x, i64 y) {
  const auto [left, right] = std::minmax(segment.low.x, segment.high.x);
  if (segment.high.y - segment.low.y > right - left) return segment.low.y <= y && y <= segment.high.y;
  return left <= x && x <= right;
}

/// The segments meet at a clear angle: they are never parallel.
bool CrossingFinder::intersect(const Segment& current, const Segment& earlier, Point<i64>& at) {
  const bool currentIsLower = current.low.y <= earlier.low.y;
  const Segment& lower = currentIsLower ? current : earlier;
  const Segment& upper = currentIsLower ? earlier : current;
  const auto yOn = [](const Segment& line, i64 x) { return (line.slope * x + line.offset + 512) >> 10; };
  if (lower.vertical()) {
    at = {lower.low.x, yOn(upper, lower.low.x)};
  } else if (upper.vertical()) {
    at = {upper.low.x, yOn(lower, upper.low.x)};
  } else {
    const i64 x = (upper.offset - lower.offset) / (lower.slope - upper.slope);
    at = {x, yOn(lower, x)};
  }
  return holds(lower, at.x, at.y) && holds(upper, at.x, at.y);
}

void CrossingFinder::markCrossing(const Segment& current, const Segment& earlier, Point<i64> at,
                                  std::span<u16> traits) {
  const auto nearerEnd = [&](const Segment& segment) {
    return segment.point + (squaredDistance(at, segment.start) > squaredDistance(at, segment.end));
  };
  const bool own = current.stroke == earlier.stroke;
  const u32 second = nearerEnd(current), first = nearerEnd(earlier);
  for (const u32 point : {second, first}) {
    if (!(traits[point] & CrossingTraits)) traits[point] |= own ? OwnCrossing : OtherCrossing;
  }
  if (!own) return;
  // What lies between is a loop, unless part of it belongs to one already.
  for (u32 i = first + 1; i < second; i++) {
    if (traits[i] & InsideLoop) return;
  }
  for (u32 i = first + 1; i < second; i++) {
    if (!(traits[i] & CrossingTraits)) traits[i] |= InsideLoop;
  }
  loopCount_++;
}

void CrossingFinder::compare(const Segment& current, u32 cell, u32 reach, std::span<u16> traits) {
  const i64 dx = current.end.x - current.start.x, dy = current.end.y - current.start.y;
  for (i32 i = heads_[cell]; i != None;) {
    const Segment& earlier = segments_[i];
    i = earlier.next;
    if (squaredDistance(earlier.start, current.start) >= reach) continue;
    if (earlier.stroke == current.stroke && earlier.point + 1 == current.point) continue;
    const i64 turn = (earlier.end.y - earlier.start.y) * dx - (earlier.end.x - earlier.start.x) * dy;
    constexpr i64 sineOfLeastAngle = 3413;  // 1024 / 0.3: 17.5 degrees
    if ((turn < 0 ? -turn : turn) * sineOfLeastAngle <= i64(current.length) * earlier.length * 1024) continue;
    Point<i64> at;
    if (intersect(current, earlier, at)) markCrossing(current, earlier, at, traits);
  }
}

bool CrossingFinder::find(Context& ctx, const PointSequenceList& ink, i32 width, i32 height, i32 step,
                          std::span<u16> traits) {
  loopCount_ = 0;
  segments_.clear();
  if (!segments_.reserve(ctx, traits.size())) return false;

  const i32 side = std::max(1, clampTo<i32>((i64(cellSteps_) * step + 512) >> 10));
  const auto cellsAlong = [&](i32 extent) { return extent / side <= GridSide - 5 ? extent / side + 4 : GridSide; };
  const i32 columns = cellsAlong(width), rows = cellsAlong(height);
  const u32 reach = leastWithRoot(u32((i64(step) * 2 + 1023) / 1024));  // segments that begin farther apart do not meet

  for (u32 stroke = 0; stroke < ink.count(); stroke++) {
    const auto points = ink.sequence(stroke);
    for (u32 i = 0; i + 1 < points.size(); i++) {
      Segment segment = segmentBetween(points[i], points[i + 1]);
      segment.stroke = stroke;
      segment.point = ink.startOf(stroke) + i;
      const i32 x = segment.start.x / side + 1, y = segment.start.y / side + 1;
      const u32 corner = u32(std::min(x, columns - 2) + std::min(y, rows - 2) * GridSide);
      for (const u32 cell : {corner, corner + 1, corner + GridSide, corner + GridSide + 1}) {
        compare(segment, cell, reach, traits);
      }
      segment.cell = u32(std::min(x, columns - 1) + std::min(y, rows - 1) * GridSide);
      segment.next = std::exchange(heads_[segment.cell], i32(segments_.count()));
      segments_.appendReserved(segment);
    }
  }
  for (const Segment& segment : segments_) heads_[segment.cell] = None;
  return true;
}

}  // namespace tavorine
