// The syntax tree of a regular expression. Trees are values: they own their parts, are moved, and grow by putting two
// together. Neighbouring symbols become one string and a choice has no word twice, so that long lists of words stay
// small.
//
// An operation that fails leaves trees that can only be thrown away.
#pragma once

#include "linguistic/automata/mutable_automaton.h"
#include "linguistic/counted.h"
#include "linguistic/word_trie.h"

namespace tavorine {

struct RegexNode {
  enum class Kind : u8 {
    None,       ///< nothing there yet
    Text,       ///< `labels`, one after the other
    Class,      ///< one of `labels`, or any other label when `isNegated`
    Optional,   ///< the only child or nothing
    Plus,       ///< the only child once or more
    Star,       ///< both
    Weighted,   ///< the only child, with `level` on its first symbols
    Sequence,   ///< the children one after the other
    Choice,     ///< one of the children
    Words,      ///< one of `words`
    Reference,  ///< another `definition`
    Automaton,  ///< what `automaton` accepts
  };
  /// Trees are walked by recursion, so their height is limited.
  static constexpr u16 MaxHeight = 500;

  Kind kind = Kind::None;
  i8 level = 0;
  bool isNegated = false;
  u16 height = 1;
  Array<Label> labels;  ///< ascending in a class
  Array<RegexNode> children;
  Counted<WordTrie> words;
  Counted<RegexNode> definition;
  Counted<MutableAutomaton> automaton;

  explicit operator bool() const { return kind != Kind::None; }

  static RegexNode ofKind(Kind kind);
  /// Becomes a reference.
  bool refer(Context&, const Counted<RegexNode>& target);
  /// Makes the node the only child of a new one that takes its place.
  bool wrap(Context&, Kind kind, i8 level = 0);
  /// Adds what follows.
  bool concatenate(Context&, RegexNode next);
  /// Adds another possibility.
  bool alternate(Context&, RegexNode other);
  bool addToClass(Context&, Label label);

 private:
  bool adopt(Context&, RegexNode child);
  bool addPossibility(Context&, RegexNode other);
  bool addWeighted(Context&, RegexNode other);
  bool gatherWords(Context&);
};

}  // namespace tavorine
