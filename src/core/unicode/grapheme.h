// Where a text may be cut: what a writer takes for one character can be several code points.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

/// Whether `next` belongs to the character that `previous` is part of. `beforePrevious` is the code point before it in
/// the same character, -1 when `previous` is its first.
bool joinsGraphemeCluster(i32 beforePrevious, i32 previous, i32 next);

}  // namespace tavorine
