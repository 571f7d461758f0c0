// The nodes of an expression that have several children: one after the other, or one of them.
#pragma once

#include "linguistic/grammar/nodes/regex_node.h"

namespace tavorine {

class RegexListNode : public RegexNode {
 public:
  static constexpr u32 typeId = TypeId::RegexListNode;
  using Arguments = void(RegexNode* first, RegexNode* second);

  /// Takes both over when it succeeds.
  bool init(Context&, RegexNode* first, RegexNode* second);
  /// The node as a list; null when it is none.
  static RegexListNode* of(RegexNode&);

  std::span<RegexTree> children() { return children_; }
  /// Moves a tree to the end of the list. After a failure it is where it was.
  bool adopt(Context&, RegexTree& child);
  /// After children were changed.
  void measureHeight();

  bool hasOnlyStrings(Context&);

  /// Takes the child over when it succeeds.
  bool appendChild(Context&, RegexNode* child);
  /// The children that are removed are the caller's now, and the items the list's. Without items their places stay
  /// empty, and must be dropped before the list is used.
  bool spliceChildren(Context&, u32 position, u32 removeCount, RegexNode* const* items, u32 itemCount);
  void dropNullChildren(Context&);

  struct Statics {
    i32 (*appendChild)(Context&, RegexListNode*, RegexNode*);
    i32 (*spliceChildren)(Context&, RegexListNode*, u32 position, u32 removeCount, RegexNode* const* items, u32 count);
    void (*dropNullChildren)(Context&, RegexListNode*);
  };
  static const Statics statics;

 protected:
  Array<RegexTree> children_;
};

class RegexSequenceNode final : public RegexListNode {
 public:
  static constexpr u32 typeId = TypeId::RegexSequenceNode;

  /// Puts the children of another sequence in the place of one child. A failure changes neither.
  bool takeIn(Context&, u32 place, RegexSequenceNode& other);

  bool expand(Context&, const NodeExpansion&, bool repeat);
  bool enterStrings(Context&, AutomatonBuilder*, u32 fromNode, StringEnd, void* user);
  static const Methods table;
};

class RegexAlternationNode final : public RegexListNode {
 public:
  static constexpr u32 typeId = TypeId::RegexAlternationNode;
  /// A longer list no longer compares each new text with all others. Its texts go into a trie when it is expanded.
  static constexpr u32 FewChildren = 32;

  /// Takes what is new of the tree.
  bool addAlternative(Context&, RegexTree& other);
  /// Puts the children of another alternation in the place of one child. A failure changes neither.
  bool takeIn(Context&, u32 place, RegexAlternationNode& other);
  /// The same for a tree that is a weight over `other`; that weight stays over the children that have none.
  bool takeInWeighted(Context&, u32 place, RegexTree& weighted, RegexAlternationNode& other);

  bool expand(Context&, const NodeExpansion&, bool repeat);
  bool enterStrings(Context&, AutomatonBuilder*, u32 fromNode, StringEnd, void* user);
  static const Methods table;

 private:
  /// Makes a list with room enough the node's own, followed by its present children but one.
  void putBehind(Array<RegexTree> list, u32 heightAboveList, u32 droppedPlace);

  u32 weightedAtFront_ = 0;  ///< so many children are known to have a weight
};

}  // namespace tavorine
