// `Detector603` finds one line through earlier writing: thin, long, crossing other strokes, as long as the strokes that
// lie in its span, and a little below their middle. A score looks at all earlier entries.
#pragma once

#include "ink/analysis/detectors/stroke_entries.h"

namespace tavorine {

class Detector603 final : public MarkDetector<Detector603> {
 public:
  static constexpr u32 typeId = TypeId::StrikeDetector;
  static constexpr AnalysisKind kind = StrikeKind;
  static constexpr AnalysisParameter parameter = StrikeParameter;

  f64 costOf(Context&, u32 position, f64 scale) const;

  static const Methods table;

 private:
  struct Writing;
  Writing writingUnder(u32 position, f64 scale) const;
  bool looksLikeALine(const StrokeEntry&) const;
  /// In a column, width and aspect change places.
  f64 mainSize(const StrokeEntry&) const;
  f64 otherSize(const StrokeEntry&) const;
};

}  // namespace tavorine
