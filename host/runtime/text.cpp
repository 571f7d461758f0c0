/*
 * Turns text between its stored encodings and code points. makeCodec wraps the three encoding
 * structs into Codec tables; decode runs such a table over a TextRef into a vector of code points,
 * and toUtf8 writes those back as UTF-8. Iterators and canonical forms take that path and append
 * the result to a TextBuffer, which grows through the environment. Decoders and encoders go one
 * code point at a time and keep their place in a ByteSource or ByteSink. openEncodings has to run
 * before the default encoding is asked for, since that is the first handle it stores.
 */
#include "host/runtime/text.h"

#include <algorithm>
#include <cstring>

#include "core/unicode/composition.h"
#include "core/unicode/utf8.h"
#include "host/runtime/memory.h"
#include "host/runtime/state.h"

namespace tavorine::runtime {

// ---- codecs ----

namespace {

struct Utf8 {
  static i32 decode(const u8* text, u32 length, u32* position) { return decodeUtf8(text, length, position); }
  static u32 encode(i32 codePoint, u8 (&out)[4]) { return encodeUtf8(codePoint, out); }
};

/// Two-byte units as they lie in memory.
struct Utf16 {
  static i32 decode(const u8* text, u32 length, u32* position) {
    const i32 first = unitAt(text, length, position);
    if (!isHighSurrogate(first)) return isLowSurrogate(first) ? -1 : first;
    // The second unit is read through a copy of the position. If it does not complete the pair,
    // only the first unit is consumed and the second can still be decoded on its own.
    u32 behindPair = *position;
    const i32 second = unitAt(text, length, &behindPair);
    if (!isLowSurrogate(second)) return -1;
    *position = behindPair;
    // The units 0xD83D and 0xDE00 give 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
    return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
  }
  static u32 encode(i32 codePoint, u8 (&out)[4]) {
    // A surrogate is no character of its own. Written out it would be half a pair, which decode
    // refuses or, beside a matching half, reads as another character.
    if (codePoint < 0 || codePoint > 0x10FFFF || isHighSurrogate(codePoint) || isLowSurrogate(codePoint)) return 0;
    u16 units[2] = {u16(codePoint), 0};
    const u32 bytes = codePoint < 0x10000 ? 2 : 4;
    if (bytes == 4) {
      units[0] = u16(0xD800 + ((codePoint - 0x10000) >> 10));
      // 0x10000 need not be subtracted here because its low ten bits are zero: 0x1F600 becomes
      // 0xD800 + 0x3D and 0xDC00 + 0x200.
      units[1] = u16(0xDC00 + (codePoint & 0x3FF));
    }
    std::memcpy(out, units, bytes);
    return bytes;
  }

