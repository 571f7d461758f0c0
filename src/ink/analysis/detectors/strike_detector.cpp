/*
 * Prices a stroke as a single line struck through earlier writing. The writing is first gathered
 * from the selected earlier strokes that lie in the line's span and are not lines themselves. The
 * line is then compared with it in extent and centre, and judged by its own thinness, length and
 * crossings. The weighted sum depends on whether the outside value is known.
 */
#include "ink/analysis/detectors/strike_detector.h"

namespace tavorine {

namespace {

constexpr f64 BandMargin = 0.6;  ///< in scales, beyond both ends of the line
constexpr f64 LeastShareInBand = 0.3;
constexpr f64 CentreOffset = 0.1;  ///< in scales

f64 aspectOf(const StrokeEntry& entry) {
  return entry.width() > 0 ? entry.height() / entry.width() : 0;
}

}  // namespace

constinit const StrokeDetector::Methods Detector603::table = detectorMethods<Detector603>();

struct Detector603::Writing {
  Box box = EmptyBox;
  Moments moments = {};
};

f64 Detector603::mainSize(const StrokeEntry& entry) const {
  return horizontal_ ? entry.width() : aspectOf(entry);
}

f64 Detector603::otherSize(const StrokeEntry& entry) const {
  return horizontal_ ? aspectOf(entry) : entry.width();
}

bool Detector603::looksLikeALine(const StrokeEntry& entry) const {
  // Each term alone reaches 1 at a main size of 1.5, another size of 0.16 or a thinness of
  // 0.000144. In a row, a stroke 3 wide and 0.3 high uses up 0.25 + 0.39, which leaves 0.36 for
  // thinness. The scale plays no part.
  const f64 shortness = mainSize(entry) > 0 ? 2.25 / squared(mainSize(entry)) : 2.25 * UnlikeAMark;
  return entry.thinness / 0.000144 + shortness + squared(otherSize(entry)) / 0.0256 < 1;
}

/// The earlier strokes in the line's span, other lines left out.
Detector603::Writing Detector603::writingUnder(u32 position, f64 scale) const {
  const Interval line = along(entries_[position].box);
  const Interval band = {f32(f64(line.lo) - BandMargin * scale), f32(f64(line.hi) + BandMargin * scale)};
  Writing writing;
  for (const StrokeEntry& earlier : entries_.all().first(position)) {
    if (!earlier.selected) continue;
    const Interval own = along(earlier.box);
    // At a scale of 10, a line from 20 to 80 has a band from 14 to 86. A stroke from 5 to 20 lies
    // in it by 6, more than 0.3 * 15 = 4.5, and counts. One from -5 to 20 would need more than 7.5
    // and is left out. Strokes that miss the band give a negative overlap.
    const f64 overlap = std::min(own.hi, band.hi) - std::max(own.lo, band.lo);
    if (!(overlap > LeastShareInBand * runExtent(earlier)) || looksLikeALine(earlier)) continue;
    addMoments(writing.moments, earlier.moments);
    unionBox(writing.box, earlier.box);
  }
  return writing;
}

f64 Detector603::costOf(Context&, u32 position, f64 scale) const {
  const StrokeEntry& entry = entries_[position];
  const Writing writing = writingUnder(position, scale);
  const f64 crossings = crossingTerm(linkedCrossings(entry).crossings);
  // Measured against scale and size together, so a longer line may be thicker at the same cost.
  const f64 thickness = entry.thinness / squared(scale + mainSize(entry));
  const f64 smallness = smallnessTerm(mainSize(entry), scale);

  const Interval line = along(entry.box), written = along(writing.box);
  const Interval common = {std::max(line.lo, written.lo), std::min(line.hi, written.hi)};
  const Interval all = {std::min(line.lo, written.lo), std::max(line.hi, written.hi)};
  f64 uncovered = UnlikeAMark, offCentre = CentreOffset;
  // At a scale of 10, a line from 20 to 80 over writing from 25 to 90 shares 55 of 70 units, which
  // gives 15 / (10 + 60), about 0.21. Spans that do not meet keep 1000, which is squared below.
  if (common.lo < common.hi) uncovered = f64((all.hi - all.lo) - (common.hi - common.lo)) / (scale + runExtent(entry));
  // The term is 0 when the line's centre lies 0.1 scales past that of the writing. Without writing
  // it stays at 0.1.
  if (writing.moments.n > 0) offCentre += (centreAcross(writing.moments) - centreAcross(entry.moments)) / scale;

  // An unknown outside value adds no term, and thickness is then judged more mildly: a factor of
  // about 331 instead of 2500.
  if (entry.outsideValue < 0) {
    return 1 / squared(0.055) * thickness + squared(0.7) * crossings + squared(1.5) * smallness +
           1 / squared(0.8) * squared(uncovered) + 1 / squared(0.95) * squared(offCentre);
  }
  return thickness / squared(0.02) + crossings * squared(0.45) + smallness * squared(0.65) + squared(uncovered) +
         squared(offCentre) / squared(0.6) + squared(entry.outsideValue) / squared(1.2);
}

}  // namespace tavorine
