// The rules that are neither about loops nor about flat runs.
#include "hypothesis_models/cutters/recutting/stroke_rules.h"

#include "core/maths/numbers.h"
#include "hypothesis_models/shared/segment_intersection.h"

namespace tavorine {

using enum PointKind;

namespace {

/// The first few places where a stroke crosses others, and the two of them that lie farthest apart.
class BarCrossings {
 public:
  BarCrossings(const Trace& trace, u32 bar) {
    for (u32 step = trace.first(bar); step < trace.last(bar); step++) {
      for (u32 other = 0; other < trace.strokeCount(); other++) {
        if (other != bar) addCrossings(trace, step, trace.stroke(other));
      }
    }
  }

  f32 widestSquared = 0;
  u32 firstStep = 0, secondStep = 0;

 private:
  static constexpr u32 MostCrossings = 10;

  void addCrossings(const Trace& trace, u32 step, std::span<const TracePoint> other) {
    const Point<f32> from = trace[step].place(), to = trace[step + 1].place();
    for (size_t at = 1; at < other.size() && count_ < MostCrossings; at++) {
      Point<f32> point;
      if (segmentsIntersect(from, to, other[at - 1].place(), other[at].place(), point)) add({step, point});
    }
  }
  void add(Trace::Place crossing) {
    for (const Trace::Place& earlier : std::span(crossings_, count_)) {
      const f32 dx = crossing.point.x - earlier.point.x, dy = crossing.point.y - earlier.point.y;
      if (dx * dx + dy * dy > widestSquared) {
        widestSquared = dx * dx + dy * dy;
        firstStep = earlier.step;
        secondStep = crossing.step;
      }
    }
    crossings_[count_++] = crossing;
  }

  Trace::Place crossings_[MostCrossings];
  u32 count_ = 0;
};

}  // namespace

/// A top counts only when the pen reaches it moving right.
void StrokeRules::markTurns() {
  f32 motion = 0;
  for (u32 at = first(); at < last(); at++) {
    TracePoint& point = trace_[at];
    if (point.dy < 0 && motion > 0) point.kind = Bottom;
    if (point.dy > 0 && motion < 0 && trace_[at - 1].dx > 0) point.kind = Top;
    if (point.dy != 0) motion = point.dy;
  }
}

/// The way up from a descender belongs to its letter: the cut moves to where the stroke comes back to the base line.
void StrokeRules::raiseDescenderCuts() {
  if (!hasBase()) return;
  u32 previous = first();
  for (u32 at = first() + 1; at <= last(); at++) {
    if (!trace_[at].significant()) continue;
    TracePoint& low = trace_[previous];
    // The next point is compared with 0 and not with the base line; stored models rely on that.
    if (trace_[at].y < 0 && low.y > base_ + inInk(p_.descenderDepth) && trace_[at].x > low.x &&
        low.is(Bottom, BottomSplit, FlatSplit)) {
      if (const u32 above = firstAboveBase(previous, at); above < at) {
        trace_[above - 1].kind = Cut;
        low.kind = Plain;
      }
    }
    previous = at;
  }
}

u32 StrokeRules::firstAboveBase(u32 from, u32 to) const {
  while (++from < to && !(trace_[from].y < base_)) continue;
  return from;
}

/// A long flat stroke above the line is a bar. One that crosses two stems, as in "tt", is cut between them; any other
/// is not cut at all.
void StrokeRules::cutBar() {
  const Box box = trace_.bounds(stroke_);
  const f32 half = inInk(0.5f);
  if (!(hasBase() && box.maxX - box.minX > lineHeight_ && box.maxY - box.minY < half && box.maxY < base_ - half))
    return;
  const BarCrossings crossings(trace_, stroke_);
  if (crossings.widestSquared > half * half) {
    const u32 from = crossings.firstStep, to = crossings.secondStep;
    trace_.insertAlong(ctx_, from, to, trace_.arcLength(from, to + 1) / 2, Cut);
  } else {
    for (TracePoint& point : trace_.range(first() + 1, last())) point.kind = Plain;
  }
}

void StrokeRules::clearEndZones() {
  const f32 zone = inInk(p_.endZoneLength);
  f32 length = 0;
  for (u32 at = first() + 1; at <= last() && (length += trace_[at - 1].stepLength) < zone; at++)
    trace_[at].kind = Plain;
  length = 0;
  for (u32 at = last(); at > first() && (at == last() || (length += trace_[at].stepLength) < zone); at--) {
    trace_[at].kind = Plain;
  }
}

/// Removes the cuts beside the shortest pieces, but never a bottom. Stored models rely on the lengths as they are
/// taken here: a cut's step counts twice, and two joined pieces are as long as their weight.
bool StrokeRules::limitCuts(const CutLimit& limit) {
  const i64 cutCount = std::ranges::count_if(trace_.stroke(stroke_), &TracePoint::isCut);
  const Box box = trace_.bounds(stroke_);
  const i64 allowed = truncateTo<i32>(f64((box.maxX - box.minX) * limit.cutsPerLineHeight / lineHeight_));
  if (cutCount <= limit.maxCutsPerStroke || cutCount <= allowed) return true;

  struct CutPiece {
    TracePoint* cut;
    f32 length;
  };
  Array<CutPiece> pieces;
  if (!pieces.reserve(ctx_, u64(cutCount))) return false;
  for (TracePoint& point : trace_.range(first(), last())) {
    if (point.isCut()) pieces.appendReserved({&point, point.stepLength});
    if (!point.is(StrokeStart)) pieces.last().length += point.stepLength;
  }
  while (pieces.count() > allowed) {
    u32 weakest = 0;
    f64 leastWeight = 0;
    for (u32 index = 1; index < pieces.count(); index++) {
      const auto [shorter, longer] = std::minmax(pieces[index - 1].length, pieces[index].length);
      const f64 weight = f64(shorter) + 0.1 * f64(longer);
      if (!pieces[index].cut->is(Bottom) && (weakest == 0 || weight < leastWeight)) {
        weakest = index;
        leastWeight = weight;
      }
    }
    if (weakest == 0) break;
    pieces[weakest].cut->kind = Plain;
    pieces[weakest - 1].length = f32(leastWeight);
    pieces.remove(weakest);
  }
  return true;
}

}  // namespace tavorine
