/*
 * Finds for each group the score below which its hypotheses are kept. Scores are added once
 * `prepare` has reserved the room; `findThresholds` then measures their range and halves it until
 * the count fits, and `admits` or `keepAdmitted` applies the outcome. Where groups have shares,
 * their floors and caps are found first, because the common threshold is counted with them in
 * force. Thresholds found earlier serve as first guesses for the next search.
 */
#include "decoders/lexical/beam.h"

#include <algorithm>
#include <numeric>

namespace tavorine {

// `add` appends without a check, so `capacity` must cover all the scores held at one time.
bool Beam::prepare(Context& ctx, std::span<const SearchGroup> groups, u32 capacity) {
  if (!scores_.reserve(ctx, capacity) || !groupOf_.reserve(ctx, capacity) || !groups_.resize(ctx, groups.size()) ||
      !thresholds_.resize(ctx, groups.size())) {
    return false;
  }
  hasShares_ = false;
  for (u32 i = 0; i < groups.size(); i++) {
    groups_[i] = {.minShare = groups[i].minShare, .maxShare = groups[i].maxShare};
    hasShares_ |= groups[i].minShare > 0 || groups[i].maxShare < 1;
  }
  return true;
}

void Beam::release() {
  scores_.release();
  groupOf_.release();
}

void Beam::beginPosition() {
  beginWordEnds();
  for (Group& group : groups_) {
    group.floor = CostLowest;
    group.cap = CostImpossible;
  }
  threshold_ = CostImpossible;
}

void Beam::beginWordEnds() {
  beginAgain();
  // The previous threshold no longer guides the search, which starts in the middle of the range,
  // and the range ends at the worst score itself, even if that is below 0.
  threshold_ = leastWorst_ = CostLowest;
}

void Beam::beginAgain() {
  scores_.resizeForOverwriteReserved(0);
  groupOf_.resizeForOverwriteReserved(0);
  leastWorst_ = 0;
}

// `indices` needs room for all scores, not just for `most`: a rejected index is written too and
// then overwritten by the next, and the cut comes after the loop. The cut keeps those added first,
// not the cheapest.
u32 Beam::keepAdmitted(u32 most, std::span<u32> indices) {
  // Without a branch, which would be guessed wrong every other time.
  u32 kept = 0;
  for (u32 i = 0, count = scores_.count(); i < count; i++) {
    indices[kept] = i;
    kept += admits(scores_[i], groupOf_[i]);
  }
  kept = std::min(kept, most);
  // Copying in place works because the indices ascend, so none is below the place it is copied to.
  for (u32 i = 0; i < kept; i++) scores_[i] = scores_[indices[i]];
  for (u32 i = 0; i < kept; i++) groupOf_[i] = groupOf_[indices[i]];
  scores_.resizeForOverwriteReserved(kept);
  groupOf_.resizeForOverwriteReserved(kept);
  leastWorst_ = 0;
  return kept;
}

// Scores 10, 20, 30, 40, 50 with least 2 and most 3, and no usable previous threshold: the first
// guess is 30, which has 2 below it. That is not more than the least, so `low` becomes 30, and the
// next guess, 40, has 3 below it and fits.
template <class CountBelow>
Cost Beam::findThreshold(Range range, Cost previous, i32 least, i32 most, const CountBelow& countBelow) {
  Cost low = range.best, high = range.worst;
  Cost threshold = low <= previous && previous <= high ? previous : std::midpoint(low, high);
  for (;;) {
    const i32 count = countBelow(threshold);
    const bool fits = count == most || (count > least && count < most);
    // With less than 2 between the ends the middle would be `low` again, and the halving would not
    // end.
    if (fits || i64(high) - low < 2) {
      // However many have the best score, some of them stay.
      if (count > most) return std::max(low, range.best + 1);
      return count == 0 ? low + 1 : threshold;
    }
    (count > most ? high : low) = threshold;
    threshold = std::midpoint(low, high);
  }
}

/// Of all scores, and where shares count of each group's.
Beam::Range Beam::measure() {
  const Range none = {CostImpossible, leastWorst_, 0};
  const auto widen = [](Range& range, Cost score) {
    range = {std::min(range.best, score), std::max(range.worst, score), range.count + 1};
  };
  Range all = none;
  for (Cost score : scores_) widen(all, score);
  if (!hasShares_) return all;
  for (Group& group : groups_) group.range = none;
  for (u32 i = 0; i < scores_.count(); i++) widen(groups_[groupOf_[i]].range, scores_[i]);
  return all;
}

Cost Beam::thresholdOfShare(u32 group, f32 share, Cost previous, i32 least, i32 most) const {
  const auto shareOf = [&](i32 count) { return truncateTo<i32>(f64(share * f32(count))); };
  const Range& range = groups_[group].range;
  // The whole group fits into its share, so as a floor this admits all of it, and as a cap it
  // limits nothing. A share of 0.25 with `most` 100 is 25 hypotheses.
  if (range.count <= shareOf(most)) return CostImpossible;
  return findThreshold(range, previous, shareOf(least), shareOf(most), [&](Cost threshold) {
    i32 count = 0;
    for (u32 i = 0; i < scores_.count(); i++) count += (groupOf_[i] == group) & (scores_[i] < threshold);
    return count;
  });
}

void Beam::findFloorAndCap(u32 index, i32 least, i32 most) {
  Group& group = groups_[index];
  // Must be read before the floor is replaced. With equal shares and equal starting points a
  // second search would give the same threshold, so it is spared.
  const bool capIsFloor = group.cap == group.floor && group.maxShare == group.minShare;
  group.floor = group.minShare > 0 ? thresholdOfShare(index, group.minShare, group.floor, least, most) : CostLowest;
  group.cap = group.maxShare >= 1 ? CostImpossible
              : capIsFloor        ? group.floor
                                  : thresholdOfShare(index, group.maxShare, group.cap, least, most);
}

void Beam::applyThreshold(Cost threshold) {
  for (u32 i = 0; i < groups_.count(); i++) {
    // The floor wins over the cap. With floor 60 and cap 80, a common threshold of 50 becomes 60,
    // and one of 90 becomes 80.
    thresholds_[i] = std::max(groups_[i].floor, std::min(threshold, groups_[i].cap));
  }
}

void Beam::findThresholds(i32 least, i32 most) {
  if (i32(scores_.count()) <= most) {
    std::ranges::fill(thresholds_, threshold_ = CostImpossible);
    return;
  }
  const Range range = measure();
  for (u32 i = 0; hasShares_ && i < groups_.count(); i++) findFloorAndCap(i, least, most);
  threshold_ = findThreshold(range, threshold_, least, most, [&](Cost threshold) {
    i32 count = 0;
    if (hasShares_) {
      applyThreshold(threshold);
      for (u32 i = 0; i < scores_.count(); i++) count += admits(scores_[i], groupOf_[i]);
    } else {
      for (Cost score : scores_) count += score < threshold;
    }
    return count;
  });
  // The threshold returned need not be the last one tried, so the groups' thresholds are set once
  // more.
  applyThreshold(threshold_);
}

}  // namespace tavorine
