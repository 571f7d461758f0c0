/*
 * Breaks a path at its corners and gathers the resulting runs into a wanted number of nearly
 * straight pieces. The moments of a run cover all its original points, so a merge only adds sums
 * and need not visit the points. Callers address a piece by its slot, which a merge may change;
 * member runs refer to it by an id that stays.
 */
#include "engines/shapes/shape_pieces.h"

namespace tavorine {
namespace {

constexpr f64 LeastGain = -1e10;

}  // namespace

bool PathCutter::cutIntoPieces(Context& ctx, PointRun path, f64 tolerance, Array<StraightRun>& to) {
  if (path.size() < 2) return true;
  if (!vertices_.resizeForOverwrite(ctx, path.size())) return false;
  const auto measure = [&](u32 i) {
    if (i == 0 || i + 1 == vertices_.count()) return;
    const auto place = [&](u32 vertex) { return PlaneVector::of(path[vertices_[vertex].point]); };
    vertices_[i].offChord = LineSection{place(i - 1), place(i + 1)}.squaredDistanceTo(place(i));
  };
  for (u32 i = 0; i < vertices_.count(); i++) vertices_[i] = {i, 0};
  for (u32 i = 0; i < vertices_.count(); i++) measure(i);

  for (;;) {
    u32 flattest = 0;  // the last of equal ones
    f64 least = tolerance * tolerance;
    // The ends are left out, so at least two vertices remain and index 0 can stand for finding
    // none. The comparison is strict: a tolerance of 0 drops nothing.
    for (u32 i = vertices_.count() - 2; i > 0; i--) {
      if (vertices_[i].offChord < least) {
        least = vertices_[i].offChord;
        flattest = i;
      }
    }
    if (flattest == 0) break;
    vertices_.remove(flattest);
    // The old neighbours of the dropped vertex now sit at these two indices, and only their chords
    // have changed.
    measure(flattest - 1);
    measure(flattest);
  }

  for (u32 i = 1; i < vertices_.count(); i++) {
    const u32 first = vertices_[i - 1].point;
    // Vertices at points 0, 4 and 9 give runs of 5 and 6 points, both with point 4.
    StraightRun run{path.subspan(first, vertices_[i].point - first + 1), {}};
    accumulateLineMoments(ctx, run.points, run.moments);
    if (!to.append(ctx, run)) return false;
  }
  return true;
}

bool ShapePieces::reserve(Context& ctx, u32 mostRuns) {
  return pieces_.reserve(ctx, mostRuns) && members_.reserve(ctx, mostRuns) && gathered_.reserve(ctx, mostRuns);
}

void ShapePieces::clear() {
  pieces_.clear();
  members_.clear();
}

void ShapePieces::add(Context& ctx, const StraightRun& run) {
  const u32 id = members_.count();
  pieces_.appendReserved({run.moments, perpendicularVariance(ctx, run.moments), id});
  members_.appendReserved({run.points, id});
}

bool ShapePieces::mergeShapePieces(Context& ctx, u32 wanted) {
  while (pieces_.count() > wanted) {
    u32 lower = 0, upper = 0;
    f64 bestGain = LeastGain;
    for (u32 i = 0; i < pieces_.count(); i++) {
      for (u32 j = i + 1; j < pieces_.count(); j++) {
        const Piece &a = pieces_[i], &b = pieces_[j];
        // Two pieces of variance 0 whose union has variance 5 gain -5; the greatest gain marks the
        // pair that bends least when joined.
        const f64 gain = a.variance + b.variance - perpendicularVariance(ctx, joinedMoments(a.moments, b.moments));
        if (gain > bestGain) {
          bestGain = gain;
          lower = i;
          upper = j;
        }
      }
    }
    // A chosen pair has an upper of at least 1, so 0 means that no gain exceeded LeastGain. Too
    // many pieces then remain and the result is false.
    if (upper == 0) break;
    merge(ctx, lower, upper);
  }
  return pieces_.count() == wanted;
}

/// The two become the upper one, and the last piece moves into the lower one's slot.
void ShapePieces::merge(Context& ctx, u32 lower, u32 upper) {
  Piece& survivor = pieces_[upper];
  survivor.moments = joinedMoments(survivor.moments, pieces_[lower].moments);
  survivor.variance = perpendicularVariance(ctx, survivor.moments);
  for (Member& member : members_) {
    if (member.pieceId == pieces_[lower].id) member.pieceId = survivor.id;
  }
  // If the upper slot is the last, this moves the survivor itself, so its values must be complete
  // by now. The loop above also had to read the lower id before it is overwritten here.
  pieces_[lower] = pieces_.last();
  pieces_.truncate(pieces_.count() - 1);
}

PointRuns ShapePieces::pointsOf(u32 slot) {
  gathered_.clear();
  for (const Member& member : members_) {
    if (member.pieceId == pieces_[slot].id) gathered_.appendReserved(member.points);
  }
  return gathered_;
}

bool ShapePieces::intersectPrincipalLines(Context& ctx, u32 slot, u32 otherSlot, PlaneVector& at) const {
  return principalLine(ctx, moments(slot)).meets(principalLine(ctx, moments(otherSlot)), at);
}

}  // namespace tavorine
