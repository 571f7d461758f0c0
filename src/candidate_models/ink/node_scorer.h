// Everything that an InkCandidateModel builds when it is attached, and the road of one node through it. Ink is read by
// the networks; a typed item brings its probabilities, and a group that a filter has recognised already its costs.
#pragma once

#include "candidate_models/ink/candidate_states.h"
#include "candidate_models/ink/cost_table.h"
#include "candidate_models/ink/network_scores.h"
#include "resources/template_matcher.h"

namespace tavorine {

/// What the recognizer may change from run to run.
struct CandidateRunOptions {
  u8 noGapLabel = 0, noStrokeStart = 0, noStrokeEnd = 0;
  /// Candidates less sure than this are dropped, and ink without any is "unreadable". Negative: off.
  f32 gapThreshold = -1;
};

/// Must stay where it is after `init`.
class NodeScorer {
 public:
  /// Parameters, options and what the attachment names must outlive this. `classIndexLimit` is `LabelNone` unless the
  /// model knows it already.
  bool init(Context&, const InkCandidateParameters&, const TemplateSettings&, const CandidateRunOptions&,
            const CandidateModelAttachment&, u16 classIndexLimit);
  void forgetInk(Context&);
  bool hasLattice() const { return attachment_.lattice && attachment_.hypothesisModel && inkView_; }

  bool buildLabelMasks(Context&, const LabelChoice&);
  /// Fills the state of the hypothesis's node, which has just been given a table.
  bool fillState(Context&, i32 position, u16 hypothesis, u8 span, u32 node);

  bool stateWeight(Context&, u32 node, u8 span, f32& weight);
  bool scoreInkRange(Context&, const LabelChoice&, const WideSequenceList& ink, u32 first, u32 last, f32& score,
                     f32& confidence);

  const CandidateModelAttachment& attachment() const { return attachment_; }
  const SpecialLabels& labels() const { return labels_; }
  u16 classIndexLimit() const { return classIndexLimit_; }
  GroupSet& groups() { return groups_; }
  CandidateStates& states() { return states_; }

 private:
  static constexpr u32 MostCandidates = 150;

  /// A node's costs of the allowed labels, and those of the wanted ones, from which its candidates are listed. Both may
  /// be the same table.
  struct Tables {
    std::span<Cost> primary, listed;
    bool areTwo() const { return primary.data() != listed.data(); }
  };

  bool fillFromItem(Context&, CandidateState&, const AlternativeList&);
  bool fillFromRecord(Context&, CandidateState&, const SegmentResult&, u8 span);
  bool fillFromNetworks(Context&, CandidateState&, u32 node, u8 span);
  bool readInk(Context&, u32 node, bool resample);
  bool priceInk(Context&, OutputSet, std::span<const u8> mask, std::span<Cost> costs);
  void rescoreByKeyedTable(Context&, std::span<const u8> mask, std::span<Cost> costs) const;
  bool rankAndWeight(Context&, CandidateState&, Tables, u32 measure);
  bool collectCandidates(Context&, CandidateState&, std::span<const Cost> costs);
  void fillCandidateDetails(Context&, CandidateState&, OutputSet);
  bool trimCandidates(Context&, CandidateState&, Tables);
  void normalizeCandidates(Context&, CandidateState&);

  Tables bothTables(CandidateState& state) { return {states_.costs(state), secondCosts_}; }
  bool trims() const { return options_->gapThreshold >= 0 && labels_.unreadable != LabelNone; }
  u32 measureOfInk(u8 span) const { return parameters_->weightFromSpan ? span + 1u : ink_.strokeCount(); }
  StateWeight weightOf(Context& ctx, u32 measure) const {
    return {ctx, attachment_.flatWeights ? 0 : parameters_->weightExponent, measure};
  }

  const InkCandidateParameters* parameters_ = nullptr;
  const TemplateSettings* templates_ = nullptr;
  const CandidateRunOptions* options_ = nullptr;
  CandidateModelAttachment attachment_{};
  ProcessedInkView inkView_;
  u16 classIndexLimit_ = LabelNone;  ///< `LabelNone`: there are no networks
  SpecialLabels labels_;
  LabelMasks masks_;
  NodeInk ink_;
  GroupSet groups_;
  NetworkScores scores_;
  TemplateMatcher matcher_;
  Array<Cost, GrowExactly> secondCosts_;
  LabelOrder labelOrder_;
  CandidateStates states_;
};

}  // namespace tavorine
