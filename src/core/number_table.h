// Finds things that are kept elsewhere, under numbers from 0 on, by what they are: a hash table of just the numbers.
#pragma once

#include <bit>

#include "core/array.h"

namespace tavorine {

class NumberTable {
 public:
  static constexpr u32 Free = 0xFFFFFFFF;

  /// For things that are told apart by a list of values: begin with 0 and add them one by one.
  static constexpr u64 hashWith(u64 hash, u32 value) { return (hash ^ hash >> 31 ^ value) * 0xD6E8FEB86659FD93; }

  /// Room for `count` numbers in all. `hashOf(number)` is asked for those that are there.
  template <class HashOf>
  bool reserve(Context& ctx, u64 count, HashOf hashOf) {
    const u64 needed = count + (count + 1) / 2;
    if (needed <= slots_.count()) return true;
    Array<u32, GrowExactly> former;
    if (!former.assign(ctx, std::bit_ceil(needed), Free)) return false;
    slots_.swap(former);
    for (u32 number : former) {
      if (number != Free) slotFor(hashOf(number), [](u32) { return false; }) = number;
    }
    return true;
  }

  /// The number for which `isSought(number)` holds, or `Free`, which the caller may replace when there is room.
  template <class IsSought>
  u32& slotFor(u64 hash, IsSought isSought) {
    const u32 mask = slots_.count() - 1;
    u32 slot = u32(hash * 0x9E3779B97F4A7C15 >> 32) & mask;
    while (slots_[slot] != Free && !isSought(slots_[slot])) slot = (slot + 1) & mask;
    return slots_[slot];
  }

 private:
  Array<u32, GrowExactly> slots_;  ///< a power of two, at least a third of them free
};

}  // namespace tavorine
