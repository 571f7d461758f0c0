// A list of limited length in somebody else's memory, for the best few of many: what is pushed beyond its end is lost.
#pragma once

#include <algorithm>
#include <span>

#include "tavorine/types.h"

namespace tavorine {

template <class T>
class BoundedList {
 public:
  explicit BoundedList(std::span<T> room, u32 count = 0)
      : items_(room.data()), capacity_(u32(room.size())), count_(count) {}

  u32 count() const { return count_; }
  bool isFull() const { return count_ == capacity_; }
  T* begin() const { return items_; }
  T* end() const { return items_ + count_; }

  /// Behind all items for which `staysAhead` holds; it is asked from the end of the list.
  template <class StaysAhead>
  void insert(const T& item, const StaysAhead& staysAhead) {
    u32 at = count_;
    while (at > 0 && !staysAhead(items_[at - 1])) at--;
    if (at == capacity_) return;
    if (!isFull()) count_++;
    std::move_backward(items_ + at, items_ + count_ - 1, items_ + count_);
    items_[at] = item;
  }
  /// The list is not full.
  void append(const T& item) { items_[count_++] = item; }
  void remove(T* item) {
    std::move(item + 1, end(), item);
    count_--;
  }

 private:
  T* items_;
  u32 capacity_, count_;
};

}  // namespace tavorine
