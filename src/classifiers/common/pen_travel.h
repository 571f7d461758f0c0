// How far the pen moved to the left and to the right. Networks do not see in which direction a bar was drawn; this
// does.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

struct PenTravel {
  /// A bar that has this share of its length in one direction keeps its score.
  static constexpr f32 UsualShare = 0.9f;

  f32 leftward = 0, rightward = 0;

  PenTravel() = default;
  /// Of strokes [first, end).
  PenTravel(Context& ctx, const WideSequenceList& ink, u32 first, u32 end) {
    for (u32 stroke = first; stroke < end; stroke++) add(ctx, ink.sequence(stroke));
  }

  /// A move straight up or down counts half for each side.
  void add(Context& ctx, std::span<const Point<f32>> points) {
    for (size_t i = 1; i < points.size(); i++) {
      const f64 dx = points[i].x - points[i - 1].x, dy = points[i].y - points[i - 1].y;
      const f32 length = f32(ctx.maths->hostSqrt(dx * dx + dy * dy));
      if (dx <= 0) leftward += dx < 0 ? length : length / 2;
      if (dx >= 0) rightward += dx > 0 ? length : length / 2;
    }
  }

  f32 leftShare() const { return shareOf(leftward); }
  f32 rightShare() const { return shareOf(rightward); }

 private:
  f32 shareOf(f32 part) const { return leftward + rightward == 0 ? 0.5f : part / (leftward + rightward); }
};

}  // namespace tavorine
