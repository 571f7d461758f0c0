// A record for each hypothesis of a lattice, made position by position. The storage serves one lattice after another.
#pragma once

#include "core/array.h"

namespace tavorine {

template <class Record>
class PerHypothesis {
 public:
  /// Afterwards the position has so many records; those that it lacked are zero.
  bool provide(Context& ctx, i32 position, u32 count) {
    const u32 at = u32(position);
    return (at < positions_.count() || positions_.resize(ctx, u64(at) + 1)) && positions_[at].resize(ctx, count);
  }
  void clear() {
    for (Array<Record>& records : positions_) records.clear();
  }

  /// Null where nothing was provided, as for the start.
  const Record* find(i32 position, u32 hypothesis) const {
    const u32 at = u32(position);
    return at < positions_.count() && hypothesis < positions_[at].count() ? &positions_[at][hypothesis] : nullptr;
  }
  Record& at(i32 position, u32 hypothesis) { return positions_[u32(position)][hypothesis]; }

 private:
  Array<Array<Record>> positions_;
};

}  // namespace tavorine
