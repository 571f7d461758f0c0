// What the iterators over texts and over words share: their present alternative is a row of words.
#pragma once

#include "results/iterators/scored_result_iterator.h"

namespace tavorine {

class WordRowIterator : public ScoredResultIterator {
 public:
  std::span<const WordSegment> row() const { return row_; }

  i32 labels(Context&, Label* out);
  i32 flags(Context&);
  f32 flagValue(Context&);

 protected:
  void show(std::span<const WordSegment> row) { row_ = row; }
  /// Of the labels that were read as they stand; 1 when there is none.
  f32 lowestSecondScore(Context&);

 private:
  template <class Visit>
  void forEachEntry(Context&, const Visit&);

  std::span<const WordSegment> row_;
};

}  // namespace tavorine
