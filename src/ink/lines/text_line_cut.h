// Joins a segmenter's lines into text lines. They are sorted across the direction of writing, and the sorted row is cut
// where it costs least, by dynamic programming: n² prices for n segments. With guide lines each text line also takes
// one of them, further down than the one before, and pays for its distance from it: k n² steps for k guide lines.
#pragma once

#include "families/line_finding.h"

namespace tavorine {

struct GuideLines {
  u32 count;
  f64 origin, spacing;

  /// The size of the writing that the lines suggest; 0 when they suggest none.
  f64 writingSize() const { return count != 0 && spacing > 0 ? 2 * spacing / 3 : 0; }
  /// Where the middle of the ink on a line is expected.
  f64 centreOf(u32 line) const { return origin + (line - 0.25) * spacing; }
};

class TextLineCut {
 public:
  /// Runs the segmenter on its strokes and takes over its lines, in the order of reading. A `lineCost` that is not null
  /// holds for this run in place of its own.
  bool findSegments(Context&, ParamGraph680&, const ProcessedInk&, const GuideLines&, const f32* lineCost);

  /// `price.begin(i)` begins a text line; `price.extend(j, cost)` is called for j = i, i + 1, ... and gives the cost of
  /// the segments i to j, or false when the line can take no more.
  template <class Price>
  bool cut(Context& ctx, Price& price) {
    if (!prepareCells(ctx)) return false;
    for (u32 first = segments_.count(); first-- > 0;) {
      price.begin(first);
      std::ranges::fill(distances_, 0);
      f64 cost = 0;
      for (u32 last = first; last < segments_.count() && price.extend(last, cost); last++) offer(first, last, cost);
    }
    chooseBest();
    return true;
  }

  std::span<LineSegment> segments() { return segments_.all(); }
  /// All segments are.
  bool horizontal() const { return horizontal_; }
  /// Of all lengths in the prices.
  f64 unit() const { return unit_; }
  /// Null without strokes, after a failure, and when no cut has a finite cost.
  TextLine* firstTextLine() const { return best_; }

 private:
  bool copySegments(Context&, ParamGraph680&);
  bool prepareCells(Context&);
  void chooseLanes();
  void offer(u32 first, u32 last, f64 cost);
  void chooseBest();
  bool guided() const { return guides_.count != 0 && horizontal_; }

  GuideLines guides_ = {};
  f64 unit_ = 0;
  bool horizontal_ = true;
  Array<LineSegment> segments_;
  u32 firstLane_ = 0, lanes_ = 1;  ///< the guide lines that come into question; one lane when there are none
  Array<TextLine> cells_;          ///< for each first segment and lane: the best text line and all after it
  Array<f64> distances_;           ///< for each lane: the squared distances of the growing text line's segments
  TextLine* best_ = nullptr;
};

}  // namespace tavorine
