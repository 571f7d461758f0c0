// The alternatives at one place as they are shown: the best first, each of them once.
#pragma once

#include <algorithm>

#include "tavorine/types.h"

namespace tavorine {

struct AlternativeOrder {
  static constexpr i32 Capacity = 40;
  static constexpr f32 NotShown = -1e30f;

  i32 indices[Capacity];
  i32 count = 0;
  i32 chosenRank = -1;  ///< where the alternative is that the text uses, or its equal; -1: nowhere

  bool contains(i32 index) const { return std::find(indices, indices + count, index) != indices + count; }

  /// Lists the best of `available` alternatives. `scoreOf(i)` may be `NotShown`; `same(a, b)` tells which are equal.
  template <class ScoreOf, class Same>
  void fill(u32 available, i32 chosen, const ScoreOf& scoreOf, const Same& same) {
    count = 0;
    for (i32 i = 0; i < i32(available); i++) {
      const f32 score = scoreOf(i);
      if (score == NotShown) continue;
      if (const i32 equal = rankOf(i, same); equal >= 0) {
        if (score <= scoreOf(indices[equal])) continue;
        remove(equal);
      }
      i32 rank = count;
      while (rank > 0 && scoreOf(indices[rank - 1]) < score) rank--;
      insert(rank, i);
    }
    chosenRank = chosen >= 0 && chosen < i32(available) ? rankOf(chosen, same) : -1;
  }

 private:
  template <class Same>
  i32 rankOf(i32 index, const Same& same) const {
    for (i32 rank = 0; rank < count; rank++) {
      if (indices[rank] == index || same(indices[rank], index)) return rank;
    }
    return -1;
  }
  /// When there are too many the last one drops out.
  void insert(i32 rank, i32 index) {
    if (rank == Capacity) return;
    if (count < Capacity) count++;
    std::copy_backward(indices + rank, indices + count - 1, indices + count);
    indices[rank] = index;
  }
  void remove(i32 rank) {
    std::copy(indices + rank + 1, indices + count, indices + rank);
    count--;
  }
};

}  // namespace tavorine
