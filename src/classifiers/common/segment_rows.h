// A row of values for each segment. Segment (position, span) ends at `position` and covers span + 1 positions. With a
// window the rows form a ring: a position takes over those of the position that many before it.
#pragma once

#include <algorithm>

#include "core/array.h"

namespace tavorine {

template <class T>
class SegmentRows {
 public:
  /// A window of 0 keeps all positions. What the rows held is void when one of the numbers changes.
  void arrange(i32 spanCount, u32 width = 1, i32 window = 0) {
    spanCount_ = u32(spanCount);
    width_ = width;
    window_ = window;
  }
  /// New rows are for the caller to fill.
  [[nodiscard]] bool reserve(Context& ctx, i32 positionCount) {
    const u64 count = u64(window_ == 0 ? positionCount : std::min(positionCount, window_)) * spanCount_ * width_;
    return count <= values_.count() || values_.resizeForOverwrite(ctx, count);
  }
  void release() { values_.release(); }

  std::span<T> row(i32 position, i32 span) { return {values_.data() + startOf(position, span), width_}; }
  std::span<const T> row(i32 position, i32 span) const { return {values_.data() + startOf(position, span), width_}; }
  /// For rows of one value.
  T& at(i32 position, i32 span) { return values_[startOf(position, span)]; }
  const T& at(i32 position, i32 span) const { return values_[startOf(position, span)]; }

 private:
  size_t startOf(i32 position, i32 span) const {
    const size_t start = (size_t(window_ == 0 ? position : position % window_) * spanCount_ + size_t(span)) * width_;
    TAVORINE_CHECK(u32(span) < spanCount_ && start + width_ <= values_.count());
    return start;
  }

  Array<T> values_;
  u32 spanCount_ = 1, width_ = 1;
  i32 window_ = 0;
};

}  // namespace tavorine
