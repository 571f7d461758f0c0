// The empty stretches between the strokes of a line, along one axis. Both lists keep their sum up to date, so that a
// line can be priced each time that it grows by a stroke.
#pragma once

#include "core/array.h"
#include "core/ink/box.h"

namespace tavorine {

struct Interval {
  f32 lo, hi;
};

inline Interval extentAlong(const Box& box, bool horizontal) {
  return horizontal ? Interval{box.minX, box.maxX} : Interval{box.minY, box.maxY};
}
inline Interval extentAcross(const Box& box, bool horizontal) {
  return extentAlong(box, !horizontal);
}

/// Sorted and disjoint: intervals that come within one unit of each other fuse.
class IntervalList {
 public:
  /// Before adding so many.
  [[nodiscard]] bool reserve(Context& ctx, u32 count) { return intervals_.reserve(ctx, count); }
  void clear() {
    intervals_.clear();
    covered_ = 0;
  }
  void add(Interval);
  f64 gapSum() const {
    return intervals_.count() < 2 ? 0 : f64(intervals_.last().hi) - f64(intervals_[0].lo) - covered_;
  }

 private:
  Array<Interval> intervals_;
  f64 covered_ = 0;
};

/// Only the gaps that the writing has left behind: all that came before lies on the low side, all that came after on
/// the high side. That is how one line of a page follows another.
class OrderGaps {
 public:
  [[nodiscard]] bool reserve(Context& ctx, u32 count) { return gaps_.reserve(ctx, count); }
  void clear() {
    gaps_.clear();
    started_ = false;
  }
  void add(Interval);
  f64 gapSum() const {
    return gaps_.empty() ? 0 : gaps_.last().sumBefore + (f64(gaps_.last().hi) - f64(gaps_.last().lo));
  }

 private:
  struct Gap {
    f32 lo, hi;
    f64 sumBefore;
  };
  Array<Gap> gaps_;
  f32 highest_ = 0;
  bool started_ = false;
};

}  // namespace tavorine
