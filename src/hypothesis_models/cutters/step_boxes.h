// The steps of a stroke in a tree of boxes, to find those that lie at some place. A scribble runs over each place again
// and again, so going through all steps for each of them would take the square of its length.
#pragma once

#include <bit>
#include <cfloat>

#include "core/array.h"
#include "core/ink/box.h"
#include "hypothesis_models/shared/segment_intersection.h"

namespace tavorine {

class StepBoxes {
 public:
  /// Step i leads from point i to the next.
  bool build(Context& ctx, std::span<const Point<f32>> points) {
    constexpr Box nothing = {FLT_MAX, FLT_MAX, -FLT_MAX, -FLT_MAX};
    stepCount_ = u32(points.size()) - 1;
    leafCount_ = std::bit_ceil(stepCount_);
    if (!boxes_.assign(ctx, u64(leafCount_) * 2, nothing)) return false;
    // A step without length crosses nothing. Where the pen rests, each of thousands would be compared with each.
    for (u32 step = 0; step < stepCount_; step++) {
      const Point<f32> from = points[step], to = points[step + 1];
      if (from != to) boxes_[leafCount_ + step] = boxOfStep(from, to);
    }
    for (u32 node = leafCount_ - 1; node > 0; node--) {
      unionBox(boxes_[node], boxes_[2 * node]);
      unionBox(boxes_[node], boxes_[2 * node + 1]);
    }
    return true;
  }

  /// The first step from `start` on whose box meets this one and of which `isSought(step)` holds; or false.
  template <class IsSought>
  bool find(const Box& box, u32 start, IsSought isSought) const {
    if (start >= stepCount_) return false;
    for (u32 node = leafCount_ + start;;) {
      if (boxesMeet(box, boxes_[node])) {
        if (node < leafCount_) {
          node *= 2;
          continue;
        }
        const u32 step = node - leafCount_;
        if (step >= stepCount_) return false;  // a step between the largest numbers meets even the empty boxes
        if (isSought(step)) return true;
      }
      // On to what begins behind it, in one piece as far as the tree allows.
      node++;
      node >>= std::countr_zero(node);
      if (node == 1) return false;
    }
  }

 private:
  u32 stepCount_ = 0, leafCount_ = 0;
  Array<Box> boxes_;  ///< node n holds those of 2n and 2n + 1; the leaves are the steps
};

}  // namespace tavorine
