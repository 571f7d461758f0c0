// Brings strokes of any size and place into the 16-bit coordinates that features are taken from.
#pragma once

#include <limits>

#include "core/ink/ink_sequences.h"

namespace tavorine {

/// What has to be known of strokes before they can be fitted. Of several strokes it is the sum.
struct StrokeExtent {
  static constexpr f32 Far = std::numeric_limits<f32>::max();

  Box box = {Far, Far, -Far, -Far};  ///< as it is without points
  bool isWhole = true;               ///< all coordinates are whole numbers

  StrokeExtent() = default;
  explicit StrokeExtent(std::span<const Point<f32>> points);
  StrokeExtent& operator+=(const StrokeExtent& other) {
    unionBox(box, other.box);
    isWhole = isWhole && other.isWhole;
    return *this;
  }
  /// Of strokes [first, end).
  static StrokeExtent of(const WideSequenceList& ink, u32 first, u32 end) {
    return StrokeExtent(ink.points.all().subspan(ink.startOf(first), ink.startOf(end) - ink.startOf(first)));
  }
  /// All zero without points.
  Box bounds() const { return box.minX > box.maxX ? Box{} : box; }
};

struct FitSettings {
  bool alwaysCentre, alwaysScale;
  u16 side;  ///< of the square that ink is scaled to fill
};

/// Appends strokes to `out`. Ink that lies in the square already, in whole numbers, is taken as it is; what lies
/// outside is moved to have its centre at 0, and what is too large or not in whole numbers is scaled to the square. A
/// level or upright line keeps its length, as far as 16 bits can hold it.
class StrokeFitter {
 public:
  enum Mode { Copy, Centre, Scale };

  StrokeFitter(const StrokeExtent&, FitSettings);
  /// For other rules than these: a point is measured from `corner`, then from `centre`;
  /// `scale` counts only in the mode of that name, which rounds where the others cut off.
  StrokeFitter(Mode mode, Point<f32> corner, Point<f32> centre, f32 scale)
      : mode_(mode), corner_(corner), centre_(centre), scale_(scale) {}

  bool fit(Context&, std::span<const Point<f32>> stroke, PointSequenceList& out) const;
  /// Only its ends and two corners of its box: all that the features of a pair of strokes look at.
  bool fitOutline(Context&, std::span<const Point<f32>> stroke, const StrokeExtent&, PointSequenceList& out) const;
  static constexpr u32 OutlinePointCount = 4;

 private:
  Mode mode_;
  Point<f32> corner_{}, centre_{};  ///< the centre as seen from the corner
  f32 scale_ = 1;
};

}  // namespace tavorine
