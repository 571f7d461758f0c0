// What the gaps inside a hypothesis cost: ink with room between its pieces is unlikely to be one character.
#pragma once

#include "hypothesis_models/shared/lattice_ink.h"

namespace tavorine {

struct InnerGapRules {
  f32 centre, slope;  ///< of the sigmoid, in line heights
  Cost cap;
  bool bothSides = true;  ///< else later pieces are apart only to the right of earlier ones
  /// A group that was given as one character costs nothing, and ink of two groups is measured by both their lines.
  bool heedsGroups = true;
};

/// The sum over every place between two pieces, for the gap between all before and all after it. Impossible for
/// several pieces on no line.
Cost innerGapCost(Context&, const LatticeInk&, i32 position, u32 hypothesis, const InnerGapRules&);

}  // namespace tavorine
