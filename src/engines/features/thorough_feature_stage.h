// The thorough feature stage: 100 points, resampled in floating point, with features in 13 bits and more.
#pragma once

#include "engines/features/feature_stage.h"

namespace tavorine {

// The order of calls matters: copyFeatures and bestDistance use what the last successful
// computeFeatures stored, while distance reads no member.
class FeatureStageB final : public Object {
 public:
  static constexpr u32 typeId = TypeId::ThoroughFeatureStage;
  static constexpr i32 PointCount = 100, FeaturesPerPoint = 7, FeatureCount = PointCount * FeaturesPerPoint;
  bool init(Context&) { return true; }

  bool computeFeatures(Context&, const PointSequenceList* ink, u8* computed);
  u16 featureCount(Context&) { return FeatureCount; }
  void copyFeatures(Context&, i16* to);
  i32 bestDistance(Context&, const KeyedEntry&);
  i32 distance(Context&, const i16* a, const i16* b);

  static const FeatureStage featureStage;
  static const InterfaceEntry interfaces[];

 private:
  bool resample(Context&, const PointSequenceList&);

  WideSequenceList resampled_;
  // Written only after resampling has succeeded, so a failed computeFeatures leaves the features
  // of the ink before it. All zero until the first success.
  i16 features_[FeatureCount] = {};
};

}  // namespace tavorine
