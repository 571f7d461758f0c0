// Classes of words that stand in like places, such as "of" and "in", or "house" and "room". Which class follows which
// tells a reader what to expect, even where two words were never seen together.
#pragma once

#include "word_list.h"

namespace tavorine::train {

/// Gives each word a class, and tells how the classes follow each other. `pairs` are two words with a tab between them,
/// and how often the second stood right after the first.
ClassSequence classifyWords(std::span<CountedWord> words, std::span<const CountedWord> pairs);

}  // namespace tavorine::train
