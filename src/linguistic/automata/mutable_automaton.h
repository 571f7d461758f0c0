// The form in which grammars are built before they are compiled: states are numbers from 0 on, arcs carry labels. Arcs
// are added in any order; `finishArcs` sorts them once, and what reads them needs that.
#pragma once

#include "linguistic/automata/sorted_int_set.h"

namespace tavorine {

/// An arc's label: the symbol's label in the low half and, for the first symbols of a weighted part of a grammar, its
/// level as a signed byte above it.
struct ArcTriple {
  i32 from;
  u32 label;
  i32 to;
  friend auto operator<=>(const ArcTriple&, const ArcTriple&) = default;

  static constexpr u32 LevelShift = 16;
  static constexpr u32 levelBits(i8 level) { return u32(u8(level)) << LevelShift; }
};

/// A set of arcs, sorted by source, label and target.
class SortedArcSet {
 public:
  u32 count() const { return arcs_.count(); }
  const ArcTriple& operator[](u32 i) const { return arcs_[i]; }
  const ArcTriple* begin() const { return arcs_.begin(); }
  const ArcTriple* end() const { return arcs_.end(); }
  std::span<ArcTriple> all() { return arcs_; }

  bool append(Context& ctx, ArcTriple arc) { return arcs_.append(ctx, arc); }
  void sortUnique() {
    std::sort(arcs_.begin(), arcs_.end());
    arcs_.truncate(u32(std::unique(arcs_.begin(), arcs_.end()) - arcs_.begin()));
  }
  /// The arcs that leave a state.
  std::span<const ArcTriple> from(i32 state) const {
    const auto [first, last] = std::equal_range(begin(), end(), ArcTriple{state, 0, 0},
                                                [](const ArcTriple& a, const ArcTriple& b) { return a.from < b.from; });
    return {first, last};
  }

 private:
  Array<ArcTriple> arcs_;
};

class MutableAutomaton {
 public:
  /// Expressions can be written that would need any number of states; what goes beyond these bounds is refused.
  static constexpr i32 MaxStates = 1 << 22;
  static constexpr u32 MaxArcs = 1 << 22;

  i32 stateCount = 0;
  i32 startState = -1;
  SortedIntSet finals;
  SortedArcSet arcs;
  bool deterministic = true;  ///< no two arcs of a state have the same label

  // ---- building ----

  /// The number of the first new state, -1 when there are too many.
  i32 addStates(Context&, i32 count = 1);
  /// Begins an automaton with the start alone.
  bool addStart(Context& ctx) { return (startState = addStates(ctx)) >= 0; }
  bool addArc(Context&, i32 from, u32 label, i32 to);
  /// Sorts the arcs after some were added.
  void finishArcs();

  /// Adds a copy of another automaton that begins in each of the sources, and puts the states in which its words end
  /// into `ends`. No arc may enter the other one's start.
  bool addCopy(Context&, const MutableAutomaton& other, const SortedIntSet& sources, SortedIntSet& ends);
  /// Lets what was built from `firstArc` on begin again in each of the ends. `source` is one of the states in which it
  /// begins; all have the same arcs.
  bool addLoops(Context&, u32 firstArc, i32 source, const SortedIntSet& ends);

  /// Gives the start's arcs to a new start that no arc enters, unless the old one is like that.
  bool isolateStart(Context&);
  /// Replaces the levels of the arcs that leave the start.
  void setStartLevel(i8 level);

  // ---- what is accepted; after a failure the automaton is of no more use ----

  bool makeOptional(Context& ctx) { return isolateStart(ctx) && finals.insert(ctx, startState); }
  bool makePlus(Context&);
  bool makeStar(Context& ctx) { return makePlus(ctx) && makeOptional(ctx); }
  bool unite(Context&, MutableAutomaton& other);
  bool concatenate(Context&, MutableAutomaton& other);

  // ---- reduction; a failure leaves the automaton as it was ----

  /// Afterwards no two arcs of a state have the same label.
  bool determinize(Context&);
  /// Makes one state of all those from which the same can follow.
  bool minimize(Context&);

  /// For each state the place of its first arc, and their number at the end.
  template <class Growth>
  bool listFirstArcs(Context& ctx, Array<u32, Growth>& firstArcs) const {
    if (!firstArcs.assign(ctx, u64(stateCount) + 1, 0)) return false;
    for (const ArcTriple& arc : arcs) firstArcs[size_t(arc.from) + 1]++;
    for (i32 state = 0; state < stateCount; state++) firstArcs[size_t(state) + 1] += firstArcs[size_t(state)];
    return true;
  }
};

}  // namespace tavorine
