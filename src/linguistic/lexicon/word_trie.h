// Words as they are collected: a tree in which they share their beginnings. A hash table finds a node's child, so that
// long alphabets cost no more than short ones.
#pragma once

#include <span>

#include "core/array.h"

namespace tavorine {

class WordTrie {
 public:
  struct Node {
    u32 parent = 0, firstChild = 0, nextSibling = 0;  ///< 0, the root, stands for none
    Label label = LabelNone;
    u16 childCount = 0;
    bool isWord = false;
    u8 level = 0, wordClass = 0;
  };

  bool init(Context& ctx) { return nodes_.append(ctx, {}); }

  /// Room for as many more nodes.
  bool reserve(Context&, u32 more);
  /// The number of the node's child with that label. There must be room, in case it is new.
  u32 childOf(Context&, u32 parent, Label);

  u32 nodeCount() const { return nodes_.count(); }
  Node& operator[](u32 node) { return nodes_[node]; }
  const Node& operator[](u32 node) const { return nodes_[node]; }
  /// All nodes level by level, siblings by ascending label.
  bool listByLevel(Context&, Array<u32>& order) const;

 private:
  /// The child's place in the table, or the free one where it would be.
  u32& slotOf(u32 parent, Label);

  Array<Node> nodes_;
  Array<u32, GrowExactly> table_;  ///< a power of two; node numbers, and 0 in at least a third of the places
};

}  // namespace tavorine
