// HypothesisModel684: the model for writing that is never joined. Every stroke is one segment, and steps are priced by
// their gaps and by the heights of neighbouring characters.
#pragma once

#include "hypothesis_models/shared/spacing_model_base.h"

namespace tavorine {

class HypothesisModel684 final : public SpacedAtOnce {
 public:
  static constexpr u32 typeId = TypeId::WholeStrokeModel;

  /// Gaps are in line heights.
  struct Parameters {
    u8 spacingDisabled;  ///< gaps cost nothing, and nothing can be enclosed
    alignas(4) u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder; taken over
    f32 boxFitWeight, overlapWeight;
    u8 useVerticalConsistency;
    f32 consistencyWeight, consistencyOffset, consistencyCap;
    u32 lineChangeCost;
    f32 innerGapCentre, defaultGapUnit, advanceThreshold;
    StepTable<f32> gapCentres;
    f32 gapSlope, gapUnitFactor, matrixUnitFactor;
    Cost innerGapCap;
    Cost innerGapLimit;  ///< hypotheses that cost more are dropped
    Cost joinCostCap, breakCostCap;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 224);

  bool init(Context&) { return true; }
  bool init(Context&, const HypothesisModel684& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const ModelAttachment&);
  bool beginGroup(Context&, u32 group);
  u32 segmentCount(Context&) { return group_->lastStroke - group_->firstStroke + 1; }
  void segmentPiece(Context&, u32 segment, u32 index, Piece* piece);
  u8 pathPiece(Context&, const SegmentPath& path, u32 index, Piece* piece) {
    return pieceOfPath(path, PathJoining::None, index, piece);
  }
  bool exceedsCostLimit(Context&, i32 position, u32 hypothesis);
  bool finishLattice(Context&);
  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool addStepGeometryCost(Context&, PathStep&);
  bool addStepCost(Context&, PathStep&);
  bool addStepCostPlain(Context&, PathStep&);
  bool setFloatSetting(Context&, const f32* value);

  static constexpr u32 formatVersion = 257;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Parameters parameters_{};
  FloatSetting firstGapCentre_;
  const InkSegment* group_ = nullptr;
};

}  // namespace tavorine
