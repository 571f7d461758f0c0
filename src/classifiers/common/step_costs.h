// How classifiers answer a decoder's step: they add a cost to its sum, or end the path.
#pragma once

#include "core/maths/numbers.h"
#include "families/search_records.h"

namespace tavorine {

/// The codes of shapes that tell a character's width beside its height.
enum ShapeWithWidth : u32 { DashShape = 11, CommaShape = 13, DotShape = 14 };
constexpr bool hasOwnWidth(u32 shapeCode) {
  return shapeCode == DashShape || shapeCode == CommaShape || shapeCode == DotShape;
}

/// Only the first six categories have a row and a column in the tables of steps.
constexpr bool hasWordCategories(const PathStep& step) {
  return step.row < u32(LabelCategory::Gap) && step.column < u32(LabelCategory::Gap);
}

inline bool refuseStep(PathStep& step) {
  *step.cost = CostImpossible;
  return false;
}

inline bool chargeStep(PathStep& step, i64 cost) {
  if (cost >= CostImpossible) return refuseStep(step);
  addCost(*step.cost, clampTo<Cost>(cost));
  return *step.cost < CostImpossible;
}

/// What it costs to begin a word where the user has put no separator, by the categories of the label before and after.
constexpr Cost unpartedWordCost(u32 before, u32 after) {
  constexpr Cost Never = CostImpossible;
  constexpr Cost costs[6][6] = {
      {Never, CostCap, 0, 0, 0, Never},
      {0, 0, 0, 0, 0, Never},
      {CostCap, CostCap, 0, CostCap, 0, Never},
      {0, CostCap, 0, 0, 0, Never},
      {CostCap, CostCap, 0, CostCap, CostCap, Never},
      {0, 0, 0, 0, 0, Never},
  };
  return costs[before][after];
}

/// Grows by `slope` for each unit that x lies below the limit, or above it when the slope is negative.
constexpr i64 hingeCost(i32 limit, i32 slope, i32 x) {
  const i64 excess = slope > 0 ? i64(limit) - x : i64(x) - limit;
  return excess <= 0 ? 0 : excess * (slope > 0 ? slope : -slope);
}

}  // namespace tavorine
