/*
 * Binds a resource for the classifiers built on this class, divides their positions into steps and
 * keeps the decoder informed. `requireResource` belongs before `prepareLabels`, which uses the
 * resource and its alphabet unchecked. `stepSize` reads the lag held by the pipeline, and
 * `stepEnd` turns it into a range.
 */
#include "classifiers/common/feature_recognizer.h"

#include "tavorine/properties.h"

namespace tavorine {

// ---- resource ----

bool FeatureRecognizer::bindResource(Context& ctx, ClassifierResource* resource, u32 resourceTypeId, Bars bars) {
  // Null passes, and unbinds. A resource of the wrong class is refused before anything changes.
  if (resource && resource->methodTable->getClass(ctx, resource) != ctx.classOf(resourceTypeId)) {
    return ctx.fail(ErrorInvalidOperation, resource);
  }
  resource_ = static_cast<FeatureResource*>(resource);
  labels_.bind(ctx, resource ? resource->labelSet.get() : nullptr, bars);
  templates_.forget();
  scores_.forget();
  return true;
}

bool FeatureRecognizer::requireResource(Context& ctx) const {
  // A resource whose label set is no longer the one seen by `bindResource` counts as not ready, as
  // does one without a label set.
  return (resource_ && labels_.isBoundTo(resource_->labelSet.get())) || ctx.fail(ErrorNotReady, this);
}

bool FeatureRecognizer::prepareLabels(Context& ctx, u32 stageTypeId) {
  return labels_.allowed().update(ctx, alphabet()) &&
         templates_.prepare(ctx, resource_->examples(ctx), alphabet(), stageTypeId);
}

// ---- steps ----

i32 FeatureRecognizer::wantedStepSize() const {
  const i32 setting = pipeline->steppingSetting[StepSettleLag];
  return flags_ & NoStepping ? 0 : setting > 0 ? setting : UsualStepSize;
}

i32 FeatureRecognizer::stepSize() const {
  if ((flags_ & NoStepping) || !pipeline) return 0;
  return pipeline->settleLag > 0 ? pipeline->settleLag : UsualStepSize;
}

i32 FeatureRecognizer::stepEnd(i32 start, i32 available, i32 limit) const {
  const i32 size = stepSize();
  // From 40 with a size of 20, the step ends at 60 if 100 positions are available, and at 50 if
  // only 50 are. A limit of 45 cuts it there; a limit of 30 gives 40, an empty step, never one
  // that runs backwards.
  const i32 end = size == 0 || size > available - start ? available : start + size;
  return limit == -1 ? end : std::min(std::max(limit, start), end);
}

void FeatureRecognizer::announceStep(Context& ctx, i32 start, i32 end, i32 offset) {
  // A first position that is alone may be judged by the guide, and is open to revision.
  const i32 firstStored = end == 1 ? 0 : end;
  if (pipeline->consumer) pipeline->consumer->setPositionCount(ctx, offset + start, offset + end, offset + firstStored);
}

void FeatureRecognizer::resetDecoder(Context& ctx, i32 keep) {
  if (pipeline && pipeline->consumer) pipeline->consumer->reset(ctx, keep);
}

// ---- queries ----

bool FeatureRecognizer::writesLineBreaks() const {
  // The label count is checked before `alphabet()`, which must not be called while none is bound.
  return pipeline && (pipeline->flags & RecognitionPipeline::LineBreaksOn) && labels_.count() > 0 &&
         alphabet().lineBreakLabel != LabelNone;
}

}  // namespace tavorine
