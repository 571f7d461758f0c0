// Places and directions of the plane in double precision.
#pragma once

#include <cmath>
#include <numbers>

#include "core/ink/box.h"
#include "tavorine/context.h"

namespace tavorine {

struct PlaneVector {
  static constexpr f64 HalfTurn = std::numbers::pi, QuarterTurn = HalfTurn / 2;

  template <class T>
  static PlaneVector of(Point<T> point) {
    return {f64(point.x), f64(point.y)};
  }
  /// Of length 1. The sine is taken from the cosine; the last bits that this gives decide some features.
  static PlaneVector atAngle(f64 angle) { return {std::cos(angle), std::cos(QuarterTurn - angle)}; }

  friend PlaneVector operator+(PlaneVector a, PlaneVector b) { return {a.x + b.x, a.y + b.y}; }
  friend PlaneVector operator-(PlaneVector a, PlaneVector b) { return {a.x - b.x, a.y - b.y}; }
  friend PlaneVector operator*(PlaneVector a, f64 factor) { return {a.x * factor, a.y * factor}; }
  friend PlaneVector operator/(PlaneVector a, f64 divisor) { return {a.x / divisor, a.y / divisor}; }
  bool operator==(const PlaneVector&) const = default;

  f64 dot(PlaneVector other) const { return x * other.x + y * other.y; }
  f64 squaredLength() const { return dot(*this); }
  f64 length(Context& ctx) const { return ctx.maths->hostSqrt(squaredLength()); }
  f64 angle(Context& ctx) const { return ctx.maths->hostAtan2(y, x); }

  f64 x, y;
};

}  // namespace tavorine
