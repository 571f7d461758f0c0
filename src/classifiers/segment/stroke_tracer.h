// StrokeTracer: adds strokes to a trace and finds their positions. A character may begin with a stroke, where the pen
// turns up or down, and where it crosses earlier ink on its way up; never inside a loop. Of places that lie close
// together the first kind in this order stays. Crossings are found through a grid, so the time grows with the length of
// the ink.
#pragma once

#include "classifiers/segment/line_frame.h"
#include "classifiers/segment/trace.h"

namespace tavorine {

class StrokeTracer {
 public:
  static constexpr f64 Step = 10;  ///< between the points of a trace

  /// Strokes [first, end), which are the next ones that the trace lacks. Only crossings among these count. Of the
  /// positions, line, box and reach are for the caller to fill.
  bool trace(Context&, const WideSequenceList& ink, u32 first, u32 end, const LineFrame&, InkTrace&);

 private:
  static constexpr u8 InsideLoop = 0x10;

  /// What is known of a new point.
  struct Note {
    u32 stroke, inkPoint;
    u8 mark;         ///< a kind of position, `InsideLoop` or 0
    u32 nextInCell;  ///< for the step that ends here: where the one listed before it ends; 0 for none
  };
  class Grid;

  bool resample(Context&, std::span<const Point<f32>> points, u32 stroke, const LineFrame&, WideSequenceList&);
  void markTurn(Context&, u32 point, i32& direction);
  void markCrossing(Context&, u32 end, u32 earlierEnd);
  bool findMarks(Context&);
  void thinAround(u8 mark, u32 reach);

  std::span<const Point<f32>> points_;  ///< the new ones
  Array<Note> notes_;                   ///< one for each, and one that begins the stroke after them
  Array<u32> cells_;                    ///< where the newest step in a cell ends
};

}  // namespace tavorine
