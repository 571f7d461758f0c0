// The costs of the two models that cut at turning points and at key points. Both price gaps position by position, and
// compare neighbours by the size of writing that each one's box and shape suggest.
#pragma once

#include "core/object/stored_fields.h"
#include "families/hypothesis_model.h"
#include "hypothesis_models/shared/spacing_engine.h"

namespace tavorine {

/// A part of their parameter blocks and of their streams. Gaps are in line heights.
struct CompactSpacing {
  f32 boxFitWeight, overlapWeight;
  u8 useVerticalConsistency;
  f32 baselineWeight, heightWeight, consistencyCap;
  f32 innerGapCentre, defaultGapUnit, edgeGapCentre;
  StepTable<f32> gapCentres;
  f32 gapSlope;
  u8 edgeFromRight;

  template <class Form>
  bool storedForm(Form& form) {
    return storedNumbers(form, boxFitWeight, overlapWeight, useVerticalConsistency, baselineWeight, heightWeight,
                         consistencyCap, innerGapCentre, defaultGapUnit, edgeGapCentre) &&
           storedStepTable(form, gapCentres) && storedNumbers(form, gapSlope, edgeFromRight);
  }

  /// Without caps and factors. They point to `gapCentres`.
  SpacingRules rules(const ModelAttachment&) const;

  /// What comparing a step's hypothesis with the one before does when it lies on no line.
  enum class WithoutLine { Free, Impossible };
  bool addStepGeometryCost(Context&, const LatticeInk&, const ClassModel&, PathStep&, WithoutLine) const;
};

}  // namespace tavorine
