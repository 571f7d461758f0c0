// A set of automaton states, in ascending order.
#pragma once

#include <algorithm>

#include "core/array.h"

namespace tavorine {

class SortedIntSet {
 public:
  u32 count() const { return values_.count(); }
  bool empty() const { return values_.empty(); }
  const i32* begin() const { return values_.begin(); }
  const i32* end() const { return values_.end(); }

  bool contains(i32 value) const { return std::binary_search(begin(), end(), value); }
  bool insert(Context& ctx, i32 value) {
    const i32* at = values_.empty() || value > values_.last() ? end() : std::lower_bound(begin(), end(), value);
    return (at != end() && *at == value) || values_.insert(ctx, u32(at - begin()), value);
  }
  bool insertAll(Context& ctx, const SortedIntSet& other);

 private:
  Array<i32> values_;
};

}  // namespace tavorine
