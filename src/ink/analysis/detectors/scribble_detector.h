// `Detector606` finds a stroke that goes back and forth over writing: a long path that keeps to two nearly opposite
// directions, crosses earlier strokes, covers them and is centred on them.
#pragma once

#include "ink/analysis/detectors/stroke_entries.h"

namespace tavorine {

class Detector606 final : public MarkDetector<Detector606> {
 public:
  static constexpr u32 typeId = TypeId::ScribbleDetector;
  static constexpr AnalysisKind kind = ScribbleKind;
  static constexpr AnalysisParameter parameter = ScribbleParameter;

  bool appendStroke(Context&, const WideSequenceList*, u32 stroke);
  f64 costOf(Context&, u32 position, f64 scale) const;

  static const Methods table;
};

}  // namespace tavorine
