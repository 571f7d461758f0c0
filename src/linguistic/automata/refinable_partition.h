// Splits the numbers from 0 to n - 1 into sets, over and over: mark some members, then `split` makes the marked ones of
// each set a set of their own. The smaller part moves, so that a number moves at most log n times.
#pragma once

#include <algorithm>

#include "core/array.h"

namespace tavorine {

class RefinablePartition {
 public:
  /// Begins with one set for each value of `keyOf`, in ascending order. All memory is taken here.
  template <class KeyOf>
  bool init(Context& ctx, u32 count, KeyOf keyOf) {
    if (!members_.resizeForOverwrite(ctx, count) || !places_.resizeForOverwrite(ctx, count) ||
        !setOf_.resizeForOverwrite(ctx, count) || !sets_.reserve(ctx, count) || !touched_.reserve(ctx, count)) {
      return false;
    }
    ctx_ = &ctx;
    for (u32 i = 0; i < count; i++) members_[i] = i;
    std::sort(members_.begin(), members_.end(),
              [&](u32 a, u32 b) { return std::pair(keyOf(a), a) < std::pair(keyOf(b), b); });
    for (u32 i = 0; i < count; i++) {
      if (i == 0 || keyOf(members_[i]) != keyOf(members_[i - 1])) sets_.appendReserved({i, i, 0});
      sets_.last().end = i + 1;
      places_[members_[i]] = i;
      setOf_[members_[i]] = sets_.count() - 1;
    }
    return true;
  }

  u32 count() const { return sets_.count(); }
  u32 setOf(u32 member) const { return setOf_[member]; }
  std::span<const u32> operator[](u32 set) const {
    return std::span<const u32>(members_).subspan(sets_[set].first, sets_[set].end - sets_[set].first);
  }

  /// Not twice before a `split`. The marked members stand at the front of their set.
  void mark(u32 member) {
    Set& set = sets_[setOf_[member]];
    const u32 place = places_[member], front = set.first + set.marked;
    std::swap(members_[place], members_[front]);
    places_[members_[place]] = place;
    places_[member] = front;
    if (set.marked++ == 0) touched_.appendReserved(setOf_[member]);
  }

  /// New sets are numbered from `count` on.
  void split();

 private:
  struct Set {
    u32 first, end, marked;
  };
  Array<u32> members_;  ///< set after set
  Array<u32> places_;   ///< of each number in `members_`
  Array<u32> setOf_;
  Array<Set> sets_;
  Array<u32> touched_;  ///< sets with marked members
  Context* ctx_ = nullptr;
};

}  // namespace tavorine
