// Words made of labels, kept as a tree in which words share their beginnings. It knows all labels that occur, takes in
// other tries, and can turn itself into the chain of nodes from which a packed graph is written.
#pragma once

#include <span>

#include "core/array.h"

namespace tavorine {

struct TrieNode {
  static constexpr u16 EndOfWord = 0x8000;

  TrieNode* parent;
  TrieNode* nextSibling;  ///< children are in ascending order of their labels
  TrieNode* firstChild;
  Label label;
  u16 flags;  ///< `EndOfWord`; in the chain also the number of children
  u8 valueA, valueB;
};

/// Where an operation takes a node, null stands for the root.
class LabelTrie {
 public:
  /// How many values the trie keeps with each word: 0, 1 or 2.
  bool init(Context&, u8 layout);

  /// The node where the word ends, or null. The word begins below `node`.
  TrieNode* insertTrieWord(Context&, TrieNode* node, std::span<const Label> word, bool endOfWord, u8 valueA, u8 valueB);
  /// Takes in the words below the other trie's node. Words that are here already keep their values.
  bool mergeTrie(Context&, TrieNode* node, const LabelTrie& other, const TrieNode* otherNode);
  /// The label's place in the alphabet; a new label is added.
  bool addTrieLabel(Context&, Label, u16& position);

  u32 countTrieWords(const TrieNode* node) const;  ///< below the node
  /// The number of levels from the node downwards; for null the length of the longest word.
  u32 trieDepth(const TrieNode* node) const;

  /// Afterwards `nextSibling` leads through all nodes, level by level, and each label is its place in the alphabet. The
  /// tree is gone then: no other operation on nodes works. Gives the number of nodes, 0 on failure.
  u32 linearizeTrie(Context&);

  const TrieNode* root() const { return root_; }
  std::span<const Label> alphabet() const { return alphabet_; }
  u32 memorySize() const;

 private:
  static constexpr u32 PoolSize = 50, MaxLabels = 65520;
  using Pool = Array<TrieNode, GrowExactly>;  // never grows: nodes stay where they are

  TrieNode* takeNode(Context&);
  TrieNode* childFor(Context&, TrieNode* parent, Label, bool& isNew);
  void setValues(TrieNode&, u8 valueA, u8 valueB) const;

  Array<Label, GrowBySteps<20>> alphabet_;  ///< ascending
  Array<Pool> pools_;
  TrieNode* root_ = nullptr;
  u8 layout_ = 0;
  bool isChain_ = false;
};

}  // namespace tavorine
