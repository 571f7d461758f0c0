/*
 * Clears and copies whole records, and leads from points of the ink back to the input. The arrays
 * of plain values are handled by one list of members, while alternative lists and results own
 * arrays of their own and are copied one by one. Segments hold pointers to results, so a copy has
 * to be linked anew once its results are in place.
 */
#include "ink/processor/processed_ink.h"

#include "ink/measures/result_measures.h"

namespace tavorine {

namespace {

/// Calls `visit(array of the first record, the same of the others...)` for the arrays of plain values, until one fails.
template <class Visit, class... Records>
bool forPlainArrays(Visit visit, Records&... record) {
  // Clearing passes one record and copying two. An array of plain values that is missing here
  // would be neither emptied nor copied. The visitor must return true to go on.
  return visit(record.segments...) && visit(record.ink.points...) && visit(record.ink.ends...) &&
         visit(record.strokeTags...) && visit(record.strokeAlternatives...) && visit(record.shapeValues...) &&
         visit(record.strokeWeights...) && visit(record.strokeFlags...) && visit(record.lineGuides...) &&
         visit(record.lineMetrics...) && visit(record.gapGuides...) && visit(record.pointMap...) &&
         visit(record.pointSources...) && visit(record.unitSources...) && visit(record.sourcePositions...) &&
         visit(record.recordedSourcePositions...);
}

// Appends to `to.alternativeLists`, so the target must have been cleared before.
bool copyLists(Context& ctx, const ProcessedInk& from, ProcessedInk& to) {
  for (const AlternativeList& list : from.alternativeLists) {
    AlternativeList copy{list.x, list.y, list.width, list.height, {}};
    if (!copy.entries.assign(ctx, list.entries.all()) || !to.alternativeLists.append(ctx, std::move(copy)))
      return false;
  }
  if (!to.segmentResults.resize(ctx, from.segmentResults.count())) return false;
  for (u32 i = 0; i < from.segmentResults.count(); i++) {
    if (!copySegmentResult(ctx, from.segmentResults[i], to.segmentResults[i])) return false;
  }
  return true;
}

// `sizeof to` covers a whole member array, as the parameter is a reference and does not decay to a
// pointer.
template <class Values>
void copyValues(const Values& from, Values& to) {
  std::memcpy(&to, &from, sizeof to);
}

}  // namespace

void clearProcessedInk(ProcessedInk& ink) {
  forPlainArrays([](auto& array) { return array.clear(), true; }, ink);
  ink.alternativeLists.clear();
  ink.segmentResults.clear();
  std::ranges::fill(ink.reservedLists, -1);
}

// The two must be different records, since the target is emptied first. Its `previous` is left as
// it was.
bool copyProcessedInk(Context& ctx, const ProcessedInk& from, ProcessedInk& to) {
  clearProcessedInk(to);
  const auto copy = [&](const auto& source, auto& target) { return target.assign(ctx, source.all()); };
  if (!forPlainArrays(copy, from, to) || !copyLists(ctx, from, to)) {
    clearProcessedInk(to);
    return false;
  }
  // Done after everything that can fail, so a failed copy keeps the `InkValues` that the target
  // had.
  static_cast<InkValues&>(to) = from;
  copyValues(from.reservedLists, to.reservedLists);
  // The copied segments still point at the results of `from` until this call.
  linkResults(to);
  return true;
}

bool copySegmentResult(Context& ctx, const SegmentResult& from, SegmentResult& to, i32 strokeOffset) {
  if (!to.ranges.assign(ctx, from.ranges.all())) return false;
  for (ResultItem& range : to.ranges) {
    // The sum is cut back to 16 bits, so a negative offset works as long as the result is not
    // below 0: input 7 with offset -3 gives 4.
    range.start.input = u16(range.start.input + strokeOffset);
    range.end.input = u16(range.end.input + strokeOffset);
  }
  setBoxOfResult(to, boxOfResult(from));
  copyValues(from.labels, to.labels);
  copyValues(from.scores, to.scores);
  copyValues(from.costs, to.costs);
  copyValues(from.classCounts, to.classCounts);
  copyValues(from.classTops, to.classTops);
  copyValues(from.classBottoms, to.classBottoms);
  return true;
}

bool beginsWithBlank(const ProcessedInk& ink, const AlternativeList& list) {
  if (list.entries.empty() || !ink.symbolSet) return false;
  const Label label = list.entries[0].label;
  const HostAlphabet& alphabet = *ink.symbolSet;
  // `LabelNone` is ruled out first, so that it cannot match a label of the alphabet that has the
  // same value.
  return label != LabelNone &&
         (label == alphabet.lineBreakLabel || label == alphabet.spaceLabel || label == alphabet.markLabel);
}

// The links are addresses of elements, so this must run again whenever `segmentResults` moves its
// storage.
void linkResults(ProcessedInk& ink) {
  for (InkSegment& segment : ink.segments) {
    const bool linked = segment.linksResult && resultCountOf(segment) != 0;
    segment.resultLink = linked ? &ink.segmentResults[segment.firstResult] : nullptr;
  }
}

// For point 2 of a stroke that starts at 40 the index is 42. If `pointMap[42]` is 30, the answer
// is `pointSources[30]`; with an empty map it is `pointSources[42]`.
u32 sourceIndexOf(const ProcessedInk& ink, u32 stroke, u32 point) {
  const u32 index = ink.ink.startOf(stroke) + point;
  return ink.pointSources[ink.pointMap.empty() ? index : ink.pointMap[index]];
}

}  // namespace tavorine
