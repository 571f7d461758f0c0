// Finds the places where strokes cross themselves or each other, and the loops that they close. Each segment is
// compared with the earlier ones that begin within two steps of it. Those are picked from all, eight at a time: that is
// quadratic, but for the hundred or so points of a character several times as fast as keeping lists by place. Of ink in
// which thousands of points lie close together only a beginning is searched.
//
// Networks have learnt that some crossings are missed. The ink lies under a coarse grid, and a crossing counts only if
// the earlier segment begins in the same cell as the later one, or in the next ones to the right and below. For
// handwriting that loses one in five with cells of 2 steps and one in a hundred with cells of 16.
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
  struct Segment {
    Point<i32> start, end;
    i32 length;
    bool isUpright;  ///< its longer extent is that in y,
    i32 from, to;    ///< and goes so far
    u32 stroke;
    u32 point;  ///< its start

    /// Whether a point of its line lies on it. The longer extent decides.
    bool holds(Point<i64> at) const {
      const i64 along = isUpright ? at.y : at.x;
      return from <= along && along <= to;
    }
  };
  struct Crossing {
    u32 earlier;
    Point<i64> at;
  };
  struct Grid {
    i32 side, columns, rows;
  };

  bool makeRoom(Context&, u32 pointCount);
  void listSegments(const PointSequenceList&);
  void listCrossings(u32 current, u32 reach, u16 reachAlongAxis);
  void markCrossings(const Segment& current, const Grid&, std::span<u16> traits);
  void markCrossing(const Segment& current, const Segment& earlier, Point<i64> at, std::span<u16> traits);

  i32 cellSteps_ = 0;
  i32 loopCount_ = 0;
  u64 work_ = 0;  ///< comparisons, and points of loops
  Array<Segment> segments_;
  Array<u16> xs_, ys_;         ///< where each segment starts, filled up to a multiple of eight
  Array<Crossing> crossings_;  ///< of one segment with earlier ones
};

}  // namespace tavorine
