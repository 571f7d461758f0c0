// Points and axis-aligned boxes, with float or 16-bit coordinates.
#pragma once

#include <algorithm>

#include "tavorine/types.h"

namespace tavorine {

template <class T>
struct Point {
  T x, y;
  bool operator==(const Point&) const = default;
};

template <class T>
struct BoxOf {
  T minX, minY, maxX, maxY;
  bool operator==(const BoxOf&) const = default;
};
using Box = BoxOf<f32>;
using BoxI16 = BoxOf<i16>;

/// The box grows to hold the other.
template <class T>
constexpr void unionBox(BoxOf<T>& box, const BoxOf<T>& other) {
  box = {std::min(box.minX, other.minX), std::min(box.minY, other.minY), std::max(box.maxX, other.maxX),
         std::max(box.maxY, other.maxY)};
}

/// The box shrinks to what it shares with the other; where that is nothing, a minimum lies above its maximum.
template <class T>
constexpr void intersectBox(BoxOf<T>& box, const BoxOf<T>& other) {
  box = {std::max(box.minX, other.minX), std::max(box.minY, other.minY), std::min(box.maxX, other.maxX),
         std::min(box.maxY, other.maxY)};
}

template <class T>
constexpr void normalizeBox(BoxOf<T>& box) {
  if (box.minX > box.maxX) std::swap(box.minX, box.maxX);
  if (box.minY > box.maxY) std::swap(box.minY, box.maxY);
}

/// On which sides of the box a point lies: 1 left, 4 right, 2 below the least y, 8 above the greatest; 0 inside. The
/// greatest x and y themselves count as outside.
template <class T>
constexpr u32 outcode(const BoxOf<T>& box, Point<T> point) {
  const u32 x = point.x < box.minX ? 1 : point.x >= box.maxX ? 4 : 0;
  const u32 y = point.y < box.minY ? 2 : point.y >= box.maxY ? 8 : 0;
  return x + y;
}

}  // namespace tavorine
