// What a step costs by the boxes of its ink: how well an enclosing symbol fits round what it encloses, and whether a
// character has the height and place that its shape should have after the one before.
#pragma once

#include "families/class_model.h"
#include "hypothesis_models/shared/lattice_ink.h"

namespace tavorine {

// ---- steps of the kind Enclose ----

struct EnclosureWeights {
  f32 boxFit, overlap;
};

/// Adds the margins between the step's box and that of the enclosed run, those outside the run counting a fifteenth,
/// and the deepest overlap with the ink right before the run, both in `unit`. False with the cost as it was: the run
/// has no box. A step whose box misses the run is impossible.
bool addReferenceBoxFit(Context&, const LatticeInk&, PathStep&, EnclosureWeights, f32 unit);
/// The same in heights of the step's line; impossible without one.
bool addReferenceBoxFitOnLine(Context&, const LatticeInk&, PathStep&, EnclosureWeights);

// ---- other steps ----

/// The box of the previous label's hypothesis grows by that of the ink between it and the step's own.
void extendPreviousBox(Context&, const LatticeInk&, const PathStep&, Box& previous);
/// The two together. False: the previous label has no box, or the step comes from the start.
bool findPreviousBox(Context&, const LatticeInk&, const PathStep&, Box& previous);

/// Null for a shape that the model lacks.
inline const ShapeBand* bandOfShape(const ClassModel& classes, i32 shape) {
  return u32(shape) < classes.shapeBands.count() ? &classes.shapeBands[u32(shape)] : nullptr;
}

inline bool isSizeReliable(const ClassModel& classes, i32 shape) {
  return u32(shape) < classes.sizeReliable.count() && classes.sizeReliable[u32(shape)] != 0;
}

struct ConsistencyRules {
  bool enabled;  ///< a change of line costs in any case
  f32 weight, offset, cap;
  u32 lineChangeCost;
  bool rounded;                                ///< else cut towards zero
  bool passesBackwardSteps;                    ///< free when the new box lies wholly left of the previous one
  f32 sameLineOffset = 0, sameLineWeight = 0;  ///< of the overlap in x
};

/// Adds how far top and bottom of the step's box are from where the two shapes put them beside the previous box. With
/// an offset that can be less than nothing.
bool addVerticalConsistency(Context&, const LatticeInk&, const ClassModel&, PathStep&, const ConsistencyRules&);

}  // namespace tavorine
