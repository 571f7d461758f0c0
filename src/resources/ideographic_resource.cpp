/*
 * Fills a pipeline's settings for a speed level and checks the clusters of a loaded resource. Both
 * ways of setting levels leave feature groups out only if the networks are the usual set;
 * otherwise the options are 0.
 */
#include "resources/ideographic_resource.h"

#include "resources/level_defaults.h"

namespace tavorine {

// ---- level defaults ----

/// The levels are made for the usual four networks: all but the one for pictures.
bool IdeographicResource::maySpareNetworks() const {
  // With the raster slot empty, this count is reached only if every other slot is filled.
  return !networksA[RasterFeatures] && networkCount(networksA) == FeatureGroupCount - 1;
}

bool IdeographicResource::applyLevelDefaults(Context& ctx, RecognitionPipeline& pipeline) {
  // Speeds past the table use its last entry: 20 becomes 15, which by default means a tuning word
  // of 500 and a limit of 200.
  const u32 speed = std::min<u32>(pipeline.speedQuality, LevelCount - 1);
  pipeline.pipelineTuningWord = levelTuning[speed];
  fillUnsetSettings(pipeline, usualDefaults(pipeline, levelLimit[speed], speed == LevelCount - 1));
  return setLevelOptions(ctx, pipeline, maySpareNetworks() ? levelOptions[speed] : 0);
}

bool IdeographicResource::applyAlternativeLevel(Context& ctx, RecognitionPipeline& pipeline, i32 beamWidth,
                                                i32 clusterCount) const {
  // From leaving out two classifier groups, to one, to none.
  constexpr i32 options[] = {Fewest, Fewer, 0};
  pipeline.pipelineTuningWord = clusterCount;
  fillUnsetSettings(pipeline, alternativeDefaults(beamWidth));
  return setLevelOptions(ctx, pipeline, maySpareNetworks() ? u32(atLevel(options, pipeline.speedQuality)) : 0);
}

// ---- parts ----

bool IdeographicResource::connectParts(Context& ctx, Blobs stages) {
  // Goes first, since it also refuses a missing label set and sets the output counts of networksA.
  if (!connectNetworks(ctx, networksA, stages, networksPre)) return false;
  const u32 labels = labelCount(ctx);
  const auto hasKnownLabels = [=](const LabelSet& cluster) {
    return std::ranges::all_of(cluster.labels, [=](Label label) { return label < labels; });
  };
  const auto coversClusters = [this](const Owned<WeightBlob>& network) {
    // As with the label networks, one output more than there are classes: 40 clusters need at
    // least 41, and an empty list still needs 2.
    return !network || network->shape().outputCount > std::max(classLists.count(), 1u);
  };
  const bool isSound = classLists.count() <= labels && std::ranges::all_of(classLists, hasKnownLabels) &&
                       std::ranges::all_of(networksPre, coversClusters);
  return isSound || ctx.fail(ErrorBadFormat, classLists.data());
}

u32 IdeographicResource::partsMemorySize(Context& ctx) const {
  u32 size = networkMemorySize(ctx, networksPre) + networkMemorySize(ctx, networksA) + classLists.memorySize() +
             groupOffsets.memorySize() + groupMembers.memorySize() + calibration.memorySize();
  for (const LabelSet& cluster : classLists) size += cluster.labels.memorySize();
  for (const auto* bounds : {&pointFeatureBounds, &runFeatureBounds, &shapeFeatureBounds, &directionFeatureBounds}) {
    size += bounds->low.memorySize() + bounds->high.memorySize();
  }
  return size;
}

// The two extractor groups get null here; their bounds are pointFeatureBounds, which
// groupNormalization hands out.
FeatureBoundsTable* IdeographicResource::classifierBounds(u32 group) {
  return group == RunFeatures             ? &runFeatureBounds
         : group == ShapeGridFeatures     ? &shapeFeatureBounds
         : group == DirectionGridFeatures ? &directionFeatureBounds
                                          : nullptr;
}

}  // namespace tavorine
