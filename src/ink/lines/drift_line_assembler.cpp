/*
 * Supplies the cost of a candidate text line to the shared line assembler. `Sums` takes the line's
 * segments in order, gathering their moments and the squared jumps between centres, and `cost`
 * combines these. Segments that aren't kept leave no trace, so a jump runs from one kept segment
 * to the next kept one.
 */
#include "ink/lines/drift_line_assembler.h"

#include "ink/lines/line_spread.h"

namespace tavorine {

class ParamGraph609::Sums {
 public:
  Sums(ParamGraph609& assembler, bool horizontal, f64 unit)
      : params_(assembler.params_), horizontal_(horizontal), unit_(unit) {}

  void add(const LineSegment& segment, bool kept) {
    if (!kept) return;
    const f64 centre = horizontal_ ? segment.meanY : segment.meanX;
    // Squaring favours gradual drift: ten steps of 1 cost 10, one step of 10 costs 100.
    if (moments_.n != 0) drift_ += squared(centre - lastCentre_);
    lastCentre_ = centre;
    addMoments(moments_, alongX(segment.moments, horizontal_));
  }

  f64 cost(bool isLoneMark) const {
    constexpr f64 ShareOfLoneMark = 0.25, UsualVariance = 0.03;
    const f64 lineCost = f64(params_.textLineCost) * (isLoneMark ? ShareOfLoneMark : 1);
    // All three terms are squared lengths, so the unit is squared too. A line thinner than usual
    // is charged just like a thicker one.
    return f64(params_.driftWeight) * drift_ + unit_ * unit_ * lineCost +
           f64(params_.thicknessWeight) * std::abs(levelSpread(moments_, 1) - UsualVariance * unit_ * unit_);
  }

 private:
  const Parameters& params_;
  bool horizontal_;
  f64 unit_;
  Moments moments_ = {};
  f64 drift_ = 0, lastCentre_ = 0;
};

bool ParamGraph609::init(Context& ctx, const ParamGraph609& source) {
  params_ = source.params_;
  return copySegmenter(ctx, source);
}

bool ParamGraph609::init(Context& ctx, const Parameters& params) {
  params_ = params;
  return adoptSegmenter(ctx, params.segmenter);
}

const f32* ParamGraph609::lineCostWithGuides() {
  return &LineCostWithGuides;
}

constinit const ParamGraph609::Methods ParamGraph609::table = allMethods();
constinit const InterfaceEntry ParamGraph609::interfaces[] = {{Persistable::interfaceId, &persistable<ParamGraph609>},
                                                              {}};

}  // namespace tavorine
