// HypothesisModel582: the model that cuts ink into upright slices, whatever its strokes do. Gaps cost nothing up to a
// threshold and evenly more beyond it.
#pragma once

#include "hypothesis_models/cutters/slice_cutter.h"
#include "hypothesis_models/shared/spacing_model_base.h"

namespace tavorine {

class HypothesisModel582 final : public SpacedByPosition {
 public:
  static constexpr u32 typeId = TypeId::SliceModel;

  /// Gaps are in line heights.
  struct Parameters {
    u16 classModelInputs;
    CompactModel512* classModel;  ///< from a ClassModelHolder; taken over
    f32 boxFitWeight, overlapWeight;
    f32 innerGapCentre, joinGapCentre, edgeGapCentre;
    StepTable<f32> gapCentres;
    f32 gapSlope;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 176);

  bool init(Context&) { return true; }
  bool init(Context&, const HypothesisModel582& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const ModelAttachment&);
  bool beginGroup(Context&, u32 group);
  u32 segmentCount(Context&) { return cutter_.sliceCount(); }
  u32 segmentPieceCount(Context&, u32 slice) { return cutter_.pieceCount(slice); }
  void segmentPiece(Context&, u32 slice, u32 index, Piece* piece) { *piece = cutter_.piece(slice, index); }
  u8 pathPiece(Context&, const SegmentPath& path, u32 index, Piece* piece) {
    return mergedSlicePiece(path, index, piece);
  }
  bool startsAtStrokeStart(Context&, i32, u32) { return true; }
  Cost hypothesisCost(Context&, i32 position, u32 hypothesis, u8 shape);
  bool addStepGeometryCost(Context&, PathStep&);

  static constexpr u32 formatVersion = 264;
  template <class Form>
  bool storedForm(Form& form);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  struct Extent {
    f32 left, right;
  };

  Parameters parameters_{};
  SliceCutter cutter_;
  Array<Extent> extents_;  ///< of the pieces of the hypothesis at hand
};

}  // namespace tavorine
