// The candidates of a result: whole texts, the best first.
#pragma once

#include "results/iterators/word_row_iterator.h"

namespace tavorine {

// `index_` and the base class's row must move together, which is why `init` and `next` both finish
// with `showCandidate`.
class ScoredResultIterator623 final : public WordRowIterator {
 public:
  static constexpr u32 typeId = TypeId::TextAlternatives;

  bool init(Context&, Object* source);

  bool isAtEnd(Context&) const { return candidate() == nullptr; }
  bool next(Context&);
  Owned<LabelResultIterator> openChild(Context&);
  bool scores(Context&, f32* first, f32* second);
  // Like `scores` with `first` set, this reads the candidate without a test, so callers check
  // `isAtEnd` beforehand.
  f32 attribute(Context&) { return candidate()->attribute; }

  static const Methods table;

 private:
  const ItemBoxHelper* candidate() const;
  void showCandidate();

  u32 index_ = 0;
};

}  // namespace tavorine
