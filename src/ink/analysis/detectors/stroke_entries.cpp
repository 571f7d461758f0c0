/*
 * Keeps one entry for each appended stroke, with its bounds, moments, thinness and its slice of a
 * shared list of links to the earlier strokes it crosses. Crossings are counted once, on
 * appending; linkedCrossings later only filters and sums those links. The positions given to the
 * selecting methods are indexes into the entries, not stroke numbers. An inactive detector records
 * nothing, yet appending to it succeeds.
 */
#include "ink/analysis/detectors/stroke_entries.h"

#include "ink/analysis/detectors/crossings.h"

namespace tavorine {

namespace {

bool holdsNothing(const Box& box) {
  return box.minX > box.maxX || box.minY > box.maxY;
}

/// The smaller eigenvalue of the covariance.
f64 thinnessOf(const Moments& moments) {
  if (moments.n == 0) return 0;
  const InkScatter s(moments);
  // InkScatter holds the covariance times n², hence the division by n² beside the 2 of the
  // eigenvalue formula. With n = 2, xx = 16, yy = 4 and xy = 0 this is (20 - 12) / 8 = 1.
  return ((s.xx + s.yy) - std::sqrt(squared(s.xx - s.yy) + 4 * squared(s.xy))) / (2 * squared(moments.n));
}

}  // namespace

void StrokeEntryDetector::clearStrokes(Context&) {
  entries_.clear();
  links_.clear();
  ink_ = nullptr;
}

bool StrokeEntryDetector::appendStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
  if (!isActive()) return true;
  const StrokePoints points = ink->sequence(stroke);
  StrokeEntry entry = {.stroke = stroke, .box = boundsOfPointsF32(points), .firstLink = links_.count()};
  // Room for the entry is taken first, so nothing can fail once its links are in place. The entry
  // joins the list only after linking, so a stroke is not tried against itself.
  if (!entries_.reserve(ctx, u64(entries_.count()) + 1) || !linkCrossings(ctx, *ink, entry)) {
    links_.truncate(entry.firstLink);
    return false;
  }
  entry.endLink = links_.count();
  entry.moments = strokeMoments(points, StepMass::AlongTheStep);
  entry.thinness = thinnessOf(entry.moments);
  entries_.appendReserved(entry);
  ink_ = ink;
  return true;
}

bool StrokeEntryDetector::linkCrossings(Context& ctx, const WideSequenceList& ink, const StrokeEntry& added) {
  for (u32 earlier = 0; earlier < entries_.count(); earlier++) {
    Box common = entries_[earlier].box;
    intersectBox(common, added.box);
    if (holdsNothing(common)) continue;
    const u32 crossings = countCrossings(ink.sequence(added.stroke), ink.sequence(entries_[earlier].stroke));
    if (crossings > 0 && !links_.append(ctx, {earlier, crossings})) return false;
  }
  return true;
}

void StrokeEntryDetector::clearSelection(Context&) {
  if (!isActive()) return;
  for (StrokeEntry& entry : entries_) entry.selected = false;
  selection_ = {};
}

void StrokeEntryDetector::selectStrokes(Context&, u32 first, u32 last, u8 horizontal) {
  horizontal_ = horizontal != 0;
  if (!isActive()) return;
  for (u32 position = first; position <= last; position++) {
    entries_[position].selected = true;
    addMoments(selection_, entries_[position].moments);
  }
}

void StrokeEntryDetector::setStrokeValue(Context&, u32 position, f32 value) {
  if (isActive()) entries_[position].outsideValue = value;
}

CrossedStrokes StrokeEntryDetector::linkedCrossings(const StrokeEntry& entry, u32 excluded) const {
  CrossedStrokes crossed;
  for (const CrossingLink& link : linksOf(entry)) {
    const StrokeEntry& other = entries_[link.earlier];
    if (!other.selected || link.earlier == excluded) continue;
    crossed.crossings += link.crossings;
    unionBox(crossed.box, other.box);
    addMoments(crossed.moments, other.moments);
  }
  return crossed;
}

// Needs at least one box. Stretches of 0 to 10 and 5 to 10 share 5 of 10, which gives (1 - 0.5)² =
// 0.25. Boxes that lie apart across the writing give 1 too, however well they match along it.
f64 StrokeEntryDetector::coverTerm(std::initializer_list<Box> boxes) const {
  Box common = *boxes.begin(), all = common;
  for (const Box& box : boxes) {
    intersectBox(common, box);
    unionBox(all, box);
  }
  if (holdsNothing(common)) return 1;
  const f64 extent = along(all).hi - along(all).lo;
  return extent > 0 ? squared(1 - f64(along(common).hi - along(common).lo) / extent) : 0;
}

}  // namespace tavorine
