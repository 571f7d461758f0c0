// The labels that may stand at one label position.
#pragma once

#include "results/iterators/scored_result_iterator.h"

namespace tavorine {

class CandidateIterator final : public ScoredResultIterator {
 public:
  static constexpr u32 typeId = TypeId::LabelAlternatives;

  /// The source is an iterator over label positions.
  bool init(Context&, Object* source);

  bool isAtEnd(Context&) const { return rank_ >= order_.count; }
  bool next(Context&);
  Owned<LabelResultIterator> openChild(Context&);
  i32 labels(Context&, Label* out);
  bool scores(Context&, f32* first, f32* second);
  i32 flags(Context&) { return present().flags; }
  f32 flagValue(Context&) { return present().isFlagged(); }

  static const Methods table;

 private:
  const LabelEntry& present() const { return node_->entries[u32(order_.indices[rank_])]; }

  const LabelNode* node_ = nullptr;
  AlternativeOrder order_;
  i32 rank_ = 0;
};

}  // namespace tavorine
