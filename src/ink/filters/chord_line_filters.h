// `InkFilter612` and `InkFilter671`: level and scale each group by one straight line through the middles of its steps.
// The fit is by iteratively reweighted least squares, ten passes over the steps: level steps count eight times as much
// as upright ones, and those far from the last line hardly at all.
#pragma once

#include "ink/filters/line_normalising.h"

namespace tavorine {

struct BaseLineSettings {
  f32 targetBaseline = 0, targetHeight = 100;
  u8 slopeRampExtrema = 1;  ///< with so many extrema the slope may reach its bound
  f32 maxSlope = 1;
  u8 normalizeSize = 1;

  static constexpr u32 formatVersion = 257;
  template <class Form>
  bool storedForm(Form& form) {
    return storedNumbers(form, targetBaseline, targetHeight) &&
           addedIn(form, 257, slopeRampExtrema, maxSlope, normalizeSize);
  }
};

/// Takes the fitted line for the base line, and the deviation from it for the height.
class InkFilter612 final : public LineNormalisingFilter<InkFilter612, BaseLineSettings> {
 public:
  static constexpr u32 typeId = TypeId::LineNormalisingFilter;

  bool estimate(Context&, const WideSequenceList&, u32 first, u32 end, u32 inputFlags, EstimatedLines&) const;

  static const Methods table;
  static const InterfaceEntry interfaces[];
};
static_assert(sizeof(InkFilter612::Parameters) == 20);

struct CentreLineSettings {
  f32 targetBaseline = 0, targetHeight = 100;
  u8 slopeRampExtrema = 100;
  f32 maxSlope = 0.3f;
  u8 normalizeSize = 1;

  static constexpr u32 formatVersion = 257;
  template <class Form>
  bool storedForm(Form& form) {
    return storedNumbers(form, targetBaseline, targetHeight, slopeRampExtrema, maxSlope) &&
           addedIn(form, 257, normalizeSize);
  }
};

/// Takes the fitted line for the middle of a band that reaches one deviation to either side.
class InkFilter671 final : public LineNormalisingFilter<InkFilter671, CentreLineSettings> {
 public:
  static constexpr u32 typeId = TypeId::SymmetricLineFilter;

  bool estimate(Context&, const WideSequenceList&, u32 first, u32 end, u32 inputFlags, EstimatedLines&) const;

  static const Methods table;
  static const InterfaceEntry interfaces[];
};
static_assert(sizeof(InkFilter671::Parameters) == 20);

}  // namespace tavorine
