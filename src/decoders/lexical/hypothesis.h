// The records of the lexical search: a hypothesis is the best way into one state of the search, its alternatives are
// the best few that spell something else.
#pragma once

#include <algorithm>
#include <span>

#include "core/maths/numbers.h"
#include "families/linguistic_graph.h"

namespace tavorine {

inline constexpr u16 NoIndex = 65535;
inline constexpr i32 NoKey = -1;

/// What the search notes in a state word, where no graph keeps anything.
enum SearchMark : u32 {
  AfterHyphen = 0x10000,  ///< the word goes on in the next line
  AfterMark = 0x20000,    ///< the last ink was a mark or a gap that the graph names, and no letter
  SearchMarks = 0x70000,
};

/// A hypothesis lies at the position where its last segment ends. It is either within a word, or a word end, which
/// follows a hypothesis at the same position without more ink.
struct SearchHypothesis {
  GraphState state;
  GraphState nextState;    ///< of a word end: where the next word begins
  LabelPathNode* written;  ///< the labels that the last step adds to the text; null: none
  Cost score;

  // Vertex keys of the recognizer.
  i32 enclosureKey;  ///< where an enclosure begins that is still open, else NoKey
  i32 wordKey;       ///< where the ink after the last separator begins
  i32 firstKey;      ///< where the word begins; a grammar's word may have separators inside

  // The last step.
  u16 hypothesis;   ///< the recognizer's index of its segment
  i16 span;         ///< of that segment; -1 for a word end
  u16 parentIndex;  ///< at the position before the segment; NoIndex at the start of the input
  u8 kind;          ///< a StepKind
  u8 skipCount;     ///< letters of the graph that the ink leaves out

  // The last letter: gaps and marks after it leave these as they are.
  Label label;
  i16 labelPosition;
  u16 labelHypothesis;
  i8 slot;  ///< its class in the recognizer's class model

  // The word.
  i16 firstPosition;   ///< where its first hypothesis lies,
  u16 firstIndex;      ///< and its index there; NoIndex until that is stored
  i16 positionBefore;  ///< where the word before it ends; -1: it is the first

  // Of a word end, where words have classes; else NoIndex.
  u16 wordBefore;  ///< the word end at `positionBefore` that this follows, which need not be the one it began after
  u16 wordClass, classBefore;

  u32 group() const { return GroupBits::of(state.stateWord); }
  StepKind stepKind() const { return StepKind(kind); }
  bool hasMark(SearchMark mark) const { return (state.stateWord & mark) != 0; }
  /// Class and position of the last letter, as one number.
  u32 labelKey() const { return u32(slot) << 16 | u16(labelPosition); }
};

/// Names a text in 64 bits, so that telling two apart needs no memory for either: a hash, with the blank that the text
/// ends in kept apart, because another blank may still replace it. Two different texts get the same key once
/// in 2^60 times.
class TextKey {
 public:
  static constexpr bool isBlank(Label label) { return label >= LabelBreakF0007 && label <= LabelNoBreakSpace; }
  /// What stays of two blanks in a row: the one that parts more.
  static constexpr Label strongerBlank(Label a, Label b) {
    if (a <= LabelLineBreak || b <= LabelLineBreak) return LabelLineBreak;
    return a == LabelSpace || b == LabelSpace ? LabelSpace : std::max(a, b);
  }

  /// A text does not begin with blanks.
  constexpr void append(Label label) {
    if (!isBlank(label)) {
      u64 mixed = (bits_ ^ bits_ >> 31) * 0x9E3779B97F4A7C15 + label + 1;
      mixed = (mixed ^ mixed >> 29) * 0xBF58476D1CE4E5B9;
      bits_ = ((mixed ^ mixed >> 32) & ~BlankMask) | NotEmpty;
    } else if (bits_ != 0) {
      const u64 last = bits_ & BlankMask;
      const Label blank = last ? strongerBlank(Label(BeforeBlanks + last), label) : label;
      bits_ = (bits_ & ~BlankMask) | u64(blank - BeforeBlanks);
    }
  }
  friend constexpr bool operator==(TextKey, TextKey) = default;

 private:
  static constexpr u64 BlankMask = 7, NotEmpty = 8;
  static constexpr Label BeforeBlanks = LabelBreakF0007 - 1;
  u64 bits_ = 0;
};

/// One way into a hypothesis's state: an alternative of its parent, and one step.
struct PathAlternative {
  /// Values of `backPointer` until there is one.
  enum : i32 { Unreached = -2, Reached = -1 };

  TextKey text;
  LabelPathNode* written;
  Cost score;       ///< CostImpossible ends a list
  i32 backPointer;  ///< the last one that settling wrote for it
  u16 parentIndex;  ///< NoIndex: its text begins with this step
  i16 span;
  Label label;
  u8 rank;  ///< in the parent's list
  u8 skipCount;

  bool isRoot() const { return parentIndex == NoIndex; }
};

/// Room for the alternatives of one hypothesis, the lowest score first.
using PathAlternatives = std::span<PathAlternative>;
inline constexpr u32 MostAlternatives = 20;

/// Those that are there.
inline PathAlternatives filled(PathAlternatives list) {
  size_t count = 0;
  while (count < list.size() && list[count].score < CostImpossible) count++;
  return list.first(count);
}

/// Makes a list end after so many.
inline void closeAt(PathAlternatives list, size_t count) {
  if (count < list.size()) list[count].score = CostImpossible;
}

}  // namespace tavorine
