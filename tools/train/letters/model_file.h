// Puts trained networks into the classifier's resource and stores it.
#pragma once

#include <filesystem>

#include "classifiers/common/segment_features.h"
#include "resources/alphabetic_ink_resource.h"
#include "train/ensemble.h"

namespace tavorine::train {

/// The groups of features that the model reads, each with a network of its own.
inline constexpr FeatureGroup usedGroups[] = {TrajectoryFeatures, RasterFeatures};

/// What the classifier shall measure. The trainer and the finished resource use the same.
void chooseFeatures(ClassifierResource514&);

struct Model {
  /// In the order of the networks' outputs; the last output is ink without a label.
  std::span<const std::string> labels;
  const Ensemble* letters;
  std::span<const Matrix> confidences;  ///< see `Ensemble::learnConfidences`
  const Ensemble* pairs;                ///< tells whether two strokes belong to one letter
  u32 longestLetter;                    ///< in strokes
};

void saveModel(const Model&, const std::filesystem::path&);

}  // namespace tavorine::train
