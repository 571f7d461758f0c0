// Paths as straight pieces. A path is simplified by dropping, one at a time, the point that lies nearest to the chord
// of its neighbours; that costs the square of its points. The pieces are then merged greedily, the two that lie best on
// one line first, down to the number of sides that a shape has; that costs the cube of their number.
#pragma once

#include "engines/shapes/line_fit.h"

namespace tavorine {

struct StraightRun {
  PointRun points;
  Moments moments;
};

class PathCutter {
 public:
  /// Appends the pieces of a path. Neighbours share a point; a single point gives none.
  bool cutIntoPieces(Context&, PointRun, f64 tolerance, Array<StraightRun>& to);

 private:
  struct Vertex {
    u32 point;
    f64 offChord;  ///< squared
  };
  Array<Vertex> vertices_;
};

/// Pieces in numbered slots, each made of one or more straight runs.
class ShapePieces {
 public:
  bool reserve(Context&, u32 mostRuns);
  void clear();
  void add(Context&, const StraightRun&);

  /// Whether exactly `wanted` pieces are left.
  bool mergeShapePieces(Context&, u32 wanted);

  const Moments& moments(u32 slot) const { return pieces_[slot].moments; }
  /// Valid until the next call.
  PointRuns pointsOf(u32 slot);
  bool intersectPrincipalLines(Context&, u32 slot, u32 otherSlot, PlaneVector& at) const;

 private:
  struct Piece {
    Moments moments;
    f64 variance;
    u32 id;
  };
  struct Member {
    PointRun points;
    u32 pieceId;
  };
  void merge(Context&, u32 lower, u32 upper);

  Array<Piece> pieces_;
  Array<Member> members_;
  Array<PointRun> gathered_;
};

}  // namespace tavorine
