/*
 * Sends steps straight to the inner model unless the ligature is their hypothesis or the previous
 * one; those go through a LamAlefSplitter, which is handed the same inner pricing method for the
 * parts.
 */
#include "hypothesis_models/views/lam_alef_model_view.h"

#include "families/classifier_resource.h"

namespace tavorine {

bool LamAlefModelView::attach(Context& ctx, const ModelAttachment& attachment) {
  // Forgets the labels, so that the first split with an alphabet after attaching looks them up
  // afresh.
  alphabet_ = nullptr;
  labels_ = {};
  return inner() && inner()->attach(ctx, attachment);
}

bool LamAlefModelView::addSplit(Context& ctx, PathStep& step, bool (HypothesisModel::*price)(Context&, PathStep&)) {
  constexpr u16 ligature = LamAlefSplitter::LigatureHypothesis;
  const auto priceInner = [&](PathStep& part) { return (inner()->*price)(ctx, part); };
  if (step.hypothesis != ligature && step.previousHypothesis != ligature) return priceInner(step);

  const ClassifierResource* resource = step.recognizer->getClassifierResource(ctx);
  const HostAlphabet* alphabet = resource ? resource->labelSet.get() : nullptr;
  // Looked up again only when the alphabet changes, as every split comes through here.
  if (std::exchange(alphabet_, alphabet) != alphabet) labels_ = LamAlefLabels::of(ctx, alphabet);
  const LamAlefSplitter splitter(labels_,
                                 {.movesPreviousPosition = true, .clearsPreviousHypothesis = true, .joins = true});
  return splitter.split(ctx, step, priceInner);
}

constinit const HypothesisModel::Methods LamAlefModelView::table = modelViewMethods<LamAlefModelView>();
constinit const InterfaceEntry LamAlefModelView::interfaces[] = {
    {Persistable::interfaceId, &persistable<LamAlefModelView>}, {}};

}  // namespace tavorine
