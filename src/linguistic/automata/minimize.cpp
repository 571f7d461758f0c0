// Two states may become one when the same can follow from both. States and arcs are split into sets by turns until no
// set of arcs tells two states of a set apart. This is Hopcroft's partition refinement, in Valmari's form for automata
// whose states lack arcs for most labels: only the smaller part of a split is looked at again, so m arcs and n states
// cost O(m log n).
#include "linguistic/automata/class_numbering.h"
#include "linguistic/automata/mutable_automaton.h"
#include "linguistic/automata/refinable_partition.h"

namespace tavorine {

namespace {

/// One set for each label. Where a state has several arcs of a label, the first ones make a set, the second ones too,
/// and so on.
bool groupByLabel(Context& ctx, const SortedArcSet& arcs, RefinablePartition& groups) {
  Array<u64> keys;
  if (!keys.resizeForOverwrite(ctx, arcs.count())) return false;
  for (u32 i = 0; i < arcs.count(); i++) {
    const bool sameAsBefore = i > 0 && arcs[i].from == arcs[i - 1].from && arcs[i].label == arcs[i - 1].label;
    keys[i] = sameAsBefore ? keys[i - 1] + 1 : u64(arcs[i].label) << 32;
  }
  return groups.init(ctx, arcs.count(), [&](u32 arc) { return keys[arc]; });
}

/// The arcs by the state that they enter.
class EnteringArcs {
 public:
  bool init(Context& ctx, const MutableAutomaton& automaton) {
    const SortedArcSet& arcs = automaton.arcs;
    if (!firsts_.assign(ctx, u64(automaton.stateCount) + 1, 0) || !arcs_.resizeForOverwrite(ctx, arcs.count())) {
      return false;
    }
    for (const ArcTriple& arc : arcs) firsts_[size_t(arc.to)]++;
    for (size_t i = 1; i < firsts_.count(); i++) firsts_[i] += firsts_[i - 1];
    for (u32 i = arcs.count(); i-- > 0;) arcs_[--firsts_[size_t(arcs[i].to)]] = i;
    return true;
  }
  std::span<const u32> operator[](u32 state) const {
    return std::span<const u32>(arcs_).subspan(firsts_[state], firsts_[state + 1] - firsts_[state]);
  }

 private:
  Array<u32> firsts_, arcs_;
};

}  // namespace

bool MutableAutomaton::minimize(Context& ctx) {
  if (finals.empty()) return true;
  if (!checkStates(ctx)) return false;
  RefinablePartition states, arcGroups;
  EnteringArcs entering;
  if (!states.init(ctx, u32(stateCount), [&](u32 state) { return !finals.contains(i32(state)); }) ||
      !groupByLabel(ctx, arcs, arcGroups) || !entering.init(ctx, *this)) {
    return false;
  }
  // The first set of states needs no turn: whoever does not lead into the others leads there.
  u32 stateTurn = 1;
  for (u32 arcTurn = 0; arcTurn < arcGroups.count(); arcTurn++) {
    for (u32 arc : arcGroups[arcTurn]) states.mark(u32(arcs[arc].from));
    states.split();
    for (; stateTurn < states.count(); stateTurn++) {
      for (u32 state : states[stateTurn]) {
        for (u32 arc : entering[state]) arcGroups.mark(arc);
      }
      arcGroups.split();
    }
  }
  if (states.count() == u32(stateCount)) return true;

  MutableAutomaton result;
  Array<u32> numbers;
  if (!numberClasses(ctx, *this, states, numbers)) return false;
  const auto numberOf = [&](i32 state) { return i32(numbers[states.setOf(u32(state))]); };
  result.stateCount = i32(states.count());
  result.startState = numberOf(startState);
  // The final states come first.
  i32 lastFinal = 0;
  for (i32 state : finals) lastFinal = std::max(lastFinal, numberOf(state));
  for (i32 state = 0; state <= lastFinal; state++) {
    if (!result.finals.insert(ctx, state)) return false;
  }
  for (const ArcTriple& arc : arcs) {
    const bool standsForClass = states[states.setOf(u32(arc.from))][0] == u32(arc.from);
    if (standsForClass && !result.arcs.append(ctx, {numberOf(arc.from), arc.label, numberOf(arc.to)})) return false;
  }
  result.finishArcs();
  *this = std::move(result);
  return true;
}

}  // namespace tavorine
