// Which arc of their ellipse some paths cover: points at equal steps are sorted by their angle on it, and the arc is
// what the widest gap leaves.
#pragma once

#include "core/array.h"
#include "engines/shapes/ellipse_fit.h"

namespace tavorine {

class ArcFinder {
 public:
  /// Parameters of the ellipse; the end is not below the start.
  struct Arc {
    f64 start, end;
  };

  bool reserve(Context&, u32 mostRuns);
  Arc fitEllipseArc(Context&, const Ellipse&, PointRuns);
  /// The values of the ellipse and of its arc.
  void fitEllipse(Context&, PointRuns, const InkExtent&, SubsetRecord&);

 private:
  void resample(Context&, PointRuns);
  void sortByParameter(Context&, const Ellipse&);
  f64 snapped(const Ellipse&, f64 parameter, PlaneVector target) const;

  Array<PlaneVector> points_;
  Array<f64> parameters_;
  Array<u32> pointOfParameter_;
  Array<PlaneVector, GrowExactly> turns_;  ///< cosine and sine of the parameters that ends snap to
};

}  // namespace tavorine
