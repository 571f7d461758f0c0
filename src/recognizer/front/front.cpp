/*
 * Holds the bound classifier resources and builds from one of them the objects that read ink: an
 * ink processor, a hypothesis model, a lattice and a candidate model. The mode decides which
 * resource getClassifierResource answers, and activeResource_ remembers the one the objects were
 * built from. They are built together when first needed, by prepareRecognition, step or
 * modeInkProcessor, and dropped together by tearDown when the resource or a basic setting changes.
 * In a run the processor goes first and the lattice is then built over its output.
 */
#include "recognizer/front/front.h"

#include <algorithm>

#include "core/object/making.h"
#include "families/recognition_pipeline.h"
#include "ink/processor/ink_processor.h"
#include "recognizer/front/tuning_applier.h"
#include "tavorine/properties.h"

namespace tavorine {

// ---- resources and mode ----

bool RecognizerFront::bindResources(Context& ctx, ClassifierResource* first, ClassifierResource* second,
                                    ClassifierResource* third) {
  // Sorted into a copy, so that a resource that does not fit leaves the present binding as it was.
  BoundResources sorted;
  for (ClassifierResource* resource : {first, second, third}) {
    // The first null ends the list: with A, null and C only A is bound.
    if (!resource) break;
    if (!sorted.put(ctx, resource)) return false;
  }
  // The models borrow from their resource, which may end once it is not bound.
  if (activeResource_ && !sorted.holds(activeResource_)) tearDown(ctx);
  boundResources_ = sorted;
  return true;
}

bool RecognizerFront::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  if (!bindResources(ctx, resource, nullptr, nullptr)) return false;
  mode_ = Mode::OnlyOne;
  return true;
}

ClassifierResource* RecognizerFront::getClassifierResource(Context& ctx) const {
  const auto& [segments, ink, mixed] = boundResources_;
  // With two or three resources bound this mode cannot choose and answers null; building then
  // fails with ErrorNotReady until another mode is set.
  if (mode_ == Mode::OnlyOne) return boundResourceCount(ctx) == 1 ? boundResource(ctx, 0) : nullptr;
  if (mode_ == Mode::PreferInk) return boundResources_.forInk();
  // Reached in PreferMixed and in Analysis: the mixed resource first, then ink, then segments.
  return mixed ? mixed : ink ? ink : segments;
}

bool RecognizerFront::setRecognitionMode(Context& ctx, u32 flags) {
  if (boundResources_.mixed && prefersMixedResource(flags)) {
    mode_ = Mode::PreferMixed;
  } else if (boundResources_.forInk()) {
    mode_ = Mode::PreferInk;
  } else {
    // Nothing has changed at this point, so a refused request keeps the old mode and its models.
    return ctx.fail(ErrorNoTarget);
  }
  // Must follow the change of mode_, which getClassifierResource consults. If the new mode picks
  // the same resource, the built objects are kept.
  if (activeResource_ && activeResource_ != getClassifierResource(ctx)) tearDown(ctx);
  return true;
}

Object* RecognizerFront::modeInkProcessor(Context& ctx) {
  // Repeated calls get the same processor, ink included, as long as the resource is unchanged.
  if (mode_ == Mode::Analysis && inkProcessor_ && activeResource_ == getClassifierResource(ctx)) {
    return inkProcessor_.get();
  }
  tearDown(ctx);
  // Set before building, because the mode selects the resource. If building fails the mode stays,
  // and the next call tries again.
  mode_ = Mode::Analysis;
  return buildRecognitionContext(ctx) ? inkProcessor_.get() : nullptr;
}

bool RecognizerFront::setLabelFilter(Context& ctx, LabelFilterResource* filter) {
  // Remembered even when no model exists yet; attachModels passes it on once there is one.
  labelFilterResource_ = filter;
  return !candidateModel_ || candidateModel_->setLabelFilter(ctx, filter);
}

// ---- building and tearing down ----

