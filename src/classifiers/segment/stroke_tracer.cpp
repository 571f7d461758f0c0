#include "classifiers/segment/stroke_tracer.h"

#include "core/maths/numbers.h"
#include "engines/plane.h"

namespace tavorine {

namespace {

PlaneVector wayFrom(Point<f32> from, Point<f32> to) {
  return PlaneVector::of(to) - PlaneVector::of(from);
}

f64 cross(PlaneVector a, PlaneVector b) {
  return a.x * b.y - a.y * b.x;
}

}  // namespace

bool StrokeTracer::trace(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, const LineFrame& frame,
                         InkTrace& trace) {
  const u32 firstPoint = trace.strokes.points.count();
  notes_.clear();
  for (u32 stroke = first; stroke < end; stroke++) {
    if (!resample(ctx, ink.sequence(stroke), stroke, frame, trace.strokes)) return false;
  }
  points_ = trace.strokes.points.all().subspan(firstPoint);
  if (!notes_.append(ctx, {end, 0, TracePosition::StrokeStart, 0}) || !findMarks(ctx)) return false;

  thinAround(TracePosition::StrokeStart, 7);
  for (const u8 mark : {TracePosition::LowTurn, TracePosition::HighTurn, TracePosition::Crossing}) thinAround(mark, 3);
  for (u32 i = 0; i < points_.size(); i++) {
    const Note& note = notes_[i];
    if (!(note.mark & TracePosition::KindBits)) continue;
    const TracePosition position = {
        .point = firstPoint + i, .stroke = note.stroke, .inkPoint = note.inkPoint, .flags = note.mark};
    if (!trace.positions.append(ctx, position)) return false;
  }
  return true;
}

// ---- equal steps ----

bool StrokeTracer::resample(Context& ctx, std::span<const Point<f32>> points, u32 stroke, const LineFrame& frame,
                            WideSequenceList& target) {
  const auto emit = [&](Point<f32> point, u32 inkPoint, u8 mark = 0) {
    // By itself the list would grow in small steps.
    const u32 count = target.points.count();
    return (count < target.points.capacity() || target.points.reserve(ctx, u64(count) + count / 2 + 1)) &&
           target.points.append(ctx, point) && notes_.append(ctx, {stroke, inkPoint, mark, 0});
  };
  Point<f32> goal = frame.fromInk(points[0]);
  PlaneVector last = PlaneVector::of(goal);
  if (!emit(goal, 0, TracePosition::StrokeStart)) return false;
  for (u32 i = 1; i < points.size(); i++) {
    goal = frame.fromInk(points[i]);
    for (PlaneVector way; way = PlaneVector::of(goal) - last, way.squaredLength() >= Step * Step;) {
      last = last + way * Step / way.length(ctx);
      if (!emit({f32(last.x), f32(last.y)}, i - 1)) return false;
    }
  }
  return (goal == target.points.last() || emit(goal, u32(points.size() - 1))) &&
         target.ends.append(ctx, target.points.count());
}

// ---- turns and crossings ----

/// Cells of about a letter's size around the middle of the ink. What lies outside goes to the cells at the border.
class StrokeTracer::Grid {
 public:
  explicit Grid(const Box& box) : x_(box.minX, box.maxX, 9600, 100), y_(box.minY, box.maxY, 360, 60) {}

  u32 cellCount() const { return x_.count * y_.count; }
  u32 cellOf(Point<f32> point) const { return y_.cellOf(point.y, 0, 1) * x_.count + x_.cellOf(point.x, 0, 1); }
  /// The four cells that are nearest to a point.
  template <class Visit>
  void forEachCellNear(Point<f32> point, const Visit& visit) const {
    const u32 first = y_.cellOf(point.y, 0.5f, 2) * x_.count + x_.cellOf(point.x, 0.5f, 2);
    for (const u32 cell : {first, first + 1, first + x_.count, first + x_.count + 1}) visit(cell);
  }

