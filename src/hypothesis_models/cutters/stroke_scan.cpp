#include "hypothesis_models/cutters/stroke_scan.h"

#include <cmath>

#include "core/maths/numbers.h"

namespace tavorine {
namespace {

/// A crossing after more reversals closes no simple loop.
constexpr u32 MostRightwardReversals = 4, MostLeftwardReversalsOfAKind = 1;
constexpr f32 ShortCrestLength = 0.05f;  ///< of the group's height
constexpr u32 MostExtremaOfPlainRun = 2;

/// How often a coordinate turned from falling to rising, and the other way.
struct Reversals {
  u32 toRising = 0, toFalling = 0;
  i32 direction = 0;

  void follow(f32 from, f32 to) {
    if (to > from) {
      toRising += std::exchange(direction, 1) < 0;
    } else if (to < from) {
      toFalling += std::exchange(direction, -1) > 0;
    }
  }
};

/// Whether the limit holds all along the loop. Of a scribble that is no simple loop only the beginning is looked at.
template <class IsWithinLimit>
bool isSimpleLoop(std::span<const Point<f32>> loop, IsWithinLimit isWithinLimit) {
  Reversals x, y;
  for (size_t i = 1; i < loop.size(); i++) {
    x.follow(loop[i - 1].x, loop[i].x);
    y.follow(loop[i - 1].y, loop[i].y);
    if (!isWithinLimit(x, y)) return false;
  }
  return true;
}

bool isSimpleRightwardLoop(std::span<const Point<f32>> loop) {
  return isSimpleLoop(loop, [](const Reversals& x, const Reversals& y) {
    return x.toRising + x.toFalling + y.toRising + y.toFalling <= MostRightwardReversals;
  });
}

bool isSimpleLeftwardLoop(std::span<const Point<f32>> loop) {
  return isSimpleLoop(loop, [](const Reversals& x, const Reversals& y) {
    return std::max({x.toRising, x.toFalling, y.toRising, y.toFalling}) <= MostLeftwardReversalsOfAKind;
  });
}

}  // namespace

// ---- shapes ----

StrokeScan::Course StrokeScan::courseOf(u32 step) const {
  return p_[step + 1].y < p_[step].y ? Course::Up : p_[step + 1].y > p_[step].y ? Course::Down : Course::Level;
}

bool StrokeScan::isFlat(f32 advance, u32 step) const {
  return advance > 0 && advance > std::abs(p_[step].y - p_[step + 1].y) / parameters_.runSlope;
}

f32 StrokeScan::turnAt(u32 i) const {
  if (i == 0) return 0;
  return (p_[i].x - p_[i - 1].x) * (p_[i + 1].y - p_[i].y) - (p_[i].y - p_[i - 1].y) * (p_[i + 1].x - p_[i].x);
}

f32 StrokeScan::distance(Point<f32> a, Point<f32> b) const {
  const f32 dx = a.x - b.x, dy = a.y - b.y;
  return f32(ctx.maths->hostSqrt(f64(dx * dx + dy * dy)));
}

/// The first later step that meets this one, its neighbour aside.
bool StrokeScan::findCrossing(u32 step, Place& later) const {
  const auto meets = [&](u32 other) {
    later.step = other;
    return segmentsIntersect(p_[step], p_[step + 1], p_[other], p_[other + 1], later.point);
  };
  return steps_.find(boxOfStep(p_[step], p_[step + 1]), step + 2, meets);
}

// ---- making cuts ----

bool StrokeScan::addStrokeCut(Place place, CutKind kind) {
  if (!inserted_.empty() && place.step < inserted_.last().index) return true;  // only where coordinates overflow
  if (place.point != p_[place.step] && !inserted_.append(ctx, {place.point, place.step})) return false;
  return cuts_.append(ctx, {kind, stroke_, place.step + inserted_.count()});
}

// Both parts count the way from the step's first point to the cut. The sums stop once they are long enough.
bool StrokeScan::cutLeavesLongParts(Place place) const {
  const f32 least = parameters_.minPartRatio * groupHeight_, intoStep = distance(p_[place.step], place.point);
  f32 before = 0, after = intoStep;
  for (u32 i = 0; i < place.step && !(before >= least); i++) before += distance(p_[i], p_[i + 1]);
  for (u32 i = place.step; i < last_ && !(after >= least); i++) after += distance(p_[i], p_[i + 1]);
  return before + intoStep >= least && after >= least;
}

/// Where the run is halfway in x.
StrokeScan::Place StrokeScan::middleOf(Place start, Place end, bool leftward) const {
  Point<f32> middle{(start.point.x + end.point.x) / 2, (start.point.y + end.point.y) / 2};
  u32 step = start.step;
  for (; step <= end.step; step++) {
    const Point<f32> from = p_[step], to = p_[step + 1];
    if (leftward ? from.x >= middle.x && middle.x >= to.x : from.x <= middle.x && middle.x <= to.x) {
      if (from.x != to.x) middle.y = from.y + (to.y - from.y) * (middle.x - from.x) / (to.x - from.x);
      break;
    }
  }
  return {step, middle};
}

// ---- from left to right ----

bool StrokeScan::scanRightward() {
  if (!steps_.build(ctx, p_)) return false;
  Run run;
  for (u32 k = 0; k < last_; k++) {
    if (isFlatRightward(k)) {
      if (!run.isOpen) run = {true, at(k)};
    } else if (std::exchange(run.isOpen, false) ? !addMidpointCut(run.start, at(k)) : !cutAtRightwardCusp(k)) {
      return false;
    }

    Place exit;
    if (!findCrossing(k, exit)) continue;
    const Place entry{k, exit.point};
    const bool inRun = std::exchange(run.isOpen, false);
    if (inRun && !addMidpointCut(run.start, entry)) return false;
    if (!isSimpleRightwardLoop(p_.subspan(k, exit.step - k))) continue;
    if (!inRun && ((courseOf(k) == Course::Up && !cutIfPartsAreLong(entry, CutKind::Crossing)) ||
                   (courseOf(exit.step - 2) == Course::Up && !cutIfPartsAreLong(exit, CutKind::Crossing)))) {
      return false;
    }
    run = {isFlatRightward(exit.step), exit};
    k = exit.step;
  }
  return true;
}

bool StrokeScan::cutAtRightwardCusp(u32 k) {
  if (k == 0 || !(p_[k + 1].x > p_[k].x || p_[k].x > p_[k - 1].x)) return true;
  const Course in = courseOf(k - 1), out = courseOf(k);
  if (in == Course::Down && out == Course::Up) return cutIfPartsAreLong(at(k), CutKind::BottomCusp);
  if (in == Course::Up && out == Course::Down) return cutIfPartsAreLong(at(k), CutKind::TopCusp);
  return true;
}

// ---- from right to left ----

bool StrokeScan::scanLeftward() {
  if (!steps_.build(ctx, p_)) return false;
  constexpr u32 none = 0;
  Run run;
  u32 inflection = none;  ///< it is cut only when a run follows
  for (u32 k = 0; k < last_; k++) {
    const u32 pending = std::exchange(inflection, none);
    if (isFlatLeftward(k)) {
      if (!run.isOpen) run = {true, at(k), k > 0 ? courseOf(k - 1) : Course::Level};
      if (pending != none && !cutIfPartsAreLong(at(pending), CutKind::Inflection)) return false;
    } else if (std::exchange(run.isOpen, false)) {
      if (!addLoopCuts(run, at(k), courseOf(k))) return false;
    } else if (isLeftwardCusp(k)) {
      if (!cutIfPartsAreLong(at(k), CutKind::BottomCusp)) return false;
    } else {
      inflection = isBulgingInflection(k) ? k : pending;
    }

    Place exit;
    if (!findCrossing(k, exit)) continue;
    const Place entry{k, exit.point};
    const bool inRun = std::exchange(run.isOpen, false);
    if (inRun && !addLoopCuts(run, entry, courseOf(exit.step))) return false;
    if (!isSimpleLeftwardLoop(p_.subspan(k, exit.step - k))) continue;
    if (!inRun && entersSteeply(k) && !cutIfPartsAreLong(entry, CutKind::Crossing)) return false;
    if (isFlatLeftward(exit.step)) run = {true, exit, entryBefore(exit.step)};
    inflection = none;
    k = exit.step;
  }
  return true;
}

bool StrokeScan::isLeftwardCusp(u32 k) const {
  return k > 0 && courseOf(k - 1) == Course::Down && courseOf(k) == Course::Up && p_[k].x > p_[k + 1].x;
}

// The pen goes down and changes its sense of turning; the arc before or the one after must be more than a wobble.
bool StrokeScan::isBulgingInflection(u32 k) const {
  if (k == 0 || !(turnAt(k - 1) > 0 && turnAt(k) < 0 && p_[k - 1].y <= p_[k].y && p_[k].y <= p_[k + 1].y)) return false;
  f32 bulge = 0;
  for (u32 j = k - 1; j >= 1 && turnAt(j) * turnAt(k - 1) > 0; j--) bulge = std::max(bulge, bulgeOver(j - 1, k));
  for (u32 m = k; m < last_ && turnAt(m) * turnAt(k) > 0; m++) bulge = std::max(bulge, bulgeOver(k, m + 1));
  return parameters_.bulgeRatio < bulge;
}

/// The largest distance of a point between the two from their line, in lengths of the chord.
f32 StrokeScan::bulgeOver(u32 from, u32 to) const {
  const f32 dx = p_[to].x - p_[from].x, dy = p_[to].y - p_[from].y, squaredChord = dx * dx + dy * dy;
  f32 area = 0;
  for (u32 i = from + 1; i < to; i++) {
    area = std::max(area, std::abs(dx * (p_[i].y - p_[from].y) - dy * (p_[i].x - p_[from].x)));
  }
  return squaredChord > 0 ? area / squaredChord : 0;
}

bool StrokeScan::entersSteeply(u32 k) const {
  const f32 fall = p_[k + 1].y - p_[k].y;
  return fall > 0 && std::abs(p_[k].x - p_[k + 1].x) < fall / parameters_.steepSlope;
}

/// How the pen came into a run that begins at a crossing: by the last step but one, or else the last that is not flat.
StrokeScan::Course StrokeScan::entryBefore(u32 step) const {
  if (!isFlatLeftward(step - 2)) return courseOf(step - 2);
  while (step-- > 0) {
    if (!isFlatLeftward(step)) return courseOf(step);
  }
  return Course::Level;
}

bool StrokeScan::addLoopCuts(const Run& run, Place end, Course exit) {
  const u32 second = run.start.step + 1;
  f32 length = distance(run.start.point, p_[second]);
  u32 extrema = 0;
  for (u32 i = second; i < end.step; i++) {
    length += distance(p_[i], p_[i + 1]);
    extrema += courseOf(i - 1) != Course::Level && courseOf(i) != Course::Level && courseOf(i - 1) != courseOf(i);
  }
  const CutKind kind = run.entry == Course::Up && exit == Course::Up       ? CutKind::RisingRun
                       : run.entry == Course::Down && exit == Course::Down ? CutKind::FallingRun
                       : run.entry == Course::Down || exit == Course::Up   ? CutKind::ValleyRun
                       : length <= ShortCrestLength * groupHeight_         ? CutKind::ShortCrestRun
                                                                           : CutKind::LongCrestRun;
  const f32 ratio = extrema > MostExtremaOfPlainRun ? parameters_.wavyLoopLengthRatio : parameters_.loopLengthRatio;
  const bool cutsEnds = kind != CutKind::LongCrestRun && length > groupHeight_ * ratio;
  return (!cutsEnds || cutIfPartsAreLong(run.start, CutKind::RunEnd)) &&
         cutIfPartsAreLong(middleOf(run.start, end, true), kind) &&
         (!cutsEnds || cutIfPartsAreLong(end, CutKind::RunEnd));
}

}  // namespace tavorine
