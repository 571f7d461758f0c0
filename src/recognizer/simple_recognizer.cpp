/*
 * Runs a single character recognizer over the ink and decides at each run how much of the previous
 * one can stay. The member list and the decoder port are asked first whether they are current;
 * what is outdated is prepared again before the ink is taken and the pipeline runs.
 */
#include "recognizer/simple_recognizer.h"

namespace tavorine {

constinit const RecognizerBase::Methods RecognizerB::table = recognizerMethods<RecognizerB>();
constinit const InterfaceEntry RecognizerB::interfaces[] = {
    {SingleRunInterface::interfaceId, &recognizerRun<RecognizerB>},
    {ResultProvider::interfaceId, &recognizerResults<RecognizerB>},
    {}};

bool RecognizerB::init(Context& ctx) {
  // The null class leaves the choice to the classifier resource that is held.
  return RecognizerWithParts::init(ctx) && members_.init(ctx, static_cast<Class*>(nullptr)) &&
         owner_->addPart(ctx, members_.get()) && owner_->addPart(ctx, port_.get());
}

bool RecognizerB::run(Context& ctx, Progress callback, void* user) {
  const TypedMemberList::State member = members_->isMemberCurrent(ctx);
  // The error has already been set by isMemberCurrent.
  if (member == TypedMemberList::State::NoResource) return false;
  const bool hasMember = member == TypedMemberList::State::Current, hasDecoder = port_->isDecoderCurrent(ctx);

  // Only parts that are all as they were can go on with ink that was added.
  const bool unchanged = hasMember && hasDecoder && target == members_->member();
  if (unchanged) {
    u32 newInput, hasRun;
    if (!statics<HostRecognizerRoot>(ctx).inputState(ctx, this, &newInput, &hasRun)) return false;
    // Nothing was added since the last run, so its result stands and the callback is not called.
    if (hasRun && !newInput) return true;
    if (hasRun && front(ctx)) return ctx.fail(ErrorNotReady, this);
  }
  if (!hasMember) {
    leaveProcessor(ctx);
    if (!members_->prepareMemberList(ctx, *pipeline_)) return false;
  }
  if (!makeCurrent(ctx, members_->member())) return false;
  if (!unchanged) {
    if (!startAgain(ctx)) return false;
    if (!hasDecoder && !port_->prepareDecoder(ctx, *pipeline_)) return false;
    // A decoder that was kept may still belong to an earlier member.
    if (hasDecoder) port_->decoder()->attachRecognizer(ctx, members_->member());
  }
  return checkTwoPass(ctx) && takeInk(ctx) && pipeline_->runPipeline(ctx, callback, user);
}

}  // namespace tavorine
