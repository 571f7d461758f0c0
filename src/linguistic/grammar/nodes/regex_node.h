// RegexNode: the syntax tree of a regular expression, and how it becomes an automaton.
//
// There are no arcs without a label: a node is put behind the states in which the nodes before it end. It adds states
// of its own, with arcs to them from each of those, and tells in which states it ends itself. This is the position
// automaton, known as Glushkov's; it has a state for each symbol, and at worst an arc for each two.
#pragma once

#include "linguistic/automata/mutable_automaton.h"
#include "linguistic/counted.h"

namespace tavorine {

class AutomatonBuilder;
class RegexNode;

using RegexTree = Owned<RegexNode>;
/// A named tree, shared by the parser and the references to it.
using DefinitionEntry = Counted<RegexTree>;

/// Where a node is put into an automaton.
struct NodeExpansion {
  const HostAlphabet& alphabet;
  MutableAutomaton& automaton;
  const SortedIntSet& sources;  ///< the node begins in each of these
  SortedIntSet& ends;           ///< receives the states in which it ends
  i8 level;                     ///< of its first symbols

  NodeExpansion between(const SortedIntSet& from, SortedIntSet& to) const {
    return {alphabet, automaton, from, to, level};
  }
  NodeExpansion atLevel(i8 other) const { return {alphabet, automaton, sources, ends, other}; }

  /// Arcs from all sources.
  bool addFirstArcs(Context&, Label, i32 to) const;

  /// Has `expandOnce(const NodeExpansion&)` do the work; with `repeat`, what it made may follow itself.
  template <class ExpandOnce>
  bool withLoops(Context& ctx, bool repeat, ExpandOnce expandOnce) const {
    if (!repeat) return expandOnce(*this);
    const u32 firstArc = automaton.arcs.count();
    SortedIntSet ownEnds;
    return expandOnce(between(sources, ownEnds)) && automaton.addLoops(ctx, firstArc, *sources.begin(), ownEnds) &&
           ends.insertAll(ctx, ownEnds);
  }
};

class RegexNode : public Object {
 public:
  static constexpr u32 typeId = TypeId::RegexNode;
  /// Trees are walked by recursion, so their height is limited.
  static constexpr u32 MaxHeight = 500;
  /// Called with the node of the trie at which a string ends.
  using StringEnd = i32 (*)(Context&, AutomatonBuilder*, u32 trieNode, void* user);

  struct Methods {
    using Expand = i32 (*)(Context&, RegexNode*, const HostAlphabet*, MutableAutomaton*, const SortedIntSet* sources,
                           SortedIntSet* ends, i8 level);
    ObjectMethods object;
    MutableAutomaton* (*buildAutomaton)(Context&, RegexNode*, const HostAlphabet*);
    Expand expandInto, expandRepeatInto;
    // Only texts, sequences and alternations have these two.
    i32 (*isStringSet)(Context&, RegexNode*);
    i32 (*insertStrings)(Context&, RegexNode*, AutomatonBuilder*, u32 fromNode, StringEnd, void* user);
  };

  /// `alphabet` is the one whose labels the tree has.
  Owned<MutableAutomaton> buildAutomaton(Context& ctx, const HostAlphabet& alphabet) {
    return {ctx, methods().buildAutomaton(ctx, this, &alphabet)};
  }
  bool expandInto(Context& ctx, const NodeExpansion& at, bool repeat = false) {
    const Methods::Expand expand = repeat ? methods().expandRepeatInto : methods().expandInto;
    return expand(ctx, this, &at.alphabet, &at.automaton, &at.sources, &at.ends, at.level) != 0;
  }
  /// Whether the node stands for a finite set of texts.
  bool isStringSet(Context& ctx) { return methods().isStringSet && methods().isStringSet(ctx, this); }
  /// Enters each of those texts into a trie.
  bool insertStrings(Context& ctx, AutomatonBuilder* trie, u32 fromNode, StringEnd atEnd, void* user) {
    if (!methods().insertStrings) return ctx.fail(ErrorInvalidOperation, this);
    return methods().insertStrings(ctx, this, trie, fromNode, atEnd, user) != 0;
  }

