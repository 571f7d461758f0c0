/*
 * Prices two strokes in a row as the arms of an X. The pair is first measured as a set of
 * penalties, which are then added up with fixed weights. A pair that does not cross exactly once
 * is not measured and keeps the default penalties. Positions are taken along and across the
 * writing, so rows and columns share one set of formulas.
 */
#include "ink/analysis/detectors/crossing_detector.h"

namespace tavorine {

namespace {

/// With x along the writing, and the start before the end in that direction.
struct StrokeEnds {
  StrokeEnds(StrokePoints points, bool horizontal) : start(points.front()), end(points.back()) {
    if (!horizontal) *this = {{start.y, start.x}, {end.y, end.x}};
    if (end.x < start.x) std::swap(start, end);
  }
  StrokeEnds(Point<f32> from, Point<f32> to) : start(from), end(to) {}
  Point<f32> start, end;
};

f64 squaredDistance(Point<f32> point, f32 x, f32 y) {
  return squared(point.x - x) + squared(point.y - y);
}

f64 diagonalOf(const StrokeEntry& entry) {
  return std::sqrt(squared(entry.height()) + squared(entry.width()));
}

}  // namespace

constinit const StrokeDetector::Methods CrossingDetector::table = detectorMethods<CrossingDetector>();

struct CrossingDetector::Features {
  f64 crossings = UnlikeAMark, thickness = UnlikeAMark, offCorners = UnlikeAMark, smallness = UnlikeAMark;
  f64 uncovered = UnlikeAMark, offCentre = UnlikeAMark, outsideValue = UnlikeAMark;
};

// Looks at just the last link of the second stroke, so it relies on a link to `first`, if there is
// one, being stored last.
bool CrossingDetector::crossesNextOnce(u32 first) const {
  if (!hasPartner(first) || !entries_[first].selected) return false;
  const std::span<const CrossingLink> links = linksOf(entries_[first + 1]);
  return !links.empty() && links.back().earlier == first && links.back().crossings == 1;
}

f64 CrossingDetector::cornerTerm(const StrokeEntry& a, const StrokeEntry& b) const {
  Box box = a.box;
  unionBox(box, b.box);
  const Interval run = along(box), across = extentAcross(box, horizontal_);
  const f64 diagonal = std::sqrt(squared(run.hi - run.lo) + squared(across.hi - across.lo));
  // Both strokes lie in a single point, and the division below would be by zero.
  if (diagonal == 0) return UnlikeAMark;

  StrokeEnds falling(ink_->sequence(a.stroke), horizontal_), rising(ink_->sequence(b.stroke), horizontal_);
  // The arm that starts at the smaller y becomes the falling one, so it does not matter which was
  // drawn first.
  if (rising.start.y < falling.start.y) std::swap(falling, rising);
  // In a box of 3 by 4 the diagonal is 5, so four ends that each miss their corner by 1 give 4 /
  // 25 = 0.16.
  return (squaredDistance(falling.start, run.lo, across.lo) + squaredDistance(rising.start, run.lo, across.hi) +
          squaredDistance(falling.end, run.hi, across.hi) + squaredDistance(rising.end, run.hi, across.lo)) /
         squared(diagonal);
}

CrossingDetector::Features CrossingDetector::pairFeatures(u32 first, f64 scale) const {
  // The defaults include an outside value of 1000. It is not negative, so `pairCost` uses its
  // second sum, where this term alone is 1000² / 1.4², about 510,000.
  if (!crossesNextOnce(first)) return {};
  const StrokeEntry &a = entries_[first], &b = entries_[first + 1];
  const CrossedStrokes underA = linkedCrossings(a), underB = linkedCrossings(b, first);
  Box under = underA.box;
  unionBox(under, underB.box);
  return {
      .crossings = crossingTerm(underA.crossings) + crossingTerm(underB.crossings),
      .thickness = (a.thinness + b.thinness) / squared(scale),
      .offCorners = cornerTerm(a, b),
      .smallness = smallnessTerm(diagonalOf(a), scale) + smallnessTerm(diagonalOf(b), scale),
      .uncovered = coverTerm({a.box, b.box, under}),
      .offCentre = offCentreTerm(a, b, centreAcross(selection_), scale),
      .outsideValue = a.outsideValue,
  };
}

f64 CrossingDetector::pairCost(Context&, u32 first, f64 scale) const {
  const Features f = pairFeatures(first, scale);
  // A negative value is unknown, so it is left out and the other terms get weights of their own:
  // thickness counts about 31 times here and 278 times below.
  if (f.outsideValue < 0) {
    return 1 / squared(0.18) * f.thickness + squared(0.26) * f.crossings + 1 / squared(1.1) * f.offCorners +
           squared(0.52) * f.smallness + 1 / squared(1.8) * f.uncovered + 1 / squared(3) * f.offCentre;
  }
  return f.thickness / squared(0.06) + f.crossings * squared(0.02) + f.offCorners / squared(0.7) +
         f.smallness * squared(0.34) + f.uncovered / squared(2.1) + f.offCentre / squared(0.6) +
         squared(f.outsideValue) / squared(1.4);
}

}  // namespace tavorine
