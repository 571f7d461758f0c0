// What decoders ask the alphabetic mixed classifier. Words part where the user has put a separator, and may do so at an
// optional break or beside punctuation.
#include "classifiers/alphabetic_mixed/classifier.h"
#include "classifiers/common/step_costs.h"

namespace tavorine {

/// Without a composite recognizer above, nobody would pay for the first of two positions.
i32 AlphabeticMixedClassifier::getSpanCount(Context&, i32 position) {
  const bool isChild = pipeline && pipeline->recognizer != this;
  return position != 0 && isChild && resource_ && resource().isArabicLanguage() ? 2 : 1;
}

bool AlphabeticMixedClassifier::addBoundaryCost(Context&, PathStep* step) {
  return chargeStep(*step, allowsLineBreak(*step) ? newWordCost(before(*step), *step) : CostImpossible);
}

bool AlphabeticMixedClassifier::checkBoundary(Context&, PathStep* step) {
  const bool joins = step->kind == StepKind::Join;
  switch (before(*step)) {
    case Before::Nothing:
      return chargeStep(*step, joins ? 0 : CostImpossible);
    case Before::Separator:
      return chargeStep(*step, joins ? CostImpossible : 0);
    case Before::OptionalBreak:
      return chargeStep(*step, joins ? 0 : CostUnit);
    case Before::Unknown:
      break;
  }
  return refuseStep(*step);
}

f32 AlphabeticMixedClassifier::getLabelProbability(Context&, i32 position, i32, Label label) {
  return scores_.probability(position, 0, labels_.onInk(label));
}

f32 AlphabeticMixedClassifier::getSegmentProbability(Context&, i32 position, i32) {
  return scores_.confidence(position, 0, scores_.rankedLabel(position, 0, 0), 0);
}

Label AlphabeticMixedClassifier::getRankedLabel(Context&, i32 position, i32, u32 rank) {
  if (rank < RankCount) return scores_.rankedLabel(position, 0, rank);
  const bool isRanked =
      rank < labels_.count() && scores_.holdsCosts(position, 0) && !input_.segment(position).isTyped();
  return isRanked ? rankings_.row(position, 0)[rank] : LabelNone;
}

constinit const CharacterRecognizer::Methods AlphabeticMixedClassifier::table = [] {
  Methods methods = classifierMethods<AlphabeticMixedClassifier>();
  addNetworkAccess<AlphabeticMixedClassifier>(methods);
  methods.closeInputGroup = slot<&MixedClassifier::closeInputGroup>;
  return methods;
}();

}  // namespace tavorine
