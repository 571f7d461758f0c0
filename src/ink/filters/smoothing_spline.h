// Reinsch's cubic smoothing spline through the points of a stroke, with the length along the stroke as its parameter.
// It minimises the squared distances from the points plus a stiffness times the integral of its squared second
// derivative. That is a system of five bands, the same for x and y, and is solved in linear time.
#pragma once

#include "engines/plane.h"
#include "ink/measures/stroke_measures.h"

namespace tavorine {

/// A cubic piece by its four control points.
struct Bezier {
  PlaneVector p0, p1, p2, p3;
};

class SmoothingSpline {
 public:
  /// The stroke's points become the knots; equal neighbours make one.
  bool setKnots(Context&, StrokePoints);
  u32 knotCount() const { return knots_.count(); }
  /// The stroke's point that a knot stands for: the last of equal ones.
  u32 pointOf(u32 knot) const { return knots_[knot].point; }
  f64 length() const { return length_; }

  /// Needs three knots. False: the system has no solution.
  bool solve(f64 stiffness);
  /// From this knot to the next.
  Bezier piece(u32 knot) const;

  void release() { knots_.release(); }

 private:
  struct Knot {
    PlaneVector value;          ///< the point; after `solve` the spline's
    PlaneVector curvature;      ///< half the second derivative
    f64 chord, perChord;        ///< to the next knot, and 1 over that
    f64 pivot, lower1, lower2;  ///< of the factored system: this row's diagonal, and the two elements below it
    u32 point;
  };
  bool eliminate(f64 stiffness);
  /// The change of slope of one field at a knot.
  PlaneVector bendAt(u32 knot, PlaneVector Knot::*field) const;

  Array<Knot> knots_;
  f64 length_ = 0;
};

}  // namespace tavorine
