/*
 * Scales each point's reach from the near edge of the box by a logistic weight, which falls with
 * the point's place across the follower, and returns the farthest result.
 */
#include "engines/grouping/softened_edge.h"

namespace tavorine {

f32 softenedEdge(Context& ctx, std::span<const Point<f32>> points, const Box& box, const Box& follower,
                 bool horizontal) {
  constexpr f32 HalfWeightAt = 0.8f, Steepness = 20, Saturation = 75;
  const f32 crossMin = horizontal ? follower.minY : follower.minX;
  const f32 crossExtent = (horizontal ? follower.maxY : follower.maxX) - crossMin;
  if (crossExtent == 0) return horizontal ? box.maxX : box.maxY;

  const f32 start = horizontal ? box.minX : box.minY;
  f32 edge = start;
  for (const Point<f32> point : points) {
    f32 reach = horizontal ? point.x : point.y;
    // At 80 % z is 0 and the reach is halved; at 100 % z is 4 and about 2 % is left. Beyond 75
    // either way the weight is practically 0 or 1, and the exponential is not needed.
    const f32 z = Steepness * (((horizontal ? point.y : point.x) - crossMin) / crossExtent - HalfWeightAt);
    if (z > Saturation) continue;
    if (z >= -Saturation) reach = start + f32(1 / (ctx.maths->hostExp(f64(z)) + 1)) * (reach - start);
    edge = std::max(edge, reach);
  }
  return edge;
}

}  // namespace tavorine
