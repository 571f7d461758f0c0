// LabelNetworks: a set of networks that read a segment's features, one for each group that is on. Where the resource
// has a second set, each has an output stage on top of its hidden layer.
#pragma once

#include "classifiers/common/segment_features.h"

namespace tavorine {

class LabelNetworks {
 public:
  using Blobs = FeatureResource::Blobs;

  /// Reads from `features` in place, which must stay where it is. Without output stages `stages` is empty.
  bool init(Context&, const SegmentFeatures& features, Blobs networks, Blobs stages = {});
  /// For networks that read more than the vectors. Their owner sets the inputs and runs them.
  bool initWithOwnInputs(Context&, const SegmentFeatures& features, Blobs networks, bool asFloat);

  /// Hands the vectors as they are to the networks that do not read them in place. The evaluations begin with this.
  void feed(Context&, const SegmentFeatures&, i32 source = SegmentFeatures::AllGroups);
  /// A softmax over the classes that the mask names (null: all). The residual class, if any, takes its share first.
  void evaluate(Context&, const SegmentFeatures&, const u8* mask, Label residual);
  /// In its place: the output stages give each class a logistic output of its own.
  void evaluateStages(Context&, const SegmentFeatures&, const u8* mask);

  /// The groups that have a network, in their order.
  std::span<const FeatureGroup> groups() const { return {groups_, count_}; }
  u32 count() const { return count_; }
  bool has(u32 group) const { return bool(networks_[group]); }
  bool hasStages() const { return hasStages_; }
  /// Null for a group that is off, or is none.
  NeuralNetwork* network(u32 group) const { return group < FeatureGroupCount ? networks_[group].get() : nullptr; }

  /// Of the last evaluation, whichever it was: in Q15, and as a float.
  i32 score(Context& ctx, u32 group, Label label) const { return evaluated(group).getOutputQ15(ctx, label + 1u); }
  f32 value(Context& ctx, u32 group, Label label) const { return evaluated(group).getOutputF32(ctx, label + 1u); }
  /// One linear output of a stage, after `evaluate`.
  f32 stageScore(Context& ctx, u32 group, Label label) {
    NeuralNetwork& stage = *stages_[group];
    return stage.evaluateOutput(ctx, label + 1) ? stage.getOutputF32(ctx, label + 1u) : 0;
  }

 private:
  const NeuralNetwork& evaluated(u32 group) const { return readsStages_ ? *stages_[group] : *networks_[group]; }

  Owned<NeuralNetwork> networks_[FeatureGroupCount], stages_[FeatureGroupCount];
  FeatureGroup groups_[FeatureGroupCount] = {};
  u32 count_ = 0;
  bool hasStages_ = false, readsStages_ = false;
};

}  // namespace tavorine
