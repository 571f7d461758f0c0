#include "resources/level_defaults.h"

#include "tavorine/properties.h"

namespace tavorine {

void fillUnsetSettings(RecognitionPipeline& pipeline, const LevelDefaults& defaults) {
  constexpr i32 Unset = RecognitionPipeline::Unset;
  i32(&stepping)[4] = pipeline.steppingSetting;
  i32(&list)[5] = pipeline.listSetting;
  if (list[ListMode] == 0 && list[ListBeamWidth] == Unset) list[ListBeamWidth] = defaults.beamWidth;
  if (stepping[StepOptions] == Unset) stepping[StepOptions] = defaults.noPruning;
  if (stepping[StepSettleLag] == Unset && list[ListSettleLag] == Unset)
    stepping[StepSettleLag] = list[ListSettleLag] = defaults.settleLag;
  if (stepping[StepWordSpan] == Unset) stepping[StepWordSpan] = defaults.wordSpan;
}

u32 featureOptions(u32 speedLevel) {
  if (speedLevel <= 3) return NoStrokeFeatures | NoClassifierGroupA | NoClassifierGroupB;
  if (speedLevel <= 8) return NoClassifierGroupA | NoClassifierGroupB;
  return speedLevel <= 12 ? u32(NoClassifierGroupA) : 0;
}

u32 featureOptionsAlternative(u32 speedLevel) {
  // The four levels of this mode stand for the four steps of the other.
  constexpr i32 sameLevel[] = {0, 4, 9, 13};
  return featureOptions(u32(atLevel(sameLevel, speedLevel)));
}

bool setLevelOptions(Context& ctx, RecognitionPipeline& pipeline, u32 options) {
  CharacterRecognizer& recognizer = *pipeline.recognizer;
  return recognizer.setRecognizerFlags(ctx, (recognizer.getRecognizerFlags(ctx) & ~LevelBits) | options);
}

}  // namespace tavorine
