// Straight lines through paths. The moments are integrals along the path, so that a stretch counts by its length and
// not by its number of points; the best line is their principal axis.
#pragma once

#include "core/ink/geometry.h"
#include "engines/plane.h"
#include "engines/shapes/subset_record.h"

namespace tavorine {

struct LineSection {
  PlaneVector from, to;
  PlaneVector way() const { return to - from; }
  f64 squaredDistanceTo(PlaneVector point) const {
    return pointSegmentDistanceSq(point.x, point.y, from.x, from.y, to.x, to.y);
  }
};

/// a x + b y + c = 0.
struct NormalLine {
  f64 a, b, c;
  /// False for parallel lines.
  bool meets(const NormalLine& other, PlaneVector& at) const {
    return intersectLines(at.x, at.y, a, b, c, other.a, other.b, other.c);
  }
};

void accumulateLineMoments(Context&, PointRun, Moments&);
inline Moments joinedMoments(const Moments& a, const Moments& b) {
  return {a.n + b.n, a.sumX + b.sumX, a.sumY + b.sumY, a.sumXX + b.sumXX, a.sumYY + b.sumYY, a.sumXY + b.sumXY};
}
inline PlaneVector centroidOf(const Moments& moments) {
  return {momentMeanX(moments), momentMeanY(moments)};
}
/// The mean squared distance from the principal axis.
f64 perpendicularVariance(Context&, const Moments&);
/// The line through the centroid along a direction of length 1.
NormalLine lineThroughCentroid(const Moments&, PlaneVector direction);
NormalLine principalLine(Context&, const Moments&);

/// Fits sections to paths and tells how badly they fit. It keeps the room for that.
class LineFitter {
 public:
  struct Fit {
    f64 angle;
    LineSection section;
    f64 error;
  };

  bool reserve(Context&, u32 mostRuns);

  /// Grows with the spread of the paths across their axis, and with the stretches along it that belong to the section
  /// or to the paths but not to both. It does not depend on their size.
  f64 segmentFitError(Context&, const LineSection&, PointRuns, const Moments&);
  /// The section through the centroid that the paths fall upon.
  Fit fitSection(Context&, PointRuns, const Moments&);
  /// The values of the line and of the box. The paths have some length.
  void fitLine(Context&, PointRuns, const Moments&, const InkExtent&, SubsetRecord&);

 private:
  Array<f64> places_;  ///< along the axis, where something begins or ends
  Array<u32> kinds_;
};

}  // namespace tavorine
