#include "decoders/decoding.h"

#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"

namespace tavorine {

ClassifierResource* beginQuestions(Context& ctx, RecognitionDecoder& decoder, CharacterRecognizer* recognizer,
                                   EndPosition end) {
  ClassifierResource* resource = recognizer ? recognizer->getClassifierResource(ctx) : nullptr;
  if (!decoder.pipeline || !resource || !resource->labelSet) return ctx.fail(ErrorNotReady, &decoder);
  if (recognizer->has(&CharacterRecognizer::Methods::beginDecoding)) {
    const u8 hideEnd = u8(end);
    recognizer->beginDecoding(ctx, &hideEnd);
  }
  return resource;
}

bool mayFollow(Context& ctx, PathStep& step, u16 previousHypothesis) {
  step.previousStartHypothesis = previousHypothesis;
  const u16 count = step.recognizer->getQueryCandidateCount(ctx, step);
  for (u16 i = 0; i < count; i++) {
    if (step.recognizer->getQueryCandidate(ctx, step, i) == step.hypothesis) return true;
  }
  return false;
}

bool learnRelations(Context& ctx, const HostAlphabet& alphabet) {
  Label anyForms[4];
  return alphabet.labelCount(ctx) == 0 || alphabet.ligatureParts(ctx, 0, anyForms);
}

u8 confidenceIn(Context& ctx, CharacterRecognizer& recognizer, i32 position, u16 hypothesis, Label label) {
  return confidenceByte(truncateTo<i32>(f64(recognizer.getLabelProbability(ctx, position, hypothesis, label)) * 255.0));
}

bool reportProgress(Context& ctx, TaskRunner* runner, RecognitionDecoder& decoder, i32 done, i32 total) {
  if (!runner) return true;
  runner->setTaskProgress(ctx, &decoder, f32(done) / f32(total));
  if (!runner->cancelled) return true;
  decoder.pipeline->runState = RecognitionPipeline::Cancelled;
  return ctx.fail(ErrorCancelled);
}

}  // namespace tavorine
