// Strokes, guides and typed text come into the processor. Each point and each typed character is given its place in the
// input, so that a result can name the ink that it stands for. Every operation makes all the room that it needs before
// it changes anything.
#include "core/labels/text_services.h"
#include "core/maths/numbers.h"
#include "ink/processor/ink_processor.h"

namespace tavorine {

namespace {

// Both counters are checked against it before they go on, so the highest input number in use is
// 0xFFFE.
constexpr u16 LastNumber = 0xFFFF;  ///< of a group, and of an input within it

bool isFinite(Point<f32> point) {
  return std::isfinite(point.x) && std::isfinite(point.y);
}

/// Up to the precision of a float.
bool nearlyEqual(f64 a, f64 b) {
  // The tolerance grows with the values: around 100 it is 200 / 8388608, about 0.000024. Beside 0
  // it vanishes, so there only an exact 0 passes.
  return std::abs(a - b) * 8388608 <= std::abs(a) + std::abs(b);
}

/// Gives its index in the two tables. They have room for it and for the spare record after it.
u32 appendPosition(ProcessedInk& ink, SourcePosition first, SourcePosition last) {
  // The spare record at the end is overwritten by the next position. The first call gives index 0
  // and leaves two records, the second gives 1 and leaves three. Both tables grow together, so one
  // index serves for both.
  const u32 index = ink.sourcePositions.empty() ? 0 : ink.sourcePositions.count() - 1;
  const auto put = [index](Array<SourcePosition>& table, SourcePosition position) {
    table.resizeForOverwriteReserved(index + 2);
    table[index] = position;
    table[index + 1] = NoPosition;
  };
  put(ink.sourcePositions, first);
  put(ink.recordedSourcePositions, last);
  return index;
}

/// One sample for each rise and each fall: its height, or its width where that is more.
void sampleSizes(StrokePoints stroke, f32 widthFactor, Array<f32>& samples) {
  // `turn` is the last extremum, `here` the latest point at a new height and `before` the height
  // ahead of it. The heights 0, 5, 5, 2 give the samples 5 and 3, if the widths are smaller. The
  // stroke must have a point, and since each sample needs a further point, room for as many
  // samples as points is enough.
  Point<f32> turn = stroke[0], here = turn;
  f32 before = here.y;
  const auto sample = [&](Point<f32> point) {
    samples.appendReserved(std::max(std::abs(point.y - turn.y), widthFactor * std::abs(point.x - turn.x)));
    turn = point;
  };
  for (const Point<f32> next : stroke.subspan(1)) {
    if (next.y == here.y) continue;
    if ((before < here.y && next.y < here.y) || (before > here.y && next.y > here.y)) sample(here);
    before = here.y;
    here = next;
  }
  // The last rise or fall has no turn after it and is closed here. A stroke that is level
  // throughout gives no sample, however wide it is.
  if (stroke.back().y != turn.y) sample(stroke.back());
}

/// Two boxes that overlap along x share what they have in common.
void separateBoxes(AlternativeList& before, AlternativeList& box) {
  // The earlier box always keeps the left part and the new one the right. Only the lists' boxes
  // change, not the points of a frame. With 0 to 10 before and 8 to 20 new, the border comes to 9.
  const f32 endBefore = before.x + before.width, end = box.x + box.width;
  if (end > endBefore) {
    if (box.x >= endBefore) return;
    const f32 half = (endBefore - box.x) / 2;
    before.width -= half;
    box.x += half;
    box.width -= half;
  } else if (box.x > before.x) {
    // The new box lies within the earlier one and keeps its right half: 0 to 10 and 4 to 8 become
    // 0 to 6 and 6 to 8.
    box.width /= 2;
    box.x += box.width;
    before.width = box.x - before.x;
  } else if (end > before.x) {
    // The new box begins further left, yet it is put to the right within the common part: 5 to 15
    // and 0 to 8 share 5 to 8 and become 5 to 6.5 and 6.5 to 8.
    const f32 half = (end - before.x) / 2;
    before.width = half;
    box.x += box.width - half;
    box.width = half;
  }
}

// Needs the symbol set, which resetInkProcessor therefore puts back. The buffer is emptied first,
// because readAlternatives uses the same one for all its texts.
bool readLabels(Context& ctx, const ProcessedInk& ink, const void* text, u32 length, LabelBuffer& labels) {
  if (!ink.symbolSet) return ctx.fail(ErrorNotReady);
  if (!ctx.isReadable(text, length)) return ctx.fail(ErrorBadBuffer, text);
  labels.count = 0;
  return textToLabels(ctx, *ink.symbolSet, utf8Text(ctx, {static_cast<const char*>(text), length}), false, labels);
}

/// Each text counts as its first character.
bool readAlternatives(Context& ctx, const ProcessedInk& ink, const Alternative* texts, u32 count,
                      AlternativeList& list) {
  // Without texts the pointer is not looked at. The product is taken in 64 bits, so a large count
  // cannot wrap to a small size.
  if (count && !ctx.isReadable(texts, u64(count) * sizeof(Alternative))) return ctx.fail(ErrorBadBuffer, texts);
  if (!list.entries.reserve(ctx, count)) return false;
  OwnedLabels labels(ctx);
  for (u32 i = 0; i < count; i++) {
    if (!readLabels(ctx, ink, texts[i].text, texts[i].length, labels)) return false;
    // An empty text keeps its entry and its score under LabelNone, so the entries stay in step
    // with the texts.
    list.entries.appendReserved({labels.count ? labels.data[0] : LabelNone, texts[i].score});
  }
  return true;
}

template <class Guide>
bool appendGuide(Context& ctx, Array<Guide>& guides, const Guide& guide, i32& current) {
  // `current` changes only after the append, so a failure leaves the guide before in force.
  if (!guides.append(ctx, guide)) return false;
  current = i32(guides.count() - 1);
  return true;
}

}  // namespace

// A view of the caller's coordinates. The strides are in bytes, so separate arrays and arrays of
// points both fit, and memcpy makes no demand on alignment. Reading by index checks nothing;
// isValid() must have passed first.
struct InkProcessor::StrokeInput {
  const void *xs, *ys;
  i32 xStride, yStride, count;

