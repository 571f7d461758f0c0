#include "hypothesis_models/cutters/turning_point_cutter.h"

#include <cmath>

#include "core/maths/numbers.h"
#include "hypothesis_models/shared/segment_intersection.h"

namespace tavorine {

namespace {

constexpr f32 BackwardMargin = 0.3f;  ///< in line heights
constexpr u32 ClearOfStrokeEnds = 7, ClearOfCuts = 3;

/// One direction of the grid. It covers the middle of ink that is too large; the rest falls into the border.
class Axis {
 public:
  Axis(f32 min, f32 max, i32 mostCells, f32 cellSize, f32 lineHeight) : origin_(min), cellSize_(lineHeight * cellSize) {
    const i32 mostInner = mostCells - Border;
    const f32 mostExtent = f32(mostInner) * cellSize * lineHeight;
    if (max - min > mostExtent) {
      const f32 centre = (min + max) / 2;
      origin_ = centre - mostExtent / 2;
      max = centre + mostExtent / 2;
    }
    count_ = Border + std::clamp(roundTo<i32>(f64((max - origin_) / cellSize_)), 0, mostInner);
  }
  u32 count() const { return u32(count_); }
  u32 cellOf(f32 coordinate) const { return cellAt((coordinate - origin_) / cellSize_, count_ - 1); }
  /// The first of the two cells that lie nearest.
  u32 firstNear(f32 coordinate) const { return cellAt((coordinate - origin_) / cellSize_ - 0.5f, count_ - 2); }

 private:
  static constexpr i32 Border = 4;
  static u32 cellAt(f32 place, i32 last) { return u32(std::clamp(truncateTo<i32>(f64(place)), -1, last - 1) + 1); }

  f32 origin_, cellSize_;
  i32 count_;
};

Point<f32> operator-(Point<f32> to, Point<f32> from) {
  return {to.x - from.x, to.y - from.y};
}
f32 squared(Point<f32> step) {
  return step.x * step.x + step.y * step.y;
}

}  // namespace

/// Marks the points of one group, stroke by stroke.
class TurningPointCutter::Walk {
 public:
  Walk(Context& ctx, TurningPointCutter& cutter, const Parameters& p, std::span<const Point<f32>> points, Box box,
       f32 lineHeight)
      : ctx_(ctx),
        p_(p),
        points_(points),
        marks_(cutter.marks_),
        cells_(cutter.cells_),
        lineHeight_(lineHeight),
        columns_(box.minX, box.maxX, p.gridColumnsMax, p.cellWidth, lineHeight),
        rows_(box.minY, box.maxY, p.gridRowsMax, p.cellHeight, lineHeight) {}

  bool begin() {
    return marks_.assign(ctx_, points_.size(), Mark::None) && cells_.reset(ctx_, u64(columns_.count()) * rows_.count());
  }

  bool markStroke(u32 stroke, u32 first, u32 end) {
    if (first == end) return true;
    const f32 right = boundsOfPointsF32(points_.subspan(first, end - first)).maxX;
    backward_ = right < rightmost_ - BackwardMargin * lineHeight_;
    rightmost_ = std::max(rightmost_, right);
    marks_[first] = Mark::StrokeStart;
    motion_ = Motion::Unknown;
    for (u32 at = first + 1; at < end; at++) {
      markTurn(at);
      const u32 nearest = cellIndex(columns_.firstNear(points_[at].x), rows_.firstNear(points_[at].y));
      for (const u32 cell : {nearest, nearest + 1, nearest + columns_.count(), nearest + columns_.count() + 1}) {
        cells_.forEach(cell, [&](GridSegment stored) { markCrossing(stored, {stroke, at}); });
      }
      const u32 cell = cellIndex(columns_.cellOf(points_[at].x), rows_.cellOf(points_[at].y));
      if (!cells_.append(ctx_, cell, {stroke, at})) return false;
    }
    return true;
  }

 private:
  enum class Motion { Unknown, Rising, Falling };

  u32 cellIndex(u32 column, u32 row) const { return row * columns_.count() + column; }
  Point<f32> stepTo(u32 end) const { return points_[end] - points_[end - 1]; }
  f32 lengthOf(Point<f32> step) const { return f32(ctx_.maths->hostSqrt(f64(squared(step)))); }

  /// A round turn is cut only where the pen moves on to the right through it.
  void markTurn(u32 at) {
    const Point<f32> step = stepTo(at);
    const f32 least = p_.turnStep * lineHeight_;
    const Motion before = motion_;
    motion_ = step.y < -least ? Motion::Rising : step.y > least ? Motion::Falling : before;
    if (before == Motion::Unknown || motion_ == before) return;

    const Point<f32> previous = stepTo(at - 1);
    const f32 cross = step.x * previous.y - step.y * previous.x, dot = step.y * previous.y + step.x * previous.x;
    const bool sharp = lengthOf(step) * lengthOf(previous) * p_.turnMaxCosine >= dot;
    const bool bottom = motion_ == Motion::Rising;
    if (sharp || (!backward_ && (bottom ? cross >= 0 : cross <= 0))) marks_[at - 1] = bottom ? Mark::Bottom : Mark::Top;
  }

