// Lets a definition grow, as x does by {x}|word, without getting higher each time.
#pragma once

#include "linguistic/grammar/nodes/regex_node.h"

namespace tavorine {

/// Moves `former`, or its children, to where the new tree refers to it. Nothing else may refer to it. It stays as it is
/// when the tree has no such reference, and after a failure: all memory is taken before anything moves.
bool extendDefinition(Context&, RegexTree& tree, RegexTree& former);

}  // namespace tavorine
