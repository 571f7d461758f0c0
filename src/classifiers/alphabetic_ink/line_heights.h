// Sizes of ink measured by the height of its line.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

/// A divisor that must not be 0.
constexpr f32 orOne(f32 divisor) {
  return divisor == 0 ? 1 : divisor;
}

/// In 64ths.
constexpr f32 inLineHeights(f32 size, f32 lineHeight) {
  return size * 64 / orOne(lineHeight);
}

}  // namespace tavorine
