/*
 * Prices steps by comparing ink boxes. For an enclosing symbol it finds the box of the enclosed
 * run, adds up how badly the four sides fit and looks for ink right before the run that the symbol
 * cuts into. For other steps it joins the previous label's box with the ink that follows it, then
 * compares top and bottom with what the two shape bands predict. Distances are divided by a unit
 * or line height before weighting, so the weights do not depend on the size of the writing.
 */
#include "hypothesis_models/shared/box_costs.h"

#include <cmath>

#include "families/step_tables.h"
#include "hypothesis_models/shared/cost_curves.h"
#include "hypothesis_models/shared/segment_intersection.h"

namespace tavorine {
namespace {

constexpr f32 OuterMarginDivisor = 15;

/// `inward` is positive where the symbol's edge lies inside the run.
f32 marginCost(f32 inward) {
  // An edge 3 inside the run costs 3, while one 30 outside costs 30 / 15 = 2: a roomy symbol is
  // cheap, one that cuts into its content is dear.
  return inward > 0 ? inward : -inward / OuterMarginDivisor;
}

f32 misfit(const Box& symbol, const Box& run) {
  return marginCost(symbol.minX - run.minX) + marginCost(run.maxX - symbol.maxX) + marginCost(symbol.minY - run.minY) +
         marginCost(run.maxY - symbol.maxY);
}

/// Not positive for boxes that lie apart.
f32 penetration(const Box& a, const Box& b) {
  // The smallest shift along one axis that would part the boxes. With x ranges 0..10 and 8..20 and
  // a deeper overlap in y it is 2. A gap on either axis makes it negative, and the caller's
  // maximum with 0 then ignores it.
  return std::min({a.maxX - b.minX, b.maxX - a.minX, a.maxY - b.minY, b.maxY - a.minY});
}

f32 deepestOverlapBefore(Context& ctx, const LatticeInk& attached, i32 firstPosition, const Box& symbol) {
  HypothesisLattice& lattice = *attached.lattice;
  const i32 spanLimit = firstPosition > 0 ? lattice.spanLimitAt(ctx, firstPosition - 1) : 0;
  f32 deepest = 0;
  for (i32 span = 0; span < spanLimit; span++) {
    const i32 position = firstPosition - 1 - span;
    const u32 count = lattice.hypothesisCount(ctx, position);
    for (u32 hypothesis = 0; hypothesis < count; hypothesis++) {
      Box box;
      // Asking for exactly this span keeps the hypotheses that end right before the run. With
      // firstPosition 5, span 0 is looked for at position 4 and span 2 at position 2.
      if (lattice.spanOf(ctx, position, hypothesis) == span && attached.findBox(ctx, position, hypothesis, box)) {
        deepest = std::max(deepest, penetration(box, symbol));
      }
    }
  }
  return deepest;
}

/// In line heights, top and bottom together.
f32 verticalDeviation(const Box& box, const ShapeBand& band, const Box& previous, const ShapeBand& previousBand,
                      f32 lineHeight) {
  // Bands are in line heights, so the measured shift is divided first. With a height of 50, a
  // bottom 10 lower gives 0.2; if the bands differ by 0.15, 0.05 is left as deviation.
  const f32 bottom = (box.maxY - previous.maxY) / lineHeight - (band.bottom - previousBand.bottom);
  const f32 top = (box.minY - previous.minY) / lineHeight -
                  ((band.bottom - band.height) - (previousBand.bottom - previousBand.height));
  return std::abs(bottom) + std::abs(top);
}

}  // namespace

bool addReferenceBoxFit(Context& ctx, const LatticeInk& attached, PathStep& step, EnclosureWeights weights, f32 unit) {
  HypothesisLattice& lattice = *attached.lattice;
  const i32 startKey = step.previousPosition;
  const i32 endKey = lattice.endKeyOf(ctx, step.previousStartPosition, step.previousStartHypothesis);
  Box run, symbol;
  if (!lattice.boxBetween(ctx, startKey, endKey, &run)) return false;
  if (!attached.findBox(ctx, step.position, step.hypothesis, symbol) || !boxesMeet(symbol, run)) {
    return forbidStep(step);
  }
  const f32 overlap = deepestOverlapBefore(ctx, attached, lattice.positionOfKey(ctx, startKey), symbol);
  // Each part may already be saturated, so they are added in 64 bits and clamped.
  return addToStep(step, clampTo<Cost>(i64(roundedCost(weights.boxFit * misfit(symbol, run) / unit)) +
                                       roundedCost(weights.overlap * overlap / unit)));
}

bool addReferenceBoxFitOnLine(Context& ctx, const LatticeInk& attached, PathStep& step, EnclosureWeights weights) {
  const LineMetrics* line = attached.lineOf(ctx, attached.groupOfHypothesis(ctx, step.position, step.hypothesis));
  return line ? addReferenceBoxFit(ctx, attached, step, weights, line->height) : forbidStep(step);
}

void extendPreviousBox(Context& ctx, const LatticeInk& attached, const PathStep& step, Box& previous) {
  // The label's ink ends with its own hypothesis here, so there is nothing to join.
  if (step.previousStartPosition == step.previousPosition && step.previousStartHypothesis == step.previousHypothesis) {
    return;
  }
  Box between;
  if (attached.findBox(ctx, step.previousStartPosition, step.previousStartHypothesis, between)) {
    unionBox(previous, between);
  }
}

bool findPreviousBox(Context& ctx, const LatticeInk& attached, const PathStep& step, Box& previous) {
  if (!attached.findBox(ctx, step.previousPosition, step.previousHypothesis, previous)) return false;
  extendPreviousBox(ctx, attached, step, previous);
  return true;
}

bool addVerticalConsistency(Context& ctx, const LatticeInk& attached, const ClassModel& classes, PathStep& step,
                            const ConsistencyRules& rules) {
  if (step.previousPosition == StartPosition) return isBelowBound(step);
  u8 noBox = 0;
  Box previous, box;
  const InkSegment *previousGroup = nullptr, *group = nullptr;
  attached.lattice->stepGeometry(ctx, step, &noBox, &previous, &previousGroup, &box, &group);
  // The group pointer is read only when boxes were found; without them it may still be null.
  const LineMetrics* line = noBox ? nullptr : attached.lineOf(ctx, *group);
  if (!line) return isBelowBound(step);
  if (previousGroup->lineIndex != group->lineIndex) return addToStep(step, clampTo<Cost>(rules.lineChangeCost));

  const ShapeBand* band = bandOfShape(classes, step.currentClass);
  const ShapeBand* previousBand = bandOfShape(classes, step.previousClass);
  if (!rules.enabled || !band || !previousBand) return isBelowBound(step);
  extendPreviousBox(ctx, attached, step, previous);
  if (rules.passesBackwardSteps && previous.minX > box.maxX) return true;

  const f32 deviation = verticalDeviation(box, *band, previous, *previousBand, line->height);
  // The cap comes before the term for the overlap in x, which can therefore exceed it. With weight
  // 2, deviation 0.3 and offset 0.1 this gives 0.5, unless the cap is lower.
  f32 units = std::min(rules.weight * deviation - rules.offset, rules.cap);
  if (rules.sameLineWeight != 0) {
    units += (rules.sameLineOffset + (previous.maxX - box.minX) / line->height) * rules.sameLineWeight;
  }
  return addToStep(step, rules.rounded ? roundedCost(units) : truncateTo<Cost>(f64(units) * CostUnit));
}

}  // namespace tavorine
