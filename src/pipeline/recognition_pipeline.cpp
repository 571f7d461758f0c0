/*
 * Drives a recognizer and a decoder in turn until the ink is read, and builds the result on
 * demand. runPipeline drops the old result, prepares both parts and alternates them, through a
 * task runner if the recognizer is a WeightedTask, otherwise with a plain progress callback.
 * resultCurrent and result together hold the state: 1 with no result means nothing can be fetched,
 * 0 means a finished run waits to be built, and 1 with a result means that one can be returned
 * again. Both parts must be attached before a run.
 */
#include "families/recognition_pipeline.h"

#include "core/task_runner.h"
#include "families/classifier_resource.h"
#include "pipeline/pipeline_properties.h"
#include "results/iterable_result.h"
#include "tavorine/ink_input.h"

namespace tavorine {

constinit const LightClassRecord RecognitionPipeline::record =
    lightRecord<RecognitionPipeline>(LightQueryObject::record);

bool RecognitionPipeline::init(Context& ctx, InitCursor&) {
  ctx_ = &ctx;
  restoreDefaultSettings(ctx, *this);
  resultCurrent = 1;
  return true;
}

RecognitionPipeline::~RecognitionPipeline() {
  if (ctx_) letResultGo(*ctx_);
}

const void* RecognitionPipeline::query(u32 id) const {
  return id == PipelineProperties::queryId ? &pipelineProperties : nullptr;
}

// Links both ways, because the recognizer reads its settings through the back pointer;
// RecognizerFront refuses to build its models without it. Null takes the recognizer out.
void RecognitionPipeline::attachPipelineRecognizer(CharacterRecognizer* next) {
  recognizer = next;
  if (next) next->pipeline = this;
}

void RecognitionPipeline::attachPipelineConsumer(RecognitionDecoder* next) {
  consumer = next;
  if (next) next->pipeline = this;
}

bool RecognitionPipeline::applyResourceDefaults(Context& ctx) {
  ClassifierResource* resource = recognizer ? recognizer->getClassifierResource(ctx) : nullptr;
  if (!resource) return ctx.fail(ErrorNotReady);
  return (flags & AlternativeLevelMode) ? resource->applyLevelDefaultsAlternative(ctx, *this)
                                        : resource->applyLevelDefaults(ctx, *this);
}

void RecognitionPipeline::letResultGo(Context& ctx) {
  resultCurrent = 1;
  // The field is emptied before the old result is touched, so a call that comes back here during
  // the release finds nothing to release twice.
  IterableResult* old = std::exchange(result, nullptr);
  if (!old) return;
  // A result that somebody else still holds outlives the pipeline's use of it, so it is detached
  // before that use is given up.
  if (old->isHeldElsewhere()) old->detachResult(ctx);
  ctx.uses->releaseUse(ctx, old);
}

void RecognitionPipeline::forgetReading(Context& ctx) {
  letResultGo(ctx);
  if (consumer) consumer->reset(ctx, 1);
}

bool RecognitionPipeline::resetPipelineInput(Context& ctx, i32 keep) {
  letResultGo(ctx);
  const auto* input = recognizer ? interfaceOf<InkInput<f32>>(ctx, recognizer, InkInputFull) : nullptr;
  // Answers true as well when there is no recognizer, or one whose input offers no reset.
  const bool isEmpty = !input || !input->resetInput || input->resetInput(ctx, recognizer, keep) != 0;
  if (consumer) consumer->reset(ctx, keep);
  return isEmpty;
}

namespace {

/// Ends a run that the host does not want any longer.
bool cancelRun(Context& ctx, RecognitionPipeline& pipeline) {
  pipeline.runState = RecognitionPipeline::Cancelled;
  return ctx.fail(ErrorCancelled);
}

bool stepWithRunner(Context& ctx, RecognitionPipeline& pipeline, const WeightedTask* decoderTask, TaskRunner& runner) {
  CharacterRecognizer* recognizer = pipeline.recognizer;
  RecognitionDecoder* decoder = pipeline.consumer;
  if (!runner.addTask(ctx, recognizer)) return false;
  if (decoderTask && !runner.addTask(ctx, decoder)) return false;
  const auto* recognizerTask = interfaceOf<WeightedTask>(ctx, recognizer);
  // The recognizer sets done, but it is tested only at the head of the loop, so the decoder still
  // handles the last step. A cancel during that step still fails the run.
  for (u8 done = 0; !done;) {
    RunParams params{.limit = -1, .offset = 0, .done = &done};
    if (!recognizerTask->run(ctx, recognizer, &runner, &params)) return false;
    i32 limit = -1;
    if (!(decoderTask ? decoderTask->run(ctx, decoder, &runner, &limit) != 0 : decoder->run(ctx))) return false;
    if (runner.cancelled) return cancelRun(ctx, pipeline);
  }
  return true;
}

bool stepWithCallback(Context& ctx, RecognitionPipeline& pipeline, Progress callback, void* user) {
  CharacterRecognizer* recognizer = pipeline.recognizer;
  const bool reports = callback && recognizer->has(&CharacterRecognizer::Methods::getProgress);
  for (u8 done = 0; !done;) {
    if (!recognizer->classifyInk(ctx, -1, 0, &done) || !pipeline.consumer->run(ctx)) return false;
    // The callback is asked after each decoder step, the last one included; a zero answer cancels.
    if (reports && !callback(recognizer->getProgress(ctx), recognizer->getProgressScale(ctx), user)) {
      return cancelRun(ctx, pipeline);
    }
  }
  return true;
}

}  // namespace

bool RecognitionPipeline::runPipeline(Context& ctx, Progress callback, void* user) {
  if (lacksParts()) return ctx.fail(ErrorNotReady);
  letResultGo(ctx);  // it reads from recognizer and decoder, which move on now
  recognizer->configureStepping(ctx);
  if (!consumer->prepare(ctx) || !recognizer->prepareRecognition(ctx)) return false;

  bool finished;
  // The interface decides who reports progress: the runner gets the callback here, while
  // stepWithCallback calls it itself.
  if (interfaceOf<WeightedTask>(ctx, recognizer)) {
    Part<TaskRunner> runner;
    finished = runner.init(ctx, callback, user) &&
               stepWithRunner(ctx, *this, interfaceOf<WeightedTask>(ctx, consumer), *runner);
  } else {
    finished = stepWithCallback(ctx, *this, callback, user);
  }
  if (!finished) return false;
  runState = Finished;
  // Only a finished run gets here. After a failed one resultCurrent stays 1 with no result, and
  // getPipelineResult reports ErrorNotReady.
  resultCurrent = 0;
  return true;
}

IterableResult* RecognitionPipeline::getPipelineResult(Context& ctx, u8 kind) {
  // Asking twice for one kind returns the same object; another kind falls through, lets it go and
  // builds anew from the same run.
  if (resultCurrent) {
    if (!result) return ctx.fail(ErrorNotReady);
    if (result->kind == kind) return result;
  }
  if (lacksParts()) return ctx.fail(ErrorNotReady);
  letResultGo(ctx);
  resultCurrent = 0;  // what the run read is still there: when this fails it may be tried again
  Owned<IterableResult> made = create<IterableResult>(ctx, recognizer->getClassifierResource(ctx));
  if (!made) return nullptr;
  // This use is the pipeline's own, which letResultGo gives back later.
  ctx.uses->acquireUse(ctx, made.get());
  if (!consumer->buildResult(ctx, made->store.get(), 1, kind)) return nullptr;
  made->kind = kind;
  result = made.give();
  resultCurrent = 1;
  return result;
}

}  // namespace tavorine
