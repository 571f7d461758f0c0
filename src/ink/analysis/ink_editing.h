// What the analyzer's findings do to the ink that is read afterwards: marks and what they strike out are taken away,
// and a line is parted where they were. Only records that still have their strokes count.
#pragma once

#include "ink/analysis/analysis_result.h"

namespace tavorine {

/// Sets one of the flags `StruckOut` and `Retraced`, and how sure that is.
void flagSegment(InkSegment&, InkSegment::Flag, f32 score);

/// For a model that reads struck-out characters itself: flags each character that is nothing but marks and what they
/// strike. Its strokes then stay in the ink.
void flagStruckCharacters(ProcessedInk&, std::span<const AnalysisResult>);

/// These two renumber the strokes in records and segments. A segment may be left without strokes.
bool dropLoneMarks(Context&, ProcessedInk&, AnalysisResults&);
bool dropStruckStrokes(Context&, ProcessedInk&, AnalysisResults&);

/// Each plain group and each correction becomes a segment of its own.
bool splitAtGroups(Context&, ProcessedInk&, const AnalysisResults&);

void removeEmptySegments(ProcessedInk&);

}  // namespace tavorine
