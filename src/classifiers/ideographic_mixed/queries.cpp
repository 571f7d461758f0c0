// What decoders ask the ideographic mixed classifier. These scripts have no blanks between words, so the user's breaks
// are hints that cost one unit to overrule, unless the resource is strict about them.
#include "classifiers/common/step_costs.h"
#include "classifiers/ideographic_mixed/classifier.h"

namespace tavorine {

bool IdeographicMixedClassifier::addBoundaryCost(Context&, PathStep* step) {
  const Before found = before(*step);
  if (found == Before::Unknown || !allowsLineBreak(*step)) return refuseStep(*step);
  if (step->kind == StepKind::Join)
    return chargeStep(*step, found == Before::Separator && isStrict() ? CostImpossible : 0);
  if (isStrict()) return chargeStep(*step, newWordCost(found, *step));
  return chargeStep(*step, found == Before::Nothing ? CostUnit : 0);
}

bool IdeographicMixedClassifier::checkBoundary(Context&, PathStep* step) {
  const Before found = before(*step);
  if (found == Before::Unknown) return refuseStep(*step);
  const bool joins = step->kind == StepKind::Join;
  if (joins != (found == Before::Separator)) return chargeStep(*step, 0);
  return chargeStep(*step, isStrict() && found != Before::OptionalBreak ? CostImpossible : CostUnit);
}

f32 IdeographicMixedClassifier::getLabelProbability(Context& ctx, i32 position, i32, Label label) {
  const Cost cost = scores_.cost(position, 0, labels_.onInk(label));
  if (cost >= CostImpossible) return 0;
  const f32 mass = input_.segment(position).isTyped() ? 1 : masses_[u32(position)];
  return mass > 0 ? f32(IdeographicCosts::probabilityOf(ctx, cost) / f64(mass)) : 0;
}

constinit const CharacterRecognizer::Methods IdeographicMixedClassifier::table = [] {
  Methods methods = classifierMethods<IdeographicMixedClassifier>();
  addNetworkAccess<IdeographicMixedClassifier>(methods);
  addClusterAccess<IdeographicMixedClassifier>(methods);
  methods.closeInputGroup = slot<&MixedClassifier::closeInputGroup>;
  return methods;
}();

}  // namespace tavorine
