/*
 * Reads ink with a composite recognizer or, when the composite's resource is a model bundle, with
 * a front that takes its place in the pipeline. A run returns at once if nothing is new, reads
 * added ink through a decoder port, or prepares the parts and runs the pipeline afresh. While a
 * port exists the results come from it, so a reset or a fresh run drops it first. The attachment
 * is kept apart from the other resources, and its hooks can end a run.
 */
#include "recognizer/full_recognizer.h"

#include "core/object/making.h"
#include "families/front_operations.h"
#include "tavorine/ink_input.h"
#include "tavorine/properties.h"

namespace tavorine {

constinit const RecognizerBase::Methods RecognizerA::table = recognizerMethods<RecognizerA>();
constinit const InterfaceEntry RecognizerA::interfaces[] = {
    {SingleRunInterface::interfaceId, &recognizerRun<RecognizerA>},
    {ResultProvider::interfaceId, &recognizerResults<RecognizerA>},
    {}};

namespace {

bool resetMember(Context& ctx, CharacterRecognizer* member, i32 keep) {
  // A list without a member has nothing to reset, so null counts as success.
  return !member || interfaceOf<InkInput<f32>>(ctx, member, InkInputFull)->resetInput(ctx, member, keep) != 0;
}

}  // namespace

bool RecognizerA::init(Context& ctx) {
  // The base must be ready first: owner_ and port_ come from it and are used further down the
  // chain.
  return RecognizerWithParts::init(ctx) && compositeMembers_.init(ctx, ctx.classOf(TypeId::CompositeRecognizer)) &&
         frontMembers_.init(ctx, ctx.classOf(TypeId::RecognizerFront)) &&
         owner_->addPart(ctx, compositeMembers_.get()) && owner_->addPart(ctx, frontMembers_.get()) &&
         owner_->addPart(ctx, port_.get());
}

void RecognizerA::destroy(Context& ctx) {
  dropDecoderPort(ctx);
  leaveProcessor(ctx);
  // A detach that fails leaves attachment_ and retainsAttachment_ as they were, so the retained
  // use is given back here. After a detach that succeeds there is nothing left to release.
  if (!dropAttachment(ctx) && retainsAttachment_) ctx.uses->release(ctx, attachment_);
  RecognizerWithParts::destroy(ctx);
}

bool RecognizerA::findProperty(Context& ctx, u32 id, const PropertyRecord** record, void** owner) {
  // AltPathProperty is hidden even if a part has it. For other ids the composite list is asked
  // before the remaining parts.
  return id != AltPathProperty && (ctx.queries->findProperty(ctx, compositeMembers_.get(), id, record, owner) ||
                                   findPartProperty(ctx, id, record, owner));
}

bool RecognizerA::resetRecognizerInput(Context& ctx, i32 keep) {
  dropDecoderPort(ctx);
  RecognizerWithParts::resetRecognizerInput(ctx, keep);
  // What the two members answer is ignored: the reset reports success even if one of them fails.
  resetMember(ctx, compositeMembers_->member(), keep);
  resetMember(ctx, frontMembers_->member(), keep);
  return true;
}

IterableResult* RecognizerA::resultOfKind(Context& ctx, u8 kind) {
  if (!decoderPort_) return RecognizerWithParts::resultOfKind(ctx, kind);
  return interfaceOf<ResultProvider>(ctx, decoderPort_.get())->resultOfKind(ctx, decoderPort_.get(), kind);
}

// ---- resources and the attachment ----

bool RecognizerA::addResource(Context& ctx, Object* resource) {
  // An attachment is known by its interface alone and does not reach the base's resource handling.
  // Null goes on to the base.
  if (resource && interfaceOf<RecognizerAttachment>(ctx, resource)) {
    return mayBeAdded(ctx, resource) && addAttachment(ctx, resource);
  }
  // The new resource may push out one that the port's results came from. The port has given the front ink that the host
  // does not know to be there, so all starts again.
  if (decoderPort_ && !startAgain(ctx)) return false;
  return RecognizerWithParts::addResource(ctx, resource);
}

bool RecognizerA::removeResource(Context& ctx, Object* resource) {
  // Null must not match an empty attachment_, or removing nothing would pass for a removal.
  if (!resource || resource != attachment_) return RecognizerWithParts::removeResource(ctx, resource);
  return resetRecognizerInput(ctx, 0) && dropAttachment(ctx);
}

bool RecognizerA::addAttachment(Context& ctx, Object* added) {
  u8 retain = 0;
  // The old attachment leaves before the new one is asked, so if attach fails, the recognizer has
  // none at all.
  if (!dropAttachment(ctx) || !interfaceOf<RecognizerAttachment>(ctx, added)->attach(ctx, added, this, &retain)) {
    return false;
  }
  resetRecognizerInput(ctx, 0);
  retainsAttachment_ = retain != 0;
  // Without retain the pointer is only borrowed, and the attachment must outlive its stay here.
  attachment_ = retain ? ctx.uses->retain(ctx, added) : added;
  return true;
}

bool RecognizerA::dropAttachment(Context& ctx) {
  if (!attachment_) return true;
  u8 release = 0;
  // An attachment that refuses to leave stays in place, and the caller fails with it.
  if (!interfaceOf<RecognizerAttachment>(ctx, attachment_)->detach(ctx, attachment_, this, &release)) return false;
  // Both sides must agree: a use is released only if attach asked for one and detach now gives it
  // back.
  if (release && retainsAttachment_) ctx.uses->release(ctx, attachment_);
  attachment_ = nullptr;
  retainsAttachment_ = false;
  return true;
}

bool RecognizerA::tellAttachment(Context& ctx, Hook hook) {
  // No attachment counts as consent. Otherwise the hook picks the function to call, and a zero
  // from it ends the run.
  if (!attachment_) return true;
  // NOLINTNEXTLINE(clang-analyzer-core.NullDereference): only what has this interface is attached
  return (interfaceOf<RecognizerAttachment>(ctx, attachment_)->*hook)(ctx, attachment_, pipeline_.get()) != 0;
}

// ---- a run ----

bool RecognizerA::run(Context& ctx, Progress callback, void* user) {
  if (!tellAttachment(ctx, &RecognizerAttachment::runStarting)) return false;
  const TypedMemberList::State composite = compositeMembers_->isMemberCurrent(ctx);
  if (composite == TypedMemberList::State::NoResource) return false;
  const bool hasComposite = composite == TypedMemberList::State::Current, hasDecoder = port_->isDecoderCurrent(ctx);

  // An earlier run can only be built on while both the composite and the decoder still fit their
  // resources.
  if (hasComposite && hasDecoder) {
    u32 newInput, hasRun;
    if (!statics<HostRecognizerRoot>(ctx).inputState(ctx, this, &newInput, &hasRun)) return false;
    // No ink has come since the last run, so its result stands.
    if (hasRun && !newInput) return true;
    CharacterRecognizer* front = frontMembers_->member();
    // Reuse needs a last run that went through the front: either a port is there already, or the
    // front is still the one that gets the ink.
    if (hasRun && (decoderPort_ || (target && target == front))) {
      if (front->getPositionCount(ctx) != 0) return runWithReuse(ctx, callback, user);
      if (!startAgain(ctx)) return false;  // a run without ink has left nothing to go on from
    }
  }
  dropDecoderPort(ctx);
  // The order matters: the parts must be ready before they take the ink, and the ink must be in
  // before the pipeline runs. The first step that fails ends the run.
  return prepareParts(ctx, hasComposite, hasDecoder) && checkTwoPass(ctx) &&
         tellAttachment(ctx, &RecognizerAttachment::beforeResourceDefaults) && takeInk(ctx) &&
         tellAttachment(ctx, &RecognizerAttachment::beforePipelineRuns) &&
         pipeline_->runPipeline(ctx, callback, user) && tellAttachment(ctx, &RecognizerAttachment::afterPipelineRan);
}

/// Makes a list's member the pipeline's recognizer, and the one that gets the ink.
bool RecognizerA::useMember(Context& ctx, TypedMemberList& members, bool isCurrent) {
  if (isCurrent) {
    pipeline_->attachPipelineRecognizer(members.member());
  } else if (!members.prepareMemberList(ctx, *pipeline_)) {
    return false;
  }
  return makeCurrent(ctx, members.member());
}

bool RecognizerA::prepareParts(Context& ctx, bool hasComposite, bool hasDecoder) {
  const auto& root = statics<HostRecognizerRoot>(ctx);
  // Cleared until the end, so that after a failure halfway the next run finds no match and
  // attaches the reader to the decoder again.
  const CharacterRecognizer* lastReader = std::exchange(decodersReader_, nullptr);
  pipeline_->letResultGo(ctx);  // while the recognizer that it reads from is the pipeline's
  if (!useMember(ctx, *compositeMembers_, hasComposite)) return false;
  if ((!hasComposite || !hasDecoder) && !startAgain(ctx)) return false;
  if (!root.startTarget(ctx, this)) return false;

  // Another mode means another resource, with an alphabet that the decoder's graphs were not made for.
  CharacterRecognizer* composite = compositeMembers_->member();
  const u32 mode = interfaceOf<RecognitionModeInterface>(ctx, composite)->recognitionMode(ctx, composite);
  // Zero means that no mode has been recorded. If the last mode was 1 and it is 2 now, the decoder
  // is prepared anew although its own resources are current.
  if (lastCompositeMode_ != 0 && lastCompositeMode_ != mode) hasDecoder = false;

  bool hasReader = hasComposite;
  // For a model bundle the front replaces the composite as the pipeline's recognizer, so the
  // reader taken below is the front.
  if (ctx.isInstanceOf(composite->getClassifierResource(ctx), TypeId::ModelBundle)) {
    const TypedMemberList::State front = frontMembers_->isMemberCurrent(ctx);
    hasReader = front == TypedMemberList::State::Current;
    if (front == TypedMemberList::State::NoResource || !useMember(ctx, *frontMembers_, hasReader)) return false;
    if (!hasReader || !hasDecoder) {
      // A new front, or one that is to serve a new decoder, must not go on from an earlier
      // reading.
      if (!resetMember(ctx, frontMembers_->member(), 1)) return false;
      pipeline_->forgetReading(ctx);
    }
    // Needed a second time because useMember has just made the front the one that gets the ink.
    if (!root.startTarget(ctx, this)) return false;
  }

  CharacterRecognizer* reader = pipeline_->recognizer;
  if (!hasDecoder) {
    if (!port_->prepareDecoder(ctx, *pipeline_)) return false;
  } else if (!hasReader || reader != lastReader) {
    if (!port_->decoder()->attachRecognizer(ctx, reader)) return false;
  }
  lastCompositeMode_ = mode;
  decodersReader_ = reader;
  return true;
}

// ---- reading again with the last result ----

bool RecognizerA::runWithReuse(Context& ctx, Progress callback, void* user) {
  // The port is made once and serves later additions of ink too, until dropDecoderPort ends it.
  if (!decoderPort_) {
    const DecoderPortBlock block = {pipeline_.get(), settingA, u16(settingB)};
    decoderPort_ = newObjectFromBlock<Object>(ctx, TypeId::DecoderPort, block);
    if (!decoderPort_) return false;
  }
  Object* port = decoderPort_.get();
  // The port is attached before the ink is delivered, and runs only once the ink is in.
  return statics<DecoderPortOperations>(ctx).attachPortObject(ctx, port, this) &&
         statics<HostRecognizerRoot>(ctx).deliver(ctx, this) && enterProcessor(ctx) &&
         interfaceOf<SingleRunInterface>(ctx, port)->run(ctx, port, callback, user);
}

void RecognizerA::dropDecoderPort(Context& ctx) {
  if (!decoderPort_) return;
  pipeline_->letResultGo(ctx);  // it reads through the port's recognizer
  // The port is detached while it still exists; only then is it given up.
  statics<DecoderPortOperations>(ctx).detachPortObject(ctx, decoderPort_.get(), this);
  decoderPort_.reset();
}

}  // namespace tavorine
