// The last steps that a node's table of costs goes through: unlikely labels are struck out, and the rest is weighted by
// the amount of ink, so that paths with few large characters and with many small ones can be compared.
#pragma once

#include "core/array.h"
#include "core/maths/numbers.h"

namespace tavorine {

struct PruningRule {
  Cost costLimit = CostImpossible;  ///< labels that cost this much go,
  u16 minCount = 65535;             ///< unless they are cheaper than the label of this rank;
  u16 maxCount = 65535;             ///< and so do those that are not cheaper than the label of this rank
  bool isOff = false;
};

/// The possible entries of the table that was pruned last: those that stayed, the cheapest first, then those that went.
/// Of equal costs the lower label comes first. The gap entry is never listed.
class LabelOrder {
 public:
  bool init(Context& ctx, u32 entryCount) { return entries_.reserve(ctx, entryCount); }

  /// The table's last three entries are the gap and the two quotes. Only what stays is sorted. When the rule would
  /// leave nothing, the cheapest stays and costs much more, unless that makes it impossible.
  void pruneCostTable(std::span<Cost> costs, const PruningRule&);

  u32 count() const { return entries_.count(); }
  u32 keptCount() const { return keptCount_; }
  /// Whether the only one that stayed did so for want of a better one.
  bool isLastResort() const { return isLastResort_; }
  Label operator[](u32 rank) const { return Label(entries_[rank]); }

 private:
  Cost thresholdOf(const PruningRule&);
  Cost costAtRank(u32 rank);

  Array<i64> entries_;  ///< cost * 65536 + label
  u32 keptCount_ = 0;
  bool isLastResort_ = false;
};

/// The factor n ^ exponent for n strokes or positions.
class StateWeight {
 public:
  StateWeight(Context& ctx, f32 exponent, u32 n)
      : exact_(exponent == 0   ? 1
               : exponent == 1 ? n
                               : ctx.maths->hostPow(n, f64(exponent))),
        isWhole_(exponent == 0 || exponent == 1) {}

  f32 scale() const { return f32(exact_); }
  /// What a label costs that nothing speaks for.
  Cost flatCost() const { return truncateTo<Cost>(exact_ * CostFloor); }
  void weightCostTable(std::span<Cost> costs) const;

 private:
  f64 exact_;
  bool isWhole_;
};

/// Keeps a sum or product among the costs that there are.
constexpr Cost cappedCost(i64 cost) {
  return cost > CostImpossible ? CostImpossible : cost < CostLowest ? CostLowest : Cost(cost);
}

/// e ^ -cost; 0 for what is impossible.
inline f64 probabilityOfCost(Context& ctx, Cost cost) {
  return cost >= CostImpossible ? 0 : ctx.maths->hostExp(-f64(cost) / CostUnit);
}

}  // namespace tavorine
