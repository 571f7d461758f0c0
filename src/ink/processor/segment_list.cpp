// The steps of a run that complete the list of segments without looking at the shape of the writing.
#include "core/labels/text_services.h"
#include "ink/processor/run_steps.h"

namespace tavorine {

// ---- gap labels ----

bool appendReservedLists(Context& ctx, ProcessedInk& ink) {
  // A line break may also be read as a space, and a space as a no-break space.
  static constexpr std::string_view gaps[] = {"\U000F0009", "\U000F000A", "\U000F000B"};
  LabelAlternative entries[std::size(gaps)];
  for (u32 i = 0; i < std::size(gaps); i++) {
    entries[i] = {ink.symbolSet ? labelOfUtf8(ctx, *ink.symbolSet, gaps[i]) : LabelNone, 1};
    // Set before any list is built, so no index of an earlier run survives a failure. Without a
    // symbol set all stay -1 and the function succeeds.
    ink.reservedLists[i] = -1;
  }
  for (u32 i = 0; i < std::size(gaps); i++) {
    if (entries[i].label == LabelNone) continue;
    const u32 index = ink.alternativeLists.count();
    AlternativeList list;
    // List i takes the entries from i on: three, two and one. Room for the source is reserved
    // before the list is appended, so that a list never stands without its source.
    if (!list.entries.assign(ctx, std::span(entries).subspan(i)) || !ink.unitSources.reserve(ctx, index + 1) ||
        !ink.alternativeLists.append(ctx, std::move(list))) {
      return false;
    }
    ink.unitSources.appendReserved(NoSource);
    ink.reservedLists[i] = i32(index);
  }
  return true;
}

// ---- line breaks between groups ----

namespace {

/// By this share of the mean height a group may reach up into the one above it.
constexpr f32 LineOverlap = 0.6f;

/// The box of a segment together with the characters that stand before it, and with those that follow.
struct RowBoxes {
  Box upTo, from;
};

bool isStrokeGroup(const InkSegment& segment) {
  return segment.kind() == SegmentKind::StrokeGroup;
}

/// A written character, or the empty cell of one.
bool isCharacter(const InkSegment& segment) {
  if (isStrokeGroup(segment)) return segment.groupClass == InkGroupClass::Character;
  return segment.kind() == SegmentKind::GroupSeparator && segment.gapGuideIndex >= 0 &&
         segment.inputGroupCode == InkGroupClass::Character;
}

Box boxOfSegment(ProcessedInk& ink, const InkSegment& segment) {
  // A guide's cell counts even where there is ink: top 10 and gap 30 give a box from 10 to 40.
  if (segment.gapGuideIndex < 0) return boundsOfPointsF32(pointsOf(ink, segment));
  const GapGuide& cell = ink.gapGuides[u32(segment.gapGuideIndex)];
  return {cell.x, cell.top, cell.x + cell.width, cell.top + cell.gap};
}

/// Gives the mean height of the stroke groups.
f32 measureRows(ProcessedInk& ink, std::span<RowBoxes> rows) {
  const auto joinsNext = [&](size_t i) { return isCharacter(ink.segments[i]) && isCharacter(ink.segments[i + 1]); };
  f32 heights = 0, groups = 0;
  for (size_t i = 0; i < rows.size(); i++) {
    const Box box = boxOfSegment(ink, ink.segments[i]);
    rows[i] = {box, box};
    // Works forwards, since the box before must already hold its own row. `from` is gathered
    // backwards for the same reason.
    if (i > 0 && joinsNext(i - 1)) unionBox(rows[i].upTo, rows[i - 1].upTo);
    if (!isStrokeGroup(ink.segments[i])) continue;
    heights += box.maxY - box.minY;
    groups++;
  }
  // With four rows i runs from 2 down to 0, so there is always a row after it. At least one row is
  // needed, or the size would wrap.
  for (size_t i = rows.size() - 1; i-- > 0;) {
    if (joinsNext(i)) unionBox(rows[i].from, rows[i + 1].from);
  }
  return groups > 0 ? heights / groups : 0;
}

bool breaksLine(const ProcessedInk& ink, const InkSegment& segment) {
  if (segment.kind() != SegmentKind::TypedItem) return segment.kind() == SegmentKind::Break;
  // For a typed item `lastStroke` is the index of a list, not of a stroke. A list with a second
  // reading leaves the line open.
  const AlternativeList& list = ink.alternativeLists[segment.lastStroke];
  return list.entries.count() == 1 && beginsWithBlank(ink, list) &&
         list.entries[0].label == ink.symbolSet->lineBreakLabel;
}

bool beginsNewLine(const Box& before, const Box& after, f32 meanHeight) {
  const bool sideBySide = after.minX > before.maxX || after.maxX < before.minX;
  // y grows downwards. With a mean height of 20 and an upper row that ends at 100, a group that
  // shares columns with it begins a new line when it starts below 88, one beside it only below
  // 100.
  return after.minY > (sideBySide ? before.maxY : before.maxY - LineOverlap * meanHeight);
}

}  // namespace

bool findBreaksBetweenGroups(Context& ctx, ProcessedInk& ink) {
  const u32 count = ink.segments.count();
  if (count < 2) return true;
  Array<RowBoxes> rows;
  Array<InkSegment> segments;
  if (!rows.resizeForOverwrite(ctx, count) || !segments.reserve(ctx, count)) return false;
  const f32 meanHeight = measureRows(ink, rows.all());

  const Box* openRow = nullptr;  // of the last stroke group, unless its line has ended
  for (u32 i = 0; i < count; i++) {
    const InkSegment& segment = ink.segments[i];
    // An open row means that a stroke group came earlier, so i is at least 1 here.
    if (isStrokeGroup(segment) && openRow) {
      const InkSegment& before = ink.segments[i - 1];
      if (before.kind() == SegmentKind::GroupSeparator) {
        // The separator was appended in the pass before, so it is the last of the new list. The
        // record's own list stays untouched until the swap.
        if (beginsNewLine(*openRow, rows[i].from, meanHeight)) setKind(segments.last(), SegmentKind::Break);
      } else if (isCharacter(before) && isCharacter(segment) && rows[i].from.minY > openRow->maxY) {
        if (!segments.append(ctx, insertedSegment(SegmentKind::SoftBreak))) return false;
      }
    }
    if (!segments.append(ctx, segment)) return false;
    if (isStrokeGroup(segment)) openRow = &rows[i].upTo;
    if (breaksLine(ink, segment)) openRow = nullptr;
  }
  ink.segments.swap(segments);
  return true;
}

// ---- the final form ----

namespace {

class FinalSegments {
 public:
  FinalSegments(Context& ctx, ProcessedInk& ink) : ctx_(ctx), ink_(ink) {}

