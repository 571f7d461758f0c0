/*
 * Grows a tree of words, from single words or from another tree, with findOrAddChild making each
 * step. A node's number is its place in nodes_. The root is nobody's child, so 0 can serve as the
 * sign of failure.
 */
#include "linguistic/grammar/automaton_builder.h"

namespace tavorine {

u32 AutomatonBuilder::findOrAddChild(Context& ctx, u32 parent, Label label) {
  const auto& map = statics<HostStringMap>(ctx);
  const u32 key[2] = {parent, label};
  u8 isNew = 0;
  HostStringMap::Entry* entry = map.findOrInsert(ctx, children_.get(), key, sizeof key, &isNew);
  if (!entry) return 0;
  if (!isNew) return u32(map.getValue(ctx, entry));
  // An entry without a node keeps the value 0 and stays unusable: whoever added it gives the whole tree up.
  if (!nodes_.append(ctx, {parent, label, false})) return 0;
  map.setValue(ctx, entry, nodes_.count() - 1);
  return nodes_.count() - 1;
}

bool AutomatonBuilder::addWord(Context& ctx, std::span<const Label> word) {
  u32 node = 0;
  for (Label label : word) {
    node = findOrAddChild(ctx, node, label);
    if (node == 0) return false;
  }
  // For an empty word this is the root.
  nodes_[node].isFinal = true;
  return true;
}

bool AutomatonBuilder::merge(Context& ctx, const AutomatonBuilder& other) {
  Array<u32> ours;
  if (!ours.resize(ctx, other.nodes_.count())) return false;
  // Parents come first, so the parent's number in this tree is already known. Merging "ac" into a
  // tree of "ab" maps a to node 1 and makes c node 3.
  for (u32 i = 1; i < other.nodes_.count(); i++) {
    const Node& node = other.nodes_[i];
    ours[i] = findOrAddChild(ctx, ours[node.parent], node.label);
    if (ours[i] == 0) return false;
    nodes_[ours[i]].isFinal |= node.isFinal;
  }
  return true;
}

}  // namespace tavorine
