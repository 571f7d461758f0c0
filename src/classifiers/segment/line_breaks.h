// StrokeStatsTracker: splits strokes, in the order in which they were written, into lines.
//
// It is a dynamic programme: the best split of the strokes so far ends with a line that began at one of the last 101.
// A line costs the writing's height, the jumps of the pen to and fro, the bands that none of its strokes touches, and
// how far its spread in y is from what the height predicts. The height is not known, so the programme runs for up to
// six guesses around the mean vertical run of the pen, and the cheapest wins. Guesses are rounded, so that most of them
// survive a new stroke and go on where they were: a stroke then costs 101 evaluations for each.
#pragma once

#include "core/array.h"
#include "core/ink/box.h"

namespace tavorine {

class StrokeStatsTracker {
 public:
  /// Room for one more stroke, after which `trackStroke` cannot fail.
  [[nodiscard]] bool reserveStroke(Context& ctx) { return records_.reserve(ctx, u64(records_.count()) + 1); }
  /// It must have a point.
  void trackStroke(Context&, std::span<const Point<f32>> stroke);

  /// Appends the first stroke of each line but the first. After a failure it can be tried again.
  bool segmentTrackedLines(Context&, Array<u32>& breaks);

  void clear();  ///< keeps the storage

 private:
  static constexpr u32 LongestLine = 101, GuessCount = 6;

  /// Of y along the path; a unit of length has a unit of mass.
  struct Masses {
    f32 mass, firstMoment, secondMoment;
  };
  struct StrokeStatsRecord {
    Box box;
    Masses masses;
  };
  struct Interval {
    f32 low, high;
  };
  /// A line from some stroke to the newest one.
  struct LineRunEntry {
    f32 penalty, rightEdge, costBefore;
    Masses masses;
    Array<Interval> cover;  ///< what its strokes touch in y: sorted and apart

    bool addToCover(Context&, Interval);
    void extend(const StrokeStatsRecord&, f32 height);
    f32 lineRunCost(f32 height) const;
  };
  struct LineHypothesisSlot {
    f32 height = -1;  ///< negative: free
    f32 bestCost = 0;
    LineRunEntry lines[LongestLine] = {};  ///< a ring, by their first stroke
    Array<u32> backLinks;                  ///< by stroke: where the last line begins in the best split up to it

    void restart(f32 newHeight);
    bool takeStroke(Context&, const StrokeStatsRecord&);
  };

  void countRun(f32 run);
  /// Ascending; gives their number.
  u32 guessHeights(Context&, f32 (&heights)[GuessCount]) const;
  void assignSlots(std::span<const f32> heights, LineHypothesisSlot* (&assigned)[GuessCount]);

  Point<f32> origin_ = {};  ///< the first point; sums stay small when they count from there
  Array<StrokeStatsRecord> records_;
  u32 runCount_ = 0;  ///< a run goes from one turn in y to the next
  f32 runSum_ = 0, runSquareSum_ = 0;
  LineHypothesisSlot slots_[GuessCount];
};

}  // namespace tavorine
