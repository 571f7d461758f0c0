// Takes the elements out of an array for which a test holds.
#pragma once

#include <algorithm>

#include "core/array.h"

namespace tavorine {

/// The others keep their order. (The form in std::ranges gives a subrange, which clang before 16 cannot compile with
/// GCC's library, and so neither can `make tidy`.)
template <class AnyArray, class Test>
void removeIf(AnyArray& array, const Test& isUnwanted) {
  array.truncate(u32(std::remove_if(array.begin(), array.end(), isUnwanted) - array.begin()));
}

}  // namespace tavorine
