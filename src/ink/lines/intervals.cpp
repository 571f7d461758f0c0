/*
 * Keeps the sum of the gaps along an axis current as strokes arrive, so that `gapSum` takes
 * constant time; both `add` methods rely on room reserved beforehand.
 */
#include "ink/lines/intervals.h"

namespace tavorine {

void IntervalList::add(Interval added) {
  const auto placeAfter = [&](auto liesBefore) {
    return u32(std::partition_point(intervals_.begin(), intervals_.end(), liesBefore) - intervals_.begin());
  };
  // Intervals from `first` up to `end` touch the new one: 10.5..20 fuses with 0..10, since 10 is
  // not below 9.5.
  const u32 first = placeAfter([&](Interval other) { return other.hi < added.lo - 1; });
  const u32 end = placeAfter([&](Interval other) { return other.lo <= added.hi + 1; });
  if (first >= end) {
    intervals_.insertReserved(first, added);
  } else {
    added = {std::min(intervals_[first].lo, added.lo), std::max(intervals_[end - 1].hi, added.hi)};
    for (u32 i = first; i < end; i++) covered_ -= f64(intervals_[i].hi) - f64(intervals_[i].lo);
    intervals_[first] = added;
    intervals_.remove(first + 1, end - first - 1);
  }
  covered_ += f64(added.hi) - f64(added.lo);
}

void OrderGaps::add(Interval added) {
  while (!gaps_.empty() && gaps_.last().lo >= added.lo) gaps_.truncate(gaps_.count() - 1);
  // After 0..10, 20..30 and 40..50, adding 15..18 drops the gap 30..40 and trims 10..20 to 10..15,
  // which leaves a sum of 5.
  if (!gaps_.empty()) gaps_.last().hi = std::min(gaps_.last().hi, added.lo);
  if (started_ && added.lo > highest_) gaps_.appendReserved({highest_, added.lo, gapSum()});
  highest_ = started_ ? std::max(highest_, added.hi) : added.hi;
  started_ = true;
}

}  // namespace tavorine
