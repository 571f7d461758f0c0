/*
 * Brings strokes to a wanted number of groups by joining across the smallest gaps when there are
 * too many, or by cutting at the sharpest bends when there are too few. Both choices go through a
 * short list sorted by rising rank, which form reads while it copies the points. Five strokes for
 * three groups need two joins and no cut; two strokes for four groups need two cuts.
 */
#include "engines/shapes/stroke_groups.h"

#include "engines/shapes/line_fit.h"

namespace tavorine {

bool StrokeGroups::Shortlist::reset(Context& ctx, u32 capacity) {
  entries_.clear();
  capacity_ = capacity;
  // One more than the capacity, because offer inserts before it truncates.
  return entries_.reserve(ctx, u64(capacity) + 1);
}

u32 StrokeGroups::Shortlist::indexOf(u32 id) const {
  return u32(std::ranges::find(entries_, id, &Entry::id) - entries_.begin());
}

/// An id that is offered again keeps its lower rank.
void StrokeGroups::Shortlist::offer(u32 id, f64 rank) {
  if (const u32 known = indexOf(id); known < entries_.count()) {
    if (rank >= entries_[known].rank) return;
    entries_.remove(known);
  }
  // Goes behind entries of equal rank, so in a full list the one offered earlier stays.
  entries_.insertReserved(u32(std::ranges::upper_bound(entries_, rank, {}, &Entry::rank) - entries_.begin()),
                          {id, rank});
  entries_.truncate(capacity_);
}

bool StrokeGroups::findJoins(Context& ctx, const PointSequenceList& ink, u32 count) {
  if (!joins_.reset(ctx, count)) return false;
  for (u32 i = 1; count > 0 && i < ink.count(); i++) {
    joins_.offer(i,
                 (PlaneVector::of(ink.sequence(i).front()) - PlaneVector::of(ink.sequence(i - 1).back())).length(ctx));
  }
  return true;
}

bool StrokeGroups::findCuts(Context& ctx, const PointSequenceList& ink, u32 count) {
  // The stretches waiting at one time never overlap and each has at least one point, so there
  // cannot be more of them than points.
  if (!cuts_.reset(ctx, count) || !pending_.reserve(ctx, ink.points.count())) return false;
  for (u32 i = 0; count > 0 && i < ink.count(); i++) offerCuts(ink, {ink.startOf(i), u32(ink.sequence(i).size())});
  return true;
}

/// Offers the point that is farthest from the chord, then does the same before it and from it on. A straight stretch
/// offers its middle.
void StrokeGroups::offerCuts(const PointSequenceList& ink, Stretch stroke) {
  pending_.appendReserved(stroke);
  while (!pending_.empty()) {
    const auto [first, count] = pending_.last();
    pending_.truncate(pending_.count() - 1);
    if (count < 3) continue;
    const PointRun run = ink.points.all().subspan(first, count);
    const LineSection chord{PlaneVector::of(run.front()), PlaneVector::of(run.back())};
    u32 farthest = 1;
    f64 greatest = 0;
    for (u32 i = 1; i + 1 < count; i++) {
      const f64 distance = chord.squaredDistanceTo(PlaneVector::of(run[i]));
      if (distance > greatest) {
        greatest = distance;
        farthest = i;
      }
    }
    // Ranks are negated so that the greatest bend comes first. A straight stretch is offered at
    // its middle but split after its first point, so an id can return: a straight stroke of ten
    // points offers 5, and its rest from point 1 offers 5 again.
    cuts_.offer(first + (greatest == 0 ? count / 2 : farthest), -greatest);
    pending_.appendReserved({first + farthest, count - farthest});
    pending_.appendReserved({first, farthest});
  }
}

void StrokeGroups::openGroup() {
  // A group points into points_ and grows in place, so that array must not move while groups are
  // formed; form reserves it in full.
  groups_.appendReserved({points_.end(), 0});
}

void StrokeGroups::addPoint(Point<i16> point) {
  PointRun& group = groups_.last();
  if (!group.empty() && group.back() == point) return;
  points_.appendReserved(point);
  group = {group.data(), group.size() + 1};
}

bool StrokeGroups::form(Context& ctx, const PointSequenceList& ink, u32 groupCount) {
  groups_.clear();
  points_.clear();
  const u32 common = std::min(ink.count(), groupCount);
  // The extra room is for cut points, each of which may be stored twice: as the end of one group
  // and the start of the next.
  if (!groups_.reserve(ctx, groupCount) || !points_.reserve(ctx, u64(ink.points.count()) + groupCount) ||
      !findJoins(ctx, ink, ink.count() - common) || !findCuts(ctx, ink, groupCount - common)) {
    return false;
  }
  for (u32 stroke = 0; stroke < ink.count(); stroke++) {
    // Stroke 0 is never offered as a join, so a group is open before the first point is added.
    if (!joins_.has(stroke)) openGroup();
    for (u32 i = ink.startOf(stroke); i < ink.ends[stroke]; i++) {
      addPoint(ink.points[i]);
      if (!cuts_.has(i)) continue;
      openGroup();
      addPoint(ink.points[i]);
    }
  }
  // Strokes of fewer than three points offer no cuts, so fewer groups than wanted may have been
  // opened.
  groups_.resizeReserved(groupCount);
  return true;
}

}  // namespace tavorine
