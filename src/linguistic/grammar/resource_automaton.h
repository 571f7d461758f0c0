// Turns what a linguistic resource accepts into an automaton that can stand in an expression.
#pragma once

#include "linguistic/automata/mutable_automaton.h"
#include "linguistic/grammar/regex_parser.h"

namespace tavorine {

/// Its symbols join those of the grammar, its costs become levels.
bool readResourceAutomaton(Context&, RegexParser& grammar, LabeledResource&, MutableAutomaton&);

}  // namespace tavorine
