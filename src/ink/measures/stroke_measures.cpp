/*
 * Turns, grid steps and moments are all summed over pairs of neighbouring points, so a stroke of
 * one point adds no step. Results of several strokes can be added up, as no pair reaches from one
 * stroke into the next.
 */
#include "ink/measures/stroke_measures.h"

namespace tavorine {

u32 extremumCount(StrokePoints stroke) {
  u32 runs = 0;
  i32 direction = 0;
  for (size_t i = 1; i < stroke.size(); i++) {
    const i32 now = (stroke[i].y > stroke[i - 1].y) - (stroke[i].y < stroke[i - 1].y);
    // A level step neither ends a run nor begins one: the heights 0, 1, 1, 2, 0 make two runs and
    // so three extrema.
    if (now == 0 || now == direction) continue;
    direction = now;
    runs++;
  }
  return runs ? runs + 1 : 0;
}

u32 extremumCount(const WideSequenceList& ink, u32 first, u32 end) {
  u32 count = 0;
  for (u32 stroke = first; stroke < end; stroke++) count += extremumCount(ink.sequence(stroke));
  return count;
}

void GridSteps::add(StrokePoints stroke) {
  strokes++;
  bool wasUpright = false, wasLevel = false;
  for (size_t i = 1; i < stroke.size(); i++) {
    const bool upright = stroke[i].x == stroke[i - 1].x, level = stroke[i].y == stroke[i - 1].y;
    steps++;
    axisSteps += upright || level;
    // Only steps that follow each other directly make a corner; a slanting step between them
    // clears both marks.
    corners += (wasUpright && level) || (wasLevel && upright);
    wasUpright = upright;
    wasLevel = level;
  }
}

namespace {

Moments massAt(f64 x, f64 y, f64 weight) {
  return {weight, weight * x, weight * y, weight * x * x, weight * y * y, weight * x * y};
}

Moments stepMoments(Point<f32> from, Point<f32> to, StepMass mass) {
  const f64 x0 = from.x, y0 = from.y, x1 = to.x, y1 = to.y;
  const f64 length = std::sqrt((y1 - y0) * (y1 - y0) + (x1 - x0) * (x1 - x0));
  if (mass == StepMass::AtItsMiddle) return massAt((x0 + x1) * 0.5, (y0 + y1) * 0.5, length);
  // The exact integrals along the step. From x = 0 to 3 at one height the sum of x² is 3 * 9 / 3 =
  // 9, where the middle alone would give 6.75.
  return {length,
          length * (x0 + x1) * 0.5,
          length * (y0 + y1) * 0.5,
          length * (x0 * x0 + x0 * x1 + x1 * x1) / 3,
          length * (y0 * y0 + y0 * y1 + y1 * y1) / 3,
          length * (2 * x0 * y0 + x0 * y1 + x1 * y0 + 2 * x1 * y1) / 6};
}

}  // namespace

Moments strokeMoments(StrokePoints stroke, StepMass mass) {
  Moments sum{};
  for (size_t i = 1; i < stroke.size(); i++) addMoments(sum, stepMoments(stroke[i - 1], stroke[i], mass));
  if (!stroke.empty()) addMoments(sum, massAt(stroke.back().x, stroke.back().y, 1));
  return sum;
}

}  // namespace tavorine
