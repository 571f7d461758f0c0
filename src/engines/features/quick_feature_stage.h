// The quick feature stage: 30 points with features of the ink feature extractor in 8 bits. Ink of ten strokes and more
// is declined.
#pragma once

#include "engines/features/feature_stage.h"
#include "engines/features/ink_feature_extractor.h"

namespace tavorine {

class FeatureStageA final : public Object {
 public:
  static constexpr u32 typeId = TypeId::QuickFeatureStage;
  static constexpr i32 PointCount = 30, FeaturesPerPoint = 7, FeatureCount = PointCount * FeaturesPerPoint;
  bool init(Context&);

  bool computeFeatures(Context&, const PointSequenceList* ink, u8* computed);
  u16 featureCount(Context&) { return FeatureCount; }
  void copyFeatures(Context&, i16* to);
  i32 bestDistance(Context&, const KeyedEntry&);

  static const FeatureStage featureStage;
  static const InterfaceEntry interfaces[];

 private:
  u32 distanceTo(const i16* example) const;

  InkFeatureExtractor extractor_;
  i16 extracted_[FeatureCount] = {};
  i16 features_[FeatureCount] = {};
};

}  // namespace tavorine
