/*
 * Narrows the usable labels to candidates, runs the networks on them and averages the answers. The
 * array candidates_ is both the result of the preselection and the mask for the networks, so it
 * must be complete before they run. Costs and confidences are read from the networks' latest
 * outputs and hold only until the next evaluation.
 */
#include "classifiers/common/ideographic_model.h"

#include "core/maths/fixed_maths.h"
#include "core/remove_if.h"

namespace tavorine {

bool IdeographicModel::init(Context& ctx, const IdeographicResource& resource, u32 options,
                            LabelNetworks::Blobs stages) {
  resource_ = &resource;
  const u32 clusterCount = resource.classLists.count();
  // The features come first because the networks are created for the groups that are on, and some
  // keep the address of their vector.
  return features_.init(ctx, resource, options) && clusterNetworks_.init(ctx, features_, resource.clusterNetworks()) &&
         networks_.init(ctx, features_, resource.networksA, stages) &&
         candidates_.assign(ctx, resource.labelCount(ctx), 0) && scoredClasses_.reserve(ctx, resource.outputCount) &&
         clusterCosts_.resize(ctx, clusterCount) && orderedCosts_.resize(ctx, clusterCount);
}

// ---- running the networks ----

void IdeographicModel::evaluate(Context& ctx, const ClassifierLabels& labels, Choice choice) {
  const Label residual = labels.alphabet().reservedLabel1, barClass = labels.alphabet().dashClass;
  // A negative count becomes 0, which still keeps the best cluster.
  const u32 clusterCount = u32(std::max(choice.clusterCount, 0));
  std::ranges::copy(labels.usable(), candidates_.begin());
  if (choice.mayPreselect && isPreselectionWorthIt(labels, clusterCount)) preselect(ctx, residual, clusterCount);

  if (choice.usesStages && networks_.hasStages()) {
    networks_.evaluateStages(ctx, features_, candidates_.data());
  } else {
    networks_.evaluate(ctx, features_, candidates_.data(), residual);
  }

  // Cleared before the early return, so that without networks no class of an earlier segment
  // remains and costOf is not asked to divide by zero networks.
  scoredClasses_.clear();
  if (networks_.count() == 0) return;
  // Without a branch, which would be mispredicted at every candidate.
  const u32 outputCount = resource_->outputCount;
  scoredClasses_.resizeForOverwriteReserved(outputCount);
  u32 count = 0;
  for (u32 label = 0; label < outputCount; label++) {
    // Each label is written to the next free slot, but the slot is only kept for a candidate. For
    // candidates 1, 0, 1 label 1 lands in slot 1 and label 2 overwrites it, leaving 0 and 2. The
    // slot never passes the label, so the writes stay in the row.
    scoredClasses_[count] = Label(label);
    count += candidates_[label] != 0;
  }
  const auto hasNoScore = [&](Label label) {
    // The class of the bars stays even when hidden, because IdeographicCosts::forEachScored hands
    // its cost on to the bars.
    return label == residual || (label != barClass && labels.isHidden(label));
  };
  scoredClasses_.truncate(count);
  removeIf(scoredClasses_, hasNoScore);
}

bool IdeographicModel::loadNetworks(Context& ctx, const PointSequenceList& ink, i32 source) {
  if (!features_.measure(ctx, ink, source)) return false;
  networks_.feed(ctx, features_, source);
  clusterNetworks_.feed(ctx, features_, source);
  return true;
}

// ---- clusters ----

/// Not when the filter or the lexicon leave fewer labels than so many clusters of average size would.
bool IdeographicModel::isPreselectionWorthIt(const ClassifierLabels& labels, u32 clusterCount) const {
  if (clusterNetworks_.count() == 0) return false;
  const u32 leading = clusterNetworks_.has(RasterFeatures) ? RasterFeatures : clusterNetworks_.groups()[0];
  // One output less, because output 0 belongs to no cluster: LabelNetworks reads label n from
  // output n + 1.
  const u32 allClusters = clusterNetworks_.network(leading)->shape().outputCount - 1;
  const Label residual = labels.alphabet().reservedLabel1;
  // With 6000 outputs in 600 clusters, 3 clusters hold about 30 labels, so the preselection starts
  // to pay at 31 and the count below stops there. The product is taken in 64 bits against
  // overflow.
  const u64 enough = u64(clusterCount) * resource_->outputCount / allClusters;
  u32 wanted = 0;
  for (Label label = 0; label < resource_->outputCount && wanted <= enough; label++) {
    wanted += label == residual || (candidates_[label] && !labels.isHidden(label));
  }
  return wanted > enough;
}

void IdeographicModel::preselect(Context& ctx, Label residual, u32 clusterCount) {
  constexpr u8 Usable = 1, Chosen = 2;
  const Array<LabelSet>& clusters = resource_->classLists;
  if (!clusters.empty()) {
    clusterNetworks_.evaluate(ctx, features_, nullptr, residual);
    for (Label cluster = 0; cluster < clusters.count(); cluster++) {
      // Two copies, because nth_element shuffles one of them while the other must still be found
      // by cluster number.
      orderedCosts_[cluster] = clusterCosts_[cluster] = meanCost(ctx, clusterNetworks_, cluster);
    }
    // The index is the count itself, so one more cluster is kept, and ties with it as well. Costs
    // 5, 9, 7, 7 and a count of 1 put the cut at 7, and three clusters stay.
    const u32 last = std::min(clusterCount, clusters.count() - 1);
    std::nth_element(orderedCosts_.begin(), orderedCosts_.begin() + last, orderedCosts_.end());
    for (u32 cluster = 0; cluster < clusters.count(); cluster++) {
      if (clusterCosts_[cluster] > orderedCosts_[last]) continue;
      for (const Label label : clusters[cluster].labels) {
        // Only a label that is still usable can be chosen, so a good cluster does not bring back
        // what the filter took out. A label in several clusters is simply marked again.
        if (candidates_[label]) candidates_[label] = Chosen;
      }
    }
    // Chosen turns into 1 and merely usable into 0. Labels beyond the networks' outputs keep their
    // mark, since the clusters do not decide about them.
    for (u8& candidate : candidates_.all().first(resource_->outputCount)) candidate = candidate == Chosen;
  }
  // The residual class stays in the mask whatever its cluster, because the evaluation applies its
  // share before the others.
  if (residual < candidates_.count()) candidates_[residual] = Usable;
}

// ---- what the networks said ----

Cost IdeographicModel::meanCost(Context& ctx, const LabelNetworks& networks, Label networkClass) {
  Cost sum = 0;
  // A mean of logarithms amounts to a geometric mean: outputs of 0.5 and 0.125 cost about as much
  // as 0.25 twice. A score of 0 is raised to 1, the smallest step, to have a logarithm.
  for (const u32 group : networks.groups()) sum -= fixedLog(std::max(networks.score(ctx, group, networkClass), 1));
  return sum / i32(networks.count());
}

void IdeographicModel::writeConfidences(Context& ctx, const ScoreTable::Rows& rows, const ClassifierLabels& labels,
                                        bool withRoundClass, bool keepsNetworkValues) const {
  if (networks_.count() == 0) return;
  for (u32 rank = 0; rank < RankCount && rows.ranked[rank] != LabelNone; rank++) {
    const Label label = rows.ranked[rank], source = labels.classOf(label, withRoundClass);
    if (source >= resource_->outputCount) {
      // The networks have no output for this class, so there is nothing to calibrate and the label
      // counts as certain.
      rows.makeCertain(rank);
      continue;
    }
    // A lookalike may bring back a label whose class was not evaluated.
    const bool hasValue = isCandidate(source);
    f32 sum = 0;
    // Columns count the networks that exist, not the group numbers: with groups 0 and 2 on, group
    // 2 writes column 1. The rows need a column for each network if their values are kept,
    // otherwise just one.
    for (u32 column = 0; const u32 group : networks_.groups()) {
      const f32 value = hasValue ? networks_.value(ctx, group, source) : 0;
      if (keepsNetworkValues) {
        rows.confidence(rank, column) = value;
      } else {
        // The value is that of the class, but the calibration is that of the ranked label itself.
        sum += signedLogisticCalibrate(ctx, resource_->calibration, label, column, value);
      }
      column++;
    }
    if (!keepsNetworkValues) rows.confidence(rank, 0) = std::min(sum / f32(networks_.count()), 1.0f);
  }
}

}  // namespace tavorine
