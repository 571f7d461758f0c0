#include "ink/analysis/group_plan.h"

#include "ink/lines/line_spread.h"

namespace tavorine {

namespace {

constexpr f64 Unplanned = 1000000;
constexpr f64 MostCostAmongMarks = 2;
constexpr f64 ReachBefore = 0.13, ReachBehind = 0.12;  ///< of a mark's size
constexpr f64 CoverTarget = 0.5, CoverWeight = 0.05;
constexpr f64 CorrectionRise = 0.6, RiseWeight = 0.33, OffsetWeight = 0.052;  ///< the rise is in scales
constexpr f64 ClearGap = 1.9, GapWeight = 0.007;                              ///< and so is the gap

bool isDetected(const StrokeRecord& record) {
  return record.score < MarkCostLimit;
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
  if (!plan_.resize(ctx, count) || !room_.resize(ctx, count) || !order_.reserve(ctx, count) ||
      !reach_.reserve(ctx, count)) {
    return false;
  }
  findNeighbours();
  for (u32 i = 0; i < count; i++) plan_[i] = {Unplanned, i};
  for (u32 start = 0; start < count; start++) {
    if (start == 0 || isCutAfter(start - 1)) planGroupsFrom(start);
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

/// Of equal costs the longer group stays.
void GroupPlan::planGroupsFrom(u32 start) {
  order_.clear();
  bool holdsMark = false;
  for (u32 last = start; last < row_.size(); last++) {
    const StrokeRecord& added = row_[last];
    const auto place = std::ranges::upper_bound(order_, added.orderKey, {}, &StrokeRecord::orderKey);
    order_.insertReserved(u32(place - order_.begin()), &added);
    holdsMark |= isDetected(added);
    if (!isCutAfter(last)) continue;
    PlannedGroup group = holdsMark && last > start ? searchMarks(start, last) : PlannedGroup{0, start};
    if (start > 0) group.cost += plan_[start - 1].cost;
    if (group.cost < plan_[last].cost) plan_[last] = group;
  }
}

/// Tries the ranges from the last stroke back. No detected stroke may be left over for the correction.
PlannedGroup GroupPlan::searchMarks(u32 start, u32 last) {
  PlannedGroup best = {0, start};
  InkSum correction;
  for (u32 lastMark = order_.count() - 1; lastMark > 0; lastMark--) {
    reach_.clear();
    InkSum struck;  // with its marks
    f64 markCost = 0;
    for (u32 firstMark = lastMark + 1; firstMark-- > 0 && !(order_[firstMark]->score > MostCostAmongMarks);) {
      if (firstMark == lastMark) {
        for (u32 i = lastMark + 1; i-- > 0;) struck.add(*order_[i]);
      }
      markCost += order_[firstMark]->score - MarkCostLimit;
      addReachOf(*order_[firstMark]);
      f64 cost = markCost;
      for (u32 i = firstMark; i-- > 0;) cost += (CoverTarget - shareInReach(*order_[i])) * CoverWeight;
      addCorrectionCosts(cost, lastMark + 1, struck, correction);
      addNeighbourCosts(cost, start, last, along(struck.box));
      if (cost < best.cost && std::isfinite(cost)) {
        best = {cost, start, order_[firstMark]->orderKey, order_[lastMark]->orderKey};
      }
    }
    if (isDetected(*order_[lastMark]) || !(rules_.correctionTolerance > 0)) break;
    correction.add(*order_[lastMark]);
  }
  return best;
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

f64 GroupPlan::shareInReach(const StrokeRecord& record) const {
  const Span own = {along(record.box).lo, along(record.box).hi};
  if (!(own.hi > own.lo)) return std::ranges::any_of(reach_, [&](Span s) { return s.lo <= own.lo && own.hi <= s.hi; });
  f64 covered = 0;
  for (const Span& span : reach_) covered += std::max(0.0, std::min(span.hi, own.hi) - std::max(span.lo, own.lo));
  return covered / (own.hi - own.lo);
}

void GroupPlan::addCorrectionCosts(f64& cost, u32 firstCorrection, const InkSum& struck,
                                   const InkSum& correction) const {
  if (firstCorrection == order_.count()) return;
  const auto tooLow = [&](const Moments& moments) {
    const f64 rise = (centreAcross(moments) - centreAcross(struck.moments)) / rules_.scale + CorrectionRise;
    return rise > 0 ? squared(rise * RiseWeight) : 0;
  };
  for (u32 i = order_.count(); i-- > firstCorrection;) cost += tooLow(order_[i]->moments);
  cost += tooLow(correction.moments) * (order_.count() - firstCorrection) / rules_.correctionTolerance;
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
