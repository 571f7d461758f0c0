#include "recognizer/api/call.h"

namespace tavorine {

HostTextEncoding* encodingOf(Context& ctx, u32 handle) {
  if (handle == 0) return statics<HostTextEncoding>(ctx).defaultTextEncoding(ctx, 1);
  Object* object = ctx.handles->objectOf(ctx, handle);
  if (!object) return nullptr;
  if (!ctx.isInstanceOf(object, HostTextEncoding::typeId)) return ctx.fail(ErrorArgumentMismatch, handle);
  return static_cast<HostTextEncoding*>(object);
}

bool isReadableText(Context& ctx, const CallerText* text) {
  constexpr u32 UpToNul = 0xFFFFFFFF;
  const bool readable = ctx.isReadable(text, sizeof *text) &&
                        (text->length == UpToNul ? text->bytes != nullptr : ctx.isReadable(text->bytes, text->length));
  return readable || ctx.fail(ErrorBadBuffer, text);
}

bool readText(Context& ctx, const CallerText& text, const TextCodec* codec, TextBuffer& utf8) {
  Part<HostByteSource> source;
  if (!source.init(ctx, text.bytes, text.length)) return false;
  const TextRef from = {source->data, source->length, codec};
  const TextCodec* to = statics<HostString>(ctx).codec(ctx, HostString::Utf8);
  u32 position;
  codec->start(ctx, &from, &position);
  while (position < from.length) {
    const i32 codePoint = codec->next(ctx, &from, &position);
    if (codePoint == -1) return ctx.fail(ErrorSyntaxBadCharacter, uintptr_t(-1));
    if (!to->append(ctx, &utf8, codePoint)) return false;
  }
  return utf8.length != 0 || ctx.fail(ErrorInvalidArgument, text.bytes);
}

}  // namespace tavorine