bool RecognizerFront::buildRecognitionContext(Context& ctx) {
  ClassifierResource* resource = getClassifierResource(ctx);
  if (!pipeline || !resource || !resource->labelSet || !resource->methods().fillInkBlock) {
    return ctx.fail(ErrorNotReady, this);
  }
  // Set before the steps below, which all read the resource from here; tearDown clears it again on
  // failure.
  activeResource_ = resource;
  // These settings may have been changed while there was nothing to push them to, so they are sent
  // to the new objects.
  constexpr u32 pushed[] = {SpeedQualityProperty,       Flag4InvertedProperty, AltPathProperty, PipelineFlag5Property,
                            StrokeGapThresholdProperty, Option68Property,      Option69Property};
  // The order matters: the models and the processor must exist before they are attached to each
  // other, and pushProperty does nothing without a processor. The label count is widened before 3
  // is added, so the sum cannot wrap at 32 bits; 100 labels give 103 zeroed entries.
  if (labelMask_.assign(ctx, u64(resource->labelCount(ctx)) + 3, 0) && makeModels(ctx) && makeInkProcessor(ctx) &&
      attachModels(ctx) && std::ranges::all_of(pushed, [&](u32 id) { return pushProperty(ctx, id); })) {
    return true;
  }
  // Takes down whatever was made so far, so that later calls never find half a set.
  tearDown(ctx);
  return false;
}

bool RecognizerFront::makeModels(Context& ctx) {
  ClassifierResource* resource = activeResource_;
  const ClassifierResource::Methods& parts = resource->methods();
  // All three parts are asked for before the first is created, so a resource that lacks one is
  // refused early.
  if (!parts.hypothesisModel(ctx, resource) || !parts.lattice(ctx, resource) || !parts.candidateModel(ctx, resource)) {
    return ctx.fail(ErrorNotReady, resource);
  }
  hypothesisModel_ = createInnerObject(ctx, parts.hypothesisModel(ctx, resource), this);
  lattice_ = createInnerObject(ctx, parts.lattice(ctx, resource), this);
  candidateModel_ = createInnerObject(ctx, parts.candidateModel(ctx, resource), this);
  if (!hypothesisModel_ || !lattice_ || !candidateModel_) return false;

  // Carries the addresses of the owning members, not just the models, so an applier can reach the
  // members themselves.
  const TuningBlock block = {pipeline, &hypothesisModel_, &lattice_, &candidateModel_};
  for (u32 i = 0; i < parts.tuningObjectCount(ctx, resource); i++) {
    Object* tuning = parts.tuningObject(ctx, resource, i);
    const auto* applier = interfaceOf<TuningApplier>(ctx, tuning);
    // A tuning object without the interface is passed over, while one that fails ends the build.
    if (applier && !applier->applyTuning(ctx, tuning, block)) return false;
  }
  return true;
}

bool RecognizerFront::makeInkProcessor(Context& ctx) {
  InkProcessorParams block{};
  // Runs before the assignments below, so that the front's own values win over what the resource
  // filled in.
  activeResource_->methods().fillInkBlock(ctx, activeResource_, &block);
  const ClassifierIndex index = activeResource_->classifierIndex(ctx);
  block.resourceKind = activeResource_->getResourceKind(ctx);
  block.ideographicFlag = index == ClassifierIndex::IdeographicMixed || index == ClassifierIndex::IdeographicInk;
  block.defaultGroupKind = (pipeline->flags & RecognitionPipeline::AltPath) != 0;
  block.secondSegmenterMode = pipeline->pipelineFlag5;

  Owned<ParamGraph680> first = createInnerObject(ctx, block.firstSegmenter, this);
  Owned<ParamGraph682> second = createInnerObject(ctx, block.secondSegmenter, this);
  // A segmenter is optional: null in the block means none is wanted, and only one that was asked
  // for but not made is a failure.
  if ((block.firstSegmenter && !first) || (block.secondSegmenter && !second)) return false;
  // From here on the block names the front's own objects instead of the resource's.
  block.firstSegmenter = first.get();
  block.secondSegmenter = second.get();
  inkProcessor_ = newObjectFromBlock<Object>(ctx, TypeId::InkProcessor, block);
  if (!inkProcessor_) return false;
  // Given up only once the processor exists; on the failure above, first and second still end
  // their objects.
  static_cast<void>(first.give());  // they are the processor's now
  static_cast<void>(second.give());
  inkView_ = ProcessedInkView::of(ctx, inkProcessor_.get());
  return true;
}

