// Groups that the host has not called a character, a word or a line are cut into lines, with a break between each two.
#include <bit>
#include <numeric>

#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

/// A break that was found in the ink carries its certainty where a group has its class.
constexpr auto HalfCertain = std::bit_cast<InkGroupClass>(0.5f);

/// Appends the strokes `first` to `last` of a group as one of its lines.
bool appendLine(Context& ctx, Array<InkSegment>& segments, InkSegment line, u32 first, u32 last, u8 horizontal) {
  if (first != line.firstStroke) {
    InkSegment lineBreak = insertedSegment(SegmentKind::Break);
    lineBreak.inputGroupCode = line.inputGroupCode = InkGroupClass::Text;
    lineBreak.groupClass = HalfCertain;
    // No input stands for a later line as such, since the group came in as one.
    line.kindAndFlags &= u8(~InkSegment::MadeByInput);
    if (!segments.append(ctx, lineBreak)) return false;
  }
  line.firstStroke = first;
  line.lastStroke = last;
  line.horizontal = horizontal;
  // A match found for the whole group would not hold for a part of it.
  line.identicalSegment = -1;
  return segments.append(ctx, line);
}

/// Makes the new list of segments. `split(group)` appends the lines of a group of several strokes.
template <class Split>
bool splitGroups(Context& ctx, ProcessedInk& ink, ParamGraph680& segmenter, Array<InkSegment>& segments, Split split) {
  // Each segment yields at least one new one; breaks and further lines make the array grow beyond
  // this.
  if (!segments.reserve(ctx, ink.segments.count())) return false;
  for (InkSegment segment : ink.segments) {
    if (isUnclassified(segment)) {
      // `segment` is a copy, so the record keeps its old segments until the caller swaps the
      // lists, and a failure on the way leaves them as they were.
      segment.groupClass = InkGroupClass::Line;
      if (strokeCountOf(segment) >= 2) {
        if (!split(segment)) return false;
        continue;
      }
      // A group of one stroke or none cannot be cut, so no finder is asked and the direction comes
      // from the segmenter's setting.
      segment.horizontal = segmenter.horizontalPassEnabled(ctx);
    }
    if (!segments.append(ctx, segment)) return false;
  }
  return true;
}

// The finder numbers the strokes from 0 within the group, so what it returns must be offset by
// `firstStroke`. The group must have strokes, as `lastStroke` is included.
template <class Finder>
bool feedGroup(Context& ctx, const ProcessedInk& ink, const InkSegment& group, Finder& finder) {
  finder.reset(ctx);
  for (u32 stroke = group.firstStroke; stroke <= group.lastStroke; stroke++) {
    if (!finder.addStroke(ctx, &ink.ink, stroke)) return false;
  }
  return true;
}

}  // namespace

bool splitAsWritten(Context& ctx, ProcessedInk& ink, ParamGraph680& segmenter) {
  Array<InkSegment> segments;
  const auto split = [&](const InkSegment& group) {
    if (!feedGroup(ctx, ink, group, segmenter)) return false;
    if (!segmenter.findLines(ctx, ink.sizeEstimate, ink.sizeEstimateHigh)) return false;
    const LineSegment* line = segmenter.firstLine(ctx);
    // Without any line found the group stays whole, now with the class of a line.
    if (!line) return segments.append(ctx, group);
    for (const u32 base = group.firstStroke; line; line = line->next) {
      if (!appendLine(ctx, segments, group, base + line->first, base + line->last, line->horizontal)) return false;
    }
    return true;
  };
  if (!splitGroups(ctx, ink, segmenter, segments, split)) return false;
  ink.segments.swap(segments);
  return true;
}

// Unlike `splitAsWritten`, this can join strokes written at different times into one line, so the
// strokes are renumbered to make each line a contiguous range.
bool splitIntoTextLines(Context& ctx, ProcessedInk& ink, ParamGraph682& assembler) {
  Array<InkSegment> segments;
  Array<u16> order;
  const auto split = [&](InkSegment group) {
    if (!assembleGroup(ctx, ink, group, assembler)) return false;
    const TextLine* line = assembler.firstTextLine(ctx);
    if (line) group.horizontal = line->horizontal;
    // A single line leaves `order` untouched, so its strokes stay as written.
    if (!line || !line->next) return segments.append(ctx, group);
    // Set on the group itself, so the first line gets this code as well as the later ones.
    group.inputGroupCode = InkGroupClass::Text;
    // With `firstStroke` 10, a text line of the runs 0 to 1 and 4 to 5 fills places 10 to 13 with
    // strokes 10, 11, 14, 15. The next line, run 2 to 3, takes places 14 and 15.
    for (u32 position = group.firstStroke; line; line = line->next) {
      const u32 first = position;
      placeTextLine(*line, group, order, position);
      if (!appendLine(ctx, segments, group, first, position - 1, line->horizontal)) return false;
    }
    return true;
  };
  // The new segments count strokes in the new order, so they are swapped in after the strokes have
  // moved. If the move fails, the old segments still fit the old ink.
  if (!startStrokeOrder(ctx, ink, order) || !splitGroups(ctx, ink, *assembler.segmenter(ctx), segments, split) ||
      !reorderStrokes(ctx, ink, order.all())) {
    return false;
  }
  ink.segments.swap(segments);
  return true;
}

// Starts as the identity, so strokes of groups that are not cut keep their places. Numbers fit in
// 16 bits because of `MostStrokes`.
bool startStrokeOrder(Context& ctx, const ProcessedInk& ink, Array<u16>& order) {
  if (!order.resizeForOverwrite(ctx, ink.strokeCount())) return false;
  std::iota(order.begin(), order.end(), u16(0));
  return true;
}

bool assembleGroup(Context& ctx, ProcessedInk& ink, const InkSegment& group, ParamGraph682& assembler) {
  if (!feedGroup(ctx, ink, group, assembler)) return false;
  const LineGuide* guide = lineGuideOf(ink, group);
  // Written as a negation so that a spacing that is not a number also counts as no guide, which is
  // passed on as zeros.
  if (!guide || !(guide->spacing > 0)) return assembler.assembleLines(ctx, ink, 0, 0, 0);
  return assembler.assembleLines(ctx, ink, guide->lineCount, guide->firstBaseline, guide->spacing);
}

std::span<u16> placeTextLine(const TextLine& line, const InkSegment& group, Array<u16>& order, u32& position) {
  const u32 first = position;
  for (const LineSegment* run = line.first; run <= line.last; run++) {
    for (u32 stroke = run->first; stroke <= run->last; stroke++) order[position++] = u16(group.firstStroke + stroke);
  }
  const std::span<u16> strokes = order.all().subspan(first, position - first);
  // Runs may be listed in another order than they were written; sorting restores the order of
  // writing within the line. The span returned points into `order`.
  std::ranges::sort(strokes);
  return strokes;
}

}  // namespace tavorine
