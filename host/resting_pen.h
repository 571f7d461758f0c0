// What an application can do about a pen that rests on the paper.
#pragma once

#include <cmath>

#include "host/engine.h"

namespace tavorine::host {

/// Sensors tremble. A pen that rests for a second gives a hundred tiny turns, and the writing is then taken to be far
/// smaller than it is. This leaves out every point that lies nearer than `least` to the last one kept. A two hundredth
/// of a small letter's height does for a pen that rests. One that trembles while it writes slowly needs a twentieth,
/// which costs clean words less than one in a hundred.
template <class T>
std::vector<Point<T>> withoutRests(std::span<const Point<T>> points, f64 least) {
  std::vector<Point<T>> kept;
  for (const Point<T>& point : points) {
    if (kept.empty() || std::hypot(f64(point.x) - kept.back().x, f64(point.y) - kept.back().y) >= least) {
      kept.push_back(point);
    }
  }
  return kept;
}

}  // namespace tavorine::host
