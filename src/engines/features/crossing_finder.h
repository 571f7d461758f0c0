// Finds the places where strokes cross themselves or each other, and the loops that they close. Segments are kept in
// the cells of a coarse grid, so that each is compared only with those that began nearby: in its own cell or in the
// next ones to the right and below. Crossings at the other borders are missed. For handwriting that is one in five with
// cells of 2 steps and one in a hundred with cells of 16.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

class CrossingFinder {
 public:
  /// A cell is `cellSteps` steps of the resampled ink wide.
  bool init(Context&, i32 cellSteps, u32 pointCount);

  /// Marks the points beside crossings and inside loops. `width` and `height` are the ink's, `step` (Q10, not 0) is the
  /// distance of its points. False: no memory.
  bool find(Context&, const PointSequenceList& ink, i32 width, i32 height, i32 step, std::span<u16> traits);
  i32 loopCount() const { return loopCount_; }
  void reset() { loopCount_ = 0; }

 private:
  static constexpr i32 GridSide = 100;
  static constexpr i32 None = -1;

  struct Segment {
    Point<i32> start, end;
    i32 length;
    Point<i32> low, high;  ///< the ends by y
    i32 slope;             ///< Q10; y = (slope x + offset) >> 10, unless the segment is vertical
    i64 offset;
    u32 stroke;
    u32 point;  ///< its start
    u32 cell;
    i32 next;  ///< in the same cell
    bool vertical() const { return low.x == high.x; }
  };
  static Segment segmentBetween(Point<i16> start, Point<i16> end);
  static bool holds(const Segment&, i64 x, i64 y);
  static bool intersect(const Segment& current, const Segment& earlier, Point<i64>& at);
  void compare(const Segment& current, u32 cell, u32 reach, std::span<u16> traits);
  void markCrossing(const Segment& current, const Segment& earlier, Point<i64> at, std::span<u16> traits);

  i32 cellSteps_ = 0;
  i32 loopCount_ = 0;
  Array<i32> heads_;  ///< the newest segment of each cell; all None between calls
  Array<Segment> segments_;
};

}  // namespace tavorine
