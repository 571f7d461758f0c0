/*
 * Builds automata state by state and joins them into alternatives, sequences and repetitions. The
 * joining methods change the receiver in place: `isolateStart` makes sure that no arc enters a
 * start, `addCopy` or `addLoops` appends arcs in any order, and `finishArcs` sorts them and finds
 * `deterministic` anew. Bounds on states, arcs and counted steps end the growth with an error. The
 * table at the end offers the same operations to hosts through plain function pointers.
 */
#include "linguistic/automata/mutable_automaton.h"

#include "linguistic/automata/compiled_grammar.h"

namespace tavorine {

bool MutableAutomaton::init(Context& ctx, const MutableAutomaton& source) {
  stateCount = source.stateCount;
  startState = source.startState;
  deterministic = source.deterministic;
  return finals.init(ctx, source.finals) && arcs.assign(ctx, source.arcs);
}

// ---- building ----

bool MutableAutomaton::spend(Context& ctx, u64 steps) {
  constexpr u64 MaxSteps = 1 << 25;
  // The count runs on over all calls, so many small additions reach the bound just as one large
  // one does.
  steps_ += steps;
  return steps_ <= MaxSteps || ctx.fail(ErrorSyntaxTooComplex, stateCount);
}

i32 MutableAutomaton::addStates(Context& ctx, i32 count) {
  // Subtracting avoids the overflow that `stateCount + count` could have. A count of 0 adds
  // nothing, as when `addCopy` gets an automaton that has only a start.
  if (count > MaxStates - stateCount) return ctx.fail(ErrorSyntaxTooComplex, stateCount);
  const i32 first = stateCount;
  stateCount += count;
  return first;
}

bool MutableAutomaton::addArc(Context& ctx, i32 from, u32 label, i32 to) {
  if (arcs.count() >= MaxArcs) return ctx.fail(ErrorSyntaxTooComplex, MaxArcs);
  u8 keepsDeterministic;
  if (!arcs.insert(ctx, {from, label, to}, &keepsDeterministic)) return false;
  // Once false it stays false here: the insertion compares the new arc with its neighbours and
  // can't tell whether older ones compete.
  deterministic = deterministic && keepsDeterministic;
  return true;
}

bool MutableAutomaton::appendArc(Context& ctx, i32 from, u32 label, i32 to) {
  if (arcs.count() >= MaxArcs) return ctx.fail(ErrorSyntaxTooComplex, MaxArcs);
  // Nothing is compared on appending, so this holds until `finishArcs` looks at the sorted arcs.
  deterministic = false;
  return arcs.append(ctx, {from, label, to});
}

bool MutableAutomaton::hasArcsThatNeverCompete() const {
  // Sorting puts arcs with the same source and label side by side, so comparing neighbours is
  // enough. In unsorted arcs competing ones could be missed.
  return arcs.count() > 0 && std::ranges::adjacent_find(arcs, &ArcTriple::competesWith) == arcs.end();
}

bool MutableAutomaton::checkStates(Context& ctx) const {
  const auto exists = [&](i32 state) { return state >= 0 && state < stateCount; };
  if (!exists(startState)) return ctx.fail(ErrorNotReady, this);
  const auto joinsStates = [&](const ArcTriple& arc) { return exists(arc.from) && exists(arc.to); };
  return (std::ranges::all_of(finals, exists) && std::ranges::all_of(arcs, joinsStates)) ||
         ctx.fail(ErrorInvalidArgument, this);
}

void MutableAutomaton::finishArcs() {
  arcs.sortUnique();
  deterministic = hasArcsThatNeverCompete();
}

bool MutableAutomaton::addCopy(Context& ctx, const MutableAutomaton& other, const SortedIntSet& sources,
                               SortedIntSet& ends) {
  // The sources stand for the other one's start, all other states move behind ours.
  const i32 offset = addStates(ctx, other.stateCount - 1);
  if (offset < 0) return false;
  // Leaving out the other start closes the gap in the numbers. With offset 5 and start 1, state 0
  // becomes 5 and state 2 becomes 6. The start itself would also give 6, which is why no arc may
  // enter it.
  const auto moved = [&](i32 state) { return offset + state - (state > other.startState); };

  // If the other one accepts the empty word, its words can end right where they begin.
  if (other.finals.contains(other.startState) && !ends.insertAll(ctx, sources)) return false;
  for (i32 state : other.finals) {
    if (state != other.startState && !ends.insert(ctx, moved(state))) return false;
  }
  for (const ArcTriple& arc : other.arcs) {
    if (arc.from != other.startState) {
      if (!appendArc(ctx, moved(arc.from), arc.label, moved(arc.to))) return false;
      continue;
    }
    for (i32 source : sources) {
      if (!appendArc(ctx, source, arc.label, moved(arc.to))) return false;
    }
  }
  return true;
}

bool MutableAutomaton::addLoops(Context& ctx, u32 firstArc, i32 source, const SortedIntSet& ends) {
  // The end is fixed first, since the loop appends to the same arcs and must not go over its own
  // additions.
  const u32 end = arcs.count();
  if (!spend(ctx, end - firstArc)) return false;
  for (u32 i = firstArc; i < end; i++) {
    if (arcs[i].from != source) continue;
    for (i32 state : ends) {
      if (state != source && !appendArc(ctx, state, arcs[i].label, arcs[i].to)) return false;
    }
  }
  return true;
}

bool MutableAutomaton::isolateStart(Context& ctx) {
  if (!checkStates(ctx)) return false;
  const i32 old = startState;
  if (std::none_of(arcs.begin(), arcs.end(), [=](const ArcTriple& arc) { return arc.to == old; })) return true;
  startState = addStates(ctx);
  if (startState < 0 || (finals.contains(old) && !finals.insert(ctx, startState))) return false;
  const u32 end = arcs.count();
  for (u32 i = 0; i < end; i++) {
    // The old start keeps its arcs, because others still lead there. If state 0 has a loop, the
    // new start 1 gets an arc to 0 with the same label, and the loop stays.
    if (arcs[i].from == old && !appendArc(ctx, startState, arcs[i].label, arcs[i].to)) return false;
  }
  finishArcs();
  return true;
}

void MutableAutomaton::setStartLevel(i8 level) {
  for (ArcTriple& arc : arcs.all()) {
    // Level -1 gives the bits 0xFF0000. Arcs that differed only in their level become equal, so
    // they must be sorted and made unique again.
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
  // If an arc entered our start, words of the other one could also follow after a way back to it.
  if (!isolateStart(ctx) || !other.isolateStart(ctx) || !start.insert(ctx, startState) ||
      !addCopy(ctx, other, start, finals)) {
    return false;
  }
  finishArcs();
  return true;
}

bool MutableAutomaton::concatenate(Context& ctx, MutableAutomaton& other) {
  SortedIntSet ends;
  // The ends are gathered apart because `finals` serves as the sources during the copy. Our old
  // final states stay final only if the other one accepts the empty word.
  if (!other.isolateStart(ctx) || !addCopy(ctx, other, finals, ends)) return false;
  finals = std::move(ends);
  finishArcs();
  return true;
}

Owned<AutomatonTask572> MutableAutomaton::compactAutomaton(Context& ctx, const HostAlphabet* alphabet) const {
  if (!checkStates(ctx)) return {};
  Owned<AutomatonTask572> compiled = create<AutomatonTask572>(ctx);
  if (!compiled || !compiled->build(ctx, *this, alphabet->labelCount(ctx))) return {};
  return compiled;
}

// ---- tables ----

template <auto Change>
static MutableAutomaton* changed(Context& ctx, MutableAutomaton* operand) {
  Owned<MutableAutomaton> result(ctx, operand);
  return operand && (operand->*Change)(ctx) ? result.give() : nullptr;
}

template <auto Combine>
static MutableAutomaton* combined(Context& ctx, MutableAutomaton* receiver, MutableAutomaton* other) {
  Owned<MutableAutomaton> result(ctx, receiver), consumed(ctx, other);
  return receiver && other && (receiver->*Combine)(ctx, *other) ? result.give() : nullptr;
}

constinit const MutableAutomaton::Statics MutableAutomaton::statics = {
    .nextStateId = [](Context& ctx, Self* self) { return self->addStates(ctx); },
    .setStartState = [](Context&, Self* self, i32 state) { self->startState = state; },
    .addFinalState = [](Context& ctx, Self* self, i32 state) -> i32 { return self->finals.insert(ctx, state); },
    .isFinalState = [](Context&, const Self* self, i32 state) -> i32 { return self->finals.contains(state); },
    .addArc = slot<&Self::addArc>,
    .appendArc = slot<&Self::appendArc>,
    .addArcRecord = [](Context& ctx, Self* self, const ArcTriple* arc) -> i32 {
      return self->addArc(ctx, arc->from, arc->label, arc->to);
    },
    .appendArcRecord = [](Context& ctx, Self* self, const ArcTriple* arc) -> i32 {
      return self->appendArc(ctx, arc->from, arc->label, arc->to);
    },
    .arcRange =
        [](Context&, const Self* self, i32 state, const ArcTriple** first, const ArcTriple** end) {
          const auto leaving = self->arcs.from(state);
          *first = leaving.data();
          *end = leaving.data() + leaving.size();
        },
    .arcCount = [](Context&, const Self* self, i32 state) { return u32(self->arcs.from(state).size()); },
    .recheckDeterministic = slot<&Self::recheckDeterministic>,
    .isolateStartState = slot<&Self::isolateStart>,
    .determinizeAutomaton = slot<&Self::determinize>,
    .minimizeAutomaton = slot<&Self::minimize>,
    .plusAutomaton = &changed<&Self::makePlus>,
    .optionalAutomaton = &changed<&Self::makeOptional>,
    .starAutomaton = &changed<&Self::makeStar>,
    .unionAutomata =
        [](Context& ctx, Self* a, Self* b) {
          // The second operand is the one copied, so the one with fewer states goes there. The
          // pointer returned can therefore be either operand.
          if (a && b && a->stateCount < b->stateCount) std::swap(a, b);
          return combined<&Self::unite>(ctx, a, b);
        },
    .concatAutomata = &combined<&Self::concatenate>,
    .compactAutomaton = slot<&Self::compactAutomaton>,
};

}  // namespace tavorine
