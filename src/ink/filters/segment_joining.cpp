/*
 * Packs the segment list in place, merging each inserted break and the line after it into the
 * group before, and then gives all stroke groups the class they had in the input.
 */
#include "ink/filters/segment_joining.h"

namespace tavorine {

namespace {

bool wasInserted(const InkSegment& segment, SegmentKind kind) {
  return segment.kind() == kind && !(segment.kindAndFlags & InkSegment::MadeByInput);
}

bool belongTogether(const InkSegment& line, const InkSegment& between, const InkSegment& next) {
  return line.kind() == SegmentKind::StrokeGroup && line.lineIndex == -1 && line.gapGuideIndex == -1 &&
         wasInserted(between, SegmentKind::Break) && wasInserted(next, SegmentKind::StrokeGroup) &&
         next.groupClass == InkGroupClass::Line;
}

}  // namespace

bool InkFilter614::apply(Context&, ProcessedInk& ink) {
  Array<InkSegment>& segments = ink.segments;
  u32 kept = 0;
  for (u32 i = 0; i < segments.count(); i++) {
    // The test looks at the last kept segment, so a third line joins the same group: A, break, B,
    // break, C becomes A with strokes and results up to the end of C.
    if (kept > 0 && i + 1 < segments.count() && belongTogether(segments[kept - 1], segments[i], segments[i + 1])) {
      const InkSegment& next = segments[++i];
      segments[kept - 1].lastStroke = next.lastStroke;
      segments[kept - 1].endResult = next.endResult;
    } else {
      // `kept` is never ahead of `i`, so no unread segment is overwritten.
      segments[kept++] = segments[i];
    }
  }
  segments.truncate(kept);
  for (InkSegment& segment : segments) {
    if (segment.kind() == SegmentKind::StrokeGroup) segment.groupClass = segment.inputGroupCode;
  }
  return true;
}

constinit const InkFilter614::Methods InkFilter614::table = filterMethods<InkFilter614>();
constinit const InterfaceEntry InkFilter614::interfaces[] = {storable<InkFilter614>, {}};

}  // namespace tavorine
