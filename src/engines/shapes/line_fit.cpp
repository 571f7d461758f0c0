/*
 * Fits a straight section to paths and rates how well they follow it. `accumulateLineMoments`
 * gathers the moments, whose main direction through the centroid is the line; the paths projected
 * onto it give the section's ends. `segmentFitError` then weighs gaps and sideways spread, and
 * `fitLine` writes the features. `LineFitter::reserve` must come before a fit, for at least as
 * many runs, and the moments must come from paths of some length, since they are divided by it.
 */
#include "engines/shapes/line_fit.h"

namespace tavorine {
namespace {

constexpr f64 GapWeight = 14.1, SpreadWeight = 725.0;  ///< of the fit error
constexpr f64 LineStrictness = 8;

// What a sorted place on the axis stands for: the near or far end of a path's projection, or of
// the section's.
enum PlaceKind : u32 { PathBegins, PathEnds, SectionBegins, SectionEnds };

ProjectionLine axisThroughCentroid(const Moments& moments, f64 angle) {
  const PlaneVector centroid = centroidOf(moments), direction = PlaneVector::atAngle(angle);
  return {centroid.x, centroid.y, direction.x, direction.y};
}

void project(PointRun run, ProjectionLine& line) {
  for (const Point<i16> point : run) extendProjectionRange(line, point.x, point.y);
}

}  // namespace

void accumulateLineMoments(Context& ctx, PointRun run, Moments& m) {
  // Integrates along each segment instead of summing points, so densely sampled stretches do not
  // weigh more. For x from 0 to 6 along a level segment, `sumX` grows by 18 and `sumXX` by 36 * 6
  // / 3 = 72. The sums are added to, so several runs can share one `Moments`; a run of a single
  // point adds nothing.
  for (size_t i = 1; i < run.size(); i++) {
    const PlaneVector p = PlaneVector::of(run[i - 1]), q = PlaneVector::of(run[i]);
    const f64 length = (q - p).length(ctx);
    m.n += length;
    m.sumX += (p.x + q.x) * length * 0.5;
    m.sumY += (p.y + q.y) * length * 0.5;
    m.sumXX += (p.x * q.x + p.x * p.x + q.x * q.x) * length / 3;
    m.sumYY += (p.y * q.y + p.y * p.y + q.y * q.y) * length / 3;
    m.sumXY += (2 * p.x * p.y + p.x * q.y + p.y * q.x + 2 * q.x * q.y) * length / 6;
  }
}

f64 perpendicularVariance(Context& ctx, const Moments& m) {
  // The smaller eigenvalue of the covariance matrix, here with all entries scaled by n^2 until the
  // last division. Variances of 9 and 1 without a mixed part give (10 - 8) / 2 = 1; a perfectly
  // straight path gives 0, but for rounding.
  const f64 xx = m.n * m.sumXX - m.sumX * m.sumX, yy = m.n * m.sumYY - m.sumY * m.sumY;
  const f64 xy = m.n * m.sumXY - m.sumX * m.sumY;
  return ((xx + yy) - ctx.maths->hostSqrt((xx - yy) * (xx - yy) + 4 * xy * xy)) / (2 * m.n * m.n);
}

NormalLine lineThroughCentroid(const Moments& m, PlaneVector direction) {
  // The direction turned by a quarter is the normal, and the third value makes a * x + b * y + c
  // vanish at the centroid.
  const f64 a = -direction.y, b = direction.x;
  return {a, b, (b * m.sumY + a * m.sumX) / -m.n};
}

NormalLine principalLine(Context& ctx, const Moments& moments) {
  return lineThroughCentroid(moments, PlaneVector::atAngle(momentOrientation(ctx, moments)));
}

bool LineFitter::reserve(Context& ctx, u32 mostRuns) {
  // Two places for each run and two for the section itself; 64 bits keep the sum from overflowing.
  const u64 count = 2 * (u64(mostRuns) + 1);
  return places_.resizeForOverwrite(ctx, count) && kinds_.resizeForOverwrite(ctx, count);
}

f64 LineFitter::segmentFitError(Context& ctx, const LineSection& section, PointRuns runs, const Moments& moments) {
  TAVORINE_CHECK(2 * (runs.size() + 1) <= places_.count());
  const ProjectionLine axis = axisThroughCentroid(moments, momentOrientation(ctx, moments));
  u32 count = 0;
  const auto addRange = [&](const ProjectionLine& range, PlaceKind begins, PlaceKind ends) {
    insertSortedByValue(places_.data(), kinds_.data(), count, begins, range.tMin);
    insertSortedByValue(places_.data(), kinds_.data(), count, ends, range.tMax);
  };
  for (const PointRun run : runs) {
    // A fresh copy of the axis for each path, or the ranges of the paths would run together.
    ProjectionLine range = axis;
    project(run, range);
    addRange(range, PathBegins, PathEnds);
  }
  ProjectionLine range = axis;
  for (const PlaneVector end : {section.from, section.to}) extendProjectionRange(range, end.x, end.y);
  addRange(range, SectionBegins, SectionEnds);

  f64 gaps = 0;
  i32 pathsHere = 0;
  bool inSection = false;
  // Sweeps from the farthest place to the nearest, so a path is entered at its end and left at its
  // beginning. A stretch counts as a gap where no path lies or where the section does not reach.
  // For a section from 0 to 10 and paths over 0 to 4 and 6 to 10, the gaps sum to 2. Places that
  // coincide add 0.
  for (u32 i = count - 1; i > 0; i--) {
    if (kinds_[i] == PathBegins || kinds_[i] == PathEnds) {
      pathsHere += kinds_[i] == PathEnds ? 1 : -1;
    } else {
      inSection = kinds_[i] == SectionEnds;
    }
    if (!inSection || pathsHere == 0) gaps += places_[i] - places_[i - 1];
  }
  // Both parts are squared lengths, so dividing by the section's squared length makes the error
  // independent of scale. A gap of 2 in a section of 10 without spread gives 4 * 14.1 / 100 =
  // 0.564.
  return (gaps * gaps * GapWeight + perpendicularVariance(ctx, moments) * SpreadWeight) / section.way().squaredLength();
}

LineFitter::Fit LineFitter::fitSection(Context& ctx, PointRuns runs, const Moments& moments) {
  f64 angle = momentOrientation(ctx, moments);
  if (angle < 0) angle += AngleWrap;
  ProjectionLine line = axisThroughCentroid(moments, angle);
  for (const PointRun run : runs) project(run, line);
  LineSection section;
  projectionRangeEnds(line, section.from.x, section.from.y, section.to.x, section.to.y);
  return {angle, section, segmentFitError(ctx, section, runs, moments)};
}

void LineFitter::fitLine(Context& ctx, PointRuns runs, const Moments& moments, const InkExtent& ink,
                         SubsetRecord& record) {
  const Fit fit = fitSection(ctx, runs, moments);
  const BoxI16 box = boundsOfRuns(runs);
  record.lineQuality = recorded(reciprocalOnePlus(LineStrictness * fit.error));
  // Doubling the angle makes both directions of a line equal: a level line gives 1, an upright one
  // -1, and either diagonal 0.
  record.lineOrientation = recorded(std::cos(2 * fit.angle));
  record.lineLength = recorded(fit.section.way().length(ctx) / ink.diagonal);
  record.centroidX = recorded(momentMeanX(moments) / ink.extentX);
  record.centroidY = recorded(momentMeanY(moments) / ink.extentY);
  record.boxWidth = recorded((box.maxX - box.minX) / ink.extentX);
  record.boxHeight = recorded((box.maxY - box.minY) / ink.extentY);
}

}  // namespace tavorine
