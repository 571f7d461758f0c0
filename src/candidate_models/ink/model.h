// InkCandidateModel: prices every label on every node of the lattice by neural networks that read the node's ink.
//
//   parameters           what is stored
//   node_scorer          the road of a node, through:
//     node_ink             its pieces as 16-bit strokes (ink_mapping)
//     group_set            features, into the inputs of the networks (group_runtime, image_round_trip)
//     network_scores       outputs, into costs of the classes that label_masks names
//     special_label_costs  labels that shape alone does not tell
//     cost_table           pruning and weight
//   candidate_states     where the results wait for the decoder's questions
//
// A bundle keeps a model as a pattern; a recognizer attaches a copy, which reads the pattern's parameters in place.
#pragma once

#include "candidate_models/ink/node_scorer.h"

namespace tavorine {

class InkCandidateModel final : public CandidateModel {
 public:
  static constexpr u32 typeId = TypeId::InkCandidateModel;
  static constexpr u32 formatVersion = 268;
  static constexpr u32 wrongBlockError = ErrorNone;
  using Parameters = InkCandidateParameters;

  bool init(Context&) { return true; }
  /// The source must outlive the copy, and must not be loaded again.
  bool init(Context&, const InkCandidateModel& source);
  /// Takes over what the parameters hold, unless they are refused.
  bool init(Context&, Parameters&&);
  /// The same for the host, which passes every block as constant.
  bool init(Context& ctx, const Parameters& block) { return init(ctx, std::move(const_cast<Parameters&>(block))); }

  const Parameters& parameters() const { return borrowed_ ? *borrowed_ : own_; }
  u32 memorySize(Context& ctx) const { return parameters().memorySize(ctx); }

  // ---- binding ----

  void setLabelSource(Context&, HostAlphabet* labelSource) { labelSource_ = labelSource; }
  /// Without ink processor, hypothesis model and lattice it can only score ink that it is handed. A failure leaves it
  /// unattached.
  bool attach(Context&, const CandidateModelAttachment&);
  bool setLabelMaskSource(Context&, RecognitionDecoder*);
  /// Like the mask source, it counts from the next run on.
  bool setLabelFilter(Context&, LabelFilterResource*);
  /// Counts from the next `attach` on.
  void setKeyedTable(Context&, KeyedObjectTable*);
  bool getGapThreshold(Context&, u8*) const { return true; }  ///< the byte is not kept
  bool setGapThreshold(Context&, const u8* value);

  // ---- a run ----

  /// Position 0 with span 0 begins a run. With `reuse` a node is read again only when another one has taken its table
  /// of costs.
  bool evaluatePosition(Context&, i32 position, u8 span, u8 reuse, LinguisticGraph* maskReceiver,
                        HypothesisFilter accept, void* user);
  bool reset(Context&);

  // ---- questions about evaluated hypotheses; on others everything is impossible ----

  void allowedLabels(Context&, i32 position, u32 hypothesis, u8* mask, i32 count);
  bool addStepCost(Context&, PathStep&);
  /// No label costs more than one that nothing speaks for.
  bool addStepCostCapped(Context&, PathStep&);
  Cost labelCost(Context&, const LabelCostQuery&);
  Label candidateLabel(Context&, i32 position, u32 hypothesis, u16 rank);
  f32 candidateProbability(Context&, i32 position, u32 hypothesis, Label);
  f32 candidateDetail(Context&, i32 position, u32 hypothesis, Label, u8 index);
  f32 firstCandidateDetail(Context&, i32 position, u32 hypothesis);

  // ---- ink beside the search ----

  bool stateWeight(Context&, i32 position, u32 hypothesis, f32* weight);
  bool computeInkFeatures(Context&, const PointSequenceList* ink, u8 group, i32 source, i16 baseline, i16 height,
                          u8* computed);
  bool scoreInkRange(Context&, const WideSequenceList* ink, u32 firstStroke, u32 lastStroke, f32* score,
                     f32* confidence);

  template <class Form>
  bool storedForm(Form&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  struct Slots;

  void detach();
  bool isAttached() const { return scorer_.attachment().labelSource != nullptr; }
  bool evaluateHypothesis(Context&, i32 position, u16 hypothesis, u8 span, bool reuse);
  u32 nodeOf(Context& ctx, i32 position, u32 hypothesis) const {
    HypothesisLattice* lattice = scorer_.attachment().lattice;
    return lattice ? lattice->nodeOf(ctx, position, hypothesis) : NoNode;
  }
  std::span<const Candidate> candidatesAt(Context&, i32 position, u32 hypothesis);
  const Candidate* findCandidate(Context&, i32 position, u32 hypothesis, Label);
  Cost withClassCost(i64 cost, u32 node, Label, i8 shape);

  Parameters own_;
  const Parameters* borrowed_ = nullptr;
  TemplateSettings templates_;  ///< those of the parameters; a copy has its own
  u16 loadedClassLimit_ = LabelNone;
  HostAlphabet* labelSource_ = nullptr;
  LabelChoice labelChoice_;
  CandidateRunOptions options_;
  NodeScorer scorer_;
  Array<u8, GrowExactly> workMask_;
};

}  // namespace tavorine
