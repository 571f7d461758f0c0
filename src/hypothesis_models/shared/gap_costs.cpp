/*
 * Turns the gap between two pieces of ink into costs for joining them and for breaking there, one
 * break cost for each pair of label categories. The constructor settles the centres once, scaled
 * by the measured gap unit where there is one; pricing then only evaluates curves, either sigmoids
 * or hinges.
 */
#include "hypothesis_models/shared/gap_costs.h"

#include <cstring>

#include "hypothesis_models/shared/cost_curves.h"

namespace tavorine {
namespace {

constexpr f32 LooseJoinFactor = 3;
/// Breaks before and after such a quote are not capped, and one after it wins a tie.
constexpr u32 Quote = u32(LabelCategory::AltQuote);

}  // namespace

GapPricer::GapPricer(const GapCurves& curves, f32 gapUnit) : curves_(curves), joinCentre_(curves.defaultGapUnit) {
  std::memcpy(breakCentres_, *curves.gapCentres, sizeof breakCentres_);
  // A negative unit leaves the centres as configured, and hinges ignore the unit altogether.
  if (gapUnit < 0 || curves.shape == GapCurves::Shape::Hinge) return;

  joinCentre_ = gapUnit * curves.gapUnitFactor;
  const f32 breakUnit = gapUnit * curves.matrixUnitFactor, first = breakCentres_[0][0];
  if (first == 0 && curves.scaling != GapCurves::Scaling::First) return;
  if (curves.scaling != GapCurves::Scaling::All) {
    breakCentres_[0][0] = breakUnit;
    return;
  }
  for (auto& row : breakCentres_) {
    // Keeps the ratios in the table: with first 0.2 and breakUnit 0.3, a centre of 0.4 becomes
    // 0.6. The divisor is a copy because the first pass overwrites the entry it came from.
    for (f32& centre : row) centre = breakUnit * centre / first;
  }
}

void GapPricer::price(f32 gap, f32 edgeGap, GapCosts& costs) const {
  if (curves_.shape == GapCurves::Shape::Hinge) {
    priceByHinges(gap, edgeGap, costs);
  } else {
    priceBySigmoids(gap, edgeGap, costs);
  }
}

void GapPricer::forbid(GapCosts& costs) {
  costs.joinCost = costs.looseJoinCost = costs.edgeCost = CostImpossible;
  for (auto& row : costs.breakCost) std::ranges::fill(row, CostImpossible);
}

void GapPricer::priceBySigmoids(f32 gap, f32 edgeGap, GapCosts& costs) const {
  const f32 slope = curves_.gapSlope;
  const bool withEdge = curves_.shape == GapCurves::Shape::SigmoidWithEdge;
  const f32 edge = withEdge ? logSigmoidLookup(curves_.edgeGapCentre, slope, edgeGap) : 0;
  const auto costAt = [&](f32 centre, f32 curveSlope) {
    // Adding logarithms multiplies the probabilities of gap and edge. The edge is then part of
    // each join and break cost, which is why edgeCost is 0 in that shape.
    return costOfLogSigmoid(logSigmoidLookup(centre, curveSlope, gap) + edge);
  };
  costs.joinCost = std::min(curves_.joinCostCap, costAt(joinCentre_, -slope));
  costs.looseJoinCost = std::min(curves_.joinCostCap, costAt(LooseJoinFactor * joinCentre_, -slope));
  costs.edgeCost = withEdge ? 0 : sigmoidCost(curves_.edgeGapCentre, -slope, edgeGap);

  // Most centres equal the one before.
  f32 centre = breakCentres_[0][0];
  Cost cost = costAt(centre, slope);
  for (u32 row = 0; row < StepTableSide; row++) {
    for (u32 column = 0; column < StepTableSide; column++) {
      if (breakCentres_[row][column] != centre) {
        centre = breakCentres_[row][column];
        cost = costAt(centre, slope);
      }
      // The row is tested first, so a break between two quotes also gets the lower cost.
      costs.breakCost[row][column] = row == Quote      ? cost - 1
                                     : column == Quote ? cost
                                                       : std::min(cost, curves_.breakCostCap);
    }
  }
}

void GapPricer::priceByHinges(f32 gap, f32 edgeGap, GapCosts& costs) const {
  const f32 slope = curves_.gapSlope;
  // Joining costs nothing up to its centre, breaking nothing from its own centre on. With slope 10
  // and gap 0.5, a join centre of 0.3 gives 2 units and a break centre of 0.6 gives 1. Caps and
  // the loose factor play no part.
  costs.joinCost = costs.looseJoinCost = hingeCost(slope, joinCentre_, gap);
  costs.edgeCost = hingeCost(slope, curves_.edgeGapCentre, edgeGap);
  for (u32 row = 0; row < StepTableSide; row++) {
    for (u32 column = 0; column < StepTableSide; column++) {
      costs.breakCost[row][column] = hingeCost(-slope, breakCentres_[row][column], gap);
    }
  }
}

}  // namespace tavorine
