/*
 * Holds the strokes of a group as one array of points, with the end of each stroke in a second.
 * Loading fills both and measures the steps, on which lengths and places along the trace then
 * rely. An insertion moves the later points up by one, so it must mend the steps and stroke ends,
 * and indices held by a caller beyond that place go stale.
 */
#include "hypothesis_models/cutters/recutting/trace.h"

namespace tavorine {

f32 distanceBetween(Context& ctx, Point<f32> a, Point<f32> b) {
  return f32(ctx.maths->hostSqrt(f64((b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y))));
}

bool Trace::load(Context& ctx, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke) {
  points_.clear();
  ends_.clear();
  outOfMemory_ = false;
  if (!points_.reserve(ctx, ink.ends[lastStroke] - ink.startOf(firstStroke)) ||
      !ends_.reserve(ctx, lastStroke + 1 - firstStroke)) {
    return false;
  }
  for (u32 stroke = firstStroke; stroke <= lastStroke; stroke++) {
    for (u32 start = ink.startOf(stroke), at = start; at < ink.ends[stroke]; at++) {
      const PointKind kind = at == start ? PointKind::StrokeStart : PointKind::Plain;
      points_.appendReserved({ink.points[at].x, ink.points[at].y, 0, 0, 0, kind, at});
    }
    // An empty stroke gets the same end as the one before it, and so a size of 0.
    ends_.appendReserved(points_.count());
  }
  // The very last point has no successor and keeps a step of zero.
  for (u32 at = 0; at + 1 < points_.count(); at++) measureStep(ctx, at);
  return true;
}

void Trace::measureStep(Context& ctx, u32 at) {
  TracePoint& point = points_[at];
  const TracePoint& next = points_[at + 1];
  point.dx = next.x - point.x;
  point.dy = next.y - point.y;
  point.stepLength = distanceBetween(ctx, point.place(), next.place());
}

Box Trace::bounds(u32 index) const {
  const TracePoint& start = points_[first(index)];
  Box box{start.x, start.y, start.x, start.y};
  for (const TracePoint& point : stroke(index)) unionBox(box, {point.x, point.y, point.x, point.y});
  return box;
}

f32 Trace::arcLength(u32 from, u32 to) const {
  f32 length = 0;
  for (u32 at = from; at < to; at++) length += points_[at].stepLength;
  return length;
}

bool Trace::placeAlong(u32 from, u32 to, f32 length, Place& place) const {
  f32 before = 0;
  for (u32 at = from; at < to; at++) {
    const TracePoint& point = points_[at];
    // With steps of 4 and 6, a length of 7 falls halfway along the second, as (7 - 4) / 6 = 0.5.
    // The strict comparison passes over steps of length zero, so for lengths from 0 up there is no
    // division by zero.
    if (before + point.stepLength > length) {
      const f32 part = (length - before) / point.stepLength;
      place = {at, {point.x + part * point.dx, point.y + part * point.dy}};
      return true;
    }
    before += point.stepLength;
  }
  return false;
}

bool Trace::insertPoint(Context& ctx, Place place, PointKind kind) {
  const u32 at = place.step + 1;
  if (!points_.insert(ctx, at, {place.point.x, place.point.y, 0, 0, 0, kind, points_[place.step].origin})) {
    outOfMemory_ = true;
    return false;
  }
  measureStep(ctx, place.step);
  measureStep(ctx, at);
  // With ends 5 and 9, a point inserted after point 4 makes them 6 and 10: it joins the stroke
  // that its step begins in.
  for (u32& end : ends_) end += end > place.step;
  return true;
}

}  // namespace tavorine
