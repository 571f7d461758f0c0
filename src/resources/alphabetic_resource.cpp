/*
 * Applies speed levels for both alphabetic resources: settings go into the pipeline first, then
 * the feature options are set, and their result is returned.
 */
#include "resources/alphabetic_resource.h"

#include "resources/level_defaults.h"

namespace tavorine {

bool AlphabeticResource::applyLevel(Context& ctx, RecognitionPipeline& pipeline, i32 beamWidth) const {
  // Levels up to 13 pass false to `usualDefaults`, 14 and above pass true.
  constexpr u32 LastLevelThatPrunes = 13;
  const u32 speed = pipeline.speedQuality;
  fillUnsetSettings(pipeline, usualDefaults(pipeline, beamWidth, speed > LastLevelThatPrunes));
  // With fewer networks none can be spared.
  return setLevelOptions(ctx, pipeline, networkCount(networksA) == GroupCount ? featureOptions(speed) : 0);
}

bool AlphabeticResource::applyAlternativeLevel(Context& ctx, RecognitionPipeline& pipeline, i32 beamWidth) const {
  fillUnsetSettings(pipeline, alternativeDefaults(beamWidth));
  return setLevelOptions(ctx, pipeline, featureOptionsAlternative(pipeline.speedQuality));
}

// Leaves out the object itself, so callers add their own `sizeof` and any further arrays or
// networks.
u32 AlphabeticResource::partsMemorySize(Context& ctx) const {
  return networkMemorySize(ctx, networksA) + networkMemorySize(ctx, networksB) + compactModel.memorySize() +
         groupOffsets.memorySize() + groupMembers.memorySize() + calibration.memorySize();
}

}  // namespace tavorine
