// How the classifiers for alphabets make one number of what their networks say: by geometric means, first within
// the extractor's side and within the feature classifier's, then of both sides.
#pragma once

#include "classifiers/common/classifier_labels.h"
#include "classifiers/common/label_networks.h"
#include "classifiers/common/score_table.h"
#include "resources/alphabetic_resource.h"

namespace tavorine {

/// What becomes of an output of 0: a network that rules a label out has a say, but no veto.
struct ZeroRule {
  i32 leastStandIn;  ///< from here on a quarter of its partner's output stands in for the product
  i32 whenAlone;     ///< what it counts as without a partner on its side
};

/// The share of each class in Q15, after the networks were evaluated. Many at once take half the time.
void meanScores(Context&, const LabelNetworks&, std::span<const Label> classes, ZeroRule, i32* scores);
inline i32 meanScore(Context& ctx, const LabelNetworks& networks, Label networkClass, ZeroRule rule) {
  i32 score;
  meanScores(ctx, networks, {&networkClass, 1}, rule, &score);
  return score;
}

/// The same mean of calibrated values, which are by group. At most 1.
f32 meanConfidence(Context&, const LabelNetworks&, const f32 (&calibrated)[AlphabeticResource::GroupCount]);

/// How much the ranked labels of a segment can be trusted, by the output stages: calibrated and combined, or each
/// stage's own value in a column of its own.
void writeStageConfidences(Context&, const ScoreTable::Rows&, LabelNetworks&, const AlphabeticResource&,
                           const ClassifierLabels&, bool withRoundClass, bool keepsNetworkValues);

/// Calls `give(label, isListed)` for each usable bar. One of them is enough in a list of the best labels: they differ
/// in ways that the networks do not see.
template <class Give>
void forEachUsableBar(const ClassifierLabels& labels, const Give& give) {
  bool isFirst = true;
  for (const SpecialLabel bar : labels.bars()) {
    if (labels.isUsable(bar)) give(labels[bar], std::exchange(isFirst, false));
  }
}

/// Labels that look alike move a third of the way to the best one of their group. `scores` is by label, -1 for none;
/// `change(label, score)` writes to it.
template <class Score, class Change>
void poolLookalikes(const FeatureResource& resource, const ClassifierLabels& labels, const Array<Score>& scores,
                    const Change& change) {
  for (u32 group = 0; group < resource.groupCount(); group++) {
    f64 sum = 0, best = 0;
    for (const Label label : resource.labelGroup(group)) {
      if (!labels.isUsable(label)) continue;
      sum += f64(scores[label]);
      best = std::max(best, f64(scores[label]));
    }
    if (sum == 0) continue;
    for (const Label label : resource.labelGroup(group)) {
      if (labels.isUsable(label)) change(label, 0.667 * f64(scores[label]) + 0.333 * best);
    }
  }
}

inline constexpr f64 LowLineShare = 0.99;  ///< a low line is rarer than a hyphen

}  // namespace tavorine
