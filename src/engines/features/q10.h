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

/// Stretches a feature so that `low` becomes -1.0 and `high` 1.0. Equal bounds leave it as it is.
inline i32 stretchQ10(i16 value, i16 low, i16 high) {
  return high == low ? value : (value - low) * 2 * OneQ10 / (high - low) - OneQ10;
}

}  // namespace tavorine
