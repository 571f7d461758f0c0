// `ParamGraph608`: the segmenter that prices a line by how far its ink spreads across it, by the empty bands in it, and
// by the jumps of the pen forwards and backwards.
#pragma once

#include "core/object/stored_fields.h"
#include "ink/lines/line_segmenter.h"

namespace tavorine {

class ParamGraph608 final : public LineSegmenter<ParamGraph608> {
 public:
  static constexpr u32 typeId = TypeId::SpreadLineSegmenter;

  /// Lengths are in units of the size of the writing.
  struct Parameters {
    u32 maxExtension = 200;  ///< a horizontal line has at most two strokes more than this
    f32 maxThickness = 10;
    f32 lineCost = 2;
    f32 ownerValue = 9;  ///< only kept
    u8 horizontalPass = 1, verticalPass = 0;
    u8 gapFromGroup = 1;   ///< a jump is measured from the line's end; 0: from the stroke before, in both directions
    u8 principalAxis = 0;  ///< the spread is measured across the ink's own axis
    f32 gapWeight = 0.4f;
    f32 overlapWeight = 0.5f, overlapBias = 0.01f;  ///< of going back; a dot pays only the share `overlapBias`
    f32 spreadWeight = 18, spreadTarget = 0.05f;
    f32 splitWeight = 17;  ///< of the empty bands
  };

  bool init(Context&) { return true; }
  bool init(Context& ctx, const ParamGraph608& source) { return init(ctx, source.params_); }
  bool init(Context&, const Parameters& params) {
    params_ = params;
    return true;
  }

  f32 ownerValue(Context&) { return params_.ownerValue; }

  static constexpr u32 formatVersion = 265;
  template <class Form>
  bool storedForm(Form& form) {
    Parameters& p = params_;
    if (!storedNumbers(form, p.maxExtension, p.maxThickness, p.lineCost, p.ownerValue)) return false;
    if (form.version < 259) return init(form.ctx, Parameters{});
    return storedSince(form, 265, p.horizontalPass, 1) && storedSince(form, 265, p.verticalPass, 0) &&
           storedNumbers(form, p.gapFromGroup, p.principalAxis, p.gapWeight, p.overlapWeight, p.overlapBias,
                         p.spreadWeight, p.spreadTarget, p.splitWeight);
  }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  friend LineSegmenter;
  static constexpr StepMass stepMass = StepMass::AlongTheStep;
  bool reserveExtents(Context& ctx, u32 strokes) { return across_.reserve(ctx, strokes); }
  void clearExtents() { across_.clear(); }
  void addExtents(const Box& box, bool horizontal) { across_.add(extentAcross(box, horizontal)); }
  f64 gapTerm(const StrokeItem& added, const StrokeItem& before, const GrowingLine&) const;
  f64 priceOf(const GrowingLine&) const;
  static void describe(const StrokeItem& line, LineSegment&);

  Parameters params_;
  IntervalList across_;
};
static_assert(sizeof(ParamGraph608::Parameters) == 44);

/// Old streams hold a segmenter of this class without a header.
bool readInlineSegmenter(FormReader&, u32 storedVersion, Owned<ParamGraph680>& segmenter);

}  // namespace tavorine
