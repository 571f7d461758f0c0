#include "engines/features/crossing_finder.h"

#include <cstdlib>

#include "core/maths/fixed_maths.h"
#include "engines/features/point_traits.h"

namespace tavorine {
namespace {

constexpr i32 GridSide = 100;  ///< in cells, at most
constexpr u32 LaneCount = 8;
constexpr u64 MostWork = 1 << 21;  ///< hundreds of times what the densest character takes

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

/// A byte for each of eight values, the first lowest: 1 when it is at most `reach` from the centre, else 0. A reach of
/// 2^15 - 1 takes in all coordinates.
u64 areWithin(const u16* values, i32 centre, u16 reach) {
  using Words [[gnu::vector_size(2 * LaneCount)]] = u16;
  using Bytes [[gnu::vector_size(LaneCount)]] = i8;
  Words words;
  std::memcpy(&words, values, sizeof words);
  const auto isWithin = words - u16(centre - reach) <= u16(2 * reach);
  return std::bit_cast<u64>(__builtin_convertvector(isWithin, Bytes)) & 0x0101010101010101;
}

/// The straight line through a segment.
struct Line {
  Line(Point<i32> start, Point<i32> end) : low(end.y < start.y ? end : start), high(end.y < start.y ? start : end) {
    if (vertical()) return;
    slope = (high.y - low.y) * 1024 / (high.x - low.x);
    offset = i64(low.y) * 1024 - i64(low.x) * slope;
  }
  bool vertical() const { return low.x == high.x; }
  i64 yAt(i64 x) const { return (slope * x + offset + 512) >> 10; }

