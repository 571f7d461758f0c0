// From the inputs of the networks to a cost for each class: the weighted mean of what all sources say. With large
// alphabets small class networks choose the outputs that are worth computing first.
//
// One run of a network may leave two sets of probabilities: the first over the allowed classes, the second over the
// wanted ones.
#pragma once

#include "candidate_models/ink/group_set.h"
#include "candidate_models/ink/label_masks.h"

namespace tavorine {

enum class OutputSet { First, Second };

class NetworkScores {
 public:
  /// All that is handed in must outlive this. Refuses labels that the networks have no output for.
  bool init(Context&, const InkCandidateParameters&, GroupSet&, const HostAlphabet&, const SpecialLabels&,
            u32 classCount, const CandidateModelAttachment&);

  // ---- for each node, in this order ----

  void preselectClasses(Context&, const LabelMasks& labels);
  void runGroupNetworks(Context&, bool withSecondOutputs);
  /// Fills a whole table of costs.
  bool readOutNetworks(Context&, OutputSet, std::span<Cost> costs) const;
  /// How sure the networks are of a class: each by itself, or the calibrated mean in the first value.
  void writeRawDetails(Context&, OutputSet, Label networkClass, std::span<f32> details) const;
  f32 confidenceOf(Context&, OutputSet, Label networkClass) const;

  // ---- ink as a whole ----

  struct Verdict {
    f32 score = 0;       ///< the probability of the best class
    f32 confidence = 0;  ///< its calibrated mean
  };
  /// Runs all networks. False: no memory.
  bool judgeInk(Context&, const u8* allowed, Verdict&);

 private:
  void runSourceNetwork(Context&, NeuralNetwork&, bool plainRun, const u8* mask, const u8* wanted) const;
  void keepBestLabelSets(Context&);
  f32 addSourceCosts(Context&, OutputSet, const u8* mask, Cost* costs) const;
  bool adjustCasePair(Context&, const u8* mask, f32 totalWeight, Cost* costs) const;
  f32 detailOf(Context&, const SubModelRuntime&, OutputSet, Label, bool asLogScore) const;
  f32 calibrate(Context&, Label, u32 network, f32 value) const;
  bool hasDetail(const SubModelRuntime& source) const { return source.netC || !groups_->anySecondaryNetwork(); }

  struct RankedSet {
    Cost cost;
    u32 index;
  };

  const InkCandidateParameters* parameters_ = nullptr;
  GroupSet* groups_ = nullptr;
  const HostAlphabet* alphabet_ = nullptr;
  const SpecialLabels* labels_ = nullptr;
  u32 classCount_ = 0;
  bool preselects_ = false;
  u32 classHeapSize_ = 0;
  LabelMasks outputs_;  ///< the classes that are computed for this node
  Array<RankedSet, GrowExactly> bestSets_;
};

}  // namespace tavorine