  Point<f32> operator[](i32 i) const {
    Point<f32> point;
    std::memcpy(&point.x, static_cast<const u8*>(xs) + ptrdiff_t(i) * xStride, sizeof(f32));
    std::memcpy(&point.y, static_cast<const u8*>(ys) + ptrdiff_t(i) * yStride, sizeof(f32));
    return point;
  }
  bool isValid() const {
    if (count <= 0 || !xs || !ys) return false;
    // Each point is read here before anything is stored, so no NaN reaches the comparisons of
    // heights and neighbours later on.
    for (i32 i = 0; i < count; i++) {
      if (!isFinite((*this)[i])) return false;
    }
    return true;
  }
};

SourcePosition InkProcessor::InputPlace::position(u32 point) const {
  // beginInkGroup counts from 1, so ink ahead of any group shares group 0 with the first one.
  // Points past 65535 all get the place 65535.
  return {u16(groupNumber ? groupNumber - 1 : 0), inputNumber, clampTo<u16>(point)};
}

// Here lineIndex holds the index of a line guide. makeGuideMetrics later puts an index into
// lineMetrics in its place and sets guideResolved, so that it is not converted twice.
InkSegment InkProcessor::InputPlace::segment(SegmentKind kind) const {
  return {.kindAndFlags = u8(u8(kind) | InkSegment::MadeByInput),
          .lineIndex = lineGuide,
          .gapGuideIndex = gapGuide,
          .inputGroupCode = groupCode};
}

bool InkProcessor::resetInkProcessor(Context& ctx, i32 keep) {
  place_ = {};
  sizeSamples_.clear();
  for (Owned<InkFilter>& filter : filters_) filter->reset(ctx, keep);
  for (InkFilter* filter : {optionalFilterA_, optionalFilterB_}) {
    if (filter) filter->reset(ctx, keep);
  }
  // With `keep` the record is only cleared. Otherwise it is made anew, which loses the symbol set,
  // and without that no text could be read.
  if (keep) {
    clearProcessedInk(record());
  } else {
    sizeSamples_.release();
    record() = {};
    record().symbolSet = params_.symbolSet;
  }
  return true;
}

bool InkProcessor::setInputValue(Context&, u32 flags) {
  record().inputFlags = flags;
  return true;
}

bool InkProcessor::setInputCoordinate(Context&, f32 dotsPerInch) {
  record().resolution = dotsPerInch;
  return true;
}

// A guide counts for the segments begun after it, until the next group. Strokes that join a
// segment keep the guide with which it began.
bool InkProcessor::setGuideByGap(Context& ctx, f32 x, f32 top, f32 width, f32 gap) {
  return appendGuide(ctx, record().gapGuides, {x, top, width, gap}, place_.gapGuide);
}

bool InkProcessor::setGuideRecord(Context& ctx, u32 lineCount, f32 firstBaseline, f32 spacing, f32 height, f32 fourth,
                                  f32 fifth) {
  const LineGuide guide = {lineCount, firstBaseline, spacing, height, {fourth, fifth}};
  return appendGuide(ctx, record().lineGuides, guide, place_.lineGuide);
}

// Codes of text groups may put a separator between this group and the one before; other codes only
// start a new group number and a new segment. If the append fails, place_ is still as it was.
bool InkProcessor::beginInkGroup(Context& ctx, u32 code) {
  if (place_.groupNumber == LastNumber) return ctx.fail(ErrorCapacityExhausted, code);
  const auto groupCode = InkGroupClass(code);
  if (isTextGroupClass(groupCode)) {
    const bool nextCharacter = groupCode == InkGroupClass::Character && place_.groupCode == groupCode;
    // Text after text that has input gets a separator, and so does any text group after an empty
    // one. The first text group gets none, nor does a character after a character that has input.
    if (place_.separatorPending || (place_.groupCode != InkGroupClass::None && !nextCharacter)) {
      // After an empty group the separator stands for it, and keeps its guides.
      InkSegment separator = (place_.separatorPending ? place_ : InputPlace()).segment(SegmentKind::GroupSeparator);
      separator.inputGroupCode = groupCode;
      if (!record().segments.append(ctx, separator)) return false;
    }
    place_.groupCode = groupCode;
    place_.separatorPending = true;
  }
  place_.groupNumber++;
  place_.inputNumber = 0;
  place_.newSegment = true;
  place_.lineGuide = place_.gapGuide = -1;
  return true;
}

bool InkProcessor::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
  return addStrokeTagged(ctx, xs, xStride, ys, yStride, count, NoStrokeTag);
}

