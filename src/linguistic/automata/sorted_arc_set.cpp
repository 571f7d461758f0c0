/*
 * Keeps arcs in one sorted array, where binary search finds an arc, its place or all arcs of a
 * state. `insert` keeps the order, while `append` breaks it until `sortUnique` is called. The
 * table gives hosts the same operations, with arcs as records or as single numbers.
 */
#include "linguistic/automata/sorted_arc_set.h"

namespace tavorine {

bool SortedArcSet::find(const ArcTriple& arc, u32& position) const {
  position = u32(std::lower_bound(begin(), end(), arc) - begin());
  return position < count() && arcs_[position] == arc;
}

std::span<const ArcTriple> SortedArcSet::from(i32 state) const {
  // Only the source is compared, so a state without arcs gives an empty span.
  return {std::ranges::lower_bound(arcs_, state, {}, &ArcTriple::from),
          std::ranges::upper_bound(arcs_, state, {}, &ArcTriple::from)};
}

bool SortedArcSet::insert(Context& ctx, const ArcTriple& arc, u8* keepsDeterministic) {
  u32 at;
  const bool isKnown = find(arc, at);
  if (keepsDeterministic) {
    // Arcs with the same source and label stand together, so a competing one must be next to the
    // new arc's place. With targets 2 and 5 there, target 3 meets both.
    const bool competes = (at > 0 && arcs_[at - 1].competesWith(arc)) || (at < count() && arcs_[at].competesWith(arc));
    *keepsDeterministic = isKnown || !competes;
  }
  return isKnown || arcs_.insert(ctx, at, arc);
}

void SortedArcSet::sortUnique() {
  if (!std::is_sorted(begin(), end())) std::sort(arcs_.begin(), arcs_.end());
  // `std::unique` drops only equal neighbours, so it needs the sorted order.
  arcs_.truncate(u32(std::unique(arcs_.begin(), arcs_.end()) - arcs_.begin()));
}

constinit const SortedArcSet::Statics SortedArcSet::statics = {
    .arcSetReserve = [](Context& ctx, Self* self, u32 count) -> i32 { return self->arcs_.reserve(ctx, count); },
    .arcSetFind = [](Context&, const Self* self, i32 from, u32 label, i32 to, u32* position) -> i32 {
      return self->find({from, label, to}, *position);
    },
    .arcSetInsert = [](Context& ctx, Self* self, i32 from, u32 label, i32 to) -> i32 {
      return self->insert(ctx, {from, label, to});
    },
    .arcSetInsertChecked = [](Context& ctx, Self* self, i32 from, u32 label, i32 to, u8* keeps) -> i32 {
      return self->insert(ctx, {from, label, to}, keeps);
    },
    .arcSetAppend = [](Context& ctx, Self* self, i32 from, u32 label, i32 to) -> i32 {
      return self->append(ctx, {from, label, to});
    },
    .arcSetFindRecord = [](Context&, const Self* self, const ArcTriple* arc, u32* position) -> i32 {
      return self->find(*arc, *position);
    },
    .arcSetInsertRecord = [](Context& ctx, Self* self, const ArcTriple* arc) -> i32 { return self->insert(ctx, *arc); },
    .arcSetInsertRecordChecked = [](Context& ctx, Self* self, const ArcTriple* arc, u8* keeps) -> i32 {
      return self->insert(ctx, *arc, keeps);
    },
    .arcSetAppendRecord = [](Context& ctx, Self* self, const ArcTriple* arc) -> i32 { return self->append(ctx, *arc); },
    .arcSetLowerBound = [](Context&, const Self* self, i32 from, u32 label, u32* position) -> i32 {
      // No target is smaller, so the search ends at the first arc with this source and label, or
      // where one would belong.
      const ArcTriple lowest = {from, label, INT32_MIN};
      self->find(lowest, *position);
      return *position < self->count() && self->arcs_[*position].competesWith(lowest);
    },
    .arcSetSortRange =
        [](Context&, Self* self, i32 first, i32 last) {
          // `last` is included: 2 and 4 sort three arcs. A range outside the array is left alone.
          if (first < 0 || first >= last || u32(last) >= self->count()) return;
          std::sort(self->arcs_.begin() + first, self->arcs_.begin() + last + 1);
        },
    .arcSetSortUnique = [](Context&, Self* self) { self->sortUnique(); },
};

}  // namespace tavorine
