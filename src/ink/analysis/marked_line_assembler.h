// `StrokeInfo` stands in for an ink processor's line assembler while an analyzer is at work there. It joins segments
// into text lines at the prices of the assembler that it wraps, but leaves out of the price what was written beside a
// mark: a correction above a struck word then stays in that word's line. Each price scores all strokes of its line
// anew.
#pragma once

#include "ink/analysis/analysis_engine.h"
#include "ink/lines/text_line_cut.h"

namespace tavorine {

/// The host counts it among the shared objects, so it has the table of an assembler without being derived from one.
class StrokeInfo final : public SharedObject {
 public:
  static constexpr u32 typeId = TypeId::StrokeInfo;
  /// Both must outlive it.
  struct Parameters {
    ParamGraph682* wrapped;  ///< null: it finds no lines
    AnalysisEngine* engine;
  };
  bool init(Context&, const Parameters&);

  void reset(Context&);
  void setStrokeClass(Context&, InkGroupClass);
  bool addStroke(Context&, const WideSequenceList*, u32 stroke);
  bool assembleLines(Context&, ProcessedInk&, u32 guideCount, f64 guideOrigin, f64 guideSpacing);
  u32 textLineCount(Context&) { return countLines(cut_.firstTextLine()); }
  TextLine* firstTextLine(Context&) { return cut_.firstTextLine(); }
  ParamGraph680* segmenter(Context&) { return segmenter_; }

  /// It gives no prices of its own.
  using Methods = ParamGraph682::Methods;
  static const Methods table;

 private:
  struct SegmenterStroke {
    u32 stroke;
    Moments moments;
    Box box;
  };
  struct Price;

  void markRanges(Context&, u32 first, u32 last);
  bool liesByMark(const LineSegment&, const Box&, const Moments&) const;

  ParamGraph682* wrapped_ = nullptr;
  ParamGraph680* segmenter_ = nullptr;
  AnalysisEngine* engine_ = nullptr;
  const WideSequenceList* ink_ = nullptr;
  Array<SegmenterStroke> strokes_;
  Array<u32> marks_;   ///< of the line that is being priced
  Array<u8> leftOut_;  ///< for each segment
  TextLineCut cut_;
};

}  // namespace tavorine
