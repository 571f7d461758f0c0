// From the syntax tree of a regular expression to an automaton.
#pragma once

#include "linguistic/grammar/regex_node.h"
#include "tavorine/host_types.h"

namespace tavorine {

/// `labels` is the alphabet whose labels the tree has.
bool buildAutomaton(Context&, const HostAlphabet& labels, const RegexNode& tree, MutableAutomaton& automaton);

}  // namespace tavorine
