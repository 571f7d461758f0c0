// How a host's user asks whether a typed text can be read.
#include "core/labels/text_services.h"
#include "recognizer/api/call.h"
#include "recognizer/api/public_tables.h"
#include "recognizer/text_recognizer.h"

namespace tavorine {

static i32 recognizeText(u32 engine, u32 handle, const char* bytes, u32 length) {
  const Call<RecognizerHost> recognizer(engine, handle);
  if (!recognizer) return -1;
  Context& ctx = recognizer.ctx();
  OwnedText text(ctx);
  if (!statics<HostTextDecoder>(ctx).decodeCallerText(ctx, bytes, length, &text)) return -1;
  return recognizer->recognizeTypedText(ctx, text.data, text.length);
}

constinit const TextRecognitionApi textRecognitionApi = {.recognizeText = &recognizeText};

}  // namespace tavorine
