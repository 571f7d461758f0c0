/*
 * Keeps a table of cheapest divisions that grows with the ink, and derives group marks from it. An
 * update takes in the new strokes, fills their cells from earlier cells, walks back from the last
 * stroke to mark where runs begin, splits runs at gaps, and finally turns the marks into stroke
 * numbers of the input. Marks, cells and keptInk_ are all indexed by kept stroke and must grow
 * together. The scale has to be known before the first cell is filled, because the costs are
 * measured in it.
 */
#include "engines/grouping/stroke_stats.h"

#include <cmath>
#include <functional>
#include <limits>

#include "engines/grouping/group_starts.h"
#include "engines/grouping/softened_edge.h"

namespace tavorine {

constinit const LightClassRecord StrokeStatsHelper::record = lightRecord<StrokeStatsHelper>(LightObject::record);

namespace {

constexpr f32 NoCost = 1e10f;
constexpr f32 FirstRunCost = 0.05f, SpreadWeight = 1.1f, ClosenessWeight = 0.5f;

/// Width and height, each at least 1.
Point<f32> sizeOf(const Box& box) {
  return {std::max(1.0f, box.maxX - box.minX), std::max(1.0f, box.maxY - box.minY)};
}

/// The standard deviation along the writing, in scales.
f32 strokeMeanDeviation(Context& ctx, std::span<const Point<f32>> points, Point<f32> mean, bool horizontal, f32 scale) {
  f32 squares = 0;
  for (const Point<f32> point : points) {
    const f32 offset = horizontal ? point.x - mean.x : point.y - mean.y;
    squares += offset * offset;
  }
  return f32(ctx.maths->hostSqrt(f64(squares / f32(points.size()))) / f64(scale));
}

/// A part of a character may be as small as it likes.
f32 extentCost(f32 extent, f32 scale) {
  // With a scale of 100, an extent of 79 costs nothing, 90 costs 0.05 and 150 costs 0.25.
  return extent >= 0.8f * scale ? 0.5f * std::abs(extent - scale) / scale : 0;
}

}  // namespace

bool StrokeStatsHelper::init(Context&, InitCursor& cursor) {
  // With too few bytes left the factor stays 0, and init still succeeds.
  if (cursor.end - cursor.next >= ptrdiff_t(sizeof splitFactor_)) {
    std::memcpy(&splitFactor_, cursor.next, sizeof splitFactor_);
    cursor.next += sizeof splitFactor_;
  }
  return true;
}

void StrokeStatsHelper::resetStrokeStats() {
  // forgetStrokes alone keeps the scale, which is what a failed update does. Only a reset makes
  // the next update estimate it again.
  forgetStrokes();
  scale_ = 0;
}

void StrokeStatsHelper::forgetStrokes() {
  shapeSet_.resetShapeDescriptorSet();
  clearWideSequenceList(keptInk_);
  groupStartMarks_.clear();
  segmentationCells_.clear();
  groupStarts_.clear();
}

bool StrokeStatsHelper::updateStrokeStats(Context& ctx, const WideSequenceList& ink, bool horizontal) {
  horizontal_ = horizontal;
  if (update(ctx, ink)) return true;
  // A failure part of the way may leave arrays of different lengths, so all of them are emptied.
  forgetStrokes();
  return false;
}

bool StrokeStatsHelper::update(Context& ctx, const WideSequenceList& ink) {
  // Must come before takeNewStrokes, as it pairs the groups of the last update with their marks.
  const Frozen frozen = frozenPart();
  const u32 previousKeptCount = keptInk_.count();
  if (!takeNewStrokes(ctx, ink)) return false;
  // Marks behind the frozen part are set afresh below, so the old ones must go first.
  std::fill(groupStartMarks_.begin() + frozen.keptCount, groupStartMarks_.end(), 0);
  if (keptInk_.count() > 0) {
    if (scale_ == 0 && !estimateScale(ctx)) return false;
    // Strokes go in rising order because a cell builds on cells of earlier strokes. Old cells are
    // not filled again, so a scale or direction changed between updates counts only in the cells
    // of new strokes.
    for (u32 kept = previousKeptCount; kept < keptInk_.count(); kept++) {
      for (u32 span = 0; span < LongestRun && span <= kept; span++) fillCell(ctx, kept, span);
    }
    markCheapestRuns(frozen);
    refineRuns(ctx, frozen);
  }
  return numberGroups(ctx);
}

std::span<const Point<f32>> StrokeStatsHelper::keptPoints(u32 first, u32 end) const {
  // The points of neighbouring strokes lie one after another, so a run is a single span. `end`
  // must be greater than `first`.
  return {wideSequenceBegin(keptInk_, first), wideSequenceEnd(keptInk_, end - 1)};
}

/// Everything up to the first stroke of the oldest group that may still change.
StrokeStatsHelper::Frozen StrokeStatsHelper::frozenPart() const {
  Frozen frozen;
  if (getStrokeStatsItemCount() < strokeStatsRevisionWindow()) return frozen;
  // Of 10 groups, 0 to 5 stay and this is the first stroke of group 6. With fewer than 4 groups
  // nothing is frozen.
  const u32 lastStroke = groupStarts_[getStrokeStatsItemCount() - strokeStatsRevisionWindow()];
  for (u32 stroke = 0; stroke <= lastStroke; stroke++) frozen.keptCount += isKept(stroke);
  // The last frozen stroke is left out of the count: its mark stays, but the run it belongs to may
  // still get a new end and has to be refined again.
  for (u32 kept = 0; kept + 1 < frozen.keptCount; kept++) frozen.groupCount += groupStartMarks_[kept];
  return frozen;
}

bool StrokeStatsHelper::takeNewStrokes(Context& ctx, const WideSequenceList& ink) {
  if (!shapeSet_.addWideSequencesToShapeSet(ctx, ink) || !shapeSet_.computeShapeDescriptors(ctx)) return false;
  for (u32 stroke = shapeSet_.previousDescribedCount(); stroke < shapeSet_.describedSequenceCount(); stroke++) {
    if (isKept(stroke) && !insertWideSequence(ctx, keptInk_, keptInk_.count(), ink.sequence(stroke))) return false;
  }
  return groupStartMarks_.resize(ctx, keptInk_.count()) &&
         segmentationCells_.resize(ctx, u64(keptInk_.count()) * LongestRun);
}

/// The longest strokes span a character. The very longest are left out as soon as there are enough.
bool StrokeStatsHelper::estimateScale(Context& ctx) {
  const u32 count = keptInk_.count();
  Array<f32> widths, heights;
  if (!widths.reserve(ctx, count) || !heights.reserve(ctx, count)) return false;
  for (u32 kept = 0; kept < count; kept++) {
    const Point<f32> size = sizeOf(boundsOfPointsF32(keptInk_.sequence(kept)));
    widths.appendReserved(size.x);
    heights.appendReserved(size.y);
  }
  // The cast comes before the halving. Up to 6 strokes give rank 0, the largest; 30 strokes give 5
  // / 2 = 2, the third largest. Widths and heights are ranked apart, so the two may come from
  // different strokes.
  const u32 rank = u32(1.0 + 0.15 * count) / 2;
  std::nth_element(widths.begin(), widths.begin() + rank, widths.end(), std::greater());
  std::nth_element(heights.begin(), heights.begin() + rank, heights.end(), std::greater());
  // sizeOf returns at least 1, so the estimate is never 0 and can be divided by.
  scale_ = (widths[rank] + heights[rank]) * 0.5f;
  return true;
}

void StrokeStatsHelper::fillCell(Context& ctx, u32 kept, u32 span) {
  const u32 first = kept - span;
  const std::span<const Point<f32>> points = keptPoints(first, kept + 1), added = keptInk_.sequence(kept);
  // False for a run of one stroke, which has no shorter run to build on. Otherwise the cell of the
  // same run without its last stroke supplies the sum and the box, and only the added points are
  // read for them.
  const bool carriesOn = points.size() > added.size();
  Point<f32> sum = carriesOn ? cell(kept - 1, span - 1).sum : Point<f32>{0, 0};
  Box box = carriesOn ? cell(kept - 1, span - 1).box : boundsOfPointsF32(added);
  for (const auto [x, y] : added) {
    sum = {sum.x + x, sum.y + y};
    box = {std::min(box.minX, x), std::min(box.minY, y), std::max(box.maxX, x), std::max(box.maxY, y)};
  }
  const Point<f32> mean = {sum.x / f32(points.size()), sum.y / f32(points.size())}, size = sizeOf(box);
  const f32 spread = strokeMeanDeviation(ctx, points, mean, horizontal_, scale_);
  const f32 sizeCost = extentCost(size.y, scale_) + extentCost(size.x, scale_);
  SegmentationCell& best = cell(kept, span);
  // Sum and box are stored even if no candidate turns out cheaper, because the run that is one
  // stroke longer starts from them.
  best = {NoCost, 0, {0, 0}, sum, box};
  const auto consider = [&](f32 cost, u32 previousSpan) {
    if (cost < best.cost) best = {cost, u16(previousSpan), mean, sum, box};
  };
  // Only a run that begins at the first kept stroke has no run before it. It pays a fixed cost in
  // place of closeness.
  if (first == 0) consider(sizeCost + FirstRunCost + SpreadWeight * spread, span);
  // The run before ends at first - 1, so it can have no more than `first` strokes.
  for (u32 previousSpan = 0; previousSpan < std::min(LongestRun, first); previousSpan++) {
    const SegmentationCell& previous = cell(first - 1, previousSpan);
    const f32 closenessCost = ClosenessWeight * closeness(mean, previous.mean);
    consider(sizeCost + previous.cost + closenessCost + SpreadWeight * spread, previousSpan);
  }
}

f32 StrokeStatsHelper::closeness(Point<f32> mean, Point<f32> previousMean) const {
  const f32 distance = std::abs(horizontal_ ? mean.x - previousMean.x : mean.y - previousMean.y);
  // With a scale of 100, means 25 apart give 0.75, and means 100 or more apart give 0.
  if (horizontal_ || mean.y > previousMean.y) return distance <= scale_ ? (scale_ - distance) / scale_ : 0;
  // Vertical writing that goes back up. This grows with the scale, which all but forbids it.
  return distance <= 2 * scale_ ? scale_ * (2 * scale_ - distance) * 0.5f : 0;
}

void StrokeStatsHelper::markCheapestRuns(const Frozen& frozen) {
  u32 last = keptInk_.count() - 1, span = 0;
  f32 cheapest = NoCost;
  for (u32 candidate = 0; candidate < LongestRun && candidate <= last; candidate++) {
    if (cell(last, candidate).cost < cheapest) {
      cheapest = cell(last, candidate).cost;
      span = candidate;
    }
  }
  // Walks back run by run. With last = 9 and span = 2 the run begins at 7; if its cell names a
  // previous span of 3, the run before it covers 3 to 6. Marks in the frozen part are left alone.
  for (u32 first = last - span; first >= frozen.keptCount; first = last - span) {
    groupStartMarks_[first] = 1;
    // Without this stop, first - 1 would wrap around.
    if (first == 0) break;
    span = cell(last, span).previousSpan;
    last = first - 1;
  }
}

void StrokeStatsHelper::refineRuns(Context& ctx, const Frozen& frozen) {
  const auto nextStart = [&](u32 from) {
    return u32(std::find(groupStartMarks_.begin() + from, groupStartMarks_.end(), 1) - groupStartMarks_.begin());
  };
  for (u32 run = 0, first = nextStart(0); first < keptInk_.count(); run++) {
    // The end is looked up before the run is split. Marks that refineRun adds inside it are then
    // neither visited nor counted, and `run` keeps matching groupCount.
    const u32 end = nextStart(first + 1);
    if (run >= frozen.groupCount) refineRun(ctx, first, end);
    first = end;
  }
}

/// Splits wherever the halves lie apart, and once where they overlap least if that is little enough.
void StrokeStatsHelper::refineRun(Context& ctx, u32 first, u32 end) {
  f32 leastOverlap = std::numeric_limits<f32>::max();
  u32 leastAt = first;
  for (u32 split = first + 1; split < end; split++) {
    const std::span<const Point<f32>> head = keptPoints(first, split);
    const Box headBox = boundsOfPointsF32(head), tailBox = boundsOfPointsF32(keptPoints(split, end));
    const f32 headMin = horizontal_ ? headBox.minX : headBox.minY;
    // Only the head gets the softened edge, so a tail stroke that sweeps below the following ink
    // does not hide a gap.
    const f32 headMax = softenedEdge(ctx, head, headBox, tailBox, horizontal_);
    const f32 tailMin = horizontal_ ? tailBox.minX : tailBox.minY, tailMax = horizontal_ ? tailBox.maxX : tailBox.maxY;
    // Positive when the two lie apart, whichever comes first: a head of 0 to 40 and a tail of 50
    // to 90 give -90 * -10. A head reaching 60 gives a negative product and an overlap of 10.
    if ((headMin - tailMax) * (headMax - tailMin) > 0) {
      groupStartMarks_[split] = 1;
    } else if (const f32 overlap = std::min(tailMax - headMin, headMax - tailMin); overlap < leastOverlap) {
      leastOverlap = overlap;
      leastAt = split;
    }
  }
  // For a scale of 100, an overlap of 10 is split if the factor is above 0.1. A run of one stroke
  // has no split to try and keeps the largest f32 here.
  if (leastOverlap < splitFactor_ * scale_) groupStartMarks_[leastAt] = 1;
}

bool StrokeStatsHelper::numberGroups(Context& ctx) {
  // This also runs when no stroke is kept; each stroke is then a group of its own.
  return listGroupStarts(
      ctx, shapeSet_.describedSequenceCount(), groupStartMarks_, [&](u32 stroke) { return isKept(stroke); },
      groupStarts_);
}

}  // namespace tavorine