  Point<i32> low, high;  ///< the ends by y
  i32 slope = 0;         ///< Q10
  i64 offset = 0;
};

/// The lines meet at a clear angle: they are never parallel.
Point<i64> intersect(const Line& current, const Line& earlier) {
  const bool currentIsLower = current.low.y <= earlier.low.y;
  const Line& lower = currentIsLower ? current : earlier;
  const Line& upper = currentIsLower ? earlier : current;
  if (lower.vertical()) return {lower.low.x, upper.yAt(lower.low.x)};
  const i64 x = upper.vertical() ? upper.low.x : (upper.offset - lower.offset) / (lower.slope - upper.slope);
  return {x, lower.yAt(x)};
}

}  // namespace

bool CrossingFinder::init(Context& ctx, i32 cellSteps, u32 pointCount) {
  cellSteps_ = cellSteps;
  return makeRoom(ctx, pointCount);
}

bool CrossingFinder::makeRoom(Context& ctx, u32 pointCount) {
  const u32 filledUp = roundUpTo(pointCount, LaneCount);
  return segments_.reserve(ctx, pointCount) && crossings_.reserve(ctx, pointCount) && xs_.assign(ctx, filledUp, 0) &&
         ys_.assign(ctx, filledUp, 0);
}

void CrossingFinder::listSegments(const PointSequenceList& ink) {
  segments_.clear();
  for (u32 stroke = 0; stroke < ink.count(); stroke++) {
    for (u32 point = ink.startOf(stroke); point + 1 < ink.ends[stroke]; point++) {
      const Point<i32> start = {ink.points[point].x, ink.points[point].y};
      const Point<i32> end = {ink.points[point + 1].x, ink.points[point + 1].y};
      xs_[segments_.count()] = u16(start.x);
      ys_[segments_.count()] = u16(start.y);
      const bool isUpright = std::abs(end.y - start.y) > std::abs(end.x - start.x);
      const i32 a = isUpright ? start.y : start.x, b = isUpright ? end.y : end.x;
      const i32 length = i32(isqrt(squaredDistance(start, end)));
      segments_.appendReserved({start, end, length, isUpright, std::min(a, b), std::max(a, b), stroke, point});
    }
  }
}

/// `reach` is a squared distance.
void CrossingFinder::listCrossings(u32 index, u32 reach, u16 reachAlongAxis) {
  const Segment& current = segments_[index];
  const i64 dx = current.end.x - current.start.x, dy = current.end.y - current.start.y;
  const auto compare = [&](u32 other) {
    work_++;
    constexpr i64 sineOfLeastAngle = 3413;  // 1024 / 0.3: 17.5 degrees
    const Segment& earlier = segments_[other];
    const i64 turn = (earlier.end.y - earlier.start.y) * dx - (earlier.end.x - earlier.start.x) * dy;
    // Each of these is hard to predict, and all together hardly ever hold: so they make one branch.
    const bool isSteep = (turn < 0 ? -turn : turn) * sineOfLeastAngle > i64(current.length) * earlier.length * 1024;
    const bool isNear = squaredDistance(earlier.start, current.start) < reach;
    const bool overlaps = (earlier.from <= current.to) & (current.from <= earlier.to);
    if (!(isSteep & isNear & (overlaps | (earlier.isUpright != current.isUpright)))) return;
    const Point<i64> at = intersect({current.start, current.end}, {earlier.start, earlier.end});
    if (current.holds(at) && earlier.holds(at)) crossings_.appendReserved({other, at});
  };

  // The segment that leads to this one does not cross it. The one before that is nearly always near.
  crossings_.clear();
  const u32 count = index - (segments_[index - 1].stroke == current.stroke);
  if (count == 0) return;
  const u32 last = count - 1;
  work_ += last / LaneCount;
  for (u32 first = 0; first < last; first += LaneCount) {
    u64 near = areWithin(&xs_[first], current.start.x, reachAlongAxis) &
               areWithin(&ys_[first], current.start.y, reachAlongAxis) &
               ~u64{0} >> 8 * (LaneCount - std::min(last - first, LaneCount));
    for (; near != 0; near &= near - 1) compare(first + u32(std::countr_zero(near)) / 8);
  }
  compare(last);
}

/// Cell by cell, the latest first: the order decides which of two loops in the same place counts.
void CrossingFinder::markCrossings(const Segment& current, const Grid& grid, std::span<u16> traits) {
  const auto cellOf = [&](const Segment& segment, i32 margin) {
    return std::min(segment.start.x / grid.side + 1, grid.columns - margin) +
           std::min(segment.start.y / grid.side + 1, grid.rows - margin) * GridSide;
  };
  const i32 corner = cellOf(current, 2);
  for (const i32 cell : {corner, corner + 1, corner + GridSide, corner + GridSide + 1}) {
    for (u32 i = crossings_.count(); i-- > 0;) {
      const auto& [earlier, at] = crossings_[i];
      if (cellOf(segments_[earlier], 1) == cell) markCrossing(current, segments_[earlier], at, traits);
    }
  }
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
  work_ += second - first;
  // What lies between is a loop, unless part of it belongs to one already.
  for (u32 i = first + 1; i < second; i++) {
    if (traits[i] & InsideLoop) return;
  }
  for (u32 i = first + 1; i < second; i++) {
    if (!(traits[i] & CrossingTraits)) traits[i] |= InsideLoop;
  }
  loopCount_++;
}

bool CrossingFinder::find(Context& ctx, const PointSequenceList& ink, i32 width, i32 height, i32 step,
                          std::span<u16> traits) {
  loopCount_ = 0;
  work_ = 0;
  if (!makeRoom(ctx, ink.points.count())) return false;
  listSegments(ink);

  const i32 side = std::max(1, clampTo<i32>((i64(cellSteps_) * step + 512) >> 10));
  const auto cellsAlong = [&](i32 extent) { return extent / side <= GridSide - 5 ? extent / side + 4 : GridSide; };
  const Grid grid = {side, cellsAlong(width), cellsAlong(height)};
  // Segments that begin farther apart do not meet. Roots are a little short at times.
  const u32 twoSteps = u32((i64(step) * 2 + 1023) / 1024), reach = leastWithRoot(twoSteps);
  const u16 reachAlongAxis = u16(std::min<u32>(twoSteps + twoSteps / 16, INT16_MAX));

  for (u32 index = 1; index < segments_.count() && work_ < MostWork; index++) {
    listCrossings(index, reach, reachAlongAxis);
    if (!crossings_.empty()) markCrossings(segments_[index], grid, traits);
  }
  return true;
}

}  // namespace tavorine
