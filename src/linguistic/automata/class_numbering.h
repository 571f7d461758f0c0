// Numbers the states of a minimal automaton. The numbers decide in which order a grammar's nodes are stored.
#pragma once

#include "linguistic/automata/mutable_automaton.h"
#include "linguistic/automata/refinable_partition.h"

namespace tavorine {

/// For each class of equivalent states its number.
bool numberClasses(Context&, const MutableAutomaton&, const RefinablePartition& classes, Array<u32>& numbers);

}  // namespace tavorine