bool InkProcessor::addStrokeTagged(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count,
                                   u32 tag) {
  // The input number is used up only when the stroke was taken, so a refused stroke leaves no gap
  // in the numbering.
  if (!appendStroke(ctx, {xs, ys, xStride, yStride, count}, tag, -1)) return false;
  finishInput();
  return true;
}

bool InkProcessor::addTypedText(Context& ctx, const void* text, u32 length) {
  ProcessedInk& ink = record();
  OwnedLabels labels(ctx);
  Array<AlternativeList> lists;
  if (!readLabels(ctx, ink, text, length, labels) || !lists.resize(ctx, labels.count)) return false;
  for (u32 i = 0; i < labels.count; i++) {
    if (!lists[i].entries.append(ctx, {labels.data[i], 1})) return false;
  }
  // The last step that can fail. The labels and their lists are complete by now, so a failure
  // leaves the record without half a text.
  if (!admitInput(ctx, labels.count, labels.count, labels.count)) return false;

  InkSegment item = place_.segment(SegmentKind::TypedItem);
  item.lineIndex = item.gapGuideIndex = -1;
  for (u32 i = 0; i < labels.count; i++) {
    // For a typed item lastStroke is the index of its alternative list, so it is read before
    // appendUnit adds that list. All characters share one input number and differ by their place
    // in the text.
    item.lastStroke = ink.alternativeLists.count();
    ink.segments.appendReserved(item);
    appendUnit(std::move(lists[i]), i);
  }
  place_.newSegment = true;
  finishInput();
  return true;
}

