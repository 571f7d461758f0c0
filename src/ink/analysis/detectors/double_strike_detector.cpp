/*
 * Prices two strokes in a row as a double line through writing. Both are measured for thinness and
 * length, for what they cross and cover, for their place across the selection and for the angle
 * between them. The cost is a weighted sum of these terms, with one set of weights for a known
 * outside value and one for an unknown.
 */
#include "ink/analysis/detectors/double_strike_detector.h"

namespace tavorine {

namespace {

// Moves the centre that the pair is compared with: at a scale of 100 it lies 3.5 units past the
// centre of the selection.
constexpr f64 CentreOffset = 0.035;  ///< in scales

f64 mainAxisOf(Context& ctx, const StrokeEntry& entry) {
  const InkScatter s(entry.moments);
  return ctx.maths->hostAtan2(2 * s.xy, s.xx - s.yy) / 2;
}

/// From 0 to a right angle.
f64 angleBetween(Context& ctx, const StrokeEntry& a, const StrokeEntry& b) {
  // An axis has no direction, so a difference beyond a right angle is folded back: axes at 80 and
  // -80 degrees are 160 apart and count as 20.
  const f64 angle = std::abs(mainAxisOf(ctx, a) - mainAxisOf(ctx, b));
  return angle > std::numbers::pi / 2 ? std::numbers::pi - angle : angle;
}

}  // namespace

constinit const StrokeDetector::Methods Detector604::table = detectorMethods<Detector604>();

struct Detector604::Features {
  f64 crossings = UnlikeAMark, thickness = UnlikeAMark, smallness = UnlikeAMark, uncovered = UnlikeAMark;
  f64 offCentre = UnlikeAMark, outsideValue = UnlikeAMark, angle = UnlikeAMark;
};

Detector604::Features Detector604::pairFeatures(Context& ctx, u32 first, f64 scale) const {
  // All terms then stay at 1000, and the outside value alone costs 1000² / 1.6², about 390,000.
  if (!hasPartner(first)) return {};
  const StrokeEntry &a = entries_[first], &b = entries_[first + 1];
  const CrossedStrokes underA = linkedCrossings(a), underB = linkedCrossings(b);
  Box under = underA.box;
  unionBox(under, underB.box);
  return {
      .crossings = crossingTerm(underA.crossings) + crossingTerm(underB.crossings),
      .thickness = (a.thinness + b.thinness) / squared(scale),
      .smallness = smallnessTerm(runExtent(a), scale) + smallnessTerm(runExtent(b), scale),
      .uncovered = coverTerm({a.box, b.box, under}),
      .offCentre = offCentreTerm(a, b, centreAcross(selection_) + CentreOffset * scale, scale),
      .outsideValue = a.outsideValue,
      .angle = squared(angleBetween(ctx, a, b)),
  };
}

f64 Detector604::pairCost(Context& ctx, u32 first, f64 scale) const {
  const Features f = pairFeatures(ctx, first, scale);
  // The angle comes in squared: 0.3 radians give 0.09, which adds 0.01 here and about 0.18 in the
  // sum below.
  if (f.outsideValue < 0) {
    return 1 / squared(0.15) * f.thickness + squared(0.5) * f.crossings + squared(0.4) * f.smallness +
           1 / squared(1.8) * f.uncovered + 1 / squared(0.75) * f.offCentre + 1 / squared(3) * f.angle;
  }
  return f.thickness / squared(0.165) + f.crossings * squared(0.32) + f.smallness * squared(0.5) +
         f.uncovered / squared(4.7) + f.offCentre / squared(0.45) + squared(f.outsideValue) / squared(1.6) +
         f.angle / squared(0.7);
}

}  // namespace tavorine
