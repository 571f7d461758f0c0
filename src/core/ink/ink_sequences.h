// Ink as a list of strokes. All points of all strokes lie in one array, so that geometry and features can run over them
// directly; a second array tells where each stroke ends. `WideSequenceList` has float points and is the ink that most
// of the component works on, `PointSequenceList` has 16-bit points.
//
// A stroke is called a sequence here; it may be empty. Indices are the caller's business: nothing checks them. What may
// fail leaves the list's contents as they were.
#pragma once

#include <span>

#include "core/array.h"
#include "core/ink/box.h"

namespace tavorine {

template <class T, class PointGrowth>
struct SequenceList {
  Array<Point<T>, PointGrowth> points;  ///< as many as the last entry of `ends`
  Array<u32, GrowBySteps<8>> ends;      ///< sequence i has the points from ends[i - 1] (0 for the first) to ends[i]

  u32 count() const { return ends.count(); }
  u32 startOf(u32 i) const { return i == 0 ? 0 : ends[i - 1]; }
  /// The points of sequence i.
  std::span<Point<T>> sequence(u32 i) { return {points.data() + startOf(i), points.data() + ends[i]}; }
  std::span<const Point<T>> sequence(u32 i) const { return {points.data() + startOf(i), points.data() + ends[i]}; }
};

/// Always to a larger multiple than the need: 128 points get room for 192.
struct GrowPastNeed {
  static constexpr u64 capacityFor(u64 needed, u64) { return (needed / 64 + 1) * 64; }
};

struct PointSequenceList : SequenceList<i16, GrowPastNeed> {};
struct WideSequenceList : SequenceList<f32, GrowBySteps<64>> {};

// ---- 16-bit ink ----

/// Room for so many points and sequences altogether.
bool reservePointSequenceList(Context&, PointSequenceList&, u64 points, u64 sequences);
void clearPointSequenceList(PointSequenceList&);  ///< keeps the storage

bool openPointSequence(Context&, PointSequenceList&);                  ///< a new empty sequence at the end
bool appendSequencePoint(Context&, PointSequenceList&, i16 x, i16 y);  ///< to the last sequence
/// A whole new sequence of `count` points. Strides are in bytes.
bool appendPointSequence(Context&, PointSequenceList&, const void* xs, i32 xStride, const void* ys, i32 yStride,
                         i32 count);

BoxI16 boundsOfPointsI16(std::span<const Point<i16>>);  ///< all zero without points

// ---- float ink ----

bool reserveWideSequenceList(Context&, WideSequenceList&, u64 points, u64 sequences);
void clearWideSequenceList(WideSequenceList&);

bool openWideSequence(Context&, WideSequenceList&);
bool appendWidePointI32(Context&, WideSequenceList&, i32 x, i32 y);
bool appendWidePointF32(Context&, WideSequenceList&, f32 x, f32 y);
bool appendWideSequenceI16(Context&, WideSequenceList&, const void* xs, i32 xStride, const void* ys, i32 yStride,
                           i32 count);
bool appendWideSequenceI32(Context&, WideSequenceList&, const void* xs, i32 xStride, const void* ys, i32 yStride,
                           i32 count);
bool appendWideSequenceF32(Context&, WideSequenceList&, const void* xs, i32 xStride, const void* ys, i32 yStride,
                           i32 count);

Box boundsOfPointsF32(std::span<const Point<f32>>);

/// Sequence i keeps its first `keep` points, the others become sequence i + 1.
bool splitWideSequence(Context&, WideSequenceList&, u32 i, u32 keep);
/// A new sequence i, which may be the count. The points must not lie in the list itself.
bool insertWideSequence(Context&, WideSequenceList&, u32 i, std::span<const Point<f32>> points);
void removeWideSequence(WideSequenceList&, u32 i);
/// Moves sequence i before the one that is at j now; j may be the count.
void moveWideSequence(WideSequenceList&, u32 i, u32 j);
void dropLastWideSequence(WideSequenceList&);

// ---- pointers to the first point of a sequence and past its last ----

template <class List>
auto* sequenceBegin(List& list, u32 i) {
  return list.points.data() + list.startOf(i);
}
template <class List>
auto* sequenceEnd(List& list, u32 i) {
  return list.points.data() + list.ends[i];
}
inline Point<f32>* wideSequenceBegin(WideSequenceList& list, u32 i) {
  return sequenceBegin(list, i);
}
inline Point<f32>* wideSequenceEnd(WideSequenceList& list, u32 i) {
  return sequenceEnd(list, i);
}
inline const Point<f32>* wideSequenceBegin(const WideSequenceList& list, u32 i) {
  return sequenceBegin(list, i);
}
inline const Point<f32>* wideSequenceEnd(const WideSequenceList& list, u32 i) {
  return sequenceEnd(list, i);
}

}  // namespace tavorine
