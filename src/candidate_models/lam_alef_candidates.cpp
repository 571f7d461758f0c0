/*
 * Puts a layer over an inner candidate model that knows single letters, so that a label for a
 * whole ligature can be priced as well. `attach` looks up the labels and `setLabelFilter` widens
 * the filter; queries rely on both. Steps are handed to `LamAlefSplitter`, with the inner model's
 * pricing as a callback. The other questions about a ligature are answered by combining two inner
 * answers, one from the position before and one from this position: probabilities and details are
 * multiplied, costs are added.
 */
#include "candidate_models/lam_alef_candidates.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "families/class_model.h"

namespace tavorine {

namespace {

constexpr u16 Ligature = LamAlefSplitter::LigatureHypothesis;
constexpr LamAlefRules SplitRules = {.movesPreviousPosition = false, .clearsPreviousHypothesis = true, .joins = true};

// Marks lam and the matching alef for each ligature form that the filter lets through; a form it
// refuses adds nothing. The filter is changed in place, so it has to be a copy and not the
// caller's own. The first mark that fails ends the work with false.
bool allowLettersOfLigatures(Context& ctx, LabelFilterResource& filter) {
  for (u32 i = 0; i < LamAlefLabels::FormCount; i++) {
    const auto cursorOver = [&](std::string_view text) { return wholeTextCursor(utf8Text(ctx, text)); };
    const TextCursor ligature = cursorOver(LamAlefLabels::LigatureTexts[i]), lam = cursorOver(LamAlefLabels::LamText),
                     alef = cursorOver(LamAlefLabels::AlefTexts[i]);
    if (filter.isTextAllowed(ctx, &ligature) && !(filter.markText(ctx, &lam) && filter.markText(ctx, &alef))) {
      return false;
    }
  }
  return true;
}

}  // namespace

bool SpecialLabelCandidateModel::attach(Context& ctx, const CandidateModelAttachment& attachment) {
  labels_ = LamAlefLabels::of(ctx, attachment.labelSource);
  return inner() && inner()->attach(ctx, attachment);
}

bool SpecialLabelCandidateModel::setLabelFilter(Context& ctx, LabelFilterResource* filter) {
  Owned<LabelFilterResource> copy = createInnerObject(ctx, filter, this);
  // A null filter is no failure: there are no letters to mark, and the inner model is still told.
  if (filter && (!copy || !allowLettersOfLigatures(ctx, *copy))) return false;
  if (!inner() || !inner()->setLabelFilter(ctx, copy.get())) return false;
  // The old copy is replaced only once the inner model has accepted the new one. Dropping it
  // earlier could leave the inner model with a filter that no longer exists if a step above fails.
  filterCopy_ = std::move(copy);
  return true;
}

bool SpecialLabelCandidateModel::stateWeight(Context& ctx, i32 position, u32 hypothesis, f32* weight) {
  // A ligature has no weight of its own: the answer is false and `weight` stays untouched.
  return hypothesis == 0 && inner()->stateWeight(ctx, position, hypothesis, weight);
}

/// No graph is told the labels of single letters: it would lose the ligatures.
bool SpecialLabelCandidateModel::evaluatePosition(Context& ctx, i32 position, u8 span, u8 reuse, LinguisticGraph*,
                                                  HypothesisFilter accept, void* user) {
  // Longer spans need no work, as their letters are priced from span 0 of this position and of the
  // one before.
  return span != 0 || inner()->evaluatePosition(ctx, position, span, reuse, nullptr, accept, user);
}

void SpecialLabelCandidateModel::allowedLabels(Context& ctx, i32 position, u32 hypothesis, u8* mask, i32 count) {
  if (hypothesis == 0) return inner()->allowedLabels(ctx, position, hypothesis, mask, count);
  // Every label passes here; those that are no ligature are turned down later, by a probability of
  // 0 or by `CostImpossible`.
  std::fill_n(mask, count, u8(1));
}

bool SpecialLabelCandidateModel::addStepCost(Context& ctx, PathStep& step) {
  const auto price = [&](PathStep& part) { return inner()->addStepCost(ctx, part); };
  return LamAlefSplitter(labels_, SplitRules).split(ctx, step, price);
}

bool SpecialLabelCandidateModel::addStepCostCapped(Context& ctx, PathStep& step) {
  const auto price = [&](PathStep& part) { return inner()->addStepCostCapped(ctx, part); };
  return LamAlefSplitter(labels_, SplitRules).split(ctx, step, price);
}

Label SpecialLabelCandidateModel::candidateLabel(Context& ctx, i32 position, u32 hypothesis, u16 rank) {
  // Ligatures have no ranked list, so each rank gives `LabelNone`.
  return hypothesis == 0 ? inner()->candidateLabel(ctx, position, hypothesis, rank) : LabelNone;
}

template <class ValueOf>
f32 SpecialLabelCandidateModel::productOverLetters(i32 position, u32 hypothesis, Label label, ValueOf valueOf) const {
  // Other hypotheses go through unchanged. For a ligature on position 5, a lam of 0.8 on position
  // 4 and an alef of 0.5 on position 5 give 0.4; a label that has no alef gives 0.
  if (hypothesis != Ligature) return valueOf(position, hypothesis, label);
  const Label alef = alefOf(label);
  return alef == LabelNone ? 0 : valueOf(position - 1, 0, labels_.lam) * valueOf(position, 0, alef);
}

f32 SpecialLabelCandidateModel::candidateProbability(Context& ctx, i32 position, u32 hypothesis, Label label) {
  return productOverLetters(position, hypothesis, label, [&](i32 p, u32 h, Label letter) {
    return inner()->candidateProbability(ctx, p, h, letter);
  });
}

f32 SpecialLabelCandidateModel::candidateDetail(Context& ctx, i32 position, u32 hypothesis, Label label, u8 index) {
  return productOverLetters(position, hypothesis, label, [&](i32 p, u32 h, Label letter) {
    return inner()->candidateDetail(ctx, p, h, letter, index);
  });
}

Cost SpecialLabelCandidateModel::labelCost(Context& ctx, const LabelCostQuery& query) {
  if (query.hypothesis != Ligature) return inner()->labelCost(ctx, query);
  const Label alef = alefOf(query.label);
  if (alef == LabelNone) return CostImpossible;
  // The class index in the query belongs to the ligature, so each letter needs its own, looked up
  // in the classes of the same recognizer.
  const ClassModel* classes = query.recognizer->getLabelClasses(ctx);
  const auto queryFor = [&](i32 position, Label letter) {
    return LabelCostQuery{.recognizer = query.recognizer,
                          .position = position,
                          .hypothesis = 0,
                          .rank = 65535,
                          .label = letter,
                          .classIndex = classOfLabel(classes, letter, 0).shape,
                          .rankLimit = 0};
  };
  const LabelCostQuery first = queryFor(query.position - 1, labels_.lam), second = queryFor(query.position, alef);
  // A letter without a shape class can't be priced, and neither can the ligature.
  if (first.classIndex < 0 || second.classIndex < 0) return CostImpossible;
  // Held as i64 so that the sum of two large costs is clamped and doesn't wrap.
  const i64 lamCost = inner()->labelCost(ctx, first);
  return clampTo<Cost>(lamCost + inner()->labelCost(ctx, second));
}

f32 SpecialLabelCandidateModel::firstCandidateDetail(Context& ctx, i32 position, u32 hypothesis) {
  // The best candidate of the position before counts only for a ligature: 0.9 there and 0.5 here
  // give 0.45, while hypothesis 0 gives 0.5.
  const f32 before = hypothesis == 0 ? 1 : inner()->firstCandidateDetail(ctx, position - 1, 0);
  return before * inner()->firstCandidateDetail(ctx, position, 0);
}

constinit const CandidateModel::Methods SpecialLabelCandidateModel::table = [] {
  Methods methods = decoratorMethods<SpecialLabelCandidateModel>();
  methods.setLabelFilter = slot<&SpecialLabelCandidateModel::setLabelFilter>;
  return methods;
}();
constinit const InterfaceEntry SpecialLabelCandidateModel::interfaces[] = {
    {Persistable::interfaceId, &persistable<SpecialLabelCandidateModel>}, {}};

}  // namespace tavorine
