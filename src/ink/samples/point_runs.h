// `PointRunList`: ink with 32-bit points, as samples keep it, and a compact way to store it. A stroke is called a run
// here. The list is made, ended and read as the others of core/ink/ink_sequences.h are.
#pragma once

#include "core/ink/ink_sequences.h"
#include "tavorine/streams.h"

namespace tavorine {

struct PointRunList : SequenceList<i32, GrowBySteps<64>> {};
using BoxI32 = BoxOf<i32>;

/// Room for so many points and runs altogether.
bool reservePointRunList(Context&, PointRunList&, u64 points, u64 runs);
void clearPointRunList(PointRunList&);  ///< keeps the storage

/// A whole new run, an empty one for a count of 0 or less. `Source` is i16, i32 or f32, which is cut towards zero.
/// Strides are in bytes.
template <class Source>
bool appendRun(Context&, PointRunList&, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
bool openPointRun(Context&, PointRunList&);                  ///< a new empty run at the end
bool appendRunPoint(Context&, PointRunList&, i32 x, i32 y);  ///< to the last run
bool appendRunPointF32(Context&, PointRunList&, f32 x, f32 y);

BoxI32 boundsOfPointsI32(std::span<const Point<i32>>);  ///< all zero without points

// ---- the compact form ----
//
// A delta code of ten bits a point. Longer steps than 15 are split evenly, so a run comes back with more points.
//
//   u16      number of points; nothing follows 0
//   2 i32    the first point (i16 up to version 256)
//   bits     for each step whether x falls, filled up to whole bytes; then the same for y
//   bytes    for each step its length in x (low four bits) and in y
//
// A list is its number of runs (u16) and the runs.

inline constexpr u32 PointRunListVersion = 257;

u64 pointRunSize(const PointRunList&, u32 run);
u64 pointRunListSize(const PointRunList&);
/// What does not fit the 16-bit counts is refused before anything is written.
bool writePointRun(Context&, const PointRunList&, u32 run, StreamWriter*);
bool writePointRunList(Context&, const PointRunList&, StreamWriter*);
/// Appends one run, or none.
bool readPointRun(Context&, PointRunList&, StreamReader*, u32 storedVersion);
/// Replaces the contents.
bool readPointRunList(Context&, PointRunList&, StreamReader*, u32 storedVersion);

}  // namespace tavorine
