// Brings equal records together. Only their keys move, and name them by index.
//
// Keys have many words, but few of their bits differ within one position. As a rule those bits fit into one number,
// which compares several times as fast and with the same outcome, so that equal keys are left in the same order too.
#pragma once

#include <array>
#include <bit>

#include "core/array.h"
#include "core/hoare_sort.h"

namespace tavorine {

template <size_t Words>
struct SortKey {
  std::array<u32, Words> words;
  u32 index;

  bool hasSameWords(const SortKey& other) const {
    u32 differing = 0;
    for (size_t i = 0; i < Words; i++) differing |= words[i] ^ other.words[i];
    return differing == 0;
  }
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
class KeySorter {
 public:
  using Key = SortKey<Words>;

  /// Room for sorting so many.
  [[nodiscard]] bool reserve(Context& ctx, u32 count) {
    return packed_.reserve(ctx, count) && copy_.reserve(ctx, count);
  }
  void release() { *this = {}; }

  void sort(std::span<Key> keys) {
    if (keys.size() < 2) return;
    const u32 placeBits = u32(std::bit_width(keys.size()));
    if (!pack(keys, 64 - placeBits)) return hoareSort(keys, [](const Key& key) -> const Key& { return key; });
    const std::span<u64> packed = packed_.all();
    for (size_t i = 0; i < keys.size(); i++) packed[i] = packed[i] << placeBits | i;
    const u64 placeMask = (u64{1} << placeBits) - 1;
    hoareSort(packed, [placeMask](u64 key) { return key | placeMask; });
    copy_.clear();
    copy_.appendAllReserved(keys);
    for (size_t i = 0; i < keys.size(); i++) keys[i] = copy_[size_t(packed[i] & placeMask)];
  }

 private:
  /// Strings together the bits in which the keys differ, run by run. False: they are more than `room`.
  bool pack(std::span<const Key> keys, u32 room) {
    std::array<u32, Words> differing = {};
    for (const Key& key : keys) {
      for (size_t word = 0; word < Words; word++) differing[word] |= key.words[word] ^ keys[0].words[word];
    }
    u32 needed = 0;
    for (const u32 bits : differing) needed += u32(std::popcount(bits));
    if (needed > room) return false;

    packed_.assignReserved(u32(keys.size()), 0);
    const std::span<u64> packed = packed_.all();
    for (size_t word = 0; word < Words; word++) {
      for (u32 bits = differing[word]; bits != 0;) {
        const i32 above = std::countl_zero(bits), width = std::countl_one(bits << above), below = 32 - above - width;
        const u32 run = ~0u >> above & ~0u << below;
        for (size_t i = 0; i < keys.size(); i++) packed[i] = packed[i] << width | (keys[i].words[word] & run) >> below;
        bits ^= run;
      }
    }
    return true;
  }

  Array<u64> packed_;
  Array<Key> copy_;
};

}  // namespace tavorine
