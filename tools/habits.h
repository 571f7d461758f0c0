// Ink as people also write it: out of order, on a slope, with a pen that rests. Made from words that are written
// plainly, so that both can be read and compared.
#pragma once

#include <span>

#include "labelled_ink.h"

namespace tavorine {

/// The names of all habits, each with what its number means.
extern const char* const HabitUsage;

/// "tilt=5" stands for lines and pages turned by 5 degrees. Words that stand on the line and are by one writer are put
/// together where a habit needs more than one. Throws std::runtime_error when there is no such habit.
std::vector<LabelledInk> writtenWith(const std::string& habit, std::span<const LabelledInk> words);

}  // namespace tavorine
