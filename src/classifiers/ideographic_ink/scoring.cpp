// The labels of a segment: what the networks say, corrected by stored examples and for characters that look alike, as
// costs and confidences.
#include "classifiers/ideographic_ink/classifier.h"

namespace tavorine {

namespace {

/// The cheapest labels that were offered; of equal ones the earlier.
struct BestFive {
  static constexpr u32 Count = 5;
  struct Entry {
    Label label = LabelNone;
    Cost cost = CostImpossible;
  } entries[Count];

  void offer(Label label, Cost cost) {
    if (cost >= entries[Count - 1].cost) return;
    u32 place = Count - 1;
    for (; place > 0 && entries[place - 1].cost > cost; place--) entries[place] = entries[place - 1];
    entries[place] = {label, cost};
  }
};

Cost costOfProbability(Context& ctx, f64 probability) {
  return probability > 0 ? roundTo<Cost>(-CostUnit * ctx.maths->hostLog(probability)) : CostImpossible;
}

}  // namespace

// ---- networks ----

bool IdeographicInkClassifier::classifyStrokeRange(Context& ctx, i32 position, i32 span, f32* weight) {
  if (position < 0 || position >= scores_.positionCount() || span < 0 || span > position) {
    return ctx.fail(ErrorIndexOutOfRange, u32(position));
  }
  if (weight) *weight = u8(units_.firstStroke(position + 1) - units_.firstStroke(position - span));
  return buildIdeographicModel(ctx) && runNetworks(ctx, position, span);
}

bool IdeographicInkClassifier::runNetworks(Context& ctx, i32 position, i32 span) {
  SegmentFeatures& features = model_->features();
  if (!features.read(ctx, ink_.strokes(), units_.firstStroke(position - span), units_.firstStroke(position + 1),
                     units_.extentOf(position - span, position)) ||
      !templates_.measure(ctx, features.fittedInk())) {
    return false;
  }
  model_->evaluate(ctx, labels_,
                   {.mayPreselect = !(flags_ & NoClassPreselection), .clusterCount = pipeline->pipelineTuningWord});
  return true;
}

// ---- costs ----

/// After `runNetworks`.
void IdeographicInkClassifier::scoreSegment(Context& ctx, i32 position, i32 span) {
  constexpr i32 CostOfDistance = 7;
  Segment& segment = segments_.at(position, span);
  const ScoreTable::Rows rows = scores_.fill(position, span);
  found_.begin(rows.costs, segment.spanFactor);
  scoreSegmentLabels(ctx);
  if (templates_.isMeasured()) {
    found_.sort();
    found_.compareWithExamples(ctx, templates_, CostOfDistance);
  }
  if (span == 0) scoreLoop(ctx, position);
  for (u32 group = 0; group < resource_->groupCount(); group++) poolLookalikes(ctx, resource_->labelGroup(group));
  found_.sort();
  rows.rank(found_.listed);
  if (prunes()) found_.keepBest(KeptLabelCount);
  found_.weighBars(ctx, *model_, labels_, ink_.strokes(), units_.firstStroke(position - span),
                   units_.firstStroke(position + 1));
  segment.mass = found_.mass;
  model_->writeConfidences(ctx, rows, labels_, true, keepsNetworkValues());
}

/// However bad they are, five labels stay, so that some path leads through every segment.
void IdeographicInkClassifier::scoreSegmentLabels(Context& ctx) {
  const Cost threshold = prunes() ? IdeographicCosts::PruningThreshold : CostImpossible;
  BestFive best;
  IdeographicCosts::forEachScored(ctx, *model_, labels_, [&](Label label, Cost cost) {
    best.offer(label, cost);
    if (cost < threshold) {
      found_.list(ctx, label, cost, templates_);
    } else {
      found_.costs[label] = CostImpossible;
    }
  });
  if (found_.listed.count() >= BestFive::Count) return;
  found_.begin(found_.costs, found_.spanFactor);
  for (const auto [label, cost] : best.entries) {
    if (cost < CostImpossible) found_.list(ctx, label, cost, templates_);
  }
}

/// The enclosing symbol is known by its geometry, not by the networks.
void IdeographicInkClassifier::scoreLoop(Context& ctx, i32 position) {
  constexpr i64 Weight = 15;
  const Label enclosing = labels_[SpecialLabel::Enclosing];
  if (!model_->isCandidate(enclosing)) return;
  const f64 probability = units_.loopiness(position);
  found_.addMass(probability);
  found_.costs[enclosing] =
      Cost(std::clamp<i64>(Weight * costOfProbability(ctx, probability), CostLowest, CostImpossible));
}

/// Each member of a group gets a third of the way to the best one.
void IdeographicInkClassifier::poolLookalikes(Context& ctx, std::span<const Label> group) {
  constexpr f64 BestShare = 0.333f, OwnShare = 0.667f;
  const auto plainCostOf = [&](Label label) { return truncateTo<Cost>(found_.costs[label] / found_.spanFactor); };
  const auto probabilityOf = [&](Cost cost) {
    return cost < CostImpossible ? IdeographicCosts::probabilityOf(ctx, cost) : 0;
  };
  f64 best = 0;
  for (const Label member : group) {
    if (model_->isCandidate(member)) best = std::max(best, probabilityOf(plainCostOf(member)));
  }
  if (best == 0) return;
  for (const Label member : group) {
    if (!model_->isCandidate(member)) continue;
    const Cost plainCost = plainCostOf(member);
    // Only a resource with an absurd span exponent can fill the list.
    if (plainCost >= CostImpossible && found_.listed.count() < found_.listed.capacity()) {
      found_.listed.appendReserved(member);
    }
    const f64 own = probabilityOf(plainCost), pooled = BestShare * best + OwnShare * own;
    found_.addMass(pooled - own);
    found_.costs[member] = found_.scaled(costOfProbability(ctx, pooled));
  }
}

}  // namespace tavorine
