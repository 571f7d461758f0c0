// Brings equal records together. Only their keys move, and name them by index.
#pragma once

#include <array>

#include "core/hoare_sort.h"
#include "tavorine/types.h"

namespace tavorine {

template <size_t Words>
struct SortKey {
  std::array<u32, Words> words;
  u32 index;

  friend bool operator<(const SortKey& a, const SortKey& b) {
    for (size_t i = 0; i < Words; i++) {
      if (a.words[i] != b.words[i]) return a.words[i] < b.words[i];
    }
    return false;
  }
};

/// A signed number as a word of a key.
constexpr u32 signedWord(i32 value) {
  return u32(value) ^ 0x80000000;
}

template <size_t Words>
void sortKeys(std::span<SortKey<Words>> keys) {
  hoareSort(keys, [](const SortKey<Words>& key) -> const SortKey<Words>& { return key; });
}

}  // namespace tavorine
