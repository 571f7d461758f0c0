/*
 * Prices writing whose segments are whole strokes: hypotheses by the gaps inside them, steps by
 * the gap rules of SpacedAtOnce and by box fit or vertical consistency. attach hands the gap
 * settings to the base, and beginGroup picks the ink segment from which strokes are then numbered,
 * so it precedes segmentCount and segmentPiece. spacingDisabled cuts across this: gap costs
 * vanish, the base's lattice and step work is skipped, and enclosing steps are forbidden.
 */
#include "hypothesis_models/whole_stroke_model.h"

#include "hypothesis_models/shared/box_costs.h"
#include "hypothesis_models/shared/inner_gaps.h"

namespace tavorine {

// group_ is not copied, so the new object needs its own beginGroup before it can give segments.
bool HypothesisModel684::init(Context&, const HypothesisModel684& source) {
  parameters_ = source.parameters_;
  firstGapCentre_ = source.firstGapCentre_;
  classes_.borrow(source.classes_);
  return true;
}

bool HypothesisModel684::init(Context& ctx, const Parameters& block) {
  parameters_ = block;
  classes_.adopt(ctx, block.classModel, block.classModelInputs);
  return true;
}

template <class Form>
bool HypothesisModel684::storedForm(Form& form) {
  Parameters& p = parameters_;
  // An override of the first gap centre would otherwise outlive the parameters it was made for.
  if (Form::reading) firstGapCentre_ = {};
  return storedSince(form, 257, p.spacingDisabled) && classes_.storedForm(form) &&
         storedNumbers(form, p.boxFitWeight, p.overlapWeight, p.useVerticalConsistency, p.consistencyWeight,
                       p.consistencyOffset, p.consistencyCap, p.lineChangeCost, p.innerGapCentre, p.defaultGapUnit,
                       p.advanceThreshold) &&
         storedStepTable(form, p.gapCentres) &&
         storedNumbers(form, p.gapSlope, p.gapUnitFactor, p.matrixUnitFactor, p.innerGapCap, p.innerGapLimit,
                       p.joinCostCap, p.breakCostCap);
}

bool HypothesisModel684::attach(Context& ctx, const ModelAttachment& attachment) {
  const Parameters& p = parameters_;
  // A plain decoder gets both unit factors as 1, whatever the parameters say.
  const bool unitFactorsOff = attachment.decoderIsPlain != 0;
  // The table of gap centres goes in by address, so it has to stay where it is while the rules are
  // in use.
  return attachWith(ctx, attachment,
                    {.curves = {.gapSlope = p.gapSlope,
                                .defaultGapUnit = p.defaultGapUnit,
                                .gapUnitFactor = unitFactorsOff ? 1 : p.gapUnitFactor,
                                .matrixUnitFactor = unitFactorsOff ? 1 : p.matrixUnitFactor,
                                .gapCentres = &p.gapCentres,
                                .joinCostCap = p.joinCostCap,
                                .breakCostCap = p.breakCostCap},
                     .advance = SpacingRules::Advance::Divided,
                     .advanceThreshold = p.advanceThreshold,
                     .gapStep = SpacingRules::GapStep::ImpossibleWhenOpen});
}

bool HypothesisModel684::setFloatSetting(Context&, const f32* value) {
  firstGapCentre_.set(parameters_.gapCentres[0][0], value);
  return true;
}

bool HypothesisModel684::beginGroup(Context& ctx, u32 group) {
  group_ = attached_.view.segment(ctx, group);
  return true;
}

void HypothesisModel684::segmentPiece(Context& ctx, u32 segment, u32, Piece* piece) {
  // Strokes of a group are consecutive: if it starts at stroke 12, segment 3 is stroke 15, taken
  // from its first point to its last.
  const u32 stroke = u16(group_->firstStroke + segment);
  *piece = {stroke, 0, u32(attached_.ink(ctx).sequence(stroke).size())};
}

bool HypothesisModel684::exceedsCostLimit(Context& ctx, i32 position, u32 hypothesis) {
  // With spacing disabled the cost is 0, so a limit of 0 or more drops nothing.
  return hypothesisCost(ctx, position, hypothesis, 0) > parameters_.innerGapLimit;
}

bool HypothesisModel684::finishLattice(Context& ctx) {
  // Follows the same switch as addStepCost and addStepCostPlain; the three have to agree, or the
  // base would price steps of a lattice it never finished.
  return parameters_.spacingDisabled || SpacedAtOnce::finishLattice(ctx);
}

Cost HypothesisModel684::hypothesisCost(Context& ctx, i32 position, u32 hypothesis, u8) {
  const Parameters& p = parameters_;
  if (p.spacingDisabled) return 0;
  return innerGapCost(ctx, attached_, position, hypothesis, {p.innerGapCentre, p.gapSlope, p.innerGapCap});
}

bool HypothesisModel684::addStepGeometryCost(Context& ctx, PathStep& step) {
  const Parameters& p = parameters_;
  // An enclosing step is priced by box fit alone and never reaches the vertical consistency below.
  if (step.kind == StepKind::Enclose) {
    if (p.spacingDisabled) return forbidStep(step);
    return addReferenceBoxFitOnLine(ctx, attached_, step, {p.boxFitWeight, p.overlapWeight});
  }
  if (!p.useVerticalConsistency) return true;
  return addVerticalConsistency(ctx, attached_, *classes_.get(), step,
                                {.enabled = true,
                                 .weight = p.consistencyWeight,
                                 .offset = p.consistencyOffset,
                                 .cap = p.consistencyCap,
                                 .lineChangeCost = p.lineChangeCost,
                                 .rounded = false,
                                 .passesBackwardSteps = true});
}

bool HypothesisModel684::addStepCost(Context& ctx, PathStep& step) {
  return parameters_.spacingDisabled || SpacedAtOnce::addStepCost(ctx, step);
}

bool HypothesisModel684::addStepCostPlain(Context& ctx, PathStep& step) {
  return parameters_.spacingDisabled || SpacedAtOnce::addStepCostPlain(ctx, step);
}

constinit const HypothesisModel::Methods HypothesisModel684::table = hypothesisModelMethods<HypothesisModel684>();
constinit const InterfaceEntry HypothesisModel684::interfaces[] = {
    {Persistable::interfaceId, &persistable<HypothesisModel684>}, {}};

}  // namespace tavorine
