// `CrossingDetector` finds an X over writing: two thin strokes in a row that cross each other once and end in the
// corners of their box, that cross other strokes and cover them, in the middle of the selection.
#pragma once

#include "ink/analysis/detectors/stroke_entries.h"

namespace tavorine {

class CrossingDetector final : public StrokePairDetector<CrossingDetector> {
 public:
  static constexpr u32 typeId = TypeId::CrossingDetector;
  static constexpr AnalysisKind kind = CrossKind;
  static constexpr AnalysisParameter parameter = CrossParameter;

  f64 pairCost(Context&, u32 first, f64 scale) const;

  static const Methods table;

 private:
  struct Features;
  Features pairFeatures(u32 first, f64 scale) const;
  bool crossesNextOnce(u32 first) const;
  f64 cornerTerm(const StrokeEntry&, const StrokeEntry&) const;
};

}  // namespace tavorine
