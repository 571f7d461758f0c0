// HypothesisModel663: the model for joined writing that may be cut between two points, in the runs that join its
// letters. The processor's ink gets a point for each such cut.
#pragma once

#include "hypothesis_models/cutters/recutting/recutter.h"
#include "hypothesis_models/shared/spacing_model_base.h"

namespace tavorine {

class HypothesisModel663 final : public SpacedAtOnce {
 public:
  static constexpr u32 typeId = TypeId::RecuttingModel;

  /// Gaps are in line heights.
  struct Parameters {
    RecutParameters cutting;
    u16 classModelInputs;
    /// From a ClassModelHolder; taken over. Without one only the cutting is stored, and the model cannot be attached.
    CompactModel512* classModel;
    f32 boxFitWeight, overlapWeight;
    u8 useVerticalConsistency;
    f32 consistencyWeight, consistencyOffset, consistencyCap;
    u32 lineChangeCost;  ///< when one of the two shapes tells the size of the writing; else one unit
    f32 innerGapCentre, defaultGapUnit, edgeGapCentre, advanceThreshold;
    StepTable<f32> gapCentres;
    f32 gapSlope;
    u8 edgeFromRight;
    f32 gapUnitFactor, matrixUnitFactor;
    Cost innerGapCap;
    Cost innerGapLimit;  ///< hypotheses that cost more are dropped
    Cost joinCostCap, breakCostCap;
    CutLimit cutLimit;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 280);

  bool init(Context&) { return true; }
  bool init(Context&, const HypothesisModel663& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const ModelAttachment&);
  bool beginGroup(Context&, u32 group);
  u32 segmentCount(Context&) { return u32(cutter_.cuts().size()); }
  void segmentPiece(Context& ctx, u32 segment, u32, Piece* piece) {
    *piece = pieceAfterCut(cutter_.cuts(), segment, attached_.ink(ctx));
  }
  bool exceedsCostLimit(Context&, i32 position, u32 hypothesis);
  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool addStepGeometryCost(Context&, PathStep&);
  bool setFloatSetting(Context&, const f32* value);

  static constexpr u32 formatVersion = 261;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

  /// The type is registered with a static table, which offers nothing.
  static constexpr const void* statics[1] = {};

 private:
  template <class Form>
  bool storedCutting(Form& form);
  template <class Form>
  bool storedCosts(Form& form);

  Parameters parameters_{};
  FloatSetting firstGapCentre_;
  Recutter cutter_;
};

}  // namespace tavorine
