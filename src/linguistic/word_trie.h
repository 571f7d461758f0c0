// WordTrie: words as they are collected, for a lexicon or a large choice in a grammar: a tree in which they share their
// beginnings. A hash table finds a node's child, so that long alphabets cost no more than short ones.
#pragma once

#include "core/number_table.h"
#include "linguistic/embeddable.h"
#include "linguistic/lexicon/packed_graph.h"

namespace tavorine {

class WordTrie final : public Embeddable {
 public:
  static constexpr u32 typeId = TypeId::WordTrie;
  using Self = WordTrie;

  struct Node {
    u32 parent = 0, firstChild = 0, nextSibling = 0;  ///< 0, the root, stands for none
    Label label = LabelNone;
    u16 childCount = 0;
    bool isWord = false;
    u8 level = 0, wordClass = 0;
  };

  struct Statistics {
    u32 nodeCount, levelCount, widestLevel, mostChildren;
    u32 largestOffset;  ///< from a node to its children, level by level
    u32 wordCount;
  };

  bool init(Context& ctx) { return nodes_.append(ctx, {}) && reserve(ctx, 0); }

  /// The node where the word ends, made when it is missing; 0 without memory. It is for the caller to say that it is a
  /// word.
  u32 add(Context&, std::span<const Label> word);
  /// Takes in the words of another one, without their values.
  bool merge(Context&, const WordTrie& other);

  /// Room for as many more nodes.
  bool reserve(Context&, u32 more);
  /// The node's child with that label. There must be room, in case it is new.
  u32 childOf(u32 parent, Label);
  /// The same, making room; 0 without memory.
  u32 insertTrieChild(Context& ctx, u32 parent, Label label) { return reserve(ctx, 1) ? childOf(parent, label) : 0; }
  /// 0 when there is none.
  u32 findTrieChild(Context&, u32 parent, Label);

  /// Parents come before their children.
  u32 nodeCount() const { return nodes_.count(); }
  Node& operator[](u32 node) { return nodes_[node]; }
  const Node& operator[](u32 node) const { return nodes_[node]; }
  /// All nodes level by level, siblings by ascending label.
  bool listByLevel(Context&, Array<u32>& order) const;
  /// Both take that list.
  Statistics statistics(std::span<const u32> order) const;
  bool fill(Context&, std::span<const u32> order, PackedGraph&) const;

  /// Nodes are numbers. As a parent 0 is the root, as the result it means none. A word whose count is -1 ends with
  /// label 0.
  struct Statics {
    u32 (*insertTrieChild)(Context&, Self*, u32 parent, Label, u8* created);
    u32 (*addTrieWord)(Context&, Self*, const Label*, i32 count, u8* created);
    u32 (*findTrieChild)(Context&, Self*, u32 parent, Label);
    u32 (*findTrieWord)(Context&, Self*, const Label*, i32 count);
    i32 (*trieStatistics)(Context&, const Self*, Statistics*);
    i32 (*fillPackedGraph)(Context&, const Self*, PackedGraph*);
  };
  static const Statics statics;

 private:
  u32& slotOfChild(u32 parent, Label);
  static u64 hashOf(u32 parent, Label label) { return u64(parent) << 16 | label; }

  Array<Node> nodes_;
  NumberTable children_;
};

}  // namespace tavorine
