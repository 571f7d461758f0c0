// Cuts joined writing at its turns, in the flat runs between letters and beside its loops, and inserts a point where a
// cut falls between two. Every point gets a kind, a row of rules corrects the kinds, and what is then of a cutting
// kind is a cut. The search for loops is quadratic in the points of a stroke; the rest is about linear.
#pragma once

#include "families/processed_ink_view.h"
#include "hypothesis_models/cutters/recutting/stroke_rules.h"
#include "hypothesis_models/cutters/segmentation_point.h"

namespace tavorine {

class Recutter {
 public:
  /// Hands the ink with the inserted points to the processor; the cuts refer to that ink. After a failure there are no
  /// cuts and the processor keeps what it had.
  bool cut(Context&, const RecutParameters&, const CutLimit&, const ProcessedInkView&, const InkSegment& group,
           const LineMetrics&);
  std::span<const SegmentationPoint> cuts() const { return cuts_; }
  void clear() { cuts_.clear(); }

 private:
  bool listCuts(Context&, u32 firstStroke);
  bool replaceInk(Context&, const ProcessedInkView&, u32 firstStroke) const;

  Trace trace_;
  Array<SegmentationPoint> cuts_;
};

}  // namespace tavorine
