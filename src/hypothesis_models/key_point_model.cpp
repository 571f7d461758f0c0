#include "hypothesis_models/key_point_model.h"

#include "hypothesis_models/shared/inner_gaps.h"

namespace tavorine {

static constexpr Cost InnerGapLimit = 20480;

bool KeyPointModel::init(Context&, const KeyPointModel& source) {
  parameters_ = source.parameters_;
  firstGapCentre_ = source.firstGapCentre_;
  classes_.borrow(source.classes_);
  return true;
}

bool KeyPointModel::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool KeyPointModel::storedForm(Form& form) {
  if (Form::reading) firstGapCentre_ = {};
  return parameters_.keyPoints.storedForm(form) && parameters_.spacing.storedForm(form) &&
         classes_.storedForm(form, attached_.labelSource);
}

bool KeyPointModel::attach(Context& ctx, const ModelAttachment& attachment) {
  SpacingRules rules = parameters_.spacing.rules(attachment);
  rules.curves.scaling = GapCurves::Scaling::First;
  rules.withinGroupOnly = true;
  keyPointTable_.reset();
  if (attachWith(ctx, attachment, rules)) keyPointTable_ = create<KeyPointTable>(ctx, parameters_.keyPoints);
  return bool(keyPointTable_);
}

bool KeyPointModel::setFloatSetting(Context&, const f32* value) {
  firstGapCentre_.set(parameters_.spacing.gapCentres[0][0], value);
  return true;
}

bool KeyPointModel::beginGroup(Context& ctx, u32 group) {
  if (!keyPointTable_) return ctx.fail(ErrorNotReady, this);
  const InkSegment& strokes = *attached_.view.segment(ctx, group);
  return keyPointTable_->buildKeyPoints(ctx, attached_.ink(ctx), strokes.firstStroke, strokes.lastStroke);
}

bool KeyPointModel::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  return hypothesisCost(ctx, position, hypothesis, 0) > InnerGapLimit;
}

Cost KeyPointModel::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8) {
  const CompactSpacing& p = parameters_.spacing;
  return innerGapCost(
      ctx, attached_, position, hypothesis,
      {.centre = p.innerGapCentre, .slope = p.gapSlope, .cap = NoCostCap, .bothSides = false, .heedsGroups = false});
}

bool KeyPointModel::addStepGeometryCost(Context& ctx, PathStep& step) {
  return parameters_.spacing.addStepGeometryCost(ctx, attached_, *classes_.get(), step,
                                                 CompactSpacing::WithoutLine::Impossible);
}

constinit const HypothesisModel::Methods KeyPointModel::table = hypothesisModelMethods<KeyPointModel>();
constinit const InterfaceEntry KeyPointModel::interfaces[] = {{Persistable::interfaceId, &persistable<KeyPointModel>},
                                                              {}};

}  // namespace tavorine
