// Ratios in Q10, where 1024 is 1.0.
#pragma once

#include "core/maths/numbers.h"

namespace tavorine {

/// part / whole in Q10. Only the lengths of long scribbles need the wide division.
inline i32 ratioQ10(i64 part, i32 whole) {
  constexpr i64 narrow = 1 << 21;
  if (part > -narrow && part < narrow) return i32(part) * 1024 / whole;
  return clampTo<i32>(part * 1024 / whole);
}

}  // namespace tavorine
