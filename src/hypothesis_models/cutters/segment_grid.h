// SegmentGrid: finds where the short steps of evenly resampled ink cross earlier ones. Steps are filed in a uniform
// grid, so a test looks at the few steps nearby and not at all the ink.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"
#include "hypothesis_models/cutters/cell_lists.h"

namespace tavorine {

/// The step that ends at a point; points are counted over the whole ink.
struct GridStep {
  u32 end, stroke;
};

struct GridCrossing {
  GridStep stored, current;
  u32 storedNear, currentNear;  ///< the end of each step that lies closer to the crossing
};

class SegmentGrid final : public Object {
 public:
  static constexpr u32 typeId = TypeId::SegmentGrid;
  struct Parameters {
    f32 pointStep, cellSize;
  };
  /// Answering 0 ends the test.
  using CrossingCallback = i32 (*)(Context&, void* user, const GridCrossing&);

  bool init(Context&, const Parameters&);

  void clearSegmentGrid(Context&);
  /// An empty grid over the box, or over its middle if it is too large: what lies outside falls into border cells.
  bool setupSegmentGrid(Context&, const Box&);
  /// Reports the stored steps that this one crosses or touches, but for the one right before it; then stores it. The
  /// first point of a stroke ends no step and is passed over.
  bool testSegmentCrossing(Context&, const WideSequenceList& ink, GridStep, CrossingCallback, void* user);

  /// The border included.
  u32 cellCount() const { return cells_.cellCount(); }

  struct Statics {
    void (*clearSegmentGrid)(Context&, SegmentGrid*);
    i32 (*setupSegmentGrid)(Context&, SegmentGrid*, const Box&);
    i32 (*testSegmentCrossing)(Context&, SegmentGrid*, const WideSequenceList&, GridStep, CrossingCallback, void*);
  };
  static const Statics statics;

 private:
  /// Cells -1 and `count` are the border.
  struct Axis {
    f32 cellSize = 0, origin = 0;
    i32 count = 0;
    void cover(f32 min, f32 max, i32 mostCells);
    i32 cellOf(f32 coordinate) const;
    i32 firstCellReaching(f32 coordinate, f32 reach) const;
  };
  u32 cellIndex(i32 column, i32 row) const { return u32((column + 1) * (rows_.count + 2) + row + 1); }
  bool crosses(const Point<f32>* points, GridCrossing&) const;

  f32 reach_ = 0;  ///< the longest step
  f32 maxEndDistance2_ = 0;
  f32 tolerance_ = 0;  ///< of cross products: within it a point lies on a line
  Axis columns_, rows_;
  CellLists<GridStep> cells_;
};

}  // namespace tavorine
