// The lattice and the processed ink that a model is attached to, with the questions that need both.
#pragma once

#include "families/hypothesis_lattice.h"
#include "families/processed_ink_view.h"

namespace tavorine {

/// For models that cut a group by the height of its line. Without one they cannot, and this says so.
inline const LineMetrics* requireLine(Context& ctx, const ProcessedInkView& view, u32 group) {
  const i32 lineIndex = view.segment(ctx, group)->lineIndex;
  const LineMetrics* line = lineIndex < 0 ? nullptr : view.lineMetrics(ctx, u32(lineIndex));
  return line ? line : ctx.fail(ErrorNotReady, group);
}

struct LatticeInk {
  HostAlphabet* labelSource = nullptr;
  ProcessedInkView view;
  HypothesisLattice* lattice = nullptr;

  const WideSequenceList& ink(Context& ctx) const { return *view.ink(ctx); }

  const InkSegment& groupOfNode(Context& ctx, u32 node) const {
    return *view.segment(ctx, lattice->nodeGroup(ctx, node));
  }
  const InkSegment& groupOfHypothesis(Context& ctx, i32 position, u32 hypothesis) const {
    return groupOfNode(ctx, lattice->nodeOf(ctx, position, hypothesis));
  }
  /// Null: the group lies on no line.
  const LineMetrics* lineOf(Context& ctx, const InkSegment& group) const {
    return group.lineIndex < 0 ? nullptr : view.lineMetrics(ctx, u32(group.lineIndex));
  }

  /// Whether an ink node is just one whole stroke that draws a loop round other ink.
  bool isEnclosingStroke(Context& ctx, u32 node) const {
    const std::span<const Piece> pieces = lattice->nodePieces(ctx, node);
    return pieces.size() == 1 && pieces[0].first == 0 && pieces[0].end == ink(ctx).sequence(pieces[0].stroke).size() &&
           view.shapeDescriptor(ctx, pieces[0].stroke) != 0;
  }

  /// False: it has none.
  bool findNodeBox(Context& ctx, u32 node, Box& box) const {
    u8 noBox = 0;
    lattice->nodeBox(ctx, node, &noBox, &box);
    return noBox == 0;
  }
  /// The start has none either.
  bool findBox(Context& ctx, i32 position, u32 hypothesis, Box& box) const {
    return position != StartPosition && findNodeBox(ctx, lattice->nodeOf(ctx, position, hypothesis), box);
  }
};

}  // namespace tavorine
