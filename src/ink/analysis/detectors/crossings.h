// How often two strokes cross: each step of one against each step of the other, in single precision.
#pragma once

#include "ink/measures/stroke_measures.h"

namespace tavorine {

/// Parallel steps never cross. An inner point that lies exactly on a step of the other stroke counts once when that
/// step leads right or straight down, and not at all otherwise.
u32 countCrossings(StrokePoints, StrokePoints);

}  // namespace tavorine
