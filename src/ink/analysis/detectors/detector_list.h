// `DetectorList`: several detectors as one. Each is told everything, and the cheapest gives the answer.
#pragma once

#include "ink/analysis/detectors/stroke_detector.h"

namespace tavorine {

class DetectorList final : public StrokeDetector {
 public:
  static constexpr u32 typeId = TypeId::DetectorList;

  /// It is the list's when this succeeds.
  bool addDetector(Context&, StrokeDetector*);

  void setParameters(Context&, const f32* parameters);
  void clearStrokes(Context&);
  /// After a failure the detectors are out of step until the strokes are cleared.
  bool appendStroke(Context&, const WideSequenceList*, u32 stroke);
  void clearSelection(Context&);
  void selectStrokes(Context&, u32 first, u32 last, u8 horizontal);
  void setStrokeValue(Context&, u32 position, f32 value);
  /// Of equal costs the first counts. An empty list answers like an inactive detector, with the kind -1.
  f64 scoreStroke(Context&, u32 position, i32* kind, f64 scale);

  struct Statics {
    i32 (*addDetector)(Context&, DetectorList*, StrokeDetector*);
  };
  static const Statics statics;
  static const Methods table;

 private:
  Array<Owned<StrokeDetector>, GrowExactly> detectors_;
};

}  // namespace tavorine
