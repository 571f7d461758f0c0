// DecoderWorkspace: a snapshot of the lattice of one run, which outlives the lattice. It keeps which node each
// hypothesis stands on, and of each node its input, its size and the labels that it may be. With these the next run
// recognises the nodes that it has seen before (change_analysis.h) and is spared reading them again.
#pragma once

#include "core/array.h"
#include "core/maths/numbers.h"
#include "core/object/class_kit.h"
#include "families/hypothesis_lattice.h"
#include "families/processed_ink_view.h"

namespace tavorine {

struct SnapshotHypothesis {
  i32 position;
  u16 index;       ///< at its position
  u32 node;        ///< may be NoNode
  i32 nextOfNode;  ///< the next hypothesis that stands on the same node; -1: none
};

/// In line heights, from the baseline, where the line is known.
struct NodeBox {
  f32 x = 0, y = 0, width = 0, height = 0;
};

struct SnapshotNode {
  u32 refCount = 0;          ///< hypotheses that stand on it
  i32 firstHypothesis = -1;  ///< the one that was added last
  u32 firstInkItem = 0, inkItemCount = 0;
  NodeBox box;
};

struct CandidateItem {
  Label label;
  bool excluded;       ///< the last result has read this ink as something else
  Cost cost;           ///< without that of a shape
  f32 valueA, valueB;  ///< the answers of getLabelProbability and getRankedLabelScore
};

struct NodeCandidates {
  static constexpr u32 MostItems = 150;
  std::span<CandidateItem> items;   ///< the best first
  Cost extraCost = CostImpossible;  ///< of the gap label
  bool extraClosed = true;          ///< until a word has read a gap here
  i32 wordRefs[3] = {};             ///< words of the result that lie over this node; 0: none

  /// Null when there is none.
  CandidateItem* find(Label) const;
  /// Counts only the items that are not excluded.
  const CandidateItem* offered(u32 rank) const;
};

class DecoderWorkspace final : public Object {
 public:
  static constexpr u32 typeId = TypeId::DecoderWorkspace;

  bool init(Context&) { return true; }
  /// Storage, labels and margin stay.
  void resetWorkspace();
  /// Leaves candidates and matches as they are. After a failure the snapshot must be reset.
  bool captureLattice(Context&, HypothesisLattice&, ProcessedInkView);

  // ---- the lattice ----

  i32 positionCount() const { return positionStarts.empty() ? 0 : i32(positionStarts.count() - 1); }
  /// Those of the positions from `first` to `last`, which must exist.
  std::span<const SnapshotHypothesis> hypothesesAt(i32 first, i32 last) const {
    return {hypotheses.data() + positionStarts[u32(first)], hypotheses.data() + positionStarts[u32(last) + 1]};
  }
  std::span<const SnapshotHypothesis> hypothesesAt(i32 position) const { return hypothesesAt(position, position); }
  /// NoNode also for a hypothesis that there is not.
  u32 nodeOf(i32 position, u32 hypothesis) const;
  std::span<const ResultItem> inkOf(u32 node) const {
    return inkItemPool.all().subspan(nodes[node].firstInkItem, nodes[node].inkItemCount);
  }

  // ---- candidates ----

  /// The node of `matchedWorkspace` with the same ink, or NoNode.
  u32 matchOf(u32 node) const { return node < nodeMatch.count() ? nodeMatch[node] : NoNode; }
  /// What the matched workspace knows about the ink of a hypothesis. Null: it is new.
  const NodeCandidates* lookupCandidates(i32 position, u32 hypothesis) const;
  /// Notes that a word of the result lies over a hypothesis and has read `label` there, or has passed it by. The first
  /// word over a node excludes all labels that it has not read; later ones can only offer more.
  void recordCommittedLabel(i32 position, u32 hypothesis, i32 word, bool passedBy, Label);
  void clearExclusions();

  Array<u32> positionStarts;  ///< into `hypotheses`, with one more for the end
  Array<SnapshotHypothesis> hypotheses;
  Array<SnapshotNode> nodes;
  Array<ResultItem> inkItemPool;

  Array<NodeCandidates> candidates;  ///< by node; filled when the result is committed
  Array<CandidateItem> candidatePool;
  Label separatorLabel = LabelNone, labelHyphen = LabelNone, labelSoftHyphen = LabelNone;
  i32 spanMargin = 0;  ///< positions that one hypothesis can cover

  Array<u32> nodeMatch;
  DecoderWorkspace* matchedWorkspace = nullptr;
  i32 unchangedPositions = -1;  ///< leading positions that are as in the matched workspace; -1 before a match

 private:
  bool captureHypotheses(Context&, HypothesisLattice&);
  bool captureInk(Context&, HypothesisLattice&, u32 node);
};

}  // namespace tavorine
