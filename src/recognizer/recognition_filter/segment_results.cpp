/*
 * Fills segment results from a recognizer's reading, from a box of alternatives or from the
 * previous record, and leaves them in one common form: labels with scores and costs in a fixed
 * number of slots, and the free slots marked as empty. For a fresh reading the ranges and labels
 * must be in the result before it is measured, because the box comes from the ranges and the shape
 * bands from the labels. Copied results take the same measuring step again, after their ranges
 * have been fitted to the strokes of the present ink.
 */
#include "recognizer/recognition_filter/segment_results.h"

#include <algorithm>

#include "ink/measures/result_measures.h"

namespace tavorine {

namespace {

constexpr u32 MostLabels = SegmentResult::MostLabels;

u16 lastPointOf(const WideSequenceList& ink, u32 stroke) {
  // The wide type keeps the subtraction from wrapping. An empty stroke gives -1 and so 0; one of
  // 70000 points gives 69999 and so 65535.
  return clampTo<u16>(i64(ink.sequence(stroke).size()) - 1);
}

// The empty score is the bar that the first entries of a box have to pass in `resultOfBox`, so the
// slots must be emptied before that sort begins.
void emptySlotsFrom(u32 first, SegmentResult& result) {
  for (u32 slot = first; slot < MostLabels; slot++) {
    result.labels[slot] = LabelNone;
    result.scores[slot] = {};
    result.costs[slot] = CostImpossible;
  }
}

void setAllShapeBands(SegmentResult& result, const ClassModel* model) {
  for (u32 slot = 0; slot < MostLabels; slot++) setShapeBands(result, slot, model);
}

Box boxOfList(const AlternativeList& list) {
  // Turns corner and size into two corners: a list at 10, 20 that is 30 wide and 40 high gives 10,
  // 20, 40, 60.
  return {list.x, list.y, list.x + list.width, list.y + list.height};
}

}  // namespace

// ---- from the recognizer ----

bool appendInkRanges(Context& ctx, const WideSequenceList& ink, std::span<const u16> fed, const ResultItem& range,
                     Array<ResultItem>& out) {
  const u32 first = range.start.input, last = range.end.input;
  // This also turns away an empty `fed`, so the lookups below stay in bounds.
  if (first > last || last >= fed.size()) return ctx.fail(ErrorProcessingFailed, last);
  // Say `fed` is 3, 4, 6 and the range runs from input 0, point 5 to input 2, point 9. Strokes 3
  // and 4 follow each other, but 5 is missing, so the pieces are stroke 3, point 5 to the last
  // point of 4, and stroke 6, point 0 to point 9.
  SourcePosition start = {range.start.group, fed[first], range.start.point};
  for (u32 i = first; i < last; i++) {
    if (fed[i + 1] == fed[i] + 1) continue;
    if (!out.append(ctx, {start, {range.start.group, fed[i], lastPointOf(ink, fed[i])}})) return false;
    // The end's group applies to the last stroke of the range; pieces that begin earlier keep the
    // start's group.
    start = {i + 1 == last ? range.end.group : range.start.group, fed[i + 1], 0};
  }
  return out.append(ctx, {start, {range.end.group, fed[last], range.end.point}});
}

void takeCandidates(Context& ctx, std::span<const LabelEntry> entries, f32 scoreExponent, SegmentResult& result) {
  u32 count = 0;
  for (const LabelEntry& entry : entries) {
    if (count == MostLabels) break;
    // A label that occurs again is dropped with its score and cost, and takes no slot.
    if (std::count(result.labels, result.labels + count, entry.label) != 0) continue;
    // The order is not changed afterwards. With exponent 2, scores of 0.5 and 0.4 become 0.25 and
    // 0.4, and the first label stays first.
    const f32 score = count == 0 ? f32(ctx.maths->hostPow(entry.score, scoreExponent)) : entry.score;
    result.labels[count] = entry.label;
    result.scores[count] = {score, entry.secondScore};
    result.costs[count++] = entry.cost;
  }
  emptySlotsFrom(count, result);
}

void measureResult(const WideSequenceList& ink, const ClassModel* model, SegmentResult& result) {
  measureResultBox(ink, result);
  setAllShapeBands(result, model);
}

// ---- from a box ----

// An insertion sort that keeps the best twenty; equal scores stay in the order of the list.
SegmentResult resultOfBox(const AlternativeList& list, const ClassModel* model) {
  SegmentResult result;
  setBoxOfResult(result, boxOfList(list));
  emptySlotsFrom(0, result);
  for (const auto [label, score] : list.entries) {
    // An entry must beat the last slot. Written this way, the test also drops a score that is not
    // a number.
    if (!(score > result.scores[MostLabels - 1].score)) continue;
    u32 slot = MostLabels - 1;
    // Moves weaker slots down by one, and the last one falls out. For 0.4, 0.9, 0.4 the second
    // entry pushes the first to slot 1, and the third stops at slot 2 because equal scores do not
    // move.
    for (; slot > 0 && result.scores[slot - 1].score < score; slot--) {
      result.labels[slot] = result.labels[slot - 1];
      result.scores[slot] = result.scores[slot - 1];
      result.costs[slot] = result.costs[slot - 1];
    }
    result.labels[slot] = label;
    // A list entry has one score, which serves as both. The cost of 0 sets the slot apart from an
    // empty one.
    result.scores[slot] = {score, score};
    result.costs[slot] = 0;
  }
  setAllShapeBands(result, model);
  return result;
}

// ---- from the run before ----

namespace {

/// The earlier record has been through all filters, so its strokes may have had more points.
void keepWithinSegment(const WideSequenceList& ink, const InkSegment& segment, SourcePosition& position) {
  // The stroke has to be settled first, since the limit for the point is looked up by it.
  position.input = u16(std::clamp<u32>(position.input, segment.firstStroke, segment.lastStroke));
  position.point = std::min(position.point, lastPointOf(ink, position.input));
}

/// Results without ranges stand for the segment's boxes, in their order.
void measureCopies(ProcessedInk& ink, const InkSegment& segment, const ClassModel* model) {
  // Goes forward through the segment's strokes across the results. If strokes 5 and 7 of 4 to 7
  // are boxes, the first result without ranges gets the box of 5 and the second that of 7.
  u32 frame = segment.firstStroke;
  for (SegmentResult& result : resultsOf(ink, segment)) {
    for (ResultItem& range : result.ranges) {
      keepWithinSegment(ink.ink, segment, range.start);
      keepWithinSegment(ink.ink, segment, range.end);
    }
    measureResult(ink.ink, model, result);
    if (!result.ranges.empty()) continue;
    while (frame <= segment.lastStroke && ink.isWritten(frame)) frame++;
    // More such results than boxes: the rest stay as measured.
    if (frame > segment.lastStroke) continue;
    setBoxOfResult(result, boxOfList(ink.alternativeLists[u32(ink.strokeAlternatives[frame++])]));
  }
}

bool copyResults(Context& ctx, const InkSegment& from, InkSegment& to, ProcessedInk& ink) {
  Array<SegmentResult>& results = ink.segmentResults;
  const u32 first = results.count(), count = resultCountOf(from);
  if (!results.resize(ctx, u64(first) + count)) return false;
  // Signed, as the segment may have moved either way: from first stroke 10 to 7 gives -3.
  const i32 strokeOffset = i32(to.firstStroke) - i32(from.firstStroke);
  for (u32 i = 0; i < count; i++) {
    if (!copySegmentResult(ctx, ink.previous->segmentResults[from.firstResult + i], results[first + i], strokeOffset)) {
      // Takes back the copies made so far. The segment's own numbers are set after the loop, so it
      // still shows no results.
      results.truncate(first);
      return false;
    }
  }
  to.firstResult = first;
  to.endResult = results.count();
  return true;
}

}  // namespace

bool reusePreviousResults(Context& ctx, ProcessedInk& ink, const ClassModel* model) {
  if (!ink.previous) return true;
  for (InkSegment& segment : ink.segments) {
    // A negative number becomes a huge one here and fails the bound check, so it means no twin.
    const u32 twin = u32(segment.identicalSegment);
    if (twin >= ink.previous->segments.count() || strokeCountOf(segment) == 0 || resultCountOf(segment) != 0) continue;
    if (!copyResults(ctx, ink.previous->segments[twin], segment, ink)) return false;
    measureCopies(ink, segment, model);
  }
  return true;
}

bool sameSegmentResult(const SegmentResult& a, const SegmentResult& b) {
  using std::ranges::equal;
  const auto sameRange = [](const ResultItem& x, const ResultItem& y) { return x.start == y.start && x.end == y.end; };
  const auto sameScore = [](auto& x, auto& y) { return x.score == y.score && x.secondValue == y.secondValue; };
  const auto samePair = [](auto& x, auto& y) { return equal(x, y); };
  // Values are compared exactly, without tolerance, and ranges by their two ends alone. Tops and
  // bottoms hold a sequence in each place, hence the inner comparison.
  return boxOfResult(a) == boxOfResult(b) && equal(a.ranges, b.ranges, sameRange) && equal(a.labels, b.labels) &&
         equal(a.scores, b.scores, sameScore) && equal(a.costs, b.costs) && equal(a.classCounts, b.classCounts) &&
         equal(a.classTops, b.classTops, samePair) && equal(a.classBottoms, b.classBottoms, samePair);
}

}  // namespace tavorine
