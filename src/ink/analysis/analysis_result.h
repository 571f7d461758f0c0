// `AnalysisResult`: one finding of the analyzer, and how it is made from strokes of the processed ink.
#pragma once

#include "ink/processor/processed_ink.h"
#include "tavorine/analysis.h"

namespace tavorine {

/// A stroke that is no longer in the ink.
inline constexpr i32 DroppedStroke = -1;

struct AnalysisResult {
  i32 kind;            ///< an `AnalysisKind`
  Array<i32> strokes;  ///< of the processed ink; only while the engine is at work
  Array<ResultItem> items;
  f32 score;
};
using AnalysisResults = Array<AnalysisResult, GrowBySteps<16>>;

/// Appends a record of these strokes, which it takes over. Its items are their ranges of input, merged where they
/// follow each other.
bool appendStrokeResult(Context&, AnalysisResults&, const ProcessedInk&, i32 kind, Array<i32>& strokes, f64 score);

/// 1 for a cost of 0, a half for a cost of 1.
inline f64 scoreOfMarkCost(Context& ctx, f64 cost) {
  return ctx.maths->hostExp(cost * ctx.maths->hostLog(0.5));
}

/// The parameters as they are stored: four times the square of what the user has set.
struct AnalysisSettings {
  bool isOn(AnalysisParameter parameter) const { return values[parameter] > 0; }
  bool weighsMarks() const {
    return isOn(MarkedGroupParameter) && isOn(MarksParameter) && isOn(MarkedStrokesParameter);
  }
  bool seeksMarks() const {
    return weighsMarks() &&
           (isOn(StrikeParameter) || isOn(DoubleStrikeParameter) || isOn(CrossParameter) || isOn(ScribbleParameter));
  }
  bool seeksGroups() const {
    return seeksMarks() || isOn(HorizontalBlockParameter) || isOn(PlainGroupParameter) || isOn(VerticalBlockParameter);
  }

  f32 values[AnalysisParameterCount] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
};
static_assert(sizeof(AnalysisSettings) == 128);

/// A stroke that costs less is taken for a mark.
inline constexpr f64 MarkCostLimit = 1;

}  // namespace tavorine
