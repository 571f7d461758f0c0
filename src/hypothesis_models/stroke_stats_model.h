// StrokeStatsModel: the model for ideographic writing, along x or y. Segments are the runs of whole strokes that the
// stroke statistics find, and boxes are held to the top, height and width that their shapes have in a square cell.
#pragma once

#include "engines/grouping/stroke_stats.h"
#include "hypothesis_models/shared/cached_model_base.h"
#include "hypothesis_models/shared/glyph_pair.h"
#include "resources/single_shape_model.h"

namespace tavorine {

class StrokeStatsModel final : public CachedModelBase<CompactModel768> {
 public:
  static constexpr u32 typeId = TypeId::StrokeStatsModel;

  /// Lengths are in the ink's typical size.
  struct Parameters {
    f32 splitFactor;
    /// A hypothesis of at least this span is dropped when it is both longer and more oblong than the other two allow.
    u8 minSpan;
    f32 minExtent, maxAspect;
    u16 classModelInputs;
    CompactModel768* classModel;  ///< from a ClassModelHolder; taken over
    f32 positionWeight, sizeWeight;
    f32 spanGapOffset, spanGapWeightClose,
        spanGapWeightFar;  ///< neighbours cost when closer than that, gain when farther
    f32 containWeight, overlapWeight;
    u8 gapCostForKind0;
    f32 kind0GapCentre;
    StepTable<f32> gapCentres;
    f32 gapSlope;
  };
  static_assert(sizeof(void*) != 4 || sizeof(Parameters) == 208);
  static constexpr u32 wrongBlockError = ErrorNone;

  bool init(Context&) { return true; }
  bool init(Context&, const StrokeStatsModel& source);
  bool init(Context&, const Parameters&);

  bool attach(Context&, const ModelAttachment&);
  bool beginGroup(Context&, u32 group);
  u32 segmentCount(Context&) { return statsHelper_ ? statsHelper_->getStrokeStatsItemCount() : 0; }
  u32 segmentPieceCount(Context&, u32 segment) {
    return statsHelper_->getStrokeStatsItem(segment + 1) - statsHelper_->getStrokeStatsItem(segment);
  }
  void segmentPiece(Context& ctx, u32 segment, u32 index, Piece* piece) {
    *piece = wholeStroke(ctx, currentFirstStroke_ + statsHelper_->getStrokeStatsItem(segment) + index);
  }
  bool exceedsCostLimit(Context&, i32 position, u32 hypothesis);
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
    bool hasBox = false;
    Box box{};
    GlyphLine line;  ///< unknown: the size alone is judged
    f32 typicalSize = 0;
  };
  Placement placementOf(Context&, i32 position, u32 hypothesis) const;
  Cost costAsShape(const Placement&, u8 shape) const;
  bool priceSpacing(Context&, PathStep&) const;
  bool addGapCost(Context&, PathStep&, const StepBoxes&, bool horizontal) const;
  bool priceGeometry(Context&, PathStep&) const;

  Parameters parameters_{};
  bool noPruning_ = false;
  LightPart<StrokeStatsHelper> statsHelper_;
  u32 currentFirstStroke_ = 0;
};

}  // namespace tavorine
