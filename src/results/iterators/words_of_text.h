// The word positions of a text, with the spaces between them.
#pragma once

#include "results/iterators/label_result_iterator.h"

namespace tavorine {

class LabelResultIterator625 final : public LabelResultIterator {
 public:
  static constexpr u32 typeId = TypeId::WordsOfText;

  /// The source is an iterator over texts.
  bool init(Context&, Object* source);

  const WordSegment& present() const { return text_[0]; }

  bool isAtEnd(Context&) const { return text_.empty(); }
  bool next(Context&);
  i32 chosenRank(Context&);
  Owned<ScoredResultIterator> openAlternatives(Context&);
  i32 copyItems(Context&, CallerItemBuffer*);
  i32 inkRange(Context&, CharacterRecognizer*, KeyRange*);
  bool hasScore(Context&) { return present().position->score >= 0; }
  i32 score(Context&, i32* out);

  static const Methods table;

 private:
  bool completePresent(Context&);

  std::span<const WordSegment> text_;  ///< from the present word on
};

}  // namespace tavorine
