/*
 * Joins ascending sets in place and offers the set's operations as a table of functions. insertAll
 * counts what is missing before it grows the array, so a union that adds nothing asks for no
 * memory, and merging a set into itself ends there too.
 */
#include "linguistic/automata/sorted_int_set.h"

namespace tavorine {

bool SortedIntSet::insertAll(Context& ctx, const SortedIntSet& other) {
  u32 missing = u32(std::count_if(other.begin(), other.end(), [&](i32 value) { return !contains(value); }));
  if (missing == 0) return true;
  const u32 count = values_.count();
  if (!values_.resizeForOverwrite(ctx, u64(count) + missing)) return false;

  // Both are merged from the end, where there is room, until all that was missing has its place.
  const i32 *own = values_.begin() + count, *theirs = other.end();
  // Merging {5, 7} into {2, 5, 9}: 9 moves to the end, 7 fills the gap, and the loop stops with 2
  // and 5 already in place. While a value is missing, `theirs` is not used up, so only `own` is
  // checked for its beginning.
  for (i32* place = values_.end(); missing > 0;) {
    const bool ownIsNext = own != values_.begin() && own[-1] >= theirs[-1];
    if (!ownIsNext) {
      *--place = *--theirs;
      missing--;
      continue;
    }
    if (own[-1] == theirs[-1]) theirs--;
    *--place = *--own;
  }
  return true;
}

constinit const SortedIntSet::Statics SortedIntSet::statics = {
    .intSetClear = [](Context&, Self* self) { self->values_.clear(); },
    .intSetReserve = [](Context& ctx, Self* self, u32 count) -> i32 { return self->values_.reserve(ctx, count); },
    .intSetFind = [](Context&, const Self* self, i32 value, u32* position) -> i32 {
      return self->find(value, *position);
    },
    .insertSortedInt = slot<&SortedIntSet::insert>,
    .intSetRemove =
        [](Context&, Self* self, i32 value) {
          if (u32 position; self->find(value, position)) self->values_.remove(position);
        },
    .intSetInsertAll = [](Context& ctx, Self* self, const Self* other) -> i32 { return self->insertAll(ctx, *other); },
};

}  // namespace tavorine
