// Several arrays in one allocation. Whoever owns them lists them once, in a function that runs twice: first to add up
// the size, then to set the pointers.
#pragma once

#include "core/array.h"

namespace tavorine {

class BlockLayout {
 public:
  /// Each array starts on a 16-byte boundary, zeroed.
  template <class T>
  void place(T*& array, u64 count) {
    if (start_) array = reinterpret_cast<T*>(start_ + size_);
    size_ += (count * sizeof(T) + 15) / 16 * 16;
  }

  /// `arrange` is called with a layout and places the arrays.
  template <class Arrange>
  static bool allocate(Context& ctx, Array<u8, GrowExactly>& block, Arrange arrange) {
    BlockLayout layout;
    arrange(layout);
    if (!block.assign(ctx, layout.size_, 0)) return false;
    layout = {};
    layout.start_ = block.data();
    arrange(layout);
    return true;
  }

 private:
  u8* start_ = nullptr;
  u64 size_ = 0;
};

}  // namespace tavorine
