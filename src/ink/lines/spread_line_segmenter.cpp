/*
 * Supplies the prices for `LineSegmenter`, which extends a line one stroke at a time. `gapTerm`
 * charges the step to a new stroke before that stroke joins the line, and `priceOf` adds the
 * accumulated steps to the base cost, the spread and the empty bands. Costs grow linearly with
 * distance here, and the spread counts by its difference from a target.
 */
#include "ink/lines/spread_line_segmenter.h"

#include "ink/lines/line_spread.h"

namespace tavorine {

namespace {

/// Twice the variance across the principal axis.
f64 principalSpread(const Moments& m, f64 unit) {
  if (!(m.n > 0)) return 0;
  const f64 xx = m.n * m.sumXX - m.sumX * m.sumX, yy = m.n * m.sumYY - m.sumY * m.sumY;
  const f64 xy = m.n * m.sumXY - m.sumX * m.sumY;
  // The root is the difference of the two principal variances, in the same scale, so ink on a
  // straight line of any slope gives 0.
  return (xx + yy - std::sqrt(squared(xx - yy) + 4 * xy * xy)) / (unit * unit * m.n * m.n);
}

}  // namespace

f64 ParamGraph608::gapTerm(const StrokeItem& added, const StrokeItem& before, const GrowingLine& line) const {
  const f64 gapWeight = params_.gapWeight;
  if (line.horizontal && !params_.gapFromGroup) {
    return gapWeight * f64(std::max({before.box.minX - added.box.maxX, added.box.minX - before.box.maxX, 0.0f})) /
           line.unit;
  }
  const f64 gap = extentAlong(added.box, line.horizontal).lo - extentAlong(line.ink.box, line.horizontal).hi;
  if (gap > 0) return gapWeight * gap / line.unit;
  // `gap` is 0 or less here, hence the minus sign below. By default, 4.9 of ink at unit 10 gives a
  // share of 0.01 + 0.49 = 0.5.
  const f64 share = std::min(1.0, f64(params_.overlapBias) + added.moments.n / line.unit);
  return -f64(params_.overlapWeight) * share * gap / line.unit;
}

f64 ParamGraph608::priceOf(const GrowingLine& line) const {
  const Moments& moments = line.ink.moments;
  const f64 spread = params_.principalAxis ? principalSpread(moments, line.unit)
                                           : levelSpread(alongX(moments, line.horizontal), line.unit);
  return f64(params_.lineCost) + line.gapCost +
         f64(params_.spreadWeight) * std::abs(spread - f64(params_.spreadTarget)) +
         across_.gapSum() * f64(params_.splitWeight) / line.unit;
}

/// Its lines tell no box and no slope.
void ParamGraph608::describe(const StrokeItem& line, LineSegment& segment) {
  segment.moments = line.moments;
  segment.moments.sumXY = 0;
}

bool readInlineSegmenter(FormReader& form, u32 storedVersion, Owned<ParamGraph680>& segmenter) {
  // `segmenter` is replaced only after the whole body has been read; on failure it keeps its old
  // value.
  Owned<ParamGraph608> read = create<ParamGraph608>(form.ctx);
  if (!read || !form.body(*read, storedVersion)) return false;
  segmenter = std::move(read);
  return true;
}

constinit const ParamGraph608::Methods ParamGraph608::table = methodsWith(slot<&ParamGraph608::ownerValue>);
constinit const InterfaceEntry ParamGraph608::interfaces[] = {{Persistable::interfaceId, &persistable<ParamGraph608>},
                                                              {}};

}  // namespace tavorine
