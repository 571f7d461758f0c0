/*
 * Keeps the links of a lattice in both directions: a hypothesis owns a row of lists in `lists_`,
 * whose entries lie in `linkPool_` and are indices within a position. `makePositions` comes first,
 * since it fixes how many lists a hypothesis gets and makes those of the start. Then `add` and
 * `link` fill the graph, and `remove` renumbers the links around the gap it leaves. `clear` has to
 * come before another lattice is built.
 */
#include "lattice/lattice_graph.h"

#include <algorithm>

namespace tavorine {

constinit const LatticeNode LatticeGraph::noNode{};
constinit const LatticeHypothesis LatticeGraph::noHypothesis{};

void LatticeGraph::clear() {
  nodes.clear();
  piecePool.clear();
  segmentPool.clear();
  separatorPool.clear();
  // The outer array keeps its size, so that the storage of each position lives on and a smaller
  // lattice finds the positions beyond its end empty.
  for (Array<LatticeHypothesis>& hypotheses : positions_) hypotheses.clear();
  positionCount_ = 0;
  spanClasses_ = 0;
  lists_.clear();
  linkPool_.clear();
}

// The node must have at least one piece, which is why the makers of ink nodes drop empty ones
// before they ask for a box.
Box LatticeGraph::boxOfPieces(const WideSequenceList& ink, const LatticeNode& node) const {
  const std::span<const Piece> pieces = piecesOf(node);
  Box box = boxOfPiece(ink, pieces.front());
  for (const Piece& piece : pieces.subspan(1)) unionBox(box, boxOfPiece(ink, piece));
  return box;
}

bool LatticeGraph::makePositions(Context& ctx, u8 spanClasses) {
  if (positions_.count() < nodes.count() && !positions_.resize(ctx, nodes.count())) return false;
  positionCount_ = i32(nodes.count());
  // Must be set before `addLists`, which makes 1 + `spanClasses_` lists. With 5 classes the start
  // gets lists 0 to 5 and the first hypothesis 6 to 11, with its successors of span 2 in list 9.
  spanClasses_ = spanClasses;
  return addLists(ctx);
}

bool LatticeGraph::add(Context& ctx, i32 position, const LatticeHypothesis& hypothesis) {
  Array<LatticeHypothesis>& hypotheses = positions_[u32(position)];
  if (hypotheses.count() == StartHypothesis) return ctx.fail(ErrorCountLimitExceeded, u32(position));
  const u32 firstList = lists_.count();
  if (!hypotheses.reserve(ctx, spanClasses_) || !addLists(ctx) || !hypotheses.append(ctx, hypothesis)) return false;
  hypotheses.last().firstList = firstList;
  return true;
}

bool LatticeGraph::link(Context& ctx, u16 from, HypothesisAt to) {
  const LatticeHypothesis& target = hypothesis(to);
  // A target at position 6 with span 2 covers 4 to 6, so what it follows ends at 6 - 2 - 1 = 3.
  return appendLink(ctx, target.firstList, from) &&
         appendLink(ctx, successorList({to.position - target.span - 1, from}, target.span), u16(to.index));
}

// A full list moves to the end of the pool with twice the room; what it leaves behind is lost until `clear`.
bool LatticeGraph::appendLink(Context& ctx, u32 listIndex, u16 index) {
  LinkList& list = lists_[listIndex];
  if (list.count == list.capacity) {
    const u32 first = linkPool_.count(), capacity = std::clamp<u32>(2u * list.capacity, 4, UINT16_MAX);
    if (!linkPool_.resizeForOverwrite(ctx, u64(first) + capacity)) return false;
    std::copy_n(linkPool_.data() + list.first, list.count, linkPool_.data() + first);
    list.first = first;
    list.capacity = u16(capacity);
  }
  linkPool_[list.first + list.count++] = index;
  return true;
}

template <class Change>
void LatticeGraph::changeLinksTo(HypothesisAt place, const Change& change) {
  const auto changeIn = [&](u32 listIndex) {
    LinkList& list = lists_[listIndex];
    u16* first = linkPool_.data() + list.first;
    u16* entry = std::find(first, first + list.count, place.index);
    if (entry != first + list.count) change(list, entry);
  };
  const u8 ownSpan = hypothesis(place).span;
  // The lists changed here belong to the neighbours and not to this hypothesis, so the spans being
  // walked stay as they are.
  for (u16 before : predecessors(place)) changeIn(successorList({place.position - ownSpan - 1, before}, ownSpan));
  for (u8 span = 0; span < spanClasses_; span++) {
    for (u16 after : successors(place, span)) changeIn(hypothesis({place.position + 1 + span, after}).firstList);
  }
}

void LatticeGraph::remove(HypothesisAt place) {
  Array<LatticeHypothesis>& hypotheses = positions_[u32(place.position)];
  // Upwards, so that the index looked for is not yet shared with one that was moved down: after 3
  // became 2, 4 can become 3.
  for (u32 later = place.index + 1; later < hypotheses.count(); later++) {
    changeLinksTo({place.position, later}, [](LinkList&, u16* entry) { --*entry; });
  }
  // A list may now hold the removed index twice, once for the hypothesis that takes its place.
  // Both entries are equal, so it does not matter which one goes.
  changeLinksTo(place, [&](LinkList& list, u16* entry) {
    std::copy(entry + 1, linkPool_.data() + list.first + list.count, entry);
    list.count--;
  });
  // Last, because the search for links still needs the span and the lists of the hypotheses at
  // their old places.
  hypotheses.remove(place.index);
}

}  // namespace tavorine
