// The nodes of an expression that have one child: ? + * and a weight.
#pragma once

#include "linguistic/grammar/nodes/regex_node.h"

namespace tavorine {

class RegexUnaryNode : public RegexNode {
 public:
  static constexpr u32 typeId = TypeId::RegexUnaryNode;
  using Arguments = void(RegexNode* child);

  /// Takes the child over when it succeeds.
  bool init(Context&, RegexNode* child);
  /// The node as one with a single child; null when it is none.
  static RegexUnaryNode* of(RegexNode&);

  RegexTree& child() { return child_; }
  /// After the child was changed.
  void measureHeight() { height_ = child_->height() + 1; }

 protected:
  /// The child's automaton after `change(MutableAutomaton&)`.
  template <class Change>
  Owned<MutableAutomaton> buildChanged(Context&, const HostAlphabet&, Change change);

  RegexTree child_;
};

/// The child or nothing.
class RegexOptionalNode final : public RegexUnaryNode {
 public:
  static constexpr u32 typeId = TypeId::RegexOptionalNode;
  Owned<MutableAutomaton> build(Context&, const HostAlphabet&);
  bool expand(Context&, const NodeExpansion&, bool repeat);
  static const Methods table;
};

/// The child once or more.
class RegexPlusNode final : public RegexUnaryNode {
 public:
  static constexpr u32 typeId = TypeId::RegexPlusNode;
  Owned<MutableAutomaton> build(Context&, const HostAlphabet&);
  bool expand(Context&, const NodeExpansion&, bool repeat);
  static const Methods table;
};

/// The child any number of times.
class RegexStarNode final : public RegexUnaryNode {
 public:
  static constexpr u32 typeId = TypeId::RegexStarNode;
  Owned<MutableAutomaton> build(Context&, const HostAlphabet&);
  bool expand(Context&, const NodeExpansion&, bool repeat);
  static const Methods table;
};

/// The child, with a level on its first symbols. Inside a tree the innermost weight holds; at the root it replaces
/// whatever the start's arcs have.
class RegexUnaryNode554 final : public RegexUnaryNode {
 public:
  static constexpr u32 typeId = TypeId::RegexWeightedNode;
  using Arguments = void(RegexNode* child, i32 value);

  bool init(Context&, RegexNode* child, i32 value);
  i8 level() const { return level_; }

  Owned<MutableAutomaton> build(Context&, const HostAlphabet&);
  bool expand(Context&, const NodeExpansion&, bool repeat);
  static const Methods table;

 private:
  i8 level_ = 0;
};

}  // namespace tavorine
