#include "linguistic/word_trie.h"

#include <algorithm>

namespace tavorine {

bool WordTrie::reserve(Context& ctx, u32 more) {
  const u64 needed = u64(nodes_.count()) + more;
  return nodes_.reserve(ctx, needed) &&
         children_.reserve(ctx, needed, [&](u32 node) { return hashOf(nodes_[node].parent, nodes_[node].label); });
}

u32 WordTrie::childOf(u32 parent, Label label) {
  u32& child = children_.slotFor(
      hashOf(parent, label), [&](u32 node) { return nodes_[node].parent == parent && nodes_[node].label == label; });
  if (child == NumberTable::Free) {
    child = nodes_.count();
    Node& above = nodes_[parent];
    above.childCount++;
    nodes_.appendReserved({.parent = parent, .nextSibling = std::exchange(above.firstChild, child), .label = label});
  }
  return child;
}

u32 WordTrie::add(Context& ctx, std::span<const Label> word) {
  if (!reserve(ctx, u32(word.size()))) return 0;
  u32 node = 0;
  for (Label label : word) node = childOf(node, label);
  return node;
}

bool WordTrie::merge(Context& ctx, const WordTrie& other) {
  Array<u32> ours;  // by node of the other one
  if (!reserve(ctx, other.nodeCount()) || !ours.resize(ctx, other.nodeCount())) return false;
  for (u32 i = 1; i < other.nodeCount(); i++) {
    ours[i] = childOf(ours[other[i].parent], other[i].label);
    nodes_[ours[i]].isWord |= other[i].isWord;
  }
  return true;
}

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

}  // namespace tavorine
