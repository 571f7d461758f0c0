// Other writers are imitated by distorted copies of the ink there is.
#pragma once

#include "labelled_ink.h"
#include "train/random.h"

namespace tavorine::train {

/// Slants, turns, stretches and bends the ink, moves its strokes a little against each other, and now and then writes a
/// stroke the other way round. 1 is the usual strength.
void distort(std::vector<Stroke>& strokes, f32 strength, Random&);

}  // namespace tavorine::train
