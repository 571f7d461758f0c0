// SortedIntSet: a set of automaton states, in ascending order.
#pragma once

#include <algorithm>

#include "core/array.h"
#include "linguistic/embeddable.h"

namespace tavorine {

// Holds the values in one array, ascending and without duplicates. The binary searches and the
// merge in insertAll rely on both, so a new value has to go in at the position that find gives.
class SortedIntSet final : public Embeddable {
 public:
  static constexpr u32 typeId = TypeId::SortedIntSet;
  using Self = SortedIntSet;

  bool init(Context&) { return true; }
  bool init(Context& ctx, const SortedIntSet& source) { return values_.assign(ctx, source.values_.all()); }

  u32 count() const { return values_.count(); }
  bool empty() const { return values_.empty(); }
  const i32* begin() const { return values_.begin(); }
  const i32* end() const { return values_.end(); }

  bool contains(i32 value) const { return std::binary_search(begin(), end(), value); }
  /// `position` is where the value is or belongs.
  bool find(i32 value, u32& position) const {
    // A value above the last one belongs at the end and needs no search, which helps when a set is
    // filled in ascending order. The test for an empty set must come before last(). In {3, 7}, 5
    // gives position 1 and 9 gives position 2, both as not found.
    position = empty() || value > values_.last() ? count() : u32(std::lower_bound(begin(), end(), value) - begin());
    return position < count() && values_[position] == value;
  }
  bool insert(Context& ctx, i32 value) {
    u32 position;
    // Also true for a value that was there already; false means that the array could not take it.
    return find(value, position) || values_.insert(ctx, position, value);
  }
  bool insertAll(Context& ctx, const SortedIntSet& other);

  struct Statics {
    void (*intSetClear)(Context&, Self*);
    i32 (*intSetReserve)(Context&, Self*, u32 count);
    i32 (*intSetFind)(Context&, const Self*, i32 value, u32* position);
    i32 (*insertSortedInt)(Context&, Self*, i32 value);
    void (*intSetRemove)(Context&, Self*, i32 value);
    i32 (*intSetInsertAll)(Context&, Self*, const Self* other);
  };
  static const Statics statics;

 private:
  Array<i32> values_;
};

}  // namespace tavorine
