/*
 * Numbers the labels that are not hidden by scanning the alphabet anew in each call; no numbering
 * is stored. A listed label's text is fetched as UTF-8 and either copied directly or passed to
 * `writeCallerText` for another encoding.
 */
#include "core/labels/label_list.h"

#include <algorithm>

#include "core/labels/text_services.h"

namespace tavorine {

u32 listedLabelCount(Context& ctx, const HostAlphabet* alphabet) {
  if (!alphabet) return 0;
  u32 listed = 0;
  const u32 count = alphabet->labelCount(ctx);
  for (u32 label = 0; label < count; label++) listed += !alphabet->isHiddenLabel(ctx, Label(label));
  return listed;
}

bool getListedLabel(Context& ctx, const HostAlphabet* alphabet, HostTextEncoding* encoding, u32 index,
                    CallerTextBuffer* buffer) {
  const u32 count = alphabet ? alphabet->labelCount(ctx) : 0;
  u32 label = 0;
  for (u32 listed = 0; label < count; label++) {
    // `listed` moves on only at labels that are not hidden. If label 1 of 0 to 3 is hidden, index
    // 1 passes 0, skips 1 and stops at 2.
    if (!alphabet->isHiddenLabel(ctx, Label(label)) && listed++ == index) break;
  }
  if (label >= count) return ctx.fail(ErrorIndexOutOfRange, index);

  OwnedText text(ctx);
  if (!alphabet->textOfLabel(ctx, Label(label), text)) return false;
  const TextCodec* utf8 = statics<HostString>(ctx).defaultCodec(ctx);
  if (statics<HostTextEncoding>(ctx).codecOfEncoding(ctx, encoding) != utf8) {
    return writeCallerText(ctx, text, encoding, *buffer);
  }
  // Without a buffer nothing is copied, but the full length is still reported below.
  const u32 copied = buffer->bytes ? std::min(text.length, buffer->length) : 0;
  if (copied > 0) {
    if (!ctx.isWritable(buffer->bytes, copied)) return ctx.fail(ErrorBadBuffer, buffer->bytes);
    std::copy_n(text.data, copied, static_cast<u8*>(buffer->bytes));
  }
  buffer->length = text.length;
  return true;
}

}  // namespace tavorine
