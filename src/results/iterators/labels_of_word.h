// The label positions of a word.
#pragma once

#include "results/iterators/label_result_iterator.h"

namespace tavorine {

class LabelKeyIterator final : public LabelResultIterator {
 public:
  static constexpr u32 typeId = TypeId::LabelsOfWord;

  /// The source is an iterator over words.
  bool init(Context&, Object* source);

  const LabelNode* present() const { return node_; }
  i32 chosen() const { return keys_[0].alternative(); }

  bool isAtEnd(Context&) const { return keys_.empty(); }
  bool next(Context&);
  i32 chosenRank(Context&);
  Owned<ScoredResultIterator> openAlternatives(Context&);
  i32 copyItems(Context&, CallerItemBuffer*);
  i32 inkRange(Context&, CharacterRecognizer*, KeyRange*);
  bool hasScore(Context&) { return node_->score >= 0; }
  i32 score(Context&, i32* out);

  static const Methods table;

 private:
  bool findPresent(Context&);

  std::span<const PackedLabelKey> keys_;  ///< from the present label on
  LabelNode* node_ = nullptr;
};

}  // namespace tavorine
