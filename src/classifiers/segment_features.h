// What the networks of a feature classifier read: a segment's ink as up to four vectors, one for each group of features
// that the classifier's resource has turned on. Classifiers and the trainers of their networks take the vectors from
// here, so that both see the same numbers.
//
//   group               vector                                                             1.0 is
//   TrajectoryFeatures  the path point by point, then features of the whole ink and guide  2^featureSizeD
//   RasterFeatures      features of the whole ink and guide, then a small picture          2^featureSizeD
//   RunFeatures         stretches of equal length along the path                           1024
//   ShapeGridFeatures   the cells of a grid laid over the ink                              1024
//
// Input i of a group's network is value i of its vector, from 0 on; nothing is put before or between. All vectors but
// the trajectory's begin with the constant 1.0; the trajectory has it where the features of the whole ink begin.
// Fixed-point networks take the values as they are, so their weights need as many binary places as 1.0 has; float
// networks get them divided by 1.0.
#pragma once

#include "resources/feature_resource.h"

namespace tavorine {

class SegmentFeatures {
 public:
  static constexpr u32 GroupCount = 4;

  /// `options` are the recognizer's: they may turn groups off. `pairFeatures` are the features of stroke pairs that the
  /// extractor shall know.
  bool init(Context&, const FeatureResource&, u32 options, u32 pairFeatures = 0);

  /// Fills all vectors from strokes that `StrokeFitter` has fitted. False: more than `mostStrokes`, or no memory.
  bool measure(Context&, const PointSequenceList& ink);
  i32 mostStrokes() const { return usesExtractor() ? extractor_.mostStrokes() : INT32_MAX; }

  /// Empty when the group is off. Networks may read it in place: what follows may be read up to their padded length.
  std::span<i16> vector(u32 group) const { return vectors_[group]; }
  bool has(u32 group) const { return !vectors_[group].empty(); }
  i16 scaleOf(u32 group) const { return group <= RasterFeatures ? extractor_.scale() : i16(OneQ10); }

  bool usesExtractor() const { return has(TrajectoryFeatures) || has(RasterFeatures); }
  const InkFeatureExtractor& extractor() const { return extractor_; }

 private:
  InkFeatureExtractor extractor_;
  LightPart<FeatureClassifier> classifier_;
  Array<u8, GrowExactly> block_;
  std::span<i16> vectors_[GroupCount];  ///< the first two share features
};

}  // namespace tavorine
