// SegmentGapCurves: what a horizontal gap costs. Each curve is the logarithm of a logistic function of the gap's width,
// so it is flat on the side where the gap is as it should be and rises evenly on the other.
#pragma once

#include "classifiers/segment/trace.h"
#include "resources/segment_resource.h"

namespace tavorine {

/// Of the gap between a segment and all that its line has before it, by what the gap is taken for.
struct SegmentGapCosts {
  Cost beforeLooseInk = 0;  ///< the segment has no text: it should lie over what was written
  Cost atBreak = 0, withinWord = 0;
  Cost betweenWords[4] = {};

  /// By the categories of the labels before and after, which must be those of words.
  Cost betweenWordsOf(u32 before, u32 after) const;
};

class SegmentGapCurves {
 public:
  /// The resource must outlive this.
  void init(Context&, const SegmentClassifierResource&);

  /// ln(1 / (1 + exp(-y))) for y = slope (x - centre).
  f32 logisticLookup(f32 centre, f32 slope, f32 x) const;

  /// What the gaps inside positions [first, last] cost if they are one character, in units of -ln p.
  f32 innerGapPrior(const InkTrace&, i32 first, i32 last) const;
  SegmentGapCosts costsBefore(const InkTrace&, i32 first, i32 last) const;

 private:
  static constexpr u32 LastRow = 255;
  static constexpr f32 Range = 4;  ///< the table goes so far to both sides

  const SegmentClassifierResource* resource_ = nullptr;
  f32 table_[LastRow + 1] = {};
};

}  // namespace tavorine
