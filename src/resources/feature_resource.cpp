/*
 * Works out which feature groups a resource's flags and sizes switch on, turns its fields into
 * arguments for the two feature engines, and checks the networks against the vector lengths that
 * result. The group test ties this together: the stored forms ask it which networks to expect, and
 * connectNetworks asks it which engines to set up. connectNetworks belongs after loading, because
 * it needs the label set, the output count and the networks themselves.
 */
#include "resources/feature_resource.h"

#include <algorithm>

namespace tavorine {

// The first two groups depend on sizes as well as flags, so a stored form must have read both
// before storedNetworks asks here whether a network follows.
bool FeatureResource::hasGroup(u32 group) const {
  switch (group) {
    case TrajectoryFeatures:
      return trajectoryFeatureCount(featureFlags, featureSizeA) > 0;
    case RasterFeatures:
      return rasterFeatureCount(featureFlags, featureSizeA, featureSizeB) > 0;
    case RunFeatures:
      return (classifierFlags & RunFeatureBits) != 0;
    case ShapeGridFeatures:
      return (classifierFlags & ShapeGridBits) != 0;
    default:
      // Every other group number lands here. Without knowsDirectionGrid the bits do not count,
      // just as storedFeatureSizes then stores no grid size.
      return knowsDirectionGrid && (classifierFlags & DirectionGridBits) != 0;
  }
}

bool FeatureResource::initExtractor(Context& ctx, InkFeatureExtractor& extractor, u32 usedFlags,
                                    u32 pairFeatures) const {
  constexpr u32 AllGlobalFeatures = 63;
  return extractor.initFeatureExtractor(ctx, 0, u16(usedFlags), AllGlobalFeatures, pairFeatures, featureSizeA,
                                        featureSizeB, featureSizeC, featureSizeD);
}

// The grid pointers lead into this resource, so the settings must not be used after it is gone.
// Each is a list of one; knowsDirectionGrid becomes a count of 0 or 1.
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
          .directionGridCount = knowsDirectionGrid,
          .directionGridColumns = &classifierLimitC,
          .directionGridRows = &classifierLimitD,
          .tightExtents = tightExtents,
          .variant = classifierOption};
}

KeyedObjectTable* FeatureResource::examples(Context& ctx) const {
  SharedObject* object = attachedObject.get();
  // storedAttachment accepts any SharedObject, so the type is asked before the cast.
  return ctx.isInstanceOf(object, KeyedObjectTable::typeId) ? static_cast<KeyedObjectTable*>(object) : nullptr;
}

bool FeatureResource::readLegacyOrder(FormReader& form, bool narrow, LegacyAlphabetOrder& order,
                                      std::initializer_list<u16*> specialOutputs) {
  // A byte cannot hold LabelNone, so 255 stands for it in narrow streams, while 254 stays 254.
  // Wide numbers are taken as they are.
  const auto read = [&](u16& output) {
    if (!narrow) return form.number(output);
    if (!form.numberAs<u8>(output)) return false;
    if (output == UINT8_MAX) output = LabelNone;
    return true;
  };
  // outputCount must already be read, since it says how many entries follow. The special outputs
  // come next, in the order of the list.
  return order.entries.resize(form.ctx, outputCount) && std::ranges::all_of(order.entries, read) &&
         std::ranges::all_of(specialOutputs, [&](u16* output) { return read(*output); });
}

u32 FeatureResource::networkCount(Blobs networks) {
  return u32(std::ranges::count_if(networks, [](const Owned<WeightBlob>& network) { return bool(network); }));
}

bool FeatureResource::connectNetworks(Context& ctx, Blobs networks, Blobs stages, Blobs clusterNetworks) {
  const u32 labels = labelCount(ctx);
  // Class c is label c, so a class beyond the label set would have no label.
  if (!labelSet || outputCount > labels) return ctx.fail(ErrorBadFormat, outputCount);
  if (!std::ranges::all_of(groupMembers, [=](Label label) { return label < labels; })) {
    return ctx.fail(ErrorBadFormat, groupMembers.data());
  }

  // The engines themselves know which settings they can work with and how long their vectors are.
  InkFeatureExtractor extractor;
  LightPart<FeatureClassifier> classifier;
  // The extractor is set up only to see whether it takes the settings; the lengths of its groups
  // come from feature_groups functions below. Settings of groups that are off are not tried.
  if ((hasGroup(TrajectoryFeatures) || hasGroup(RasterFeatures)) && !initExtractor(ctx, extractor, featureFlags, 0)) {
    return false;
  }
  // Needed even when all its groups are off, because the table below asks the classifier for its
  // lengths in any case.
  if (!classifier.init(ctx)) return false;
  if ((hasGroup(RunFeatures) || hasGroup(ShapeGridFeatures) || hasGroup(DirectionGridFeatures)) &&
      !classifier->initFeatureClassifier(ctx, featureClassifierSettings(classifierFlags))) {
    return false;
  }
  // Indexed by group number, so the order must stay that of the groups, and the network spans may
  // not be longer than this table.
  const i16 vectorLengths[] = {
      trajectoryFeatureCount(featureFlags, featureSizeA), rasterFeatureCount(featureFlags, featureSizeA, featureSizeB),
      classifier->featureCountGroupA(), classifier->featureCountGroupB(), classifier->featureCountGroupC()};

  for (u32 group = 0; group < networks.size(); group++) {
    WeightBlob* features = networks[group].get();
    if (!features) continue;
    const u32 outputs = outputCount + 1u;
    // A network may read fewer values than the vector has, but not more. It needs one output
    // beyond the classes: with an outputCount of 100 at least 101, and setOutputCount sets aside
    // what exceeds that.
    if (features->shape().inputCount > u32(vectorLengths[group]) || features->shape().outputCount < outputs) {
      return ctx.fail(ErrorBadFormat, features);
    }
    features->setOutputCount(ctx, i32(outputs));
    const WeightBlob* clusters = blobAt(clusterNetworks, group);
    if (clusters && clusters->shape().inputCount > u32(vectorLengths[group])) return ctx.fail(ErrorBadFormat, clusters);
    WeightBlob* stage = blobAt(stages, group);
    if (!stage) continue;
    // A stage reads the hidden layer of its network, so its inputs are held against hiddenCount
    // and not against the vector length. Both must also share one method table.
    if (stage->methodTable != features->methodTable || stage->shape().inputCount > features->shape().hiddenCount ||
        stage->shape().outputCount < outputs) {
      return ctx.fail(ErrorBadFormat, stage);
    }
    stage->setOutputCount(ctx, i32(outputs));
  }
  return true;
}

u32 FeatureResource::networkMemorySize(Context& ctx, Blobs networks) {
  u32 size = 0;
  for (const Owned<WeightBlob>& network : networks) size += network ? network->blobMemorySize(ctx) : 0;
  return size;
}

}  // namespace tavorine
