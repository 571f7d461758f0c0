// `InkFilter613`: replaces each stroke by a smoothing spline, the stiffer the coarser the tablet, and turns that into
// points again by halving each piece until it is flat. It needs the height of the line, so it stands after a filter
// that finds lines; strokes without one stay as they are.
#pragma once

#include "ink/filters/filter_kit.h"
#include "ink/filters/smoothing_spline.h"

namespace tavorine {

class InkWriter;

/// Tolerances are in line heights. A ramp counts only when it begins above 0.
struct SmoothingSettings {
  f32 minTolerance = 0.05f;  ///< for clean ink
  f32 maxTolerance = 0.05f;  ///< at the end of the ramp of the axis step ratio
  f32 cornerTolerance = 0;   ///< added at the end of the ramp of the corner ratio
  f32 axisRatioLow = -1, axisRatioHigh = -1;
  f32 cornerRatioLow = -1, cornerRatioHigh = -1;
  f32 flatness = 0.001f;  ///< the squared distance of a piece from its chord that is still flat

  f32 toleranceFor(f32 axisStepRatio, f32 cornerRatio) const;

  static constexpr u32 formatVersion = 258;
  template <class Form>
  bool storedForm(Form& form) {
    if (!form.number(minTolerance) || !storedSince(form, 257, maxTolerance, minTolerance) ||
        !addedIn(form, 258, cornerTolerance) || !addedIn(form, 257, axisRatioLow, axisRatioHigh) ||
        !addedIn(form, 258, cornerRatioLow, cornerRatioHigh) || !form.number(flatness)) {
      return false;
    }
    if (form.version < 258) flatness *= 0.0001f;
    return true;
  }
};

class InkFilter613 final : public PlainFilter<InkFilter613, SmoothingSettings> {
 public:
  static constexpr u32 typeId = TypeId::SmoothingFilter;

  bool reset(Context&, i32 keep);
  /// After a failure the ink is as it was.
  bool apply(Context&, ProcessedInk&);
  /// Appends the strokes `first` to `last` to a new ink, and for each of its points the old one to the map. When a
  /// ratio is negative, both are measured in the whole ink.
  bool smoothStrokeRange(Context&, const WideSequenceList* ink, u32 first, u32 last, f32 axisStepRatio, f32 cornerRatio,
                         f32 lineHeight, WideSequenceList* newInk, Array<u32>* pointMap);

  struct Statics {
    i32 (*smoothStrokeRange)(Context&, InkFilter613*, const WideSequenceList* ink, u32 first, u32 last,
                             f32 axisStepRatio, f32 cornerRatio, f32 lineHeight, WideSequenceList* newInk,
                             Array<u32>* pointMap);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  f32 toleranceOf(const WideSequenceList&, f32 axisStepRatio, f32 cornerRatio) const;
  bool smoothStroke(Context&, InkWriter&, u32 stroke, f32 tolerance, f32 lineHeight);

  SmoothingSpline spline_;
};
static_assert(sizeof(InkFilter613::Parameters) == 32);

}  // namespace tavorine
