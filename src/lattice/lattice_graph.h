// The records of a lattice: nodes, hypotheses by position, and the links between them. All lists lie in a few pools
// that keep their storage when the lattice is cleared, so that building one allocates next to nothing.
#pragma once

#include "families/hypothesis_lattice.h"

namespace tavorine {

/// A stretch of one of the pools.
struct PoolRange {
  u32 first = 0, count = 0;
};

/// The separators that were met before a node.
struct SeparatorInfo {
  bool lineBreakBefore = false, spaceBefore = false, noBreakSpaceBefore = false, softBreakBefore = false;
  f32 probability = 0;  ///< of the last space, 0 to 1
  PoolRange labels;     ///< in the order met

  bool anySpace() const { return spaceBefore || noBreakSpaceBefore; }
  bool any() const { return lineBreakBefore || anySpace() || softBreakBefore; }
};

struct LatticeNode {
  u16 group = 0, secondGroup = NoGroup;
  NodeKind kind = NodeKind::Item;
  u32 item = 0;
  PoolRange pieces;
  PoolRange segments;  ///< of a merged node: the nodes that it is made of
  u8 flags = 0;        ///< not 0: right to left
  bool noBox = true;
  Box box{};
  SeparatorInfo separators;
  bool delayed = false;  ///< moved back to where it belongs, like the dot of an i
  bool hidden = false;   ///< stands for a separator
  i8 displacement = 0;   ///< of a delayed node: its preferred position less its own

  bool isInk() const { return kind == NodeKind::Ink; }
};

struct LatticeHypothesis {
  u32 node = NoNode;
  u8 span = 0;
  bool alternative = false;  ///< lies only on paths that put a delayed node elsewhere than it prefers
  Label markTag = 0;
  i32 markValue = 0;
  i32 startKey = -1, endKey = -1;
  u32 firstList = 0;  ///< its predecessors, then its successors of each span
  u32 lastWalk = 0;   ///< the path query that was here last
};

/// Vertex keys: bits 5 to 30 hold the position, 1 to 4 an ordinal within it, and bit 0 marks an end.
constexpr i32 vertexKey(i32 position, u32 ordinal, bool isEnd) {
  return i32((u32(position) & 0x3ffffff) << 5 | (ordinal & 15) << 1 | u32(isEnd));
}
constexpr i32 positionOfVertexKey(i32 key) {
  return i32(u32(key) << 1) >> 6;
}

/// A hypothesis by its place; the start is {StartPosition, any}.
struct HypothesisAt {
  i32 position;
  u32 index;
};

class LatticeGraph {
 public:
  void clear();

  // ---- nodes ----

  Array<LatticeNode> nodes;  ///< first one for each position, then the merged ones
  Array<Piece> piecePool;
  Array<u32> segmentPool;
  Array<Label> separatorPool;

  /// For any index: what is no node is an item without a box.
  const LatticeNode& node(u32 index) const { return index < nodes.count() ? nodes[index] : noNode; }
  std::span<const Piece> piecesOf(const LatticeNode& node) const { return part(piecePool, node.pieces); }
  std::span<const u32> segmentsOf(const LatticeNode& node) const { return part(segmentPool, node.segments); }
  std::span<const Label> labelsOf(const SeparatorInfo& info) const { return part(separatorPool, info.labels); }
  Box boxOfPieces(const WideSequenceList& ink, const LatticeNode& node) const;

  // ---- hypotheses ----

  /// An empty position for each node that there is now, and the start.
  bool makePositions(Context&, u8 spanClasses);
  i32 positionCount() const { return positionCount_; }
  u8 spanClasses() const { return spanClasses_; }

  /// Empty outside the lattice. Adding to a position moves its hypotheses.
  std::span<LatticeHypothesis> at(i32 position) {
    return u32(position) < u32(positionCount_) ? positions_[u32(position)].all() : std::span<LatticeHypothesis>();
  }
  std::span<const LatticeHypothesis> at(i32 position) const { return const_cast<LatticeGraph*>(this)->at(position); }
  bool has(HypothesisAt place) const { return place.index < at(place.position).size(); }
  /// For any place: what is no hypothesis has no node.
  const LatticeHypothesis& hypothesis(HypothesisAt place) const {
    return has(place) ? at(place.position)[place.index] : noHypothesis;
  }
  const LatticeNode& nodeOf(HypothesisAt place) const { return node(hypothesis(place).node); }
  /// They stay with the first position that the hypothesis covers, whichever node is read there.
  const SeparatorInfo& separatorsOf(HypothesisAt place) const {
    return (has(place) ? nodes[u32(place.position - hypothesis(place).span)] : noNode).separators;
  }

  /// Without links, as the last one of its position. False also when the position can number no more.
  bool add(Context&, i32 position, const LatticeHypothesis&);
  /// With its links; those after it move down.
  void remove(HypothesisAt);

  // ---- links; making one moves the lists ----

  std::span<const u16> predecessors(HypothesisAt place) const {
    return has(place) ? links(hypothesis(place).firstList) : std::span<const u16>();
  }
  std::span<const u16> successors(HypothesisAt place, u32 span) const {
    if (span >= spanClasses_ || (place.position != StartPosition && !has(place))) return {};
    return links(successorList(place, span));
  }
  /// `to` follows the hypothesis of that index which ends right before it begins, or the start.
  bool link(Context&, u16 from, HypothesisAt to);

 private:
  struct LinkList {
    u32 first = 0;
    u16 count = 0, capacity = 0;
  };

  template <class T>
  static std::span<const T> part(const Array<T>& pool, PoolRange range) {
    return {pool.data() + range.first, range.count};
  }
  std::span<const u16> links(u32 list) const { return part(linkPool_, {lists_[list].first, lists_[list].count}); }
  u32 successorList(HypothesisAt place, u32 span) const {
    return (place.position == StartPosition ? 0 : hypothesis(place).firstList) + 1 + span;
  }
  bool addLists(Context& ctx) { return lists_.resize(ctx, u64(lists_.count()) + 1 + spanClasses_); }
  bool appendLink(Context&, u32 list, u16 index);
  /// Calls `change(list, entry)` for every entry that names this hypothesis in the lists of its neighbours.
  template <class Change>
  void changeLinksTo(HypothesisAt, const Change& change);

  static const LatticeNode noNode;
  static const LatticeHypothesis noHypothesis;

  i32 positionCount_ = 0;
  u8 spanClasses_ = 0;
  Array<Array<LatticeHypothesis>> positions_;  ///< those from `positionCount_` on are empty
  Array<LinkList> lists_;                      ///< the start's come first
  Array<u16> linkPool_;
};

}  // namespace tavorine
