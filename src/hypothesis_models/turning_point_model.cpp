/*
 * Cuts a group's ink into segments with a TurningPointCutter, then prices hypotheses by their
 * inner gaps and steps by the shared compact spacing. Settings come from a block, another model or
 * the stored form, and attach turns them into the rules for the gap curves. beginGroup fills the
 * cutter, whose cuts then serve as the segments, so it has to run for a group before its segments
 * are counted or read.
 */
#include "hypothesis_models/turning_point_model.h"

#include "hypothesis_models/shared/inner_gaps.h"

namespace tavorine {

// The class model is borrowed, not adopted, and the cuts are not copied, so the new object needs
// its own beginGroup.
bool HypothesisModel580::init(Context&, const HypothesisModel580& source) {
  parameters_ = source.parameters_;
  firstGapCentre_ = source.firstGapCentre_;
  classes_.borrow(source.classes_);
  return true;
}

bool HypothesisModel580::init(Context& ctx, const Parameters& block) {
  // Checked before anything is taken over, so a refused block leaves parameters_ as they were and
  // the class model with the caller.
  if (!block.cutting.valid()) return ctx.fail(ErrorBadInitArguments, &block);
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool HypothesisModel580::storedForm(Form& form) {
  Parameters& p = parameters_;
  TurningPointCutter::Parameters& cutting = p.cutting;
  // A centre set through setFloatSetting belongs to the parameters that are about to be replaced.
  if (Form::reading) firstGapCentre_ = {};
  return storedNumbers(form, cutting.gridColumnsMax, cutting.gridRowsMax, cutting.cellWidth, cutting.cellHeight,
                       cutting.crossingReach, cutting.crossingMinSine, cutting.turnStep, cutting.turnMaxCosine) &&
         (cutting.valid() || form.ctx.fail(Form::reading ? ErrorBadFormat : ErrorNotReady, this)) &&
         classes_.storedForm(form, attached_.labelSource) && p.spacing.storedForm(form) &&
         storedSince(form, 263, p.gapUnitFactor, 1) && storedSince(form, 263, p.firstCentreFactor, 1) &&
         storedSince(form, 263, p.innerGapCap, CostImpossible) && storedSince(form, 263, p.innerGapLimit, 20480) &&
         storedSince(form, 263, p.joinCostCap, CostImpossible) &&
         storedSince(form, 263, p.breakCostCap, CostImpossible);
}

bool HypothesisModel580::attach(Context& ctx, const ModelAttachment& attachment) {
  const Parameters& p = parameters_;
  SpacingRules rules = p.spacing.rules(attachment);
  rules.curves.scaling = GapCurves::Scaling::FirstUnlessZero;
  rules.curves.gapUnitFactor = p.gapUnitFactor;
  rules.curves.matrixUnitFactor = p.firstCentreFactor;
  rules.curves.joinCostCap = p.joinCostCap;
  rules.curves.breakCostCap = p.breakCostCap;
  return attachWith(ctx, attachment, rules);
}

bool HypothesisModel580::setFloatSetting(Context&, const f32* value) {
  firstGapCentre_.set(parameters_.spacing.gapCentres[0][0], value);
  return true;
}

bool HypothesisModel580::beginGroup(Context& ctx, u32 group) {
  // Cleared first, so that a group without a line fails here without keeping the cuts of the one
  // before.
  cutter_.clear();
  const InkSegment& strokes = *attached_.view.segment(ctx, group);
  const LineMetrics* line = requireLine(ctx, attached_.view, group);
  return line && cutter_.cut(ctx, parameters_.cutting, attached_.ink(ctx), strokes.firstStroke, strokes.lastStroke,
                             line->height);
}

bool HypothesisModel580::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  // A cost equal to the limit stays: with a limit of 20480, 20480 is kept and 20481 dropped. The
  // shape is given as 0 because hypothesisCost ignores it.
  return hypothesisCost(ctx, position, hypothesis, 0) > parameters_.innerGapLimit;
}

Cost HypothesisModel580::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8) {
  const Parameters& p = parameters_;
  return innerGapCost(
      ctx, attached_, position, hypothesis,
      {.centre = p.spacing.innerGapCentre, .slope = p.spacing.gapSlope, .cap = p.innerGapCap, .heedsGroups = false});
}

bool HypothesisModel580::addStepGeometryCost(Context& ctx, PathStep& step) {
  return parameters_.spacing.addStepGeometryCost(ctx, attached_, *classes_.get(), step,
                                                 CompactSpacing::WithoutLine::Free);
}

constinit const HypothesisModel::Methods HypothesisModel580::table = hypothesisModelMethods<HypothesisModel580>();
constinit const InterfaceEntry HypothesisModel580::interfaces[] = {
    {Persistable::interfaceId, &persistable<HypothesisModel580>}, {}};

}  // namespace tavorine
