// HypothesisModel673: lets another model cut the strokes and regroups its pieces into fewer segments. It prices
// hypotheses by where they lie on the line, and steps by their gaps and the heights of neighbouring characters.
#pragma once

#include "hypothesis_models/cutters/stroke_segment_model.h"
#include "hypothesis_models/shared/spacing_model_base.h"

namespace tavorine {

class HypothesisModel673 final : public SpacedAtOnce {
 public:
  static constexpr u32 typeId = TypeId::SpacingModel;

  /// Gaps and widths are in line heights. The three objects are taken over.
  struct Parameters {
    HypothesisModel* pieceSource;
    StrokeSegmentModel* segmenter;
    u8 wideMinSpan;  ///< from this span on, hypotheses wider than the ratio are dropped
    f32 wideMinRatio;
    u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder
    f32 sameLineOffset, sameLineWeight;
    f32 boxFitWeight, overlapWeight;
    u8 usePositionCost;
    f32 positionWeight;
    u8 useVerticalConsistency;
    f32 consistencyWeight, consistencyOffset, consistencyCap;
    u32 lineChangeCost;
    u8 skipLabelTest;
    f32 innerGapCentre, defaultGapUnit, edgeGapCentre, advanceThreshold;
    StepTable<f32> gapCentres;
    f32 gapSlope;
    u8 edgeFromRight;
    f32 gapUnitFactor, matrixUnitFactor;
    Cost innerGapCap;
    u32 spare;  ///< only stored
    Cost joinCostCap, breakCostCap;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 264);

  bool init(Context&) { return true; }
  bool init(Context&, const HypothesisModel673& source);
  bool init(Context&, const Parameters&);

  u32 memorySize(Context&) { return 0; }
  bool attach(Context&, const ModelAttachment&);
  bool resetStepCosts(Context& ctx) { return pieceSource_ && pieceSource_->resetStepCosts(ctx); }
  bool beginGroup(Context&, u32 group);
  u32 segmentCount(Context&);
  u32 segmentPieceCount(Context&, u32 segment);
  void segmentPiece(Context&, u32 segment, u32 index, Piece* piece);
  bool exceedsCostLimit(Context&, i32 position, u32 hypothesis);
  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool addStepGeometryCost(Context&, PathStep&);
  bool hypothesisCosts(Context&, Cost* out, i32 position, u16 hypothesis);

  static constexpr u32 formatVersion = 257;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// Where a piece begins.
  struct PieceBoundary {
    u32 stroke, first;
  };

  bool collectWholeStrokes(Context&, u32 group);
  bool collectSourcePieces(Context&, u32 group);
  bool addPiece(Context&, const Piece&);
  const PieceBoundary& boundaryOf(Context& ctx, u32 segment) const {
    return boundaries_[segmenter_->getSegmentBoundary(ctx, segment)];
  }
  void writeCosts(Context&, i32 position, u32 hypothesis, u32 firstShape, std::span<Cost> costs);

  Parameters parameters_{};
  Owned<HypothesisModel> pieceSource_;
  Owned<StrokeSegmentModel> segmenter_;
  bool noPruning_ = false;

  // Of the group that was cut last. Boundaries and flags have one more entry for the end.
  WideSequenceList pieces_;
  Array<PieceBoundary> boundaries_;
  Array<u8> pieceStartFlags_;
  Array<f32> strokeValues_;
};

}  // namespace tavorine
