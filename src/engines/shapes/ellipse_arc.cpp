/*
 * Finds the arc of a fitted ellipse that some paths cover, and writes the features of both to the
 * record. The paths are resampled at equal steps, the points are sorted by their parameter on the
 * ellipse, and the arc runs from one side of the widest gap round to the other. The arrays of
 * points and parameters are working space that each fit overwrites. `reserve` must come first, for
 * no fewer runs than are passed later, and there must be at least one run, with a point in each.
 */
#include "engines/shapes/ellipse_arc.h"

#include "engines/shapes/line_fit.h"

namespace tavorine {
namespace {

constexpr u32 StepCount = 140;
constexpr i32 SnapsPerHalfTurn = 256;
constexpr f64 ClosedArc = 6.0;  ///< a longer arc is the whole ellipse
constexpr f64 ShortestChordSquared = 1.1920928955078125e-07;
constexpr f64 QualityDamping = 0.999;

// Index 0 gives -pi, 256 gives 0 and 511 gives 255/256 pi, so 512 values cover one turn and the
// angle pi is not there twice.
f64 snapParameter(u32 index) {
  return (i32(index) - SnapsPerHalfTurn) * PlaneVector::HalfTurn / SnapsPerHalfTurn;
}

f64 lengthOf(Context& ctx, PointRuns runs) {
  f64 length = 0;
  for (const PointRun run : runs) {
    for (size_t i = 1; i < run.size(); i++)
      length += (PlaneVector::of(run[i]) - PlaneVector::of(run[i - 1])).length(ctx);
  }
  return length;
}

/// How the point that is farthest from the chord stands off it.
PlaneVector bulgeOf(PointRuns runs, const LineSection& chord) {
  PlaneVector farthest = PlaneVector::of(runs[0][0]);
  f64 greatest = 0;
  for (const PointRun run : runs) {
    for (const Point<i16> point : run) {
      const f64 distance = chord.squaredDistanceTo(PlaneVector::of(point));
      if (distance > greatest) {
        greatest = distance;
        farthest = PlaneVector::of(point);
      }
    }
  }
  // Takes away the part that lies along the chord. For a chord from (0, 0) to (10, 0) and the
  // point (4, 3) that is (10, 0) * 40 / 100 = (4, 0), which leaves (0, 3). A chord of almost no
  // length has no usable direction, so the whole offset is returned.
  const PlaneVector off = farthest - chord.from, way = chord.way();
  return way.squaredLength() > ShortestChordSquared ? off - way * off.dot(way) / way.squaredLength() : off;
}

}  // namespace

bool ArcFinder::reserve(Context& ctx, u32 mostRuns) {
  // All runs together are 140 steps long, which bounds the points at whole steps; the first point
  // of each run comes on top.
  const u64 mostPoints = u64(StepCount) + mostRuns;
  if (!points_.reserve(ctx, mostPoints) || !parameters_.resizeForOverwrite(ctx, mostPoints) ||
      !pointOfParameter_.resizeForOverwrite(ctx, mostPoints) || !turns_.reserve(ctx, 2 * SnapsPerHalfTurn)) {
    return false;
  }
  // The table keeps its values between calls, so a later `reserve` adds nothing to it.
  while (turns_.count() < 2 * SnapsPerHalfTurn)
    turns_.appendReserved(PlaneVector::atAngle(snapParameter(turns_.count())));
  return true;
}

/// Each path gives its first point, and one for each whole step along it.
void ArcFinder::resample(Context& ctx, PointRuns runs) {
  const f64 step = lengthOf(ctx, runs) / StepCount;
  points_.clear();
  for (const PointRun run : runs) {
    points_.appendReserved(PlaneVector::of(run[0]));
    f64 past = -step;  // how far the end of the segment lies beyond the next point
    for (size_t i = 1; i < run.size(); i++) {
      const PlaneVector end = PlaneVector::of(run[i]), back = PlaneVector::of(run[i - 1]) - end;
      const f64 length = back.length(ctx);
      // What is left of a step carries over to the next segment. With a step of 10 and two
      // segments of 25, `past` is 15 and then 5, for points at 10 and 20; it goes on from -5 to
      // 20, for a point 5 into the second segment, at 30 of the whole path.
      for (past += length; past >= 0; past -= step) {
        const PlaneVector point = end + back * past / length;
        points_.appendReserved({std::trunc(point.x), std::trunc(point.y)});
      }
    }
  }
}

void ArcFinder::sortByParameter(Context& ctx, const Ellipse& ellipse) {
  u32 count = 0;
  for (u32 i = points_.count(); i-- > 0;) {
    const PlaneVector off = points_[i] - ellipse.centre, axis = ellipse.axis;
    // The offset is turned into the ellipse's axes and each part would be divided by its half
    // axis; multiplying by the other one gives the same angle without a division. With half axes 2
    // and 1, the offset (1.414, 0.707) gives atan2(1.414, 1.414), a quarter of pi.
    const f64 parameter = ctx.maths->hostAtan2(ellipse.major * (off.y * axis.x - off.x * axis.y),
                                               ellipse.minor * (off.y * axis.y + off.x * axis.x));
    insertSortedByValue(parameters_.data(), pointOfParameter_.data(), count, i, parameter);
  }
}

/// The parameter stays unless one of the fixed ones comes nearer to the target.
f64 ArcFinder::snapped(const Ellipse& ellipse, f64 parameter, PlaneVector target) const {
  f64 least = (ellipse.at(parameter) - target).squaredLength();
  for (u32 i = 0; i < turns_.count(); i++) {
    const f64 distance = (ellipse.at(turns_[i]) - target).squaredLength();
    if (distance < least) {
      least = distance;
      parameter = snapParameter(i);
    }
  }
  return parameter;
}

ArcFinder::Arc ArcFinder::fitEllipseArc(Context& ctx, const Ellipse& ellipse, PointRuns runs) {
  resample(ctx, runs);
  sortByParameter(ctx, ellipse);

  // The search starts with the gap between the last parameter and the first, across the wrap. Gaps
  // are chords between points of the ellipse, not differences of angle. On a circle with -3, -2.5,
  // 2, 2.5 and 3 the widest lies between -2.5 and 2, so the arc starts at 2 and ends at -2.5 plus
  // a turn, about 3.78.
  const u32 last = points_.count() - 1;
  u32 start = 0, end = last;
  PlaneVector above = ellipse.at(parameters_[last]);
  f64 widestGap = (above - ellipse.at(parameters_[0])).squaredLength();
  for (u32 i = last; i-- > 0;) {
    const PlaneVector here = ellipse.at(parameters_[i]);
    const f64 gap = (here - above).squaredLength();
    if (gap > widestGap) {
      widestGap = gap;
      start = i + 1;
      end = i;
    }
    above = here;
  }

  Arc arc{parameters_[start], parameters_[end] + (end < start ? AngleWrap : 0)};
  if (arc.end - arc.start > ClosedArc) return {0, AngleWrap};
  // A snapped end lies between -pi and pi and may so lose the turn that was added above; the loop
  // that follows restores the order of start and end.
  arc = {snapped(ellipse, arc.start, points_[pointOfParameter_[start]]),
         snapped(ellipse, arc.end, points_[pointOfParameter_[end]])};
  while (arc.end < arc.start) arc.end += AngleWrap;
  return arc;
}

void ArcFinder::fitEllipse(Context& ctx, PointRuns runs, const InkExtent& ink, SubsetRecord& record) {
  const std::optional<Ellipse> ellipse = fitEllipseDirect(ctx, runs);
  // Without an ellipse the record keeps what it held, so its ellipse fields need their values
  // beforehand.
  if (!ellipse) return;
  const Arc arc = fitEllipseArc(ctx, *ellipse, runs);
  const PlaneVector bulge = bulgeOf(runs, {ellipse->at(arc.start), ellipse->at(arc.end)}) / ink.diagonal;
  const f64 quality = reciprocalOnePlus(ellipse->error);
  record.ellipseQuality = recorded(reciprocalOnePlus((1 / quality - 1) * QualityDamping));
  record.ellipseAxisRatio = recorded(ellipse->minor / ellipse->major);
  // The sine of a quarter of the arc rises steadily up to the full turn: about 0.71 for half an
  // ellipse, 1 for a whole one.
  record.arcExtent = recorded(PlaneVector::atAngle((arc.end - arc.start) * 0.25).y);
  // A shallow arc can belong to an ellipse whose centre lies far outside the ink, hence the
  // limits.
  record.ellipseCenterX = recorded(std::clamp(ellipse->centre.x / ink.extentX, 0.0, 1.0));
  record.ellipseCenterY = recorded(std::clamp(ellipse->centre.y / ink.extentY, 0.0, 1.0));
  record.ellipseOrientation = recorded(ellipse->axis.x);
  record.arcBulgeX = recorded(std::clamp(bulge.x, -1.0, 1.0));
  record.arcBulgeY = recorded(std::clamp(bulge.y, -1.0, 1.0));
}

}  // namespace tavorine
