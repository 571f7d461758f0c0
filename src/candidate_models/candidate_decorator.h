// What the decorators of a candidate model share.
#pragma once

#include "families/candidate_model.h"
#include "families/decorator.h"

namespace tavorine {

// Wraps a candidate model so that a derived class can change its answers about hypotheses while
// the inner model keeps doing the rest. The derived class passes itself as T to decoratorMethods
// and gets a method table in which some calls land in T, others go straight to the inner model,
// and a few have a fixed answer. T must have or inherit every method that is named there as &T::,
// or the table does not compile. Lookups of properties by id end at the inner model too.
class CandidateDecorator : public Decorator<CandidateModel> {
 public:
  static constexpr u32 wrongBlockError = ErrorNone;

  // Hands the id and both out pointers on unchanged, so what is found belongs to the inner model
  // and not to the decorator.
  bool findProperty(Context& ctx, u32 id, const PropertyRecord** record, void** target) {
    return findInnerProperty(ctx, id, record, target);
  }

 protected:
  /// A decorator answers all that is about hypotheses itself. Options, work mask and mark labels of the inner model are
  /// out of reach through it.
  template <class T>
  static constexpr Methods decoratorMethods() {
    // Forwarded entries pass T by: reset and setLabelFilter change the inner model without T being
    // told, so a decorator that remembers results between calls needs entries of its own for them.
    // Designated initialisers must follow the order in which Methods declares its members, and a
    // member left out would be zero, so a new method needs a line here at its proper place.
    return {
        .object = objectMethods<T>(),
        .memorySize = forwarded<&Methods::memorySize>,
        .attach = slot<&T::attach>,
        .setLabelSource = forwarded<&Methods::setLabelSource>,
        .setLabelMaskSource = forwarded<&Methods::setLabelMaskSource>,
        .setLabelFilter = forwarded<&Methods::setLabelFilter>,
        .reset = forwarded<&Methods::reset>,
        .stateWeight = slot<&T::stateWeight>,
        .evaluatePosition = slot<&T::evaluatePosition>,
        .allowedLabels = slot<&T::allowedLabels>,
        .addStepCost = slot<&T::addStepCost>,
        .addStepCostCapped = slot<&T::addStepCostCapped>,
        .candidateLabel = slot<&T::candidateLabel>,
        .candidateProbability = slot<&T::candidateProbability>,
        .candidateDetail = slot<&T::candidateDetail>,
        .labelCost = slot<&T::labelCost>,
        .firstCandidateDetail = slot<&T::firstCandidateDetail>,
        .classIndexLimit = forwarded<&Methods::classIndexLimit>,
        .groupModelCount = forwarded<&Methods::groupModelCount>,
        .enableGroup = forwarded<&Methods::enableGroup>,
        .disableGroup = forwarded<&Methods::disableGroup>,
        .groupFeatureExtractor = forwarded<&Methods::groupFeatureExtractor>,
        .groupNormalization = forwarded<&Methods::groupNormalization>,
        .subModelNormalization = forwarded<&Methods::subModelNormalization>,
        .rasterStage = forwarded<&Methods::rasterStage>,
        .subModelFeatures = forwarded<&Methods::subModelFeatures>,
        .subModelFeatureScale = forwarded<&Methods::subModelFeatureScale>,
        .subModelBlobA = forwarded<&Methods::subModelBlobA>,
        .subModelNetA = forwarded<&Methods::subModelNetA>,
        .subModelBlobB = forwarded<&Methods::subModelBlobB>,
        .subModelNetB = forwarded<&Methods::subModelNetB>,
        .subModelBlobC = forwarded<&Methods::subModelBlobC>,
        .subModelNetC = forwarded<&Methods::subModelNetC>,
        .keyedTable = forwarded<&Methods::keyedTable>,
        .setKeyedTable = forwarded<&Methods::setKeyedTable>,
        .labelSetCount = forwarded<&Methods::labelSetCount>,
        .labelSets = forwarded<&Methods::labelSets>,
        .computeInkFeatures = forwarded<&Methods::computeInkFeatures>,
        .scoreInkRange = forwarded<&Methods::scoreInkRange>,
        .setOptionA = always<1>,
        .setOptionB = always<1>,
        .setOptionC = always<1>,
        .packLabelKey = forwarded<&Methods::packLabelKey>,
        .setEndOption = ignored,
        .workMask = always<nullptr>,
        .groupHasTracer = forwarded<&Methods::groupHasTracer>,
        .markLabelsOn = always<0>,
        .costThresholds = forwarded<&Methods::costThresholds>,
    };
  }
};

}  // namespace tavorine
