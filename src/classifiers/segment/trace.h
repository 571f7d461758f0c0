// InkTrace: the ink as the segment classifier reads it. Each stroke is mapped into the frame of its line and resampled
// to equal steps; positions are the places on it where a character may begin. A position owns the points up to the
// next one.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

struct TracePosition {
  enum Flag : u8 {
    StrokeStart = 1,
    LowTurn = 2,
    HighTurn = 4,
    Crossing = 8,
    KindBits = 15,
    LineStart = 0x20,
    Finished = 0x40,  ///< an earlier step has scored it
  };

  u32 line = 0;
  u32 point = 0;                 ///< in the trace
  u32 stroke = 0, inkPoint = 0;  ///< where it comes from: the point of that stroke at or before it
  u8 flags = StrokeStart;
  Box box = {};   ///< of its own points
  f32 reach = 0;  ///< how far to the right its line has come with it

  bool has(Flag flag) const { return flags & flag; }
};

struct InkTrace {
  WideSequenceList strokes;        ///< one for each stroke of the ink
  Array<TracePosition> positions;  ///< when complete, with one more that stands for the end

  i32 positionCount() const { return positions.empty() ? 0 : i32(positions.count()) - 1; }
  const TracePosition& operator[](i32 position) const { return positions[u32(position)]; }

  /// The first position that is not before the stroke.
  u32 firstPositionOf(u32 stroke) const {
    return u32(std::ranges::lower_bound(positions, stroke, {}, &TracePosition::stroke) - positions.begin());
  }

  // Of the positions from `first` to `last`:

  u32 strokeCountOf(i32 first, i32 last) const { return (*this)[last].stroke - (*this)[first].stroke + 1; }
  std::span<const Point<f32>> pointsOf(i32 first, i32 last) const {
    return {strokes.points.data() + (*this)[first].point, strokes.points.data() + (*this)[last + 1].point};
  }
  Box boxOf(i32 first, i32 last) const {
    Box box = (*this)[last].box;
    for (i32 position = first; position < last; position++) unionBox(box, (*this)[position].box);
    return box;
  }
  /// Calls `visit(points)` for what they have of each stroke.
  template <class Visit>
  void forEachPart(i32 first, i32 last, const Visit& visit) const {
    for (i32 position = first; position <= last; position++) {
      if (position < last && !(*this)[position + 1].has(TracePosition::StrokeStart)) continue;
      visit(pointsOf(first, position));
      first = position + 1;
    }
  }

  void clear() {
    clearWideSequenceList(strokes);
    positions.clear();
  }
};

}  // namespace tavorine
