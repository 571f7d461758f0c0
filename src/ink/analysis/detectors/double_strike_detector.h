// `Detector604` finds two parallel lines, drawn one after the other through writing: both thin and long, crossing other
// strokes and covering them, a little below the middle of the selection.
#pragma once

#include "ink/analysis/detectors/stroke_entries.h"

namespace tavorine {

class Detector604 final : public StrokePairDetector<Detector604> {
 public:
  static constexpr u32 typeId = TypeId::DoubleStrikeDetector;
  static constexpr AnalysisKind kind = DoubleStrikeKind;
  static constexpr AnalysisParameter parameter = DoubleStrikeParameter;

  f64 pairCost(Context&, u32 first, f64 scale) const;

  static const Methods table;

 private:
  struct Features;
  Features pairFeatures(Context&, u32 first, f64 scale) const;
};

}  // namespace tavorine
