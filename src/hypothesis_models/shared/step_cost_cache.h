// StepCostCache: what a model answered for each step of a decoding. Steps are told apart by their hypotheses, shapes,
// categories and kind, and not by their labels or their cost so far: the first answer holds for all of them, and a step
// that was refused once stays refused.
#pragma once

#include "families/step_tables.h"
#include "hypothesis_models/shared/cost_cache.h"

namespace tavorine {

class StepCostCache {
 public:
  enum class Part : u8 {
    Spacing,
    SpacingAndLineJoin,  ///< `lineBreakJoined` is given again too
    Geometry,
  };

  /// Adds what is remembered; else calls `price`, which adds to the step and answers for it, and remembers that if
  /// there is memory.
  template <class Price>
  bool addCost(Context& ctx, PathStep& step, Part part, Price price) {
    const Key key(step);
    if (const Entry* entry = entries_.find(key); entry && entry->costs[indexOf(part)] != NotComputed) {
      if (part == Part::SpacingAndLineJoin) step.lineBreakJoined = entry->lineBreakJoined;
      const Cost cost = entry->costs[indexOf(part)];
      return cost >= CostImpossible ? forbidStep(step) : addToStep(step, cost);
    }
    const Cost before = *step.cost;
    const bool accepted = price();
    if (Entry* entry = entries_.provide(ctx, key)) {
      entry->costs[indexOf(part)] = accepted ? clampTo<Cost>(i64(*step.cost) - before) : CostImpossible;
      if (part == Part::SpacingAndLineJoin) entry->lineBreakJoined = step.lineBreakJoined;
    }
    return accepted;
  }
  void release() { entries_.release(); }

 private:
  static constexpr Cost NotComputed = CostLowest;
  static constexpr u32 indexOf(Part part) { return part == Part::Geometry; }

  struct Key {
    Key() = default;
    explicit Key(const PathStep& step)
        : words{u32(step.position),
                u32(step.previousPosition),
                u32(step.previousStartPosition),
                u32(step.hypothesis) << 16 | step.previousHypothesis,
                u32(step.previousStartHypothesis) << 16 | u32(u8(step.currentClass)) << 8 | u8(step.previousClass),
                step.column,
                step.row,
                u32(step.kind)} {}
    u32 hash() const {
      u32 hash = 0;
      for (const u32 word : words) hash = std::rotl((hash ^ word) * 0x85EBCA6B, 15);
      return hash;
    }
    bool operator==(const Key&) const = default;
    u32 words[8];
  };
  struct Entry {
    Cost costs[2] = {NotComputed, NotComputed};
    u8 lineBreakJoined = 0;
  };

  CostCache<Key, Entry> entries_;
};

}  // namespace tavorine
