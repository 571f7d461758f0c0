// The pixels of a straight line, by Bresenham's walk. It always goes from left to right, so that a line has the same
// pixels whichever way it was written.
#pragma once

#include <utility>

#include "tavorine/types.h"

namespace tavorine {

/// Calls `visit(x, y)` for each pixel, both ends included.
template <class Visit>
void forEachPixelOfLine(i32 x0, i32 y0, i32 x1, i32 y1, Visit visit) {
  if (x1 < x0) {
    std::swap(x0, x1);
    std::swap(y0, y1);
  }
  const i32 width = x1 - x0, height = y1 < y0 ? y0 - y1 : y1 - y0, down = y1 < y0 ? -1 : 1;
  const bool steep = height > width;
  const i32 major = steep ? height : width, minor = steep ? width : height;
  i32 error = 2 * minor - major;
  visit(x0, y0);
  for (i32 i = 0; i < major; i++) {
    // By masks: branches would be mispredicted at every few pixels.
    const i32 diagonal = ~(error >> 31);
    x0 += (diagonal & 1) | !steep;
    y0 += down & (diagonal | -i32(steep));
    error += 2 * minor - (diagonal & 2 * major);
    visit(x0, y0);
  }
}

}  // namespace tavorine
