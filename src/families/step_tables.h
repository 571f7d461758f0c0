// Tables with a value for each pair of label categories, and adding to the cost of a step.
#pragma once

#include <span>

#include "core/maths/numbers.h"
#include "families/search_records.h"

namespace tavorine {

inline constexpr u32 StepTableSide = u32(LabelCategory::Gap);

/// The row is the category of the previous label, the column that of the new one.
template <class T>
using StepTable = T[StepTableSide][StepTableSide];

/// Categories come from stored data: one that has no row or column makes the step impossible.
inline bool fitsStepTables(const PathStep& step) {
  return step.row < StepTableSide && step.column < StepTableSide;
}
inline Cost costOfStep(const StepTable<Cost>& table, const PathStep& step) {
  return fitsStepTables(step) ? table[step.row][step.column] : CostImpossible;
}

template <class Form, class T>
bool storedStepTable(Form& form, StepTable<T>& table) {
  for (auto& row : table) {
    if (!form.values(std::span(row))) return false;
  }
  return true;
}

inline bool isBelowBound(const PathStep& step) {
  return *step.cost < step.bound;
}

/// Whether the step is still possible with it.
inline bool addToStep(PathStep& step, Cost cost) {
  addCost(*step.cost, cost);
  return isBelowBound(step);
}

/// Always false.
inline bool forbidStep(PathStep& step) {
  *step.cost = CostImpossible;
  return false;
}

}  // namespace tavorine
