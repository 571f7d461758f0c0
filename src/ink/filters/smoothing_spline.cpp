#include "ink/filters/smoothing_spline.h"

namespace tavorine {

bool SmoothingSpline::setKnots(Context& ctx, StrokePoints stroke) {
  knots_.clear();
  length_ = 0;
  if (!knots_.reserve(ctx, stroke.size())) return false;
  Point<f32> before = {};
  for (u32 i = 0; i < stroke.size(); i++) {
    if (i > 0) {
      const f64 chord = chordLength(stroke[i].x - before.x, stroke[i].y - before.y);
      if (chord == 0) {
        knots_.last().point = i;
        continue;
      }
      knots_.last().chord = chord;
      knots_.last().perChord = 1 / chord;
      length_ += chord;
    }
    before = stroke[i];
    knots_.appendReserved({.value = PlaneVector::of(before), .point = i});
  }
  return true;
}

PlaneVector SmoothingSpline::bendAt(u32 i, PlaneVector Knot::*field) const {
  const Knot& knot = knots_[i];
  PlaneVector bend = {0, 0};
  if (i + 1 < knots_.count()) bend = (knots_[i + 1].*field - knot.*field) * knot.perChord;
  if (i > 0) bend = bend - (knot.*field - knots_[i - 1].*field) * knots_[i - 1].perChord;
  return bend;
}

// With Q the matrix of `bendAt` the curvatures c of the inner knots solve (T + 6 stiffness QᵀQ) c = 3 Qᵀ values, where
// T has the chords beside its diagonal and twice their sum on it. The matrix is symmetric and is factored as L D Lᵀ.
// The knots at both ends have no row, and zeros in its place.
bool SmoothingSpline::eliminate(f64 stiffness) {
  const f64 weight = 6 * stiffness;
  for (u32 i = 1; i + 1 < knots_.count(); i++) {
    Knot& row = knots_[i];
    const Knot &above = knots_[i - 1], &twoAbove = knots_[i < 2 ? 0 : i - 2];
    const f64 before = above.perChord, here = row.perChord, after = knots_[i + 1].perChord;
    const f64 diagonal =
        2 * (above.chord + row.chord) + weight * (before * before + (before + here) * (before + here) + here * here);
    const f64 beside = row.chord - weight * here * (before + 2 * here + after);

    row.pivot =
        diagonal - above.lower1 * above.lower1 * above.pivot - twoAbove.lower2 * twoAbove.lower2 * twoAbove.pivot;
    if (row.pivot == 0) return false;
    row.lower1 = (beside - above.lower2 * above.lower1 * above.pivot) / row.pivot;
    row.lower2 = weight * here * after / row.pivot;
    row.curvature = bendAt(i, &Knot::value) * 3 - above.curvature * above.lower1 - twoAbove.curvature * twoAbove.lower2;
  }
  return true;
}

bool SmoothingSpline::solve(f64 stiffness) {
  if (!eliminate(stiffness)) return false;
  const u32 last = knots_.count() - 1;
  for (u32 i = last - 1; i >= 1; i--) {
    Knot& row = knots_[i];
    row.curvature = row.curvature / row.pivot - knots_[i + 1].curvature * row.lower1 -
                    knots_[std::min(i + 2, last)].curvature * row.lower2;
  }
  for (u32 i = 0; i <= last; i++) knots_[i].value = knots_[i].value - bendAt(i, &Knot::curvature) * (2 * stiffness);
  return true;
}

Bezier SmoothingSpline::piece(u32 knot) const {
  const Knot &from = knots_[knot], &to = knots_[knot + 1];
  const f64 h = from.chord, third = h / 3;
  const PlaneVector tangent = (to.value - from.value) * from.perChord - (from.curvature * 2 + to.curvature) * third;
  return {from.value, from.value + tangent * third, from.value + (tangent * 2 + from.curvature * h) * third, to.value};
}

}  // namespace tavorine