  bool add(const InkSegment& segment) {
    if (segment.kind() == SegmentKind::TypedItem) return addItem(segment);
    if (!isStrokeGroup(segment)) return segments.append(ctx_, segment);

    InkSegment piece = segment;
    piece.kindAndFlags &= u8(~InkSegment::MadeByInput);
    // Strokes 4 to 9 with a box at 6 become 4 to 5, a typed item, and 7 to 9. A group without
    // strokes adds nothing.
    for (u32 stroke = segment.firstStroke, end = endStrokeOf(segment); stroke < end;) {
      piece.firstStroke = stroke++;
      if (!ink_.isWritten(piece.firstStroke)) {
        if (!addFrame(piece)) return false;
        continue;
      }
      while (stroke < end && ink_.isWritten(stroke)) stroke++;
      piece.lastStroke = stroke - 1;
      if (!segments.append(ctx_, piece)) return false;
    }
    return true;
  }

  Array<InkSegment> segments;

 private:
  /// The box has gone through the filters as its frame.
  bool addFrame(InkSegment item) {
    setKind(item, SegmentKind::TypedItem);
    // From here the field holds the index of a list instead of a stroke. `item` is a copy, so the
    // caller's piece remains a stroke group.
    item.lastStroke = u32(ink_.strokeAlternatives[item.firstStroke]);
    const Box box = boundsOfPointsF32(ink_.ink.sequence(item.firstStroke));
    AlternativeList& list = ink_.alternativeLists[item.lastStroke];
    list.x = box.minX;
    list.y = box.minY;
    list.width = box.maxX - box.minX;
    list.height = box.maxY - box.minY;
    return addItem(item);
  }

  bool addItem(const InkSegment& item) {
    const u32 first = std::exchange(nextList_, item.lastStroke + 1);
    u32 end = first;
    while (end < item.lastStroke && beginsWithBlank(ink_, ink_.alternativeLists[end])) end++;
    InkSegment blank = insertedSegment(SegmentKind::TypedItem);
    // Blanks are added only if all lists skipped since the last item are blank. With 3 next and an
    // item of list 6, lists 3, 4 and 5 get a segment each, but none does if 4 is no blank. An item
    // of an earlier list adds none either.
    for (blank.lastStroke = first; end == item.lastStroke && blank.lastStroke < end; blank.lastStroke++) {
      if (!segments.append(ctx_, blank)) return false;
    }
    return segments.append(ctx_, item);
  }

  Context& ctx_;
  ProcessedInk& ink_;
  u32 nextList_ = 0;
};

}  // namespace

// The room reserved is only a start, as boxes and blanks add segments. The new list is swapped in
// at the end, so a failure leaves the old segments in place.
bool finishSegments(Context& ctx, ProcessedInk& ink) {
  FinalSegments finished(ctx, ink);
  if (!finished.segments.reserve(ctx, ink.segments.count())) return false;
  for (const InkSegment& segment : ink.segments) {
    if (!finished.add(segment)) return false;
  }
  ink.segments.swap(finished.segments);
  return true;
}

}  // namespace tavorine
