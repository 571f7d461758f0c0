// What all lists of sequences do alike, whatever their coordinates are. For the files that give a list its operations.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/maths/numbers.h"

namespace tavorine {

template <class List>
bool reserveSequences(Context& ctx, List& list, u64 points, u64 sequences) {
  // Takes totals, not additions. If the second reservation fails, only spare room has changed.
  return list.ends.reserve(ctx, sequences) && list.points.reserve(ctx, points);
}

template <class List>
void clearSequences(List& list) {
  list.points.clear();
  list.ends.clear();
}

template <class List>
bool openSequence(Context& ctx, List& list) {
  // An end equal to the point count makes an empty sequence, or closes one whose points were just
  // added.
  return list.ends.append(ctx, list.points.count());
}

template <class List, class T>
bool appendToLastSequence(Context& ctx, List& list, Point<T> point, i32 errorArgument) {
  if (list.ends.empty()) return ctx.fail(ErrorInvalidOperation, u32(errorArgument));
  if (!list.points.append(ctx, point)) return false;
  // The end moves only after the point is in, so a failed append leaves both arrays in step.
  list.ends.last()++;
  return true;
}

/// Coordinates of type `Source`, which may lie anywhere, become coordinates of type T.
template <class Source, class T, class Growth>
bool appendStridedSequence(Context& ctx, SequenceList<T, Growth>& list, const void* xs, i32 xStride, const void* ys,
                           i32 yStride, i32 count) {
  // A count of 0 is valid: it adds an empty sequence and reads neither pointer.
  if (count < 0) return ctx.fail(ErrorInvalidArgument, u32(count));
  const u32 before = list.points.count();
  if (!reserveSequences(ctx, list, u64(before) + u32(count), u64(list.count()) + 1)) return false;
  list.points.resizeForOverwriteReserved(before + u32(count));
  const auto* x = static_cast<const u8*>(xs);
  const auto* y = static_cast<const u8*>(ys);
  for (Point<T>& point : list.points.all().subspan(before)) {
    Source value[2];
    // Copying bytes allows unaligned coordinates.
    std::memcpy(&value[0], x, sizeof(Source));
    std::memcpy(&value[1], y, sizeof(Source));
    // A plain cast from floating point to an integer is undefined when the value does not fit, so
    // this case goes through truncateTo.
    if constexpr (std::is_floating_point_v<Source> && std::is_integral_v<T>) {
      point = {truncateTo<T>(value[0]), truncateTo<T>(value[1])};
    } else {
      point = {T(value[0]), T(value[1])};
    }
    x += xStride;
    y += yStride;
  }
  // Has to follow the points, as the end is taken from their count. Its room was reserved above.
  return openSequence(ctx, list);
}

template <class T>
BoxOf<T> boundsOfSequence(std::span<const Point<T>> points) {
  if (points.empty()) return {};
  const Point<T> first = points[0];
  // Starting from the first point rather than zero keeps the box right when all coordinates share
  // a sign.
  BoxOf<T> box{first.x, first.y, first.x, first.y};
  for (const Point<T>& point : points.subspan(1)) {
    if (point.x < box.minX) box.minX = point.x;
    if (point.x > box.maxX) box.maxX = point.x;
    if (point.y < box.minY) box.minY = point.y;
    if (point.y > box.maxY) box.maxY = point.y;
  }
  return box;
}

}  // namespace tavorine
