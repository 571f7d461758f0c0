/*
 * Joins the segmenter's segments into text lines at the least total cost. `findSegments` copies
 * and sorts them, `prepareCells` lays out a row of cells per segment with one cell per lane,
 * `offer` prices a candidate line together with the best cut of the segments after it, and
 * `chooseBest` picks from the first row. Because `offer` reads the rows of later segments, lines
 * must be offered from the last segment back.
 */
#include "ink/lines/text_line_cut.h"

#include "core/maths/numbers.h"
#include "ink/lines/line_spread.h"
#include "ink/processor/processed_ink.h"

namespace tavorine {

namespace {

constexpr f64 Unreached = std::numeric_limits<f64>::max();
/// With guide lines. A page has a few thousand cells.
constexpr u64 MostCells = 1 << 20, MostSteps = u64(1) << 31;

}  // namespace

bool TextLineCut::findSegments(Context& ctx, ParamGraph680& segmenter, const ProcessedInk& ink,
                               const GuideLines& guides, const f32* lineCost) {
  best_ = nullptr;
  guides_ = guides;
  const f64 guidedSize = guides.writingSize();
  const auto atLeastGuided = [&](f64 size) { return guidedSize > 0 ? std::max(size, guidedSize) : size; };
  unit_ = guidedSize > 0 ? guidedSize : ink.sizeEstimateHigh;

  const f32 ownCost = segmenter.lineCost(ctx);
  // The cost is lent for one search and put back before the result is tested, so the segmenter
  // keeps its own cost after a failure too.
  if (lineCost) segmenter.setLineCost(ctx, *lineCost);
  const bool found = segmenter.findLines(ctx, atLeastGuided(ink.sizeEstimate), atLeastGuided(ink.sizeEstimateHigh));
  segmenter.setLineCost(ctx, ownCost);
  if (!found || !copySegments(ctx, segmenter)) return false;

  // Lines are read from the top, columns from the right.
  horizontal_ = std::ranges::all_of(segments_, [](const LineSegment& segment) { return segment.horizontal != 0; });
  std::sort(segments_.begin(), segments_.end(), [&](const LineSegment& a, const LineSegment& b) {
    const f64 keyA = horizontal_ ? a.meanY : -a.meanX, keyB = horizontal_ ? b.meanY : -b.meanX;
    return sortsBefore(keyA, keyB) || (!sortsBefore(keyB, keyA) && a.first < b.first);
  });
  return true;
}

bool TextLineCut::copySegments(Context& ctx, ParamGraph680& segmenter) {
  segments_.clear();
  if (!segments_.reserve(ctx, segmenter.lineCount(ctx))) return false;
  for (LineSegment* line = segmenter.firstLine(ctx); line; line = line->next) {
    if (line->moments.n != 0) {
      line->meanX = momentMeanX(line->moments);
      line->meanY = momentMeanY(line->moments);
    }
    segments_.appendReserved(*line);
  }
  return true;
}

/// A host may tell of any number of guide lines. With n segments no text line lies more than n of them beyond the ink.
void TextLineCut::chooseLanes() {
  firstLane_ = 0;
  lanes_ = guided() ? guides_.count : 1;
  if (!guided() || !(guides_.spacing > 0) || segments_.empty()) return;
  const auto laneAt = [&](const LineSegment& segment) {
    return std::min(truncateTo<u32>((segment.meanY - guides_.centreOf(0)) / guides_.spacing), guides_.count - 1);
  };
  // With 5 segments between guides 20 and 30 of 1000, lanes 15 to 35 remain; the inner `min` keeps
  // the subtraction from wrapping below 0.
  const u32 reach = segments_.count(), top = laneAt(segments_[0]), bottom = std::max(top, laneAt(segments_.last()));
  firstLane_ = top - std::min(top, reach);
  lanes_ = u32(std::min<u64>(u64(bottom) + reach + 1, guides_.count)) - firstLane_;
}

bool TextLineCut::prepareCells(Context& ctx) {
  chooseLanes();
  const u64 count = segments_.count(), cells = count * lanes_;
  // Testing `cells` first bounds it to 2^20, so `cells * count` cannot overflow.
  if (lanes_ > 1 && (cells > MostCells || cells * count > MostSteps)) return ctx.fail(ErrorCapacityExhausted, lanes_);
  return cells_.assign(ctx, cells, {.cost = Unreached}) && distances_.resize(ctx, count ? lanes_ : 0);
}

void TextLineCut::offer(u32 first, u32 last, f64 cost) {
  TextLine* const cells = &cells_[first * lanes_];
  TextLine* const rest = last + 1 < segments_.count() ? &cells_[(last + 1) * lanes_] : nullptr;
  const auto consider = [&](TextLine& cell, f64 own, TextLine* next) {
    // A cell whose `first` is null was never reached, so no cut can continue from it.
    if (rest && (!next || !next->first)) return;
    const f64 total = rest ? own + next->cost : own;
    if (total < cell.cost) cell = {&segments_[first], &segments_[last], horizontal_, total, next};
  };
  if (!guided()) return consider(*cells, cost, rest);

  const LineSegment& added = segments_[last];
  TextLine* bestBelow = nullptr;
  // Going from the last lane to the first, `bestBelow` holds only lanes of higher index, so the
  // next text line sits on a later guide: of 3 lanes, lane 0 may continue with 1 or 2, lane 2 with
  // none. `distances_` accumulates over calls, so for one `first` it must start at zero and `last`
  // must rise by one each time.
  for (u32 lane = lanes_; lane-- > 0;) {
    if (added.moments.n != 0) distances_[lane] += squared(added.meanY - guides_.centreOf(firstLane_ + lane));
    consider(cells[lane], cost + distances_[lane], bestBelow);
    if (rest && (!bestBelow || rest[lane].cost <= bestBelow->cost)) bestBelow = &rest[lane];
  }
}

void TextLineCut::chooseBest() {
  // The strict comparison keeps the earliest lane on a tie; without segments `best_` stays null.
  for (u32 lane = 0; lane < lanes_ && !segments_.empty(); lane++) {
    if (cells_[lane].cost < (best_ ? best_->cost : Unreached)) best_ = &cells_[lane];
  }
}

}  // namespace tavorine
