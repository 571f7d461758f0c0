// Where right-to-left text holds something that runs from left to right, such as a number, the decoder meets its parts
// in the wrong order. These put them in the order in which they stand on the paper.
#pragma once

#include <span>

#include "results/store/text_candidate.h"

namespace tavorine {

/// Sorts the digits and signs within the keys of a word. False: no memory.
bool orderKeysByInk(Context&, const LabelHelper627& store, std::span<PackedLabelKey> keys);

/// How many of the words at the beginning of a text go before a word that is to be put in front of them. They are of
/// scripts with capital letters, in the same line, and stand to the left of it.
u32 countWordsLeftOf(Context&, const LabelHelper627& store, const LabelHelper630& word,
                     std::span<const WordSegment> text);

}  // namespace tavorine
