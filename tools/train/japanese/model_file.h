// The Japanese model as a resource of the ideographic ink classifier.
#pragma once

#include <filesystem>
#include <string>

#include "engines/features/feature_groups.h"
#include "train/ensemble.h"

namespace tavorine {
class ClassifierResource517;
struct Context;
}  // namespace tavorine

namespace tavorine::train {

/// Each has a network for labels and one for clusters. Only the first depends much on the order of strokes.
inline constexpr FeatureGroup ideographGroups[] = {RunFeatures, ShapeGridFeatures, DirectionGridFeatures};
inline constexpr u32 IdeographGroupCount = std::size(ideographGroups);

/// For each feature of a group the values that become -1 and 1.
struct FeatureBounds {
  std::vector<i16> low, high;
};

void chooseFeatures(Context&, ClassifierResource517&, std::span<const FeatureBounds>);

struct JapaneseModel {
  struct Size {
    f32 width, height;  ///< 1 is the side of a usual ideograph
  };
  std::vector<std::string> labels;
  std::vector<Size> sizes;  ///< by label
  std::vector<FeatureBounds> bounds;
  const Ensemble* characters;  ///< behind the labels it has a class for what is no character
  const Ensemble* clusters;
  std::vector<std::vector<u16>> members;  ///< of each cluster
};

void saveModel(const JapaneseModel&, const std::filesystem::path&);

}  // namespace tavorine::train
