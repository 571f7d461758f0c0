/*
 * Runs an analysis engine inside the ink processor of a recognizer front and hands out what it
 * found as a cached list. A run of its own prepares the front from the model bundle, feeds it the
 * ink, attaches the engine to the front's processor and runs that processor as a single task. A
 * recognizer that uses the analyzer calls the static operations instead, with a processor of its
 * own. Both ways share one engine and one list, and the list is dropped whenever a run, a reset or
 * an attachment begins.
 */
#include "recognizer/ink_analyzer.h"

#include "core/object/making.h"
#include "ink/analysis/marked_line_assembler.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {
constexpr SingleRunInterface analyzerRun = {.run = slot<&InkAnalyzer::runInkAnalyzer>};
}

constinit const RecognizerBase::Methods InkAnalyzer::table = {
    .object = objectMethods<InkAnalyzer>(),
    .acceptsHostObject = [](Context& ctx, RecognizerBase*, Object* input) -> i32 {
      return ctx.isInstanceOf(input, HostMixedInputId) || ctx.isInstanceOf(input, HostInkInputId);
    },
    .recognizerClass = [](Context& ctx, RecognizerBase*) { return ctx.classOf(CharacterRecognizer::familyId); },
    .resetRecognizerInput = slot<&InkAnalyzer::resetRecognizerInput>,
    .addResource = slot<&InkAnalyzer::addResource>,
    .removeResource = slot<&InkAnalyzer::removeResource>,
    .resourceCount = slot<&InkAnalyzer::resourceCount>,
    .resourceAt = slot<&InkAnalyzer::resourceAt>,
};
constinit const AnalyzerOperations::Statics InkAnalyzer::statics = {
    .attachToProcessor = slot<&InkAnalyzer::attachToProcessor>,
    .cachedResultList = slot<&InkAnalyzer::cachedResultList>,
    .detachFromProcessor = slot<&InkAnalyzer::detachFromProcessor>,
};
constinit const InterfaceEntry InkAnalyzer::interfaces[] = {
    {SingleRunInterface::interfaceId, &analyzerRun}, {TypeId::AnalyzerApi, nullptr}, {}};

bool InkAnalyzer::init(Context& ctx) {
  if (!owner_.init(ctx) || !frontMembers_.init(ctx, ctx.classOf(TypeId::RecognizerFront)) ||
      !owner_->addPart(ctx, frontMembers_.get())) {
    return false;
  }
  engine_ = create<AnalysisEngine>(ctx);
  return engine_ && pipeline_.init(ctx);
}

// ---- settings and resources ----

bool InkAnalyzer::findProperty(Context&, u32 id, const PropertyRecord** record, void** owner) {
  // Of the pipeline's properties only this one is shown to the host.
  return id == SpeedQualityProperty && findPipelineProperty(id, *pipeline_, record, owner);
}

void InkAnalyzer::setParameter(Context& ctx, u32 index, f32 value) {
  // Setting the value that is already there keeps the results. A real change starts again, since
  // they were found with the old value.
  if (parameter(ctx, index) == value) return;
  engine_->setAnalysisParameter(ctx, index, value);
  startAgain(ctx);
}

bool InkAnalyzer::resetRecognizerInput(Context&, i32) {
  // Only the list goes; the front and the engine stay, and the keep argument plays no part.
  resultList_.reset();
  return true;
}

bool InkAnalyzer::addResource(Context& ctx, Object* resource) {
  if (!mayBeAdded(ctx, resource)) return false;
  if (!ctx.isInstanceOf(resource, TypeId::ModelBundle)) return ctx.fail(ErrorArgumentMismatch, resource);
  return owner_->add(ctx, resource);
}

bool InkAnalyzer::removeResource(Context& ctx, Object* resource) {
  return owner_->remove(ctx, resource) && resetRecognizerInput(ctx, 0);
}

// ---- in a processor ----

