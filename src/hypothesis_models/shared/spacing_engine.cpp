#include "hypothesis_models/shared/spacing_engine.h"

#include <cfloat>
#include <optional>

namespace tavorine {
namespace {

constexpr i32 AllSpans = -1;
constexpr f32 AdvanceUnit = 100, PerAdvanceUnit = 0.01f;

}  // namespace

// ---- records ----

struct SpacingEngine::Pricers {
  Pricers(const SpacingRules& rules, f32 gapUnit) : rightward(rules.curves, gapUnit) {
    if (rules.leftwardCurves.gapCentres) leftward.emplace(rules.leftwardCurves, gapUnit);
  }
  GapPricer rightward;
  std::optional<GapPricer> leftward;
};

/// How far the predecessors of a hypothesis have come.
struct SpacingEngine::Edges {
  f32 lead = -FLT_MAX;
  f32 passedLead = -FLT_MAX;  ///< of those that hand it on
  f32 leftReach = FLT_MAX;
};

void SpacingEngine::attach(const LatticeInk& attached, const SpacingRules& rules) {
  attached_ = &attached;
  rules_ = rules;
  plainLattice_ = false;
  clear();
}

void SpacingEngine::clear() {
  spacings_.clear();
  leftwardCosts_.clear();
}

bool SpacingEngine::preparePosition(Context& ctx, i32 position, u8 span) {
  if (!provide(ctx, position)) return false;
  priceHypotheses(ctx, Pricers(rules_, attached_->view.gapUnit(ctx)), position, span);
  return true;
}

bool SpacingEngine::finishLattice(Context& ctx) {
  clear();
  const i32 count = i32(attached_->lattice->positionCount(ctx));
  for (i32 position = count - 1; position >= 0; position--) {
    if (!provide(ctx, position)) return false;
    findReaches(ctx, position);
  }
  const Pricers pricers(rules_, attached_->view.gapUnit(ctx));
  for (i32 position = 0; position < count; position++) priceHypotheses(ctx, pricers, position, AllSpans);
  return true;
}

bool SpacingEngine::provide(Context& ctx, i32 position) {
  const u32 count = attached_->lattice->hypothesisCount(ctx, position);
  return (!hasLeftward() || leftwardCosts_.provide(ctx, position, count)) && spacings_.provide(ctx, position, count);
}

void SpacingEngine::findReaches(Context& ctx, i32 position) {
  HypothesisLattice& lattice = *attached_->lattice;
  const u32 count = lattice.hypothesisCount(ctx, position);
  for (u32 hypothesis = 0; hypothesis < count; hypothesis++) {
    Box box;
    if (!attached_->findBox(ctx, position, hypothesis, box)) continue;
    f32& reach = spacings_.at(position, hypothesis).reach;
    reach = box.minX;
    const i32 line = attached_->groupOfHypothesis(ctx, position, hypothesis).lineIndex;
    if (line < 0 || lattice.spanOf(ctx, position, hypothesis) == position) continue;

    const u16 successors = lattice.successorCount(ctx, position, hypothesis, 0);
    for (u16 i = 0; i < successors; i++) {
      const u16 successor = lattice.successorAt(ctx, position, hypothesis, 0, i);
      const HypothesisSpacing* next = spacings_.find(position + 1, successor);
      if (next && attached_->groupOfHypothesis(ctx, position + 1, successor).lineIndex == line) {
        reach = std::min(reach, next->reach);
      }
    }
  }
}

void SpacingEngine::priceHypotheses(Context& ctx, const Pricers& pricers, i32 position, i32 onlySpan) {
  HypothesisLattice& lattice = *attached_->lattice;
  plainLattice_ = true;
  const u32 count = lattice.hypothesisCount(ctx, position);
  for (u32 hypothesis = 0; hypothesis < count; hypothesis++) {
    const u8 span = lattice.spanOf(ctx, position, hypothesis);
    if (onlySpan != AllSpans && span != onlySpan) continue;
    const u32 node = lattice.nodeOf(ctx, position, hypothesis);
    plainLattice_ = plainLattice_ && lattice.nodeKind(ctx, node) == NodeKind::Ink &&
                    lattice.nodeGroup(ctx, node) == 0 &&
                    attached_->groupOfNode(ctx, node).groupClass == InkGroupClass::Text;
    priceHypothesis(ctx, pricers, position, hypothesis, span, onlySpan == AllSpans);
  }
}

void SpacingEngine::priceHypothesis(Context& ctx, const Pricers& pricers, i32 position, u32 hypothesis, u8 span,
                                    bool hasReach) {
  const u32 node = attached_->lattice->nodeOf(ctx, position, hypothesis);
  Box box;
  if (!attached_->findNodeBox(ctx, node, box)) return;
  HypothesisSpacing& spacing = spacings_.at(position, hypothesis);
  GapCosts* leftwardCosts = pricers.leftward ? &leftwardCosts_.at(position, hypothesis) : nullptr;
  spacing.box = box;
  spacing.lead = box.maxX;
  spacing.leftReach = box.minX;
  if (!hasReach) spacing.reach = box.minX;

  const LineMetrics* line = attached_->lineOf(ctx, attached_->groupOfNode(ctx, node));
  if (span == position || !line) {
    GapPricer::forbid(spacing.costs);
    if (leftwardCosts) GapPricer::forbid(*leftwardCosts);
    return;
  }
  const Edges before = edgesBefore(ctx, position, hypothesis, span, node);
  spacing.lead = std::max(box.maxX, before.passedLead);
  spacing.leftReach = std::min(box.minX, before.leftReach);

  const f32 lead = before.passedLead > -FLT_MAX ? before.passedLead : before.lead;
  const f32 edge = rules_.edgeFromRight ? box.maxX : box.minX;
  pricers.rightward.price((spacing.reach - lead) / line->height, (edge - lead) / line->height, spacing.costs);
  if (leftwardCosts) {
    pricers.leftward->price((before.leftReach - box.maxX) / line->height, (before.leftReach - box.minX) / line->height,
                            *leftwardCosts);
  }
}

SpacingEngine::Edges SpacingEngine::edgesBefore(Context& ctx, i32 position, u32 hypothesis, u8 span, u32 node) const {
  HypothesisLattice& lattice = *attached_->lattice;
  const auto passesLead = [&](u32 some) { return !hasLeftward() || lattice.nodeFlags(ctx, some) == 0; };
  const InkSegment& group = attached_->groupOfNode(ctx, node);
  const bool takesLead = passesLead(node);
  const i32 before = position - 1 - span;

  Edges edges;
  const u16 count = lattice.predecessorCount(ctx, position, hypothesis);
  for (u16 i = 0; i < count; i++) {
    const u16 predecessor = lattice.predecessorAt(ctx, position, hypothesis, i);
    const HypothesisSpacing* spacing = spacings_.find(before, predecessor);
    if (!spacing) continue;
    const u32 other = lattice.nodeOf(ctx, before, predecessor);
    const InkSegment& otherGroup = attached_->groupOfNode(ctx, other);
    if (rules_.withinGroupOnly ? &otherGroup != &group : otherGroup.lineIndex != group.lineIndex) continue;
    edges.lead = std::max(edges.lead, spacing->lead);
    edges.leftReach = std::min(edges.leftReach, spacing->leftReach);
    if (takesLead && passesLead(other)) edges.passedLead = std::max(edges.passedLead, spacing->lead);
  }
  return edges;
}

// ---- steps ----

bool SpacingEngine::addStepCost(Context& ctx, PathStep& step, Tests tests, Direction direction) const {
  using GapStep = SpacingRules::GapStep;
  const bool isGap = step.kind == StepKind::Gap;
  if (step.kind > StepKind::Gap) return true;
  if (isGap && rules_.gapStep == GapStep::ImpossibleWhenTested) return tests == Tests::Without || forbidStep(step);

  if (!plainLattice_) {
    const i8 answer = attached_->lattice->precheckStep(ctx, step);
    const bool isOpen = answer == PrecheckOpen || (answer == PrecheckOpenAtItem && !rules_.openAtItemAccepts);
    if (!isOpen) return answer != PrecheckRefused;
  }
  if (step.kind == StepKind::LineBreak) return false;
  if (isGap && rules_.gapStep == GapStep::ImpossibleWhenOpen) return forbidStep(step);
  if (tests == Tests::With && !passesStrokeTests(ctx, step)) return false;

  const HypothesisSpacing* spacing = spacings_.find(step.position, step.hypothesis);
  if (!spacing) return isBelowBound(step);
  if (isGap) return addToStep(step, spacing->costs.edgeCost);

  i64 cost = direction == Direction::Leftward ? NoCostCap : costOfGap(ctx, step, spacing->costs);
  if (direction != Direction::Rightward) {
    cost = std::min<i64>(cost, costOfGap(ctx, step, *leftwardCosts_.find(step.position, step.hypothesis)));
  }
  if (rules_.looseJoin == SpacingRules::LooseJoin::InAddition && step.kind == StepKind::Join &&
      step.groupKind == SearchGroupKind::Uri) {
    cost += spacing->costs.looseJoinCost;
  }
  if (rules_.advance != SpacingRules::Advance::None) cost += advanceCost(step, spacing->box, tests);
  return addToStep(step, clampTo<Cost>(cost));
}

bool SpacingEngine::passesStrokeTests(Context& ctx, const PathStep& step) const {
  HypothesisLattice& lattice = *attached_->lattice;
  if (step.kind == StepKind::Join) return true;
  if (step.kind != StepKind::Gap) {
    return !rules_.breaksOnlyBetweenStrokes || lattice.startsAtStrokeStart(ctx, step.position, step.hypothesis);
  }
  if (rules_.gapStep != SpacingRules::GapStep::EdgeCostBetweenStrokes) return true;
  const i32 next = step.position + 1;
  return lattice.startsAtStrokeStart(ctx, step.position, step.hypothesis) &&
         (u32(next) >= lattice.positionCount(ctx) || lattice.startsAtStrokeStart(ctx, next, 0));
}

Cost SpacingEngine::costOfGap(Context& ctx, PathStep& step, const GapCosts& costs) const {
  const Cost eitherWay = std::min(costs.joinCost, costs.breakCost[0][0]);
  if (step.kind == StepKind::Join) {
    if (rules_.looseJoin == SpacingRules::LooseJoin::Instead && step.groupKind == SearchGroupKind::Uri) {
      return costs.looseJoinCost;
    }
    return labelsHaveNoCase(ctx, step) ? eitherWay : costs.joinCost;
  }
  if (step.kind == StepKind::Space && labelsHaveNoCase(ctx, step)) {
    step.labelsOutside = 1;
    return clampTo<Cost>(i64(eitherWay) + 1);
  }
  return costOfStep(costs.breakCost, step);
}

bool SpacingEngine::labelsHaveNoCase(Context& ctx, const PathStep& step) const {
  return rules_.testsLabels && !attached_->labelSource->labelTest(ctx, step.previousLabel) &&
         !attached_->labelSource->labelTest(ctx, step.label);
}

Cost SpacingEngine::advanceCost(const PathStep& step, const Box& box, Tests tests) const {
  const HypothesisSpacing* previous = spacings_.find(step.previousPosition, step.previousHypothesis);
  if (!previous) return 0;
  const f32 moved = std::max(box.minX - previous->box.minX, box.maxX - previous->box.maxX);
  const bool multiplied = rules_.advance == SpacingRules::Advance::MultipliedWhenTested && tests == Tests::With;
  const f32 advance = multiplied ? moved * PerAdvanceUnit : moved / AdvanceUnit;
  const f32 slope = rules_.curves.gapSlope, threshold = rules_.advanceThreshold;
  if (slope >= 0 ? advance > threshold : advance < threshold) return 0;
  return clampTo<Cost>(i64(truncateTo<i32>(f64(-slope * (advance - threshold)))) * CostUnit);
}

}  // namespace tavorine
