// The ink and the expected place of what was recognised before the lattice is built (`SegmentResult`).
#pragma once

#include "families/class_model.h"
#include "families/processed_ink_view.h"
#include "ink/measures/stroke_measures.h"

namespace tavorine {

/// The number in the whole ink of the point that one end of a range names. The ink may have been smoothed since the
/// range was made, so a point beyond its stroke counts as the stroke's last.
u32 pointIndexOf(const WideSequenceList&, SourcePosition rangeEnd);
/// From the range's first point to its last, in the order of the ink.
StrokePoints pointsOfRange(const WideSequenceList&, const ResultItem& range);

inline Box boxOfResult(const SegmentResult& result) {
  return {result.minX, result.minY, result.maxX, result.maxY};
}
inline void setBoxOfResult(SegmentResult& result, const Box& box) {
  result.minX = box.minX;
  result.maxX = box.maxX;
  result.minY = box.minY;
  result.maxY = box.maxY;
}
/// Its box becomes that of the points of its ranges.
void measureResultBox(const WideSequenceList&, SegmentResult&);

/// Its candidates end at the first empty slot.
inline u32 candidateCountOf(const SegmentResult& result) {
  return u32(std::ranges::find(result.labels, LabelNone) - result.labels);
}
/// Notes where the label of one slot is expected to begin and end, in line units: the base line lies at -1, the top of
/// small letters at 1. Without a model, or a shape for the label, its class count becomes 0.
void setShapeBands(SegmentResult&, u32 slot, const ClassModel*);

}  // namespace tavorine
