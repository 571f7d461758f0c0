/*
 * Turns texts into labels and labels into texts, and answers questions about a label's text.
 * `textToLabels` lets `advanceGraphemeCluster` mark one cluster after another in a cursor and asks
 * the alphabet for the label of each. The cursor carries state between calls: the code point that
 * ended one cluster is already decoded and begins the next. The questions about single characters
 * share `isOneOf`, which keeps a failure (-1) apart from a no (0).
 */
#include "core/labels/text_services.h"

#include <algorithm>

#include "core/object/held.h"
#include "core/unicode/character_data.h"
#include "core/unicode/grapheme.h"
#include "core/unicode/utf8.h"

namespace tavorine {

namespace {

constexpr u32 LabelStep = 16;

// Both ends belong to the range.
struct CodePointRange {
  i32 first, last;
};
constexpr CodePointRange AsciiDigits[] = {{0x30, 0x39}};
constexpr CodePointRange ArabicIndicDigits[] = {{0x660, 0x669}};
/// Ideographs, kana and Hangul, with the forms, strokes and radicals that go with them.
constexpr CodePointRange Ideographs[] = {
    {0x1100, 0x11FF},   {0x2E80, 0x2FDF},   {0x3040, 0x318F},   {0x31C0, 0x31FF}, {0x3400, 0x4DB5},
    {0x4E00, 0x9FCF},   {0xA960, 0xA97F},   {0xAC00, 0xD7FF},   {0xF900, 0xFAD9}, {0xFF00, 0xFFEF},
    {0x1B000, 0x1B0FF}, {0x20000, 0x2B81D}, {0x2F800, 0x2F9D4},
};

/// Whether the label's text is one code point in one of the ranges.
i32 isOneOf(Context& ctx, const HostAlphabet& alphabet, Label label, std::span<const CodePointRange> ranges) {
  OwnedText text(ctx);
  if (!alphabet.textOfLabel(ctx, label, text)) return -1;
  u32 position = 0;
  const i32 codePoint = decodeUtf8(text.data, text.length, &position);
  // One decoded code point must use up all the bytes: "5" ends at 1 of 1, while "55" ends at 1 of
  // 2 and gives 0.
  if (position != text.length) return 0;
  return std::ranges::any_of(ranges,
                             [=](CodePointRange range) { return codePoint >= range.first && codePoint <= range.last; });
}

bool appendLabel(Context& ctx, LabelBuffer& labels, Label label) {
  if (labels.count == labels.capacity) {
    // The capacity goes to the next multiple of 16: an empty list gets 16, a full one of 16 gets
    // 32. The list's pointer is replaced only after the check for null, so on failure its fields
    // stay as they were.
    const u32 capacity = (labels.count / LabelStep + 1) * LabelStep;
    void* block = ctx.environment->reallocate(ctx, labels.data, sizeof(Label), capacity);
    if (!block) return false;
    labels.data = static_cast<Label*>(block);
    labels.capacity = capacity;
  }
  labels.data[labels.count++] = label;
  return true;
}

}  // namespace

TextRef utf8Text(Context& ctx, std::string_view bytes) {
  // The result only points at the bytes, so they must outlive it.
  return {.bytes = reinterpret_cast<const u8*>(bytes.data()),
          .length = u32(bytes.size()),
          .codec = statics<HostString>(ctx).codec(ctx, HostString::Utf8)};
}

TextRef codeUnitText(Context& ctx, const u16& unit) {
  return {.bytes = reinterpret_cast<const u8*>(&unit),
          .length = sizeof unit,
          .codec = statics<HostString>(ctx).codec(ctx, HostString::Utf16)};
}

bool emitCodePoint(Context& ctx, TextBuffer& text, i32 codePoint) {
  return statics<HostString>(ctx).codec(ctx, HostString::Utf8)->append(ctx, &text, codePoint) != 0;
}

Label labelOfUtf8(Context& ctx, const HostAlphabet& alphabet, std::string_view text) {
  return alphabet.labelOfText(ctx, wholeTextCursor(utf8Text(ctx, text)));
}

bool codePointsOfLabel(Context& ctx, const HostAlphabet& alphabet, Label label, Array<i32>& codePoints) {
  OwnedText text(ctx);
  codePoints.clear();
  // A code point takes at least one byte in UTF-8, so the length in bytes is room enough for the
  // appends below.
  if (!alphabet.textOfLabel(ctx, label, text) || !codePoints.reserve(ctx, text.length)) return false;
  for (u32 position = 0; position < text.length;) {
    codePoints.appendReserved(decodeUtf8(text.data, text.length, &position));
  }
  return true;
}

u32 advanceGraphemeCluster(Context& ctx, TextCursor& cursor) {
  const TextRef& text = cursor.text;
  cursor.clusterStart = cursor.position;
  cursor.clusterCodePoints = 0;
  if (cursor.position >= text.length) return 0;

  i32 beforePrevious = -1, previous;
  // An `aheadClass` other than -1 means that the last call has already decoded this code point
  // while looking for the end of its cluster. It is used up here, so that it cannot begin a second
  // cluster.
  if (cursor.aheadClass != -1) {
    previous = cursor.aheadCodePoint;
    cursor.position = cursor.aheadPosition;
    cursor.aheadClass = -1;
  } else {
    previous = text.codec->next(ctx, &text, &cursor.position);
  }
  cursor.clusterCodePoints = 1;

  while (cursor.position < text.length) {
    // The next code point is read at a trial position, and the cursor moves only if it joins. For
    // e, U+0301, x the first call stops after U+0301 with a count of 2 and keeps x for the next
    // call.
    u32 position = cursor.position;
    const i32 next = text.codec->next(ctx, &text, &position);
    if (!joinsGraphemeCluster(beforePrevious, previous, next)) {
      cursor.aheadPosition = position;
      cursor.aheadCodePoint = next;
      cursor.aheadClass = graphemeBreakOf(next);
      break;
    }
    cursor.position = position;
    ++cursor.clusterCodePoints;
    beforePrevious = previous;
    previous = next;
  }
  return cursor.clusterCodePoints;
}

bool isBlankCluster(const TextCursor& cursor) {
  u32 position = cursor.clusterStart;
  // The bytes are read as UTF-8 whatever the text's codec, so the cursor must be over a UTF-8
  // text. The cursor's position serves as the length, which keeps the decoding inside the cluster.
  const i32 codePoint = decodeUtf8(cursor.text.bytes, cursor.position, &position);
  // Decoding the carriage return has moved `position` to the byte after it, where the line feed
  // must stand.
  if (cursor.clusterCodePoints == 2) return codePoint == '\r' && cursor.text.bytes[position] == '\n';
  return cursor.clusterCodePoints == 1 && ((codePoint >= '\t' && codePoint <= '\r') || codePoint == ' ' ||
                                           codePoint == 0xA0 || codePoint == 0x2028 || codePoint == 0x2029);
}

bool textToLabels(Context& ctx, HostAlphabet& alphabet, const TextRef& text, bool strict, LabelBuffer& labels) {
  TextCursor cursor;
  if (!statics<HostTextIterator>(ctx).startCursor(ctx, &text, &cursor)) return false;
  while (advanceGraphemeCluster(ctx, cursor) != 0) {
    const Label label = strict ? alphabet.addSymbol(ctx, cursor) : alphabet.labelOfText(ctx, cursor);
    if (strict && label == LabelNone) return false;
    if (!appendLabel(ctx, labels, label)) return false;
  }
  return true;
}

bool labelsToText(Context& ctx, const HostAlphabet& alphabet, std::span<const Label> labels, TextBuffer& text) {
  text.length = 0;
  // `textOfLabel` appends, hence the reset of the length above. The first failure ends the run and
  // leaves the texts before it in the buffer.
  return std::ranges::all_of(labels, [&](Label label) { return alphabet.textOfLabel(ctx, label, text); });
}

bool writeCallerText(Context& ctx, std::string_view text, HostTextEncoding* encoding, CallerTextBuffer& buffer) {
  if (!ctx.isWritable(buffer.bytes, buffer.length)) return ctx.fail(ErrorBadBuffer, buffer.bytes);
  Part<HostByteSink> sink;
  Part<HostTextEncoder> encoder;
  // The sink is set up on the caller's own memory, so a failure midway can leave bytes there. The
  // length is the capacity on entry and becomes the number of bytes written only after the last
  // code point.
  if (!sink.init(ctx, buffer.bytes, buffer.length) || !encoder.init(ctx, sink.get(), encoding)) return false;
  u32 position = 0;
  while (position < text.size()) {
    const i32 codePoint = decodeUtf8(reinterpret_cast<const u8*>(text.data()), u32(text.size()), &position);
    if (!statics<HostTextEncoder>(ctx).encodeCodePoint(ctx, encoder.get(), codePoint)) return false;
  }
  buffer.length = sink->written;
  return true;
}

i32 isArabicText(Context& ctx, const HostAlphabet& alphabet, Label label) {
  OwnedText text(ctx);
  if (!alphabet.textOfLabel(ctx, label, text)) return -1;
  for (u32 position = 0; position < text.length;) {
    // The first code point of another script settles the answer as no.
    if (scriptOf(decodeUtf8(text.data, text.length, &position)) != ScriptArabic) return 0;
  }
  // An empty text passes the loop without a test and must still give 0.
  return text.length != 0;
}

i32 isAsciiDigitText(Context& ctx, const HostAlphabet& alphabet, Label label) {
  return isOneOf(ctx, alphabet, label, AsciiDigits);
}
i32 isArabicIndicDigitText(Context& ctx, const HostAlphabet& alphabet, Label label) {
  return isOneOf(ctx, alphabet, label, ArabicIndicDigits);
}
// Exactly one code point is accepted, so a label of two ideographs gives 0.
i32 isSingleIdeograph(Context& ctx, const HostAlphabet& alphabet, Label label) {
  return isOneOf(ctx, alphabet, label, Ideographs);
}

}  // namespace tavorine
