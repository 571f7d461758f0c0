/*
 * Keeps one node for each ink range, sorted, and finds it by binary search. Lookup and creation
 * share one search, which also tells where a missing node belongs, so an insertion never breaks
 * the order. Candidates keep pointers to the nodes: these survive later insertions, but not a
 * clearing.
 */
#include "results/store/word_positions.h"

#include <algorithm>
#include <tuple>

namespace tavorine {

// All four search slots lead to the same method. The initializers follow the order of the
// declaration.
constinit const LabelHelper632::Statics LabelHelper632::statics = {
    .clearWordPositions = slot<&LabelHelper632::clearWordPositions>,
    .findWordPosition = {slot<&LabelHelper632::findWordPosition>, slot<&LabelHelper632::findWordPosition>,
                         slot<&LabelHelper632::findWordPosition>, slot<&LabelHelper632::findWordPosition>},
    .wordPositionFor = slot<&LabelHelper632::wordPositionFor>,
};

// Destroys the nodes along with their words, so candidates whose segments point to them must not
// be read afterwards.
void LabelHelper632::clearWordPositions(Context&) {
  nodes_.clear();
}

WordPositionNode* LabelHelper632::find(i32 first, i32 last, u32& place) const {
  // The end of the range weighs more than its beginning. This also puts a separator in its place:
  // the space {7, 4} counts as (4, 7), after a word {0, 4} and before a word {7, 9}.
  const auto keyOf = [](const WordPositionNode* node) { return std::tuple(node->range.last, node->range.first); };
  const auto nodes = nodes_.all();
  const auto found = std::ranges::lower_bound(nodes, std::tuple(last, first), {}, keyOf);
  // Set whether or not the node exists. With {0, 3}, {2, 3} and {0, 5} stored, a search for {1, 3}
  // gives place 1 and null.
  place = u32(found - nodes.begin());
  // The bound is merely the first node that isn't smaller, so it has to be compared once more; the
  // end is tested first because there is no node to read there.
  return found != nodes.end() && keyOf(*found) == std::tuple(last, first) ? *found : nullptr;
}

bool LabelHelper632::findWordPosition(Context&, i32 first, i32 last, WordPositionNode** before, WordPositionNode** same,
                                      WordPositionNode** after) {
  u32 place;
  WordPositionNode* found = find(first, last, place);
  // A node that was found is itself at `place`, so its neighbour is one further on. For a missing
  // node, the one at `place` is already the neighbour.
  const u32 next = place + (found != nullptr);
  if (before) *before = place > 0 ? all()[place - 1] : nullptr;
  if (same) *same = found;
  if (after) *after = next < nodes_.count() ? all()[next] : nullptr;
  return found != nullptr;
}

WordPositionNode* LabelHelper632::wordPositionFor(Context& ctx, i32 first, i32 last) {
  u32 place;
  WordPositionNode* found = find(first, last, place);
  // Inserting at the place just found keeps the list sorted. A new node starts with its range and
  // no words.
  return found ? found : nodes_.insert(ctx, place, first, last);
}

}  // namespace tavorine
