// SpecialLabelModel: the model for a lattice of whole groups and typed items. It cuts nothing, and prices sizes and
// heights by the shapes of the labels, and the gaps between typed items.
#pragma once

#include "hypothesis_models/shared/cached_model_base.h"
#include "hypothesis_models/shared/glyph_pair.h"

namespace tavorine {

class SpecialLabelModel final : public CachedModelBase<> {
 public:
  static constexpr u32 typeId = TypeId::SpecialLabelModel;

  /// Gaps are in line heights.
  struct Parameters {
    u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder; taken over
    u8 lineCostForAll;            ///< else only the first character is held to the line
    f32 verticalWeight;
    u8 geometryOn;
    f32 positionWeight, sizeWeight;
    u8 gapCostOn;
    f32 joinGapThreshold;
    StepTable<f32> breakGapThresholds;
    f32 gapWeight;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 184);
  static constexpr u32 wrongBlockError = ErrorNone;

  bool init(Context&) { return true; }
  bool init(Context&, const SpecialLabelModel& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const ModelAttachment&);

  // The lattice asks none of these.
  bool beginGroup(Context&, u32) { return false; }
  u32 segmentCount(Context&) { return UINT32_MAX; }
  u32 segmentPieceCount(Context&, u32) { return UINT8_MAX; }
  void segmentPiece(Context&, u32, u32, Piece*) {}
  u8 pathPiece(Context&, const SegmentPath&, u32, Piece*) { return UINT8_MAX; }

  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool hypothesisCosts(Context&, Cost* out, i32 position, u16 hypothesis);
  bool addStepGeometryCost(Context&, PathStep&);
  bool addStepCost(Context&, PathStep&);

  static constexpr u32 formatVersion = 264;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  struct Placement {
    Box box{};
    GlyphLine line;  ///< unknown: the hypothesis costs nothing
  };
  Placement placementOf(Context&, i32 position, u32 hypothesis) const;
  Cost costAsShape(const Placement&, u8 shape) const;
  bool priceGeometry(Context&, PathStep&) const;
  bool priceSpacing(Context&, PathStep&) const;
  bool addGapCostOfItems(Context&, PathStep&) const;

  Parameters parameters_{};
  /// The labels that stand for gaps in the ink, where the alphabet has them.
  Label labelF0009_ = LabelNone, labelF000A_ = LabelNone, labelF000B_ = LabelNone;
};

}  // namespace tavorine
