/*
 * Answers true without adding a cost for steps that are to be free, and hands the others to the
 * inner model. attach looks up the special labels, and preparePosition must have read the
 * lattice's position count before endsText can recognise the last step.
 */
#include "hypothesis_models/views/special_label_model_view.h"

#include "core/labels/text_services.h"

namespace tavorine {

bool SpecialLabelModelView::attach(Context& ctx, const ModelAttachment& attachment) {
  if (!inner() || !attachment.labelSource) return false;
  const HostAlphabet& alphabet = *attachment.labelSource;
  unreadable_ = labelOfUtf8(ctx, alphabet, "\uFFFD");
  lineBreakGap_ = labelOfUtf8(ctx, alphabet, "\U000F0009");
  spaceGap_ = labelOfUtf8(ctx, alphabet, "\U000F000A");
  noBreakSpaceGap_ = labelOfUtf8(ctx, alphabet, "\U000F000B");
  if (!inner()->attach(ctx, attachment)) return false;
  lattice_ = attachment.lattice;
  return true;
}

bool SpecialLabelModelView::preparePosition(Context& ctx, i32, u8) {
  // With 8 positions the limit is 8, and a step at position 7 ends the text.
  positionLimit_ = i32(lattice_->positionCount(ctx));
  return true;
}

bool SpecialLabelModelView::addStepGeometryCost(Context& ctx, PathStep& step) {
  const Label label = step.label;
  return endsText(step) || label == unreadable_ || label == lineBreakGap_ || label == spaceGap_ ||
         label == noBreakSpaceGap_ || step.previousLabel == unreadable_ || inner()->addStepGeometryCost(ctx, step);
}

// Where gaps have labels, those carry the cost of spacing.
bool SpecialLabelModelView::addStepCost(Context& ctx, PathStep& step) {
  // The line break label alone stands for all gap labels here, and having it frees every step, not
  // just those to a gap.
  return endsText(step) || lineBreakGap_ != LabelNone || inner()->addStepCost(ctx, step);
}

constinit const HypothesisModel::Methods SpecialLabelModelView::table = [] {
  Methods methods = modelViewMethods<SpecialLabelModelView>();
  methods.preparePosition = slot<&SpecialLabelModelView::preparePosition>;
  return methods;
}();
constinit const InterfaceEntry SpecialLabelModelView::interfaces[] = {
    {Persistable::interfaceId, &persistable<SpecialLabelModelView>}, {}};

}  // namespace tavorine
