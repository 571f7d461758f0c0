// Each new state stands for the set of old states in which the automaton can be after the same labels. This is
// the subset construction of Rabin and Scott. Each set costs sorting the arcs of its members; n states can make 2 to
// the n sets, so the work is bounded.
#include "core/number_table.h"
#include "linguistic/automata/mutable_automaton.h"

namespace tavorine {

namespace {

/// The sets found so far, one after the other. Set i is state i of the new automaton.
class StateSets {
 public:
  bool init(Context& ctx) { return firsts_.append(ctx, 0); }
  u32 count() const { return firsts_.count() - 1; }
  std::span<const i32> operator[](u32 i) const {
    return std::span<const i32>(states_).subspan(firsts_[i], firsts_[i + 1] - firsts_[i]);
  }
  /// The number of a set, -1 without memory. A new set gets the next number.
  i32 numberOf(Context& ctx, std::span<const i32> states) {
    if (!numbers_.reserve(ctx, u64(count()) + 1, [&](u32 i) { return hashOf((*this)[i]); })) return -1;
    u32& number = numbers_.slotFor(hashOf(states), [&](u32 i) { return std::ranges::equal((*this)[i], states); });
    if (number == NumberTable::Free) {
      if (!states_.appendAll(ctx, states) || !firsts_.append(ctx, states_.count())) return -1;
      number = count() - 1;
    }
    return i32(number);
  }

 private:
  static u64 hashOf(std::span<const i32> states) {
    u64 hash = 0;
    for (i32 state : states) hash = NumberTable::hashWith(hash, u32(state));
    return hash;
  }

  Array<i32> states_;
  Array<u32> firsts_;
  NumberTable numbers_;
};

/// Which set is looked at next. That decides how new ones are numbered, and so in which order a grammar is stored. The
/// list of all sets in lexicographic order is gone through again and again. Keeping it takes quadratic time, so beyond
/// `MostSorted` sets those that wait are taken by their numbers.
class WaitingSets {
 public:
  static constexpr u32 MostSorted = 2048;

  /// Enters the sets that were found since the last call.
  bool update(Context& ctx, const StateSets& sets) {
    for (u32 set = isDone_.count(); set < sets.count(); set++) {
      if (!isDone_.append(ctx, false)) return false;
      if (set >= MostSorted) continue;
      const u32* place = std::ranges::lower_bound(
          sorted_, set, [&](u32 a, u32 b) { return std::ranges::lexicographical_compare(sets[a], sets[b]); });
      if (!sorted_.insert(ctx, u32(place - sorted_.begin()), set)) return false;
    }
    return true;
  }
  /// There must be one that waits.
  u32 take() {
    u32 set;
    do {
      if (place_ == sorted_.count()) place_ = 0;
      set = isDone_.count() > MostSorted ? nextByNumber_++ : sorted_[place_++];
    } while (isDone_[set]);
    isDone_[set] = true;
    return set;
  }

 private:
  Array<u32> sorted_;
  Array<bool> isDone_;
  u32 place_ = 0, nextByNumber_ = 0;
};

struct Step {
  u32 label;
  i32 to;
  friend auto operator<=>(const Step&, const Step&) = default;
};

}  // namespace

bool MutableAutomaton::determinize(Context& ctx) {
  if (deterministic) return true;
  if (!checkStates(ctx)) return false;
  // A step is an arc looked at, and makes at most one new arc. Some expressions of n letters have 2 to the n state
  // sets; but an automaton that is large already, as with a lexicon in it, needs more steps without being one of those.
  constexpr u64 StepsForAnySize = 1 << 23, StepsPerArc = 8;
  const u64 maxSteps = StepsForAnySize + std::min(StepsPerArc * arcs.count(), StepsForAnySize);

  MutableAutomaton result;
  StateSets sets;
  WaitingSets waiting;
  Array<u32> firstArcs;
  Array<Step> steps;
  Array<i32> targets;
  if (!sets.init(ctx) || !listFirstArcs(ctx, firstArcs) || sets.numberOf(ctx, std::span(&startState, 1)) < 0) {
    return false;
  }
  u64 stepCount = 0;
  for (u32 done = 0; done < sets.count(); done++) {
    if (result.addStates(ctx) < 0 || !waiting.update(ctx, sets)) return false;
    const i32 state = i32(waiting.take());
    steps.clear();
    bool isFinal = false;
    for (i32 member : sets[u32(state)]) {
      isFinal |= finals.contains(member);
      for (u32 arc = firstArcs[size_t(member)]; arc < firstArcs[size_t(member) + 1]; arc++) {
        if (!steps.append(ctx, {arcs[arc].label, arcs[arc].to})) return false;
      }
    }
    if (isFinal && !result.finals.insert(ctx, state)) return false;
    stepCount += steps.count();
    if (stepCount > maxSteps) return ctx.fail(ErrorSyntaxTooComplex, sets.count());

    std::sort(steps.begin(), steps.end());
    for (const Step* step = steps.begin(); step != steps.end();) {
      const u32 label = step->label;
      targets.clear();
      for (; step != steps.end() && step->label == label; step++) {
        if (!targets.empty() && targets.last() == step->to) continue;
        if (!targets.append(ctx, step->to)) return false;
      }
      const i32 to = sets.numberOf(ctx, targets);
      if (to < 0 || !result.arcs.append(ctx, {state, label, to})) return false;
    }
  }
  result.startState = 0;
  result.arcs.sortUnique();
  result.deterministic = true;
  *this = std::move(result);
  return true;
}

}  // namespace tavorine
