/*
 * Changes ink at random so that it looks like another hand. Points are scaled until the longer
 * side of the ink is 1, so a strength means the same for small and large writing; then they pass
 * through one linear map, a shift of their stroke and three waves, and are scaled back. The first
 * stroke must have a point, from which the bounds start.
 */
#include "train/distortion.h"

#include <algorithm>

namespace tavorine::train {

Bounds boundsOf(const std::vector<Stroke>& strokes) {
  f32 left = strokes[0][0].x, right = left, top = strokes[0][0].y, bottom = top;
  for (const Stroke& stroke : strokes) {
    for (const auto& [x, y] : stroke) {
      left = std::min(left, x), right = std::max(right, x);
      top = std::min(top, y), bottom = std::max(bottom, y);
    }
  }
  return {left, right, top, bottom};
}

void distort(std::vector<Stroke>& strokes, f32 strength, Random& random) {
  const auto [left, right, top, bottom] = boundsOf(strokes);
  // At least 1, so that a single dot does not divide by zero.
  const f32 size = std::max({right - left, bottom - top, 1.0f});

  // One linear map for all.
  const f32 angle = strength * 0.12f * random.normal(), slant = strength * 0.2f * random.normal();
  // The exponential keeps the factor above zero: 0.15 gives 1.16, -0.15 gives 0.86.
  const f32 stretch = std::exp(strength * 0.15f * random.normal());
  const f32 xx = std::cos(angle) * stretch, xy = std::sin(angle) + slant;
  const f32 yx = -std::sin(angle), yy = std::cos(angle);

  // Gentle waves, each along one axis.
  struct Wave {
    f32 x, y, phase, moveX, moveY;
  } waves[3];
  for (Wave& wave : waves) {
    wave = {random.within(5), random.within(5), random.within(3.1416f), strength * 0.025f * random.normal(),
            strength * 0.025f * random.normal()};
  }

  for (Stroke& stroke : strokes) {
    const f32 moveX = strokes.size() == 1 ? 0 : strength * 0.03f * random.normal();
    const f32 moveY = strokes.size() == 1 ? 0 : strength * 0.03f * random.normal();
    for (auto& point : stroke) {
      const f32 x = (point.x - left) / size, y = (point.y - top) / size;
      f32 newX = xx * x + xy * y + moveX, newY = yx * x + yy * y + moveY;
      for (const Wave& wave : waves) {
        const f32 height = std::sin(wave.x * x + wave.y * y + wave.phase);
        newX += wave.moveX * height;
        newY += wave.moveY * height;
      }
      // The corner is not added back, so ink that began at x = 100 now begins near 0.
      point = {newX * size, newY * size};
    }
  }
}

}  // namespace tavorine::train
