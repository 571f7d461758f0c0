/*
 * Turns strokes into points one step apart, in three rounds over the ink. The first finds the
 * longest segment at the original size, which decides the shift; the second adds up the lengths of
 * the shifted segments, which gives the step; the third walks each stroke and writes the points.
 * The order matters, because the step is a distance in shifted coordinates.
 */
#include "engines/features/even_resampling.h"

#include "core/maths/fixed_maths.h"

namespace tavorine {
namespace {

using GridPoint = Point<i32>;

/// The longest segment may be this long (squared), so that square roots of its parts come exactly from the table.
constexpr u64 LongestSegment = 16383;

// Needs 64 bits: before scaling, each difference may reach 65535, and the sum of two such squares
// exceeds 32 bits.
u64 squaredDistance(GridPoint a, GridPoint b) {
  const i64 dx = a.x - b.x, dy = a.y - b.y;
  return u64(dx * dx + dy * dy);
}

/// The power of two that brings the longest segment close to its limit and keeps the whole ink within 15 bits.
i32 shiftFor(GridPoint a, GridPoint b, i32 extent) {
  i32 shift = 0;
  // The ends themselves are halved, as the scaler will do it, because rounding them changes their
  // distance. A length of 300 goes to 150 and 75, shift -2; a length of 10 grows to 80, shift 3.
  // The two ends must differ, or the growing loop would not stop.
  if (squaredDistance(a, b) > LongestSegment) {
    while (squaredDistance(a, b) > LongestSegment) {
      a = {a.x >> 1, a.y >> 1};
      b = {b.x >> 1, b.y >> 1};
      shift--;
    }
  } else {
    while (squaredDistance(a, b) << 2 * (shift + 1) <= LongestSegment) shift++;
  }
  // An extent of 1000 takes 10 bits and allows a shift of 5, which gives 32000; one of 40000 takes
  // 16 bits and forces -1.
  return std::min(shift, extent < 2 ? 14 : 15 - i32(std::bit_width(u32(extent))));
}

/// Moves and scales points of the original.
struct Scaler {
  EvenScale scale;
  i32 along(i32 distance) const { return scale.shift < 0 ? distance >> -scale.shift : distance << scale.shift; }
  GridPoint operator()(Point<i16> point) const { return {along(point.x - scale.minX), along(point.y - scale.minY)}; }
};

i32 distance(GridPoint a, GridPoint b) {
  return i32(isqrt(u32(squaredDistance(a, b))));
}

bool append(Context& ctx, PointSequenceList& to, GridPoint point) {
  return to.points.append(ctx, {i16(point.x), i16(point.y)});
}

/// Walks from the first point in steps. A point that is nearer than one step is passed over.
bool resampleStroke(Context& ctx, std::span<const Point<i16>> stroke, const Scaler& scaled, PointSequenceList& to) {
  const i32 step = scaled.scale.step;
  GridPoint from = scaled(stroke.front());
  if (!append(ctx, to, from)) return false;
  // With a step of 0 the walk below would not end.
  if (step == 0) return true;
  for (const Point<i16> next : stroke.subspan(1)) {
    const GridPoint point = scaled(next);
    const i32 length = distance(from, point);
    GridPoint placed = from;
    // walked and step are Q10, length is not. With a step of 2048 and a length of 5, points fall
    // at 2 and 4. A length of 0 never enters the loop, so the division is sound.
    for (i32 walked = step; walked <= length * 1024; walked += step) {
      const i32 part = walked / length, rest = 1024 - part;
      placed = {(point.x * part + 512 + from.x * rest) >> 10, (point.y * part + 512 + from.y * rest) >> 10};
      if (!append(ctx, to, placed)) return false;
    }
    // The next distance is measured from the last point placed, so what was left of this segment
    // is not lost.
    from = placed;
  }
  const GridPoint last = scaled(stroke.back());
  return last == from || append(ctx, to, last);
}

}  // namespace

bool resampleEvenly(Context& ctx, const PointSequenceList& ink, i32 first, i32 end, i32 pointCount,
                    PointSequenceList& to, EvenScale& scale) {
  scale = {};
  if (first >= end) return true;
  const BoxI16 box = boundsOfPointsI16({sequenceBegin(ink, first), sequenceEnd(ink, end - 1)});
  const i32 extent = std::max(box.maxX - box.minX, box.maxY - box.minY);
  scale.minX = box.minX;
  scale.minY = box.minY;
  Scaler scaled{scale};

  GridPoint from{}, until{};
  u64 longest = 0;
  for (i32 i = first; i < end; i++) {
    const auto stroke = ink.sequence(i);
    for (size_t j = 1; j < stroke.size(); j++) {
      const GridPoint a = scaled(stroke[j - 1]), b = scaled(stroke[j]);
      const u64 squared = squaredDistance(a, b);
      if (squared <= longest) continue;
      longest = squared;
      from = a;
      until = b;
    }
  }
  scaled.scale.onlyDots = longest == 0;
  if (scaled.scale.onlyDots) {
    scaled.scale.shift = extent > INT16_MAX ? -1 : 0;
  } else {
    scaled.scale.shift = shiftFor(from, until, extent);
    i64 length = 0;
    for (i32 i = first; i < end; i++) {
      const auto stroke = ink.sequence(i);
      for (size_t j = 1; j < stroke.size(); j++) length += distance(scaled(stroke[j - 1]), scaled(stroke[j]));
    }
    // A total length of 300 for 60 points gives 5120, which is 5 units.
    scaled.scale.step = clampTo<i32>(length * 1024 / std::max(pointCount, 1));
  }
  scale = scaled.scale;

  for (i32 i = first; i < end; i++) {
    const auto stroke = ink.sequence(i);
    if (stroke.empty()) continue;
    if (!openPointSequence(ctx, to) || !resampleStroke(ctx, stroke, scaled, to)) return false;
    // The end can be set only now, when the stroke's points have been appended.
    to.ends.last() = to.points.count();
  }
  return true;
}

}  // namespace tavorine
