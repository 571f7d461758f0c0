// LamAlefModelView: prices a step to or from an Arabic ligature of lam and alef as the steps of its two letters.
#pragma once

#include "families/lam_alef_splitter.h"
#include "hypothesis_models/views/model_view.h"

namespace tavorine {

class LamAlefModelView final : public Decorator<HypothesisModel> {
 public:
  static constexpr u32 typeId = TypeId::LamAlefModelView;

  bool attach(Context&, const ModelAttachment&);
  bool addStepGeometryCost(Context& ctx, PathStep& step) {
    return addSplit(ctx, step, &HypothesisModel::addStepGeometryCost);
  }
  bool addStepCost(Context& ctx, PathStep& step) { return addSplit(ctx, step, &HypothesisModel::addStepCost); }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool addSplit(Context&, PathStep&, bool (HypothesisModel::*price)(Context&, PathStep&));

  const HostAlphabet* alphabet_ = nullptr;  ///< that the labels were looked up in
  LamAlefLabels labels_;
};

}  // namespace tavorine
