/*
 * Strikes unlikely labels out of a node's cost table and multiplies what is left by the state's
 * weight. Pruning packs cost and label into one integer, so that selecting, partitioning and
 * sorting need no separate lookup. The threshold is found first, then the table is cut, and only
 * the survivors are sorted.
 */
#include "candidate_models/ink/cost_table.h"

#include <algorithm>

namespace tavorine {

namespace {

constexpr u32 LabelBits = 16;
/// What the last label of a node costs more than it would. Any way around that node is better, and where there is none
/// a spot that resembles nothing does not take the rest of the page with it.
constexpr Cost LastResortCost = 3 * CostFloor;

// Orders by cost, then by label. Cost 5 and label 3 give 327683; shifting right by 16 returns 5
// and the low 16 bits return 3. Negative costs survive the round trip too.
constexpr i64 entryOf(Cost cost, u32 label) {
  return (i64(cost) << LabelBits) + label;
}

}  // namespace

void LabelOrder::pruneCostTable(std::span<Cost> costs, const PruningRule& rule) {
  const u32 gapEntry = u32(costs.size() - 3);
  entries_.clear();
  for (u32 label = 0; label < costs.size(); label++) {
    if (costs[label] < CostImpossible && label != gapEntry) entries_.appendReserved(entryOf(costs[label], label));
  }
  i64* firstGone = entries_.end();
  isLastResort_ = false;
  if (!rule.isOff && !entries_.empty()) {
    // Label 0 makes the comparison strict in the cost: an entry that costs exactly the threshold
    // goes, whatever its label.
    const i64 threshold = entryOf(thresholdOf(rule), 0);
    firstGone = std::partition(entries_.begin(), entries_.end(), [=](i64 entry) { return entry < threshold; });
    std::for_each(firstGone, entries_.end(), [&](i64 entry) { costs[Label(entry)] = CostImpossible; });
    if (firstGone == entries_.begin()) {
      // Only the table gets the raised cost; the entry keeps the old one. If the sum would be
      // impossible, nothing is kept and keptCount_ becomes 0.
      std::iter_swap(firstGone, std::min_element(entries_.begin(), entries_.end()));
      const i64 cost = (*firstGone >> LabelBits) + LastResortCost;
      isLastResort_ = cost < CostImpossible;
      if (isLastResort_) costs[Label(*firstGone++)] = Cost(cost);
    }
    // The gap is not in entries_, so it is judged here by a fixed limit instead of the rule's.
    if (costs[gapEntry] >= CostFloor) costs[gapEntry] = CostImpossible;
  }
  std::sort(entries_.begin(), firstGone);
  keptCount_ = u32(firstGone - entries_.begin());
}

// Ranks count from 0, and one beyond the list has no effect. For costs 10, 20, 30, 40, 50 with
// limit 100, minimum 1 and maximum 3, the threshold is 40 and three labels stay. For 40, 120, 150,
// 200 with minimum 2 and no maximum it is 150, above the limit, so two stay.
Cost LabelOrder::thresholdOf(const PruningRule& rule) {
  const bool hasMax = rule.maxCount < count(), hasMin = rule.minCount < count();
  if (!hasMin) return hasMax ? std::min(rule.costLimit, costAtRank(rule.maxCount)) : rule.costLimit;
  const Cost atMin = costAtRank(rule.minCount);
  if (hasMax) {
    const Cost atMax = costAtRank(rule.maxCount);
    if (atMin < atMax && atMax <= rule.costLimit) return atMax;
  }
  return std::max(rule.costLimit, atMin);
}

// Reorders entries_, which is harmless before the final sort. The rank must be below count().
Cost LabelOrder::costAtRank(u32 rank) {
  std::nth_element(entries_.begin(), entries_.begin() + rank, entries_.end());
  return Cost(entries_[rank] >> LabelBits);
}

void StateWeight::weightCostTable(std::span<Cost> costs) const {
  if (exact_ == 1) return;
  for (Cost& cost : costs) {
    // A factor below 1 would otherwise make an impossible label possible.
    if (cost >= CostImpossible) continue;
    cost = cappedCost(isWhole_ ? cost * i64(exact_) : truncateTo<Cost>(f64(f32(cost) * scale())));
  }
}

}  // namespace tavorine
