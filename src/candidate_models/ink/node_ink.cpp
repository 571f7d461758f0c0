/*
 * Gathers the pieces of one lattice node into fitted strokes for the networks. The pieces are
 * sorted by their place in the input, mapped with one mapping made from the node's extent and
 * writing line, and joined at the narrowest gaps if the strokes are too many. One array holds
 * first the order of the pieces and then the gaps, so joining has to come after the mapping.
 */
#include "candidate_models/ink/node_ink.h"

#include "candidate_models/ink/parameters.h"

namespace tavorine {

namespace {

std::optional<WritingLine> lineOf(Context& ctx, ProcessedInkView view, const InkSegment& segment) {
  const LineMetrics* line = segment.lineIndex < 0 ? nullptr : view.lineMetrics(ctx, u32(segment.lineIndex));
  return line ? std::optional(WritingLine{line->baseline, line->height}) : std::nullopt;
}

/// From the higher top down to the lower base.
WritingLine lineOverBoth(WritingLine a, WritingLine b) {
  const f32 base = std::max(a.base, b.base);
  // Y grows downwards, so a top is base minus height. Base 100 with height 40 and base 110 with
  // height 30 have tops 60 and 80, which gives base 110 and height 50.
  return {base, base - std::min(a.base - a.height, b.base - b.height)};
}

u32 countStrokes(std::span<const Piece> pieces) {
  u32 count = 0;
  // A piece counts only if it is the first of its stroke, so pieces of one stroke need not be
  // neighbours: strokes 4, 7, 4 count as 2.
  for (const Piece& piece : pieces) count += &*std::ranges::find(pieces, piece.stroke, &Piece::stroke) == &piece;
  return count;
}

}  // namespace

bool NodeInk::assembleNodeInk(Context& ctx, const InkCandidateParameters& parameters, ProcessedInkView view,
                              HypothesisLattice& lattice, u32 node, u32 strokeLimit) {
  view_ = view;
  ink_ = view.ink(ctx);
  // Reset before the first way out, so that a failed node does not show the count of the node
  // before it.
  strokeCount_ = 0;
  const InkSegment& segment = *view.segment(ctx, lattice.nodeGroup(ctx, node));
  if (segment.kind() != SegmentKind::StrokeGroup) return false;
  line_ = lineOf(ctx, view, segment);
  if (const u16 second = lattice.nodeSecondGroup(ctx, node); line_ && second != NoGroup) {
    if (const auto other = lineOf(ctx, view, *view.segment(ctx, second))) line_ = lineOverBoth(*line_, *other);
  }
  pieces_ = lattice.nodePieces(ctx, node);
  strokeCount_ = countStrokes(pieces_);
  if (!orderPieces(ctx)) return false;

  StrokeExtent extent;
  if (parameters.scaleMode == InkCandidateParameters::WhenNeeded) {
    for (const Piece& piece : pieces_) extent += StrokeExtent(pointsOf(piece));
  }
  u8 noBox;
  lattice.nodeBox(ctx, node, &noBox, &extent.box);
  const InkMapping mapping(parameters, extent, line_);
  reference_ = mapping.reference();
  clearPointSequenceList(fitted_);
  for (const Keyed& piece : order_) {
    if (!mapping.append(ctx, pointsOf(pieces_[piece.index]), fitted_)) return false;
  }
  return fitted_.count() <= strokeLimit || joinClosestStrokes(ctx, strokeLimit);
}

/// By the place in the input that each begins at: filters may have moved strokes.
bool NodeInk::orderPieces(Context& ctx) {
  order_.clear();
  if (!order_.reserve(ctx, pieces_.size())) return false;
  for (u32 i = 0; i < pieces_.size(); i++) {
    const Piece& piece = pieces_[i];
    if (piece.first == piece.end) continue;
    const SourcePosition* source = pieces_.size() > 1 ? view_.sourcePosition(ctx, piece.stroke, piece.first) : nullptr;
    // Group outweighs input, and input outweighs point. Pieces without a known source get key 0,
    // and equal keys fall back to the lattice's order through the index.
    const i64 key = source ? (i64(i16(source->group)) << 32) + (i64(i16(source->input)) << 16) + i16(source->point) : 0;
    order_.appendReserved({key, i});
  }
  std::sort(order_.begin(), order_.end());
  return true;
}

/// Only the widest gaps stay ends of strokes.
bool NodeInk::joinClosestStrokes(Context& ctx, u32 limit) {
  Array<u32, GrowBySteps<8>>& ends = fitted_.ends;
  if (!order_.resizeForOverwrite(ctx, ends.count() - 1)) return false;
  for (u32 i = 0; i < order_.count(); i++) {
    const Point<i16> last = fitted_.points[ends[i] - 1], next = fitted_.points[ends[i]];
    const i64 dx = next.x - last.x, dy = next.y - last.y;
    // Negated, so that the widest gap sorts first. The end is stored along with it because the
    // loop below overwrites `ends`.
    order_[i] = {-(dx * dx + dy * dy), ends[i]};
  }
  std::sort(order_.begin(), order_.end());
  // Keeps `limit` - 1 gaps and then the end of all points, so `limit` must be at least 1. Ends 5,
  // 9, 14 with limit 2 and the wider gap after 5 become 5, 14.
  for (u32 i = 0; i + 1 < limit; i++) ends[i] = order_[i].index;
  ends[limit - 1] = fitted_.points.count();
  ends.truncate(limit);
  std::sort(ends.begin(), ends.end());
  return true;
}

// Stops at the first piece that cannot be inserted; `out` then keeps those before it.
bool NodeInk::copyPieces(Context& ctx, WideSequenceList& out) const {
  clearWideSequenceList(out);
  return std::ranges::all_of(
      pieces_, [&](const Piece& piece) { return insertWideSequence(ctx, out, out.count(), pointsOf(piece)); });
}

}  // namespace tavorine
