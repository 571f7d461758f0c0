// What all decoders ask of a recognizer, and tell their host, in the same way.
#pragma once

#include "core/task_runner.h"
#include "families/character_recognizer.h"
#include "families/recognition_decoder.h"

namespace tavorine {

/// The operations that a decoder with a search of its own has. Those for resources are for the class to add.
template <class T>
constexpr RecognitionDecoder::Methods decoderMethods() {
  return {
      .object = objectMethods<T>(),
      .memoryFootprint = slot<&T::memoryFootprint>,
      .attachRecognizer = slot<&T::attachRecognizer>,
      .setOptionFlag = slot<&T::setOptionFlag>,
      .setLanguage = slot<&T::setLanguage>,
      .getLanguage = slot<&T::getLanguage>,
      .prepare = slot<&T::prepare>,
      .reset = slot<&T::reset>,
      .setPositionCount = slot<&T::setPositionCount>,
      .run = slot<&T::run>,
      .positionCount = slot<&T::positionCount>,
      .buildResult = slot<&T::buildResult>,
      .expandResultItem = slot<&T::expandResultItem>,
      .fillItemCandidates = slot<&T::fillItemCandidates>,
      .runWithLimit = slot<&T::runWithLimit>,
  };
}

/// Such a decoder as a task; its argument is the limit of positions.
template <class T>
inline constexpr WeightedTask decoderTask = {
    .weight = [](Context&, Object*) { return T::taskWeight; },
    .begin = [](Context&, Object*, TaskRunner*) { return 1; },
    .run = [](Context& ctx, Object* decoder, TaskRunner* runner, void* limit) -> i32 {
      return static_cast<T*>(decoder)->decode(ctx, runner, *static_cast<const i32*>(limit));
    },
};

/// Some recognizers have one more position after the ink, for graphs that want to know where the text ends.
enum class EndPosition : u8 { Shown, Hidden };

/// The recognizer's resource, once the recognizer is ready to be asked about its input. Reports when there is none.
ClassifierResource* beginQuestions(Context&, RecognitionDecoder&, CharacterRecognizer*, EndPosition);

/// Whether the recognizer lets the step's hypothesis follow this one.
bool mayFollow(Context&, PathStep&, u16 previousHypothesis);

/// The alphabet works out how its labels relate when it is first asked, and most questions cannot tell that it had no
/// memory. After a true answer they need none.
bool learnRelations(Context&, const HostAlphabet&);

/// Confidences are kept in 255ths, and never as 0.
constexpr u8 confidenceByte(i32 value) {
  return u8(value < 1 ? 1 : value > 255 ? 255 : value);
}
u8 confidenceIn(Context&, CharacterRecognizer&, i32 position, u16 hypothesis, Label);

/// After a position; without a runner nobody listens. False: the host wants the run to end, which is reported.
bool reportProgress(Context&, TaskRunner*, RecognitionDecoder&, i32 done, i32 total);

}  // namespace tavorine
