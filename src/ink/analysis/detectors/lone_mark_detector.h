// `PairDetector602` finds specks, as where the pen touched down by mistake: strokes that are small both ways and keep
// away from all others. Each new stroke is measured against every point of the earlier ones.
#pragma once

#include "ink/analysis/detectors/stroke_detector.h"

namespace tavorine {

class PairDetector602 final : public StrokeDetector {
 public:
  static constexpr u32 typeId = TypeId::LoneMarkDetector;

  void setParameters(Context&, const f32* parameters) { weight = parameters[LoneMarkParameter]; }
  void clearStrokes(Context&) { entries_.clear(); }
  bool appendStroke(Context&, const WideSequenceList*, u32 stroke);
  void clearSelection(Context&) {}
  void selectStrokes(Context&, u32, u32, u8) {}
  void setStrokeValue(Context&, u32, f32) {}
  f64 scoreStroke(Context&, u32 position, i32* kind, f64 scale);

  static const Methods table;

 private:
  struct ExtentEntry {
    u32 stroke;
    Box box;
    f64 nearest;  ///< the squared distance from the middle of its box to any other stroke
  };
  Array<ExtentEntry> entries_;
};

}  // namespace tavorine
