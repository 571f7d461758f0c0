// A hypothesis model whose steps are priced by the spacing engine. Its `attach` calls `attachWith`, and it derives from
// the one of the two classes here that makes the records when it wants them.
#pragma once

#include "hypothesis_models/shared/model_base.h"
#include "hypothesis_models/shared/spacing_engine.h"

namespace tavorine {

class SpacingModelBase : public HypothesisModelBase<> {
 public:
  void attach() = delete;
  bool addStepCost(Context& ctx, PathStep& step) { return spacing_.addStepCost(ctx, step, SpacingEngine::Tests::With); }
  bool addStepCostPlain(Context& ctx, PathStep& step) {
    return spacing_.addStepCost(ctx, step, SpacingEngine::Tests::Without);
  }

 protected:
  bool attachWith(Context& ctx, const ModelAttachment& attachment, const SpacingRules& rules) {
    spacing_.attach(attached_, rules);
    return HypothesisModelBase::attach(ctx, attachment);
  }

  SpacingEngine spacing_;
};

class SpacedByPosition : public SpacingModelBase {
 public:
  bool resetStepCosts(Context&) {
    spacing_.clear();
    return true;
  }
  bool preparePosition(Context& ctx, i32 position, u8 span) { return spacing_.preparePosition(ctx, position, span); }
};

class SpacedAtOnce : public SpacingModelBase {
 public:
  bool finishLattice(Context& ctx) { return spacing_.finishLattice(ctx); }
};

}  // namespace tavorine