bool InkProcessor::addTextAlternatives(Context& ctx, const Alternative* texts, u32 count, f32 x, f32 y, f32 width,
                                       f32 height) {
  // The far corner is checked as well: it catches a size that is not finite and a sum that
  // overflows.
  if (!isFinite({x, y}) || !isFinite({x + width, y + height})) return ctx.fail(ErrorInvalidArgument, texts);
  // The frame takes the box through the filters as if it were writing. It is as high as a small letter in that box.
  const f32 top = y + height / 4, bottom = y + 3 * height / 4;
  const Point<f32> frame[] = {{x, top}, {x + width, top}, {x + width, bottom}, {x, bottom}, {x, top}};
  const StrokeInput frameInput = {&frame->x, &frame->y, sizeof *frame, sizeof *frame, std::size(frame)};

  ProcessedInk& ink = record();
  AlternativeList list{x, y, width, height, {}};
  // Five points of the frame and one unit need six positions. All room is made before the stroke
  // goes in, so appendUnit cannot fail after it.
  if (!readAlternatives(ctx, ink, texts, count, list) || !admitInput(ctx, std::size(frame) + 1, 1, 1)) return false;
  const u32 listIndex = ink.alternativeLists.count();
  // Asked before the new frame is appended, as that would then be the last stroke itself.
  const bool followsFrame = ink.strokeCount() != 0 && !ink.isWritten(ink.strokeCount() - 1);

  if (hasBox(list) && params_.resourceKind != ClassifierKind::Mixed) {
    if (!appendStroke(ctx, frameInput, NoStrokeTag, i32(listIndex))) return false;
  } else if (!beginsWithBlank(ink, list)) {  // a blank gets its segment from the run, if an item follows it
    InkSegment item = place_.segment(SegmentKind::TypedItem);
    if (!hasBox(list)) item.lineIndex = item.gapGuideIndex = -1;
    item.lastStroke = listIndex;
    item.horizontal = directionOfNewSegment(ctx);
    ink.segments.appendReserved(item);
    place_.newSegment = true;
  }
  if (followsFrame && hasBox(list) && hasBox(ink.alternativeLists.last())) {
    separateBoxes(ink.alternativeLists.last(), list);
  }
  appendUnit(std::move(list), 0);
  finishInput();
  return true;
}

/// Makes room for one input with so many points or characters, segments and alternative lists.
bool InkProcessor::admitInput(Context& ctx, u64 positions, u32 segments, u32 lists) {
  if (place_.inputNumber == LastNumber) return ctx.fail(ErrorCapacityExhausted, LastNumber);
  ProcessedInk& ink = record();
  const auto more = [&](auto& array, u64 count) { return array.reserve(ctx, array.count() + count); };
  // Empty tables have no spare record yet, so the first input needs one position more.
  const u64 spare = ink.sourcePositions.empty();
  return more(ink.sourcePositions, positions + spare) && more(ink.recordedSourcePositions, positions + spare) &&
         more(ink.segments, segments) && more(ink.alternativeLists, lists) && more(ink.unitSources, lists);
}

