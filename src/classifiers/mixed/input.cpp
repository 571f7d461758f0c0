/*
 * Turns strokes, group marks and typed text into matching lists of items and segments, and tells
 * what lies before a segment or between two. Strokes, marks and texts reserve their room first and
 * append afterwards, so that a failure leaves the content as it was. A group that was opened but
 * has no ink stays last: a stroke fills it, a new guide reaches it, and a later mark or typed
 * character drops it together with its item. Strokes and texts draw their serials from one
 * counter, which orders the places in the input.
 */
#include "classifiers/mixed/input.h"

#include <algorithm>

#include "classifiers/common/common_answers.h"
#include "core/labels/text_services.h"
#include "core/maths/numbers.h"

namespace tavorine {

// ---- questions ----

InputItem MixedInput::itemBefore(i32 position) const {
  const i32 first = segment(position).firstItem;
  return first >= 1 ? items_[u32(first - 1)] : InputItem::StrokeGroup;
}

std::span<const InputItem> MixedInput::itemsBetween(i32 earlier, i32 later) const {
  const auto itemOf = [this](i32 position) {
    return position < 0 ? -1 : position < segmentCount() ? segment(position).firstItem : i32(items_.count());
  };
  // Both openings are left out. If a typed "a b" takes items 3 to 5, its characters open at 3 and
  // 5, so begin is 4, end is 5, and the span holds just the space. Direct neighbours give begin ==
  // end and an empty span.
  const i32 begin = itemOf(earlier) + 1, end = itemOf(later);
  return begin < end ? items_.all().subspan(size_t(begin), size_t(end - begin)) : std::span<const InputItem>();
}

// ---- guides ----

void MixedInput::guideEmptySegment() {
  if (endsWithEmptySegment()) segments_.last().guide = guide_;
}

void MixedInput::setGuideByGap(f32 top, f32 gap) {
  guide_.setByGap(top, gap);
  guideEmptySegment();
}

bool MixedInput::setGuideByKind(Context& ctx, u32 kind, f32 baseline, f32 height) {
  if (!guide_.setByKind(ctx, kind, baseline, height)) return false;
  guideEmptySegment();
  return true;
}

// ---- ink ----

bool MixedInput::reserve(Context& ctx, u32 moreSegments) {
  // The sum is in u64, so a huge moreSegments cannot wrap round below the limit. Each later
  // appendReserved relies on room for one item and one segment per unit asked for here.
  if (u64(segments_.count()) + moreSegments > MostPositions) return ctx.fail(ErrorCountLimitExceeded, moreSegments);
  return items_.reserve(ctx, u64(items_.count()) + moreSegments) &&
         segments_.reserve(ctx, u64(segments_.count()) + moreSegments);
}

/// Whatever else comes drops it, so its item is the last one.
void MixedInput::dropEmptySegment() {
  if (!endsWithEmptySegment()) return;
  segments_.truncate(segments_.count() - 1);
  items_.truncate(items_.count() - 1);
}

void MixedInput::openStrokeGroup(i32 firstItem) {
  segments_.appendReserved(
      {.firstItem = firstItem, .firstStroke = strokes_.count(), .endStroke = strokes_.count(), .guide = guide_});
}

bool MixedInput::addStroke(Context& ctx, const HostStroke& stroke, i32 strokeLimit) {
  // Items without a segment are breaks or the like. Ink may not follow them until a Character
  // group is opened.
  if (segments_.empty() && !items_.empty()) return ctx.fail(ErrorNotReady, items_.count());
  // After typed text a stroke gets a group of its own, unless closeGroup has opened one since.
  const bool opensSegment = segments_.empty() || (followsText_ && !endsWithEmptySegment());
  const i32 strokeCount = opensSegment ? 0 : segments_.last().strokeCount();
  if (strokeCount >= strokeLimit) return ctx.fail(ErrorGroupFull, u32(strokeLimit));
  if ((opensSegment && !reserve(ctx, 1)) || !appendHostStroke(ctx, strokes_, stroke)) return false;

  if (opensSegment) {
    if (followsText_) items_.appendReserved(InputItem::StrokeGroup);
    openStrokeGroup(i32(items_.count()) - 1);
  }
  InputSegment& last = segments_.last();
  const u16 serial = clampTo<u16>(serial_++);
  if (strokeCount == 0) {
    // The stroke is in the list already, so a group opened just above starts one past it. For the
    // very first stroke openStrokeGroup set 1 and 1; this and endStroke make it 0 and 1, which is
    // one stroke.
    last.firstStroke = strokes_.count() - 1;
    last.start = {0, serial, 0};
  }
  last.endStroke = strokes_.count();
  last.end = {0, serial, clampTo<u16>(stroke.count - 1)};
  followsText_ = false;
  return true;
}

bool MixedInput::closeGroup(Context& ctx, u32 kind) {
  if (kind == Opening) return items_.empty() || ctx.fail(ErrorNotReady);
  // Ink that came without a group has no item to go on from, so marks for groups and breaks are
  // refused after it.
  if (kind <= OptionalBreak && items_.empty() && !segments_.empty()) return ctx.fail(ErrorNotReady, kind);
  if (!reserve(ctx, 1)) return false;
  dropEmptySegment();

  if (kind == RequiredBreak) {
    if (endsWith(InputItem::OptionalBreak)) items_.truncate(items_.count() - 1);
    items_.appendReserved(InputItem::RequiredBreak);
    return true;
  }
  if (kind == OptionalBreak && (items_.empty() || isSeparator(items_.last()) || endsWith(InputItem::OptionalBreak))) {
    return true;
  }
  // The clamp keeps an unknown kind positive: 4000000000 becomes 2147483647, not a negative number
  // that isSeparator would accept.
  items_.appendReserved(InputItem(clampTo<i32>(kind)));
  if (kind == Character) openStrokeGroup(i32(items_.count()) - 1);
  return true;
}

// ---- typed text ----

bool MixedInput::addText(Context& ctx, std::string_view text, const HostAlphabet& alphabet) {
  const TextRef typed = utf8Text(ctx, text);
  TextCursor cursor;
  if (!statics<HostTextIterator>(ctx).startCursor(ctx, &typed, &cursor)) return false;
  u32 characterCount = 0;
  for (TextCursor ahead = cursor; advanceGraphemeCluster(ctx, ahead) != 0;) characterCount++;
  const u32 firstByte = text_.count();
  if (!reserve(ctx, characterCount) || !text_.appendAll(ctx, text)) return false;

  const u16 serial = clampTo<u16>(serial_++);
  for (u32 ordinal = 1; advanceGraphemeCluster(ctx, cursor) != 0; ordinal++) {
    dropEmptySegment();  // it would be a character without ink
    followsText_ = true;
    // A character that the alphabet lacks is taken for a separator that it lacks too, or else for a space: no decoder
    // finds a way past one without a label, and the rest would be lost with it.
    const Label label = alphabet.labelOfText(ctx, cursor);
    if (label == alphabet.markLabel) {
      addSeparator(InputItem::NoBreakSpace);
    } else if (label == alphabet.spaceLabel) {
      addSeparator(InputItem::Space);
    } else if (label == alphabet.lineBreakLabel) {
      addSeparator(InputItem::LineBreak);
    } else if (label == LabelNone) {
      if (!segments_.empty()) addSeparator(InputItem::Space);  // ink may not follow on separators alone
    } else {
      const SourcePosition place = {0, serial, clampTo<u16>(ordinal)};
      // Offsets run through all the text so far. With 3 bytes stored, a new "né" begins at 3; its
      // "é" has clusterStart 1 and position 3, which gives firstByte 4 and byteCount 2.
      segments_.appendReserved({.firstItem = i32(items_.count()),
                                .firstStroke = strokes_.count(),
                                .endStroke = strokes_.count(),
                                .start = place,
                                .end = place,
                                .firstByte = firstByte + cursor.clusterStart,
                                .byteCount = cursor.position - cursor.clusterStart});
      items_.appendReserved(InputItem::TypedCharacter);
    }
  }
  return true;
}

/// A line break swallows the separators around it, and blanks beside a space are spaces.
void MixedInput::addSeparator(InputItem separator) {
  if (separator == InputItem::LineBreak) {
    while (!items_.empty() && isSeparator(items_.last())) items_.truncate(items_.count() - 1);
  } else if (endsWith(InputItem::LineBreak)) {
    return;
  } else if (endsWith(InputItem::OptionalBreak)) {
    items_.truncate(items_.count() - 1);
  } else if (endsWith(InputItem::Space) || endsWith(InputItem::RequiredBreak)) {
    separator = InputItem::Space;
  } else if (endsWith(InputItem::NoBreakSpace)) {
    // The earlier no-break space takes on the new kind before that is appended: NoBreakSpace and
    // then Space end as two Space items.
    items_.last() = separator;
  }
  items_.appendReserved(separator);
}

void MixedInput::clear(bool keepStorage) {
  clearWideSequenceList(strokes_);
  items_.clear();
  segments_.clear();
  text_.clear();
  serial_ = 0;
  followsText_ = false;
  if (keepStorage) return;
  strokes_ = {};
  items_.release();
  segments_.release();
  text_.release();
}

}  // namespace tavorine
