// Turns ink into what the product's networks read, by the product's own code.
#pragma once

#include "classifiers/common/segment_features.h"
#include "train/japanese/model_file.h"
#include "train/japanese/other_hands.h"
#include "train/training_engine.h"

namespace tavorine::train {

class IdeographReader {
 public:
  /// Without bounds the features are as they come.
  explicit IdeographReader(std::span<const FeatureBounds> = {});

  void read(const Ink&);
  std::span<const i16> vector(u32 network) const { return features_.vector(ideographGroups[network]); }

 private:
  TrainingEngine engine_;
  Context& ctx_ = engine_.context();
  host::Object resource_;
  SegmentFeatures features_;
  WideSequenceList ink_;
};

}  // namespace tavorine::train
