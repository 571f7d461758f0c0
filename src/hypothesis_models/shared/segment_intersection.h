// Where two steps of the pen cross.
#pragma once

#include <cmath>

#include "core/ink/box.h"

namespace tavorine {

inline Box boxOfStep(Point<f32> from, Point<f32> to) {
  return {std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x), std::max(from.y, to.y)};
}

/// Edges count.
inline bool boxesMeet(const Box& a, const Box& b) {
  return a.minX <= b.maxX && b.minX <= a.maxX && a.minY <= b.maxY && b.minY <= a.maxY;
}

/// Whether the step from p1 to p2 meets that from p3 to p4, ends included, and where. Parallel steps never do.
inline bool segmentsIntersect(Point<f32> p1, Point<f32> p2, Point<f32> p3, Point<f32> p4, Point<f32>& crossing) {
  constexpr f64 parallelBelow = 1e-10;
  const Box first = boxOfStep(p1, p2), second = boxOfStep(p3, p4);
  if (!boxesMeet(first, second)) return false;

  const f64 firstX = f64(p2.x) - f64(p1.x), firstY = f64(p2.y) - f64(p1.y);
  const f64 secondX = f64(p4.x) - f64(p3.x), secondY = f64(p4.y) - f64(p3.y);
  const f64 determinant = firstX * secondY - firstY * secondX;
  if (std::abs(determinant) < parallelBelow) return false;
  const f64 alongFirst = ((f64(p3.x) - f64(p1.x)) * secondY - (f64(p3.y) - f64(p1.y)) * secondX) / determinant;
  // On a level or upright step it must lie exactly, or rounding would push it out of that step's box.
  crossing = {secondX == 0 ? p3.x : f32(f64(p1.x) + alongFirst * firstX),
              secondY == 0 ? p3.y : f32(f64(p1.y) + alongFirst * firstY)};
  const Box point = boxOfStep(crossing, crossing);
  return boxesMeet(point, first) && boxesMeet(point, second);
}

}  // namespace tavorine
