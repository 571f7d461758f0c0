// Words as they are collected, for a lexicon or a large choice in a grammar: a tree in which they share their
// beginnings. A hash table finds a node's child, so that long alphabets cost no more than short ones.
#pragma once

#include "linguistic/number_table.h"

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

  /// The node where the word ends, made when it is missing; 0 without memory. It is for the caller to say that it is a
  /// word.
  u32 add(Context&, std::span<const Label> word);
  /// Takes in the words of another one, without their values.
  bool merge(Context&, const WordTrie& other);

  /// Room for as many more nodes.
  bool reserve(Context&, u32 more);
  /// The node's child with that label. There must be room, in case it is new.
  u32 childOf(u32 parent, Label);

  /// Parents come before their children.
  u32 nodeCount() const { return nodes_.count(); }
  Node& operator[](u32 node) { return nodes_[node]; }
  const Node& operator[](u32 node) const { return nodes_[node]; }
  /// All nodes level by level, siblings by ascending label.
  bool listByLevel(Context&, Array<u32>& order) const;

 private:
  static u64 hashOf(u32 parent, Label label) { return u64(parent) << 16 | label; }

  Array<Node> nodes_;
  NumberTable children_;
};

}  // namespace tavorine
