// What classifier resources fill into the pipeline's unset settings. The pipeline has a speed and a precision level;
// each resource has tables that say what a level means for its classifier.
#pragma once

#include "families/recognition_pipeline.h"

namespace tavorine {

/// Levels beyond a table mean its last row.
template <size_t N>
constexpr i32 atLevel(const i32 (&table)[N], u32 level) {
  return table[level < N ? level : N - 1];
}

/// How many positions stay open, and how far back a word may start, by precision level.
inline constexpr i32 OpenPositions[] = {60, 40, 20, 16, 12, 10};

struct LevelDefaults {
  i32 beamWidth;
  bool noPruning;
  i32 settleLag, wordSpan;
};
/// With the open positions of the pipeline's precision level.
inline LevelDefaults usualDefaults(const RecognitionPipeline& pipeline, i32 beamWidth, bool noPruning) {
  const i32 openPositions = atLevel(OpenPositions, pipeline.precisionStep);
  return {.beamWidth = beamWidth, .noPruning = noPruning, .settleLag = openPositions, .wordSpan = openPositions};
}
constexpr LevelDefaults alternativeDefaults(i32 beamWidth) {
  return {.beamWidth = beamWidth, .noPruning = true, .settleLag = 20, .wordSpan = 0};
}
void fillUnsetSettings(RecognitionPipeline&, const LevelDefaults&);

/// The recognizer's options that leave out feature groups, by speed level. The faster, the fewer features.
u32 featureOptions(u32 speedLevel);
u32 featureOptionsAlternative(u32 speedLevel);
/// Replaces the options that level defaults decide on.
bool setLevelOptions(Context&, RecognitionPipeline&, u32 options);

}  // namespace tavorine
