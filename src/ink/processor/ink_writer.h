// Writes strokes anew, point by point, and notes for each new point the old one that it stands for.
#pragma once

#include "ink/processor/processed_ink.h"

namespace tavorine {

class InkWriter {
 public:
  /// Appends to `ink` and `pointMap`. `givenPoints` is how many the user wrote: the source may have grown already.
  InkWriter(Context&, const WideSequenceList& source, u32 givenPoints, WideSequenceList& ink, Array<u32>& pointMap);

  bool beginStroke();
  /// Fails with `ErrorCapacityExhausted` when the new ink grows out of all proportion to what was given.
  bool add(Point<f32> point, u32 sourcePoint) {
    if (room_ == 0 && !makeRoom()) return false;
    room_--;
    ink_.points.appendReserved(point);
    ink_.ends.last()++;
    pointMap_.appendReserved(sourcePoint);
    return true;
  }
  bool copyStroke(u32 stroke);

  const WideSequenceList& source;

 private:
  bool makeRoom();

  Context& ctx_;
  WideSequenceList& ink_;
  Array<u32>& pointMap_;
  u64 allowance_;  ///< points for which room may still be made
  u64 room_ = 0;
};

/// For each stroke the line metrics of its segment, or -1.
bool findLinesOfStrokes(Context&, const ProcessedInk&, Array<i32>& lines);

/// Replaces the ink. `rewrite(writer, stroke, lineMetrics)` writes each stroke that lies on a line; the others are
/// copied. After a failure the record is as it was.
template <class Rewrite>
bool rewriteLinedStrokes(Context& ctx, ProcessedInk& record, Rewrite rewrite) {
  Array<i32> lines;
  if (!findLinesOfStrokes(ctx, record, lines)) return false;
  WideSequenceList ink;
  Array<u32> pointMap;
  InkWriter writer(ctx, record.ink, record.pointSources.count(), ink, pointMap);
  for (u32 stroke = 0; stroke < lines.count(); stroke++) {
    const i32 line = lines[stroke];
    if (!(line < 0 ? writer.copyStroke(stroke) : rewrite(writer, stroke, record.lineMetrics[u32(line)]))) return false;
  }
  return inkRunStep(ctx, record, &ink, &pointMap, nullptr);
}

}  // namespace tavorine
