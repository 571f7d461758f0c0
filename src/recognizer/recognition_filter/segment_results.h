// How the recognition filter makes a `SegmentResult` of what it was told: by its recognizer, by a box of alternatives,
// or by the run before. Nothing here recognises anything.
#pragma once

#include "ink/processor/processed_ink.h"
#include "results/store/label_key_tree.h"

namespace tavorine {

/// Appends the ranges of the ink that a range of the recognizer stands for. It has seen only the strokes that `fed`
/// names, and numbers them from 0; a range is cut where it would run over a stroke that was left out.
bool appendInkRanges(Context&, const WideSequenceList& ink, std::span<const u16> fed, const ResultItem& range,
                     Array<ResultItem>& out);

/// Each label once, in the order of the entries. Only the first score is raised to the exponent.
void takeCandidates(Context&, std::span<const LabelEntry>, f32 scoreExponent, SegmentResult&);

/// The box of a list, with its entries that score above 0, the best first.
SegmentResult resultOfBox(const AlternativeList&, const ClassModel*);

/// Its box from its ranges, and the shape bands of its labels.
void measureResult(const WideSequenceList&, const ClassModel*, SegmentResult&);

/// Every segment without results that the previous record has too gets copies of its results there, measured in this
/// ink. After a failure a segment has all its copies or none.
bool reusePreviousResults(Context&, ProcessedInk&, const ClassModel*);

bool sameSegmentResult(const SegmentResult&, const SegmentResult&);

}  // namespace tavorine
