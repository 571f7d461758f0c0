#include "linguistic/automata/mutable_automaton.h"

namespace tavorine {

// ---- building ----

i32 MutableAutomaton::addStates(Context& ctx, i32 count) {
  if (count > MaxStates - stateCount) return ctx.fail(ErrorSyntaxTooComplex, stateCount);
  const i32 first = stateCount;
  stateCount += count;
  return first;
}

bool MutableAutomaton::addArc(Context& ctx, i32 from, u32 label, i32 to) {
  if (arcs.count() == MaxArcs) return ctx.fail(ErrorSyntaxTooComplex, MaxArcs);
  return arcs.append(ctx, {from, label, to});
}

void MutableAutomaton::finishArcs() {
  arcs.sortUnique();
  deterministic = std::adjacent_find(arcs.begin(), arcs.end(), [](const ArcTriple& a, const ArcTriple& b) {
                    return a.from == b.from && a.label == b.label;
                  }) == arcs.end();
}

bool MutableAutomaton::addCopy(Context& ctx, const MutableAutomaton& other, const SortedIntSet& sources,
                               SortedIntSet& ends) {
  // The sources stand for the other one's start, all other states move behind ours.
  const i32 offset = addStates(ctx, other.stateCount - 1);
  if (offset < 0) return false;
  const auto moved = [&](i32 state) { return offset + state - (state > other.startState); };

  if (other.finals.contains(other.startState) && !ends.insertAll(ctx, sources)) return false;
  for (i32 state : other.finals) {
    if (state != other.startState && !ends.insert(ctx, moved(state))) return false;
  }
  for (const ArcTriple& arc : other.arcs) {
    if (arc.from != other.startState) {
      if (!addArc(ctx, moved(arc.from), arc.label, moved(arc.to))) return false;
      continue;
    }
    for (i32 source : sources) {
      if (!addArc(ctx, source, arc.label, moved(arc.to))) return false;
    }
  }
  return true;
}

bool MutableAutomaton::addLoops(Context& ctx, u32 firstArc, i32 source, const SortedIntSet& ends) {
  const u32 end = arcs.count();
  for (u32 i = firstArc; i < end; i++) {
    if (arcs[i].from != source) continue;
    for (i32 state : ends) {
      if (state != source && !addArc(ctx, state, arcs[i].label, arcs[i].to)) return false;
    }
  }
  return true;
}

bool MutableAutomaton::isolateStart(Context& ctx) {
  const i32 old = startState;
  if (std::none_of(arcs.begin(), arcs.end(), [=](const ArcTriple& arc) { return arc.to == old; })) return true;
  startState = addStates(ctx);
  if (startState < 0 || (finals.contains(old) && !finals.insert(ctx, startState))) return false;
  const u32 end = arcs.count();
  for (u32 i = 0; i < end; i++) {
    if (arcs[i].from == old && !addArc(ctx, startState, arcs[i].label, arcs[i].to)) return false;
  }
  finishArcs();
  return true;
}

void MutableAutomaton::setStartLevel(i8 level) {
  for (ArcTriple& arc : arcs.all()) {
    if (arc.from == startState) arc.label = Label(arc.label) | ArcTriple::levelBits(level);
  }
  finishArcs();
}

// ---- what is accepted ----

bool MutableAutomaton::makePlus(Context& ctx) {
  if (!isolateStart(ctx) || !addLoops(ctx, 0, startState, finals)) return false;
  finishArcs();
  return true;
}

bool MutableAutomaton::unite(Context& ctx, MutableAutomaton& other) {
  SortedIntSet start;
  if (!isolateStart(ctx) || !other.isolateStart(ctx) || !start.insert(ctx, startState) ||
      !addCopy(ctx, other, start, finals)) {
    return false;
  }
  finishArcs();
  return true;
}

bool MutableAutomaton::concatenate(Context& ctx, MutableAutomaton& other) {
  SortedIntSet ends;
  if (!other.isolateStart(ctx) || !addCopy(ctx, other, finals, ends)) return false;
  finals = std::move(ends);
  finishArcs();
  return true;
}

}  // namespace tavorine
