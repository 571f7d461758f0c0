// The points of a group while it is being cut: each with its step to the next point, its kind, and the point of the
// input that it stems from. Points can be inserted. y grows downwards.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

enum class PointKind : u8 {
  Plain = 0,
  StrokeStart = 1,
  Cut = 2,          ///< set by one of the correcting rules
  BottomSplit = 4,  ///< in a flat run that has bottoms
  FlatSplit = 5,    ///< in one without turns
  TopSplit = 6,     ///< in one that has tops
  Bottom = 7,
  Top = 8,
  LoopBottom = 9,  ///< the bottom of a clockwise loop
  LoopStart = 11,  ///< the two passages through a loop's crossing
  LoopEnd = 12,
  InAnticlockwiseLoop = 13,
  InClockwiseLoop = 14,
};

struct TracePoint {
  template <class... Kinds>
  bool is(Kinds... kinds) const {
    return ((kind == kinds) || ...);
  }
  bool insideLoop() const { return is(PointKind::InAnticlockwiseLoop, PointKind::InClockwiseLoop); }
  bool significant() const { return kind != PointKind::Plain && !insideLoop(); }
  bool isCut() const { return significant() && !is(PointKind::LoopStart, PointKind::LoopEnd); }
  Point<f32> place() const { return {x, y}; }

  f32 x, y;
  f32 dx, dy, stepLength;  ///< to the next point, even where that belongs to the next stroke
  PointKind kind;
  u32 origin;  ///< counted over the whole input; for an inserted point that of the point before it
};

class Trace {
 public:
  /// A place on the step that begins at a point.
  struct Place {
    u32 step;
    Point<f32> point;
  };

  /// Strokes are counted from `firstStroke` from now on. Every point is plain but the first of each stroke.
  bool load(Context&, const WideSequenceList& ink, u32 firstStroke, u32 lastStroke);
  /// Whether a point could not be inserted since then. The passes go on without it, and the result is not used.
  bool outOfMemory() const { return outOfMemory_; }

  TracePoint& operator[](u32 at) { return points_[at]; }
  const TracePoint& operator[](u32 at) const { return points_[at]; }
  /// From one point to another, both included.
  std::span<TracePoint> range(u32 first, u32 last) { return points_.all().subspan(first, last + 1 - first); }
  std::span<const TracePoint> stroke(u32 stroke) const { return {points_.data() + first(stroke), size(stroke)}; }

  u32 strokeCount() const { return ends_.count(); }
  u32 first(u32 stroke) const { return stroke == 0 ? 0 : ends_[stroke - 1]; }
  u32 size(u32 stroke) const { return ends_[stroke] - first(stroke); }
  /// These two are for strokes that have points.
  u32 last(u32 stroke) const { return ends_[stroke] - 1; }
  Box bounds(u32 stroke) const;

  f32 arcLength(u32 from, u32 to) const;
  /// The place `length` along the trace from one point; false when that does not lie before the other.
  bool placeAlong(u32 from, u32 to, f32 length, Place&) const;

  /// The new point follows the one that the place's step begins at.
  bool insertPoint(Context&, Place, PointKind);
  bool insertAlong(Context& ctx, u32 from, u32 to, f32 length, PointKind kind) {
    Place place;
    return placeAlong(from, to, length, place) && insertPoint(ctx, place, kind);
  }
  bool insertMidpoint(Context& ctx, u32 from, u32 to, PointKind kind) {
    return insertAlong(ctx, from, to, arcLength(from, to) / 2, kind);
  }

 private:
  void measureStep(Context&, u32 at);

  Array<TracePoint> points_;
  Array<u32> ends_;
  bool outOfMemory_ = false;
};

f32 distanceBetween(Context&, Point<f32> a, Point<f32> b);

}  // namespace tavorine
