// Several arrays in one allocation. Whoever owns them lists them once, in a function that runs twice: first to add up
// the size, then to set the pointers.
#pragma once

#include <algorithm>

#include "core/array.h"

namespace tavorine {

class BlockLayout {
 public:
  /// Each array starts zeroed, and so that no load of a whole vector register reaches into two cache lines.
  template <class T>
  void place(T*& array, u64 count) {
    if (start_) array = reinterpret_cast<T*>(start_ + size_);
    size_ += (count * sizeof(T) + Alignment - 1) / Alignment * Alignment;
  }

  /// `arrange` is called with a layout and places the arrays.
  template <class Arrange>
  static bool allocate(Context& ctx, Array<u8, GrowExactly>& block, Arrange arrange) {
    BlockLayout layout;
    arrange(layout);
    if (!block.resizeForOverwrite(ctx, layout.size_ + Alignment)) return false;
    std::fill(block.begin(), block.end(), u8{0});
    layout = {};
    layout.start_ = block.data() + marginOf(block);
    arrange(layout);
    return true;
  }

  /// Between blocks that were arranged alike. Their arrays need not begin equally far inside them.
  static void copy(std::span<const u8> from, std::span<u8> to) {
    std::copy_n(from.data() + marginOf(from), from.size() - Alignment, to.data() + marginOf(to));
  }

 private:
  static constexpr u32 Alignment = 32;
  static size_t marginOf(std::span<const u8> block) { return (0 - uintptr_t(block.data())) % Alignment; }

  u8* start_ = nullptr;
  u64 size_ = 0;
};

}  // namespace tavorine
