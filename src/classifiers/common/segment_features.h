// What the networks of a feature classifier read: a segment's ink as up to five vectors, one for each group of features
// that the classifier's resource has turned on. Classifiers and the trainers of their networks take the vectors from
// here, so that both see the same numbers.
//
//   group                  vector                                                             1.0 is
//   TrajectoryFeatures     the path point by point, then features of the whole ink and guide  2^featureSizeD
//   RasterFeatures         features of the whole ink and guide, then a small picture          2^featureSizeD
//   RunFeatures            stretches of equal length along the path                           1024
//   ShapeGridFeatures      the cells of a grid laid over the ink                              1024
//   DirectionGridFeatures  the same with the directions of the path; only for ideographs      1024
//
// Input i of a group's network is value i of its vector, from 0 on; nothing is put before or between. All vectors but
// the trajectory's begin with the constant 1.0; the trajectory has it where the features of the whole ink begin.
// Fixed-point networks take the values as they are, so their weights need as many binary places as 1.0 has; float
// networks get them divided by 1.0.
#pragma once

#include "engines/features/stroke_fitting.h"
#include "resources/feature_resource.h"

namespace tavorine {

class SegmentFeatures {
 public:
  static constexpr i32 AllGroups = -1;

  /// `options` are the recognizer's: they may turn groups off. `pairFeatures` are the features of stroke pairs that the
  /// extractor shall know. The resource must outlive this.
  bool init(Context&, const FeatureResource&, u32 options, u32 pairFeatures = 0);

  /// Fits strokes [first, end) and fills all vectors; `extent` is that of these strokes. False: more than
  /// `mostStrokes`, or no memory.
  bool read(Context&, const WideSequenceList& ink, u32 first, u32 end, const StrokeExtent& extent);
  /// The strokes as the last `read` has fitted them.
  const PointSequenceList& fittedInk() const { return fitted_; }
  /// The second half of `read`, for ink that is fitted already. Of the other groups than `source` some may be left out.
  /// With a `bodyHeight` the ink stands on a guide whose base line is y = 0.
  bool measure(Context&, const PointSequenceList& ink, i32 source = AllGroups, i16 bodyHeight = 0);
  i32 mostStrokes() const { return usesExtractor() ? extractor_.mostStrokes() : INT32_MAX; }

  /// Empty when the group is off. Networks may read it in place: what follows may be read up to their padded length.
  std::span<i16> vector(u32 group) const { return vectors_[group]; }
  bool has(u32 group) const { return !vectors_[group].empty(); }
  i16 scaleOf(u32 group) const { return group <= RasterFeatures ? extractor_.scale() : i16(OneQ10); }

  bool usesExtractor() const { return has(TrajectoryFeatures) || has(RasterFeatures); }
  const InkFeatureExtractor& extractor() const { return extractor_; }
  FitSettings fitSettings() const { return {resource_->scaleMode != 0, resource_->hasScale != 0, resource_->scale}; }

 private:
  const FeatureResource* resource_ = nullptr;
  InkFeatureExtractor extractor_;
  LightPart<FeatureClassifier> classifier_;
  PointSequenceList fitted_;
  Array<u8, GrowExactly> block_;
  std::span<i16> vectors_[FeatureGroupCount];  ///< the first two share features
};

}  // namespace tavorine
