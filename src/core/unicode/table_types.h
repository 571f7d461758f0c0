// The rows of the character tables. Every table is sorted by its rows' first code point and searched by halving.
#pragma once

#include <algorithm>
#include <cstddef>

#include "tavorine/types.h"

namespace tavorine {

/// The code points `first` to `first + more` have this value.
struct ValueRange {
  i32 first;
  u16 more, value;
};

/// `count` code points from `first` on, each with `length` code points of the pool from `offset` on.
struct DecompositionRun {
  i32 first;
  u16 count, offset;
  u8 length, tagBit;
};

struct CompositionPair {
  u16 first, second, composed;
};

/// Every `step`th code point from `first` to `last` maps to the one `delta` further on.
struct CaseRun {
  i32 first, last, step, delta;
};

struct SpecialCasingEntry {
  u16 first;
  u16 lowercaseOffset, lowercaseLength, titlecaseOffset, titlecaseLength, uppercaseOffset, uppercaseLength;
  u8 language, condition;
};

/// The last row that starts at or before the code point, or null.
template <class Row, size_t N>
const Row* rowBefore(const Row (&rows)[N], i32 codePoint) {
  const Row* next =
      std::upper_bound(rows, rows + N, codePoint, [](i32 wanted, const Row& row) { return wanted < row.first; });
  return next == rows ? nullptr : next - 1;
}

}  // namespace tavorine
