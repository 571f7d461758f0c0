// Letters that many people write without lifting the pen, such as "th" and "in". The classifier cuts ink between
// strokes only, so it has to know such pairs as a whole. Words do not hold enough of them; the rest is put together
// from single letters.
#pragma once

#include <span>

#include "labelled_ink.h"
#include "train/random.h"

namespace tavorine::train {

/// `letters` must hold every letter of the pairs. The result is `countOfEach` samples for each pair, in their order.
std::vector<LabelledInk> joinLetters(std::span<const LabelledInk> letters, std::span<const std::string> pairs,
                                     u32 countOfEach, Random&);

}  // namespace tavorine::train
