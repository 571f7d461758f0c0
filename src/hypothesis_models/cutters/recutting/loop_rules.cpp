// Finding loops, and the cuts that go before and after them.
#include <cmath>

#include "hypothesis_models/cutters/recutting/stroke_rules.h"
#include "hypothesis_models/shared/segment_intersection.h"

namespace tavorine {

using enum PointKind;

namespace {

constexpr u32 MostReversalsOfLoop = 2;

/// Counts how often one coordinate turns back, but not near the place where it last did.
class ReversalCounter {
 public:
  explicit ReversalCounter(f32 leastDistance) : leastDistance_(leastDistance) {}
  void add(f32 place, f32 step) {
    const i32 direction = (step > 0) - (step < 0);
    if (direction == 0) return;
    if (direction == -direction_ && (lastPlace_ == Nowhere || std::abs(place - lastPlace_) > leastDistance_)) {
      count++;
      lastPlace_ = place;
    }
    direction_ = direction;
  }
  u32 count = 0;

 private:
  static constexpr f32 Nowhere = -1;
  f32 leastDistance_, lastPlace_ = Nowhere;
  i32 direction_ = 0;
};

/// A simple loop turns back at most twice each way; more is ink that happens to cross itself.
bool isSimpleLoop(std::span<const TracePoint> steps, f32 leastDistance) {
  ReversalCounter across(leastDistance), down(leastDistance);
  for (const TracePoint& step : steps) {
    across.add(step.x, step.dx);
    down.add(step.y, step.dy);
  }
  return across.count <= MostReversalsOfLoop && down.count <= MostReversalsOfLoop;
}

/// The sum of the sines of the angles between the steps.
f32 turningSum(std::span<const TracePoint> steps) {
  f32 sum = 0;
  for (size_t at = 1; at < steps.size(); at++) {
    const TracePoint &a = steps[at - 1], &b = steps[at];
    if (a.stepLength > 0 && b.stepLength > 0) sum += (a.dx * b.dy - a.dy * b.dx) / (a.stepLength * b.stepLength);
  }
  return sum;
}

}  // namespace

void StrokeRules::markLoops() {
  for (u32 step = first(); step + 1 < last();) step += markLoopFrom(step) ? 3 : 1;
}

/// Marks the first simple loop that a later step closes across this one. Its crossing becomes two points.
bool StrokeRules::markLoopFrom(u32 step) {
  const Point<f32> from = trace_[step].place(), to = trace_[step + 1].place();
  for (u32 closing = step + 2, end = last(); closing < end; closing++) {
    Point<f32> crossing;
    if (!segmentsIntersect(from, to, trace_[closing].place(), trace_[closing + 1].place(), crossing) ||
        !isSimpleLoop(trace_.range(step, closing - 1), inInk(p_.reversalMinDistance))) {
      continue;
    }
    const bool clockwise = turningSum(trace_.range(step, closing)) >= 0;
    if (trace_.insertPoint(ctx_, {closing, crossing}, LoopEnd) &&
        trace_.insertPoint(ctx_, {step, crossing}, LoopStart)) {
      markLoopInterior({step + 2, closing + 1}, clockwise);
    }
    return true;
  }
  return false;
}

/// The turns within a loop are no cuts, but for the bottom of a clockwise one. A loop that shares points with an
/// earlier one leaves them all.
void StrokeRules::markLoopInterior(Run interior, bool clockwise) {
  const std::span points = trace_.range(interior.first, interior.last);
  const bool nested = std::ranges::any_of(
      points, [](const TracePoint& point) { return point.is(LoopStart, LoopEnd) || point.insideLoop(); });
  for (TracePoint& point : points) {
    if (nested && !point.is(Plain)) continue;
    if (clockwise) {
      point.kind = point.is(Bottom) ? LoopBottom : InClockwiseLoop;
    } else if (point.is(Plain, Bottom, Top)) {
      point.kind = InAnticlockwiseLoop;
    }
  }
}

/// A loop that begins above the bottom before it is cut there when the way to it leaves their chord.
void StrokeRules::cutLoopsAfterBottoms() {
  u32 previous = first();
  for (u32 at = first(); at < last(); at++) {
    TracePoint& point = trace_[at];
    if (!point.significant()) continue;
    if (point.is(LoopStart) && trace_[previous].is(Bottom, BottomSplit) && leavesChord(previous, at)) point.kind = Cut;
    previous = at;
  }
}

bool StrokeRules::leavesChord(u32 bottom, u32 loopStart) const {
  const TracePoint& from = trace_[bottom];
  const f32 rise = from.y - trace_[loopStart].y, advance = trace_[loopStart].x - from.x;
  if (!(rise > 0)) return false;
  return std::ranges::any_of(trace_.range(bottom + 1, loopStart), [&](const TracePoint& point) {
    if (advance == 0) return point.x < from.x;
    if (point.x == from.x) return advance > 0;
    return (from.y - point.y) / (point.x - from.x) > rise / advance;
  });
}

/// Of two loops that begin before either ends, the second gets a cut if the pen enters it moving right.
void StrokeRules::cutRepeatedLoopStarts() {
  TracePoint* open = nullptr;
  for (u32 at = first(); at <= last(); at++) {
    TracePoint& point = trace_[at];
    if (point.is(LoopStart) && open && trace_[at - 1].dx > 0) {
      open->kind = Plain;
      point.kind = Cut;
      open = nullptr;
    } else if (point.is(LoopStart, LoopEnd)) {
      open = point.is(LoopStart) ? &point : nullptr;
    }
  }
}

/// Looks at the way from the end of each loop to the next significant point.
void StrokeRules::cutAfterLoops() {
  u32 loopEnd = 0, turnBefore = first();
  bool afterLoop = false;
  for (u32 at = first(); at <= last(); at++) {
    const TracePoint point = trace_[at];
    if (!point.significant()) continue;
    if (point.is(LoopEnd)) {
      loopEnd = at;
      afterLoop = true;
      continue;
    }
    if (afterLoop && !trace_[at - 1].insideLoop()) {
      if (point.is(Top, TopSplit) && hasBase()) {
        cutBetweenLoopAndTop(loopEnd, at, trace_[turnBefore]);
      } else if (point.is(LoopStart)) {
        at += trace_.insertMidpoint(ctx_, loopEnd, at, Cut);
      } else if (point.is(Bottom, BottomSplit) && point.x > trace_[loopEnd].x &&
                 trace_.arcLength(loopEnd, at) > lineHeight_) {
        trace_[loopEnd].kind = Cut;
      }
    }
    afterLoop = false;
    turnBefore = at;
  }
}

void StrokeRules::cutBetweenLoopAndTop(u32 loopEnd, u32 top, TracePoint& turnBefore) {
  TracePoint& end = trace_[loopEnd];
  if (turnBefore.is(LoopBottom)) {
    if (std::abs(turnBefore.y - base_) < std::abs(end.y - base_)) return;
    turnBefore.kind = InClockwiseLoop;
  }
  const f32 least = inInk(p_.minPieceLength);
  if (!(end.y > base_)) {
    if (trace_.arcLength(loopEnd, top) > least) end.kind = Cut;
    return;
  }
  // After a descender the cut goes to the base line, or before it if that would leave too little up to the top.
  u32 latest = top;
  for (f32 length = trace_[top - 1].stepLength; length <= least && --latest > loopEnd;) {
    length += trace_[latest - 1].stepLength;
  }
  if (trace_[latest].y > base_) {
    trace_[latest].kind = Cut;
  } else if (const u32 above = firstAboveBase(loopEnd, top); above < top) {
    trace_[above].kind = Cut;
  }
}

/// An anticlockwise loop that begins well below the last significant point is cut where it begins.
void StrokeRules::cutLowLoopStarts() {
  f32 previousY = trace_[first()].y;
  for (u32 at = first() + 1; at < last(); at++) {
    TracePoint& point = trace_[at];
    if (point.is(LoopStart) && trace_[at + 1].is(InAnticlockwiseLoop) && point.y - previousY > inInk(p_.loopRiseMin)) {
      point.kind = Cut;
    }
    if (point.significant()) previousY = point.y;
  }
}

}  // namespace tavorine