bool InkProcessor::appendStroke(Context& ctx, const StrokeInput& input, u32 tag, i32 framedList) {
  ProcessedInk& ink = record();
  const u32 stroke = ink.strokeCount(), most = u32(input.count);
  if (!input.isValid()) return ctx.fail(ErrorInvalidArgument, most);
  if (stroke == MostStrokes) return ctx.fail(ErrorCapacityExhausted, stroke);
  // A map that is not empty has an entry for each point, so it must grow with the new ones; an
  // empty map stays empty.
  const bool mapped = !ink.pointMap.empty(), isFrame = framedList >= 0;
  const auto more = [&](auto& array, u64 count) { return array.reserve(ctx, array.count() + count); };
  if (!admitInput(ctx, most, 1, 0) || !reserveMoreInk(ctx, ink.ink, most, 1) || !more(ink.strokeTags, 1) ||
      !more(ink.strokeAlternatives, 1) || !more(ink.pointSources, most) || !more(ink.pointMap, mapped ? most : 0) ||
      !more(sizeSamples_, most)) {
    return false;
  }

  // The last segment must consist of strokes and end right before this one. After strokes 3 and 4,
  // stroke 5 joins; after a typed item or a new group it begins a segment.
  const bool joins = !place_.newSegment && !ink.segments.empty() && strokeCountOf(ink.segments.last()) != 0 &&
                     endStrokeOf(ink.segments.last()) == stroke;
  if (!joins) {
    InkSegment group = place_.segment(SegmentKind::StrokeGroup);
    group.groupClass = place_.groupCode;
    group.firstStroke = stroke;
    group.horizontal = directionOfNewSegment(ctx);
    ink.segments.appendReserved(group);
  }
  ink.segments.last().lastStroke = stroke;

  for (i32 i = 0; i < input.count;) {
    const Point<f32> point = input[i];
    // A run of equal points becomes one, with the places of its first and last sample. Near equals
    // after the run are dropped and not recorded: for A, A, nearly A, B the places are 0 and 1,
    // and B follows with 3. The comparison is with the run's first point, so a slow drift still
    // yields new points.
    const i32 first = i++;
    while (i < input.count && input[i] == point) i++;
    const i32 last = i - 1;
    while (i < input.count && nearlyEqual(input[i].x, point.x) && nearlyEqual(input[i].y, point.y)) i++;

    ink.ink.points.appendReserved(point);
    // The count is the index that the next line fills, so the order of the two matters.
    if (mapped) ink.pointMap.appendReserved(ink.pointSources.count());
    ink.pointSources.appendReserved(
        appendPosition(ink, place_.position(isFrame ? 0 : u32(first)), place_.position(isFrame ? 0 : u32(last))));
  }
  ink.ink.ends.appendReserved(ink.ink.points.count());
  ink.strokeTags.appendReserved(tag);
  ink.strokeAlternatives.appendReserved(framedList);
  // Needs the end noted above. In a frame the width counts half: a box 10 wide and 8 high has a
  // frame 4 high and gives two samples of 5.
  sampleSizes(ink.ink.sequence(stroke), isFrame ? 0.5f : 1.0f, sizeSamples_);
  place_.newSegment = false;
  return true;
}

void InkProcessor::appendUnit(AlternativeList list, u32 placeInText) {
  ProcessedInk& ink = record();
  ink.alternativeLists.appendReserved(std::move(list));
  const SourcePosition position = place_.position(placeInText);
  // Appended together with the list, so that both arrays have the same index for a unit.
  ink.unitSources.appendReserved(appendPosition(ink, position, position));
}

void InkProcessor::finishInput() {
  place_.separatorPending = false;
  place_.inputNumber++;
}

u8 InkProcessor::directionOfNewSegment(Context& ctx) {
  ParamGraph680* segmenter = firstSegmenter_.get();
  // The second segmenter is asked only when there is no first; with neither, the segment is
  // horizontal.
  if (!segmenter && secondSegmenter(ctx)) segmenter = secondSegmenter(ctx)->segmenter(ctx);
  return segmenter ? segmenter->horizontalPassEnabled(ctx) : 1;
}

// endInkGroup does nothing, as a group lasts until the next one begins.
constinit const InkInput<f32> InkProcessor::fullInput = {
    .resetInput = slot<&InkProcessor::resetInkProcessor>,
    .setInputValue = slot<&InkProcessor::setInputValue>,
    .beginInkGroup = slot<&InkProcessor::beginInkGroup>,
    .endInkGroup = [](Context&, Object*, u32) { return 1; },
    .addTypedText = slot<&InkProcessor::addTypedText>,
    .setInputCoordinate = slot<&InkProcessor::setInputCoordinate>,
    .setGuideByGap = slot<&InkProcessor::setGuideByGap>,
    .setGuideRecord = slot<&InkProcessor::setGuideRecord>,
    .addStroke = slot<&InkProcessor::addStroke>,
    .addStrokeTagged = slot<&InkProcessor::addStrokeTagged>,
    .addTextAlternatives = slot<&InkProcessor::addTextAlternatives>,
};

constinit const ShortInkInput<f32> InkProcessor::shortInput = {
    .resetInput = slot<&InkProcessor::resetInkProcessor>,
    .setGuideByGap = slot<&InkProcessor::setGuideByGap>,
    .setGuideRecord = slot<&InkProcessor::setGuideRecord>,
    .addStroke = slot<&InkProcessor::addStroke>,
};

}  // namespace tavorine
