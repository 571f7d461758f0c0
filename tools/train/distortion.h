// Other writers are imitated by distorted copies of the ink there is.
#pragma once

#include "labelled_ink.h"
#include "train/random.h"

namespace tavorine::train {

struct Bounds {
  f32 left, right, top, bottom;
};
Bounds boundsOf(const std::vector<Stroke>&);

/// Slants, turns, stretches and bends the ink, and moves its strokes a little against each other. 1 is the usual
/// strength.
void distort(std::vector<Stroke>& strokes, f32 strength, Random&);

}  // namespace tavorine::train
