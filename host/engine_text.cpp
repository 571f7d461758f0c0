// What an engine offers its users about texts.
#include "host/engine.h"
#include "host/runtime/state.h"

namespace tavorine::host {

u32 Engine::encoding(u32 codecKind) {
  Context& ctx = context();
  // Asked of the engine, which may have been made by another copy of the host.
  const TextCodec* codec = statics<HostString>(ctx).codec(ctx, codecKind);
  for (u32 encoding : state_->encodings) {
    const auto* object = static_cast<const HostTextEncoding*>(ctx.handles->objectOf(ctx, encoding));
    if (object->codec == codec) return encoding;
  }
  ctx.fail(ErrorInvalidArgument, codecKind);
  return 0;
}

Object Engine::makeAlphabet(std::span<const AlphabetEntry> entries) {
  Context& ctx = context();
  Object object = create(HostAlphabet::growableId);
  auto* alphabet = object.as<HostAlphabet>();
  if (!alphabet) return {};
  const TextCodec* utf8 = statics<HostString>(ctx).codec(ctx, HostString::Utf8);
  for (const AlphabetEntry& entry : entries) {
    const TextRef text = {reinterpret_cast<const u8*>(entry.text.data()), u32(entry.text.size()), utf8};
    const Label label =
        entry.reserved ? alphabet->addReservedLabel(ctx) : alphabet->addSymbol(ctx, wholeTextCursor(text));
    if (label == LabelNone) return {};
    if (entry.role) alphabet->*entry.role = label;
  }
  return object;
}

}  // namespace tavorine::host
