// SpecialLabelModelView: makes steps free that end at the last position, which stands for the end of the text, or that
// involve a label without a shape of its own: unreadable ink and the labels of gaps.
#pragma once

#include "hypothesis_models/views/model_view.h"

namespace tavorine {

class SpecialLabelModelView final : public Decorator<HypothesisModel> {
 public:
  static constexpr u32 typeId = TypeId::SpecialLabelModelView;

  bool attach(Context&, const ModelAttachment&);
  bool preparePosition(Context&, i32 position, u8 span);
  bool addStepGeometryCost(Context&, PathStep&);
  bool addStepCost(Context&, PathStep&);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool endsText(const PathStep& step) const { return step.position + 1 == positionLimit_; }

  HypothesisLattice* lattice_ = nullptr;
  Label unreadable_ = LabelNone, lineBreakGap_ = LabelNone, spaceGap_ = LabelNone, noBreakSpaceGap_ = LabelNone;
  i32 positionLimit_ = -1;
};

}  // namespace tavorine
