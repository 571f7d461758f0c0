// Brings a line of a script that runs from right to left into the order of reading. The line is cut into units, runs of
// strokes that were written one after the other in one direction, by dynamic programming over all runs: a unit gains by
// moving to the right, as a number does, and pays for overlapping what was written before it. The units are then read
// from right to left. n³ steps and n² cells for a line of n strokes.
#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

/// No line has as many; the table would take 40 MB.
constexpr u32 MostStrokesInLine = 2048;

class UnitFinder {
 public:
  UnitFinder(const WideSequenceList& ink, std::span<const Box> boxes) : ink_(ink), allBoxes_(boxes) {}

  /// Writes the new order of the group's strokes and their flags, both by their new place.
  bool orderGroup(Context& ctx, const InkSegment& group, Array<u16>& order, Array<u8>& flags) {
    const u32 count = strokeCountOf(group);
    if (count > MostStrokesInLine) return ctx.fail(ErrorCapacityExhausted, count);
    if (!cells_.resizeForOverwrite(ctx, indexOf(0, count)) || !leftwards_.resizeForOverwrite(ctx, count) ||
        !path_.reserve(ctx, count)) {
      return false;
    }
    base_ = group.firstStroke;
    boxes_ = allBoxes_.subspan(base_, count);
    const Box box = boundsOfPointsF32(pointsOfStrokes(ink_, base_, base_ + count));
    height_ = box.maxY - box.minY;
    for (u32 last = 0; last < count; last++) fillUnitsEndingAt(last);
    traceBack(count - 1);

    u32 position = base_;
    for (const Run& run : path_) {
      for (u32 stroke = run.first; stroke <= run.last; stroke++, position++) {
        order[position] = u16(base_ + stroke);
        flags[position] = cell(run.first, run.last).rightToLeft;
      }
    }
    return true;
  }

 private:
  /// The best way to end with the unit of some strokes `first` to `last`.
  struct Cell {
    f32 minX, maxX, cost;
    u32 back;  ///< the first stroke of the unit before it
    bool rightToLeft;
  };
  struct Run {
    u32 first, last;
  };

  static u32 indexOf(u32 first, u32 last) { return last * (last + 1) / 2 + first; }
  Cell& cell(u32 first, u32 last) { return cells_[indexOf(first, last)]; }

  /// Adds how far a stroke ends left of its start, or takes off how far right, beyond what any letter may do.
  void addDrift(f32& leftwards, u32 stroke, f32 freeRightwards) const {
    const StrokePoints points = ink_.sequence(base_ + stroke);
    const f32 drift = points.empty() ? 0 : points.front().x - points.back().x;
    if (drift > height_ / 2) leftwards += drift - height_ / 2;
    if (-drift > freeRightwards) leftwards -= -drift - freeRightwards;
  }

  void fillUnitsEndingAt(u32 last) {
    const Box& added = boxes_[last];
    leftwards_[last] = 0;
    addDrift(leftwards_[last], last, height_ / 2);
    fillCell(last, last, added.minX, added.maxX);

    bool passed = false;  // an earlier stroke of the unit ends right of where the new one begins
    f32 passedMinX = 0;
    for (u32 first = last; first-- > 0;) {
      if (boxes_[first].maxX > added.minX) {
        passedMinX = passed ? std::min(passedMinX, boxes_[first].minX) : boxes_[first].minX;
        passed = true;
      }
      const Cell& shorter = cell(first, last - 1);
      f32& leftwards = leftwards_[first];
      addDrift(leftwards, last, height_);
      if (passed && passedMinX > added.minX) leftwards += passedMinX - added.minX;
      if (added.maxX > shorter.maxX) leftwards -= std::min(added.maxX - shorter.maxX, height_);
      fillCell(first, last, std::min(shorter.minX, added.minX), std::max(shorter.maxX, added.maxX));
    }
  }

  void fillCell(u32 first, u32 last, f32 minX, f32 maxX) {
    const f32 total = height_ / 2 + leftwards_[first], own = std::min(total, 0.0f);
    Cell& unit = cell(first, last) = {minX, maxX, own, 0, total > 0};
    if (first == 0) return;
    f32 overlaps = 0;
    for (const Box& earlier : boxes_.first(first)) {
      overlaps += std::max(std::min(maxX - earlier.minX, earlier.maxX - minX), 0.0f);
    }
    unit.cost = std::numeric_limits<f32>::max();
    for (u32 back = 0; back < first; back++) {
      const Cell& before = cell(back, first - 1);
      const f32 cost = own + overlaps + before.cost + changeCost(before, unit);
      if (!(cost < unit.cost)) continue;
      unit.cost = cost;
      unit.back = back;
    }
  }

  /// Of beginning a new unit. It is cheap where the direction changes and the new one lies to the left.
  f32 changeCost(const Cell& before, const Cell& unit) const {
    const f32 fromLeft = unit.maxX - before.minX, fromRight = before.maxX - unit.minX;
    const f32 overlap = std::min(fromLeft, fromRight), quarter = height_ / 4;
    if (before.rightToLeft == unit.rightToLeft || fromRight < fromLeft) return std::max(overlap, -height_) + height_;
    return unit.rightToLeft ? std::max(overlap, -quarter) : std::max(overlap, -quarter) + quarter;
  }

  /// Leaves the units of the cheapest way in `path_`, the rightmost first.
  void traceBack(u32 last) {
    u32 first = 0;
    for (u32 other = 1; other <= last; other++) {
      if (cell(other, last).cost < cell(first, last).cost) first = other;
    }
    path_.clear();
    path_.appendReserved({first, last});
    while (path_.last().first > 0) {
      const Run after = path_.last();
      path_.appendReserved({cell(after.first, after.last).back, after.first - 1});
    }
    std::sort(path_.begin(), path_.end(), [&](Run a, Run b) {
      const f32 keyA = -cell(a.first, a.last).maxX, keyB = -cell(b.first, b.last).maxX;
      return sortsBefore(keyA, keyB) || (!sortsBefore(keyB, keyA) && a.first > b.first);
    });
  }

  const WideSequenceList& ink_;
  std::span<const Box> allBoxes_, boxes_;
  u32 base_ = 0;
  f32 height_ = 0;
  Array<Cell> cells_;
  Array<f32> leftwards_;  ///< for each first stroke: the evidence that the unit up to the present one runs leftwards
  Array<Run> path_;
};

}  // namespace

bool orderRightToLeft(Context& ctx, ProcessedInk& ink) {
  Array<u16> order;
  Array<Box> boxes;
  Array<u8> flags;
  if (!startStrokeOrder(ctx, ink, order) || !measureStrokeBoxes(ctx, ink, boxes) ||
      !flags.assign(ctx, ink.strokeFlags.all())) {
    return false;
  }
  UnitFinder finder(ink.ink, boxes.all());
  for (const InkSegment& group : ink.segments) {
    if (strokeCountOf(group) != 0 && !isUnclassified(group) && !finder.orderGroup(ctx, group, order, flags))
      return false;
  }
  if (!reorderStrokes(ctx, ink, order.all())) return false;
  ink.strokeFlags.swap(flags);
  return true;
}

}  // namespace tavorine
