// Brings the ink of one character into the 16-bit coordinates that features are taken from, and its line with it.
#pragma once

#include <optional>

#include "engines/features/stroke_fitting.h"

namespace tavorine {

struct InkCandidateParameters;

/// Small letters stand on `base` and reach up to base - height.
struct WritingLine {
  f32 base, height;
};

/// The line in the coordinates of fitted ink. Networks were trained with these defaults for "no line".
struct InkReference {
  i16 refBase = 0, refHeight = -1;
};

class InkMapping {
 public:
  /// Scales, centres or copies, as the model's modes say for this ink. A model that never does the first two measures
  /// in line heights.
  InkMapping(const InkCandidateParameters&, const StrokeExtent&, std::optional<WritingLine>);
  /// Scales so that neither the box, nor the line's height, nor the way from the box's top to the line exceed `side`.
  InkMapping(f32 side, const Box&, std::optional<WritingLine>);

  /// As a new stroke of `out`.
  bool append(Context&, std::span<const Point<f32>> stroke, PointSequenceList& out) const;
  InkReference reference() const { return reference_; }

 private:
  void scaleInto(f32 side, const Box&, std::optional<WritingLine>);

  StrokeFitter fitter_{StrokeFitter::Copy, {}, {}, 1};
  std::optional<WritingLine> unit_;  ///< when measuring in line heights: each is `side_` long
  f32 side_ = 0;
  InkReference reference_;
};

}  // namespace tavorine