CandidateModelAttachment RecognizerFront::candidateAttachment(Context& ctx) const {
  // True when any of the given bits is set, so noCandidateTrim follows from any one of its three
  // bits.
  const auto option = [this](u32 bits) { return (optionBits_ & bits) != 0; };
  return {
      .labelSource = activeResource_->labelSet.get(),
      .floatNetworks = option(FloatNetworks),
      .noPointFeatures = option(NoPointFeatures),
      .noStrokeFeatures = option(NoStrokeFeatures),
      .noClassifierGroupA = option(NoClassifierGroupA),
      .noClassifierGroupB = option(NoClassifierGroupB),
      .noClassifierGroupC = option(NoClassifierGroupC),
      .noGroupAnalyzer = option(NoGroupAnalyzer),
      .noStageObject = option(NoStageObject),
      .noPruning = (pipeline->steppingSetting[StepOptions] & StepOptionNoPruning) != 0,
      .keepStaleCosts = pipeline->option65 || option(NoStepping),
      .noClassPreselection = option(NoClassPreselection),
      .flatWeights = option(FlatWeights),
      .pipelineBits = {pipeline->pipelineBit(0), pipeline->pipelineBit(1), pipeline->pipelineBit(2)},
      .noCandidateTrim = option(NoClassPreselection | NoCandidateTrim | NoCandidateTrimToo),
      .consumerIsTwoPass = ctx.isInstanceOf(pipeline->consumer, TypeId::TwoPassDecoder),
      .classHeapSize = u16(pipeline->pipelineTuningWord),
      .inkProcessor = inkProcessor_.get(),
      .hypothesisModel = hypothesisModel_.get(),
      .lattice = lattice_.get(),
  };
}

bool RecognizerFront::attachModels(Context& ctx) {
  // Made first, because the other two attachments take labelSource or noPruning from it and all
  // three must agree.
  const CandidateModelAttachment candidates = candidateAttachment(ctx);
  const bool noDelayedReach = (optionBits_ & NoDelayedReach) != 0;
  const ModelAttachment model = {
      .labelSource = candidates.labelSource,
      .noPruning = candidates.noPruning,
      .noDelayedReach = noDelayedReach,
      .decoderIsPlain = ctx.isInstanceOf(pipeline->consumer, TypeId::PlainDecoder),
      .inkObject = inkProcessor_.get(),
      .lattice = lattice_.get(),
  };
  const LatticeAttachment lattice = {
      .labelSource = candidates.labelSource,
      .separatorMode = (pipeline->flags & RecognitionPipeline::LineBreaksOn) && !pipeline->option65,
      .noDelayedReach = noDelayedReach,
      .inkProcessor = inkProcessor_.get(),
      .hypothesisModel = hypothesisModel_.get(),
      .candidateModel = candidateModel_.get(),
  };
  // The models get plain pointers to each other, which is why they are made and torn down as a
  // set. The filter comes after the candidate model's attach, and the ink view is linked last.
  return hypothesisModel_->attach(ctx, model) && lattice_->attach(ctx, lattice) &&
         candidateModel_->attach(ctx, candidates) && candidateModel_->setLabelFilter(ctx, labelFilterResource_) &&
         inkView_.attachModel(ctx, candidateModel_.get(), hypothesisModel_.get());
}

void RecognizerFront::tearDown(Context& ctx) {
  // A result completes itself by asking the decoder, and the decoder by asking the lattice.
  if (candidateModel_ && pipeline) pipeline->forgetReading(ctx);
  // The bound resources, the label filter and the mode are left alone, so the next build can start
  // from them. With nothing built this does no harm.
  inkProcessor_.reset();
  hypothesisModel_.reset();
  lattice_.reset();
  candidateModel_.reset();
  inkView_ = {};
  labelMask_.release();
  labelKinds = {};
  activeResource_ = nullptr;
}

// ---- settings ----

