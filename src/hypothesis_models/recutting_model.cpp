#include "hypothesis_models/recutting_model.h"

#include "hypothesis_models/shared/box_costs.h"
#include "hypothesis_models/shared/inner_gaps.h"

namespace tavorine {

bool HypothesisModel663::init(Context&, const HypothesisModel663& source) {
  parameters_ = source.parameters_;
  firstGapCentre_ = source.firstGapCentre_;
  classes_.borrow(source.classes_);
  return true;
}

bool HypothesisModel663::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool HypothesisModel663::storedForm(Form& form) {
  if (Form::reading) {
    firstGapCentre_ = {};
    classes_.reset();
  }
  u8 hasClasses = classes_.get() != nullptr;
  return storedCutting(form) && storedSince(form, 258, hasClasses, 1) &&
         (!hasClasses || (classes_.storedForm(form) && storedCosts(form)));
}

template <class Form>
bool HypothesisModel663::storedCutting(Form& form) {
  RecutParameters& p = parameters_.cutting;
  return storedNumbers(form, p.runMaxSlope, p.flatMaxSlope, p.runMinLength, p.runSplitLength) &&
         storedSince(form, 259, p.lastSplitOnly) &&
         storedNumbers(form, p.minPieceLength, p.loopRiseMin, p.turnSpacingFactor, p.endZoneLength, p.descenderDepth,
                       p.reversalMinDistance) &&
         storedSince(form, 260, parameters_.cutLimit.maxCutsPerStroke, 6) &&
         storedSince(form, 260, parameters_.cutLimit.cutsPerLineHeight, 3.53f);
}

template <class Form>
bool HypothesisModel663::storedCosts(Form& form) {
  Parameters& p = parameters_;
  f32 unused = 0;
  return storedNumbers(form, p.boxFitWeight, p.overlapWeight, p.useVerticalConsistency) &&
         (form.version >= 257 || storedNumbers(form, unused, unused)) &&
         storedSince(form, 257, p.consistencyWeight, 1) && storedSince(form, 257, p.consistencyOffset, 0.5f) &&
         form.number(p.consistencyCap) && storedSince(form, 261, p.lineChangeCost) &&
         storedNumbers(form, p.innerGapCentre, p.defaultGapUnit, p.edgeGapCentre) &&
         storedSince(form, 257, p.advanceThreshold, 0.4f) && storedStepTable(form, p.gapCentres) &&
         storedNumbers(form, p.gapSlope, p.edgeFromRight, p.gapUnitFactor, p.matrixUnitFactor, p.innerGapCap,
                       p.innerGapLimit, p.joinCostCap, p.breakCostCap);
}

bool HypothesisModel663::attach(Context& ctx, const ModelAttachment& attachment) {
  using GapStep = SpacingRules::GapStep;
  const Parameters& p = parameters_;
  GapCurves curves = gapCurvesOf(p);
  if (attachment.decoderIsPlain) curves.gapUnitFactor = curves.matrixUnitFactor = 1;
  const bool testsEdges = p.edgeFromRight || attachment.noDelayedReach;
  return attachWith(ctx, attachment,
                    {.curves = curves,
                     .edgeFromRight = p.edgeFromRight != 0,
                     .looseJoin = SpacingRules::LooseJoin::Instead,
                     .advance = SpacingRules::Advance::MultipliedWhenTested,
                     .advanceThreshold = p.advanceThreshold,
                     .gapStep = testsEdges ? GapStep::EdgeCostBetweenStrokes : GapStep::EdgeCost});
}

bool HypothesisModel663::setFloatSetting(Context&, const f32* value) {
  firstGapCentre_.set(parameters_.gapCentres[0][0], value);
  return true;
}

bool HypothesisModel663::beginGroup(Context& ctx, u32 group) {
  const InkSegment& strokes = *attached_.view.segment(ctx, group);
  const LineMetrics* line = requireLine(ctx, attached_.view, group);
  return line && cutter_.cut(ctx, parameters_.cutting, parameters_.cutLimit, attached_.view, strokes, *line);
}

bool HypothesisModel663::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  return hypothesisCost(ctx, position, hypothesis, 0) > parameters_.innerGapLimit;
}

Cost HypothesisModel663::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8) {
  const Parameters& p = parameters_;
  return innerGapCost(ctx, attached_, position, hypothesis, {p.innerGapCentre, p.gapSlope, p.innerGapCap});
}

bool HypothesisModel663::addStepGeometryCost(Context& ctx, PathStep& step) {
  const Parameters& p = parameters_;
  if (step.kind == StepKind::Enclose) {
    return addReferenceBoxFitOnLine(ctx, attached_, step, {p.boxFitWeight, p.overlapWeight});
  }
  const ClassModel& classes = *classes_.get();
  const bool tellsSize = isSizeReliable(classes, step.currentClass) || isSizeReliable(classes, step.previousClass);
  return addVerticalConsistency(ctx, attached_, classes, step,
                                {.enabled = p.useVerticalConsistency != 0,
                                 .weight = p.consistencyWeight,
                                 .offset = p.consistencyOffset,
                                 .cap = p.consistencyCap,
                                 .lineChangeCost = tellsSize ? p.lineChangeCost : CostUnit,
                                 .rounded = true,
                                 .passesBackwardSteps = false});
}

constinit const HypothesisModel::Methods HypothesisModel663::table = hypothesisModelMethods<HypothesisModel663>();
constinit const InterfaceEntry HypothesisModel663::interfaces[] = {
    {Persistable::interfaceId, &persistable<HypothesisModel663>}, {}};

}  // namespace tavorine
