/*
 * Applies analysis records to the ink itself: flags struck characters, drops strokes, splits
 * segments at groups and removes emptied segments. Both dropping functions gather the strokes to
 * keep and pass them to keepStrokes, which renumbers ink, records and segments together, so that
 * later steps can go on using the same records. Characters must be flagged before struck strokes
 * are dropped, because the flag decides whether those strokes stay.
 */
#include "ink/analysis/ink_editing.h"

#include "core/maths/numbers.h"
#include "core/remove_if.h"

namespace tavorine {

namespace {

/// The one that holds the record's first stroke. Null for a record without strokes.
InkSegment* segmentOf(ProcessedInk& ink, const AnalysisResult& record) {
  if (record.strokes.empty()) return nullptr;
  const u32 stroke = u32(record.strokes[0]);
  InkSegment* found = std::ranges::find_if(ink.segments, [&](const InkSegment& segment) {
    return segment.firstStroke <= stroke && stroke < endStrokeOf(segment);
  });
  return found == ink.segments.end() ? nullptr : found;
}

bool liesInStruckCharacter(ProcessedInk& ink, const AnalysisResult& record) {
  const InkSegment* segment = segmentOf(ink, record);
  return segment && (segment->kindAndFlags & InkSegment::StruckOut);
}

void noteKindOfMark(InkSegment& segment, i32 kind) {
  enum AnalysisFlag : u8 { DoublyStruck = 1, Crossed = 2, Scribbled = 4 };
  if (kind == StrikeKind) segment.kindAndFlags |= InkSegment::ByAnalyzer;
  if (kind == DoubleStrikeKind) segment.analysisFlags |= DoublyStruck;
  if (kind == CrossKind) segment.analysisFlags |= Crossed;
  if (kind == ScribbleKind) segment.analysisFlags |= Scribbled;
}

// Starts out inverted, with least above greatest, and that is what empty means; dropped strokes
// leave it unchanged.
struct StrokeRange {
  void add(i32 stroke) {
    if (stroke == DroppedStroke) return;
    least = std::min(least, u32(stroke));
    greatest = std::max(greatest, u32(stroke));
  }
  bool empty() const { return least > greatest; }

  u32 least = UINT32_MAX, greatest = 0;
};

// Each segment gets the span from the least to the greatest new number of its strokes, so strokes
// may change places within a segment but must not mix with those of another. A segment that lost
// all its strokes stays in the list with its first one past its last: when 2 and 3 are dropped,
// segments 0-1, 2-3 and 4-5 become 0-1, 2-1 and 2-3.
void renumberSegments(ProcessedInk& ink, const Array<i32>& newNumbers) {
  u32 lastKept = 0;
  for (InkSegment& segment : ink.segments) {
    if (segment.kind() != SegmentKind::StrokeGroup) continue;
    StrokeRange range;
    for (u32 stroke = segment.firstStroke; stroke < endStrokeOf(segment); stroke++) range.add(newNumbers[stroke]);
    if (!range.empty()) lastKept = range.greatest;
    segment.firstStroke = range.empty() ? lastKept + 1 : range.least;
    segment.lastStroke = lastKept;
  }
}

/// The ink becomes these strokes, in this order. After a failure all is as it was.
bool keepStrokes(Context& ctx, ProcessedInk& ink, AnalysisResults& records, std::span<const u16> kept) {
  // With nothing to drop the ink keeps its present order, whatever the order of `kept`.
  if (kept.size() >= ink.strokeCount()) return true;
  Array<i32> newNumbers;
  // Whatever can fail comes before the first change to the records and segments.
  if (!newNumbers.assign(ctx, ink.strokeCount(), DroppedStroke) || !reorderStrokes(ctx, ink, kept)) return false;
  for (u32 i = 0; i < kept.size(); i++) newNumbers[kept[i]] = i32(i);
  for (AnalysisResult& record : records) {
    for (i32& stroke : record.strokes) stroke = newNumbers[u32(stroke)];
  }
  renumberSegments(ink, newNumbers);
  return true;
}

/// The strokes from this one on become the next segment.
bool splitSegment(Context& ctx, ProcessedInk& ink, u32 segment, u32 stroke) {
  InkSegment rest = ink.segments[segment];
  rest.firstStroke = stroke;
  rest.identicalSegment = -1;
  // The copy goes in before the original is shortened, so a failed insert changes nothing. A
  // segment 3-9 split at 6 becomes 3-5 and 6-9; the stroke must lie behind the segment's first, or
  // the front part would be empty.
  if (!ink.segments.insert(ctx, segment + 1, rest)) return false;
  ink.segments[segment].lastStroke = stroke - 1;
  return true;
}

/// It no longer sits on its guide line.
void setApart(InkSegment& segment) {
  segment.lineIndex = -1;
  segment.groupMark = 1;
}

/// Afterwards `index` is that of the segment with the group.
bool splitAround(Context& ctx, ProcessedInk& ink, u32& index, StrokeRange group, bool isCorrection) {
  // A group that is not wholly inside the segment leaves it as it is. Group 4-6 in segment 2-9
  // gives 2-3, 4-6 and 7-9, with `index` moved on to 4-6. These two bounds are taken before any
  // split, so the later comparisons still refer to the whole segment.
  const u32 first = ink.segments[index].firstStroke, last = ink.segments[index].lastStroke;
  if (group.least < first || group.greatest > last) return true;
  if (group.least > first) {
    if (!splitSegment(ctx, ink, index, group.least)) return false;
    setApart(ink.segments[++index]);
  }
  // The rest is a copy of the segment as it stands here: behind a group at the front it keeps its
  // guide line, behind an earlier split it is already set apart.
  if (group.greatest < last && !splitSegment(ctx, ink, index, group.greatest + 1)) return false;
  if (group.greatest < last || isCorrection) setApart(ink.segments[index]);
  return true;
}

}  // namespace

void flagSegment(InkSegment& segment, InkSegment::Flag flag, f32 score) {
  segment.kindAndFlags |= flag;
  // Confidence is a fixed-point number in which OneQ13 stands for 1; a score below 0 or above 1 is
  // clamped to the nearer end.
  segment.confidence = u16(std::clamp(roundTo<i32>(OneQ13 * f64(score)), 0, OneQ13));
}

void flagStruckCharacters(ProcessedInk& ink, std::span<const AnalysisResult> records) {
  // Reads four records in a row: the group, its marks, what they strike, and one whose score and
  // kind describe the mark. The bound keeps all four within the list.
  for (size_t i = 0; i + 3 < records.size(); i++) {
    const AnalysisResult &group = records[i], &marks = records[i + 1], &struck = records[i + 2], &mark = records[i + 3];
    if (group.kind != MarkedGroupKind || group.items.count() != 1) continue;
    if (group.items[0].start.group != group.items[0].end.group) continue;
    InkSegment* segment = segmentOf(ink, group);
    const u32 count = group.strokes.count();
    // The group must fill its whole character, and marks and struck strokes must account for all
    // of it. Of 5 strokes, 2 marks and 3 struck pass; 2 and 2 leave one over, and the character is
    // not flagged.
    if (segment && segment->groupClass == InkGroupClass::Character && count == strokeCountOf(*segment) &&
        count == marks.strokes.count() + struck.strokes.count()) {
      flagSegment(*segment, InkSegment::StruckOut, mark.score);
      noteKindOfMark(*segment, mark.kind);
    }
    i += 2;
  }
}

bool dropLoneMarks(Context& ctx, ProcessedInk& ink, AnalysisResults& records) {
  Array<u8> isLoneMark;
  Array<u16> kept;
  if (!isLoneMark.resize(ctx, ink.strokeCount()) || !kept.reserve(ctx, ink.strokeCount())) return false;
  for (const AnalysisResult& record : records) {
    // A stroke counts as a lone mark as soon as one of its records says so, even if others list it
    // too.
    for (const i32 stroke : record.strokes) isLoneMark[u32(stroke)] |= record.kind == LoneMarkKind;
  }
  for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) {
    if (!isLoneMark[stroke]) kept.appendReserved(u16(stroke));
  }
  return keepStrokes(ctx, ink, records, kept.all());
}

