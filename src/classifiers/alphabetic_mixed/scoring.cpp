// The labels of a written letter: what the networks say, corrected for letters that look alike, as costs.
#include "classifiers/alphabetic_mixed/classifier.h"
#include "classifiers/common/alphabetic_scores.h"
#include "classifiers/common/pen_travel.h"
#include "core/hoare_sort.h"
#include "core/maths/fixed_maths.h"

namespace tavorine {

using enum SpecialLabel;

bool AlphabeticMixedClassifier::classifyInk(Context& ctx, i32 limit, i32 offset, u8* done) {
  *done = 0;
  if (!pipeline) return ctx.fail(ErrorNotReady, this);
  // buildModel has to succeed before the count of networks is read, since model_ is empty until
  // then.
  return buildModel(ctx) && takeStep(ctx, model_->networks.count(), true, limit, offset, done,
                                     [&](auto&&... segment) { return scoreInk(ctx, segment...); });
}

bool AlphabeticMixedClassifier::scoreInk(Context& ctx, i32 position, const StrokeExtent& extent,
                                         const ScoreTable::Rows& rows) {
  auto& [features, networks, probabilities] = *model_;
  const InputSegment& segment = input_.segment(position);
  rankings_.arrange(1, labels_.count(), scores_.layout().window);
  if (!rankings_.reserve(ctx, position + 1)) return false;
  const std::span<Label> room = rankings_.row(position, 0);
  // Cleared before any return below, so ink that is passed over has no ranking left from an
  // earlier letter.
  std::ranges::fill(room, LabelNone);
  if (segment.strokeCount() > features.mostStrokes()) return true;  // it was written for another resource

  if (!features.read(ctx, input_.strokes(), segment.firstStroke, segment.endStroke, extent) ||
      !templates_.measure(ctx, features.fittedInk())) {
    return false;
  }
  // The networks and the templates both work on what features.read has just stored, so neither may
  // run before it.
  networks.evaluate(ctx, features, labels_.usable().data(), alphabet().reservedLabel1);
  const std::span<Label> listed = readNetworks(ctx, room);
  Probabilities& found = probabilities;
  // Pooling goes through `change`, which keeps the sum in step with the single probabilities; the
  // scaling below divides by that sum.
  poolLookalikes(*resource_, labels_, found.of,
                 [&](Label label, f64 probability) { found.change(label, probability); });
  // `listed` is the front of the row in rankings_, so sorting it also orders what getRankedLabel
  // reads for later ranks. Negating the probability puts the best first. The order is that of the
  // pooled values, before the bars are weighed.
  hoareSort(listed, [&](Label label) { return -found.of[label]; });
  rows.rank(listed);
  writeStageConfidences(ctx, rows, networks, resource(), labels_, false, keepsNetworkValues());
  weighBars(ctx, segment);

  // The corrected probabilities share what the networks gave.
  if (found.sum > 0) {
    // With a residual of 0.1 and a sum of 1.2 the factor is 0.9 / 1.2 = 0.75, after which the
    // labels add up to 0.9 again. Negative entries mark labels without a probability and must stay
    // as they are.
    const f32 factor = (1 - found.residual) / found.sum;
    for (f32& probability : found.of) {
      if (probability >= 0) probability *= factor;
    }
  }
  // The first label beyond the kept ones sets the bar, and labels that equal it still get a cost.
  // Zero leaves no label out.
  writeCosts(ctx, rows, prunes() && listed.size() > KeptLabelCount ? found.of[listed[KeptLabelCount]] : 0);
  return true;
}

/// Gives the labels that the networks know apart.
std::span<Label> AlphabeticMixedClassifier::readNetworks(Context& ctx, std::span<Label> room) {
  constexpr ZeroRule zeroRule = {.leastStandIn = 5, .whenAlone = 1};
  Probabilities& found = model_->probabilities;
  std::ranges::fill(found.of, -1.0f);
  found.residual = 1;
  found.sum = 0;
  size_t listedCount = 0;
  for (Label output = 0; output < resource_->outputCount; output++) {
    // The reserved label's probability is never subtracted, so it remains in the residual.
    if (!labels_.isUsable(output) || output == alphabet().reservedLabel1) continue;
    const f32 probability = std::min(f32(meanScore(ctx, model_->networks, output, zeroRule)) / OneQ15, 1.0f);
    // Subtracted once for an output, while `give` adds to the sum once for each label. If three
    // bars share an output of 0.3, the residual falls by 0.3 but the sum grows by 0.9, which is
    // why scoreInk scales the labels afterwards.
    found.residual -= probability;
    const auto give = [&](Label label, bool isListed) {
      found.of[label] = probability;
      found.sum += probability;
      if (isListed) room[listedCount++] = label;
    };
    if (output == alphabet().dashClass) {
      forEachUsableBar(labels_, give);
    } else {
      give(output, true);
    }
  }
  return room.first(listedCount);
}

// One output speaks for all bars, so the networks cannot tell left from right; the pen's travel
// does. A share of twice the usual one doubles a bar's probability, and the floor keeps it above
// zero, as writeCosts passes over labels at zero.
void AlphabeticMixedClassifier::weighBars(Context& ctx, const InputSegment& segment) {
  Probabilities& found = model_->probabilities;
  if (labels_.isUsable(BarLeft) && labels_.isUsable(BarRight)) {
    const auto weigh = [&](Label bar, f32 share) {
      constexpr f32 Least = 1e-7f;
      found.change(bar, std::max(share * found.of[bar] / PenTravel::UsualShare, Least));
    };
    const PenTravel travel(ctx, input_.strokes(), segment.firstStroke, segment.endStroke);
    weigh(labels_[BarLeft], travel.leftShare());
    weigh(labels_[BarRight], travel.rightShare());
  }
  if (labels_.isUsable(LowLine)) found.change(labels_[LowLine], f64(found.of[labels_[LowLine]]) * LowLineShare);
}

void AlphabeticMixedClassifier::writeCosts(Context& ctx, const ScoreTable::Rows& rows, f32 leastProbability) {
  // Examples have a say from this probability on. One at the usual distance changes nothing.
  constexpr f64 LeastCompared = 0.0001, UsualDistance = 10000, WeightOfDistance = 0.15 / 128;
  const Probabilities& found = model_->probabilities;
  const f32 given = 1 - found.residual;
  f64 exampleTotal = 0;
  for (Label label = 0; label < labels_.count(); label++) {
    const f32 probability = found.of[label];
    if (!labels_.isUsable(label) || !(probability > 0)) continue;
    f32& share = rows.probabilities[label];
    share = given > 0 ? probability / given : 0;
    // Tested after the share is stored, so a label that is pruned here still has a probability but
    // gets no new cost.
    if (probability < leastProbability) continue;
    const i32 q15 = truncateTo<i32>(f64(probability) * OneQ15 + 0.5);
    f64 cost = -f64(fixedLog(q15 > OneQ15 ? OneQ15 - 1 : q15)) / CostUnit;
    if (templates_.knows(label) && f64(probability) >= LeastCompared) {
      // A distance of 12560 adds 2560 * 0.15 / 128 = 3 to the cost, and one of 7440 takes 3 off.
      cost += (templates_.distance(ctx, label) - UsualDistance) * WeightOfDistance;
      share = f32(ctx.maths->hostExp(-cost));
      exampleTotal += f64(share);
    } else if (templates_.isMeasured()) {
      // Once the ink has been compared with examples, a label that had no part in that shows no
      // probability, though its cost is still written below.
      share = 0;
    }
    rows.costs[label] = std::min(truncateTo<Cost>(cost * CostUnit + 0.5), CostImpossible);
  }
  // Shares made from costs need not add up to one: 0.6 and 0.2 become 0.75 and 0.25. Without any
  // compared label the shares stay as they were.
  if (exampleTotal != 0) {
    for (f32& share : rows.probabilities) share = f32(f64(share) / exampleTotal);
  }
}

}  // namespace tavorine
