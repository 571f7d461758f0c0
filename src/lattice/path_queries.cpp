/*
 * Answers questions about the ink between two vertex keys by searching the built lattice for one
 * path of single nodes. The path stays in `path_`; from its nodes either a box is joined, or
 * ranges are collected in order of input and written out with neighbours joined. Where the start
 * lies after the end no path is sought, and the points beside the gap come from the nodes that
 * hold the keys. prepare() must have reserved the search stack once the graph has its positions. A
 * search writes its number into the hypotheses, so two queries on one graph must not run at the
 * same time.
 */
#include "lattice/path_queries.h"

#include <algorithm>
#include <array>

namespace tavorine {

// ---- paths ----

bool PathQueries::findPath(i32 startKey, i32 endKey) {
  // A new number makes the marks of all earlier searches stale, so none has to be reset.
  walk_++;
  path_.clear();
  for (HypothesisAt place{positionOfVertexKey(startKey), 0}; graph_.has(place); place.index++) {
    if (graph_.hypothesis(place).startKey == startKey && searchFrom(place, endKey)) return true;
  }
  return false;
}

bool PathQueries::searchFrom(HypothesisAt start, i32 endKey) {
  // True at the goal. What an earlier branch has passed leads nowhere.
  const auto enter = [&](HypothesisAt place) {
    // False has two meanings: the place was refused and not pushed, or it was pushed and is not
    // the goal yet. A hypothesis that ends beyond the goal is refused, since keys grow along a
    // path.
    LatticeHypothesis& hypothesis = graph_.at(place.position)[place.index];
    if (std::exchange(hypothesis.lastWalk, walk_) == walk_ || hypothesis.endKey > endKey) return false;
    // Each step goes one position further, so a path never needs more than the one entry per
    // position that prepare() reserved.
    path_.appendReserved({place, 0});
    return hypothesis.endKey == endKey;
  };
  if (enter(start)) return true;
  while (!path_.empty()) {
    Step& step = path_.last();
    const std::span<const u16> successors = graph_.successors(step.place, 0);
    // With every successor tried, the step is taken off and the search goes on with the next
    // successor of the one before.
    if (step.triedSuccessors == successors.size()) {
      path_.truncate(path_.count() - 1);
    } else if (enter({step.place.position + 1, successors[step.triedSuccessors++]})) {
      return true;
    }
  }
  return false;
}

bool PathQueries::boxBetween(i32 startKey, i32 endKey, Box& box) {
  if (!findPath(startKey, endKey)) return false;
  bool found = false;
  for (const Step& step : path_) {
    const LatticeNode& node = graph_.nodeOf(step.place);
    if (node.noBox) continue;
    // The first box replaces whatever the caller had in `box`; joining it with itself just after
    // changes nothing.
    if (!std::exchange(found, true)) box = node.box;
    unionBox(box, node.box);
  }
  return found;
}

// ---- ranges of input ----

void PathQueries::inkPointsBetween(Context& ctx, i32 startKey, i32 endKey, bool beforeInk, CallerItemBuffer& out) {
  if (startKey > endKey) return givePointsAtGap(ctx, startKey, endKey, beforeInk, out);
  ranges_.clear();
  const auto collect = [&](const Step& step) { return collectRanges(ctx, graph_.nodeOf(step.place)); };
  if (!findPath(startKey, endKey) || !std::ranges::all_of(path_, collect)) ranges_.clear();
  giveRanges(out);
}

bool PathQueries::nodeEndPoints(Context& ctx, u32 node, CallerItemBuffer& out) {
  ranges_.clear();
  // An unknown node number gives no ranges but still true; false means that a range could not be
  // stored.
  const bool collected = node >= graph_.nodes.count() || collectRanges(ctx, graph_.nodes[node]);
  if (!collected) ranges_.clear();
  giveRanges(out);
  return collected;
}

// Each goes into its place in the order of input, which is nearly always the last.
bool PathQueries::collectRanges(Context& ctx, const LatticeNode& node) {
  const auto orderOf = [](const InputRange& range) {
    const SourcePosition &a = *range.first, &b = *range.last;
    return std::array{i16(a.group), i16(a.input), i16(a.point), i16(b.group), i16(b.input), i16(b.point)};
  };
  const auto insert = [&](const InputRange& range) {
    // Goes back from the end past larger ranges only, so equal ones keep the order in which they
    // came.
    u32 at = ranges_.count();
    while (at > 0 && orderOf(ranges_[at - 1]) > orderOf(range)) at--;
    return ranges_.insert(ctx, at, range);
  };
  if (node.hidden) return true;
  if (!node.isInk()) {
    const SourcePosition* item = view_.unitSourcePosition(ctx, node.item);
    return insert({item, item, item});
  }
  return std::ranges::all_of(graph_.piecesOf(node), [&](const Piece& piece) {
    // An empty piece is skipped, as it has no last point and end - 1 would lie before its start.
    return piece.first == piece.end || insert({view_.sourcePosition(ctx, piece.stroke, piece.first),
                                               view_.recordedSourcePosition(ctx, piece.stroke, piece.end - 1),
                                               view_.sourcePosition(ctx, piece.stroke, piece.end - 1)});
  });
}

void PathQueries::giveRanges(CallerItemBuffer& out) {
  // The table has a record after `lastInTable` when the next range begins later in it.
  const auto continues = [](const InputRange& before, const InputRange& after) {
    // Ranges join when the later one begins at the very record where the earlier ends, or at the
    // one after it. Records 0 to 4 and 5 to 9 become one range; 0 to 4 and 6 to 9 stay two.
    return *after.first == *before.lastInTable ||
           (after.first > before.lastInTable && *after.first == before.lastInTable[1]);
  };
  const u32 room = out.items ? out.count : 0;
  out.count = 0;
  for (u32 i = 0; i < ranges_.count(); i++) {
    const bool begins = i == 0 || !continues(ranges_[i - 1], ranges_[i]);
    if (begins) out.count++;
    // Counting goes on when the room is used up, so the caller learns how many items are needed.
    if (out.count > room) continue;
    ResultItem& item = out.items[out.count - 1];
    if (begins) item.start = *ranges_[i].first;
    item.end = *ranges_[i].last;
  }
}

// ---- gaps ----

const LatticeNode* PathQueries::nodeWithKey(i32 LatticeHypothesis::*which, i32 key) const {
  for (const LatticeHypothesis& hypothesis : graph_.at(positionOfVertexKey(key))) {
    // Merged hypotheses share the keys of their first and last nodes, so only span 0 names a
    // single node.
    if (hypothesis.span == 0 && hypothesis.*which == key) return &graph_.nodes[hypothesis.node];
  }
  return nullptr;
}

const SourcePosition* PathQueries::firstPointOf(Context& ctx, const LatticeNode* node) const {
  if (!node) return nullptr;
  if (!node->isInk()) return view_.unitSourcePosition(ctx, node->item);
  const Piece& piece = graph_.piecesOf(*node).front();
  return view_.sourcePosition(ctx, piece.stroke, piece.first);
}

const SourcePosition* PathQueries::lastPointOf(Context& ctx, const LatticeNode* node) const {
  if (!node || !node->isInk()) return firstPointOf(ctx, node);
  const Piece& piece = graph_.piecesOf(*node).back();
  return view_.recordedSourcePosition(ctx, piece.stroke, piece.end - 1);
}

void PathQueries::givePointsAtGap(Context& ctx, i32 startKey, i32 endKey, bool beforeInk, CallerItemBuffer& out) const {
  constexpr auto start = &LatticeHypothesis::startKey, end = &LatticeHypothesis::endKey;
  const SourcePosition* after = firstPointOf(ctx, nodeWithKey(start, startKey));
  const SourcePosition* before = after;
  if (!after) {
    // No node starts at startKey, so a single point has to serve as both sides.
    before = beforeInk ? firstPointOf(ctx, nodeWithKey(start, endKey)) : lastPointOf(ctx, nodeWithKey(end, startKey));
    after = before;
  } else if (endKey != -1) {
    before = lastPointOf(ctx, nodeWithKey(end, endKey));
  }

  const u32 room = out.items ? out.count : 0;
  if (!before) {
    out.count = 0;
  } else if (before->group != after->group || after->input == before->input + 1) {
    // Within a group, inputs 4 and 5 are neighbours and give one item across the gap; inputs 4 and
    // 7 give two items of one point each.
    out.count = 1;
    if (room >= 1) out.items[0] = {*before, *after};
  } else {
    out.count = 2;
    // The count is set already, so a caller with too little room learns that two are needed and
    // gets no half answer.
    if (room < 2) return;
    out.items[0] = {*before, *before};
    out.items[1] = {*after, *after};
  }
}

}  // namespace tavorine
