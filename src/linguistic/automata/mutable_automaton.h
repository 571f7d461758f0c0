// MutableAutomaton: the form in which grammars are built before they are compiled. States are numbers from 0 on, arcs
// carry labels. Arcs are appended in any order; `finishArcs` sorts them once, and what reads them needs that.
#pragma once

#include "linguistic/automata/sorted_arc_set.h"
#include "linguistic/automata/sorted_int_set.h"

namespace tavorine {

class AutomatonTask572;

class MutableAutomaton final : public Embeddable {
 public:
  static constexpr u32 typeId = TypeId::MutableAutomaton;
  using Arguments = void(i32 withStart);
  using Self = MutableAutomaton;

  /// Expressions can be written that would need any number of states; what goes beyond these bounds is refused.
  static constexpr i32 MaxStates = 1 << 22;
  static constexpr u32 MaxArcs = 1 << 22;  ///< while it is built; `determinize` has a bound of its own

  i32 stateCount = 0;
  i32 startState = -1;
  SortedIntSet finals;
  SortedArcSet arcs;
  bool deterministic = true;  ///< no two arcs of a state have the same label

  /// As a plain variable it begins without states.
  bool init(Context& ctx) { return addStart(ctx); }
  bool init(Context& ctx, i32 withStart) { return !withStart || addStart(ctx); }
  bool init(Context&, const MutableAutomaton& source);

  // ---- building ----

  /// Counts the work that goes into the automaton and refuses too much: definitions that refer to others, over and
  /// over, can ask for any amount.
  bool spend(Context&, u64 steps);

  /// The number of the first new state, -1 when there are too many.
  i32 addStates(Context&, i32 count = 1);
  /// Begins an automaton with the start alone.
  bool addStart(Context& ctx) { return (startState = addStates(ctx)) >= 0; }
  /// Keeps the arcs sorted, which is slow for many.
  bool addArc(Context&, i32 from, u32 label, i32 to);
  bool appendArc(Context&, i32 from, u32 label, i32 to);
  /// Sorts the arcs after some were appended.
  void finishArcs();
  /// An automaton without arcs does not count as deterministic.
  void recheckDeterministic(Context&) { deterministic = hasArcsThatNeverCompete(); }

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

  Owned<AutomatonTask572> compactAutomaton(Context&, const HostAlphabet*) const;

  /// For each state the place of its first arc, and their number at the end.
  template <class Growth>
  bool listFirstArcs(Context& ctx, Array<u32, Growth>& firstArcs) const {
    if (!firstArcs.assign(ctx, u64(stateCount) + 1, 0)) return false;
    for (const ArcTriple& arc : arcs) firstArcs[size_t(arc.from) + 1]++;
    for (i32 state = 0; state < stateCount; state++) firstArcs[size_t(state) + 1] += firstArcs[size_t(state)];
    return true;
  }

  /// Those that give an automaton take their operands over, also when they fail.
  struct Statics {
    i32 (*nextStateId)(Context&, Self*);
    void (*setStartState)(Context&, Self*, i32 state);
    i32 (*addFinalState)(Context&, Self*, i32 state);
    i32 (*isFinalState)(Context&, const Self*, i32 state);
    i32 (*addArc)(Context&, Self*, i32 from, u32 label, i32 to);
    i32 (*appendArc)(Context&, Self*, i32 from, u32 label, i32 to);
    i32 (*addArcRecord)(Context&, Self*, const ArcTriple*);
    i32 (*appendArcRecord)(Context&, Self*, const ArcTriple*);
    void (*arcRange)(Context&, const Self*, i32 state, const ArcTriple** first, const ArcTriple** end);
    u32 (*arcCount)(Context&, const Self*, i32 state);
    void (*recheckDeterministic)(Context&, Self*);
    i32 (*isolateStartState)(Context&, Self*);
    i32 (*determinizeAutomaton)(Context&, Self*);
    i32 (*minimizeAutomaton)(Context&, Self*);
    Self* (*plusAutomaton)(Context&, Self*);
    Self* (*optionalAutomaton)(Context&, Self*);
    Self* (*starAutomaton)(Context&, Self*);
    Self* (*unionAutomata)(Context&, Self*, Self*);
    Self* (*concatAutomata)(Context&, Self*, Self*);
    AutomatonTask572* (*compactAutomaton)(Context&, const Self*, const HostAlphabet*);
  };
  static const Statics statics;

 private:
  bool hasArcsThatNeverCompete() const;
  /// A host that builds through the table can name states that it never made.
  bool checkStates(Context&) const;

  u64 steps_ = 0;
};

}  // namespace tavorine
