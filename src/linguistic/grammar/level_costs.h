// What the levels of a grammar's symbols cost. Levels below 0 earn something, levels above 0 cost something, and both
// count differently for each kind of classifier.
#pragma once

#include "core/maths/numbers.h"
#include "families/labels.h"

namespace tavorine {

struct LevelCosts {
  static constexpr u32 Count = 256;

  Cost costs[Count];

  /// False for an unknown kind.
  bool fill(ClassifierKind kind, f64 weight);
  Cost operator[](i8 level) const { return costs[128 + level]; }
};

/// The level that costs as much for the mixed classifiers.
i8 levelOfCost(Cost cost);

}  // namespace tavorine
