// StrokeSegmentModel: puts the pieces of horizontal writing into segments of consecutive pieces.
//
// A dynamic programme makes the segments as narrow as it can (pieces x longest segment steps); each is then split where
// its halves lie apart or hardly overlap. A whole stroke that circles another takes no part and begins a segment.
#pragma once

#include "core/ink/shape_descriptors.h"
#include "core/object/stored_fields.h"
#include "core/object/stored_form.h"

namespace tavorine {

class StrokeSegmentModel final : public Object {
 public:
  static constexpr u32 typeId = TypeId::StrokeSegmentModel;

  struct Parameters {
    u8 maxGroupPieces;
    f32 spreadExponent;  ///< a segment costs the standard deviation of its x to this power
    /// Halves that overlap by less than so many line heights are split: after a piece of value 1, and of value 0.
    f32 overlapRatioAtOne, overlapRatioAtZero;
  };
  static_assert(sizeof(Parameters) == 16);
  static constexpr u32 wrongBlockError = ErrorNone;

  bool init(Context&) { return true; }
  bool init(Context& ctx, const StrokeSegmentModel& source) { return init(ctx, source.parameters_); }
  bool init(Context&, const Parameters& block) {
    parameters_ = block;
    return true;
  }

  /// `cutFlags` tells for the beginning of each piece, and for the end of the last, whether a segment of several pieces
  /// may begin or end there. `values` is empty or has one for each piece. After a failure there are no segments.
  bool segmentPieces(Context&, const WideSequenceList& pieces, f32 lineHeight, std::span<const u8> cutFlags,
                     std::span<const f32> values);
  /// -1 before the first segmentation and after a failed one.
  i32 getSegmentCount(Context&) const { return i32(segmentBoundaries_.count()) - 1; }
  /// The first piece of a segment; for the count itself, the number of pieces.
  u32 getSegmentBoundary(Context&, u32 segment) const { return segmentBoundaries_[segment]; }

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    Parameters& p = parameters_;
    return storedNumbers(form, p.maxGroupPieces, p.spreadExponent, p.overlapRatioAtOne, p.overlapRatioAtZero);
  }

  struct Methods {
    ObjectMethods object;
    i32 (*segmentPieces)(Context&, StrokeSegmentModel*, const WideSequenceList&, f32, std::span<const u8>,
                         std::span<const f32>);
    i32 (*getSegmentCount)(Context&, StrokeSegmentModel*);
    u32 (*getSegmentBoundary)(Context&, StrokeSegmentModel*, u32);
  };
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// The cheapest division of the kept pieces up to this one.
  struct PieceCell {
    f32 cost;
    u8 span;  ///< pieces of its last segment, less one
  };

  std::span<const Point<f32>> keptPoints(u32 first, u32 end) const;
  void fillCell(Context&, u32 piece);
  void refineSegment(Context&, u32 first, u32 end, f32 lineHeight);

  Parameters parameters_{};
  ShapeDescriptorSet shapeSet_;
  // Of the pieces that take part:
  WideSequenceList keptPieces_;
  Array<u8> cutFlags_;
  Array<f32> pieceValues_;
  Array<PieceCell> pieceCells_;
  Array<u8> segmentStartMarks_;

  Array<u32> segmentBoundaries_;
};

}  // namespace tavorine
