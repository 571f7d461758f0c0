/*
 * Gives the 16-bit and the float list their operations, mostly by passing the work to shared
 * templates, with the coordinate type as the main difference. The float list can also be edited in
 * the middle. Those edits keep the points contiguous and shift the ends to match, so that the last
 * end equals the number of points. Room is reserved before contents change, which is why a failure
 * leaves the list whole.
 */
#include "core/ink/ink_sequences.h"

#include <algorithm>

#include "core/ink/sequence_editing.h"

namespace tavorine {

// ---- 16-bit ink ----

bool reservePointSequenceList(Context& ctx, PointSequenceList& list, u64 points, u64 sequences) {
  return reserveSequences(ctx, list, points, sequences);
}
void clearPointSequenceList(PointSequenceList& list) {
  clearSequences(list);
}
bool openPointSequence(Context& ctx, PointSequenceList& list) {
  return openSequence(ctx, list);
}

// Without a sequence to append to, the call fails and x goes into the error as its argument.
bool appendSequencePoint(Context& ctx, PointSequenceList& list, i16 x, i16 y) {
  return appendToLastSequence(ctx, list, Point<i16>{x, y}, x);
}

bool appendPointSequence(Context& ctx, PointSequenceList& list, const void* xs, i32 xStride, const void* ys,
                         i32 yStride, i32 count) {
  return appendStridedSequence<i16>(ctx, list, xs, xStride, ys, yStride, count);
}

BoxI16 boundsOfPointsI16(std::span<const Point<i16>> points) {
  return boundsOfSequence(points);
}

// ---- float ink ----

bool reserveWideSequenceList(Context& ctx, WideSequenceList& list, u64 points, u64 sequences) {
  return reserveSequences(ctx, list, points, sequences);
}
void clearWideSequenceList(WideSequenceList& list) {
  clearSequences(list);
}
bool openWideSequence(Context& ctx, WideSequenceList& list) {
  return openSequence(ctx, list);
}

bool appendWidePointI32(Context& ctx, WideSequenceList& list, i32 x, i32 y) {
  // Floats hold whole numbers exactly up to 2^24, so 16777217 is stored as 16777216; the error
  // argument keeps the exact x.
  return appendToLastSequence(ctx, list, Point<f32>{f32(x), f32(y)}, x);
}
bool appendWidePointF32(Context& ctx, WideSequenceList& list, f32 x, f32 y) {
  return appendToLastSequence(ctx, list, Point<f32>{x, y}, truncateTo<i32>(x));
}

bool appendWideSequenceI16(Context& ctx, WideSequenceList& list, const void* xs, i32 xStride, const void* ys,
                           i32 yStride, i32 count) {
  return appendStridedSequence<i16>(ctx, list, xs, xStride, ys, yStride, count);
}
bool appendWideSequenceI32(Context& ctx, WideSequenceList& list, const void* xs, i32 xStride, const void* ys,
                           i32 yStride, i32 count) {
  return appendStridedSequence<i32>(ctx, list, xs, xStride, ys, yStride, count);
}
bool appendWideSequenceF32(Context& ctx, WideSequenceList& list, const void* xs, i32 xStride, const void* ys,
                           i32 yStride, i32 count) {
  return appendStridedSequence<f32>(ctx, list, xs, xStride, ys, yStride, count);
}

Box boundsOfPointsF32(std::span<const Point<f32>> points) {
  return boundsOfSequence(points);
}

bool splitWideSequence(Context& ctx, WideSequenceList& list, u32 i, u32 keep) {
  if (keep > list.sequence(i).size()) return ctx.fail(ErrorInvalidArgument, keep);
  // No point moves; one more end is enough. Ends 3, 8 split at i = 1 with keep = 2 become 3, 5, 8.
  // A keep of 0 or of the full size leaves one part empty.
  return list.ends.insert(ctx, i, list.startOf(i) + keep);
}

bool insertWideSequence(Context& ctx, WideSequenceList& list, u32 i, std::span<const Point<f32>> points) {
  const u32 before = list.points.count();
  const u32 at = list.startOf(i);
  if (!reserveSequences(ctx, list, u64(before) + points.size(), u64(list.count()) + 1)) return false;
  const u32 added = u32(points.size());
  list.points.resizeForOverwriteReserved(before + added);
  Point<f32>* gap = list.points.data() + at;
  // The tail moves to the right over itself, so it has to be copied from its end.
  std::copy_backward(gap, gap + (before - at), list.points.end());
  std::copy(points.begin(), points.end(), gap);
  // The new sequence enters empty, then its end and the later ones grow alike: ends 3, 8 with two
  // points inserted at 1 go through 3, 3, 8 to 3, 5, 10.
  list.ends.insertReserved(i, at);
  for (u32& end : list.ends.all().subspan(i)) end += added;
  return true;
}

void removeWideSequence(WideSequenceList& list, u32 i) {
  // Size and start come from the ends, so both are read before the entry goes.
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
    // Ends 2, 5, 9 with sequence 0 moved to 3 become 3, 7, 9. The end at j - 1 stays, as the same
    // points lie before it. For j = i + 1 nothing changes.
    std::rotate(own, own + moved, target);
    for (u32 k = i; k + 1 < j; k++) list.ends[k] = list.ends[k + 1] - moved;
  } else if (i > j) {
    std::rotate(target, own, own + moved);
    // Runs downwards so that each entry is read before it is overwritten: ends 2, 5, 9 with
    // sequence 2 moved to 0 become 4, 6, 9.
    for (u32 k = i; k > j; k--) list.ends[k] = list.ends[k - 1] + moved;
    list.ends[j] = list.startOf(j) + moved;
  }
}

void dropLastWideSequence(WideSequenceList& list) {
  if (list.ends.empty()) return;
  // The points go first, because the start is looked up through the ends.
  list.points.truncate(list.startOf(list.count() - 1));
  list.ends.truncate(list.count() - 1);
}

}  // namespace tavorine