  /// A passage through a crossing is cut when it leads upwards.
  void markCrossing(GridSegment stored, GridSegment current) {
    if (stored.end + 1 == current.end) return;
    const Point<f32> a1 = points_[stored.end - 1], a2 = points_[stored.end];
    const Point<f32> b1 = points_[current.end - 1], b2 = points_[current.end];
    const f32 reach = p_.crossingReach * lineHeight_;
    Point<f32> crossing;
    if (squared(a1 - b1) >= reach * reach || !segmentsIntersect(a1, a2, b1, b2, crossing)) return;

    const Point<f32> a = a2 - a1, b = b2 - b1;
    const bool strong = std::abs(b.x * a.y - b.y * a.x) > lengthOf(b) * lengthOf(a) * p_.crossingMinSine;
    const auto markPassage = [&](u32 near) {
      if (strong && marks_[near] == Mark::None) marks_[near] = Mark::Crossing;
    };
    const u32 currentNear = squared(crossing - b2) < squared(crossing - b1) ? current.end : current.end - 1;
    if (backward_ || b1.y > b2.y) markPassage(currentNear);
    if (stored.stroke != current.stroke) return;

    const u32 storedNear = squared(crossing - a1) <= squared(crossing - a2) ? stored.end - 1 : stored.end;
    if (a1.y > a2.y) markPassage(storedNear);
    for (u32 at = storedNear + 1; at < currentNear; at++) {
      if (marks_[at] == Mark::None || marks_[at] == Mark::Crossing) marks_[at] = Mark::InsideLoop;
    }
  }

  Context& ctx_;
  const Parameters& p_;
  std::span<const Point<f32>> points_;
  Array<Mark>& marks_;
  CellLists<GridSegment>& cells_;
  f32 lineHeight_;
  Axis columns_, rows_;
  f32 rightmost_ = std::numeric_limits<f32>::lowest();
  bool backward_ = false;  ///< the stroke goes back over earlier ink, like the bar of a t
  Motion motion_ = Motion::Unknown;
};

bool TurningPointCutter::cut(Context& ctx, const Parameters& parameters, const WideSequenceList& ink, u32 firstStroke,
                             u32 lastStroke, f32 lineHeight) {
  cuts_.clear();
  if (!parameters.valid()) return ctx.fail(ErrorNotReady, this);
  const u32 base = ink.startOf(firstStroke);
  const std::span points = ink.points.all().subspan(base, ink.ends[lastStroke] - base);
  Walk walk(ctx, *this, parameters, points, boundsOfPointsF32(points), lineHeight);
  if (!walk.begin()) return false;
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) {
    if (!walk.markStroke(stroke, ink.startOf(stroke) - base, ink.ends[stroke] - base)) return false;
  }
  suppressNeighbours();

  const auto isCut = [](Mark mark) { return mark != Mark::None && mark != Mark::InsideLoop; };
  if (!cuts_.reserve(ctx, u64(std::ranges::count_if(marks_, isCut)))) return false;
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) {
    for (u32 first = ink.startOf(stroke), at = first; at < ink.ends[stroke]; at++) {
      if (isCut(marks_[at - base])) cuts_.appendReserved({stroke, at - first});
    }
  }
  return true;
}

/// On either side, up to the first mark that is kept.
void TurningPointCutter::clearAround(u32 at, u32 distance, Mark weakestKept) {
  const auto cleared = [&](u32 index) {
    if (marks_[index] != Mark::None && marks_[index] <= weakestKept) return false;
    marks_[index] = Mark::None;
    return true;
  };
  for (u32 step = 1; step <= distance && step <= at && cleared(at - step);) step++;
  for (u32 step = 1; step <= distance && at + step < marks_.count() && cleared(at + step);) step++;
}

void TurningPointCutter::suppressNeighbours() {
  const auto clearAroundEach = [&](Mark mark, u32 distance, Mark weakestKept) {
    for (u32 at = 0; at < marks_.count(); at++) {
      if (marks_[at] == mark) clearAround(at, distance, weakestKept);
    }
  };
  clearAroundEach(Mark::StrokeStart, ClearOfStrokeEnds, Mark::StrokeStart);
  clearAround(marks_.count(), ClearOfStrokeEnds, Mark::StrokeStart);
  clearAroundEach(Mark::Bottom, ClearOfCuts, Mark::StrokeStart);
  clearAroundEach(Mark::Top, ClearOfCuts, Mark::Bottom);
  clearAroundEach(Mark::Crossing, ClearOfCuts, Mark::Top);
}

}  // namespace tavorine
