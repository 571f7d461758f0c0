/*
 * Turns what a user passes, encoding handles and caller texts, into objects and UTF-8. A text is
 * first checked with isReadableText and then given to readText, which finds its length if need be,
 * decodes it one code point at a time and appends each in UTF-8.
 */
#include "recognizer/api/call.h"

#include <algorithm>

#include "core/labels/text_services.h"

namespace tavorine {

namespace {

constexpr u32 UpToNul = 0xFFFFFFFF;

/// The bytes before the encoding's own NUL, which may be wider than a byte.
bool measureText(Context& ctx, const u8* bytes, const TextCodec* codec, u32& length) {
  OwnedText nul(ctx);
  if (!codec->append(ctx, &nul, 0)) return false;
  const auto isZero = [](u8 byte) { return byte == 0; };
  // Moves by whole units of the encoding's NUL, so a zero byte inside a character does not end the
  // text. With a two-byte NUL, the bytes 41 00 42 00 00 00 give length 4.
  for (length = 0; !std::all_of(bytes + length, bytes + length + nul.length, isZero);) length += nul.length;
  return true;
}

}  // namespace

HostTextEncoding* encodingOf(Context& ctx, u32 handle) {
  if (handle == 0) return statics<HostTextEncoding>(ctx).defaultTextEncoding(ctx, 1);
  Object* object = ctx.handles->objectOf(ctx, handle);
  if (!object) return nullptr;
  if (!ctx.isInstanceOf(object, HostTextEncoding::typeId)) return ctx.fail(ErrorArgumentMismatch, handle);
  return static_cast<HostTextEncoding*>(object);
}

bool isReadableText(Context& ctx, const CallerText* text) {
  // The record comes first, because length and bytes are read from it.
  const bool readable = ctx.isReadable(text, sizeof *text) &&
                        (text->length == UpToNul ? text->bytes != nullptr : ctx.isReadable(text->bytes, text->length));
  return readable || ctx.fail(ErrorBadBuffer, text);
}

bool readText(Context& ctx, const CallerText& text, const TextCodec* codec, TextBuffer& utf8) {
  Part<HostByteSource> source;
  u32 length = text.length;
  if (length == UpToNul && !measureText(ctx, static_cast<const u8*>(text.bytes), codec, length)) return false;
  if (!source.init(ctx, text.bytes, length)) return false;
  const TextRef from = {source->data, source->length, codec};
  const TextCodec* to = statics<HostString>(ctx).codec(ctx, HostString::Utf8);
  u32 position;
  codec->start(ctx, &from, &position);
  while (position < from.length) {
    const i32 codePoint = codec->next(ctx, &from, &position);
    if (codePoint == -1) return ctx.fail(ErrorSyntaxBadCharacter, uintptr_t(-1));
    if (!to->append(ctx, &utf8, codePoint)) return false;
  }
  // Judged by the whole buffer, so callers pass an empty one; a text without characters is
  // refused.
  return utf8.length != 0 || ctx.fail(ErrorInvalidArgument, text.bytes);
}

}  // namespace tavorine
