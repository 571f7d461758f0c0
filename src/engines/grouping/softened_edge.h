// How far some ink reaches towards the ink that follows it. A tail that sweeps under the next character does not make
// the two overlap: points count less and less beyond 80 % of the follower's extent across the writing.
#pragma once

#include <span>

#include "core/ink/box.h"
#include "tavorine/context.h"

namespace tavorine {

/// The far edge of `points` (whose box is `box`) along x when the writing is horizontal, else along y. It is the edge
/// of the box when the follower has no extent across the writing.
f32 softenedEdge(Context&, std::span<const Point<f32>> points, const Box& box, const Box& follower, bool horizontal);

}  // namespace tavorine
