// The groups of features that networks read, and the bits that switch them on. Each group has a network of its own.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

/// The first two come from the `InkFeatureExtractor`, the others from the `FeatureClassifier`.
enum FeatureGroup : u32 { TrajectoryFeatures, RasterFeatures, RunFeatures, ShapeGridFeatures, DirectionGridFeatures };
inline constexpr u32 FeatureGroupCount = 5;

// In the layout flags of the extractor.
inline constexpr u16 PointFeatureBits = 0x000F, RasterFeatureBits = 0xF000;
// In the mask of the feature classifier.
inline constexpr u16 RunFeatureBits = 0x000F, ShapeGridBits = 0x3000, DirectionGridBits = 0xC000;

}  // namespace tavorine
