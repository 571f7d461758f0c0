#include "resources/model_bundle.h"

#include <algorithm>

#include "core/object/stored_fields.h"
#include "engines/networks/weight_blob.h"
#include "families/decorator.h"
#include "families/recognition_pipeline.h"
#include "tavorine/properties.h"

namespace tavorine {

using Bundle = CompositeClassifierResource;

bool Bundle::init(Context& ctx, const Parameters* given) {
  if (!given) return true;
  const InkProcessorParams& ink = given->inkBlock;
  const bool hasOptions = given->options.classifierIndex == ClassifierIndex::Segments;
  if (!filters_.reserve(ctx, ink.filterCount) || !tuningObjects_.reserve(ctx, given->tuningObjectCount) ||
      (hasOptions && !optionValues_.assign(ctx, {given->options.optionValues, given->options.optionValueCount}))) {
    return false;
  }
  block_ = *given;
  if (hasOptions) ctx.environment->freeMemory(ctx, given->options.optionValues);
  firstSegmenter_ = {ctx, ink.firstSegmenter};
  secondSegmenter_ = {ctx, ink.secondSegmenter};
  filters_.adoptReserved(ctx, ink.filters, ink.filterCount);
  hypothesisModel_ = {ctx, given->hypothesisModel};
  lattice_ = {ctx, given->lattice};
  candidateModel_ = {ctx, given->candidateModel};
  tuningObjects_.adoptReserved(ctx, given->tuningObjects, given->tuningObjectCount);
  return true;
}

// ---- what it hands out ----

void Bundle::fillInkBlock(Context&, InkProcessorParams* out) {
  *out = block_.inkBlock;
  if (labelSet) out->symbolSet = labelSet.get();
  out->firstSegmenter = firstSegmenter_.get();
  out->secondSegmenter = secondSegmenter_.get();
  out->filters = filters_.data();
  out->filterCount = filters_.count();
}

bool Bundle::fillClassifierOptions(Context&, ClassifierOptionRecord* out) {
  *out = block_.options;
  out->optionValues = optionValues_.data();
  return true;
}

u32 Bundle::resourceMemorySize(Context& ctx) {
  return u32(sizeof *this) + (hypothesisModel_ ? hypothesisModel_->memorySize(ctx) : 0) +
         (candidateModel_ ? candidateModel_->memorySize(ctx) : 0);
}

bool Bundle::setCompositeScale(Context& ctx, const f32* value) {
  if (!hypothesisModel_) return ctx.fail(ErrorNotReady, this);
  return hypothesisModel_->setFloatSetting(ctx, value);
}

u32 Bundle::effectiveResourceType(Context& ctx, Object* object) {
  const auto* self = static_cast<Bundle*>(object);
  ClassifierKind kind = self->block_.reportedKind;
  HypothesisModel* model = self->hypothesisModel_.get();
  if (kind == ClassifierKind::Segments && ctx.isInstanceOf(model, TypeId::WholeStrokeModel)) {
    kind = ClassifierKind::Ink;
  } else if (kind == ClassifierKind::Ink && ctx.isInstanceOf(model, TypeId::SpacingModel)) {
    kind = ClassifierKind::Segments;
  }
  return u32(kind);
}

// ---- levels ----

template <size_t Levels>
bool Bundle::applyLevels(Context& ctx, RecognitionPipeline& pipeline, const BundleLevels<Levels>& levels,
                         const u16 (&wordSpans)[6]) {
  constexpr i32 Unset = RecognitionPipeline::Unset;
  const size_t level = std::min<size_t>(pipeline.speedQuality, Levels - 1);
  i32(&stepping)[4] = pipeline.steppingSetting;
  i32(&list)[5] = pipeline.listSetting;
  if (list[ListMode] == 0 && list[ListBeamWidth] == Unset) list[ListBeamWidth] = levels.levelRecordDefaults[level];
  pipeline.pipelineTuningWord = levels.levelPipelineWords[level];
  if (stepping[StepOptions] == Unset) stepping[StepOptions] = pipeline.speedQuality >= levels.levelBoxThreshold;
  if (stepping[StepWordSpan] == Unset) {
    stepping[StepWordSpan] = wordSpans[std::min<size_t>(pipeline.precisionStep, std::size(wordSpans) - 1)];
  }
  CharacterRecognizer& recognizer = *pipeline.recognizer;
  const u32 flags = (recognizer.getRecognizerFlags(ctx) | AllSources) & ~levels.levelOptionMasks[level];
  return recognizer.setRecognizerFlags(ctx, flags);
}

bool Bundle::applyLevelDefaults(Context& ctx, RecognitionPipeline& pipeline) {
  return applyLevels(ctx, pipeline, block_.levels, block_.precisionBoxDefaults);
}

bool Bundle::applyLevelDefaultsAlternative(Context& ctx, RecognitionPipeline& pipeline) {
  return applyLevels(ctx, pipeline, block_.altLevels, block_.altPrecisionBoxDefaults);
}

// ---- stored form ----

namespace {

constexpr u32 AnyObject = 3;  ///< the host's root of all types

/// Old streams hold only the body of an object of a fixed class, in the bundle's own version.
template <class T>
bool readBody(FormReader& form, Owned<T>& object, u32 typeId, HostAlphabet* alphabet = nullptr) {
  object = newObject<T>(form.ctx, typeId);
  if (!object) return false;
  if constexpr (requires { object->setLabelSource(form.ctx, alphabet); }) object->setLabelSource(form.ctx, alphabet);
  return form.body(*object, form.version);
}

template <class Form, class T>
bool storedSegmenter(Form& form, Owned<T>& segmenter, u32 familyId, u32 oldTypeId) {
  if constexpr (Form::reading) {
    if (form.version <= 264) return readBody(form, segmenter, oldTypeId);
  }
  if (!Form::reading && !segmenter) return form.ctx.fail(ErrorNotReady);
  return form.object(segmenter, familyId);
}

template <class Form, size_t Levels>
bool storedLevels(Form& form, BundleLevels<Levels>& levels) {
  return form.values(std::span(levels.levelOptionMasks)) && form.values(std::span(levels.levelRecordDefaults)) &&
         form.values(std::span(levels.levelPipelineWords)) && form.number(levels.levelBoxThreshold);
}

}  // namespace

template <class Form>
bool Bundle::storedOptions(Form& form) {
  ClassifierOptionRecord& options = block_.options;
  if (!form.template numberAs<i8>(options.classifierIndex)) return false;
  if (options.classifierIndex != ClassifierIndex::Segments) return true;
  if (form.version >= 259) {
    return form.number(options.optionValueCount) && form.array(optionValues_, options.optionValueCount) &&
           form.number(options.optionFloatA) && form.number(options.optionFloatB) &&
           form.values(std::span(options.optionBytesA)) && form.values(std::span(options.optionBytesB));
  }
  static constexpr f32 defaultOptionValues[] = {0.005f, 0.0025f, 0.001f, 0.0005f, 0.00025f, 0.0001f};
  options = {.classifierIndex = ClassifierIndex::Segments,
             .optionValueCount = std::size(defaultOptionValues),
             .optionFloatA = 0.5f,
             .optionFloatB = 1.0f,
             .optionBytesA = {0, 0, 1},
             .optionBytesB = {1, 1, 0, 0}};
  return optionValues_.assign(form.ctx, defaultOptionValues);
}

template <class Form>
bool Bundle::storedLineFinding(Form& form) {
  InkProcessorParams& ink = block_.inkBlock;
  if (!storedSince(form, 267, ink.sizeQuantileLow, 0.96f) || !storedSince(form, 267, ink.sizeQuantileHigh, 0.96f) ||
      !storedSince(form, 267, ink.sizeMargin, 2.1f) || !storedSince(form, 267, ink.sizeInkScale, 20.0f) ||
      !form.number(ink.useFirstSegmenter) || !form.number(ink.useSecondSegmenter) ||
      !form.number(ink.orderBySecondSegmenter) ||
      !storedSince(form, 258, ink.orderingTolerance, ink.useFirstSegmenter || ink.useSecondSegmenter ? 0.25f : 1.5f)) {
    return false;
  }
  if (ink.useFirstSegmenter &&
      !storedSegmenter(form, firstSegmenter_, TypeId::LineSegmenter, TypeId::SpreadLineSegmenter)) {
    return false;
  }
  if ((ink.useSecondSegmenter || ink.orderBySecondSegmenter) &&
      !storedSegmenter(form, secondSegmenter_, TypeId::LineAssembler, TypeId::DriftLineAssembler)) {
    return false;
  }
  if (form.version <= 266) {
    // The scale was the segmenter's then.
    ParamGraph680* keeper = firstSegmenter_.get();
    if (!keeper && secondSegmenter_) keeper = secondSegmenter_->segmenter(form.ctx);
    if (keeper && methodsOf(*keeper).ownerValue) ink.sizeInkScale = methodsOf(*keeper).ownerValue(form.ctx, keeper);
  }
  return true;
}

template <class Form>
bool Bundle::storedInkProcessing(Form& form) {
  InkProcessorParams& ink = block_.inkBlock;
  return storedLineFinding(form) && form.number(ink.shapeDescriptors) && form.number(ink.resample) &&
         form.number(ink.maximumStep) && form.number(ink.estimateTypicalSize) && form.number(ink.typicalSizeQuantile) &&
         storedSince(form, 259, ink.reorderStrokes, 0) && filters_.storedForm(form, TypeId::InkFilter);
}

/// Before version 264 a number chose the hypothesis model, and flags asked for the views that split lam-alef.
bool Bundle::readOldModels(FormReader& form) {
  constexpr u32 modelOfSelector[] = {TypeId::SpecialLabelModel,   TypeId::StrokePairModel,   TypeId::TurningPointModel,
                                     TypeId::StrokeStatsModel,    TypeId::SliceModel,        TypeId::KeyPointModel,
                                     TypeId::StrokeGeometryModel, TypeId::SpecialLabelModel, TypeId::RecuttingModel,
                                     TypeId::WholeStrokeModel};
  constexpr u8 SplitsLamAlef = 7;
  Context& ctx = form.ctx;
  u8 selector, wraps;
  if (!form.number(selector)) return false;
  if (selector >= std::size(modelOfSelector)) return ctx.fail(ErrorBadFormat, selector);
  return readBody(form, hypothesisModel_, modelOfSelector[selector], labelSet.get()) &&
         (selector != SplitsLamAlef || wrapObject(ctx, hypothesisModel_, TypeId::LamAlefModelView)) &&
         storedSince(form, 260, wraps, 0) && readBody(form, lattice_, TypeId::PositionLattice) &&
         (wraps != 1 || wrapObject(ctx, lattice_, TypeId::LamAlefLatticeView)) && storedSince(form, 260, wraps, 0) &&
         readBody(form, candidateModel_, TypeId::InkCandidateModel, labelSet.get()) &&
         (wraps != 1 || wrapObject(ctx, candidateModel_, TypeId::SpecialLabelCandidateModel));
}

template <class Form>
bool Bundle::storedModels(Form& form) {
  if constexpr (Form::reading) {
    if (form.version < 264) return readOldModels(form);
  } else if (!hypothesisModel_ || !lattice_ || !candidateModel_) {
    return form.ctx.fail(ErrorNotReady, this);
  }
  return form.object(hypothesisModel_, HypothesisModel::familyId) && storedMember(form, lattice_) &&
         form.object(candidateModel_, CandidateModel::familyId) && tuningObjects_.storedForm(form, AnyObject);
}

template <class Form>
bool Bundle::storedForm(Form& form) {
  u16 baseVersion = ClassifierResource::formatVersion;
  if (!form.number(baseVersion)) return false;
  if (auto base = form.part(baseVersion); !ClassifierResource::storedForm(base)) return false;
  if (!labelSet) return form.ctx.fail(ErrorBadFormat, baseVersion);
  // Hosts have always been told six bytes more than are written.
  if constexpr (requires { form.total; }) {
    if (!form.add(6)) return false;
  }
  return form.number(block_.reportedKind) && storedOptions(form) && form.template numberAs<i8>(block_.memberConstant) &&
         form.number(block_.memberFlags[0]) && storedSince(form, 257, block_.memberFlags[1], 0) &&
         storedSince(form, 259, block_.memberFlags[2], 0) && storedSince(form, 261, block_.memberCount, 5) &&
         storedSince(form, 266, block_.memberLabel, LabelNone) && storedInkProcessing(form) && storedModels(form) &&
         storedLevels(form, block_.levels) && storedLevels(form, block_.altLevels) &&
         form.values(std::span(block_.precisionBoxDefaults)) && form.values(std::span(block_.altPrecisionBoxDefaults));
}

// ---- tables ----

namespace {

Bundle& bundle(ClassifierResource* self) {
  return *static_cast<Bundle*>(self);
}

/// Hands a question to one of the models. A bundle that has none answers 0 or null.
template <auto Model, auto Question>
struct Ask {
  template <class Result, class... Arguments>
  constexpr operator kit::TableFunction<Result, ClassifierResource*, Arguments...>() const {
    return [](Context& ctx, ClassifierResource* self, Arguments... arguments) -> Result {
      auto* model = (bundle(self).*Model).get();
      return model ? Result((model->*Question)(ctx, arguments...)) : Result();
    };
  }
};

}  // namespace

constinit const Bundle::Methods Bundle::table = [] {
  Methods methods{};
  methods.base = resourceMethods<Bundle>();
  methods.base.load = &loadAfresh<Bundle>;
  methods.getVersionRecord = [](Context&, Self*, u32 out[2]) {
    out[0] = 0x01000000;
    out[1] = 7;
  };
  methods.getClassifierClass = [](Context& ctx, Self*) { return ctx.classOf(TypeId::RecognizerFront); };
  methods.classifierIndex = [](Context&, Self* self) { return i32(bundle(self).block_.options.classifierIndex); };
  methods.memberConstant = [](Context&, Self* self) { return bundle(self).block_.memberConstant; };
  methods.applyLevelDefaults = [](Context& ctx, Self* self, RecognitionPipeline* pipeline) -> i32 {
    return bundle(self).applyLevelDefaults(ctx, *pipeline);
  };
  methods.applyLevelDefaultsAlternative = [](Context& ctx, Self* self, RecognitionPipeline* pipeline) -> i32 {
    return bundle(self).applyLevelDefaultsAlternative(ctx, *pipeline);
  };
  methods.getResourceKind = [](Context&, Self* self) { return u32(bundle(self).block_.reportedKind); };
  methods.modelSettingA = [](Context&, Self* self) -> u32 { return bundle(self).block_.memberFlags[0]; };
  methods.modelSettingB1 = [](Context&, Self* self) -> u32 { return bundle(self).block_.memberFlags[1]; };
  methods.modelSettingC = [](Context&, Self* self) -> u32 { return bundle(self).block_.memberFlags[2]; };
  methods.listLength = [](Context&, Self* self) -> u32 { return bundle(self).block_.memberCount; };
  methods.grammarLabel = [](Context&, Self* self) -> u32 { return bundle(self).block_.memberLabel; };
  methods.fillInkBlock = slot<&Bundle::fillInkBlock>;
  methods.hypothesisModel = [](Context&, Self* self) { return bundle(self).hypothesisModel_.get(); };
  methods.lattice = [](Context&, Self* self) { return bundle(self).lattice_.get(); };
  methods.candidateModel = [](Context&, Self* self) { return bundle(self).candidateModel_.get(); };
  methods.tuningObjectCount = [](Context&, Self* self) { return bundle(self).tuningObjects_.count(); };
  methods.tuningObject = [](Context& ctx, Self* self, u32 index) -> Object* {
    const ObjectArray<Object>& objects = bundle(self).tuningObjects_;
    if (index >= objects.count()) return ctx.fail(ErrorIndexOutOfRange, index);
    return objects[index];
  };
  methods.fillClassifierOptions = slot<&Bundle::fillClassifierOptions>;
  methods.getMemberMode = [](Context&, Self*) { return 1u; };

  constexpr auto candidates = &Bundle::candidateModel_;
  methods.classCount = Ask<candidates, &CandidateModel::classIndexLimit>{};
  methods.groupModelCount = Ask<candidates, &CandidateModel::groupModelCount>{};
  methods.groupNormalization = Ask<candidates, &CandidateModel::groupNormalization>{};
  methods.subModelNormalization = Ask<candidates, &CandidateModel::subModelNormalization>{};
  methods.subModelBlobA = Ask<candidates, &CandidateModel::subModelBlobA>{};
  methods.getModelAt = Ask<candidates, &CandidateModel::subModelBlobB>{};
  methods.subModelBlobC = Ask<candidates, &CandidateModel::subModelBlobC>{};
  methods.keyedTable = Ask<candidates, &CandidateModel::keyedTable>{};
  methods.setKeyedTable = Ask<candidates, &CandidateModel::setKeyedTable>{};
  methods.auxiliaryObject = Ask<&Bundle::hypothesisModel_, &HypothesisModel::auxiliaryObject>{};
  methods.getEmbeddedModel = Ask<&Bundle::hypothesisModel_, &HypothesisModel::classModel>{};
  return methods;
}();
constinit const InterfaceEntry Bundle::interfaces[] = {{Persistable::interfaceId, &persistableResource<Bundle>}, {}};
constinit const PropertyRecord Bundle::properties[] = {
    property<nullptr, &Bundle::setCompositeScale>(ClassifierScaleProperty), {}};

}  // namespace tavorine
