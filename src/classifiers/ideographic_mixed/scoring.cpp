// The labels of a written ideograph, as costs and confidences.
#include "classifiers/ideographic_mixed/classifier.h"

namespace tavorine {

bool IdeographicMixedClassifier::classifyInk(Context& ctx, i32 limit, i32 offset, u8* done) {
  *done = 0;
  if (!pipeline) return ctx.fail(ErrorNotReady, this);
  // `scoreInk` writes the mass at its position, so there must be room for every segment before the
  // step begins.
  return buildModel(ctx) && masses_.resize(ctx, u32(input_.segmentCount())) &&
         takeStep(ctx, model_->networks().count(), false, limit, offset, done,
                  [&](auto&&... segment) { return scoreInk(ctx, segment...); });
}

bool IdeographicMixedClassifier::scoreInk(Context& ctx, i32 position, const StrokeExtent& extent,
                                          const ScoreTable::Rows& rows) {
  constexpr i32 CostOfDistance = 9;
  const InputSegment& segment = input_.segment(position);
  SegmentFeatures& features = model_->features();
  // Stays zero if scoring ends early, and `getLabelProbability` then answers 0 rather than
  // dividing by the mass of an earlier run.
  masses_[u32(position)] = 0;
  if (segment.strokeCount() > features.mostStrokes()) return true;  // it was written for another resource
  // The order matters: the templates measure the fitted ink that `read` has just prepared.
  if (!features.read(ctx, input_.strokes(), segment.firstStroke, segment.endStroke, extent) ||
      !templates_.measure(ctx, features.fittedInk())) {
    return false;
  }
  model_->evaluate(
      ctx, labels_,
      {.mayPreselect = !usesStages_, .clusterCount = pipeline->pipelineTuningWord, .usesStages = usesStages_});

  const Cost threshold = prunes() ? IdeographicCosts::PruningThreshold : CostFloor;
  found_.begin(rows.costs);
  IdeographicCosts::forEachScored(ctx, *model_, labels_, [&](Label label, Cost cost) {
    if (cost < threshold) {
      found_.list(ctx, label, cost, templates_);
    } else {
      rows.costs[label] = CostImpossible;  // of a bar's own output and its class's, the later one counts
    }
  });
  // Sorted before the comparison with examples and once more after it, since the ranking below
  // needs the order of the corrected costs.
  found_.sort();
  if (templates_.isMeasured()) {
    found_.compareWithExamples(ctx, templates_, CostOfDistance);
    found_.sort();
  }
  // Ranked from the whole list, before pruning shortens it.
  rows.rank(found_.listed);
  if (prunes()) found_.keepBest(KeptLabelCount);
  found_.weighBars(ctx, *model_, labels_, input_.strokes(), segment.firstStroke, segment.endStroke);
  // Taken after the bars are weighed, as the divisor for probabilities: a label at 0.3 in a mass
  // of 0.6 is reported as 0.5.
  masses_[u32(position)] = found_.mass;
  model_->writeConfidences(ctx, rows, labels_, false, keepsNetworkValues());
  return true;
}

}  // namespace tavorine
