/*
 * Prices hypotheses made of strokes, for writing that may run in either direction. Attaching gives
 * the spacing engine one set of gap curves for each direction and sorts the labels by direction.
 * Each step then asks for its own direction and reads the matching cost from the engine. Gaps
 * inside a hypothesis, the fit of enclosing boxes and the vertical agreement of neighbours are
 * priced apart from that.
 */
#include "hypothesis_models/stroke_geometry_model.h"

#include "hypothesis_models/shared/box_costs.h"
#include "hypothesis_models/shared/inner_gaps.h"

namespace tavorine {

bool StrokeGeometryModel::init(Context&, const StrokeGeometryModel& source) {
  parameters_ = source.parameters_;
  // The state of the float setting goes along, since the copied tables may already carry that
  // setting in their first entries.
  firstGapCentre_ = source.firstGapCentre_;
  firstRtlGapCentre_ = source.firstRtlGapCentre_;
  classes_.borrow(source.classes_);
  return true;
}

bool StrokeGeometryModel::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool StrokeGeometryModel::storedForm(Form& form) {
  constexpr f32 olderGapUnitFactor = 1.5f;
  Parameters& p = parameters_;
  StrokeCutParameters& cuts = p.cuts;
  // Reading replaces the tables, so what was kept about their first entries no longer belongs to
  // them. Writing leaves it alone.
  if (Form::reading) firstGapCentre_ = firstRtlGapCentre_ = {};
  // Fields of newer versions stand between older ones, so their place in this chain matters as
  // much as their version. The loop ratio must come before the wavy one, which falls back to it.
  // Forms older than 266 take 1.5 for both gap unit factors and 1 for both matrix factors.
  return storedNumbers(form, cuts.runSlope, cuts.steepSlope, cuts.minPartRatio, cuts.loopLengthRatio) &&
         storedSince(form, 264, cuts.wavyLoopLengthRatio, cuts.loopLengthRatio) &&
         storedSince(form, 264, cuts.bulgeRatio) && classes_.storedForm(form, attached_.labelSource) &&
         storedNumbers(form, p.boxFitWeight, p.overlapWeight) && storedSince(form, 265, p.useVerticalConsistency) &&
         storedSince(form, 265, p.consistencyWeight) && storedSince(form, 265, p.consistencyOffset) &&
         storedSince(form, 265, p.consistencyCap) && storedSince(form, 267, p.lineChangeCost) &&
         storedNumbers(form, p.innerGapCentre, p.rtlEdgeGapCentre, p.edgeGapCentre, p.rtlDefaultGapUnit,
                       p.defaultGapUnit) &&
         storedStepTable(form, p.rtlGapCentres) && storedStepTable(form, p.gapCentres) &&
         storedNumbers(form, p.innerGapCap, p.wideCostLimit) &&
         storedSince(form, 266, p.rtlGapUnitFactor, olderGapUnitFactor) &&
         storedSince(form, 266, p.rtlMatrixUnitFactor, 1) &&
         storedSince(form, 266, p.gapUnitFactor, olderGapUnitFactor) && storedSince(form, 266, p.matrixUnitFactor, 1) &&
         storedNumbers(form, p.rtlJoinCostCap, p.joinCostCap, p.rtlBreakCostCap, p.breakCostCap, p.gapSlope);
}

bool StrokeGeometryModel::attach(Context& ctx, const ModelAttachment& attachment) {
  // Cleared first and set only at the end, so that a failed attachment leaves no kinds from an
  // earlier one. Without a label source this model cannot be attached, because directions come
  // from the labels.
  labelKinds = {};
  if (!attachWith(ctx, attachment, spacingRules()) || !attachment.labelSource ||
      !directions_.classify(ctx, *attachment.labelSource)) {
    return false;
  }
  labelKinds = directions_.kinds();
  return true;
}

SpacingRules StrokeGeometryModel::spacingRules() const {
  const Parameters& p = parameters_;
  // Giving the leftward curves their centres is what makes the engine work out costs for that
  // direction. They go in by address, so the table must stay in place. With ImpossibleWhenTested a
  // gap step is refused by addStepCost but free in addStepCostPlain.
  return {.curves = gapCurvesOf(p, GapCurves::Shape::SigmoidWithEdge),
          .leftwardCurves = {.shape = GapCurves::Shape::SigmoidWithEdge,
                             .gapSlope = p.gapSlope,
                             .defaultGapUnit = p.rtlDefaultGapUnit,
                             .gapUnitFactor = p.rtlGapUnitFactor,
                             .matrixUnitFactor = p.rtlMatrixUnitFactor,
                             .edgeGapCentre = p.rtlEdgeGapCentre,
                             .gapCentres = &p.rtlGapCentres,
                             .joinCostCap = p.rtlJoinCostCap,
                             .breakCostCap = p.rtlBreakCostCap},
          .edgeFromRight = true,
          // Other models take one join cost or the other; this one's stored parameters count on both.
          .looseJoin = SpacingRules::LooseJoin::InAddition,
          .gapStep = SpacingRules::GapStep::ImpossibleWhenTested};
}

bool StrokeGeometryModel::setFloatSetting(Context&, const f32* value) {
  // One value serves the first entry of both tables. The engine works out its costs when
  // hypotheses are prepared, so records made before this call keep the old ones.
  firstGapCentre_.set(parameters_.gapCentres[0][0], value);
  firstRtlGapCentre_.set(parameters_.rtlGapCentres[0][0], value);
  return true;
}

bool StrokeGeometryModel::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  // The shape does not matter to the cost, so 0 stands for any. A cost equal to the limit still
  // passes.
  return hypothesisCost(ctx, position, hypothesis, 0) > parameters_.wideCostLimit;
}

