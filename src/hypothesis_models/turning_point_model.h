// HypothesisModel580: the model for joined writing that is cut right at its tops, bottoms and crossings.
#pragma once

#include "hypothesis_models/cutters/turning_point_cutter.h"
#include "hypothesis_models/shared/compact_spacing.h"
#include "hypothesis_models/shared/spacing_model_base.h"

namespace tavorine {

class HypothesisModel580 final : public SpacedByPosition {
 public:
  static constexpr u32 typeId = TypeId::TurningPointModel;

  struct Parameters {
    TurningPointCutter::Parameters cutting;
    u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder; taken over unless the block is refused
    CompactSpacing spacing;
    f32 gapUnitFactor, firstCentreFactor;  ///< of the ink's gap unit: for joins, and for breaks between plain labels
    Cost innerGapCap;
    Cost innerGapLimit;  ///< hypotheses that cost more are dropped
    Cost joinCostCap, breakCostCap;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 248);

  bool init(Context&) { return true; }
  bool init(Context&, const HypothesisModel580& source);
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

  static constexpr u32 formatVersion = 264;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Parameters parameters_{};
  FloatSetting firstGapCentre_;
  TurningPointCutter cutter_;
};

}  // namespace tavorine
