// The last two stages: going along the lattice, every hypothesis is extended by each single node that may follow it,
// until it has as many as a character may; then the model prunes. Runs that hold the same ink in another order share
// one node, so that it is classified once.
#include <algorithm>

#include "core/number_table.h"
#include "lattice/lattice_builder.h"

namespace tavorine {
namespace {

// An empty `wanted` gives true, so a hypothesis that nothing follows is covered as far as its
// successors go. Neither list has to be sorted.
bool includesAll(std::span<const u16> list, std::span<const u16> wanted) {
  return std::ranges::all_of(wanted, [&](u16 index) { return std::ranges::find(list, index) != list.end(); });
}

// The order of the pieces counts. Runs with a delayed node therefore rely on collectSegments()
// having put them in order before they can share a node.
u64 hashOf(std::span<const Piece> pieces) {
  u64 hash = 0;
  for (const Piece& piece : pieces) {
    for (const u32 value : {piece.stroke, piece.first, piece.end}) hash = NumberTable::hashWith(hash, value);
  }
  return hash;
}

class NodeMerger {
 public:
  NodeMerger(Context& context, HypothesisModel& model, LatticeGraph& graph, bool acrossGroups)
      : ctx(context), model_(model), graph_(graph), acrossGroups_(acrossGroups) {}

  bool mergeAll();

 private:
  bool merge(HypothesisAt head, HypothesisAt tail);
  bool collectSegments(u32 headNode, u32 tailNode);
  bool collectPieces();
  u32* findNode();
  bool addNode(const LatticeNode& head, const LatticeNode& tail);
  LatticeHypothesis* findCovering(u32 node, HypothesisAt head, HypothesisAt tail);
  bool addHypothesis(const LatticeHypothesis&, HypothesisAt head, HypothesisAt tail);

