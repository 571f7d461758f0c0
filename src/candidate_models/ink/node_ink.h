// The ink of one node of the lattice, gathered from its pieces and made ready for the feature producers.
#pragma once

#include "candidate_models/ink/ink_mapping.h"
#include "families/hypothesis_lattice.h"
#include "families/processed_ink_view.h"

namespace tavorine {

/// Keeps its memory from node to node.
class NodeInk {
 public:
  /// The pieces become strokes in the order in which they were written. Of more than `strokeLimit` the closest are run
  /// together. False: the node is no ink, or no memory.
  bool assembleNodeInk(Context&, const InkCandidateParameters&, ProcessedInkView, HypothesisLattice&, u32 node,
                       u32 strokeLimit);

  const PointSequenceList& fitted() const { return fitted_; }
  InkReference reference() const { return reference_; }
  /// In the coordinates of the processed ink.
  std::optional<WritingLine> line() const { return line_; }
  /// Replaces `out` by the pieces as they are, in the lattice's order.
  bool copyPieces(Context&, WideSequenceList& out) const;

  /// Strokes of the processed ink that the node has a share in.
  u32 strokeCount() const { return strokeCount_; }
  bool beginsStroke() const { return !pieces_.empty() && pieces_.front().first == 0; }
  bool endsStroke() const {
    return !pieces_.empty() && pieces_.back().end == ink_->sequence(pieces_.back().stroke).size();
  }
  /// From 0 to 1: how round the loop of the first piece's stroke is.
  f32 roundness(Context& ctx) const { return pieces_.empty() ? 0 : view_.shapeDescriptor(ctx, pieces_[0].stroke); }

 private:
  /// Sorted by key, then by index.
  struct Keyed {
    i64 key;
    u32 index;
    auto operator<=>(const Keyed&) const = default;
  };

  std::span<const Point<f32>> pointsOf(const Piece& piece) const { return pointsOfPiece(*ink_, piece); }
  bool orderPieces(Context&);
  bool joinClosestStrokes(Context&, u32 limit);

  ProcessedInkView view_;
  const WideSequenceList* ink_ = nullptr;
  std::span<const Piece> pieces_;
  std::optional<WritingLine> line_;
  PointSequenceList fitted_;
  InkReference reference_;
  u32 strokeCount_ = 0;
  Array<Keyed> order_;  ///< of the pieces, later of the gaps between them
};

}  // namespace tavorine
