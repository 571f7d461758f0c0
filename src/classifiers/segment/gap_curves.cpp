/*
 * Prices a gap by looking up the logarithm of a logistic function. `init` fills the table and must
 * run first, because the cost methods also read `resource_`, which is null until then. Both cost
 * methods measure a gap in body heights, from the right end of the earlier ink to the left edge of
 * the later ink, so overlapping ink gives a negative gap.
 */
#include "classifiers/segment/gap_curves.h"

#include "classifiers/segment/line_frame.h"

namespace tavorine {

namespace {

/// The gaps, in body heights, at which two words are as likely as not: after a letter, beside punctuation, beside a
/// sign that joins, and after a quotation mark.
constexpr f32 WordGapCentres[] = {1.5f, 0.2f, 0.5f, -0.2f};

}  // namespace

Cost SegmentGapCosts::betweenWordsOf(u32 before, u32 after) const {
  // Rows go by the category before, columns by the one after; both must be below 6. Row 5 gives
  // centre 3 whatever follows.
  constexpr u8 centres[6][6] = {
      {0, 0, 1, 2, 1, 0}, {1, 1, 1, 2, 1, 1}, {0, 0, 1, 2, 1, 0},
      {2, 2, 2, 2, 2, 2}, {0, 0, 1, 2, 1, 0}, {3, 3, 3, 3, 3, 3},
  };
  return betweenWords[centres[before][after]];
}

void SegmentGapCurves::init(Context& ctx, const SegmentClassifierResource& resource) {
  resource_ = &resource;
  for (u32 row = 0; row <= LastRow; row++) {
    const f64 y = f64(Range) * (2.0 * row / LastRow - 1);
    table_[row] = f32(ctx.maths->hostLog(1 / (1 + ctx.maths->hostExp(-y))));
  }
}

f32 SegmentGapCurves::logisticLookup(f32 centre, f32 slope, f32 x) const {
  const f32 y = slope * (x - centre);
  // Outside the table the curve is close to its asymptotes, 0 on the right and y itself on the
  // left.
  if (y > Range) return 0;
  if (y < -Range) return y;
  // The division drops the remainder: y = 0 gives 1020 / 8, row 127, and y = 4 gives 2040 / 8, the
  // last row.
  return table_[truncateTo<u32>(0.5 + f64((y + Range) * LastRow)) / u32(2 * Range)];
}

f32 SegmentGapCurves::innerGapPrior(const InkTrace& trace, i32 first, i32 last) const {
  if (trace[first].line != trace[last].line) return std::numeric_limits<f32>::max();
  f32 prior = 0, leftEdge = trace[last].box.minX;
  // Going backwards lets `leftEdge` gather the minimum of all positions from `split` on. A single
  // position has no split and costs 0.
  for (i32 split = last; split > first; split--) {
    leftEdge = std::min(leftEdge, trace[split].box.minX);
    const f32 gap = (leftEdge - trace.boxOf(first, split - 1).maxX) / LineFrame::BodyHeight;
    prior -= logisticLookup(resource_->workingFactorA, resource_->workingFactorB, gap);
  }
  return prior;
}

SegmentGapCosts SegmentGapCurves::costsBefore(const InkTrace& trace, i32 first, i32 last) const {
  if (first == 0 || trace[first].line != trace[last].line) return {};
  const f32 gap = (trace.boxOf(first, last).minX - trace[first - 1].reach) / LineFrame::BodyHeight;
  const auto costOf = [&](f32 centre, f32 slope) {
    return roundTo<Cost>(-CostUnit * f64(logisticLookup(centre, slope, gap)));
  };
  const f32* curves = resource_->scoreParams;
  // The negated slope mirrors the curve, so that the cost moves the opposite way as the gap
  // widens.
  SegmentGapCosts costs = {.beforeLooseInk = costOf(curves[0], -curves[1]),
                           .atBreak = costOf(curves[2], curves[3]),
                           .withinWord = costOf(curves[4], curves[5])};
  for (u32 i = 0; i < std::size(WordGapCentres); i++) costs.betweenWords[i] = costOf(WordGapCentres[i], curves[3]);
  return costs;
}

}  // namespace tavorine