  Context& ctx;
  HypothesisModel& model_;
  LatticeGraph& graph_;
  const bool acrossGroups_;
  NumberTable mergedNodes_;  ///< by their pieces
  // Of the run at hand:
  Array<u32> segments_;
  Array<PieceList> lists_;
  Array<Piece> pieces_;
};

bool NodeMerger::mergeAll() {
  // The positions have to go upwards: a merge puts its result at position + 1, where it becomes a
  // head in its turn. A+B made at position 1 is extended there to A+B+C at position 2.
  for (i32 position = 0; position + 1 < graph_.positionCount(); position++) {
    for (HypothesisAt head{position, 0}; graph_.has(head); head.index++) {
      // With spanClasses 3, heads of span 0 and 1 are extended to spans 1 and 2, and a head of
      // span 2 is left as it is.
      if (graph_.hypothesis(head).span + 1 >= graph_.spanClasses()) continue;
      // Span 0 picks the single nodes. The list is fetched anew each round because merge() adds
      // hypotheses and links to the graph.
      for (u32 i = 0; i < graph_.successors(head, 0).size(); i++) {
        if (!merge(head, {position + 1, graph_.successors(head, 0)[i]})) return false;
      }
    }
  }
  return true;
}

// False stops the whole build, so a pair that is merely not merged returns true.
bool NodeMerger::merge(HypothesisAt head, HypothesisAt tail) {
  const LatticeHypothesis first = graph_.hypothesis(head), last = graph_.hypothesis(tail);
  // Appending a node may move the others, so these references must not be used after addNode().
  const LatticeNode &headNode = graph_.nodes[first.node], &tailNode = graph_.nodes[last.node];
  if (!headNode.isInk() || !tailNode.isInk() || (!acrossGroups_ && headNode.group != tailNode.group)) return true;
  if (!collectSegments(first.node, last.node) || !collectPieces()) return false;
  if (pieces_.empty()) return true;

  const bool alternative = first.alternative || last.alternative;
  u32* const node = findNode();
  if (!node) return false;
  // The slot takes the index that the new node is about to get, so it is filled before addNode()
  // appends.
  if (*node == NumberTable::Free) {
    *node = graph_.nodes.count();
    if (!addNode(headNode, tailNode)) return false;
  } else if (LatticeHypothesis* covering = findCovering(*node, head, tail)) {
    // The same path was there already. It stays an alternative only if both ways of making it are
    // alternatives.
    covering->alternative = covering->alternative && alternative;
    return true;
  }
  // A node that was found but not covered gets one more hypothesis here. The tail is a single
  // node, so the span grows by exactly one.
  return addHypothesis({.node = *node,
                        .span = u8(first.span + 1),
                        .alternative = alternative,
                        .startKey = first.startKey,
                        .endKey = last.endKey},
                       head, tail);
}

// With a delayed one among them they go back into the order of writing.
bool NodeMerger::collectSegments(u32 headNode, u32 tailNode) {
  // A single node has no segment list and stands for itself; a merged one brings the single nodes
  // it was made of.
  const std::span<const u32> merged = graph_.segmentsOf(graph_.nodes[headNode]);
  if (!segments_.assign(ctx, merged.empty() ? std::span<const u32>(&headNode, 1) : merged) ||
      !segments_.append(ctx, tailNode)) {
    return false;
  }
  if (std::ranges::any_of(segments_, [&](u32 node) { return graph_.nodes[node].delayed; })) {
    // A dot with stroke 1, placed after strokes 0 and 2, moves between them: 0, 1, 2. A run that
    // took the dot earlier ends in the same order, so findNode() can match the two.
    std::ranges::sort(segments_, {}, [&](u32 node) {
      const Piece& piece = graph_.piecesOf(graph_.nodes[node]).front();
      return std::pair(piece.stroke, piece.first);
    });
  }
  return true;
}

// A model that does not put pieces together writes none.
bool NodeMerger::collectPieces() {
  if (!lists_.resize(ctx, segments_.count())) return false;
  for (u32 i = 0; i < segments_.count(); i++) {
    const LatticeNode& segment = graph_.nodes[segments_[i]];
    lists_[i] = {graph_.piecesOf(segment), segment.delayed};
  }
  const SegmentPath path{lists_.data(), lists_.count()};
  const u32 count = model_.pathPieceCount(ctx, path);
  pieces_.clear();
  for (u32 i = 0; i < count; i++) {
    // Cleared each time, so that a piece which the model leaves unwritten counts as empty and is
    // dropped below.
    Piece piece{};
    model_.pathPiece(ctx, path, i, &piece);
    if (piece.first < piece.end && !pieces_.append(ctx, piece)) return false;
  }
  return true;
}

/// Where the number of the merged node with these pieces is kept, or is to go. Null: no memory.
u32* NodeMerger::findNode() {
  const auto piecesOf = [this](u32 node) { return graph_.piecesOf(graph_.nodes[node]); };
  // The nodes beyond the first positionCount() are the merged ones. With 10 positions and 13 nodes
  // there are 3, and room is made for 4.
  const u64 mergedCount = graph_.nodes.count() - u32(graph_.positionCount());
  // Room is made before the lookup, since the caller writes through the returned pointer and a
  // growing table could move its slots.
  if (!mergedNodes_.reserve(ctx, mergedCount + 1, [&](u32 node) { return hashOf(piecesOf(node)); })) return nullptr;
  return &mergedNodes_.slotFor(hashOf(pieces_), [&](u32 node) { return std::ranges::equal(piecesOf(node), pieces_); });
}

bool NodeMerger::addNode(const LatticeNode& head, const LatticeNode& tail) {
  // Both ranges begin at the present ends of the pools, so this has to come before the appending.
  // A head of group 2 and a tail of group 3 give group 2 and secondGroup 3. The box is filled in
  // by mergeNodes() at the end.
  const LatticeNode node{.group = head.group,
                         .secondGroup = tail.group != head.group ? tail.group : NoGroup,
                         .kind = NodeKind::Ink,
                         .pieces = {graph_.piecePool.count(), pieces_.count()},
                         .segments = {graph_.segmentPool.count(), segments_.count()},
                         .flags = head.flags ? u8(1) : tail.flags,
                         .noBox = false};
  return graph_.piecePool.appendAll(ctx, pieces_) && graph_.segmentPool.appendAll(ctx, segments_) &&
         graph_.nodes.append(ctx, node);
}

/// A hypothesis of the node that already offers every path that the new one would.
LatticeHypothesis* NodeMerger::findCovering(u32 node, HypothesisAt head, HypothesisAt tail) {
  // Sharing the node is not enough, as paths would be lost. A hypothesis with predecessors {0, 1}
  // covers a head with {1} but not one with {1, 2}, and the same holds for the successors of the
  // tail.
  for (HypothesisAt other{tail.position, 0}; graph_.has(other); other.index++) {
    if (graph_.hypothesis(other).node == node && includesAll(graph_.predecessors(other), graph_.predecessors(head)) &&
        includesAll(graph_.successors(other, 0), graph_.successors(tail, 0))) {
      return &graph_.at(other.position)[other.index];
    }
  }
  return nullptr;
}

bool NodeMerger::addHypothesis(const LatticeHypothesis& hypothesis, HypothesisAt head, HypothesisAt tail) {
  const HypothesisAt merged{tail.position, u32(graph_.at(tail.position).size())};
  if (!graph_.add(ctx, merged.position, hypothesis)) return false;
  for (u32 i = 0; i < graph_.predecessors(head).size(); i++) {
    if (!graph_.link(ctx, graph_.predecessors(head)[i], merged)) return false;
  }
  // Links to single nodes are enough. Longer runs that begin after the tail are made later, and
  // they take over the predecessors of their head, this hypothesis among them.
  for (u32 i = 0; i < graph_.successors(tail, 0).size(); i++) {
    if (!graph_.link(ctx, u16(merged.index), {tail.position + 1, graph_.successors(tail, 0)[i]})) return false;
  }
  return true;
}

}  // namespace

bool mergeNodes(Context& ctx, const LatticeParameters& parameters, const LatticeSources& sources, LatticeGraph& graph) {
  const WideSequenceList& ink = *sources.view.ink(ctx);
  if (!NodeMerger(ctx, *sources.model, graph, parameters.mergeAcrossGroups != 0).mergeAll()) return false;
  for (LatticeNode& node : graph.nodes) {
    if (node.isInk()) node.box = graph.boxOfPieces(ink, node);
  }
  return true;
}

void pruneHypotheses(Context& ctx, HypothesisModel& model, LatticeGraph& graph) {
  for (i32 position = 0; position < graph.positionCount(); position++) {
    // Backwards, so that a removal can only shift hypotheses that have been judged already.
    for (u32 index = u32(graph.at(position).size()); index-- > 0;) {
      if (model.exceedsCostLimit(ctx, position, index)) graph.remove({position, index});
    }
  }
}

}  // namespace tavorine