 private:
  static bool isHighSurrogate(i32 unit) { return unit >= 0xD800 && unit < 0xDC00; }
  static bool isLowSurrogate(i32 unit) { return unit >= 0xDC00 && unit < 0xE000; }
  static i32 unitAt(const u8* text, u32 length, u32* position) {
    const u32 left = length - *position;
    if (left < 2) {
      *position = length;  // half a unit is undecodable
      return -1;
    }
    u16 unit;
    // The bytes may start at an odd address, so the unit is copied out and not read through a u16
    // pointer.
    std::memcpy(&unit, text + *position, 2);
    *position += 2;
    return unit;
  }
};

struct SingleBytes {
  // Each byte is its own code point, so -1 comes only at the end of the text, and the position
  // then stays where it is.
  static i32 decode(const u8* text, u32 length, u32* position) { return *position < length ? text[(*position)++] : -1; }
  static u32 encode(i32 codePoint, u8 (&out)[4]) {
    out[0] = u8(codePoint);
    // The comparison is the count: 1 for 0 to 0xFF, otherwise 0, in which case the byte stored
    // above means nothing.
    return codePoint >= 0 && codePoint <= 0xFF;
  }
};

template <class Form>
constexpr Codec makeCodec() {
  return {{.start = [](Context&, const TextRef*, u32* position) { *position = 0; },
           .next = [](Context&, const TextRef* text, u32* position) -> i32 {
             return Form::decode(text->bytes, text->length, position);
           },
           .append = [](Context& ctx, TextBuffer* buffer, i32 codePoint) -> i32 {
             u8 bytes[Codec::MaximumBytes];
             const u32 count = Form::encode(codePoint, bytes);
             if (count == 0) return bool(ctx.fail(ErrorInvalidArgument, uintptr_t(codePoint)));
             return appendBytes(ctx, *buffer, {reinterpret_cast<const char*>(bytes), count});
           }},
          &Form::encode};
}
// textOf recognises UTF-8 by the address of utf8Codec, so each codec must exist just once.
constexpr Codec utf8Codec = makeCodec<Utf8>(), utf16Codec = makeCodec<Utf16>(), byteCodec = makeCodec<SingleBytes>();

/// A length that stands for a text up to its NUL.
constexpr u32 UpToNul = 0xFFFFFFFF;

std::string_view bytesOf(const void* bytes, u32 length) {
  return {static_cast<const char*>(bytes), length};
}

/// False for an undecodable text.
bool decode(Context& ctx, const TextRef& text, std::vector<i32>& codePoints) {
  codePoints.clear();
  u32 position;
  // The codec sets the start and moves the position itself. An empty text gives no code points and
  // counts as decoded; after a failure the last entry is the negative value that stopped the loop.
  text.codec->start(ctx, &text, &position);
  while (position < text.length) {
    codePoints.push_back(text.codec->next(ctx, &text, &position));
    if (codePoints.back() < 0) return false;
  }
  return true;
}

/// Null for an unknown kind, see `HostString::CodecKind`.
const Codec* codecOf(u32 kind) {
  switch (kind) {
    case HostString::Utf8:
      return &utf8Codec;
    case HostString::Utf16:
      return &utf16Codec;
    case HostString::Bytes:
      return &byteCodec;
    default:
      return nullptr;
  }
}

}  // namespace

bool fromUtf8(std::string_view text, std::vector<i32>& codePoints) {
  codePoints.clear();
  const u8* bytes = reinterpret_cast<const u8*>(text.data());
  for (u32 position = 0; position < text.size();) {
    codePoints.push_back(decodeUtf8(bytes, u32(text.size()), &position));
    if (codePoints.back() < 0) return false;
  }
  return true;
}

std::string toUtf8(std::span<const i32> codePoints) {
  std::string text;
  for (i32 codePoint : codePoints) {
    u8 bytes[MaxUtf8Length];
    text.append(reinterpret_cast<const char*>(bytes), encodeUtf8(codePoint, bytes));
  }
  return text;
}

std::optional<std::string_view> textOf(Context& ctx, const TextCursor& cursor, std::string& converted) {
  // The cluster reaches from clusterStart up to position. Right after startCursor the two are
  // equal, so the text is empty.
  const TextRef part = {cursor.text.bytes + cursor.clusterStart, cursor.position - cursor.clusterStart,
                        cursor.text.codec};
  if (part.codec == &utf8Codec) return bytesOf(part.bytes, part.length);
  std::vector<i32> codePoints;
  if (!decode(ctx, part, codePoints)) return {};
  converted = toUtf8(codePoints);
  // The view points into `converted` and holds only as long as the caller leaves that string
  // unchanged.
  return converted;
}

bool appendBytes(Context& ctx, TextBuffer& buffer, std::string_view bytes) {
  // Compares with the room that is left, because the sum of both lengths could wrap around in 32
  // bits.
  if (bytes.size() > UINT32_MAX - buffer.length) return false;
  const u32 length = buffer.length + u32(bytes.size());
  if (length > buffer.capacity) {
    // Doubling keeps reallocations rare when text comes in small pieces, but the needed length
    // wins where it is larger. With capacity 10 and length 8, 5 more bytes give 20 and 30 more
    // give 38. The product is formed in 64 bits and capped, so it cannot wrap.
    const u32 capacity = u32(std::max<u64>(length, std::min<u64>(u64(buffer.capacity) * 2, UINT32_MAX)));
    void* data = ctx.environment->reallocate(ctx, buffer.data, 1, capacity);
    if (!data) return false;
    buffer.data = static_cast<u8*>(data);
    buffer.capacity = capacity;
  }
  // memcpy must not get null pointers even for zero bytes, and an empty view may hold one.
  if (!bytes.empty()) std::memcpy(buffer.data + buffer.length, bytes.data(), bytes.size());
  buffer.length = length;
  return true;
}

constinit const HostString::Statics StringServices::statics = {
    .defaultCodec = [](Context&) -> const TextCodec* { return &utf8Codec; },
    .codec = [](Context&, u32 kind) -> const TextCodec* { return codecOf(kind); },
};

// ---- texts ----

namespace {

using CanonicalForm = std::span<i32> (*)(std::span<const i32> text, i32* out);

template <CanonicalForm Form>
i32 convert(Context& ctx, const TextRef* text, i32, TextBuffer* out) {
  return orOutOfMemory([&]() -> bool {
    std::vector<i32> codePoints;
    // Decoding is finished before `out` is touched, so the text may lie in the memory of `out`
    // itself. An undecodable text leaves `out` empty.
    const bool decoded = decode(ctx, *text, codePoints);
    out->length = 0;
    if (!decoded) return ctx.fail(ErrorInvalidArgument, text->bytes);
    // Enough for the longest result, in which every code point splits into MaxDecomposedLength
    // others. Composing gets the same room.
    std::vector<i32> room(codePoints.size() * MaxDecomposedLength);
    return appendBytes(ctx, *out, toUtf8(Form(codePoints, room.data())));
  });
}

i32 startCursor(Context& ctx, const TextRef* text, TextCursor* cursor) {
  *cursor = {.text = *text, .aheadCodePoint = -1, .aheadClass = -1};
  text->codec->start(ctx, text, &cursor->position);
  // No cluster has been read yet, so it starts out empty, and looking ahead begins at the same
  // place.
  cursor->clusterStart = cursor->aheadPosition = cursor->position;
  return 1;
}

}  // namespace

bool TextIterator::init(Context&) {
  text = {};
  return true;
}

void TextIterator::destroy(Context& ctx) {
  ctx.environment->freeMemory(ctx, text.data);
}

bool TextIterator::fill(Context& ctx, const TextCodec* codec, const void* bytes, u32 length) {
  return orOutOfMemory([&]() -> bool {
    std::vector<i32> codePoints;
    // As in convert, the input is decoded before the old text is given up. Whatever the codec was,
    // the iterator's text is UTF-8 afterwards.
    const bool decoded = decode(ctx, {static_cast<const u8*>(bytes), length, codec}, codePoints);
    text.length = 0;
    if (!decoded) return ctx.fail(ErrorInvalidArgument, bytes);
    return appendBytes(ctx, text, toUtf8(codePoints));
  });
}

constinit const HostTextIterator::Statics TextIterator::statics = {
    .fill = slot<&TextIterator::fill>,
    .startCursorToo = &startCursor,
    .startCursor = &startCursor,
    .decompose = &convert<decomposeText>,
    .compose = &convert<composeText>,
};

// ---- a user's bytes ----

bool TextEncoding::init(Context&) {
  // Only a starting value; openEncodings puts the intended codec in its place.
  codec = &utf8Codec;
  return true;
}

constinit const HostTextEncoding::Statics TextEncoding::statics = {
    .defaultTextEncoding = [](Context& ctx, i32) -> HostTextEncoding* {
      return static_cast<HostTextEncoding*>(ctx.handles->objectOf(ctx, stateOf(ctx).encodings.front()));
    },
    .codecOfEncoding = [](Context&, const HostTextEncoding* encoding) { return encoding->codec; },
};

bool openEncodings(Context& ctx) {
  // UTF-8 has to come first, because defaultTextEncoding hands out the front handle.
  for (const Codec* codec : {&utf8Codec, &utf16Codec, &byteCodec}) {
    Owned<TextEncoding> encoding = create<TextEncoding>(ctx);
    const u32 handle = encoding ? ctx.handles->handleOf(ctx, encoding.get(), 1) : 0;
    if (!handle) return false;
    encoding.give()->codec = codec;
    stateOf(ctx).encodings.push_back(handle);
  }
  return true;
}

bool ByteSource::init(Context& ctx, const void* bytes, u32 byteCount) {
  // Null is accepted only with a count of 0. UpToNul with a null pointer therefore fails here and
  // never gets to strlen.
  if (!bytes && byteCount != 0) return ctx.fail(ErrorBadBuffer);
  data = static_cast<const u8*>(bytes);
  length = byteCount == UpToNul ? u32(std::strlen(static_cast<const char*>(bytes))) : byteCount;
  position = 0;
  return true;
}

bool ByteSink::init(Context& ctx, void* bytes, u32 byteCount) {
  if (!bytes && byteCount != 0) return ctx.fail(ErrorBadBuffer);
  data = static_cast<u8*>(bytes);
  capacity = byteCount;
  written = 0;
  return true;
}

bool TextDecoder::init(Context& ctx, HostByteSource* from, HostTextEncoding* encoding) {
  return init(ctx, from, encoding ? encoding->codec : nullptr);
}

bool TextDecoder::init(Context& ctx, HostByteSource* from, const TextCodec* with) {
  if (!from || !with) return ctx.fail(ErrorBadInitArguments);
  source = from;
  codec = with;
  return true;
}

bool TextDecoder::readCodePoint(Context& ctx, i32* codePoint) {
  if (source->position >= source->length) return ctx.fail(ErrorEndOfInput);
  // The codec moves the source's own position, so the next call goes on from there. Undecodable
  // bytes are no failure of the call: it returns true and the code point is negative.
  const TextRef text = {source->data, source->length, codec};
  *codePoint = codec->next(ctx, &text, &source->position);
  return true;
}

namespace {

bool decodeCallerText(Context& ctx, const char* text, u32 length, TextBuffer* out) {
  if (!text && length != 0) return ctx.fail(ErrorBadBuffer);
  if (length == UpToNul) length = u32(std::strlen(text));
  return orOutOfMemory([&]() -> bool {
    std::vector<i32> codePoints;
    // The bytes are UTF-8 already. Decoding only checks them, and the original bytes are appended.
    if (!fromUtf8({text, length}, codePoints)) return ctx.fail(ErrorInvalidArgument, text);
    out->length = 0;
    return appendBytes(ctx, *out, {text, length});
  });
}

}  // namespace

bool TextEncoder::init(Context& ctx, HostByteSink* to, HostTextEncoding* encoding) {
  if (!to || !encoding) return ctx.fail(ErrorBadInitArguments);
  sink = to;
  codec = encoding->codec;
  return true;
}

bool TextEncoder::encodeCodePoint(Context& ctx, i32 codePoint) {
  u8 bytes[Codec::MaximumBytes];
  // The cast relies on the codec being a full Codec, as those set by openEncodings are; a plain
  // TextCodec has no `encode`.
  const u32 count = static_cast<const Codec*>(codec)->encode(codePoint, bytes);
  if (count == 0) return ctx.fail(ErrorInvalidArgument, uintptr_t(codePoint));
  // `written` stays within `capacity`, so the difference cannot wrap. A code point is written
  // whole or not at all: with 3 bytes left, one of 4 bytes fails and the sink stays as it was.
  if (count > sink->capacity - sink->written) return ctx.fail(ErrorCapacityExhausted, sink->capacity);
  std::memcpy(sink->data + sink->written, bytes, count);
  sink->written += count;
  return true;
}

constinit const HostTextDecoder::Statics TextDecoder::statics = {
    .readCodePoint = slot<&TextDecoder::readCodePoint>,
    .decodeCallerText = slot<&decodeCallerText>,
};

constinit const HostTextEncoder::Statics TextEncoder::statics = {
    .encodeCodePoint = slot<&TextEncoder::encodeCodePoint>,
};

}  // namespace tavorine::runtime
