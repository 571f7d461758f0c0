// HypothesisModel579: the model for separate characters that judges pairs of strokes with a network. Every stroke is
// one segment. It needs no line: gaps, sizes and heights are measured in what the shapes of two neighbours suggest.
#pragma once

#include "hypothesis_models/shared/cached_model_base.h"
#include "hypothesis_models/shared/glyph_pair.h"
#include "hypothesis_models/stroke_pair_costs.h"

namespace tavorine {

class HypothesisModel579 final : public CachedModelBase<> {
 public:
  static constexpr u32 typeId = TypeId::StrokePairModel;

  struct Parameters {
    u32 pairFeatureMask;
    i16 pairFeatureShift;
    WeightBlob* pairWeights;  ///< taken over; null: pairs cost nothing
    u8 alwaysCentre, alwaysScale;
    u16 pairTargetSize;
    /// A hypothesis of at least this span is dropped when joining it and parting it from its neighbours costs more.
    u8 limitMinSpan;
    Cost pairCostLimit;
    u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder; taken over
    f32 positionWeight, sizeWeight, offsetCap;
    u8 useStepCosts;
    f32 wideGapThreshold, narrowGapThreshold;  ///< a join is free between these
    /// A break costs by the most that it falls short of these: how far back the new box ends, how far it is off the
    /// line, and the gap. A join costs when it is farther off the line.
    f32 backThreshold, offsetThreshold;
    StepTable<f32> breakGapThresholds;
    f32 gapPenaltySlope, narrowGapSlope;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 216);

  bool init(Context&) { return true; }
  bool init(Context&, const HypothesisModel579& source);
  bool init(Context&, const Parameters&);

  u32 memorySize(Context&);
  bool attach(Context&, const ModelAttachment&);
  bool beginGroup(Context&, u32 group);
  u32 segmentCount(Context&) { return strokeCount_; }
  void segmentPiece(Context& ctx, u32 segment, u32, Piece* piece) { *piece = wholeStroke(ctx, firstStroke_ + segment); }
  bool exceedsCostLimit(Context&, i32 position, u32 hypothesis);
  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool hypothesisCosts(Context&, Cost* out, i32 position, u16 hypothesis);
  bool addStepGeometryCost(Context&, PathStep&);
  bool addStepCost(Context&, PathStep&);
  Object* auxiliaryObject(Context&) { return parameters_.pairWeights; }

  static constexpr u32 formatVersion = 265;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  struct Placement {
    Cost joinCost = 0;
    Box box{};
    GlyphLine line;  ///< unknown: the joins are all that the hypothesis costs
  };
  template <class Form>
  bool storedWeights(Form& form);

  /// Empty for the start, for an item, and for every hypothesis of a model without weights.
  std::span<const Piece> pairedStrokes(Context&, i32 position, u32 hypothesis) const;
  Cost breakCost(Context&, std::span<const Piece> before, std::span<const Piece> after);
  Placement placementOf(Context&, i32 position, u32 hypothesis);
  Cost costAsShape(const Placement&, u8 shape) const;
  bool priceSpacing(Context&, PathStep&) const;
  bool addGapPenalty(Context&, PathStep&, const GlyphPair&) const;
  bool priceGeometry(Context&, PathStep&);

  Parameters parameters_{};
  Owned<WeightBlob> ownWeights_;  ///< empty in a copy
  StrokePairCosts pairs_;
  bool noPruning_ = false;
  u32 firstStroke_ = 0, strokeCount_ = 0;
};

}  // namespace tavorine
