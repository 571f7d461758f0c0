// The steps of the processor's run, in the order in which run.cpp takes them. Each is a function of the record, and
// leaves it consistent when it fails.
#pragma once

#include "families/ink_processor_params.h"
#include "ink/processor/processed_ink.h"

namespace tavorine {

// ---- segment_list.cpp ----

/// The lists of labels that a gap in the ink may be read as.
bool appendReservedLists(Context&, ProcessedInk&);
/// Where the host's groups of characters and words go on in a new line.
bool findBreaksBetweenGroups(Context&, ProcessedInk&);
/// Boxes become typed items again, and the blanks between items get their segments.
bool finishSegments(Context&, ProcessedInk&);

// ---- writing_size.cpp ----

void measureGridSteps(ProcessedInk&);
/// Sorts the samples.
void estimateSize(ProcessedInk&, const InkProcessorParams&, std::span<f32> samples);
bool estimateTypicalSize(Context&, ProcessedInk&, f32 quantile);

// ---- line_splitting.cpp ----

/// Cuts each unclassified group into lines; no stroke moves.
bool splitAsWritten(Context&, ProcessedInk&, ParamGraph680&);
/// The same with the strokes of each line brought together, and the lines in the order of reading.
bool splitIntoTextLines(Context&, ProcessedInk&, ParamGraph682&);

/// Each stroke in its place.
bool startStrokeOrder(Context&, const ProcessedInk&, Array<u16>& order);
/// Lets the assembler find the text lines of a group.
bool assembleGroup(Context&, ProcessedInk&, const InkSegment& group, ParamGraph682&);
/// Writes the strokes of one of these lines, in the order of writing, from `position` on and moves that past them.
std::span<u16> placeTextLine(const TextLine&, const InkSegment& group, Array<u16>& order, u32& position);

// ---- stroke_order.cpp, right_to_left.cpp ----

/// Moves strokes that were written late to where they stand. The assembler is needed for unclassified groups only.
bool orderByPosition(Context&, ProcessedInk&, const InkProcessorParams&, ParamGraph682*);
/// Orders each line from right to left and flags its strokes, but for runs that go the other way, such as numbers.
bool orderRightToLeft(Context&, ProcessedInk&);
bool measureStrokeBoxes(Context&, const ProcessedInk&, Array<Box>& boxes);

// ---- previous_record.cpp, guide_metrics.cpp, resampling.cpp ----

/// Tells for each segment whether the record of the run before has it, or its beginning.
void matchPreviousRecord(ProcessedInk&, const ProcessedInk& previous);
/// The segments' indices of guides become indices of line metrics.
bool makeGuideMetrics(Context&, ProcessedInk&);
/// Walks the strokes that lie on a line at equal steps. A step that is no positive number leaves them alone.
bool resampleInk(Context&, ProcessedInk&, f32 step);

}  // namespace tavorine
