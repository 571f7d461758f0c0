/*
 * Looks for crossings one step at a time: each new step is compared with those stored in the cells
 * around it, hits go to the callback, and then the step itself is filed. Setup must come first, as
 * it fixes the origin and the cell counts from which indices are computed. The search relies on
 * steps no longer than the reach set in init, because a step is filed in one cell only, even if it
 * extends into the next.
 */
#include "hypothesis_models/cutters/segment_grid.h"

#include <cmath>

#include "core/maths/numbers.h"

namespace tavorine {

static constexpr i32 MostColumns = 96, MostRows = 6;

constinit const SegmentGrid::Statics SegmentGrid::statics = {
    .clearSegmentGrid = slot<&SegmentGrid::clearSegmentGrid>,
    .setupSegmentGrid = slot<&SegmentGrid::setupSegmentGrid>,
    .testSegmentCrossing = slot<&SegmentGrid::testSegmentCrossing>,
};

bool SegmentGrid::init(Context&, const Parameters& block) {
  reach_ = block.pointStep * 1.01f;
  columns_.cellSize = 0.6f * block.cellSize;
  rows_.cellSize = block.cellSize;
  // Twice the reach, squared: where two steps meet, each end is at most one reach away.
  maxEndDistance2_ = 4 * reach_ * reach_;
  // A cross product is a step's length times the distance from its line. For a step as long as the
  // reach, this allows a thousandth of a cell size.
  tolerance_ = 0.001f * reach_ * block.cellSize;
  return true;
}

void SegmentGrid::Axis::cover(f32 min, f32 max, i32 mostCells) {
  const f32 extent = max - min, mostExtent = f32(mostCells) * cellSize;
  const bool tooLarge = extent > mostExtent;
  // With 6 cells of 10 at most, ink from 0 to 100 gets the origin 20, and 20 is left over at
  // either side.
  origin = tooLarge ? min + (extent - mostExtent) / 2 : min;
  // The one more holds the far edge: an extent of exactly 2 cells gives 3, and the maximum falls
  // into cell 2.
  count = tooLarge ? mostCells : std::clamp(truncateTo<i32>(f64(extent / cellSize)), 0, mostCells) + 1;
}

i32 SegmentGrid::Axis::cellOf(f32 coordinate) const {
  return std::clamp(truncateTo<i32>(f64((coordinate - origin) / cellSize)), -1, count);
}

/// A step is filed under its least corner, so those of the cell before may reach into this one.
i32 SegmentGrid::Axis::firstCellReaching(f32 coordinate, f32 reach) const {
  // With cells of 10 and a reach of 3, a coordinate 12 past the origin starts the search in cell
  // 0, since a step from 9 may reach it; at 14 cell 1 is enough.
  const i32 cell = cellOf(coordinate);
  return cell < 0 || coordinate - origin > reach + cellSize * f32(cell) ? cell : cell - 1;
}

void SegmentGrid::clearSegmentGrid(Context&) {
  cells_.clear();
  columns_.count = rows_.count = 0;
}

bool SegmentGrid::setupSegmentGrid(Context& ctx, const Box& box) {
  columns_.cover(box.minX, box.maxX, MostColumns);
  rows_.cover(box.minY, box.maxY, MostRows);
  // Two more each way for the border. With 3 columns and 2 rows that is 20 cells, and cellIndex
  // runs from 0 at (-1, -1) to 19 at (3, 2).
  return cells_.reset(ctx, u32((columns_.count + 2) * (rows_.count + 2)));
}

bool SegmentGrid::testSegmentCrossing(Context& ctx, const WideSequenceList& ink, GridStep step,
                                      CrossingCallback callback, void* user) {
  if (cells_.cellCount() == 0) return ctx.fail(ErrorNotReady, this);
  if (step.end == ink.startOf(step.stroke)) return true;
  const Box box = boundsOfPointsF32(ink.points.all().subspan(step.end - 1, 2));
  // No cell beyond the greatest corner is needed: a step filed there begins past this one.
  const i32 lastColumn = columns_.cellOf(box.maxX);
  const i32 firstRow = rows_.firstCellReaching(box.minY, reach_), lastRow = rows_.cellOf(box.maxY);
  for (i32 column = columns_.firstCellReaching(box.minX, reach_); column <= lastColumn; column++) {
    for (i32 row = firstRow; row <= lastRow; row++) {
      bool goOn = true;
      cells_.forEach(cellIndex(column, row), [&](GridStep stored) {
        GridCrossing crossing{stored, step, 0, 0};
        // The step right before shares a point with this one and would count as touching it.
        if (stored.end + 1 != step.end && crosses(ink.points.data(), crossing)) {
          goOn &= callback(ctx, user, crossing) != 0;
        }
      });
      // An answer of 0 takes effect once the cell is done, and the current step is then not
      // stored.
      if (!goOn) return false;
    }
  }
  // Filed only after the search, so that a step does not meet itself.
  return cells_.append(ctx, cellIndex(columns_.cellOf(box.minX), rows_.cellOf(box.minY)), step);
}

/// Two steps cross when neither lies wholly on one side of the other's line. Sets the near points.
bool SegmentGrid::crosses(const Point<f32>* points, GridCrossing& crossing) const {
  const u32 storedEnd = crossing.stored.end, currentEnd = crossing.current.end;
  const Point<f32> a1 = points[storedEnd - 1], a2 = points[storedEnd];
  const Point<f32> b1 = points[currentEnd - 1], b2 = points[currentEnd];
  if ((b2.x - a2.x) * (b2.x - a2.x) + (b2.y - a2.y) * (b2.y - a2.y) > maxEndDistance2_) return false;

  // The sign tells the side, the size is the distance times the step's length: for a step from (0,
  // 0) to (10, 0), the point (3, 2) gives 20.
  const auto side = [](Point<f32> from, Point<f32> to, Point<f32> point) {
    const f32 dx = to.x - from.x, dy = to.y - from.y;
    return (dx * point.y - dy * point.x) - (dx * to.y - dy * to.x);
  };
  const auto oneSide = [&](f32 first, f32 second) {
    return (first < -tolerance_ && second < -tolerance_) || (first > tolerance_ && second > tolerance_);
  };
  const f32 sideA1 = side(b1, b2, a1), sideA2 = side(b1, b2, a2);
  const f32 sideB1 = side(a1, a2, b1), sideB2 = side(a1, a2, b2);
  // Both pairs are tested, since a step may pass through the other's line beyond its ends.
  if (oneSide(sideA1, sideA2) || oneSide(sideB1, sideB2)) return false;

  const auto onLine = [&](f32 first, f32 second) {
    return std::abs(first) <= tolerance_ && std::abs(second) <= tolerance_;
  };
  if (!onLine(sideA1, sideA2) && !onLine(sideB1, sideB2)) {
    // Both values are distances from the same line, scaled alike, so the smaller marks the nearer
    // end.
    crossing.storedNear = std::abs(sideA1) < std::abs(sideA2) ? storedEnd - 1 : storedEnd;
    crossing.currentNear = std::abs(sideB1) < std::abs(sideB2) ? currentEnd - 1 : currentEnd;
    return true;
  }

  // Both lie on one line: they meet where their stretches of it overlap.
  const auto along = [&](Point<f32> point) { return (b2.x - b1.x) * point.x + (b2.y - b1.y) * point.y; };
  const bool sameWay = along(a1) < along(a2);
  const u32 low = sameWay ? storedEnd - 1 : storedEnd, high = sameWay ? storedEnd : storedEnd - 1;
  // If the current step runs from 0 to 10 and the stored one from 6 to 16, these are 40 and 160,
  // scaled by the step's length of 10. The smaller shows which ends overlap: the stored low end
  // and the current step's end.
  const f32 pastLow = along(b2) - along(points[low]), beforeHigh = along(points[high]) - along(b1);
  if (-pastLow > tolerance_ || -beforeHigh > tolerance_) return false;
  crossing.storedNear = pastLow < beforeHigh ? low : high;
  crossing.currentNear = pastLow < beforeHigh ? currentEnd : currentEnd - 1;
  return true;
}

}  // namespace tavorine
