/*
 * Collects sums for each stroke as it arrives and searches for the cheapest split into lines when
 * asked. `trackStroke` stores a box and moments of y and counts vertical runs;
 * `segmentTrackedLines` guesses heights from those runs, matches them to slots and lets each slot
 * catch up with the strokes that it has not seen. The links of the cheapest slot are then followed
 * back to give the breaks. Room must be reserved before a stroke is tracked, as its record is
 * appended without a check.
 */
#include "classifiers/segment/line_breaks.h"

#include "core/maths/numbers.h"
#include "engines/plane.h"

namespace tavorine {

// ---- strokes ----

void StrokeStatsTracker::trackStroke(Context& ctx, std::span<const Point<f32>> stroke) {
  if (records_.empty()) origin_ = stroke[0];
  const auto pointAt = [&](size_t i) { return Point<f32>{stroke[i].x - origin_.x, stroke[i].y - origin_.y}; };
  Point<f32> last = pointAt(0);
  Box box = {last.x, last.y, last.x, last.y};
  Masses masses = {};
  f32 lastTurn = last.y, lastFall = 0;
  for (size_t i = 1; i < stroke.size(); i++) {
    const Point<f32> point = pointAt(i);
    unionBox(box, {point.x, point.y, point.x, point.y});
    const f32 length = f32((PlaneVector::of(point) - PlaneVector::of(last)).length(ctx)), fall = point.y - last.y;
    masses.mass += length;
    // These are the integrals of y and of y squared along a straight step. Going straight from 0
    // to 3 gives 3 * 3 / 2 = 4.5 and 3 * 9 / 3 = 9.
    masses.firstMoment += length * (last.y + point.y) / 2;
    masses.secondMoment += length * (last.y * last.y + last.y * point.y + point.y * point.y) / 3;
    // A level step ends a run as well: heights 0, 5, 5, 9 give runs of 5 and 4. `exchange` hands
    // over the old turn while the new one is stored.
    if ((lastFall > 0 && fall <= 0) || (lastFall < 0 && fall >= 0)) countRun(std::exchange(lastTurn, last.y) - last.y);
    lastFall = fall;
    last = point;
  }
  // Closes the run that is still open. Even a dot counts one, of length 0, so there are at least
  // as many runs as strokes.
  countRun(lastTurn - last.y);
  // The last point weighs a unit, so that a dot has a mass too.
  records_.appendReserved({box, {masses.mass + 1, masses.firstMoment + last.y, masses.secondMoment + last.y * last.y}});
}

void StrokeStatsTracker::countRun(f32 run) {
  runCount_++;
  runSum_ += std::abs(run);
  runSquareSum_ += run * run;
}

void StrokeStatsTracker::clear() {
  records_.clear();
  runCount_ = 0;
  runSum_ = runSquareSum_ = 0;
  // The records start again from 0, so a slot that kept its height would go on with links to
  // strokes that are gone.
  for (LineHypothesisSlot& slot : slots_) slot.restart(-1);
}

// ---- one line ----

bool StrokeStatsTracker::LineRunEntry::addToCover(Context& ctx, Interval added) {
  // Finds the intervals that meet the new one, shared ends included, and replaces them by their
  // union. Adding 1 to 5 to the cover 0 to 2 and 5 to 7 leaves 0 to 7.
  u32 first = 0;
  while (first < cover.count() && cover[first].high < added.low) first++;
  u32 end = first;
  while (end < cover.count() && cover[end].low <= added.high) end++;
  if (first == end) return cover.insert(ctx, first, added);
  cover[first] = {std::min(added.low, cover[first].low), std::max(added.high, cover[end - 1].high)};
  cover.remove(first + 1, end - first - 1);
  return true;
}

/// Going back costs little for a short stroke: dots and bars are added late.
void StrokeStatsTracker::LineRunEntry::extend(const StrokeStatsRecord& stroke, f32 height) {
  constexpr f32 ForwardCost = 0.12f, BackwardCost = 0.1f;
  const f32 gap = stroke.box.minX - rightEdge;
  // At height 20 going back by 50 costs 0.1 * 50 * 0.125 = 0.625 for a dot of mass 1, but the full
  // 5 once the mass reaches 36.
  penalty +=
      gap > 0 ? ForwardCost * gap : BackwardCost * -gap * std::min(1.0f, 0.5f * stroke.masses.mass / height + 0.1f);
  rightEdge = std::max(rightEdge, stroke.box.maxX);
  masses.mass += stroke.masses.mass;
  masses.firstMoment += stroke.masses.firstMoment;
  masses.secondMoment += stroke.masses.secondMoment;
}

f32 StrokeStatsTracker::LineRunEntry::lineRunCost(f32 height) const {
  constexpr f32 SpreadWeight = 2.2f, UsualSpread = 0.25f;
  f32 untouched = 0;
  for (u32 i = 1; i < cover.count(); i++) untouched += cover[i].low - cover[i - 1].high;
  const f64 mass = masses.mass, first = masses.firstMoment, second = masses.secondMoment;
  // Second moment over mass, less the squared mean, computed in f64 because the two products can
  // be nearly equal. The mass is not 0, since each stroke brings at least 1.
  const f32 variance = f32((mass * second - first * first) / (mass * mass));
  // The spread costs nothing when the standard deviation is half the height: at height 20 a
  // variance of 100 gives 5, which is a quarter of 20. `costBefore` makes this the cost of the
  // whole split, not of one line.
  return height + costBefore + penalty + untouched + SpreadWeight * std::abs(variance / height - UsualSpread * height);
}

// ---- one height ----

void StrokeStatsTracker::LineHypothesisSlot::restart(f32 newHeight) {
  height = newHeight;
  bestCost = 0;
  // Without links the slot begins again at stroke 0. The lines need no clearing, because each is
  // filled afresh when its first stroke comes.
  backLinks.clear();
}

bool StrokeStatsTracker::LineHypothesisSlot::takeStroke(Context& ctx, const StrokeStatsRecord& stroke) {
  constexpr f32 TallestLine = 12;  // in heights
  const u32 index = backLinks.count();
  const Interval band = {stroke.box.minY, stroke.box.maxY};
  // Takes the place of the line that began 101 strokes earlier, which the loop below no longer
  // reaches.
  LineRunEntry& opened = lines[index % LongestLine];
  opened.penalty = 0;
  opened.rightEdge = stroke.box.maxX;
  // Must be read before `bestCost` is overwritten: it is still the cost of the best split that
  // ends just before this stroke.
  opened.costBefore = bestCost;
  opened.masses = stroke.masses;
  if (!opened.cover.assign(ctx, 1, band) || !backLinks.append(ctx, index)) return false;
  bestCost = opened.lineRunCost(height);

  for (u32 first = index - std::min(index, LongestLine - 1); first < index; first++) {
    LineRunEntry& line = lines[first % LongestLine];
    if (!line.addToCover(ctx, band)) return false;
    // A cover does not shrink, so a line that is too tall stays so. Its other sums can go stale,
    // as its cost will not be asked for again.
    if (line.cover.last().high - line.cover[0].low > TallestLine * height) continue;
    line.extend(stroke, height);
    if (const f32 cost = line.lineRunCost(height); cost < bestCost) {
      bestCost = cost;
      backLinks.last() = first;
    }
  }
  return true;
}

// ---- all heights ----

u32 StrokeStatsTracker::guessHeights(Context& ctx, f32 (&heights)[GuessCount]) const {
  constexpr f64 FinestStep = 0.75, StepFactor = 1.6;
  const f64 runs = runCount_, sum = runSum_, mean = sum / runs;
  const f64 deviation = ctx.maths->hostSqrt(std::max((runs * f64(runSquareSum_) - sum * sum) / (runs * runs), 0.0));
  // The more the runs vary against their mean, the coarser the step. A mean of 20 and a deviation
  // of 5 give a step of 0.75 and the heights 15, 17.25, 18.75, 21, 23.25 and 24.75.
  const f64 step = FinestStep * std::max(roundTo<i32>(StepFactor * deviation / mean / FinestStep), 1);
  constexpr u32 Last = GuessCount - 1;
  u32 count = 0;
  for (u32 k = 0; k <= Last; k++) {
    const f64 exact = ((mean + deviation) * k + (mean - deviation) * (Last - k)) / Last;
    const f32 height = std::max(f32(roundTo<i32>(exact / step) * step), 1.0f);
    // The guesses ascend, so comparing with the last one is enough to drop duplicates.
    if (count == 0 || height != heights[count - 1]) heights[count++] = height;
  }
  return count;
}

/// A height keeps the slot that it has; the others take what is left, from the end.
void StrokeStatsTracker::assignSlots(std::span<const f32> heights, LineHypothesisSlot* (&assigned)[GuessCount]) {
  // All matches are made before any slot is given away; otherwise a new height could wipe the
  // progress of one that is still wanted. Heights are at least 1, so a free slot, at -1, matches
  // none.
  for (size_t i = 0; i < heights.size(); i++) {
    LineHypothesisSlot* same = std::ranges::find(slots_, heights[i], &LineHypothesisSlot::height);
    if (same != std::end(slots_)) assigned[i] = same;
  }
  LineHypothesisSlot* free = &slots_[GuessCount - 1];
  for (size_t i = heights.size(); i-- > 0;) {
    if (assigned[i]) continue;
    while (std::ranges::count(assigned, free) != 0) free--;
    assigned[i] = free;
    free->restart(heights[i]);
  }
}

bool StrokeStatsTracker::segmentTrackedLines(Context& ctx, Array<u32>& breaks) {
  if (records_.count() < 2) return true;
  f32 heights[GuessCount];
  LineHypothesisSlot* assigned[GuessCount] = {};
  const u32 count = guessHeights(ctx, heights);
  assignSlots({heights, count}, assigned);

  const LineHypothesisSlot* best = nullptr;
  for (u32 i = count; i-- > 0;) {
    LineHypothesisSlot& slot = *assigned[i];
    // A slot that kept its height takes just the new strokes, while a restarted one runs through
    // all of them.
    while (slot.backLinks.count() < records_.count()) {
      if (slot.takeStroke(ctx, records_[slot.backLinks.count()])) continue;
      slot.restart(-1);  // only some of its lines have the stroke
      return false;
    }
    // Heights are tried from the tallest down, and the strict comparison leaves a tie with the
    // taller.
    if (slot.bestCost < (best ? best->bestCost : std::numeric_limits<f32>::max())) best = &slot;
  }

  const u32 before = breaks.count();
  // A line that begins at `first` follows one that ends at `first - 1`, whose link tells where
  // that began. Links 0, 0, 2, 2, 4 give 4, then 2, and stop at 0; the part appended here is then
  // reversed.
  for (u32 first = best ? best->backLinks.last() : 0; first > 0; first = best->backLinks[first - 1]) {
    if (!breaks.append(ctx, first)) return false;
  }
  std::reverse(breaks.begin() + before, breaks.end());
  return true;
}

}  // namespace tavorine