/// Gives the pipeline's value of a setting to every inner object that knows it.
bool RecognizerFront::pushProperty(Context& ctx, u32 id) {
  const PropertyRecord* setting;
  void* owner;
  // Zeroed and large enough for the list setting; smaller settings use only its beginning.
  i32 value[std::extent_v<decltype(pipeline->listSetting)>] = {};  // the largest there is
  // Without a processor, or for an id that the pipeline does not know, there is nothing to push,
  // which counts as success.
  if (!inkProcessor_ || !findPipelineProperty(id, *pipeline, &setting, &owner)) return true;
  // The value is read before the pushes, because each push overwrites setting and owner with the
  // target's own.
  if (!setting->get(ctx, owner, value)) return false;

  const auto push = [&](Object* target) {
    // A target that lacks the property, or has it without a setter, is passed over; only a setter
    // that refuses is a failure.
    return !ctx.queries->findProperty(ctx, target, id, &setting, &owner) || !setting->set ||
           setting->set(ctx, owner, value);
  };
  if (!push(inkProcessor_.get()) || !push(hypothesisModel_.get()) || !push(lattice_.get()) ||
      !push(candidateModel_.get())) {
    return false;
  }
  auto* processor = static_cast<InkProcessor*>(inkProcessor_.get());
  // The processor's filters are objects with properties of their own, so they are visited
  // separately.
  for (u32 i = 0; i < InkProcessor::statics.filterCount(ctx, processor); i++) {
    if (!push(InkProcessor::statics.filter(ctx, processor, i))) return false;
  }
  return true;
}

void RecognizerFront::propertyChanged(Context& ctx, u32 id) {
  // A change to one of these drops the built objects, and the next run builds them with the new
  // value; makeInkProcessor, for one, reads AltPath and pipelineFlag5 only while building. Other
  // settings are pushed into the objects in place.
  constexpr u32 builtIn[] = {SpeedQualityProperty,  Flag4InvertedProperty,      AltPathProperty,
                             PipelineFlag5Property, StrokeGapThresholdProperty, Tolerance50Property};
  if (std::ranges::find(builtIn, id) != std::end(builtIn)) {
    resetInput(ctx, 0);
  } else {
    pushProperty(ctx, id);
  }
}

// ---- a run ----

bool RecognizerFront::resetInput(Context& ctx, i32 keep) {
  // Without keep everything goes, and the mode returns to OnlyOne. With keep the objects stay and
  // only their contents are cleared, which spares the next run a rebuild.
  if (!keep) {
    tearDown(ctx);
    mode_ = Mode::OnlyOne;
    return true;
  }
  if (!inkProcessor_) return true;
  feed<&InkInput<f32>::resetInput>(ctx, 1);
  hypothesisModel_->resetStepCosts(ctx);
  lattice_->clear(ctx);
  return candidateModel_->reset(ctx);
}

void RecognizerFront::configureStepping(Context& ctx) {
  constexpr i32 OpenPositions = 120;
  // runPipeline calls this before prepareRecognition, so a first run may have no lattice yet;
  // segmentSpan then keeps its value.
  if (lattice_) pipeline->segmentSpan = lattice_->spanClassesAt(ctx, -1);
  pipeline->settleLag = OpenPositions;
  pipeline->wordSpan = pipeline->steppingSetting[StepWordSpan];
}

bool RecognizerFront::prepareRecognition(Context& ctx) {
  if (!candidateModel_ && !buildRecognitionContext(ctx)) return false;
  // Repeated for every run, so that a decoder attached since the last one is used as the source.
  return candidateModel_->setLabelMaskSource(ctx, pipeline->consumer);
}

bool RecognizerFront::beginTask(Context& ctx, TaskRunner* runner) {
  // Adds the processor as a task of its own, under the same condition by which step later runs it
  // through the runner. It exists by now, because runPipeline prepares the recognizer before it
  // makes the runner.
  if (!inkProcessor_ || !interfaceOf<WeightedTask>(ctx, inkProcessor_.get())) return true;
  return runner->addTask(ctx, inkProcessor_.get());
}