bool dropStruckStrokes(Context& ctx, ProcessedInk& ink, AnalysisResults& records) {
  Array<u16> kept;
  for (const AnalysisResult& record : records) {
    const bool isWriting = record.kind == PlainGroupKind || record.kind == CorrectionKind;
    const bool isStruck = record.kind == MarksKind || record.kind == MarkedStrokesKind;
    // In a character flagged as struck out, both the marks and the strokes under them are kept.
    // Elsewhere they go, as does each stroke that no kept record names. The lookup relies on the
    // old stroke numbers, so it has to precede keepStrokes.
    if (!isWriting && !(isStruck && liesInStruckCharacter(ink, record))) continue;
    for (const i32 stroke : record.strokes) {
      if (!kept.append(ctx, u16(stroke))) return false;
    }
  }
  return keepStrokes(ctx, ink, records, kept.all());
}

bool splitAtGroups(Context& ctx, ProcessedInk& ink, const AnalysisResults& records) {
  struct Group {
    StrokeRange strokes;
    bool isCorrection;
  };
  Array<Group> groups;
  for (const AnalysisResult& record : records) {
    if (record.kind != PlainGroupKind && record.kind != CorrectionKind) continue;
    Group group = {{}, record.kind == CorrectionKind};
    for (const i32 stroke : record.strokes) group.strokes.add(stroke);
    if (!group.strokes.empty() && !groups.append(ctx, group)) return false;
  }
  for (u32 index = 0; index < ink.segments.count(); index++) {
    if (strokeCountOf(ink.segments[index]) == 0) continue;
    // A split moves `index` on to the group's segment, and the outer loop then visits the rest
    // behind it. The part in front is not visited again, so of two groups in one segment the one
    // with the lower strokes must come first in the records.
    for (const Group& group : groups) {
      if (!splitAround(ctx, ink, index, group.strokes, group.isCorrection)) return false;
    }
  }
  return true;
}

// Only stroke groups are removed; segments of other kinds, such as separators, stay even without
// strokes.
void removeEmptySegments(ProcessedInk& ink) {
  removeIf(ink.segments, [](const InkSegment& segment) {
    return segment.kind() == SegmentKind::StrokeGroup && strokeCountOf(segment) == 0;
  });
}

}  // namespace tavorine