 private:
  struct Axis {
    f32 start, cellSize;
    u32 count;
    Axis(f32 low, f32 high, f32 longest, f32 size)
        : start(high - low > longest ? (low + high) / 2 - longest / 2 : low),
          cellSize(size),
          count(truncateTo<u32>(f64(std::min(high - low, longest) / size)) + 4) {}
    /// The first of `width` cells.
    u32 cellOf(f32 value, f32 shift, u32 width) const {
      return u32(std::clamp<i64>(i64(truncateTo<i32>(f64((value - start) / cellSize - shift))) + 1, 0, count - width));
    }
  };
  Axis x_, y_;
};

bool StrokeTracer::findMarks(Context& ctx) {
  const Grid grid(boundsOfPointsF32(points_));
  if (!cells_.assign(ctx, grid.cellCount(), 0)) return false;
  i32 direction = 0;
  for (u32 start = 0, end = 1; end < points_.size(); start = end++) {
    if (notes_[end].stroke != notes_[start].stroke) {
      direction = 0;
      continue;
    }
    markTurn(ctx, start, direction);
    grid.forEachCellNear(points_[start], [&](u32 cell) {
      for (u32 earlier = cells_[cell]; earlier != 0; earlier = notes_[earlier].nextInCell) {
        if (earlier != start) markCrossing(ctx, end, earlier);
      }
    });
    notes_[end].nextInCell = std::exchange(cells_[grid.cellOf(points_[start])], end);
  }
  return true;
}

/// `direction` is 1 while the pen goes down, -1 up, 0 before either. A round turn on the way to the left belongs to the
/// inside of a letter.
void StrokeTracer::markTurn(Context& ctx, u32 point, i32& direction) {
  constexpr f64 LeastMove = 0.1, CosineOfCusp = -0.5;
  const PlaneVector after = wayFrom(points_[point], points_[point + 1]);
  const i32 now = after.y > LeastMove ? 1 : after.y < -LeastMove ? -1 : direction;
  if (std::exchange(direction, now) * now >= 0) return;
  const PlaneVector before = wayFrom(points_[point - 1], points_[point]);
  const bool isRound = after.dot(before) > CosineOfCusp * after.length(ctx) * before.length(ctx);
  if (isRound && cross(after, before) * now > 0) return;
  notes_[point].mark = now < 0 ? TracePosition::LowTurn : TracePosition::HighTurn;
}

/// Of two steps, each named by its end.
void StrokeTracer::markCrossing(Context& ctx, u32 end, u32 earlierEnd) {
  constexpr f64 Near = 2 * Step, Parallel = 1e-10, InverseOfLeastSine = 3.3333333;
  const PlaneVector apart = wayFrom(points_[end - 1], points_[earlierEnd - 1]);
  if (apart.squaredLength() > Near * Near) return;
  const PlaneVector own = wayFrom(points_[end - 1], points_[end]);
  const PlaneVector other = wayFrom(points_[earlierEnd - 1], points_[earlierEnd]);
  const f64 determinant = cross(own, other);
  if (std::abs(determinant) < Parallel) return;
  const f64 alongOwn = cross(apart, other) / determinant, alongOther = cross(apart, own) / determinant;
  if (alongOwn < 0 || alongOwn > 1 || alongOther < 0 || alongOther > 1) return;

  const bool isSharp = std::abs(determinant) > own.length(ctx) * other.length(ctx) / InverseOfLeastSine;
  const auto markOnWayUp = [&](u32 point, PlaneVector step) {
    if (isSharp && step.y <= 0 && notes_[point].mark == 0) notes_[point].mark = TracePosition::Crossing;
  };
  const u32 loopEnd = end - (alongOwn <= 0.5), loopStart = earlierEnd - (alongOther <= 0.5);
  markOnWayUp(loopEnd, own);
  if (notes_[earlierEnd].stroke != notes_[end].stroke) return;
  markOnWayUp(loopStart, other);
  for (u32 point = loopStart + 1; point < loopEnd; point++) {
    u8& mark = notes_[point].mark;
    if (mark == 0 || mark == TracePosition::Crossing) mark = InsideLoop;
  }
}

// ---- thinning ----

/// Clears so many points on both sides of each such mark, as far as no stroke's start and no mark of a lower value is
/// in the way.
void StrokeTracer::thinAround(u8 mark, u32 reach) {
  const auto clear = [&](u32 point) {
    u8& other = notes_[point].mark;
    if (other == TracePosition::StrokeStart || (other != 0 && other < mark)) return false;
    other = 0;
    return true;
  };
  for (u32 point = 0; point < notes_.count(); point++) {
    if (notes_[point].mark != mark) continue;
    for (u32 i = 1; i <= reach && i <= point && clear(point - i);) i++;
    for (u32 i = 1; i <= reach && point + i < notes_.count() && clear(point + i);) i++;
  }
}

}  // namespace tavorine
