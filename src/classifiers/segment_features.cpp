#include "classifiers/segment_features.h"

#include "engines/networks/fixed_matrix.h"
#include "families/character_recognizer.h"

namespace tavorine {

namespace {

// The bits that switch a group of features on, in the flags of the extractor and of the feature classifier.
constexpr u16 PointFeatureBits = 0x000F, RasterFeatureBits = 0xF000;
constexpr u16 RunFeatureBits = 0x000F, ShapeGridBits = 0x3000;

}  // namespace

bool SegmentFeatures::init(Context& ctx, const FeatureResource& resource, u32 options, u32 pairFeatures) {
  u16 extractorFlags = resource.featureFlags, classifierFlags = resource.classifierFlags;
  if (options & NoPointFeatures) extractorFlags &= u16(~PointFeatureBits);
  if (options & NoStrokeFeatures) extractorFlags &= u16(~RasterFeatureBits);
  if (options & NoClassifierGroupA) classifierFlags &= u16(~RunFeatureBits);
  if (options & NoClassifierGroupB) classifierFlags &= u16(~ShapeGridBits);

  const i16 pointCount = resource.featureSizeA, zoneCount = resource.featureSizeB;
  u32 lengths[GroupCount] = {u32(trajectoryFeatureCount(extractorFlags, pointCount)),
                             u32(rasterFeatureCount(extractorFlags, pointCount, zoneCount))};
  if ((lengths[TrajectoryFeatures] || lengths[RasterFeatures] || pairFeatures) &&
      !resource.initExtractor(ctx, extractor_, extractorFlags, pairFeatures)) {
    return false;
  }
  if (classifierFlags & (RunFeatureBits | ShapeGridBits)) {
    if (!classifier_.init(ctx) ||
        !classifier_->initFeatureClassifier(ctx, resource.featureClassifierSettings(classifierFlags))) {
      return false;
    }
    lengths[RunFeatures] = u32(classifier_->featureCountGroupA());
    lengths[ShapeGridFeatures] = u32(classifier_->featureCountGroupB());
  }

  // Behind each vector a network may read on for a whole step of its kernels.
  const auto roomFor = [](u32 length) { return FixedMatrix::paddedCount(length) + FixedMatrix::paddedCount(1); };
  const u32 rasterStart = u32(basePointFeatureCount(extractorFlags, pointCount));
  i16* starts[GroupCount] = {};
  const auto arrange = [&](BlockLayout& layout) {
    const u32 extracted = u32(featureCountForFlags(extractorFlags, pointCount, zoneCount));
    layout.place(starts[TrajectoryFeatures], roomFor(extracted));
    layout.place(starts[RunFeatures], roomFor(lengths[RunFeatures]));
    layout.place(starts[ShapeGridFeatures], roomFor(lengths[ShapeGridFeatures]));
  };
  if (!BlockLayout::allocate(ctx, block_, arrange)) return false;
  starts[RasterFeatures] = starts[TrajectoryFeatures] + rasterStart;
  for (u32 group = 0; group < GroupCount; group++) vectors_[group] = {starts[group], lengths[group]};
  return true;
}

bool SegmentFeatures::measure(Context& ctx, const PointSequenceList& ink) {
  const i32 end = i32(ink.count());
  if (usesExtractor() &&
      !extractor_.extractFeatures(ctx, vectors_[TrajectoryFeatures].data(), &ink, 0, end, 0, 0, nullptr, nullptr)) {
    return false;
  }
  if (!classifier_) return true;
  const bool loaded = classifier_->loadFeatureClassifierInput(ctx, &ink, 0, end, 0, 0);
  if (loaded) {
    classifier_->extractFeatureVectorC(nullptr, nullptr, vectors_[RunFeatures].data());
    classifier_->extractFeatureVectorB(nullptr, nullptr, vectors_[ShapeGridFeatures].data());
  }
  classifier_->resetFeatureClassifier();
  return loaded;
}

}  // namespace tavorine