Cost StrokeGeometryModel::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8) {
  const Parameters& p = parameters_;
  // The slope is the one used between hypotheses, but the centre and the cap are for inner gaps
  // alone.
  return innerGapCost(ctx, attached_, position, hypothesis, {p.innerGapCentre, p.gapSlope, p.innerGapCap});
}

bool StrokeGeometryModel::addStepGeometryCost(Context& ctx, PathStep& step) {
  const Parameters& p = parameters_;
  // An enclosing step is judged by its reference box only and never reaches the vertical
  // comparison below.
  if (step.kind == StepKind::Enclose) {
    return addReferenceBoxFitOnLine(ctx, attached_, step, {p.boxFitWeight, p.overlapWeight});
  }
  return addVerticalConsistency(ctx, attached_, *classes_.get(), step,
                                {.enabled = p.useVerticalConsistency != 0,
                                 .weight = p.consistencyWeight,
                                 .offset = p.consistencyOffset,
                                 .cap = p.consistencyCap,
                                 .lineChangeCost = p.lineChangeCost,
                                 .rounded = true,
                                 .passesBackwardSteps = false});
}

bool StrokeGeometryModel::addStepCost(Context& ctx, PathStep& step) {
  // The base class would leave the direction at its default, Rightward, and so price right-to-left
  // steps by the wrong curves. The directions are known only after a successful attach.
  return spacing_.addStepCost(ctx, step, SpacingEngine::Tests::With, directions_.ofStep(step));
}

bool StrokeGeometryModel::addStepCostPlain(Context& ctx, PathStep& step) {
  // Must pass the direction just as the tested form does, or the two would read different costs
  // for the same gap.
  return spacing_.addStepCost(ctx, step, SpacingEngine::Tests::Without, directions_.ofStep(step));
}

constinit const HypothesisModel::Methods StrokeGeometryModel::table = hypothesisModelMethods<StrokeGeometryModel>();
constinit const InterfaceEntry StrokeGeometryModel::interfaces[] = {
    {Persistable::interfaceId, &persistable<StrokeGeometryModel>}, {}};

}  // namespace tavorine
