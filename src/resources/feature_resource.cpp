#include "resources/feature_resource.h"

#include <algorithm>

namespace tavorine {

bool FeatureResource::hasGroup(u32 group) const {
  switch (group) {
    case TrajectoryFeatures:
      return trajectoryFeatureCount(featureFlags, featureSizeA) > 0;
    case RasterFeatures:
      return rasterFeatureCount(featureFlags, featureSizeA, featureSizeB) > 0;
    case RunFeatures:
      return (classifierFlags & 0x000F) != 0;
    case ShapeGridFeatures:
      return (classifierFlags & 0x3000) != 0;
    default:
      return (classifierFlags & 0xC000) != 0;
  }
}

bool FeatureResource::initExtractor(Context& ctx, InkFeatureExtractor& extractor, u32 usedFlags,
                                    u32 pairFeatures) const {
  constexpr u32 AllGlobalFeatures = 63;
  return extractor.initFeatureExtractor(ctx, 0, u16(usedFlags), AllGlobalFeatures, pairFeatures, featureSizeA,
                                        featureSizeB, featureSizeC, featureSizeD);
}

FeatureClassifierSettings FeatureResource::featureClassifierSettings(u32 usedFlags) const {
  return {.featureMask = u16(usedFlags),
          .globalFeatureBits = 0x1E1FFF,
          .guideFeatureBits = 0x1FF,
          .runFeatureBits = 0xE1FFF,
          .shapeFeatureBits = 0xE1FFF,
          .directionFeatureBits = 0xFF,
          .targetPointCount = classifierParamA,
          .crossingCellSteps = classifierParamB,
          .runCount = classifierParamC,
          .shapeGridCount = 1,
          .shapeGridColumns = &classifierLimitA,
          .shapeGridRows = &classifierLimitB,
          .directionGridCount = 0,
          .directionGridColumns = nullptr,
          .directionGridRows = nullptr,
          .tightExtents = 1,
          .variant = classifierOption};
}

KeyedObjectTable* FeatureResource::examples(Context& ctx) const {
  SharedObject* object = attachedObject.get();
  return ctx.isInstanceOf(object, KeyedObjectTable::typeId) ? static_cast<KeyedObjectTable*>(object) : nullptr;
}

u32 FeatureResource::networkCount(std::span<const Owned<WeightBlob>> networks) {
  return u32(std::ranges::count_if(networks, [](const Owned<WeightBlob>& network) { return bool(network); }));
}

bool FeatureResource::connectNetworks(Context& ctx, std::span<const Owned<WeightBlob>> first,
                                      std::span<const Owned<WeightBlob>> second) {
  if (outputCount > labelCount(ctx)) return ctx.fail(ErrorBadFormat, outputCount);

  // The engines themselves know which settings they can work with and how long their vectors are.
  InkFeatureExtractor extractor;
  LightPart<FeatureClassifier> classifier;
  if ((hasGroup(TrajectoryFeatures) || hasGroup(RasterFeatures)) && !initExtractor(ctx, extractor, featureFlags, 0)) {
    return false;
  }
  if (!classifier.init(ctx)) return false;
  if ((hasGroup(RunFeatures) || hasGroup(ShapeGridFeatures) || hasGroup(DirectionGridFeatures)) &&
      !classifier->initFeatureClassifier(ctx, featureClassifierSettings(classifierFlags))) {
    return false;
  }
  const i16 vectorLengths[] = {
      trajectoryFeatureCount(featureFlags, featureSizeA), rasterFeatureCount(featureFlags, featureSizeA, featureSizeB),
      classifier->featureCountGroupA(), classifier->featureCountGroupB(), classifier->featureCountGroupC()};

  for (u32 group = 0; group < first.size(); group++) {
    WeightBlob* features = first[group].get();
    if (!features) continue;
    const u32 outputs = outputCount + 1u;
    if (features->shape().inputCount > u32(vectorLengths[group]) || features->shape().outputCount < outputs) {
      return ctx.fail(ErrorBadFormat, features);
    }
    features->setOutputCount(ctx, i32(outputs));
    WeightBlob* stage = second[group].get();
    if (!stage) continue;
    if (stage->methodTable != features->methodTable || stage->shape().inputCount > features->shape().hiddenCount ||
        stage->shape().outputCount < outputs) {
      return ctx.fail(ErrorBadFormat, stage);
    }
    stage->setOutputCount(ctx, i32(outputs));
  }
  return true;
}

u32 FeatureResource::networkMemorySize(Context& ctx, std::span<const Owned<WeightBlob>> networks) {
  u32 size = 0;
  for (const Owned<WeightBlob>& network : networks) size += network ? network->blobMemorySize(ctx) : 0;
  return size;
}

}  // namespace tavorine
