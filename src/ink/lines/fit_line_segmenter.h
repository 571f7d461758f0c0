// `ParamGraph681`: the segmenter that measures a line's spread about a fitted straight line, so that sloping lines cost
// no more than level ones, and squares the costs of gaps and jumps.
#pragma once

#include "core/object/stored_fields.h"
#include "ink/lines/line_segmenter.h"

namespace tavorine {

class ParamGraph681 final : public LineSegmenter<ParamGraph681> {
 public:
  static constexpr u32 typeId = TypeId::FitLineSegmenter;

  /// Lengths are in units of the size of the writing.
  struct Parameters {
    u32 maxExtension;  ///< a horizontal line has at most two strokes more than this
    f32 maxThickness;
    u8 horizontalPass, verticalPass;
    u8 gapFromGroup;  ///< going back is measured from the line's end; 0: from the nearer of its two ends
    f32 lineCost;
    f32 splitWeightX, splitWeightY;  ///< of the empty stretches along each axis
    f32 orderWeight;                 ///< of the empty bands that the writing has left behind
    f32 spreadWeight, spreadNumerator, spreadCap;
    f32 fitLength;  ///< so much ink makes the fitted slope count in full; 0: no fit
    f32 gapWeight;
    f32 overlapWeightA, overlapWeightB;  ///< of going back: above the line or right of the column, and elsewhere
    f32 overlapLength;                   ///< a shorter stroke pays less for going back
    f32 overlapCap;                      ///< the longest way back that is paid for
  };

  bool init(Context&) { return true; }
  bool init(Context& ctx, const ParamGraph681& source) { return init(ctx, source.params_); }
  bool init(Context&, const Parameters& params) {
    params_ = params;
    return true;
  }

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    Parameters& p = params_;
    return storedNumbers(form, p.maxExtension, p.maxThickness, p.horizontalPass, p.verticalPass, p.gapFromGroup,
                         p.lineCost, p.splitWeightX, p.splitWeightY, p.orderWeight, p.spreadWeight, p.spreadNumerator,
                         p.spreadCap, p.fitLength, p.gapWeight, p.overlapWeightA, p.overlapWeightB, p.overlapLength,
                         p.overlapCap);
  }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  friend LineSegmenter;
  static constexpr StepMass stepMass = StepMass::AtItsMiddle;
  bool reserveExtents(Context&, u32 strokes);
  void clearExtents();
  void addExtents(const Box&, bool horizontal);
  f64 gapTerm(const StrokeItem& added, const StrokeItem& before, const GrowingLine&) const;
  f32 overlapTerm(f32 overlap, const StrokeItem& added, const GrowingLine&) const;
  f64 priceOf(const GrowingLine&) const;
  static void describe(const StrokeItem& line, LineSegment&);

  Parameters params_ = {};
  IntervalList xIntervals_, yIntervals_;
  OrderGaps orderList_;
};
static_assert(sizeof(ParamGraph681::Parameters) == 64);

}  // namespace tavorine
