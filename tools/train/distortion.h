// Other writers are imitated by distorted copies of the ink there is.
#pragma once

#include "labelled_ink.h"
#include "train/random.h"

namespace tavorine::train {

/// Slants, turns, stretches and bends the ink, and moves its strokes a little against each other. 1 is the usual
/// strength.
void distort(std::vector<Stroke>& strokes, f32 strength, Random&);

}  // namespace tavorine::train