/// All ink is read in one step: the processor runs, and the lattice is built over what it made.
bool RecognizerFront::step(Context& ctx, TaskRunner* runner, u8* done) {
  if (!candidateModel_ && !buildRecognitionContext(ctx)) return false;
  // Sent again at each step, since the pipeline's bits may have changed after the models were
  // attached.
  if (!candidateModel_->setOptionA(ctx, pipeline->pipelineBit(0)) ||
      !candidateModel_->setOptionB(ctx, pipeline->pipelineBit(1)) ||
      !candidateModel_->setOptionC(ctx, pipeline->pipelineBit(2))) {
    return false;
  }
  *done = 1;
  // Positions in the lattice mean that this ink has been read, so another run goes straight to the
  // decoder. resetInput with keep clears the lattice and makes the next step read again.
  if (lattice_->positionCount(ctx) != 0) return true;

  const auto run = [&](Object* object) {
    return interfaceOf<SingleRunInterface>(ctx, object)->run(ctx, object, nullptr, nullptr) != 0;
  };
  Object* processor = inkProcessor_.get();
  const bool isTask = runner && interfaceOf<WeightedTask>(ctx, processor);
  // The lattice runs only after the processor has succeeded, as it is built over the processor's
  // output.
  return (isTask ? runner->runTask(ctx, processor, nullptr) : run(processor)) && run(lattice_.get());
}

// ---- tables ----

namespace {

// The cast is unchecked, so these tables may be registered only for RecognizerFront.
RecognizerFront& front(Object* object) {
  return *static_cast<RecognizerFront*>(object);
}

constexpr ResourceBinder binder = {
    .bindResources = slot<&RecognizerFront::bindResources>,
    .boundResourceCount = slot<&RecognizerFront::boundResourceCount>,
    .boundResource = slot<&RecognizerFront::boundResource>,
};
// Offering this interface is what makes runPipeline choose the task runner. The front weighs
// nothing itself; a processor added by beginTask brings its own weight.
constexpr WeightedTask task = {
    .weight = [](Context&, Object*) { return 0.0f; },
    .begin = slot<&RecognizerFront::beginTask>,
    .run = slot<&RecognizerFront::runTask>,
};

}  // namespace

// endSection has nothing to do here and answers 1 for success.
constinit const RecognitionModeInterface RecognizerFront::modeInterface = {
    .setRecognitionMode = slot<&RecognizerFront::setRecognitionMode>,
    .endSection = [](Context&, Object*) { return 1; },
    .modeInkProcessor = slot<&RecognizerFront::modeInkProcessor>,
    .recognitionMode = [](Context&, Object* self) { return u32(front(self).mode_); },
};

// These pointers stay the front's and are null while nothing is built, so a caller must not keep
// them across a teardown.
constinit const FrontOperations::Statics RecognizerFront::statics = {
    .lattice = [](Context&, CharacterRecognizer* self) { return front(self).lattice_.get(); },
    .inkProcessor =
        [](Context&, CharacterRecognizer* self) { return static_cast<InkProcessor*>(front(self).inkProcessor_.get()); },
    .candidateModel = [](Context&, CharacterRecognizer* self) { return front(self).candidateModel_.get(); },
    .hypothesisModel = [](Context&, CharacterRecognizer* self) { return front(self).hypothesisModel_.get(); },
};

// Several ids lead to one table where the number type is the same, and the empty entry ends the
// list.
constinit const InterfaceEntry RecognizerFront::interfaces[] = {{ResourceBinder::interfaceId, &binder},
                                                                {RecognitionModeInterface::interfaceId, &modeInterface},
                                                                {WeightedTask::interfaceId, &task},
                                                                {InkInputFull, &frontInputF32},
                                                                {InkInputFullToo, &frontInputF32},
                                                                {InkInputFullThree, &frontInputF32},
                                                                {InkInputFullI32, &frontInputI32},
                                                                {InkInputFullI16, &frontInputI16},
                                                                {InkInputShort, &frontShortInputF32},
                                                                {InkInputShortToo, &frontShortInputF32},
                                                                {InkInputShortI32, &frontShortInputI32},
                                                                {InkInputShortI16, &frontShortInputI16},
                                                                {}};

}  // namespace tavorine
