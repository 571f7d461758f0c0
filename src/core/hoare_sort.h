// Quicksort with Hoare's partition around the middle element, n log n as a rule. The order in which it leaves equal
// keys decides between readings, so no library's sort may take its place.
#pragma once

#include <span>
#include <utility>

namespace tavorine {

/// The least key comes first.
template <class T, class KeyOf>
void hoareSort(std::span<T> items, const KeyOf& keyOf) {
  while (items.size() > 1) {
    const auto pivot = keyOf(items[(items.size() - 1) / 2]);
    size_t low = 0, high = items.size() - 1;
    for (;;) {
      while (keyOf(items[low]) < pivot) low++;
      while (pivot < keyOf(items[high])) high--;
      if (low >= high) break;
      std::swap(items[low++], items[high--]);
    }
    // Only the shorter part takes a call of its own, which keeps the stack shallow.
    std::span<T> shorter = items.first(high + 1), longer = items.subspan(high + 1);
    if (shorter.size() > longer.size()) std::swap(shorter, longer);
    hoareSort(shorter, keyOf);
    items = longer;
  }
}

}  // namespace tavorine
