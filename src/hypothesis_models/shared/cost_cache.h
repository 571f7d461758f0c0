// A hash table for results that are dear to compute and may be forgotten: open addressing, at most half full.
#pragma once

#include "core/array.h"

namespace tavorine {

/// A key has `u32 hash() const` and `==`.
template <class Key, class Value>
class CostCache {
 public:
  /// The pointers hold until the next key is added.
  const Value* find(const Key& key) const {
    if (count_ == 0) return nullptr;
    const Slot& slot = slots_[placeOf(key)];
    return slot.used ? &slot.value : nullptr;
  }
  /// A new key has the default value. Null: no memory.
  Value* provide(Context& ctx, const Key& key) {
    if (count_ >= slots_.count() / 2 && !grow(ctx)) return nullptr;
    Slot& slot = slots_[placeOf(key)];
    if (!slot.used) {
      slot = {key, {}, true};
      count_++;
    }
    return &slot.value;
  }
  void release() {
    slots_.release();
    count_ = 0;
  }

 private:
  static constexpr u32 FirstSlotCount = 256;
  struct Slot {
    Key key;
    Value value;
    bool used;
  };

  /// Where the key is, or would go.
  u32 placeOf(const Key& key) const {
    constexpr u32 GoldenRatio = 0x9E3779B9;
    u32 place = u32(u64(key.hash() * GoldenRatio) * slots_.count() >> 32);
    while (slots_[place].used && !(slots_[place].key == key)) place = (place + 1) & (slots_.count() - 1);
    return place;
  }
  bool grow(Context& ctx) {
    Array<Slot, GrowExactly> old;
    if (!old.resize(ctx, slots_.empty() ? FirstSlotCount : u64(slots_.count()) * 2)) return false;
    old.swap(slots_);
    for (const Slot& slot : old) {
      if (slot.used) slots_[placeOf(slot.key)] = slot;
    }
    return true;
  }

  Array<Slot, GrowExactly> slots_;
  u32 count_ = 0;
};

}  // namespace tavorine
