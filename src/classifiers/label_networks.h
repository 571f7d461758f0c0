// The networks that read a segment's features, one for each group. Where the resource has a second set, each has an
// output stage on top of its hidden layer, whose scores are calibrated and shown to the user.
#pragma once

#include "classifiers/segment_features.h"

namespace tavorine {

class LabelNetworks {
 public:
  static constexpr u32 GroupCount = SegmentFeatures::GroupCount;
  using Blobs = std::span<const Owned<WeightBlob>>;

  /// Reads from `features` in place, which must stay where it is. Without output stages `stages` is empty.
  bool init(Context&, const SegmentFeatures& features, Blobs networks, Blobs stages);

  /// Scores the labels that the mask names (null: all) on the features as they are. The residual class, if any, takes
  /// its share first.
  bool evaluate(Context&, const SegmentFeatures&, const u8* mask, Label residual);

  bool has(u32 group) const { return bool(networks_[group]); }
  u32 count() const;
  bool hasStages() const { return hasStages_; }

  /// Q15, after `evaluate`.
  i32 score(Context& ctx, u32 group, Label label) const { return networks_[group]->getOutputQ15(ctx, label + 1u); }
  /// Of an output stage, also after `evaluate`.
  f32 stageScore(Context& ctx, u32 group, Label label) {
    NeuralNetwork& stage = *stages_[group];
    return stage.evaluateOutput(ctx, label + 1) ? stage.getOutputF32(ctx, label + 1u) : 0;
  }

 private:
  Owned<NeuralNetwork> networks_[GroupCount], stages_[GroupCount];
  bool hasStages_ = false;
};

}  // namespace tavorine
