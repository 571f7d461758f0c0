/*
 * Prices a stroke as a scribble over earlier writing. When a stroke is appended, its path is
 * sorted by direction once, and the length and zigzag are kept in its entry. The cost then adds
 * these to what the stroke crosses, how well it covers that, and how far their centres lie apart.
 */
#include "ink/analysis/detectors/scribble_detector.h"

#include "core/maths/numbers.h"

namespace tavorine {

namespace {

constexpr u32 Directions = 14, BackAgain = 8;  ///< the way back lies so many bins from the way there

/// The zigzag is the share of the path that lies outside the best pair of directions.
void measurePath(Context& ctx, StrokePoints points, StrokeEntry& entry) {
  constexpr f64 pi = std::numbers::pi;
  f64 bins[Directions] = {}, total = 0;
  for (size_t i = 1; i < points.size(); i++) {
    const f32 dx = points[i].x - points[i - 1].x, dy = points[i].y - points[i - 1].y;
    const f64 length = chordLength(dx, dy);
    if (!(length > 0)) continue;
    // A step straight right falls into bin 7 and one straight left into bin 0. An angle of -pi
    // would give 14, one past the end, hence the limit on the next line.
    const u32 bin = truncateTo<u32>((pi - ctx.maths->hostAtan2(dy, dx)) * Directions / (2 * pi));
    bins[std::min(bin, Directions - 1)] += length;
    total += length;
  }
  entry.pathLength = total;
  // Stays at this value when the path has no length, as there is nothing to divide by. Otherwise,
  // with 40 of 100 units in bin 2 and 50 in bin 10, the share outside is 0.1.
  entry.zigzag = UnlikeAMark;
  for (u32 bin = 0; total > 0 && bin < Directions; bin++) {
    entry.zigzag = std::min(entry.zigzag, (total - (bins[bin] + bins[(bin + BackAgain) % Directions])) / total);
  }
}

}  // namespace

constinit const StrokeDetector::Methods Detector606::table = detectorMethods<Detector606>();

bool Detector606::appendStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
  if (!StrokeEntryDetector::appendStroke(ctx, ink, stroke)) return false;
  // An inactive detector has no entry for this stroke, so there is no last one to fill in.
  if (isActive()) measurePath(ctx, ink->sequence(stroke), entries_.last());
  return true;
}

f64 Detector606::costOf(Context&, u32 position, f64 scale) const {
  const StrokeEntry& entry = entries_[position];
  const CrossedStrokes under = linkedCrossings(entry);
  const f64 crossings = crossingTerm(under.crossings);
  const f64 shortness = smallnessTerm(entry.pathLength, scale);
  const f64 uncovered = coverTerm({entry.box, under.box});
  // With nothing crossed there is no centre to compare, and the term adds no cost.
  const f64 offCentre = under.moments.n > 0 ? (centreAcross(under.moments) - centreAcross(entry.moments)) / scale : 0;
  if (entry.outsideValue < 0) {
    return squared(1.4) * shortness + squared(3.4) * crossings +
           squared(0.08) * smallnessTerm(runExtent(entry), scale) + 1 / squared(1.75) * uncovered +
           1 / squared(0.45) * squared(offCentre) + entry.zigzag;
  }
  return shortness * squared(2.9) + crossings * squared(1.8) + uncovered / squared(2.8) +
         squared(offCentre) * squared(0.25) + entry.zigzag / 0.8 + squared(entry.outsideValue) / squared(1.9);
}

}  // namespace tavorine
