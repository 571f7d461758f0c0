/*
 * Turns the key points found in pen strokes into cuts, changing one array in place without
 * shortening it. refineKeyPoints gives each key a cut point or marks it dropped. filterKeyPoints
 * compares those cut points, so it must run second, and drops crowded ones in a walk forwards and
 * one backwards. Boundaries are never dropped, and the searches for neighbouring keys stop at
 * them.
 */
#include "hypothesis_models/cutters/key_points.h"

#include <cmath>
#include <limits>

namespace tavorine {

namespace {

constexpr i32 NoPoint = KeyPoint::NoPoint;

// The first and last keys must be boundaries: the methods walk to neighbouring keys without
// checking the span's bounds.
struct Refiner {
  const KeyPointParameters& p;
  const WideSequenceList& ink;
  const Point<f32>* points;
  std::span<KeyPoint> keys;

  void refine(size_t index) {
    KeyPoint& key = keys[index];
    if (key.has(KeyPoint::Boundary)) {
      key.refined = key.point;
    } else if (key.has(KeyPoint::EndsAtBoundary) || (key.has(KeyPoint::Loop) && key.refined == NoPoint)) {
      key.dropped = true;
    } else if (key.kind == KeyPoint::LoopTop) {
      // Tested before EndsAtTop, whose bit this kind carries too.
      settleLoopTop(index);
    } else if (key.has(KeyPoint::EndsAtTop)) {
      refineTop(key, keys[index + 1]);
    } else {
      refineBottom(index);
    }
  }

  /// A loop is cut where it begins. Cuts of the bottoms before it must not reach beyond that.
  void settleLoopTop(size_t index) {
    KeyPoint& loop = keys[index];
    while (keys[--index].has(KeyPoint::EndsAtBottom)) {
      KeyPoint& bottom = keys[index];
      if (bottom.dropped || loop.refined > bottom.refined) continue;
      // With the loop's cut at 40, a bottom found at 35 but cut at 43 takes over 40 and the loop
      // is dropped; a bottom found at 42 is itself dropped, and the walk goes on.
      if (bottom.point <= loop.refined) {
        loop.dropped = true;
        bottom.refined = loop.refined;
        return;
      }
      bottom.dropped = true;
    }
  }

  f32 riseUnit(f32 bottomY, const KeyPoint& next) const {
    f32 unit = next.has(KeyPoint::Boundary) ? p.bottomEndUnit : bottomY - points[next.point].y;
    unit = std::max(std::min(unit, p.bottomUnitMax), p.bottomUnitMin);
    // Shortens a unit that would reach above bottomUnitTop. The floor comes last and wins; score
    // divides by the result.
    if (bottomY - unit < p.bottomUnitTop) unit = bottomY - p.bottomUnitTop;
    return std::max(unit, p.bottomUnitFloor);
  }

  /// The cut climbs part of the way towards the next top.
  void refineBottom(size_t index) {
    KeyPoint& key = keys[index];
    while (keys[index].has(KeyPoint::EndsAtBottom | KeyPoint::EndsAtBoundary)) index++;
    const KeyPoint& next = keys[index];
    const i32 last = next.has(KeyPoint::Boundary) ? next.point - 1 : next.point;

    const bool loop = key.has(KeyPoint::Loop);
    i32 start = loop ? key.refined : key.spanEnd;
    // Length counts from the middle of a flat run, though the search starts at its end: for turns
    // from 20 to 30 the anchor is 25, so point 30 already has length 5.
    i32 anchor = loop ? start : key.point + (key.spanEnd - key.point) / 2;
    f32 bottomY = points[key.spanLow].y;
    if (p.bottomClipY < bottomY) {
      while (start < last && points[start].y > p.bottomClipY) anchor = ++start;
    }
    bottomY = std::min(bottomY, p.bottomFloorY);
    const f32 unit = riseUnit(bottomY, next);
    const auto score = [&](i32 at) {
      // Going left of the anchor counts as rise; going right counts nothing.
      const f32 rise = (bottomY - points[at].y) - std::min(0.0f, points[at].x - points[anchor].x);
      return f32(at - anchor) * p.bottomLengthWeight * p.pointStep + rise / unit * p.bottomRiseWeight;
    };

    key.dropped = next.has(KeyPoint::Boundary) && score(last) <= p.bottomEndLimit;
    // Stops before the first point over the limit, even if later ones would be within it again.
    key.refined = start;
    while (key.refined < last && score(key.refined + 1) <= p.bottomReachLimit) key.refined++;
  }

