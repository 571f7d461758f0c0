/*
 * Looks up the ligatures and their letters in an alphabet, then rewrites copies of a step so that
 * the header's templates can price it letter by letter. `makeHalves` serves a ligature at the
 * step's end, `startAtAlef` one at its start.
 */
#include "families/lam_alef_splitter.h"

#include "core/labels/text_services.h"
#include "families/class_model.h"

namespace tavorine {
namespace {

/// False: the letter has no label or no class.
bool findClass(Context& ctx, const PathStep& step, Label letter, i8& shape, u32& category) {
  if (letter == LabelNone) return false;
  const LabelClass found = classOfLabel(step.recognizer->getLabelClasses(ctx), letter, 0);
  shape = found.shape;
  category = found.category;
  return found.shape >= 0;
}

}  // namespace

LamAlefLabels LamAlefLabels::of(Context& ctx, const HostAlphabet* alphabet) {
  LamAlefLabels labels;
  if (!alphabet) return labels;
  labels.lam = labelOfUtf8(ctx, *alphabet, LamText);
  for (u32 i = 0; i < FormCount; i++) {
    labels.alefs[i] = labelOfUtf8(ctx, *alphabet, AlefTexts[i]);
    labels.ligatures[i] = labelOfUtf8(ctx, *alphabet, LigatureTexts[i]);
  }
  return labels;
}

bool LamAlefSplitter::startAtAlef(Context& ctx, PathStep& step) const {
  step.previousHypothesis = 0;
  // For a label that is no ligature this gives LabelNone, which `findClass` refuses.
  step.previousLabel = labels_.alefOf(step.previousLabel);
  return findClass(ctx, step, step.previousLabel, step.previousClass, step.row);
}

bool LamAlefSplitter::makeHalves(Context& ctx, PathStep& toLam, PathStep& toAlef) const {
  toAlef.hypothesis = 0;
  toAlef.label = labels_.alefOf(toAlef.label);
  // A ligature at position 5 covers 4 and 5: the lam takes 4, the alef keeps 5.
  toLam.position--;
  toLam.hypothesis = 0;
  toLam.label = labels_.lam;
  if (!findClass(ctx, toAlef, toAlef.label, toAlef.currentClass, toAlef.column) ||
      !findClass(ctx, toLam, toLam.label, toLam.currentClass, toLam.column)) {
    return false;
  }
  // Needs both lookups done, as it copies the class and column just found for the lam. `toLam`
  // keeps its own previous side, which `splitPrevious` may still split.
  toAlef.previousLabel = toLam.label;
  toAlef.previousClass = toLam.currentClass;
  toAlef.row = toLam.column;
  if (rules_.movesPreviousPosition) toAlef.previousPosition++;
  if (rules_.clearsPreviousHypothesis) toAlef.previousHypothesis = 0;
  if (rules_.joins) toAlef.kind = StepKind::Join;
  return true;
}

}  // namespace tavorine