  /// The node as one of class T; null when it is another.
  template <class T>
  T* as() {
    return methodTable == &T::table.object ? static_cast<T*>(this) : nullptr;
  }
  u32 height() const { return height_; }

  /// Operands are taken over, also when an operation fails.
  struct Statics {
    RegexNode* (*makeWeightedNode)(Context&, RegexNode* child, i32 value);
    RegexNode* (*makeOptionalNode)(Context&, RegexNode* child);
    RegexNode* (*concatRegexNodes)(Context&, RegexNode*, RegexNode*);
    RegexNode* (*makePlusNode)(Context&, RegexNode* child);
    RegexNode* (*makeReferenceNode)(Context&, const DefinitionEntry*);
    RegexNode* (*makeClassNode)(Context&);
    RegexNode* (*makeStarNode)(Context&, RegexNode* child);
    RegexNode* (*makeSymbolNode)(Context&, Label);
    RegexNode* (*alternateRegexNodes)(Context&, RegexNode*, RegexNode*);
  };
  static const Statics statics;

  /// Of a class that brings `expand(Context&, const NodeExpansion&, bool repeat)`, and may bring `build`, and
  /// `hasOnlyStrings` with `enterStrings`.
  template <class T>
  static constexpr Methods methodsFor();

 protected:
  /// Expands the node behind the start of a new automaton.
  Owned<MutableAutomaton> build(Context&, const HostAlphabet&);
  /// Makes the node higher than a new child. Refuses one that is missing or too high.
  bool riseAbove(Context&, const RegexNode* child);

  u32 height_ = 1;

 private:
  const Methods& methods() const { return methodsOf(*this); }

  template <class T, bool Repeat>
  static i32 expandSlot(Context& ctx, RegexNode* node, const HostAlphabet* alphabet, MutableAutomaton* automaton,
                        const SortedIntSet* sources, SortedIntSet* ends, i8 level) {
    if (sources->empty()) return 1;
    return automaton->spend(ctx, sources->count() + 1) &&
           static_cast<T*>(node)->expand(ctx, {*alphabet, *automaton, *sources, *ends, level}, Repeat);
  }
};

template <class T>
constexpr RegexNode::Methods RegexNode::methodsFor() {
  Methods methods{};
  methods.object = objectMethods<T>();
  methods.buildAutomaton = [](Context& ctx, RegexNode* node, const HostAlphabet* alphabet) {
    return static_cast<T*>(node)->build(ctx, *alphabet).give();
  };
  methods.expandInto = &expandSlot<T, false>;
  methods.expandRepeatInto = &expandSlot<T, true>;
  if constexpr (requires { &T::enterStrings; }) {
    methods.isStringSet = slotOf<T, &T::hasOnlyStrings>;
    methods.insertStrings = slotOf<T, &T::enterStrings>;
  }
  return methods;
}

// ---- making trees: an empty result means failure, and an empty operand gives one ----

RegexTree makeSymbolNode(Context&, Label);
RegexTree makeReferenceNode(Context&, const DefinitionEntry&);
RegexTree makeOptionalNode(Context&, RegexTree child);
RegexTree makePlusNode(Context&, RegexTree child);
RegexTree makeStarNode(Context&, RegexTree child);
/// `value` lies between -127 and 127; the higher, the more welcome are the child's first symbols.
RegexTree makeWeightedNode(Context&, RegexTree child, i32 value);
/// Neighbouring texts become one.
RegexTree concatRegexNodes(Context&, RegexTree first, RegexTree second);
/// A text that is there already is dropped.
RegexTree alternateRegexNodes(Context&, RegexTree a, RegexTree b);

}  // namespace tavorine
