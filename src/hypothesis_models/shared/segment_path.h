// The pieces of a run of segments. Where a stroke was cut, the pieces on both sides share the point of the cut; in one
// character they are one piece again.
#pragma once

#include "families/hypothesis_lattice.h"

namespace tavorine {

enum class PathJoining : u8 {
  None,
  AtSharedPoints,  ///< a segment's first piece continues the last one of the segment before
};

/// Gives the number of pieces, kept to a byte, and writes the one of that index where there is one and `piece` is not
/// null.
u8 pieceOfPath(const SegmentPath& path, PathJoining joining, u32 index, Piece* piece);

}  // namespace tavorine
