#include "hypothesis_models/shared/inner_gaps.h"

#include "hypothesis_models/shared/cost_curves.h"

namespace tavorine {
namespace {

/// The boxes of a node's pieces. Those of the first ones, which is nearly always all, are measured only once.
class PieceBoxes {
 public:
  PieceBoxes(const WideSequenceList& ink, std::span<const Piece> pieces) : ink_(ink), pieces_(pieces) {
    for (size_t i = 0; i < std::min(pieces.size(), KeptCount); i++) kept_[i] = boxOfPiece(ink, pieces[i]);
  }
  Box operator[](size_t i) const { return i < KeptCount ? kept_[i] : boxOfPiece(ink_, pieces_[i]); }
  Box from(size_t first) const {
    Box box = (*this)[first];
    for (size_t i = first + 1; i < pieces_.size(); i++) unionBox(box, (*this)[i]);
    return box;
  }

 private:
  static constexpr size_t KeptCount = 32;
  const WideSequenceList& ink_;
  const std::span<const Piece> pieces_;
  Box kept_[KeptCount];
};

f32 heightWithSecondGroup(Context& ctx, const LatticeInk& attached, u32 node, const LineMetrics& line) {
  const u16 group = attached.lattice->nodeSecondGroup(ctx, node);
  const LineMetrics* second = group == NoGroup ? nullptr : attached.lineOf(ctx, *attached.view.segment(ctx, group));
  if (!second) return line.height;
  return std::max(line.baseline, second->baseline) -
         std::min(line.baseline - line.height, second->baseline - second->height);
}

}  // namespace

Cost innerGapCost(Context& ctx, const LatticeInk& attached, i32 position, u32 hypothesis, const InnerGapRules& rules) {
  HypothesisLattice& lattice = *attached.lattice;
  const u32 node = lattice.nodeOf(ctx, position, hypothesis);
  if (lattice.nodeKind(ctx, node) != NodeKind::Ink) return 0;
  const std::span<const Piece> pieces = lattice.nodePieces(ctx, node);
  if (pieces.size() <= 1) return 0;

  const InkSegment& group = attached.groupOfNode(ctx, node);
  if (rules.heedsGroups && group.inputGroupCode == InkGroupClass::Character) return 0;
  const LineMetrics* line = attached.lineOf(ctx, group);
  if (!line) return CostImpossible;
  const f32 height = rules.heedsGroups ? heightWithSecondGroup(ctx, attached, node, *line) : line->height;

  const PieceBoxes boxes(attached.ink(ctx), pieces);
  Box before = boxes[0];
  Cost sum = 0;
  for (size_t next = 1; next < pieces.size(); next++) {
    const Box after = boxes.from(next);
    f32 gap = after.minX - before.maxX;
    if (rules.bothSides) gap = std::max(gap, before.minX - after.maxX);
    addCost(sum, sigmoidCost(rules.centre, -rules.slope, gap / height));
    unionBox(before, boxes[next]);
  }
  return std::min(sum, rules.cap);
}

}  // namespace tavorine
