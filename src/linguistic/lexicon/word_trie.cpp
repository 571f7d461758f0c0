/*
 * Keeps the nodes in one array and finds a child by hashing its parent and label. Callers reserve
 * room first, then childOf finds or adds nodes, and listByLevel puts them in order at the end.
 */
#include "linguistic/lexicon/word_trie.h"

#include <algorithm>
#include <bit>

namespace tavorine {

u32& WordTrie::slotOf(u32 parent, Label label) {
  // The high half of the product is used, since its low bits would depend on the label alone.
  const u64 hash = (u64(parent) << 16 | label) * 0x9E3779B97F4A7C15;
  const u32 mask = table_.count() - 1;
  u32 place = u32(hash >> 32) & mask;
  while (table_[place] != 0 && (nodes_[table_[place]].parent != parent || nodes_[table_[place]].label != label)) {
    place = (place + 1) & mask;
  }
  return table_[place];
}

bool WordTrie::reserve(Context& ctx, u32 more) {
  const u64 needed = u64(nodes_.count()) + more;
  if (!nodes_.reserve(ctx, needed)) return false;
  // For 100 nodes this asks for 150 places and gets 256; the free ones end the search in slotOf.
  const u64 places = needed + needed / 2;
  if (places <= table_.count()) return true;
  Array<u32, GrowExactly> larger;
  if (!larger.assign(ctx, std::bit_ceil(places), 0)) return false;
  table_ = std::move(larger);
  for (u32 i = 1; i < nodes_.count(); i++) slotOf(nodes_[i].parent, nodes_[i].label) = i;
  return true;
}

u32 WordTrie::childOf(Context& ctx, u32 parent, Label label) {
  u32& slot = slotOf(parent, label);
  if (slot == 0) {
    slot = nodes_.count();
    Node& above = nodes_[parent];
    above.childCount++;
    // New children go to the front of the list, so siblings are unsorted until listByLevel.
    nodes_.append(ctx, {.parent = parent, .nextSibling = std::exchange(above.firstChild, slot), .label = label});
  }
  return slot;
}

bool WordTrie::listByLevel(Context& ctx, Array<u32>& order) const {
  if (!order.resizeForOverwrite(ctx, nodes_.count())) return false;
  order[0] = 0;
  u32 end = 1;
  // The order is its own queue: children are appended while earlier entries are still being
  // visited.
  for (u32 i = 0; i < order.count(); i++) {
    const u32 first = end;
    for (u32 child = nodes_[order[i]].firstChild; child != 0; child = nodes_[child].nextSibling) order[end++] = child;
    std::sort(order.begin() + first, order.begin() + end,
              [&](u32 a, u32 b) { return nodes_[a].label < nodes_[b].label; });
  }
  return true;
}

}  // namespace tavorine
