// All groups of a model together: gives ink to their networks, and knows which of them have a say on it and how much.
#pragma once

#include "candidate_models/ink/group_runtime.h"
#include "candidate_models/ink/node_ink.h"

namespace tavorine {

class GroupSet {
 public:
  static constexpr u8 AllGroups = 255;

  bool init(Context&, const InkCandidateParameters&, const CandidateModelAttachment&);
  /// The ink processor is about to get other ink.
  void forgetInk(Context&);

  /// For `NodeInk`: what the most frugal extractor can follow.
  u32 strokeLimit() const;
  /// Measures how far the node's ink runs back over itself. That holds until the next node is measured.
  bool resampleNodeInk(Context&, const NodeInk&);
  /// The networks may be told that the node begins or ends a stroke where it does.
  bool computeNodeFeatures(Context&, u32 node, const NodeInk&, bool mayBeginStroke, bool mayEndStroke);
  /// For ink that is no node: appended inputs are 0. `computed` becomes false when it has too many strokes.
  bool computeInkFeatures(Context&, const PointSequenceList& ink, u8 group, i32 source, InkReference, bool& computed);

  /// The sources that are in use, of the groups that are enabled.
  template <class Visit>
  void forEachSource(Visit visit) {
    for (GroupRuntime& group : groups_) {
      if (group.active) forEachSourceOf(group, visit);
    }
  }
  /// Without those that read outlines, unless the ink is retraced enough for them.
  template <class Visit>
  void forEachVotingSource(Visit visit) {
    for (GroupRuntime& group : groups_) {
      if (takesPart(group)) forEachSourceOf(group, visit);
    }
  }
  f32 weightOf(const SubModelRuntime&) const;

  /// Null beyond the count.
  GroupRuntime* group(u32 index) { return index < groups_.count() ? &groups_[index] : nullptr; }
  std::span<const GroupRuntime> groups() const { return groups_; }
  RasterFeatureStage* rasterStage() const { return rasterStage_.get(); }
  bool anyClassNetwork() const { return anyClassNetwork_; }
  bool anySecondaryNetwork() const { return anySecondaryNetwork_; }

 private:
  template <class Visit>
  static void forEachSourceOf(GroupRuntime& group, Visit& visit) {
    for (SubModelRuntime& source : group.sources) {
      if (source.netB) visit(source);
    }
  }
  bool takesPart(const GroupRuntime& group) const {
    return group.active && (!group.image.isOn() || resampleMeasure_ > resampleLimit_);
  }
  bool initRasterStage(Context&, const InkCandidateParameters&, const CandidateModelAttachment&);
  bool computeRasterFeatures(Context&, u32 node);

  Array<GroupRuntime, GrowExactly> groups_;
  bool anyClassNetwork_ = false, anySecondaryNetwork_ = false;

  Owned<RasterFeatureStage> rasterStage_;
  Object* inkProcessor_ = nullptr;
  HypothesisLattice* lattice_ = nullptr;
  Array<f32, GrowExactly> rasterFeatures_;
  bool rasterDirty_ = true;  ///< the stage has not seen the present ink

  Owned<StrokeResampler> resampler_;
  WideSequenceList pieces_;
  f32 resampleMeasure_ = 0, resampleLimit_ = 0.04f;
  f32 resamplerWeightA_ = 0, resamplerWeightB_ = 1;
};

}  // namespace tavorine
