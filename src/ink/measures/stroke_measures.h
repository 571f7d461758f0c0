// Small measures of strokes that the processor, its filters, the line finders and the analyzer have in common. Each
// takes one pass over the points.
#pragma once

#include <cmath>
#include <numbers>

#include "core/ink/geometry.h"

namespace tavorine {

using StrokePoints = std::span<const Point<f32>>;

/// All points of the strokes [first, end).
template <class List>
auto pointsOfStrokes(List& ink, u32 first, u32 end) {
  const auto all = ink.points.all();
  return first < end ? all.subspan(ink.startOf(first), ink.ends[end - 1] - ink.startOf(first)) : all.first(0);
}

/// The squares are summed in single precision.
inline f64 chordLength(f32 dx, f32 dy) {
  return std::sqrt(f64(dx * dx + dy * dy));
}

/// Calls `visit(dx, dy)` for each step of a stroke, turned round where it leads upwards.
template <class Visit>
void forEachDownwardStep(StrokePoints stroke, Visit visit) {
  for (size_t i = 1; i < stroke.size(); i++) {
    const f32 dx = stroke[i].x - stroke[i - 1].x, dy = stroke[i].y - stroke[i - 1].y;
    dy < 0 ? visit(-dx, -dy) : visit(dx, dy);
  }
}

/// Highest and lowest points, the stroke's ends among them: k + 1 for k rises and falls, 0 for a level stroke.
u32 extremumCount(StrokePoints);
u32 extremumCount(const WideSequenceList&, u32 first, u32 end);

/// How much of the ink follows the grid of a coarse tablet.
struct GridSteps {
  void add(StrokePoints);
  f32 axisStepRatio() const { return steps ? f32(axisSteps) / f32(steps) : 0; }
  f32 cornerRatio() const { return steps > strokes ? f32(corners) / f32(steps - strokes) : 0; }

  u32 strokes = 0, steps = 0, axisSteps = 0, corners = 0;
};

/// Where the weight of a step lies.
enum class StepMass { AlongTheStep, AtItsMiddle };
/// Moments with each step weighted by its length. The last point weighs 1, so that a dot has a place too.
Moments strokeMoments(StrokePoints, StepMass);

inline void addMoments(Moments& sum, const Moments& more) {
  sum = {sum.n + more.n,         sum.sumX + more.sumX,   sum.sumY + more.sumY,
         sum.sumXX + more.sumXX, sum.sumYY + more.sumYY, sum.sumXY + more.sumXY};
}

/// Holds nothing yet: any box that it is united with replaces it.
inline constexpr Box EmptyBox = {std::numeric_limits<f32>::max(), std::numeric_limits<f32>::max(),
                                 std::numeric_limits<f32>::lowest(), std::numeric_limits<f32>::lowest()};

/// How far `count` observations are trusted: from 0 at `least` to 1 at `full`.
inline f32 evidenceRamp(i64 count, i64 least, i64 full) {
  if (full <= least) return count >= least ? 1 : 0;
  return std::clamp(f32(count - least) / f32(full - least), 0.0f, 1.0f);
}

constexpr f64 radiansOf(f32 degrees) {
  return f64(degrees) * std::numbers::pi / 180;
}

/// Ascending, with what is no number at the end. Sorting by `<` alone may leave the array when it meets one.
template <class Number>
constexpr bool sortsBefore(Number a, Number b) {
  return a < b || (a == a && b != b);  // NOLINT(misc-redundant-expression): only NaN differs from itself
}

}  // namespace tavorine
