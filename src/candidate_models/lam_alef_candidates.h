// SpecialLabelCandidateModel: prices the Arabic lam-alef ligatures by their two letters. Hypothesis 1 of a position
// stands for a lam on the position before and an alef on this one; the inner model only ever sees hypothesis 0.
#pragma once

#include "candidate_models/candidate_decorator.h"
#include "families/lam_alef_splitter.h"
#include "resources/label_filter_resource.h"

namespace tavorine {

class SpecialLabelCandidateModel final : public CandidateDecorator {
 public:
  static constexpr u32 typeId = TypeId::SpecialLabelCandidateModel;
  using Decorator::init;

  bool attach(Context&, const CandidateModelAttachment&);
  /// The inner model gets a copy that lets the letters of every allowed ligature through.
  bool setLabelFilter(Context&, LabelFilterResource*);

  bool stateWeight(Context&, i32 position, u32 hypothesis, f32* weight);
  bool evaluatePosition(Context&, i32 position, u8 span, u8 reuse, LinguisticGraph*, HypothesisFilter accept,
                        void* user);
  void allowedLabels(Context&, i32 position, u32 hypothesis, u8* mask, i32 count);
  bool addStepCost(Context&, PathStep&);
  bool addStepCostCapped(Context&, PathStep&);
  Label candidateLabel(Context&, i32 position, u32 hypothesis, u16 rank);
  f32 candidateProbability(Context&, i32 position, u32 hypothesis, Label);
  f32 candidateDetail(Context&, i32 position, u32 hypothesis, Label, u8 index);
  Cost labelCost(Context&, const LabelCostQuery&);
  f32 firstCandidateDetail(Context&, i32 position, u32 hypothesis);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// `LabelNone` unless the alphabet has both letters.
  Label alefOf(Label ligature) const { return labels_.lam == LabelNone ? LabelNone : labels_.alefOf(ligature); }
  template <class ValueOf>
  f32 productOverLetters(i32 position, u32 hypothesis, Label, ValueOf valueOf) const;

  LamAlefLabels labels_;
  Owned<LabelFilterResource> filterCopy_;
};

}  // namespace tavorine
