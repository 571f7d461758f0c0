// The stages that build a lattice, in the order in which they run. After a failure the graph must be cleared.
#pragma once

#include "families/hypothesis_model.h"
#include "families/processed_ink_view.h"
#include "families/step_tables.h"
#include "lattice/lattice_graph.h"

namespace tavorine {

struct LatticeParameters {
  u8 spanClasses;  ///< a character has at most so many segments
  /// 1: separator steps take the two tables and the probabilities of typed spaces as they are. 0: they cost at most one
  /// unit, and words of labels without case may go on across spaces and lines.
  u8 directSeparatorCosts;
  StepTable<Cost> stepCosts;      ///< of a space between boxes or typed items that nothing separates
  StepTable<Cost> markStepCosts;  ///< of a space at a soft break
  u8 reorderDelayed;
  f32 delayedTolerance;  ///< in line heights: ink is delayed when it ends so far behind what was written before
  f32 delayedBias;       ///< in line heights: it is placed as if it lay so much further back
  u8 delayedReach;       ///< it is also tried so many positions before and after its place
  u8 mergeAcrossGroups;
};
static_assert(sizeof(LatticeParameters) == 308);

/// What a lattice is built from; all borrowed.
struct LatticeSources {
  HostAlphabet* labelSource = nullptr;
  ProcessedInkView view;
  HypothesisModel* model = nullptr;
};

/// A node for each segment that the model cuts and for each item, in reading order.
bool makeNodes(Context&, const LatticeParameters&, const LatticeSources&, LatticeGraph&);
/// A position for each node, with the hypotheses of one node: its own, and those that try a delayed node elsewhere.
bool placeNodes(Context&, const LatticeParameters&, LatticeGraph&);
/// The hypotheses of several nodes.
bool mergeNodes(Context&, const LatticeParameters&, const LatticeSources&, LatticeGraph&);
/// Drops those that the model finds too costly. Others may be left without predecessors or successors.
void pruneHypotheses(Context&, HypothesisModel&, LatticeGraph&);

}  // namespace tavorine
