// Finds the groups that the run before has seen already, so that what was recognised in them can be used again. Strokes
// are told apart by their place in the input, since the filters have moved the points of the earlier record.
#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

/// It begins at the same place of the input and has as many points there.
bool isSameStroke(const ProcessedInk& a, u32 strokeA, const ProcessedInk& b, u32 strokeB) {
  const u32 sizeA = u32(a.ink.sequence(strokeA).size()), sizeB = u32(b.ink.sequence(strokeB).size());
  if (sizeA == 0 || sizeB == 0) return sizeA == sizeB;
  return startPositionOf(a, strokeA, 0) == startPositionOf(b, strokeB, 0) &&
         endPositionOf(a, strokeA, sizeA - 1) == endPositionOf(b, strokeB, sizeB - 1);
}

struct Likeness {
  bool identical = false;
  i32 prefix = -1;
};

Likeness compareGroups(const ProcessedInk& ink, const InkSegment& group, const ProcessedInk& previous, u32 index) {
  const InkSegment& other = previous.segments[index];
  if (other.kind() != SegmentKind::StrokeGroup || other.inputGroupCode != group.inputGroupCode) return {};
  const u32 compared = std::min(strokeCountOf(group), strokeCountOf(other));
  for (u32 i = 0; i < compared; i++) {
    if (!isSameStroke(ink, group.firstStroke + i, previous, other.firstStroke + i)) return {.prefix = i32(i) - 1};
  }
  return strokeCountOf(group) == strokeCountOf(other) ? Likeness{.identical = true} : Likeness{.prefix = i32(compared)};
}

/// Searches from the group's own index on, then backwards.
i32 findIdentical(const ProcessedInk& ink, u32 index, const ProcessedInk& previous) {
  const u32 count = previous.segments.count();
  for (u32 other = index; other < count; other++) {
    if (compareGroups(ink, ink.segments[index], previous, other).identical) return i32(other);
  }
  for (u32 other = std::min(index, count); other-- > 0;) {
    if (compareGroups(ink, ink.segments[index], previous, other).identical) return i32(other);
  }
  return -1;
}

}  // namespace

void matchPreviousRecord(ProcessedInk& ink, const ProcessedInk& previous) {
  for (u32 i = 0; i < ink.segments.count(); i++) {
    InkSegment& group = ink.segments[i];
    group.identicalSegment = group.prefixValue = -1;
    if (group.kind() != SegmentKind::StrokeGroup || !isTextGroupClass(group.inputGroupCode)) continue;
    if (i < previous.segments.count()) group.prefixValue = compareGroups(ink, group, previous, i).prefix;
    group.identicalSegment = findIdentical(ink, i, previous);
  }
}

}  // namespace tavorine
