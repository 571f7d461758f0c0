// TemplateMatcher: tells how far ink is from the stored examples of a label. The labels are looked up by their texts
// once; after that `measure` takes a piece of ink and `distance` answers for any label.
#pragma once

#include "resources/keyed_object_table.h"

namespace tavorine {

class TemplateMatcher {
 public:
  /// `stageId` is the type of the `FeatureStage` that the examples were made with. No table, or one with vectors of
  /// another length, leaves the matcher off. Costs nothing while the table stays the same: `forget` must come between
  /// two alphabets.
  bool prepare(Context&, KeyedObjectTable* examples, const HostAlphabet&, u32 stageId);
  void forget() { *this = {}; }

  /// False: no memory. A stage may also decline the ink; `isMeasured` tells.
  bool measure(Context&, const PointSequenceList& ink);
  bool isMeasured() const { return isMeasured_; }

  /// Whether `distance` has an answer for the label on the present ink.
  bool knows(Label label) const { return isMeasured_ && keys_[label] != LabelNone; }
  /// To the nearest example.
  u32 distance(Context& ctx, Label label) const {
    return u32(operations_->bestDistance(ctx, stage_.get(), table_->entries()[keys_[label]]));
  }

 private:
  Used<KeyedObjectTable> table_;
  Array<Label> keys_;  ///< for each label its entry
  Owned<Object> stage_;
  const FeatureStage* operations_ = nullptr;
  u8 isMeasured_ = 0;
};

}  // namespace tavorine
