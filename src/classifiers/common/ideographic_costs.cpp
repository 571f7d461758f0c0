/*
 * Fills a segment's cost row while tracking the probability mass behind it. Work starts with begin
 * and one list call per scored label. Labels with examples enter the mass only in
 * compareWithExamples, which turns their plain costs into scaled ones and so runs once per
 * segment. That changes costs, so a sort must follow before keepBest reads its cut from the list.
 */
#include "classifiers/common/ideographic_costs.h"

#include "classifiers/common/pen_travel.h"
#include "core/hoare_sort.h"

namespace tavorine {

bool IdeographicCosts::init(Context& ctx, u32 labelCount) {
  // A bar may have an output of its own beside that of its class.
  const u32 room = 2 * labelCount + u32(std::size(IdeographicBars));
  return listed.reserve(ctx, room) && shares_.resize(ctx, room);
}

void IdeographicCosts::begin(std::span<Cost> row, f64 factor) {
  // The row is only borrowed, so the caller's memory must outlive the work on this segment.
  costs = row;
  listed.clear();
  mass = 0;
  spanFactor = factor;
}

Cost IdeographicCosts::scaled(Cost plainCost) const {
  // Tested before multiplying, so that a factor below 1 cannot make an impossible cost possible.
  if (plainCost >= CostImpossible) return CostImpossible;
  return std::clamp(truncateTo<Cost>(plainCost * spanFactor), CostLowest, CostImpossible);
}

void IdeographicCosts::list(Context& ctx, Label label, Cost plainCost, const TemplateMatcher& templates) {
  if (templates.knows(label)) {
    costs[label] = plainCost;
  } else {
    addMass(probabilityOf(ctx, plainCost));
    costs[label] = scaled(plainCost);
  }
  if (costs[label] < CostImpossible) listed.appendReserved(label);
}

void IdeographicCosts::sort() {
  hoareSort(listed.all(), [this](Label label) { return costs[label]; });
}

void IdeographicCosts::compareWithExamples(Context& ctx, const TemplateMatcher& templates, i32 costOfDistance) {
  f64 before = 0, after = 0;
  for (u32 rank = 0; rank < listed.count(); rank++) {
    const Label label = listed[rank];
    if (!templates.knows(label)) continue;
    // The costs are still plain here. Shares are stored by rank, so the list must keep its order
    // until the second loop has read them.
    shares_[rank] = probabilityOf(ctx, f64(costOfDistance) * templates.distance(ctx, label) + costs[label]);
    before += probabilityOf(ctx, costs[label]);
    after += shares_[rank];
  }
  for (u32 rank = 0; rank < listed.count(); rank++) {
    const Label label = listed[rank];
    if (!templates.knows(label)) continue;
    if (after == 0) {  // far from all examples: they have no say
      addMass(probabilityOf(ctx, costs[label]));
      costs[label] = scaled(costs[label]);
    } else {
      // The group keeps its total and only divides it anew. With plain probabilities 0.3 and 0.1,
      // before is 0.4; if both shares come out as 0.06, after is 0.12 and each label gets 0.06 *
      // 0.4 / 0.12 = 0.2.
      const f64 probability = shares_[rank] * before / after;
      addMass(probability);
      costs[label] = probability > 0 ? scaled(toCost(-ctx.maths->hostLog(probability))) : CostImpossible;
    }
  }
}

void IdeographicCosts::keepBest(u32 count) {
  if (listed.count() <= count) return;
  // Ties with the cut go too, so fewer than `count` may remain: sorted costs 10, 20, 20, 20 and a
  // count of 3 leave only the 10. The list and the mass stay as they were.
  const Cost cutOff = costs[listed[count]];
  for (Cost& cost : costs) {
    if (cost >= cutOff) cost = CostImpossible;
  }
}

// ---- bars ----

void IdeographicCosts::adjust(Context& ctx, Label label, Cost more) {
  if (costs[label] >= CostImpossible) return;
  // Undoes the span factor, because `more` and the mass both refer to plain costs. With a factor
  // of 2, a cost of 500 and 82 more, 250 becomes 332 and the row gets 664.
  const Cost before = truncateTo<Cost>(costs[label] / spanFactor);
  const Cost after = more >= CostImpossible ? CostImpossible : clampTo<Cost>(i64(before) + more);
  addMass(-probabilityOf(ctx, before));
  addMass(probabilityOf(ctx, after));
  costs[label] = scaled(after);
}

void IdeographicCosts::weighBars(Context& ctx, const IdeographicModel& model, const ClassifierLabels& labels,
                                 const WideSequenceList& ink, u32 first, u32 end) {
  const Label left = labels[SpecialLabel::BarLeft], right = labels[SpecialLabel::BarRight];
  if (model.isCandidate(left) && model.isCandidate(right)) {
    // A share of 0.9 costs nothing, a larger one earns a small discount and an even split of 0.5
    // costs about 0.59 units. Tiny shares are caught first, since zero has no logarithm.
    const auto costOfShare = [&](f64 share) {
      constexpr f64 LeastShare = 2.6786369618080778e-33;  // e^-75
      if (share < LeastShare) return CostImpossible;
      return -roundTo<Cost>(CostUnit * ctx.maths->hostLog(share / f64(PenTravel::UsualShare)));
    };
    const PenTravel travel(ctx, ink, first, end);
    adjust(ctx, left, costOfShare(travel.leftShare()));
    adjust(ctx, right, costOfShare(travel.rightShare()));
  }

  // The costs of the factors 0.99, 0.995 and 1.005, just enough to break the tie with the hyphen.
  constexpr std::pair<SpecialLabel, Cost> preferences[] = {
      {SpecialLabel::LowLine, 82}, {SpecialLabel::LongVowelMark, 41}, {SpecialLabel::IdeographOne, -41}};
  for (const auto& [bar, more] : preferences) {
    if (model.isCandidate(labels[bar])) adjust(ctx, labels[bar], more);
  }
}

}  // namespace tavorine
