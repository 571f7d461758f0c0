// Shows what a classifier resource fills into the unset settings of a pipeline.
#pragma once

#include <gtest/gtest.h>

#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"

namespace tavorine {

class LevelSettingsProbe {
 public:
  /// Keeps the option word, as every recognizer does.
  struct OptionKeeper : CharacterRecognizer {
    u32 flags = 0;
  };

  LevelSettingsProbe(Context& ctx, ClassifierResource& resource) : ctx_(ctx), resource_(resource) {
    static constexpr CharacterRecognizer::Methods table = {
        .setRecognizerFlags = [](Context&, CharacterRecognizer* self, u32 flags) -> i32 {
          static_cast<OptionKeeper*>(self)->flags = flags;
          return 1;
        },
        .getRecognizerFlags = [](Context&,
                                 CharacterRecognizer* self) { return static_cast<OptionKeeper*>(self)->flags; },
    };
    recognizer.methodTable = &table.object;
    pipeline.recognizer = &recognizer;
  }

  /// The options that levels decide on, the four words of the stepping, and the last three of the list setting.
  std::vector<i32> apply(u8 speed, u8 precision, bool alternative) {
    pipeline.speedQuality = speed;
    pipeline.precisionStep = precision;
    std::ranges::fill(pipeline.steppingSetting, -1);
    std::ranges::fill(pipeline.listSetting, -1);
    pipeline.listSetting[ListMode] = pipeline.listSetting[ListUnused] = 0;
    recognizer.flags = NoStepping | LevelBits;
    EXPECT_TRUE(alternative ? resource_.applyLevelDefaultsAlternative(ctx_, pipeline)
                            : resource_.applyLevelDefaults(ctx_, pipeline));
    std::vector<i32> numbers = {i32(recognizer.flags - NoStepping)};
    numbers.insert(numbers.end(), pipeline.steppingSetting, std::end(pipeline.steppingSetting));
    numbers.insert(numbers.end(), pipeline.listSetting + ListSettleLag, std::end(pipeline.listSetting));
    return numbers;
  }

 private:
  Context& ctx_;
  ClassifierResource& resource_;
  alignas(RecognitionPipeline) unsigned char storage_[sizeof(RecognitionPipeline)];

 public:
  OptionKeeper recognizer;
  /// Only its settings are of interest, so that it needs no life of its own.
  RecognitionPipeline& pipeline = *new (storage_) RecognitionPipeline;
};

}  // namespace tavorine
