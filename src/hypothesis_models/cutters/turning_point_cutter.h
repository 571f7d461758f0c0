// Cuts strokes at their tops, bottoms and crossings, but not inside a loop and not close to another cut. Crossings are
// looked for in the four cells of a coarse grid that lie around a point, so the cost is about linear in the points.
#pragma once

#include "hypothesis_models/cutters/cell_lists.h"
#include "hypothesis_models/cutters/segmentation_point.h"

namespace tavorine {

class TurningPointCutter {
 public:
  /// Lengths are in line heights.
  struct Parameters {
    u16 gridColumnsMax, gridRowsMax;  ///< four of them are the border
    f32 cellWidth, cellHeight;
    f32 crossingReach;    ///< steps that begin farther apart are not tested
    f32 crossingMinSine;  ///< flatter crossings make no cut
    f32 turnStep;         ///< a step that rises or falls less does neither
    f32 turnMaxCosine;    ///< a sharper turn is cut whichever way it bends

    bool valid() const { return gridColumnsMax >= 4 && gridRowsMax >= 4 && cellWidth > 0 && cellHeight > 0; }
  };

  /// After a failure there are no cuts.
  bool cut(Context&, const Parameters&, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke, f32 lineHeight);
  std::span<const SegmentationPoint> cuts() const { return cuts_; }
  void clear() { cuts_.clear(); }

 private:
  /// Of two cuts that lie close, the earlier kind stays.
  enum class Mark : u8 { None, StrokeStart, Bottom, Top, Crossing, InsideLoop };
  /// The step that ends at a point; points are counted from the group's first.
  struct GridSegment {
    u32 stroke, end;
  };
  class Walk;

  void clearAround(u32 at, u32 distance, Mark weakestKept);
  void suppressNeighbours();

  Array<Mark> marks_;  ///< per point of the group
  CellLists<GridSegment> cells_;
  Array<SegmentationPoint> cuts_;
};

}  // namespace tavorine
