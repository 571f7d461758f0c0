// The hypotheses that are being made for one position. It has room for several times as many as will be kept, and
// prunes itself when that is used up. Those that are left at the end get alternatives, are merged where they have
// reached the same state, and are pruned once more; for that they stay where they are and only their order changes.
#pragma once

#include "decoders/lexical/beam.h"
#include "decoders/lexical/hypothesis.h"
#include "decoders/lexical/key_sort.h"
#include "decoders/lexical/store_shape.h"

namespace tavorine {

class ActiveList {
 public:
  using Key = SortKey<7>;

  bool prepare(Context&, const StoreShape&, std::span<const SearchGroup>);
  void release();

  void beginPosition();
  void beginWordEnds();
  void append(const SearchHypothesis& made) { appendAfter(made, made.state, made.score); }
  /// A copy of `parent`, to be finished in its place. Its group and score must stay.
  SearchHypothesis& appendAfter(const SearchHypothesis& parent, GraphState state, Cost score) {
    if (records_.count() == capacity_) prune(2 * shape_.beamWidth);
    records_.resizeForOverwriteReserved(count() + 1);
    SearchHypothesis& made = records_.last() = parent;
    made.state = state;
    made.score = score;
    beam_.add(score, made.group());
    return made;
  }
  /// Keeps at most so many, and if it can nine tenths of twice the beam's width.
  void prune(i32 most);

  u32 count() const { return records_.count(); }
  SearchHypothesis& operator[](u32 index) { return records_[index]; }
  PathAlternatives texts(u32 index) { return texts_.all().subspan(index * shape_.textCount, shape_.textCount); }
  PathAlternatives words(u32 index) { return words_.all().subspan(index * shape_.wordCount, shape_.wordCount); }

  // ---- the order ----

  std::span<Key> order() { return order_; }
  void sortOrder() { sorter_.sort(order_); }
  /// Orders all hypotheses by `keyOf(hypothesis)`, and leaves one of each row with the same key for which
  /// `isSame(a, b)` holds: the best, after `merge(best, other)` has been called with their indices.
  template <class KeyOf, class IsSame, class Merge>
  void mergeEqual(const KeyOf& keyOf, const IsSame& isSame, const Merge& merge) {
    order_.resizeForOverwriteReserved(count());
    for (u32 i = 0; i < count(); i++) order_[i] = {keyOf(records_[i]), i};
    sortOrder();
    u32 kept = 0;
    for (Key next : order_) {
      Key* last = kept > 0 ? &order_[kept - 1] : nullptr;
      if (!last || !last->hasSameWords(next) || !isSame(records_[last->index], records_[next.index])) {
        order_[kept++] = next;
        continue;
      }
      if (records_[next.index].score < records_[last->index].score) std::swap(last->index, next.index);
      merge(last->index, next.index);
    }
    order_.truncate(kept);
  }
  /// Leaves at most so many in the order, and if it can nearly as many as the beam is wide.
  void pruneOrder(i32 most);

 private:
  StoreShape shape_;
  u32 capacity_ = 0;
  Beam beam_;
  Array<SearchHypothesis, GrowExactly> records_;
  Array<PathAlternative, GrowExactly> texts_, words_;
  Array<Key, GrowExactly> order_;
  KeySorter<7> sorter_;
  Array<u32, GrowExactly> kept_;  ///< by `prune`
};

}  // namespace tavorine
