// What the gap before a hypothesis costs under each reading: as no gap at all, as a space between labels of two
// categories, or as the edge of ink that is no text. Gaps are in line heights.
#pragma once

#include "families/step_tables.h"

namespace tavorine {

inline constexpr Cost NoCostCap = INT32_MAX;

struct GapCosts {
  Cost joinCost, looseJoinCost, edgeCost;
  StepTable<Cost> breakCost;
};

/// A model's parameters for one direction of writing.
struct GapCurves {
  enum class Shape : u8 {
    Sigmoid,
    SigmoidWithEdge,  ///< the edge is a second factor of join and break, and has no cost of its own
    Hinge,            ///< without unit, caps and loose join
  };
  /// Which centres of the break costs follow the ink's own gap unit, where it has one.
  enum class Scaling : u8 {
    All,              ///< so that the first one becomes the unit; none when that is stored as 0
    FirstUnlessZero,  ///< the first one alone, unless it is stored as 0
    First,
  };

  Shape shape = Shape::Sigmoid;
  Scaling scaling = Scaling::All;
  f32 gapSlope = 0;
  f32 defaultGapUnit = 0;                       ///< the centre of the join cost for ink without a unit
  f32 gapUnitFactor = 1, matrixUnitFactor = 1;  ///< of the unit, for joins and for breaks
  f32 edgeGapCentre = 0;
  const StepTable<f32>* gapCentres = nullptr;  ///< the model's own, which the host may change
  Cost joinCostCap = NoCostCap, breakCostCap = NoCostCap;
};

/// The curves of a model whose parameters have all these numbers under the same names.
template <class Parameters>
GapCurves gapCurvesOf(const Parameters& p, GapCurves::Shape shape = GapCurves::Shape::Sigmoid) {
  return {.shape = shape,
          .gapSlope = p.gapSlope,
          .defaultGapUnit = p.defaultGapUnit,
          .gapUnitFactor = p.gapUnitFactor,
          .matrixUnitFactor = p.matrixUnitFactor,
          .edgeGapCentre = p.edgeGapCentre,
          .gapCentres = &p.gapCentres,
          .joinCostCap = p.joinCostCap,
          .breakCostCap = p.breakCostCap};
}

/// The curves with their centres placed for one ink.
class GapPricer {
 public:
  /// A negative unit: the ink has none.
  GapPricer(const GapCurves&, f32 gapUnit);

  /// `edgeGap` reaches to that edge of the hypothesis which the model goes by.
  void price(f32 gap, f32 edgeGap, GapCosts& costs) const;
  static void forbid(GapCosts& costs);

 private:
  void priceBySigmoids(f32 gap, f32 edgeGap, GapCosts& costs) const;
  void priceByHinges(f32 gap, f32 edgeGap, GapCosts& costs) const;

  const GapCurves& curves_;
  f32 joinCentre_;
  StepTable<f32> breakCentres_;
};

}  // namespace tavorine
