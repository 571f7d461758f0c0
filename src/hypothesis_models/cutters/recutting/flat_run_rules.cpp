// Flat runs to the right are what joins letters. A turn in such a run says little about where they meet, so the run is
// cut by its length instead.
#include <cmath>

#include "hypothesis_models/cutters/recutting/stroke_rules.h"

namespace tavorine {

using enum PointKind;

void StrokeRules::splitFlatRuns() {
  bool inLoop = false, veryFlat = false, runOpen = false;
  u32 runStart = 0;
  // Insertions do not move `at`: the points that they push past it are looked at again.
  for (u32 at = first(); at < last(); at++) {
    const TracePoint& point = trace_[at];
    inLoop = point.is(LoopStart) || point.insideLoop() || (inLoop && !point.is(LoopEnd));
    const bool lastStep = at + 1 == last();
    if (!inLoop && point.dx > std::abs(point.dy / p_.runMaxSlope) && !trace_[at + 1].is(LoopStart) && !lastStep) {
      if (!runOpen) runStart = at;
      runOpen = true;
      veryFlat |= std::abs(point.dy / p_.flatMaxSlope) < point.dx;
    } else {
      if (runOpen && veryFlat) splitRun({runStart, lastStep ? at + 1 : at});
      runOpen = false;
    }
  }
}

void StrokeRules::splitRun(Run run) {
  const auto bottoms = std::ranges::count(trace_.range(run.first, run.last), Bottom, &TracePoint::kind);
  const auto tops = std::ranges::count(trace_.range(run.first, run.last), Top, &TracePoint::kind);
  const auto isPlain = [](const TracePoint& point) { return point.is(Plain); };
  // A single turn before the stroke runs out is a final flourish.
  if (bottoms + tops == 1 && std::ranges::all_of(trace_.range(run.last, last()), isPlain)) return;
  const f32 length = trace_.arcLength(run.first, run.last);
  if (length <= inInk(p_.runMinLength)) return;

  bool keepTurns = false;
  if (bottoms > 0 && tops > 0) {
    splitRunOfBothTurns(run);
    keepTurns = true;
  } else if (bottoms > 0) {
    keepTurns = splitRunOfOneTurn(run, length, Bottom, BottomSplit);
  } else if (tops > 0) {
    keepTurns = splitRunOfOneTurn(run, length, Top, TopSplit);
  } else {
    splitRunWithoutTurns(run);
  }
  cleanRun(run, keepTurns);
}

/// Cuts after the last turn if there is room before the next cut, and in the middle of a long run unless its first
/// turn is about there. Answers whether one of the two was not needed, so that the turns serve as cuts.
bool StrokeRules::splitRunOfOneTurn(Run& run, f32 length, PointKind turn, PointKind split) {
  u32 firstTurn = run.first, lastTurn = run.last;
  while (!trace_[firstTurn].is(turn)) firstTurn++;
  while (!trace_[lastTurn].is(turn)) lastTurn--;

  bool keepTurns = lastTurn == run.last || trace_.arcLength(run.last, cutAfter(run.last)) <= inInk(p_.minPieceLength);
  if (!keepTurns) run.last += trace_.insertMidpoint(ctx_, lastTurn, run.last, split);
  if (length > inInk(p_.runSplitLength)) {
    const f32 toFirstTurn = trace_.arcLength(run.first, firstTurn);
    if (0.25f * length < toFirstTurn && toFirstTurn < 0.75f * length) {
      keepTurns = true;
    } else {
      run.last += trace_.insertAlong(ctx_, run.first, run.last, length / 2, split);
    }
  }
  return keepTurns;
}

/// A wavy run: the last turn gives way to a cut after it, the tops go, and the bottoms are thinned out.
void StrokeRules::splitRunOfBothTurns(Run& run) {
  u32 lastTurn = run.last;
  while (!trace_[lastTurn].is(Top, Bottom)) lastTurn--;
  const PointKind split = trace_[lastTurn].is(Top) ? TopSplit : BottomSplit;
  if (lastTurn == run.last) {
    trace_[lastTurn].kind = split;
  } else {
    trace_[lastTurn].kind = Plain;
    run.last += trace_.insertMidpoint(ctx_, lastTurn, run.last, split);
  }

  const f32 leastSpacing = (trace_[run.last].x - trace_[run.first].x) * p_.turnSpacingFactor;
  bool keptOne = false;
  f32 sinceKept = 0;
  for (TracePoint& point : trace_.range(run.first, run.last)) {
    if (point.is(Top) || (point.is(Bottom) && keptOne && sinceKept < leastSpacing)) point.kind = Plain;
    if (point.is(Bottom)) {
      keptOne = true;
      sinceKept = 0;
    }
    sinceKept += point.stepLength;
  }
}

/// Cuts where the run is farthest from its chord; where it swings to both sides, first up, halfway between the two
/// swings; a straight one in its middle. Both pieces must be long enough.
void StrokeRules::splitRunWithoutTurns(Run& run) {
  const Point<f32> start = trace_[run.first].place(), end = trace_[run.last].place();
  const f32 chord = distanceBetween(ctx_, start, end);
  u32 from = run.first, to = run.last;
  f32 above = 0, below = 0;
  for (u32 at = run.first + 1; at <= run.last; at++) {
    const f32 offset =
        ((trace_[at].x - start.x) * (end.y - start.y) - (trace_[at].y - start.y) * (end.x - start.x)) / chord;
    if (offset > above) {
      above = offset;
      from = at;
    } else if (offset < below) {
      below = offset;
      to = at;
    }
  }
  if (above > 0 && below == 0) to = from;
  if (below < 0 && above == 0) from = to;

  const f32 least = inInk(p_.minPieceLength);
  const f32 back = trace_.arcLength(cutBefore(from), from), forward = trace_.arcLength(to, cutAfter(to));
  if (from == to && back > least && forward > least) trace_[from].kind = FlatSplit;
  Trace::Place middle;
  if (!trace_.placeAlong(from, to, trace_.arcLength(from, to) / 2, middle)) return;
  const u32 before = middle.step, after = middle.step + 1;
  if (back + trace_.arcLength(from, before) + distanceBetween(ctx_, middle.point, trace_[before].place()) > least &&
      distanceBetween(ctx_, middle.point, trace_[after].place()) + trace_.arcLength(after, to) + forward > least) {
    run.last += trace_.insertPoint(ctx_, middle, FlatSplit);
  }
}

void StrokeRules::cleanRun(Run run, bool keepTurns) {
  bool keepSplit = true;
  for (u32 at = run.last + 1; at-- > run.first;) {
    TracePoint& point = trace_[at];
    if (keepSplit && point.is(BottomSplit, FlatSplit, TopSplit)) {
      keepSplit = !p_.lastSplitOnly;
    } else if (!point.is(StrokeStart, LoopStart, LoopEnd) &&
               !(keepTurns && !p_.lastSplitOnly && point.is(Bottom, Top))) {
      point.kind = Plain;
    }
  }
}

u32 StrokeRules::cutBefore(u32 at) const {
  while (at > first() && !trace_[--at].isCut()) continue;
  return at;
}

u32 StrokeRules::cutAfter(u32 at) const {
  while (at < last() && !trace_[++at].isCut()) continue;
  return at;
}

}  // namespace tavorine
