/*
 * Holds the estimates that need no fitting, made from the mean and deviation of y, and the step
 * that levels strokes by a line already found.
 */
#include "ink/filters/line_normalising.h"

namespace tavorine {

namespace {

struct Spread {
  f64 mean, deviation;
};

/// Of y. The sums count from the first point, which keeps their precision far from the origin.
Spread meanAndDeviation(StrokePoints points) {
  if (points.empty()) return {0, 0};
  const f64 origin = points[0].y, count = f64(points.size());
  f64 sum = 0, squares = 0;
  for (const Point<f32> point : points) {
    const f64 y = f64(point.y) - origin;
    sum += y;
    squares += y * y;
  }
  // For y of 10 and 14 the sums are 4 and 16, which gives mean 12 and deviation 2. Rounding can
  // push the variance just below zero, hence the floor before the root.
  return {origin + sum / count, std::sqrt(std::max((count * squares - sum * sum) / (count * count), 0.0))};
}

}  // namespace

void estimateSimpleBand(StrokePoints points, PointLike pointLike, EstimatedLines& found) {
  constexpr f64 WidestFactor = 5, UnitPerWidth = 0.05;
  const auto [mean, deviation] = meanAndDeviation(points);
  const Box box = boundsOfPointsF32(points);
  const f64 width = box.maxX - box.minX, height = box.maxY - box.minY;
  // Ink 60 wide and 10 high has factor 4; with a deviation of 2 the unit is 3, so the band reaches
  // 12 to either side of the mean.
  const f64 factor = height == 0 ? WidestFactor : std::clamp(width / height - 2, 1.0, WidestFactor);
  const bool isPoint = width == 0 && (height == 0 || pointLike == PointLike::WithoutWidth);
  const f64 unit = isPoint ? 1 : std::max(UnitPerWidth * width, deviation);
  found.slope = 0;
  found.lines[EstimatedLines::Base] = mean + factor * unit;
  found.lines[EstimatedLines::Top] = mean - factor * unit;
}

void blendWithSimpleBand(StrokePoints points, EstimatedLines& found) {
  const auto [mean, deviation] = meanAndDeviation(points);
  f64 &base = found.lines[EstimatedLines::Base], &top = found.lines[EstimatedLines::Top];
  found.slope /= 2;
  // Mean 50, deviation 4 and a fitted base of 60 give 57.
  base = (mean + base + deviation) / 2;
  top = (mean + top - deviation) / 2;
}

void levelStrokes(WideSequenceList& ink, u32 first, u32 end, const LineTarget& target, LineMetrics& line) {
  const std::span<Point<f32>> points = pointsOfStrokes(ink, first, end);
  Levelling(line, boundsOfPointsF32(points), target, Levelling::FlatLine::HeightFromWidth).applyTo(points, line);
}

}  // namespace tavorine
