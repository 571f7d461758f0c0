// KeyPointTable: cuts evenly resampled strokes near their tops, bottoms and loops.
//
// One walk over the points finds the vertical turns and merges runs of small wiggles; a second finds where loops close.
// The cuts are then moved and thinned out (key_points.h). The cost is linear in the number of points.
#pragma once

#include "families/hypothesis_lattice.h"
#include "hypothesis_models/cutters/key_points.h"
#include "hypothesis_models/cutters/segment_grid.h"

namespace tavorine {

class KeyPointTable final : public Object {
 public:
  static constexpr u32 typeId = TypeId::KeyPointTable;
  using Parameters = KeyPointParameters;

  bool init(Context&, const Parameters& block) {
    parameters_ = block;
    return true;
  }

  void resetKeyPoints(Context&) { keyPoints_.clear(); }
  /// The ink must stay as long as the segments are read. After a failure there are none.
  bool buildKeyPoints(Context&, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke);
  u32 segmentCount(Context&) const { return keyPoints_.empty() ? 0 : keyPoints_.count() - 1; }
  /// Segments that follow each other in a stroke share a point.
  void segmentPiece(Context&, u32 segment, Piece* piece) const;
  /// About the key point that begins a segment; each output may be null. Kind numbers: 1 start of a stroke, 2 bottom,
  /// 3 bottom of a loop, 4 top, 5 top of a loop, 6 flat from a top to a bottom, 7 flat from a bottom to a top.
  bool keyPointInfo(Context&, u32 segment, u32* kindNumber, u32* stroke, u32* refinedIndex, u32* pointIndex) const;

  struct Statics {
    void (*resetKeyPoints)(Context&, KeyPointTable*);
    i32 (*buildKeyPoints)(Context&, KeyPointTable*, const WideSequenceList&, u32, u32);
    u32 (*segmentCount)(Context&, KeyPointTable*);
    void (*segmentPiece)(Context&, KeyPointTable*, u32, Piece*);
    i32 (*keyPointInfo)(Context&, KeyPointTable*, u32, u32*, u32*, u32*, u32*);
  };
  static const Statics statics;

 private:
  bool findTurns(Context&, u32 firstStroke, u32 lastStroke);
  bool closeLoops(Context&, u32 firstStroke, u32 lastStroke);

  Parameters parameters_{};
  Array<KeyPoint> keyPoints_;  ///< the last one is the end of the group
  Owned<SegmentGrid> grid_;
  const WideSequenceList* ink_ = nullptr;
};

}  // namespace tavorine
