// What the views of a hypothesis model share. A lattice that is built with one does not cut its groups, so a view
// knows no pieces and drops nothing, and its inner model is not told how the lattice grows.
#pragma once

#include "families/decorator.h"
#include "families/hypothesis_model.h"

namespace tavorine {

/// The table of a view with its own `attach`, `addStepGeometryCost` and `addStepCost`.
template <class View>
constexpr HypothesisModel::Methods modelViewMethods() {
  using Methods = HypothesisModel::Methods;
  return {
      .object = objectMethods<View>(),
      .memorySize = forwarded<&Methods::memorySize>,
      .attach = slot<&View::attach>,
      .setLabelSource = forwarded<&Methods::setLabelSource>,
      .resetStepCosts = forwarded<&Methods::resetStepCosts>,
      .beginGroup = forwarded<&Methods::beginGroup>,
      .segmentCount = forwarded<&Methods::segmentCount>,
      .segmentPieceCount = forwarded<&Methods::segmentPieceCount>,
      .segmentPiece = ignored,
      .pathPieceCount = always<255>,
      .pathPiece = ignored,
      .exceedsCostLimit = always<0>,
      .classModel = forwarded<&Methods::classModel>,
      .classCount = forwarded<&Methods::classCount>,
      .preparePosition = always<1>,
      .finishLattice = always<1>,
      .startsAtStrokeStart = always<1>,
      .hypothesisCost = forwarded<&Methods::hypothesisCost>,
      .addStepGeometryCost = slot<&View::addStepGeometryCost>,
      .addStepCost = slot<&View::addStepCost>,
      .addStepCostPlain = slot<&View::addStepCost>,
      .auxiliaryObject = always<nullptr>,
      .setFloatSetting = always<1>,
      .hypothesisCosts = forwarded<&Methods::hypothesisCosts>,
  };
}

}  // namespace tavorine
