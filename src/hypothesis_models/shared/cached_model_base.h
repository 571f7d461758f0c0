// What the models share that never cut a stroke and price a step only when the decoder asks for it.
#pragma once

#include "hypothesis_models/shared/box_costs.h"
#include "hypothesis_models/shared/model_base.h"
#include "hypothesis_models/shared/step_cost_cache.h"

namespace tavorine {

template <class Classes = CompactModel512>
class CachedModelBase : public HypothesisModelBase<Classes> {
 public:
  bool attach(Context& ctx, const ModelAttachment& attachment) {
    stepCache_.release();
    return HypothesisModelBase<Classes>::attach(ctx, attachment);
  }
  bool resetStepCosts(Context&) {
    stepCache_.release();
    return true;
  }
  u8 pathPiece(Context&, const SegmentPath& path, u32 index, Piece* piece) {
    return pieceOfPath(path, PathJoining::None, index, piece);
  }
  bool startsAtStrokeStart(Context&, i32, u32) { return true; }

 protected:
  struct StepBoxes {
    Box previous, current;
  };
  /// False: one of them is missing.
  bool findStepBoxes(Context& ctx, const PathStep& step, StepBoxes& boxes) const {
    return findPreviousBox(ctx, this->attached_, step, boxes.previous) &&
           this->attached_.findBox(ctx, step.position, step.hypothesis, boxes.current);
  }
  const InkSegment& groupOfStep(Context& ctx, const PathStep& step) const {
    return this->attached_.groupOfHypothesis(ctx, step.position, step.hypothesis);
  }
  /// Null: the group has no ruled cell.
  const GapGuide* guideOf(Context& ctx, const InkSegment& group) const {
    return group.gapGuideIndex < 0 ? nullptr : this->attached_.view.gapGuide(ctx, u32(group.gapGuideIndex));
  }
  Piece wholeStroke(Context& ctx, u32 stroke) const {
    return {stroke, 0, u32(this->attached_.ink(ctx).sequence(stroke).size())};
  }
  /// A step of the kind Enclose, measured in heights of the enclosing symbol.
  bool addEnclosureCost(Context& ctx, PathStep& step, EnclosureWeights weights) const {
    Box box{};
    this->attached_.findBox(ctx, step.position, step.hypothesis, box);
    return addReferenceBoxFit(ctx, this->attached_, step, weights, box.maxY - box.minY + 1);
  }

  StepCostCache stepCache_;
};

}  // namespace tavorine
