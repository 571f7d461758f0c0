#include "ink/analysis/group_plan.h"

#include <functional>

#include "ink/lines/line_spread.h"

namespace tavorine {

namespace {

constexpr f64 Unplanned = 1000000;
constexpr f64 MostCostAmongMarks = 2;
constexpr f64 ReachBefore = 0.13, ReachBehind = 0.12;  ///< of a mark's size
constexpr f64 CoverTarget = 0.5, CoverWeight = 0.05;
constexpr f64 MostCoverCost = CoverTarget * CoverWeight;  ///< of a stroke; the least is as far below 0
constexpr f64 Rounding = 1e-6;                            ///< by which a bound may miss the cost
constexpr f64 CorrectionRise = 0.6, RiseWeight = 0.33, OffsetWeight = 0.052;  ///< the rise is in scales
constexpr f64 ClearGap = 1.9, GapWeight = 0.007;                              ///< and so is the gap

bool isDetected(const StrokeRecord& record) {
  return record.score < MarkCostLimit;
}
/// When it was written next to one that is detected.
bool mayBeMark(const StrokeRecord& record) {
  return !(record.score > MostCostAmongMarks);
}

}  // namespace

struct GroupPlan::InkSum {
  void add(const StrokeRecord& record) {
    unionBox(box, record.box);
    addMoments(moments, record.moments);
  }
  Box box = EmptyBox;
  Moments moments = {};
};

bool GroupPlan::make(Context& ctx, std::span<const StrokeRecord> row, const GroupRules& rules) {
  row_ = row;
  rules_ = rules;
  const u32 count = u32(row.size());
  if (std::ranges::none_of(row, isDetected)) return plan_.assign(ctx, count, {0, 0});
  if (!plan_.resize(ctx, count) || !room_.resize(ctx, count) || !leastCover_.resize(ctx, u64(count) + 1) ||
      !order_.reserve(ctx, count) || !reach_.reserve(ctx, count)) {
    return false;
  }
  findNeighbours();
  findLeastCover();
  for (u32 last = 0; last < count; last++) {
    plan_[last] = {Unplanned, last};
    if (isCutAfter(last)) planGroupsUpTo(last);
  }
  return true;
}

/// A line may be cut anywhere; what the host has called a character or a word stays whole.
bool GroupPlan::isCutAfter(u32 record) const {
  return record + 1 == row_.size() || row_[record].groupClass == InkGroupClass::Line ||
         row_[record + 1].segmentNumber != row_[record].segmentNumber;
}

void GroupPlan::findNeighbours() {
  Box before = EmptyBox, after = EmptyBox;
  for (size_t i = 0, back = row_.size() - 1; i < row_.size(); i++, back--) {
    room_[i].lo = along(before).hi;
    room_[back].hi = along(after).lo;
    unionBox(before, row_[i].box);
    unionBox(after, row_[back].box);
  }
}

/// No stroke is covered by more than by all that may be marks.
void GroupPlan::findLeastCover() {
  reach_.clear();
  for (const StrokeRecord& record : row_) {
    if (mayBeMark(record)) addReachOf(record);
  }
  leastCover_[0] = 0;
  for (u32 i = 0; i < row_.size(); i++) leastCover_[i + 1] = leastCover_[i] + coverCost(row_[i]);
}

/// Of equal costs the longer group stays.
void GroupPlan::planGroupsUpTo(u32 last) {
  PlannedGroup& best = plan_[last];
  order_.clear();
  bool holdsMark = false;
  for (u32 start = last + 1; start-- > 0;) {
    const StrokeRecord& added = row_[start];
    const auto place =
        std::ranges::upper_bound(order_, added.orderKey, std::ranges::greater(), &StrokeRecord::orderKey);
    order_.insertReserved(u32(place - order_.begin()), &added);
    holdsMark |= isDetected(added);
    if (start > 0 && !isCutAfter(start - 1)) continue;
    const f64 costBefore = start > 0 ? plan_[start - 1].cost : 0;
    PlannedGroup group = {0, start};
    if (holdsMark && start < last) group = searchMarks(start, last, best.cost - costBefore);
    group.cost += costBefore;
    if (group.cost <= best.cost) best = group;
  }
}

/// Tries the ranges from the last stroke back. No detected stroke may be left over for the correction. Marks that cost
/// more than `limit` need not be found.
PlannedGroup GroupPlan::searchMarks(u32 start, u32 last, f64 limit) {
  PlannedGroup best = {0, start};
  for (u32 lastMark = 0; lastMark + 1 < order_.count(); lastMark++) {
    if (mayBeMark(*order_[lastMark])) searchMarksUpTo(lastMark, last, limit, best);
    if (isDetected(*order_[lastMark]) || !(rules_.correctionTolerance > 0)) break;
  }
  return best;
}

/// In `order_` the marks [lastMark, marksEnd) stand between the correction and what is struck. Bounds rule most ranges
/// out before the cover of each stroke is measured.
void GroupPlan::searchMarksUpTo(u32 lastMark, u32 last, f64 limit, PlannedGroup& best) {
  const u32 start = best.start, count = order_.count();
  const auto forEachRange = [&](auto visit) {
    f64 markCost = 0;
    for (u32 i = lastMark; i < count && mayBeMark(*order_[i]); i++) {
      markCost += order_[i]->score - MarkCostLimit;
      visit(i + 1, markCost);
    }
  };
  const f64 leastCover = leastCover_[last + 1] - leastCover_[start];
  const auto leastCost = [&](u32 marksEnd, f64 markCost) {
    return markCost + std::max(-MostCoverCost * (count - marksEnd), leastCover - MostCoverCost * marksEnd);
  };
  // Correction and neighbours cost the same for all these ranges. Besides that, one of them costs `reachable` at most.
  f64 least = Unplanned, reachable = Unplanned;
  forEachRange([&](u32 marksEnd, f64 markCost) {
    least = std::min(least, leastCost(marksEnd, markCost));
    reachable = std::min(reachable, markCost + MostCoverCost * (count - marksEnd));
  });
  limit = std::min(limit, best.cost) + Rounding;
  if (least > limit) return;

  InkSum correction, struck;  // the latter with its marks
  for (u32 i = 0; i < lastMark; i++) correction.add(*order_[i]);
  for (u32 i = lastMark; i < count; i++) struck.add(*order_[i]);
  const auto addOtherCosts = [&](f64& cost) {
    addCorrectionCosts(cost, lastMark, struck, correction);
    addNeighbourCosts(cost, start, last, along(struck.box));
  };
  f64 otherCosts = 0;
  addOtherCosts(otherCosts);
  const f64 worthwhile = std::min(reachable + Rounding, limit - otherCosts);

  u32 reachEnd = lastMark;
  reach_.clear();
  forEachRange([&](u32 marksEnd, f64 markCost) {
    if (leastCost(marksEnd, markCost) > worthwhile) return;
    f64 cost = markCost;
    if (marksEnd < count) {
      while (reachEnd < marksEnd) addReachOf(*order_[reachEnd++]);
      for (u32 i = marksEnd; i < count; i++) cost += coverCost(*order_[i]);
    }
    addOtherCosts(cost);
    if (cost < best.cost && std::isfinite(cost)) {
      best = {cost, start, order_[marksEnd - 1]->orderKey, order_[lastMark]->orderKey};
    }
  });
}

void GroupPlan::addReachOf(const StrokeRecord& mark) {
  const Interval own = along(mark.box);
  const f64 size = (f64(own.hi - own.lo) + 3 * rules_.scale) * 0.25;
  Span added = {f64(own.lo) - size * ReachBefore * rules_.reach, f64(own.hi) + size * ReachBehind * rules_.reach};
  u32 first = 0;
  while (first < reach_.count() && reach_[first].hi < added.lo) first++;
  u32 end = first;
  for (; end < reach_.count() && reach_[end].lo <= added.hi; end++) {
    added = {std::min(added.lo, reach_[end].lo), std::max(added.hi, reach_[end].hi)};
  }
  reach_.remove(first, end - first);
  reach_.insertReserved(first, added);
}

/// Of a stroke under the marks.
f64 GroupPlan::coverCost(const StrokeRecord& record) const {
  return (CoverTarget - shareInReach(record)) * CoverWeight;
}

f64 GroupPlan::shareInReach(const StrokeRecord& record) const {
  const Span own = {along(record.box).lo, along(record.box).hi};
  if (!(own.hi > own.lo)) return std::ranges::any_of(reach_, [&](Span s) { return s.lo <= own.lo && own.hi <= s.hi; });
  f64 covered = 0;
  for (const Span& span : reach_) covered += std::max(0.0, std::min(span.hi, own.hi) - std::max(span.lo, own.lo));
  return covered / (own.hi - own.lo);
}

void GroupPlan::addCorrectionCosts(f64& cost, u32 corrections, const InkSum& struck, const InkSum& correction) const {
  if (corrections == 0) return;
  const auto tooLow = [&](const Moments& moments) {
    const f64 rise = (centreAcross(moments) - centreAcross(struck.moments)) / rules_.scale + CorrectionRise;
    return rise > 0 ? squared(rise * RiseWeight) : 0;
  };
  for (u32 i = 0; i < corrections; i++) cost += tooLow(order_[i]->moments);
  cost += tooLow(correction.moments) * corrections / rules_.correctionTolerance;
  const f64 offset = (f64(along(struck.box).lo) - f64(along(correction.box).lo)) * OffsetWeight / rules_.scale;
  cost += squared(offset) * order_.count() / rules_.correctionTolerance;
}

void GroupPlan::addNeighbourCosts(f64& cost, u32 start, u32 last, Interval struck) const {
  const auto addGap = [&](f64 from, f64 to) {
    const f64 lack = (to - from) / rules_.scale - ClearGap;
    if (lack < 0) cost += squared(lack) * (f64(struck.hi) - f64(struck.lo)) / rules_.scale * GapWeight * rules_.reach;
  };
  if (start > 0) addGap(room_[start].lo, struck.lo);
  if (last + 1 < row_.size()) addGap(struck.hi, room_[last].hi);
}

}  // namespace tavorine
