// StrokeGeometryModel: the model for joined writing in either direction. It cuts strokes at their runs, cusps and
// loops, and prices steps by their gaps, read in the direction that the labels call for, and by the heights of
// neighbours.
#pragma once

#include "hypothesis_models/cutters/stroke_cuts.h"
#include "hypothesis_models/label_directions.h"
#include "hypothesis_models/shared/spacing_model_base.h"

namespace tavorine {

class StrokeGeometryModel final : public SpacedByPosition {
 public:
  static constexpr u32 typeId = TypeId::StrokeGeometryModel;

  /// Gaps are in line heights. What begins with `rtl` is for steps from right to left.
  struct Parameters {
    StrokeCutParameters cuts;
    u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder; taken over
    f32 boxFitWeight, overlapWeight;
    u8 useVerticalConsistency;
    f32 consistencyWeight, consistencyOffset, consistencyCap;  ///< the offset is a bonus: steps may cost less than 0
    u32 lineChangeCost;
    f32 innerGapCentre;
    f32 rtlEdgeGapCentre, edgeGapCentre;    ///< how far a character's far edge should get beyond the ink before it
    f32 rtlDefaultGapUnit, defaultGapUnit;  ///< centres of the join cost for ink without a gap unit
    StepTable<f32> rtlGapCentres, gapCentres;
    f32 rtlGapUnitFactor, gapUnitFactor, rtlMatrixUnitFactor, matrixUnitFactor;
    Cost innerGapCap;
    Cost wideCostLimit;  ///< hypotheses whose inner gaps cost more are dropped
    Cost rtlJoinCostCap, joinCostCap, rtlBreakCostCap, breakCostCap;
    f32 gapSlope;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 412);

  bool init(Context&) { return true; }
  bool init(Context&, const StrokeGeometryModel& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const ModelAttachment&);
  bool beginGroup(Context& ctx, u32 group) {
    return cutter_.buildStrokeCuts(ctx, attached_.view, group, parameters_.cuts);
  }
  u32 segmentCount(Context&) { return u32(cuts().size()); }
  void segmentPiece(Context& ctx, u32 segment, u32, Piece* piece) {
    *piece = cutter_.pieceAt(attached_.ink(ctx), segment);
  }
  bool exceedsCostLimit(Context&, i32 position, u32 hypothesis);
  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool addStepGeometryCost(Context&, PathStep&);
  bool addStepCost(Context&, PathStep&);
  bool addStepCostPlain(Context&, PathStep&);
  bool setFloatSetting(Context&, const f32* value);

  /// Of the group that was cut last.
  std::span<const StrokeCut> cuts() const { return cutter_.cuts(); }

  static constexpr u32 formatVersion = 267;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  SpacingRules spacingRules() const;

  Parameters parameters_{};
  FloatSetting firstGapCentre_, firstRtlGapCentre_;
  StrokeCutter cutter_;
  LabelDirections directions_;
};

}  // namespace tavorine
