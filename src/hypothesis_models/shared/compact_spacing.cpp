/*
 * Supplies the gap rules and the geometry cost of a step from one block of parameters. Enclosing
 * steps go to the box fit; others are compared with the previous character by the writing size and
 * baseline that box and shape band imply together.
 */
#include "hypothesis_models/shared/compact_spacing.h"

#include <cmath>

#include "hypothesis_models/shared/box_costs.h"
#include "hypothesis_models/shared/cost_curves.h"

namespace tavorine {

SpacingRules CompactSpacing::rules(const ModelAttachment& attachment) const {
  using GapStep = SpacingRules::GapStep;
  // The curves refer to this object's own table, so it must outlive the rules.
  return {.curves = {.gapSlope = gapSlope,
                     .defaultGapUnit = defaultGapUnit,
                     .edgeGapCentre = edgeGapCentre,
                     .gapCentres = &gapCentres},
          .edgeFromRight = edgeFromRight != 0,
          .gapStep = edgeFromRight || attachment.noDelayedReach ? GapStep::EdgeCostBetweenStrokes : GapStep::EdgeCost};
}

bool CompactSpacing::addStepGeometryCost(Context& ctx, const LatticeInk& attached, const ClassModel& classes,
                                         PathStep& step, WithoutLine withoutLine) const {
  if (step.kind == StepKind::Enclose) {
    return addReferenceBoxFitOnLine(ctx, attached, step, {boxFitWeight, overlapWeight});
  }
  if (!useVerticalConsistency) return true;
  const LineMetrics* line = attached.lineOf(ctx, attached.groupOfHypothesis(ctx, step.position, step.hypothesis));
  if (!line) return withoutLine == WithoutLine::Free || forbidStep(step);

  const ShapeBand* band = bandOfShape(classes, step.currentClass);
  const ShapeBand* previousBand = bandOfShape(classes, step.previousClass);
  Box box, previous;
  if (!band || !previousBand || !findPreviousBox(ctx, attached, step, previous) ||
      !attached.findBox(ctx, step.position, step.hypothesis, box)) {
    return true;
  }
  // A box 40 high whose band is 0.8 high implies a unit of 50. If the box ends at 100 and the
  // band's bottom is 0.2, the baseline lies at 100 - 50 * 0.2 = 90. Letters of different shape
  // thus become comparable.
  const f32 unit = (box.maxY - box.minY) / band->height;
  const f32 previousUnit = (previous.maxY - previous.minY) / previousBand->height;
  const f32 baselineShift = (box.maxY - unit * band->bottom) - (previous.maxY - previousUnit * previousBand->bottom);
  const f32 units = heightWeight * std::abs(unit - previousUnit) / line->height +
                    baselineWeight * std::abs(baselineShift) / line->height;
  // The cap bounds size and baseline together, so one badly shaped character cannot outweigh the
  // rest of the path.
  return addToStep(step, roundedCost(std::min(consistencyCap, units)));
}

}  // namespace tavorine
