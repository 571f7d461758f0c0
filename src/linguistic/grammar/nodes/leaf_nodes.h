// The nodes of an expression that have no children: a text, a class of symbols, a reference, and a ready automaton.
#pragma once

#include "linguistic/grammar/nodes/regex_node.h"

namespace tavorine {

/// Symbols, one after the other.
class RegexSymbolNode final : public RegexNode {
 public:
  static constexpr u32 typeId = TypeId::RegexSymbolNode;

  bool init(Context&) { return true; }
  bool appendSymbolLabel(Context& ctx, Label label) { return labels_.append(ctx, label); }
  bool appendText(Context& ctx, const RegexSymbolNode& other) { return labels_.appendAll(ctx, other.labels_); }
  std::span<const Label> labels() const { return labels_; }
  bool isSameTextAs(RegexNode& other) const;

  bool expand(Context&, const NodeExpansion&, bool repeat);
  bool hasOnlyStrings(Context&) { return true; }
  bool enterStrings(Context&, AutomatonBuilder*, u32 fromNode, StringEnd, void* user);

  struct Statics {
    i32 (*appendSymbolLabel)(Context&, RegexSymbolNode*, Label);
  };
  static const Statics statics;
  static const Methods table;

 private:
  Array<Label> labels_;
};

/// One of some symbols, or any but these.
class RegexNode560 final : public RegexNode {
 public:
  static constexpr u32 typeId = TypeId::RegexClassNode;

  bool init(Context&) { return true; }
  bool addClassLabel(Context&, Label);
  bool hasLabels() const { return !labels_.empty(); }
  void negate() { isNegated_ = true; }

  bool expand(Context&, const NodeExpansion&, bool repeat);

  struct Statics {
    i32 (*addClassLabel)(Context&, RegexNode560*, Label);
  };
  static const Statics statics;
  static const Methods table;

 private:
  bool addArcsOfOthers(Context&, const NodeExpansion&, i32 to) const;

  Array<Label> labels_;  ///< ascending
  bool isNegated_ = false;
};

/// What a definition was when the reference was made.
class RegexReferenceNode final : public RegexNode {
 public:
  static constexpr u32 typeId = TypeId::RegexReferenceNode;
  using Arguments = void(const DefinitionEntry*);

  bool init(Context&, const DefinitionEntry*);
  RegexNode& target() const { return **entry_; }

  Owned<MutableAutomaton> build(Context& ctx, const HostAlphabet& alphabet) {
    return target().buildAutomaton(ctx, alphabet);
  }
  bool expand(Context& ctx, const NodeExpansion& at, bool repeat) { return target().expandInto(ctx, at, repeat); }

  static const Methods table;

 private:
  DefinitionEntry entry_;
};

/// What an automaton accepts, with the levels that its arcs have.
class RegexNode553 final : public RegexNode {
 public:
  static constexpr u32 typeId = TypeId::RegexAutomatonNode;
  using Arguments = void(MutableAutomaton*);

  /// Takes the automaton over when it succeeds.
  bool init(Context&, MutableAutomaton*);

  /// Gives the automaton away.
  Owned<MutableAutomaton> build(Context&, const HostAlphabet&);
  bool expand(Context&, const NodeExpansion&, bool repeat);

  static const Methods table;

 private:
  Owned<MutableAutomaton> automaton_;
};

}  // namespace tavorine
