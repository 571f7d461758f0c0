/*
 * Fits one line through the middles of the steps between neighbouring points, and takes the height
 * from how far the steps scatter about it. Both `estimate` methods count the extrema first and use
 * a simple band when there are few. Otherwise `fitCentralLine` turns the strokes into chords,
 * starts from a level line and alternates `refit` with `varianceAbout`, since each refit needs the
 * variance about the line it starts from. `placeBand` then sets the base and top lines.
 */
#include "ink/filters/chord_line_filters.h"

namespace tavorine {

namespace {

constexpr u32 ExtremaForFit = 10, FitPasses = 10;

struct Chord {
  f32 x, y, weight;  ///< of its middle
};

struct CentralLine {
  f64 slope = 0, offset = 0;
  f64 variance = 0;  ///< of the chords about it

  f64 distanceOf(const Chord& chord) const { return f64(chord.y) - slope * f64(chord.x) - offset; }
};

bool collectChords(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, Array<Chord>& chords) {
  // A stroke gives fewer chords than it has points, so this room suffices for each
  // `appendReserved` below. No chord joins two strokes.
  if (!chords.reserve(ctx, pointsOfStrokes(ink, first, end).size())) return false;
  for (u32 stroke = first; stroke < end; stroke++) {
    const StrokePoints points = ink.sequence(stroke);
    for (size_t i = 1; i < points.size(); i++) {
      const Point<f32> a = points[i - 1], b = points[i];
      const f32 length = f32(chordLength(a.x - b.x, a.y - b.y));
      if (length == 0) continue;
      // From 0.5 for an upright step to 1 for a level one. A step of 3 across and 4 down, 5 long,
      // gets 0.8, cubed 0.512, and so weighs 2.56.
      const f32 levelness = 0.5f + std::abs(a.x - b.x) / (2 * length);
      chords.appendReserved({(a.x + b.x) / 2, (a.y + b.y) / 2, length * (levelness * levelness * levelness)});
    }
  }
  return true;
}

// Uses the full weights, not those that `refit` lowers with distance, so steps far from the line
// still widen the band.
f64 varianceAbout(const CentralLine& line, std::span<const Chord> chords, f64 totalWeight) {
  f64 sum = 0;
  for (const Chord& chord : chords) sum += f64(chord.weight) * line.distanceOf(chord) * line.distanceOf(chord);
  return sum / totalWeight;
}

/// One pass: a new slope and offset from the chords near the present line.
void refit(Context& ctx, std::span<const Chord> chords, f64 slopeBound, CentralLine& line) {
  Moments sums = {};
  for (const Chord& chord : chords) {
    const f64 distance = line.distanceOf(chord), x = chord.x, y = chord.y;
    // A step one deviation away keeps about 37 % of its weight, one three deviations away about
    // 0.01 %. The variance must be that about the present line: then some step lies within one
    // deviation, and the weights cannot all vanish.
    const f64 weight = f64(chord.weight) * ctx.maths->hostExp(-distance * distance / line.variance);
    addMoments(sums, {weight, weight * x, weight * y, weight * x * x, 0, weight * x * y});
  }
  const f64 meanX = momentMeanX(sums), meanY = momentMeanY(sums), spreadX = sums.sumXX / sums.n - meanX * meanX;
  const f64 slope = (sums.sumXY / sums.n - meanX * meanY) / spreadX;
  line.slope = spreadX > 0 && std::isfinite(slope) ? boundedSlope(slope, -slopeBound, slopeBound) : 0;
  // Taken after the slope is bounded, so that the line still passes through the weighted mean.
  line.offset = meanY - line.slope * meanX;
}

template <class Settings>
bool fitCentralLine(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, u32 extrema,
                    const Settings& settings, CentralLine& line) {
  Array<Chord> chords;
  if (!collectChords(ctx, ink, first, end, chords)) return false;
  if (chords.empty()) return true;
  f64 totalWeight = 0, sumY = 0;
  bool hasWidth = false;  // else the slope would be one rounding error divided by another
  for (const Chord& chord : chords) {
    totalWeight += f64(chord.weight);
    sumY += f64(chord.weight * chord.y);
    hasWidth |= chord.x != chords[0].x;
  }
  const f32 slopeBound = hasWidth ? evidenceRamp(extrema, 0, settings.slopeRampExtrema) * settings.maxSlope : 0;
  line.offset = sumY / totalWeight;
  line.variance = varianceAbout(line, chords.all(), totalWeight);
  // At variance 0 the steps lie on the line already, and `refit` would divide by it.
  for (u32 pass = 0; pass < FitPasses && line.variance > 0; pass++) {
    refit(ctx, chords.all(), slopeBound, line);
    line.variance = varianceAbout(line, chords.all(), totalWeight);
  }
  return true;
}

/// The base line lies `deviationsBelow` under the central line, the top line one deviation above it.
void placeBand(const CentralLine& line, f64 deviationsBelow, EstimatedLines& found) {
  // With offset 100 and variance 25 the top line is at 95; the base line is at 100 for
  // `deviationsBelow` 0 and at 105 for 1.
  const f64 deviation = std::sqrt(line.variance);
  found.slope = line.slope;
  found.lines[EstimatedLines::Base] = line.offset + deviationsBelow * deviation;
  found.lines[EstimatedLines::Top] = line.offset - deviation;
}

}  // namespace

bool InkFilter612::estimate(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, u32,
                            EstimatedLines& found) const {
  const u32 extrema = extremumCount(ink, first, end);
  if (extrema < ExtremaForFit) {
    estimateSimpleBand(pointsOfStrokes(ink, first, end), PointLike::WithoutWidth, found);
    return true;
  }
  CentralLine line;
  const bool fitted = fitCentralLine(ctx, ink, first, end, extrema, settings_, line);
  placeBand(line, 0, found);
  // Has to follow `placeBand`, whose lines it blends.
  if (extrema < ExtremaForPlainFit) blendWithSimpleBand(pointsOfStrokes(ink, first, end), found);
  return fitted;
}

bool InkFilter671::estimate(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, u32,
                            EstimatedLines& found) const {
  const u32 extrema = extremumCount(ink, first, end);
  if (extrema < ExtremaForFit) {
    estimateSimpleBand(pointsOfStrokes(ink, first, end), PointLike::WithoutWidthAndHeight, found);
    return true;
  }
  CentralLine line;
  const bool fitted = fitCentralLine(ctx, ink, first, end, extrema, settings_, line);
  placeBand(line, 1, found);
  return fitted;
}

constinit const InkFilter612::Methods InkFilter612::table = filterMethods<InkFilter612>();
constinit const InterfaceEntry InkFilter612::interfaces[] = {
    storable<InkFilter612>, {InkRangeOps::interfaceId, &rangeOps<InkFilter612>}, {}};

constinit const InkFilter671::Methods InkFilter671::table = filterMethods<InkFilter671>();
constinit const InterfaceEntry InkFilter671::interfaces[] = {
    storable<InkFilter671>, {InkRangeOps::interfaceId, &rangeOps<InkFilter671>}, {}};

}  // namespace tavorine
