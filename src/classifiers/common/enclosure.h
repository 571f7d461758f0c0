// How well a symbol encloses a run of text: it must lie close around it, and hold nothing that was written earlier.
#pragma once

#include <optional>

#include "core/ink/box.h"
#include "core/maths/numbers.h"

namespace tavorine {

/// The positions from `start` to before `symbolStart` are enclosed by those from there to `symbolLast`. `boxOf(first,
/// last)` gives the box of some positions, in the units of the symbol's `height`. The answer counts in so many
/// `parts` of that height; there is none when the symbol does not even touch the text.
template <class BoxOfPositions>
std::optional<i64> enclosureMisfit(const BoxOfPositions& boxOf, i32 start, i32 symbolStart, i32 symbolLast, f32 height,
                                   i32 parts) {
  const Box inner = boxOf(start, std::max(start, symbolStart - 1)), outer = boxOf(symbolStart, symbolLast);
  if (outer.minX > inner.maxX || outer.maxX < inner.minX || outer.minY > inner.maxY || outer.maxY < inner.minY) {
    return {};
  }

  // What sticks out costs much, room inside little.
  constexpr f64 RoomDivisor = 15;
  const auto measure = [&](f32 size, f64 divisor) {
    return truncateTo<i32>(f64(size) * parts / (divisor * f64(height)));
  };
  const auto side = [&](f32 outside) {
    return i64(outside > 0 ? measure(outside, 1) : measure(-outside, RoomDivisor));
  };
  f32 deepest = 0;
  for (i32 earlier = 0; earlier < start; earlier++) {
    const Box box = boxOf(earlier, earlier);
    deepest = std::max(deepest, std::min({outer.maxX - box.minX, box.maxX - outer.minX, outer.maxY - box.minY,
                                          box.maxY - outer.minY}));
  }
  return side(outer.minX - inner.minX) + side(inner.maxX - outer.maxX) + side(outer.minY - inner.minY) +
         side(inner.maxY - outer.maxY) + measure(deepest, 1);
}

}  // namespace tavorine
