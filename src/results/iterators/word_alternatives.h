// The words that may stand at one word position.
#pragma once

#include "results/iterators/word_row_iterator.h"

namespace tavorine {

class ScoredResultIterator622 final : public WordRowIterator {
 public:
  static constexpr u32 typeId = TypeId::WordAlternatives;

  /// The source is an iterator over word positions.
  bool init(Context&, Object* source);

  bool isAtEnd(Context&) const { return rank_ >= order_.count; }
  bool next(Context&);
  Owned<LabelResultIterator> openChild(Context&);
  bool scores(Context&, f32* first, f32* second);
  f32 attribute(Context&) { return present_.word().attribute; }
  Object* extra(Context&);

  static const Methods table;

 private:
  void showWord();

  AlternativeOrder order_;
  i32 rank_ = 0;
  WordSegment present_{};
};

}  // namespace tavorine
