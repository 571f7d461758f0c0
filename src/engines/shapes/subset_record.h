// What the shape fits read and what they give.
#pragma once

#include <span>

#include "core/ink/ink_sequences.h"

namespace tavorine {

/// A path. No point equals the one before it.
using PointRun = std::span<const Point<i16>>;
/// The fits take at least one path, and none that is empty.
using PointRuns = std::span<const PointRun>;

inline BoxI16 boundsOfRuns(PointRuns runs) {
  BoxI16 box = boundsOfPointsI16(runs[0]);
  for (const PointRun run : runs.subspan(1)) unionBox(box, boundsOfPointsI16(run));
  return box;
}

/// The whole ink, which begins at the origin. Places and sizes are given as shares of it.
struct InkExtent {
  f64 extentX, extentY, diagonal;
};

/// How well some paths make a line, an ellipse, a triangle, a quadrilateral and a pair of lines. Qualities reach from 0
/// to 1. The values of a shape that cannot be formed stay as they are here.
struct SubsetRecord {
  f32 lineQuality = 0, lineOrientation = 0, lineLength = 0, centroidX = 0, centroidY = 0, boxWidth = 0, boxHeight = 0;
  f32 ellipseQuality = 0, ellipseAxisRatio = 0, arcExtent = 0, ellipseCenterX = 0, ellipseCenterY = 0,
      ellipseOrientation = 0, arcBulgeX = -1, arcBulgeY = -1;
  f32 triangleQuality = 0;
  f32 quadParallelMin = 0, quadParallelProduct = 0, rectangleSquareness = 0, rectangleAspect = 0;
  f32 twoLineQuality = 0, twoLineOrientation = 0, twoLineCosine = 0, firstLineReach = 2, secondLineReach = 2,
      twoLineLengthRatio = 0;

  bool operator==(const SubsetRecord&) const = default;
};

/// A result as a record keeps it: what is not a number becomes 0.
inline f32 recorded(f64 value) {
  return value == value ? f32(value) : 0;
}

/// Added to an angle where half a turn or a whole one would be expected. It is 2 / pi, and it must stay so: trained
/// networks have learnt the values that come of it.
inline constexpr f64 AngleWrap = 0.6366197723675814;

}  // namespace tavorine
