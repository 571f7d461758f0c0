#include "core/ink/ink_sequences.h"

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

namespace {

template <class List>
bool reserveList(Context& ctx, List& list, u64 points, u64 sequences) {
  return list.ends.reserve(ctx, sequences) && list.points.reserve(ctx, points);
}

template <class List>
void clearList(List& list) {
  list.points.clear();
  list.ends.clear();
}

template <class List>
bool openSequence(Context& ctx, List& list) {
  return list.ends.append(ctx, list.points.count());
}

template <class List, class T>
bool appendPoint(Context& ctx, List& list, Point<T> point, i32 errorArgument) {
  if (list.ends.empty()) return ctx.fail(ErrorInvalidOperation, u32(errorArgument));
  if (!list.points.append(ctx, point)) return false;
  list.ends.last()++;
  return true;
}

/// Coordinates of type `Source`, which may lie anywhere, become coordinates of type T.
template <class Source, class T, class Growth>
bool appendStrided(Context& ctx, SequenceList<T, Growth>& list, const void* xs, i32 xStride, const void* ys,
                   i32 yStride, i32 count) {
  if (count < 0) return ctx.fail(ErrorInvalidArgument, u32(count));
  const u32 before = list.points.count();
  if (!reserveList(ctx, list, u64(before) + u32(count), u64(list.count()) + 1)) return false;
  list.points.resizeForOverwriteReserved(before + u32(count));
  const auto* x = static_cast<const u8*>(xs);
  const auto* y = static_cast<const u8*>(ys);
  for (Point<T>& point : list.points.all().subspan(before)) {
    Source value[2];
    std::memcpy(&value[0], x, sizeof(Source));
    std::memcpy(&value[1], y, sizeof(Source));
    point = {T(value[0]), T(value[1])};
    x += xStride;
    y += yStride;
  }
  return openSequence(ctx, list);
}

template <class T>
BoxOf<T> boundsOf(std::span<const Point<T>> points) {
  if (points.empty()) return {};
  const Point<T> first = points[0];
  BoxOf<T> box{first.x, first.y, first.x, first.y};
  for (const Point<T>& point : points.subspan(1)) {
    if (point.x < box.minX) box.minX = point.x;
    if (point.x > box.maxX) box.maxX = point.x;
    if (point.y < box.minY) box.minY = point.y;
    if (point.y > box.maxY) box.maxY = point.y;
  }
  return box;
}

}  // namespace

// ---- 16-bit ink ----

bool reservePointSequenceList(Context& ctx, PointSequenceList& list, u64 points, u64 sequences) {
  return reserveList(ctx, list, points, sequences);
}
void clearPointSequenceList(PointSequenceList& list) {
  clearList(list);
}
bool openPointSequence(Context& ctx, PointSequenceList& list) {
  return openSequence(ctx, list);
}

bool appendSequencePoint(Context& ctx, PointSequenceList& list, i16 x, i16 y) {
  return appendPoint(ctx, list, Point<i16>{x, y}, x);
}

bool appendPointSequence(Context& ctx, PointSequenceList& list, const void* xs, i32 xStride, const void* ys,
                         i32 yStride, i32 count) {
  return appendStrided<i16>(ctx, list, xs, xStride, ys, yStride, count);
}

BoxI16 boundsOfPointsI16(std::span<const Point<i16>> points) {
  return boundsOf(points);
}

// ---- float ink ----

bool reserveWideSequenceList(Context& ctx, WideSequenceList& list, u64 points, u64 sequences) {
  return reserveList(ctx, list, points, sequences);
}
void clearWideSequenceList(WideSequenceList& list) {
  clearList(list);
}
bool openWideSequence(Context& ctx, WideSequenceList& list) {
  return openSequence(ctx, list);
}

bool appendWidePointI32(Context& ctx, WideSequenceList& list, i32 x, i32 y) {
  return appendPoint(ctx, list, Point<f32>{f32(x), f32(y)}, x);
}
bool appendWidePointF32(Context& ctx, WideSequenceList& list, f32 x, f32 y) {
  return appendPoint(ctx, list, Point<f32>{x, y}, truncateTo<i32>(x));
}

bool appendWideSequenceI16(Context& ctx, WideSequenceList& list, const void* xs, i32 xStride, const void* ys,
                           i32 yStride, i32 count) {
  return appendStrided<i16>(ctx, list, xs, xStride, ys, yStride, count);
}
bool appendWideSequenceI32(Context& ctx, WideSequenceList& list, const void* xs, i32 xStride, const void* ys,
                           i32 yStride, i32 count) {
  return appendStrided<i32>(ctx, list, xs, xStride, ys, yStride, count);
}
bool appendWideSequenceF32(Context& ctx, WideSequenceList& list, const void* xs, i32 xStride, const void* ys,
                           i32 yStride, i32 count) {
  return appendStrided<f32>(ctx, list, xs, xStride, ys, yStride, count);
}

Box boundsOfPointsF32(std::span<const Point<f32>> points) {
  return boundsOf(points);
}

bool splitWideSequence(Context& ctx, WideSequenceList& list, u32 i, u32 keep) {
  if (keep > list.sequence(i).size()) return ctx.fail(ErrorInvalidArgument, keep);
  return list.ends.insert(ctx, i, list.startOf(i) + keep);
}

bool insertWideSequence(Context& ctx, WideSequenceList& list, u32 i, std::span<const Point<f32>> points) {
  const u32 before = list.points.count();
  const u32 at = list.startOf(i);
  if (!reserveList(ctx, list, u64(before) + points.size(), u64(list.count()) + 1)) return false;
  const u32 added = u32(points.size());
  list.points.resizeForOverwriteReserved(before + added);
  Point<f32>* gap = list.points.data() + at;
  std::copy_backward(gap, gap + (before - at), list.points.end());
  std::copy(points.begin(), points.end(), gap);
  list.ends.insertReserved(i, at);
  for (u32& end : list.ends.all().subspan(i)) end += added;
  return true;
}

void removeWideSequence(WideSequenceList& list, u32 i) {
  const u32 removed = u32(list.sequence(i).size());
  list.points.remove(list.startOf(i), removed);
  list.ends.remove(i);
  for (u32& end : list.ends.all().subspan(i)) end -= removed;
}

void moveWideSequence(WideSequenceList& list, u32 i, u32 j) {
  const u32 moved = u32(list.sequence(i).size());
  Point<f32>* const own = wideSequenceBegin(list, i);
  Point<f32>* const target = list.points.data() + list.startOf(j);
  if (i < j) {
    std::rotate(own, own + moved, target);
    for (u32 k = i; k + 1 < j; k++) list.ends[k] = list.ends[k + 1] - moved;
  } else if (i > j) {
    std::rotate(target, own, own + moved);
    for (u32 k = i; k > j; k--) list.ends[k] = list.ends[k - 1] + moved;
    list.ends[j] = list.startOf(j) + moved;
  }
}

void dropLastWideSequence(WideSequenceList& list) {
  if (list.ends.empty()) return;
  list.points.truncate(list.startOf(list.count() - 1));
  list.ends.truncate(list.count() - 1);
}

}  // namespace tavorine
