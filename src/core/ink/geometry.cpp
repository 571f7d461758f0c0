/*
 * Stateless numeric helpers: results go back by value or into objects the caller owns, and the
 * factorial table is fixed when compiling. A projection range is widened point by point and then
 * turned into its two ends. Points are transformed either from one sequence list to another or
 * through a view of strided memory. The view has to be filled first, since its flags choose the
 * loop that runs.
 */
#include "core/ink/geometry.h"

#include <algorithm>

namespace tavorine {

// ---- points and lines ----

f64 pointSegmentDistanceSq(f64 px, f64 py, f64 ax, f64 ay, f64 bx, f64 by) {
  // The dot product tells where the point's foot falls. For (0, 0) to (4, 0) and the point (2, 3),
  // dot is 8 and lengthSq 16, so the foot lies between the ends and a cross of -12 gives 144 / 16
  // = 9.
  const f64 dx = bx - ax, dy = by - ay;
  const f64 vx = px - ax, vy = py - ay;
  const f64 dot = dx * vx + dy * vy;
  // Also catches a segment of no length, whose dot is 0, so the division below never meets a zero.
  if (dot <= 0) return vx * vx + vy * vy;
  const f64 lengthSq = dx * dx + dy * dy;
  if (lengthSq <= dot) return (px - bx) * (px - bx) + (py - by) * (py - by);
  const f64 cross = vx * dy - vy * dx;
  return cross * cross / lengthSq;
}

bool intersectLines(f64& x, f64& y, f64 a1, f64 b1, f64 c1, f64 a2, f64 b2, f64 c2) {
  const f64 determinant = a2 * b1 - a1 * b2;
  // Only an exact 0 counts as parallel; nearly parallel lines meet very far away.
  if (determinant == 0) return false;
  x = (c1 * b2 - b1 * c2) / determinant;
  y = (a1 * c2 - c1 * a2) / determinant;
  return true;
}

void extendProjectionRange(ProjectionLine& line, f64 x, f64 y) {
  // This is the t of the line's equation only if (dx, dy) has length 1. The first point sets both
  // bounds.
  const f64 t = (x - line.x0) * line.dx + (y - line.y0) * line.dy;
  line.tMin = std::min(line.tMin, t);
  line.tMax = std::max(line.tMax, t);
}

void projectionRangeEnds(const ProjectionLine& line, f64& ax, f64& ay, f64& bx, f64& by) {
  ax = line.x0 + line.dx * line.tMin;
  ay = line.y0 + line.dy * line.tMin;
  bx = line.x0 + line.dx * line.tMax;
  by = line.y0 + line.dy * line.tMax;
}

f64 momentOrientation(Context& ctx, const Moments& m) {
  // Both arguments carry the same factor n squared, which cancels in the angle and saves a
  // division by n. The points (0, 0) and (1, 1) give atan2(2, 0) / 2, a quarter of pi.
  return 0.5 * ctx.maths->hostAtan2(2 * (m.n * m.sumXY - m.sumX * m.sumY),
                                    m.n * (m.sumXX - m.sumYY) - m.sumX * m.sumX + m.sumY * m.sumY);
}

// ---- numbers ----

static constexpr auto factorials = [] {
  std::array<u32, 32> table{1};
  // From 13! on the product wraps modulo 2^32.
  for (u32 n = 1; n < table.size(); n++) table[n] = table[n - 1] * n;
  return table;
}();

u32 factorial(u32 n) {
  return factorials[std::min<u32>(n, factorials.size() - 1)];
}

SpanTriple backwardSpanTriple(f32 a, f32 b, f32 c, f32 d) {
  // d must not be 0. The ratio of the second value to the third stays c / d: for 0, 10, 4, 4 the
  // result is 8, 3, 3, and the forward form gives 11, 3, 3.
  return {b - c * (a + 2) / d, c * (d - 1) / d, d - 1};
}
SpanTriple forwardSpanTriple(f32 a, f32 b, f32 c, f32 d) {
  return {b + c * (a + 1) / d, c * (d - 1) / d, d - 1};
}

void insertSortedByValue(f64* values, u32* ids, u32& count, u32 id, f64 value) {
  u32 at = count++;
  // Stopping at an equal value is what places the new one after it.
  for (; at > 0 && values[at - 1] > value; at--) {
    values[at] = values[at - 1];
    ids[at] = ids[at - 1];
  }
  values[at] = value;
  ids[at] = id;
}

bool createDoubleMatrix(Context& ctx, DoubleMatrix& matrix, u32 rows, u32 columns) {
  // The product is taken in 64 bits, as 65536 by 65536 would wrap to 0 in 32. The dimensions
  // change only once the storage is there.
  if (!matrix.data.resizeForOverwrite(ctx, u64(rows) * columns)) return false;
  matrix.rows = rows;
  matrix.columns = columns;
  return true;
}

void zeroDoubleMatrix(DoubleMatrix& matrix) {
  std::fill(matrix.data.begin(), matrix.data.end(), 0.0);
}

// ---- runs of points ----

bool appendDistinctPointI16(Context& ctx, DistinctPoints& points, i16 x, i16 y) {
  // Only the last point is compared, so an earlier one may come again. Leaving a point out counts
  // as success.
  const Point<i16> point{x, y};
  return (!points.empty() && points.last() == point) || points.append(ctx, point);
}

template <class T>
static Point<f32> transform(Affine<T> c, f32 x, f32 y) {
  // The sums are formed in T and narrowed to float only at the end.
  return {f32(c[0] * T(x) + c[1] * T(y) + c[2]), f32(c[3] * T(x) + c[4] * T(y) + c[5])};
}

template <class T>
static bool transformSequences(Context& ctx, Affine<T> coefficients, const WideSequenceList& source, u32 first, u32 end,
                               WideSequenceList& target) {
  if (first >= end) {
    clearWideSequenceList(target);
    return true;
  }
  // With ends 3, 5, 9 and the range 1 to 3, begin is 3, six points are copied and the new ends are
  // 2, 6. Begin is kept because the loop over the ends may overwrite the entry it came from.
  const u32 begin = source.startOf(first), points = source.ends[end - 1] - begin;
  if (!reserveWideSequenceList(ctx, target, points, end - first)) return false;
  // Running forward, this may read and write the same list.
  const Point<f32>* from = source.points.data() + begin;
  for (u32 i = 0; i < points; i++) target.points.data()[i] = transform(coefficients, from[i].x, from[i].y);
  for (u32 i = first; i < end; i++) target.ends.data()[i - first] = source.ends[i] - begin;
  // The counts are set last: if the target is the source, shrinking it earlier would cut off what
  // is still to be read.
  return target.points.resizeForOverwrite(ctx, points) && target.ends.resizeForOverwrite(ctx, end - first);
}

bool transformWideSequences(Context& ctx, Affine<f32> coefficients, const WideSequenceList& source, u32 first, u32 end,
                            WideSequenceList& target) {
  return transformSequences(ctx, coefficients, source, first, end, target);
}
bool transformWideSequencesD(Context& ctx, Affine<f64> coefficients, const WideSequenceList& source, u32 first, u32 end,
                             WideSequenceList& target) {
  return transformSequences(ctx, coefficients, source, first, end, target);
}

static u32 elementSize(u32 kind) {
  return kind == ElementI16 ? 2 : kind == ElementF32 || kind == ElementI32 ? 4 : 0;
}

static u32 packing(u32 kind, i32 xStride, i32 yStride) {
  const i32 size = i32(elementSize(kind));
  // An unknown kind is stored as 0, which transformPointArrayView refuses. Floats with strides 4
  // and 8 give 1 | 4 = 5.
  return (size == 0 ? 0 : kind) | (xStride == size ? PointArrayView::PackedX : 0) |
         (yStride == size ? PointArrayView::PackedY : 0);
}

u32 initPointArrayView(PointArrayView& view, u32 sourceKind, const void* sourceX, i32 sourceXStride,
                       const void* sourceY, i32 sourceYStride, u32 targetKind, void* targetX, i32 targetXStride,
                       void* targetY, i32 targetYStride, u32 count) {
  view = {packing(sourceKind, sourceXStride, sourceYStride) | packing(targetKind, targetXStride, targetYStride) << 16,
          sourceX,
          sourceXStride,
          sourceY,
          sourceYStride,
          targetX,
          targetXStride,
          targetY,
          targetYStride,
          count};
  return elementSize(targetKind);
}

/// Strides that are known when compiling let the compiler use vector instructions.
template <bool PackedSource, bool PackedTarget>
static void transformView(Affine<f32> coefficients, const PointArrayView& view) {
  constexpr ptrdiff_t packed = sizeof(f32);
  const ptrdiff_t fromX = PackedSource ? packed : view.sourceXStride,
                  fromY = PackedSource ? packed : view.sourceYStride;
  const ptrdiff_t toX = PackedTarget ? packed : view.targetXStride, toY = PackedTarget ? packed : view.targetYStride;
  for (ptrdiff_t i = 0; i < ptrdiff_t(view.count); i++) {
    f32 x, y;
    // Copying bytes allows coordinates at unaligned addresses. Both are read before either is
    // written, so a target with the source's addresses and strides works.
    std::memcpy(&x, static_cast<const u8*>(view.sourceX) + i * fromX, sizeof x);
    std::memcpy(&y, static_cast<const u8*>(view.sourceY) + i * fromY, sizeof y);
    const Point<f32> point = transform(coefficients, x, y);
    std::memcpy(static_cast<u8*>(view.targetX) + i * toX, &point.x, sizeof x);
    std::memcpy(static_cast<u8*>(view.targetY) + i * toY, &point.y, sizeof y);
  }
}

bool transformPointArrayView(Context& ctx, Affine<f32> coefficients, const PointArrayView& view) {
  constexpr u32 kinds = 3, packed = PointArrayView::PackedX | PointArrayView::PackedY;
  const u32 source = view.flags & 0xFFFF, target = view.flags >> 16;
  if ((source & kinds) != ElementF32 || (target & kinds) != ElementF32) {
    return ctx.fail(ErrorInvalidArgument, view.flags);
  }
  // Both strides must be packed; interleaved points with a stride of 8 take the loop that reads
  // strides from the view.
  const bool packedSource = (source & packed) == packed, packedTarget = (target & packed) == packed;
  constexpr decltype(&transformView<true, true>) loops[2][2] = {
      {&transformView<false, false>, &transformView<false, true>},
      {&transformView<true, false>, &transformView<true, true>},
  };
  loops[packedSource][packedTarget](coefficients, view);
  return true;
}

}  // namespace tavorine
