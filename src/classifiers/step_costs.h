// How classifiers answer a decoder's step: they add a cost to its sum, or end the path.
#pragma once

#include "core/maths/numbers.h"
#include "families/search_records.h"

namespace tavorine {

inline bool refuseStep(PathStep& step) {
  *step.cost = CostImpossible;
  return false;
}

inline bool chargeStep(PathStep& step, i64 cost) {
  if (cost >= CostImpossible) return refuseStep(step);
  addCost(*step.cost, clampTo<Cost>(cost));
  return *step.cost < CostImpossible;
}

/// Grows by `slope` for each unit that x lies below the limit, or above it when the slope is negative.
constexpr i64 hingeCost(i32 limit, i32 slope, i32 x) {
  const i64 excess = slope > 0 ? i64(limit) - x : i64(x) - limit;
  return excess <= 0 ? 0 : excess * (slope > 0 ? slope : -slope);
}

}  // namespace tavorine
