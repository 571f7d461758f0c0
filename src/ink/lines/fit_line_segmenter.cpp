/*
 * Prices a growing line for the dynamic programme in `LineSegmenter::cut`. For each first stroke
 * the extents are cleared; then, stroke by stroke, `gapTerm` adds the cost of the step,
 * `addExtents` records the box and `priceOf` sums everything up. `gapTerm` therefore sees the line
 * without the new stroke, while `priceOf` sees it included. Strokes without ink reach neither
 * `gapTerm` nor the extents.
 */
#include "ink/lines/fit_line_segmenter.h"

#include "ink/lines/line_spread.h"

namespace tavorine {

bool ParamGraph681::reserveExtents(Context& ctx, u32 strokes) {
  return xIntervals_.reserve(ctx, strokes) && yIntervals_.reserve(ctx, strokes) && orderList_.reserve(ctx, strokes);
}

void ParamGraph681::clearExtents() {
  xIntervals_.clear();
  yIntervals_.clear();
  orderList_.clear();
}

void ParamGraph681::addExtents(const Box& box, bool horizontal) {
  xIntervals_.add({box.minX, box.maxX});
  yIntervals_.add({box.minY, box.maxY});
  orderList_.add(extentAcross(box, horizontal));
}

f64 ParamGraph681::gapTerm(const StrokeItem& added, const StrokeItem&, const GrowingLine& line) const {
  const Interval stroke = extentAlong(added.box, line.horizontal), sofar = extentAlong(line.ink.box, line.horizontal);
  const f32 unit = f32(line.unit);
  f32 gap = (stroke.lo - sofar.hi) / unit;
  // Seen from the nearer end, a stroke at 20..40 before a line at 50..100 with unit 10 is a gap of
  // 1, not a way back of 8.
  if (line.horizontal && !params_.gapFromGroup) gap = std::max(gap, (sofar.lo - stroke.hi) / unit);
  const f32 term = gap > 0 ? gap * params_.gapWeight : overlapTerm(-gap, added, line);
  return term * term;
}

f32 ParamGraph681::overlapTerm(f32 overlap, const StrokeItem& added, const GrowingLine& line) const {
  const f32 length = f32(added.moments.n) / f32(line.unit);
  // Only strokes with ink arrive here, so `length` is above 0 and an `overlapLength` of 0 gives a
  // share of 1 without a division.
  const f32 share = length > params_.overlapLength ? 1 : length / params_.overlapLength;
  const Interval stroke = extentAcross(added.box, line.horizontal), sofar = extentAcross(line.ink.box, line.horizontal);
  const f32 middle = stroke.lo + stroke.hi, lineMiddle = sofar.lo + sofar.hi;
  const bool onEarlierSide = line.horizontal ? middle < lineMiddle : middle > lineMiddle;
  return std::min(overlap, params_.overlapCap) * share *
         (onEarlierSide ? params_.overlapWeightA : params_.overlapWeightB);
}

f64 ParamGraph681::priceOf(const GrowingLine& line) const {
  const Moments moments = alongX(line.ink.moments, line.horizontal);
  const std::optional<f64> fitted = fittedSpread(moments, moments.n, params_.fitLength, line.unit);
  // The sum of the gaps is squared, not each gap: at weight 1, two gaps of 1 unit cost 4, not 2.
  const auto gapsCost = [&](f64 gaps, f32 weight) { return squared(gaps * f64(weight) / line.unit); };
  return f64(params_.lineCost) + line.gapCost +
         spreadCost(params_, fitted ? *fitted : levelSpread(moments, line.unit)) +
         gapsCost(xIntervals_.gapSum(), params_.splitWeightX) + gapsCost(yIntervals_.gapSum(), params_.splitWeightY) +
         gapsCost(orderList_.gapSum(), params_.orderWeight);
}

void ParamGraph681::describe(const StrokeItem& line, LineSegment& segment) {
  segment.moments = line.moments;
  segment.minX = line.box.minX;
  segment.maxX = line.box.maxX;
  segment.minY = line.box.minY;
  segment.maxY = line.box.maxY;
}

// The `ownerValue` slot stays null, so a caller has to test it before the call.
constinit const ParamGraph681::Methods ParamGraph681::table = methodsWith(nullptr);
constinit const InterfaceEntry ParamGraph681::interfaces[] = {{Persistable::interfaceId, &persistable<ParamGraph681>},
                                                              {}};

}  // namespace tavorine
