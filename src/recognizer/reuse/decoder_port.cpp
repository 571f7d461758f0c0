#include "recognizer/reuse/decoder_port.h"

#include "families/recognition_pipeline.h"
#include "families/result_provider.h"
#include "ink/processor/ink_processor.h"

namespace tavorine {

namespace {

constexpr SingleRunInterface singleRun = {.run = slot<&DecoderPort::runDecoderPort>};
constexpr ResultProvider results = {
    .result = slot<&DecoderPort::portResult>,
    .resultOfKind = slot<&DecoderPort::portResultOfKind>,
    .run = slot<&DecoderPort::runDecoderPort>,
};

}  // namespace

constinit const InterfaceEntry DecoderPort::interfaces[] = {
    {SingleRunInterface::interfaceId, &singleRun}, {ResultProvider::interfaceId, &results}, {}};
constinit const DecoderPortOperations::Statics DecoderPort::statics = {
    .attachPortObject = slot<&DecoderPort::attachPortObject>,
    .detachPortObject = slot<&DecoderPort::detachPortObject>,
    .portRecognizer = slot<&DecoderPort::portRecognizer>,
};

// ---- life ----

bool DecoderPort::init(Context& ctx, const Parameters& block) {
  pipeline_ = block.pipeline;
  if (!pipeline_ || pipeline_->lacksParts()) return ctx.fail(ErrorNotReady, this);
  hostObject_ = newObject<HostInputRecorder>(ctx, HostInputRecorder::typeId);
  if (!hostObject_) return false;
  candidateDecoder_ = create<CandidateDecoder>(ctx, CandidateDecoder::Parameters{pipeline_->recognizer});
  if (!candidateDecoder_) return false;
  useRecognizer(ctx, candidateDecoder_.get());
  return true;
}

void DecoderPort::destroy(Context& ctx) {
  CharacterRecognizer* front = candidateDecoder_->front;
  useRecognizer(ctx, front);
  // Left there, it would lend the next page the size and the slant of this one.
  if (InkProcessor* processor = tavorine::statics<FrontOperations>(ctx).inkProcessor(ctx, front)) {
    processor->dropAlternateRecord();
  }
}

/// Result and search read through the recognizer that they were made with.
void DecoderPort::useRecognizer(Context& ctx, CharacterRecognizer* recognizer) {
  pipeline_->forgetReading(ctx);
  pipeline_->attachPipelineRecognizer(recognizer);
  if (pipeline_->consumer) pipeline_->consumer->attachRecognizer(ctx, recognizer);
}

bool DecoderPort::attachPortObject(Context& ctx, HostRecognizerRoot* root) {
  return root->target == hostObject_.get() ||
         tavorine::statics<HostRecognizerRoot>(ctx).setTarget(ctx, root, hostObject_.get());
}

void DecoderPort::detachPortObject(Context&, HostRecognizerRoot* root) {
  if (root->target == hostObject_.get()) root->target = nullptr;
}

CharacterRecognizer* DecoderPort::portRecognizer(Context&) {
  return pipeline_->recognizer;
}

// ---- a run ----

bool DecoderPort::runDecoderPort(Context& ctx, Progress callback, void* user) {
  pipeline_->letResultGo(ctx);  // it reads from the lattice, which is about to go
  if (candidateDecoder_->commitCandidateResult(ctx) && feedFrontAnew(ctx) &&
      pipeline_->runPipeline(ctx, callback, user)) {
    return true;
  }
  // Nodes that the run has not come to would pass for ink that can be no character.
  pipeline_->forgetReading(ctx);
  candidateDecoder_->forgetSnapshots();
  return false;
}

/// The ink processor keeps the last run's record beside the new one, to compare them.
bool DecoderPort::feedFrontAnew(Context& ctx) {
  CharacterRecognizer* front = candidateDecoder_->front;
  if (InkProcessor* processor = tavorine::statics<FrontOperations>(ctx).inkProcessor(ctx, front)) {
    if (!processor->alternateRecord() && !processor->makeAlternateRecord(ctx)) return false;
    processor->swapRecords(ctx);
  }
  return interfaceOf<InkInput<f32>>(ctx, front, InkInputFull)->resetInput(ctx, front, 1) &&
         methodsOf(*hostObject_).replay(ctx, hostObject_.get(), front, 0, 0);
}

IterableResult* DecoderPort::portResult(Context& ctx) {
  return portResultOfKind(ctx, pipeline_->option66);
}

IterableResult* DecoderPort::portResultOfKind(Context& ctx, u8 kind) {
  return pipeline_->getPipelineResult(ctx, kind);
}

}  // namespace tavorine
