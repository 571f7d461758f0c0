// Small numeric routines for ink: moments, lines and segments, affine copies of points, a matrix of doubles.
#pragma once

#include <array>
#include <limits>
#include <span>

#include "core/array.h"
#include "core/ink/box.h"
#include "core/ink/ink_sequences.h"

namespace tavorine {

// ---- points and lines ----

f64 pointSegmentDistanceSq(f64 px, f64 py, f64 ax, f64 ay, f64 bx, f64 by);

/// The point where a1 x + b1 y + c1 = 0 meets a2 x + b2 y + c2 = 0. Parallel lines: false, x and y stay.
bool intersectLines(f64& x, f64& y, f64 a1, f64 b1, f64 c1, f64 a2, f64 b2, f64 c2);

/// The stretch of a line that points fall upon: x0 + t dx, y0 + t dy for t from tMin to tMax.
struct ProjectionLine {
  f64 x0, y0, dx, dy;
  f64 tMin = std::numeric_limits<f64>::max(), tMax = std::numeric_limits<f64>::lowest();  ///< no point yet
};
void extendProjectionRange(ProjectionLine&, f64 x, f64 y);
void projectionRangeEnds(const ProjectionLine&, f64& ax, f64& ay, f64& bx, f64& by);

/// Weight (a number of points or a length) and weighted sums.
struct Moments {
  f64 n, sumX, sumY, sumXX, sumYY, sumXY;
};
f64 momentOrientation(Context&, const Moments&);  ///< angle of the main axis
inline f64 momentMeanX(const Moments& moments) {
  return moments.sumX / moments.n;
}
inline f64 momentMeanY(const Moments& moments) {
  return moments.sumY / moments.n;
}

// ---- numbers ----

/// 0! to 31!, kept to 32 bits: exact up to 12!. Larger n count as 31.
u32 factorial(u32 n);

inline f64 reciprocalOnePlus(f64 x) {
  return 1 / (1 + x);
}

using SpanTriple = std::array<f32, 3>;
SpanTriple backwardSpanTriple(f32 a, f32 b, f32 c, f32 d);
SpanTriple forwardSpanTriple(f32 a, f32 b, f32 c, f32 d);

/// Keeps `values` ascending, with `ids` in step; a new value goes after equal ones. Both have room for one more.
void insertSortedByValue(f64* values, u32* ids, u32& count, u32 id, f64 value);

struct DoubleMatrix {
  u32 rows = 0, columns = 0;
  Array<f64> data;
  f64& operator()(u32 row, u32 column) { return data[row + size_t(column) * rows]; }
  f64 operator()(u32 row, u32 column) const { return data[row + size_t(column) * rows]; }
};
bool createDoubleMatrix(Context&, DoubleMatrix&, u32 rows, u32 columns);  ///< cells have no value yet
void zeroDoubleMatrix(DoubleMatrix&);

// ---- runs of points ----

using DistinctPoints = Array<Point<i16>, GrowBySteps<64>>;
/// Leaves out a point that equals the last one.
bool appendDistinctPointI16(Context&, DistinctPoints&, i16 x, i16 y);

/// x' = c0 x + c1 y + c2, y' = c3 x + c4 y + c5.
template <class T>
using Affine = std::span<const T, 6>;

/// The target becomes the transformed sequences from `first` to before `end`. It may be the source itself.
bool transformWideSequences(Context&, Affine<f32>, const WideSequenceList& source, u32 first, u32 end,
                            WideSequenceList& target);
/// The same, computed in double precision.
bool transformWideSequencesD(Context&, Affine<f64>, const WideSequenceList& source, u32 first, u32 end,
                             WideSequenceList& target);

enum PointElementKind : u32 { ElementF32 = 1, ElementI32 = 2, ElementI16 = 3 };

/// Coordinates that lie somewhere in memory, and where their copies go. Strides are in bytes.
struct PointArrayView {
  static constexpr u32 PackedX = 4, PackedY = 8;  ///< the stride is the element's size
  u32 flags;                                      ///< kind and packing of the source, those of the target << 16
  const void* sourceX;
  i32 sourceXStride;
  const void* sourceY;
  i32 sourceYStride;
  void* targetX;
  i32 targetXStride;
  void* targetY;
  i32 targetYStride;
  u32 count;
};
/// Gives the size of a target element, 0 for an unknown kind.
u32 initPointArrayView(PointArrayView&, u32 sourceKind, const void* sourceX, i32 sourceXStride, const void* sourceY,
                       i32 sourceYStride, u32 targetKind, void* targetX, i32 targetXStride, void* targetY,
                       i32 targetYStride, u32 count);
/// Float coordinates only.
bool transformPointArrayView(Context&, Affine<f32>, const PointArrayView&);

}  // namespace tavorine
