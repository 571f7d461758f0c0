// TracedLines: the lines of a growing ink, each with its frame, its part of the trace and its gap items.
//
// New strokes may move the breaks between lines and change a line's frame, but the decoder has settled on the older
// positions. So only the strokes from a restart point on are traced anew; older ones keep their positions, and their
// points follow the frame. A line whose strokes stay the same stays as it is, and one whose frame hardly changes keeps
// the frame and all that was traced in it.
#pragma once

#include "classifiers/segment/gap_model.h"
#include "classifiers/segment/stroke_tracer.h"

namespace tavorine {

struct LineRecord {
  u32 firstStroke, endStroke;
  LineFrame frame = {};
  GapItems items = {};
};

class TracedLines {
 public:
  struct Source {
    const WideSequenceList& ink;
    std::span<const u32> breaks;  ///< the first stroke of each line but the first
    const RuledGuide& guide;
    const InkNormalizer& normalizer;
    GapModel& gaps;
    i32 openPositions;  ///< so many at the end may be traced anew
  };
  /// What became of the positions that there were.
  struct Changes {
    i32 firstRetraced = INT32_MAX;  ///< here begins the first line with open positions that has changed
    i32 firstReplaced = 0;          ///< the positions before it are the same places of the ink as they were
  };

  /// After a failure `clear` must come next.
  bool rebuild(Context&, const Source&, Changes&);
  void clear();  ///< keeps the storage

  u32 coveredStrokes() const { return trace_.strokes.count(); }
  const InkTrace& trace() const { return trace_; }
  const LineRecord& lineOf(i32 position) const { return lines_[trace_[position].line]; }
  void markFinished(i32 position) { trace_.positions[u32(position)].flags |= TracePosition::Finished; }

 private:
  u32 findRestartStroke(i32 openPositions) const;
  u32 matchOf(u32 stroke) const;
  LineRecord* counterpartOf(const LineRecord&);
  bool renewLine(Context&, const Source&, LineRecord&, LineRecord* previous, u32 restartStroke);
  bool keepStroke(Context&, u32 stroke, const LineFrame&);
  void describePositions(u32 line);
  i32 compareWithPrevious();

  Array<LineRecord> lines_, previousLines_;
  InkTrace trace_, previousTrace_;
  StrokeTracer tracer_;
};

}  // namespace tavorine
