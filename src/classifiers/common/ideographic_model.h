// IdeographicModel: the features and networks of the two classifiers for ideographs. The output layer of a network for
// thousands of labels takes most of the time, so the labels come in clusters: small networks rank the clusters first,
// and only the members of the best ones are computed. A label's cost is the mean of its costs in all networks.
//
//   model.features().read(ctx, ink, first, end, extent);
//   model.evaluate(ctx, labels, choice);
//   for (Label networkClass : model.scoredClasses()) model.costOf(ctx, networkClass);
#pragma once

#include "classifiers/common/classifier_labels.h"
#include "classifiers/common/label_networks.h"
#include "classifiers/common/score_table.h"
#include "resources/ideographic_resource.h"

namespace tavorine {

class IdeographicModel {
 public:
  /// `options` are the recognizer's. The model must stay where it is.
  bool init(Context&, const IdeographicResource&, u32 options, LabelNetworks::Blobs stages = {});

  SegmentFeatures& features() { return features_; }
  const LabelNetworks& networks() const { return networks_; }
  const LabelNetworks& clusterNetworks() const { return clusterNetworks_; }

  struct Choice {
    bool mayPreselect;
    i32 clusterCount;         ///< one more than that are kept, and all that are as good as the last of them
    bool usesStages = false;  ///< where there are any, their logistic outputs replace the softmax
  };
  /// Runs the networks on the features as they are.
  void evaluate(Context&, const ClassifierLabels&, Choice);
  /// For a caller who runs the networks himself. `source` is a group, or `SegmentFeatures::AllGroups`.
  bool loadNetworks(Context&, const PointSequenceList& ink, i32 source);

  // ---- after `evaluate` ----

  /// Usable, and not ruled out by its cluster.
  bool isCandidate(Label label) const { return label < candidates_.count() && candidates_[label]; }
  /// The candidates that the networks have an output for: labels with a text, and the class of the bars.
  std::span<const Label> scoredClasses() const { return scoredClasses_; }
  Cost costOf(Context& ctx, Label networkClass) const { return meanCost(ctx, networks_, networkClass); }
  /// Of the ranked labels: the mean of the calibrated outputs, or each network's own in a column of its own.
  void writeConfidences(Context&, const ScoreTable::Rows&, const ClassifierLabels&, bool withRoundClass,
                        bool keepsNetworkValues) const;

 private:
  static Cost meanCost(Context&, const LabelNetworks&, Label networkClass);
  bool isPreselectionWorthIt(const ClassifierLabels&, u32 clusterCount) const;
  void preselect(Context&, Label residual, u32 clusterCount);

  const IdeographicResource* resource_ = nullptr;
  SegmentFeatures features_;
  LabelNetworks networks_, clusterNetworks_;
  Array<u8> candidates_;  ///< by label
  Array<Label> scoredClasses_;
  Array<Cost> clusterCosts_, orderedCosts_;
};

}  // namespace tavorine
