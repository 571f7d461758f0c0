// Each new state stands for the set of old states in which the automaton can be after the same labels.
#include "linguistic/automata/mutable_automaton.h"
#include "linguistic/number_table.h"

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
    for (i32 state : states) hash = (hash ^ hash >> 31 ^ u32(state)) * 0xD6E8FEB86659FD93;
    return hash;
  }

  Array<i32> states_;
  Array<u32> firsts_;
  NumberTable numbers_;
};

struct Step {
  u32 label;
  i32 to;
  friend auto operator<=>(const Step&, const Step&) = default;
};

}  // namespace

bool MutableAutomaton::determinize(Context& ctx) {
  if (deterministic) return true;
  /// Arcs looked at; some expressions of n letters have 2 to the n state sets.
  constexpr u64 MaxSteps = 1 << 23;

  MutableAutomaton result;
  StateSets sets;
  Array<u32> firstArcs;
  Array<Step> steps;
  Array<i32> targets;
  if (!sets.init(ctx) || !listFirstArcs(ctx, firstArcs) || sets.numberOf(ctx, std::span(&startState, 1)) < 0) {
    return false;
  }
  u64 stepCount = 0;
  for (u32 i = 0; i < sets.count(); i++) {
    const i32 state = result.addStates(ctx);
    if (state < 0) return false;
    steps.clear();
    bool isFinal = false;
    for (i32 member : sets[i]) {
      isFinal |= finals.contains(member);
      for (u32 arc = firstArcs[size_t(member)]; arc < firstArcs[size_t(member) + 1]; arc++) {
        if (!steps.append(ctx, {arcs[arc].label, arcs[arc].to})) return false;
      }
    }
    if (isFinal && !result.finals.insert(ctx, state)) return false;
    stepCount += steps.count();
    if (stepCount > MaxSteps) return ctx.fail(ErrorSyntaxTooComplex, sets.count());

    std::sort(steps.begin(), steps.end());
    for (const Step* step = steps.begin(); step != steps.end();) {
      const u32 label = step->label;
      targets.clear();
      for (; step != steps.end() && step->label == label; step++) {
        if (!targets.empty() && targets.last() == step->to) continue;
        if (!targets.append(ctx, step->to)) return false;
      }
      const i32 to = sets.numberOf(ctx, targets);
      if (to < 0 || !result.addArc(ctx, state, label, to)) return false;
    }
  }
  result.startState = 0;
  result.finishArcs();
  *this = std::move(result);
  return true;
}

}  // namespace tavorine
