/*
 * Prices the two readings of a pair of strokes, parted or joined, and sums the joins that hold one
 * character together. A pair is looked up by its stroke numbers first; on a miss the gap between
 * the boxes and then the network price it, and the result is kept. Setting up has to succeed
 * before a pair is priced, and the cache has to be emptied once the stroke numbers stand for other
 * ink.
 */
#include "hypothesis_models/stroke_pair_costs.h"

#include "core/maths/fixed_maths.h"

namespace tavorine {

namespace {

constexpr u32 BreakOutput = 1, JoinOutput = 2;
constexpr f32 GapSteepness = 5;

/// The probability of a break rises from 0 as the gap takes up more of the pair's width.
StrokePairCosts::Costs costsOfGap(Context& ctx, const Box& first, const Box& second) {
  const f32 gap = second.minX - first.maxX;
  if (gap <= 0) return {CostImpossible, 0};
  // For gaps above 0 the logistic curve runs from 0.5 to 1, so doubling it and taking away 1
  // spreads the break over 0 to 1. A gap of 20 in a pair 100 wide gives 2 / (1 + e^-1) = 1.46: the
  // break gets 0.46, the join 0.54.
  const f32 twiceSigmoid = 2 / (1 + f32(ctx.maths->hostExp(f64(-GapSteepness * gap / (second.maxX - first.minX)))));
  const auto costOf = [&](f32 probability) { return roundTo<Cost>(-ctx.maths->hostLog(f64(probability)) * CostUnit); };
  return {costOf(twiceSigmoid - 1), costOf(2 - twiceSigmoid)};
}

}  // namespace

bool StrokePairCosts::setUp(Context& ctx, WeightBlob& weights, u32 featureMask, i16 featureShift, FitSettings fitting) {
  release();
  fitting_ = fitting;
  if (weights.shape().inputCount > u32(countMaskBitsPlusOne(featureMask)) ||
      weights.shape().outputCount <= JoinOutput) {
    return ctx.fail(ErrorBadFormat, &weights);
  }
  // With this room, working out a pair cannot fail.
  if (!extractor_.initFeatureExtractor(ctx, 0, 0, 0, featureMask, 0, 0, 0, featureShift) ||
      !reservePointSequenceList(ctx, pairInk_, 2 * StrokeFitter::OutlinePointCount, 2)) {
    return false;
  }
  network_ = weights.createNetwork(ctx);
  return isSetUp();
}

void StrokePairCosts::release() {
  network_.reset();
  forget();
}

StrokePairCosts::Costs StrokePairCosts::strokePairCosts(Context& ctx, const WideSequenceList& ink, u32 first,
                                                        u32 second) {
  if (const Costs* known = cache_.find({first, second})) return *known;
  const Costs costs = compute(ctx, ink.sequence(first), ink.sequence(second));
  // Without an entry the costs are still returned; they are just not kept.
  if (Costs* entry = cache_.provide(ctx, {first, second})) *entry = costs;
  return costs;
}

StrokePairCosts::Costs StrokePairCosts::compute(Context& ctx, std::span<const Point<f32>> first,
                                                std::span<const Point<f32>> second) {
  const StrokeExtent firstExtent(first), secondExtent(second);
  const Costs byGap = costsOfGap(ctx, firstExtent.bounds(), secondExtent.bounds());
  // Both strokes go through one fitter made from their joint extent, so their place relative to
  // each other is kept.
  const StrokeFitter fitter(StrokeExtent(firstExtent) += secondExtent, fitting_);
  clearPointSequenceList(pairInk_);
  fitter.fitOutline(ctx, first, firstExtent, pairInk_);
  fitter.fitOutline(ctx, second, secondExtent, pairInk_);

  i16 features[countMaskBitsPlusOne(UINT32_MAX)];
  extractor_.measureStrokePair(features, &pairInk_, 0, 1);
  network_->setInputsI16(ctx, 0, features, network_->shape().inputCount, extractor_.scale());
  network_->evaluateSoftmax(ctx);
  network_->applyPriors(ctx, -1);
  // For overlapping boxes the gap calls a break impossible, so the network alone sets its cost.
  return {std::min(byGap.breakCost, -fixedLog(network_->getOutputQ15(ctx, BreakOutput))),
          std::max(byGap.joinCost, -fixedLog(network_->getOutputQ15(ctx, JoinOutput)))};
}

Cost StrokePairCosts::innerJoinCost(Context& ctx, const WideSequenceList& ink, std::span<const Piece> strokes) {
  const auto joinCost = [&](size_t first, size_t second) {
    return strokePairCosts(ctx, ink, strokes[first].stroke, strokes[second].stroke).joinCost;
  };
  Cost sum = 0;
  for (size_t at = 0; at + 1 < strokes.size(); at++) {
    // Of three strokes, the first round takes the cheaper of 0-1 and 0-2, the second the cheaper
    // of 1-2 and 0-2, so one cheap 0-2 can serve both.
    Cost cheapest = INT32_MAX;
    for (size_t later = at + 1; later < strokes.size(); later++) cheapest = std::min(cheapest, joinCost(at, later));
    for (size_t earlier = 0; earlier < at; earlier++) cheapest = std::min(cheapest, joinCost(earlier, at + 1));
    addCost(sum, cheapest);
  }
  return sum;
}

}  // namespace tavorine
