// Cuts the ink of a group into upright slices that hold about equally many points, whatever the strokes do. Each cut
// is moved to the nearby column that the ink passes least often.
#pragma once

#include "core/ink/ink_sequences.h"
#include "families/hypothesis_lattice.h"

namespace tavorine {

class SliceCutter {
 public:
  /// False, and no slices, for ink without points, for much too wide ink, and without memory.
  bool cut(Context&, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke);
  void clear() { sliceEnds_.clear(); }

  /// From left to right. None is empty.
  u32 sliceCount() const { return sliceEnds_.count(); }
  /// A slice's pieces are in the order of the ink and share no points.
  u32 pieceCount(u32 slice) const { return sliceEnds_[slice] - firstPieceOf(slice); }
  Piece piece(u32 slice, u32 index) const { return pieces_[firstPieceOf(slice) + index].piece; }

 private:
  struct SlicedPiece {
    u32 slice;  ///< counting the empty ones
    Piece piece;
  };
  u32 firstPieceOf(u32 slice) const { return slice == 0 ? 0 : sliceEnds_[slice - 1]; }
  bool collectPieces(Context&, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke, std::span<const i64> cuts);

  Array<SlicedPiece> pieces_;
  Array<u32> sliceEnds_;
};

/// Counts the pieces of a path of slices, of which any two that touch within a stroke become one, in the place of the
/// earlier. Writes the one with that index if there is one and `piece` is not null.
u8 mergedSlicePiece(const SegmentPath&, u32 index, Piece* piece);

}  // namespace tavorine
