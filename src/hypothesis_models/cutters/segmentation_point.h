// Cuts as a list in the order of the ink. Each begins a segment of one piece.
#pragma once

#include "core/ink/ink_sequences.h"
#include "families/hypothesis_lattice.h"

namespace tavorine {

struct SegmentationPoint {
  u32 stroke, point;  ///< the point is counted within its stroke
};

/// Up to and including the next cut of the stroke, or to its end.
inline Piece pieceAfterCut(std::span<const SegmentationPoint> cuts, u32 index, const WideSequenceList& ink) {
  const SegmentationPoint cut = cuts[index];
  const bool strokeGoesOn = index + 1 < cuts.size() && cuts[index + 1].stroke == cut.stroke;
  return {cut.stroke, cut.point, strokeGoesOn ? cuts[index + 1].point + 1 : u32(ink.sequence(cut.stroke).size())};
}

}  // namespace tavorine