  /// From 0 on a straight line to 1 where the stroke doubles back.
  f32 curvature(i32 at) const {
    const Point<f32> before = points[at - p.curvatureSpan], after = points[at + p.curvatureSpan];
    const f32 dx = points[at].x - (before.x + after.x) / 2, dy = points[at].y - (before.y + after.y) / 2;
    const f32 arm = p.pointStep * f32(p.curvatureSpan);
    return (dx * dx + dy * dy) / (arm * arm);
  }

  /// The cut goes to the best point on the way down; there is none when the stroke's end is better.
  void refineTop(KeyPoint& key, const KeyPoint& next) const {
    const i32 top = key.spanHigh, span = p.curvatureSpan;
    const auto heightScore = [&](i32 at) {
      const f32 line = points[top].y + std::min((points[at].x - points[top].x) * p.topSlope, p.topSlopeCap);
      return (line - points[at].y) * p.topHeightWeight;
    };
    const i32 strokeFirst = i32(ink.startOf(key.stroke)), strokeLast = i32(ink.ends[key.stroke]) - 1;
    const i32 limit = std::min(strokeLast - span, next.point);
    // If the stroke ends too soon to search up to the next key, its end competes with an assumed
    // curvature. When no point beats it, refined stays NoPoint and the key is dropped.
    f32 best = limit < next.point ? p.topCurvatureWeight * p.topEndCurvature + heightScore(strokeLast)
                                  : std::numeric_limits<f32>::lowest();
    for (i32 at = std::max(strokeFirst + span, top); at <= limit; at++) {
      // This near the top, the curvature still takes in points from before it, so the top's own
      // turn may count only up to the cap.
      const f32 bend = at - top < span ? std::min(curvature(at), p.topStartCurvatureCap) : curvature(at);
      // Even spacing keeps curvature within 1, so with weight 2 and height -1.5 a point can score
      // at most 0.5, and a best of 0.6 ends the search.
      const f32 height = heightScore(at), score = p.topCurvatureWeight * bend + height;
      if (score > best) {
        best = score;
        key.refined = at;
      } else if (best > p.topCurvatureWeight + height) {
        break;  // no bend could make up for the height any more
      }
    }
    key.dropped = key.refined == NoPoint;
  }
};

/// Whether the ink between two points leaves their chord by about `depth` on its one side.
bool bulges(const Point<f32>* points, i32 from, i32 to, f32 depth) {
  const Point<f32> start = points[from];
  const Point<f32> normal{points[to].y - start.y, start.x - points[to].x};
  Point<f32> shift;
  // The shift follows the normal, with `depth` on its larger axis. For a chord from (0, 0) to (10,
  // 0) and depth 2 the threshold is 20: (5, -3), above the chord, gives 30 and passes; (5, -1)
  // gives 10.
  if (std::abs(normal.x) <= std::abs(normal.y)) {
    shift = {normal.x * depth / std::abs(normal.y), normal.y > 0 ? depth : -depth};
  } else {
    shift = {normal.x > 0 ? depth : -depth, normal.y * depth / std::abs(normal.x)};
  }
  const f32 threshold = normal.x * (start.x + shift.x) + normal.y * (start.y + shift.y);
  for (i32 at = from + 1; at < to; at++) {
    if (normal.x * points[at].x + normal.y * points[at].y > threshold) return true;
  }
  return false;
}

// FlatBottom is named because merged runs carry no turn bits.
bool isWholeBottom(const KeyPoint& key) {
  return key.has(KeyPoint::BottomTurn) || key.kind == KeyPoint::FlatBottom;
}

/// Whether there are both points, and fewer than `least` from the one to the other.
bool tooClose(i32 from, i32 to, u8 least) {
  // A negative distance is too close as well, which catches cuts that have moved past each other.
  return from != NoPoint && to != NoPoint && to - from < least;
}

void filterForwards(const KeyPointParameters& p, const Point<f32>* points, std::span<KeyPoint> keys) {
  // Loop tops and flat descents are measured from lastLow, other tops only from lastOpenBottom,
  // which loop bottoms do not set.
  i32 strokeStart = NoPoint, lastLow = NoPoint, lastOpenBottom = NoPoint;
  for (KeyPoint& key : keys) {
    if (key.dropped) continue;
    const i32 cut = key.refined;
    if (key.has(KeyPoint::Boundary)) {
      strokeStart = key.point;
      lastLow = lastOpenBottom = NoPoint;
    } else if (tooClose(strokeStart, cut, p.minFromStrokeStart)) {
      key.dropped = true;
    } else if (isWholeBottom(key)) {
      lastLow = cut;
      if (key.has(KeyPoint::Open)) lastOpenBottom = cut;
    } else if (key.kind == KeyPoint::FlatTopToBottom) {
      key.dropped = tooClose(lastLow, cut, p.minFlatAfterKeyPoint);
      if (!key.dropped) lastLow = cut;
    } else if (key.kind == KeyPoint::LoopTop) {
      key.dropped = tooClose(lastLow, cut, p.minTopAfterBottom) ||
                    (lastLow != NoPoint && !bulges(points, lastLow, cut, p.loopTopDepth));
    } else {
      key.dropped = tooClose(lastOpenBottom, cut, p.minTopAfterBottom);
    }
  }
}

void filterBackwards(const KeyPointParameters& p, std::span<KeyPoint> keys) {
  i32 strokeLast = NoPoint, nextBottom = NoPoint, nextKey = NoPoint;
  for (size_t index = keys.size(); index-- > 0;) {
    KeyPoint& key = keys[index];
    if (key.dropped) continue;
    const i32 cut = key.refined;
    if (key.has(KeyPoint::Boundary)) {
      // Going backwards, a boundary comes before the stroke that it ends.
      strokeLast = key.point - 1;
      nextBottom = nextKey = NoPoint;
    } else if (tooClose(cut, strokeLast, p.minToStrokeEnd)) {
      key.dropped = true;
    } else if (isWholeBottom(key)) {
      key.dropped = key.kind == KeyPoint::LoopBottom && tooClose(cut, nextKey, p.minLoopBeforeKeyPoint);
      // Keeps the turn, not the cut further on. With the turn at 50, its cut at 58 and a minimum
      // of 5, a top cut at 47 is dropped, being 3 away and not 11.
      if (!key.dropped) nextBottom = nextKey = key.spanLow;
    } else if (key.kind == KeyPoint::FlatTopToBottom) {
      key.dropped = tooClose(cut, nextKey, p.minFlatBeforeKeyPoint);
    } else {
      key.dropped = tooClose(cut, nextBottom, p.minTopBeforeBottom);
      if (!key.dropped) nextKey = key.kind == KeyPoint::FlatTop ? key.spanHigh : key.point;
    }
  }
}

}  // namespace

void refineKeyPoints(const KeyPointParameters& parameters, const WideSequenceList& ink, std::span<KeyPoint> keys) {
  Refiner refiner{parameters, ink, ink.points.data(), keys};
  // The order matters: a loop's top corrects cuts already given to the bottoms before it.
  for (size_t index = 0; index < keys.size(); index++) refiner.refine(index);
}

void filterKeyPoints(const KeyPointParameters& parameters, const WideSequenceList& ink, std::span<KeyPoint> keys) {
  filterForwards(parameters, ink.points.data(), keys);
  filterBackwards(parameters, keys);
}

}  // namespace tavorine