bool InkAnalyzer::attachToProcessor(Context& ctx, InkProcessor* processor) {
  resultList_.reset();
  ParamGraph682* own = processor->secondSegmenter(ctx);
  // A processor that has such an assembler already is not wrapped again, which would nest one
  // assembler in another. Only the list is forgotten.
  if (ctx.isInstanceOf(own, StrokeInfo::typeId)) return true;
  auto assembler =
      newObjectFromBlock<ParamGraph682>(ctx, StrokeInfo::typeId, StrokeInfo::Parameters{own, engine_.get()});
  // Nothing has been changed up to here, so a failure leaves the processor with its own segmenter.
  if (!assembler) return false;
  engine_->link().connect(*processor);
  engine_->reset(ctx, 1);
  // The assembler, built around the processor's former segmenter, is handed over here. The engine
  // stays owned by the analyzer and is lent to both filter places.
  processor->setSecondSegmenter(ctx, assembler.give());
  processor->setOptionalFilterA(ctx, engine_.get());
  processor->setOptionalFilterB(ctx, engine_.get());
  return true;
}

ResultList* InkAnalyzer::cachedResultList(Context& ctx) {
  // Made when first asked for. If that yields nothing, the next call tries again.
  if (!resultList_) resultList_ = Used(ctx, engine_->createResultList(ctx).give());
  return resultList_.get();
}

// ---- a run of its own ----

bool InkAnalyzer::startAgain(Context& ctx) {
  return interfaceOf<ChangeNotification>(ctx, this)->changed(ctx, this, 1) != 0;
}

bool InkAnalyzer::takeInk(Context& ctx, bool isNewMember) {
  // The namespace is spelled out because the class has a member named statics, which would hide
  // the function.
  const auto& root = tavorine::statics<HostRecognizerRoot>(ctx);
  CharacterRecognizer* front = frontMembers_->member();
  // The front must be the target before the ink is delivered. A new front has seen none of the
  // ink, so the input starts again for it; a front that was kept skips that step.
  return (target == front || root.setTarget(ctx, this, front)) && root.setFlag(ctx, this, 1) &&
         (!isNewMember || startAgain(ctx)) && root.startTarget(ctx, this) && pipeline_->applyResourceDefaults(ctx) &&
         root.deliver(ctx, this) && front->prepareRecognition(ctx);
}

bool InkAnalyzer::runInkAnalyzer(Context& ctx, Progress callback, void* user) {
  resultList_.reset();
  const TypedMemberList::State member = frontMembers_->isMemberCurrent(ctx);
  if (member == TypedMemberList::State::NoResource) return false;
  const bool isNewMember = member == TypedMemberList::State::Outdated;
  if (isNewMember) {
    if (!frontMembers_->prepareMemberList(ctx, *pipeline_)) return false;
  } else {
    u32 newInput, hasRun;
    if (!tavorine::statics<HostRecognizerRoot>(ctx).inputState(ctx, this, &newInput, &hasRun)) return false;
    // With a front that was kept, a second run without new ink succeeds at once, and the list is
    // made again on request. New ink after a run gives ErrorNotReady.
    if (hasRun) return !newInput || ctx.fail(ErrorNotReady, this);
  }
  if (!takeInk(ctx, isNewMember)) return false;

  InkProcessor* processor = tavorine::statics<FrontOperations>(ctx).inkProcessor(ctx, frontMembers_->member());
  if (!attachToProcessor(ctx, processor)) return false;
  // Set only for a run of its own: attachToProcessor, which also serves other recognizers, leaves
  // this alone.
  processor->setStopAfterB(ctx, 1);
  Part<TaskRunner> runner;
  // The runner lives only as long as this call, so the processor's work is over when it returns.
  return runner.init(ctx, callback, user) && runner->addTask(ctx, processor) &&
         runner->runTask(ctx, processor, nullptr);
}

}  // namespace tavorine
