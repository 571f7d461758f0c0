/*
 * Collects words in a tree of numbered nodes and lays it out for a packed graph. `nodes_` holds
 * the tree, and `children_` finds a node by its parent and label; both grow together in `reserve`,
 * which has to come before `childOf`. For output, `listByLevel` makes an order in which the
 * children of a node are adjacent, and `statistics` and `fill` derive positions from that order
 * alone.
 */
#include "linguistic/word_trie.h"

#include <algorithm>

namespace tavorine {

// The sum is taken in 64 bits so that it cannot wrap. The table holds only node numbers, so it
// gets a function that works out a node's hash again.
bool WordTrie::reserve(Context& ctx, u32 more) {
  const u64 needed = u64(nodes_.count()) + more;
  return nodes_.reserve(ctx, needed) &&
         children_.reserve(ctx, needed, [&](u32 node) { return hashOf(nodes_[node].parent, nodes_[node].label); });
}

// Gives the entry of the existing child, or a free one that `childOf` can fill in directly.
inline u32& WordTrie::slotOfChild(u32 parent, Label label) {
  return children_.slotFor(hashOf(parent, label),
                           [&](u32 node) { return nodes_[node].parent == parent && nodes_[node].label == label; });
}

u32 WordTrie::findTrieChild(Context&, u32 parent, Label label) {
  const u32 child = slotOfChild(parent, label);
  return child == NumberTable::Free ? 0 : child;
}

// A new node goes in front of its siblings: if the parent's first child was 3 and the new node is
// 7, `firstChild` becomes 7 and its `nextSibling` 3. Siblings are therefore unsorted until
// `listByLevel`.
u32 WordTrie::childOf(u32 parent, Label label) {
  u32& child = slotOfChild(parent, label);
  if (child == NumberTable::Free) {
    child = nodes_.count();
    Node& above = nodes_[parent];
    above.childCount++;
    nodes_.appendReserved({.parent = parent, .nextSibling = std::exchange(above.firstChild, child), .label = label});
  }
  return child;
}

// Reserves for the worst case, in which no beginning is shared. An empty word ends at the root and
// so also gives 0.
u32 WordTrie::add(Context& ctx, std::span<const Label> word) {
  if (!reserve(ctx, u32(word.size()))) return 0;
  u32 node = 0;
  for (Label label : word) node = childOf(node, label);
  return node;
}

bool WordTrie::merge(Context& ctx, const WordTrie& other) {
  Array<u32> ours;  // by node of the other one
  if (!reserve(ctx, other.nodeCount()) || !ours.resize(ctx, other.nodeCount())) return false;
  // Parents have lower numbers than their children, so `ours` already knows the parent when a
  // node's turn comes. Entry 0 stands for both roots.
  for (u32 i = 1; i < other.nodeCount(); i++) {
    ours[i] = childOf(ours[other[i].parent], other[i].label);
    nodes_[ours[i]].isWord |= other[i].isWord;
  }
  return true;
}

// `order` is result and queue at once: `i` reads nodes while `end` appends their children. Each
// group of siblings is sorted before it is read, so a root with children b and a gives root, a, b.
bool WordTrie::listByLevel(Context& ctx, Array<u32>& order) const {
  if (!order.resizeForOverwrite(ctx, nodes_.count())) return false;
  order[0] = 0;
  u32 end = 1;
  for (u32 i = 0; i < order.count(); i++) {
    const u32 first = end;
    for (u32 child = nodes_[order[i]].firstChild; child != 0; child = nodes_[child].nextSibling) order[end++] = child;
    std::sort(order.begin() + first, order.begin() + end,
              [&](u32 a, u32 b) { return nodes_[a].label < nodes_[b].label; });
  }
  return true;
}

// `nodeCount` runs ahead of `i` and is the position where the children of node `i` begin. For a
// root with two children it goes from 1 to 3; at `i` = 1 the second level starts, ends at 3 and is
// 2 wide. Offsets count for childless nodes too, since `fill` writes a position for them as well.
WordTrie::Statistics WordTrie::statistics(std::span<const u32> order) const {
  Statistics found = {};
  found.nodeCount = 1;
  for (u32 i = 0, levelEnd = 0; i < order.size(); i++) {
    if (i == levelEnd) {
      levelEnd = found.nodeCount;
      found.levelCount++;
      found.widestLevel = std::max(found.widestLevel, levelEnd - i);
    }
    const Node& node = nodes_[order[i]];
    found.largestOffset = std::max(found.largestOffset, found.nodeCount - i);
    found.mostChildren = std::max<u32>(found.mostChildren, node.childCount);
    found.wordCount += node.isWord;
    found.nodeCount += node.childCount;
  }
  return found;
}

// The graph must already have exactly as many nodes as the list. `next` is where a node's children
// begin: with two children under the root, node 0 gets 1 and node 1 gets 3.
bool WordTrie::fill(Context& ctx, std::span<const u32> order, PackedGraph& graph) const {
  if (graph.nodeCount() != order.size()) return ctx.fail(ErrorArgumentMismatch, &graph);
  for (u32 i = 0, next = 1; i < order.size(); i++) {
    const Node& node = nodes_[order[i]];
    graph.setNode(i, {next, node.label, node.isWord}, {node.level, node.wordClass});
    next += node.childCount;
  }
  return graph.finish(ctx);
}

// ---- tables ----

static std::span<const Label> wordAt(const Label* labels, i32 count) {
  // Other negative counts than -1 give an empty word.
  size_t length = size_t(std::max(count, 0));
  while (count == -1 && labels[length] != 0) length++;
  return {labels, length};
}

constinit const WordTrie::Statics WordTrie::statics = {
    .insertTrieChild = [](Context& ctx, Self* self, u32 parent, Label label, u8* created) -> u32 {
      const u32 before = self->nodeCount(), child = self->insertTrieChild(ctx, parent, label);
      if (created) *created = self->nodeCount() > before;
      return child;
    },
    .addTrieWord = [](Context& ctx, Self* self, const Label* labels, i32 count, u8* created) -> u32 {
      const u32 before = self->nodeCount(), last = self->add(ctx, wordAt(labels, count));
      // A result of 0 is no memory or an empty word, and the root must not be marked for either.
      if (last != 0) self->nodes_[last].isWord = true;
      if (created) *created = self->nodeCount() > before;
      return last;
    },
    .findTrieChild = slot<&Self::findTrieChild>,
    .findTrieWord = [](Context& ctx, Self* self, const Label* labels, i32 count) -> u32 {
      u32 node = 0;
      for (Label label : wordAt(labels, count)) {
        node = self->findTrieChild(ctx, node, label);
        // Has to stop here: 0 is also the root, and going on would match the rest of the word from
        // the beginning of the tree.
        if (node == 0) break;
      }
      return self->nodes_[node].isWord ? node : 0;
    },
    .trieStatistics = [](Context& ctx, const Self* self, Statistics* out) -> i32 {
      Array<u32> order;
      if (!self->listByLevel(ctx, order)) return 0;
      *out = self->statistics(order);
      return 1;
    },
    .fillPackedGraph = [](Context& ctx, const Self* self, PackedGraph* graph) -> i32 {
      Array<u32> order;
      return self->listByLevel(ctx, order) && self->fill(ctx, order, *graph);
    },
};

}  // namespace tavorine
