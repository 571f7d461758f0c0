// How a host's user fills a grammar with expressions.
#include "core/labels/text_services.h"
#include "linguistic/grammar/regex_resource.h"
#include "recognizer/api/call.h"
#include "recognizer/api/public_tables.h"

namespace tavorine {

namespace {

/// The second encoding; the first, when it is given, must be the same.
const TextCodec* commonCodec(Context& ctx, u32 handleA, u32 handleB) {
  // A first handle of 0 means none was given, whereas a second handle of 0 goes to encodingOf and
  // means the default encoding.
  const HostTextEncoding* a = handleA ? encodingOf(ctx, handleA) : nullptr;
  // If the first handle was given but names no encoding, the second is not looked up and the
  // answer is null, which stops the caller.
  const HostTextEncoding* b = a || !handleA ? encodingOf(ctx, handleB) : nullptr;
  // Codecs are compared, not encodings, so two different encoding objects that share a codec
  // agree.
  if (a && b && a->codec != b->codec) return ctx.fail(ErrorArgumentMismatch, a->codec);
  return b ? b->codec : nullptr;
}

bool isWeight(Context& ctx, f32 weight) {
  // Both ends are allowed. NaN fails both comparisons and is refused.
  return (weight >= -1 && weight <= 1) || ctx.fail(ErrorInvalidArgument);
}

i32 grammarAddPair(u32 engine, u32 handle, u32 encodingA, u32 encodingB, const CallerText* name,
                   const CallerText* expression, f32 weight) {
  const Call<RegexResource> grammar(engine, handle);
  if (!grammar || !grammar.isFree()) return 0;
  Context& ctx = grammar.ctx();
  const TextCodec* codec = commonCodec(ctx, encodingA, encodingB);
  OwnedText a(ctx), b(ctx);
  // The order keeps the grammar untouched until everything fits: records and weight are checked,
  // then both texts are decoded, and only the last call defines anything. The first check to fail
  // ends the chain, so its error is the one reported.
  return codec && isReadableText(ctx, name) && isReadableText(ctx, expression) && isWeight(ctx, weight) &&
         readText(ctx, *name, codec, a) && readText(ctx, *expression, codec, b) &&
         grammar->regexDefineNamed(ctx, utf8Text(ctx, a), utf8Text(ctx, b), weight);
}

i32 grammarAddText(u32 engine, u32 handle, u32 encodingA, u32 encodingB, const CallerText* expression, f32 weight) {
  const Call<RegexResource> grammar(engine, handle);
  if (!grammar || !grammar.isFree()) return 0;
  Context& ctx = grammar.ctx();
  const TextCodec* codec = commonCodec(ctx, encodingA, encodingB);
  OwnedText text(ctx);
  return codec && isReadableText(ctx, expression) && isWeight(ctx, weight) && readText(ctx, *expression, codec, text) &&
         grammar->regexDefineMain(ctx, utf8Text(ctx, text), weight);
}

/// A resource that is ready to be built into another.
LabeledResource* readyResource(Context& ctx, u32 handle) {
  // A handle that names nothing gives null without a report from here; a wrong family or an
  // unready resource is reported with the handle.
  Object* object = ctx.handles->objectOf(ctx, handle);
  if (!object) return nullptr;
  if (!ctx.isInstanceOf(object, LabeledResource::familyId)) return ctx.fail(ErrorArgumentMismatch, handle);
  // An object without AttachableInterface has no ready state to ask for and is accepted.
  const auto* life = interfaceOf<AttachableInterface>(ctx, object);
  if (life && !life->isReady(ctx, object)) return ctx.fail(ErrorNotReady, handle);
  return static_cast<LabeledResource*>(object);
}

i32 grammarAddResource(u32 engine, u32 handle, u32 encodingHandle, const CallerText* name, u32 resourceHandle,
                       f32 weight) {
  const Call<RegexResource> grammar(engine, handle);
  if (!grammar || !grammar.isFree()) return 0;
  Context& ctx = grammar.ctx();
  // Null can mean two things here, an unknown handle or an object that is no encoding. The second
  // lookup below tells them apart: only the latter ends the call, having been reported by
  // encodingOf.
  const HostTextEncoding* encoding = encodingOf(ctx, encodingHandle);
  // Unlike elsewhere an unknown encoding is none: the bytes are the characters.
  if (!encoding && encodingHandle && ctx.handles->objectOf(ctx, encodingHandle)) return 0;
  const TextCodec* codec = encoding ? encoding->codec : statics<HostString>(ctx).codec(ctx, HostString::Bytes);
  LabeledResource* resource = isReadableText(ctx, name) ? readyResource(ctx, resourceHandle) : nullptr;
  OwnedText text(ctx);
  return resource && isWeight(ctx, weight) && readText(ctx, *name, codec, text) &&
         grammar->regexDefineFromResource(ctx, utf8Text(ctx, text), resource, weight);
}

}  // namespace

constinit const GrammarBuilderApi grammarBuilderApi = {
    .grammarAddPair = &grammarAddPair,
    .grammarAddText = &grammarAddText,
    .grammarAddResource = &grammarAddResource,
};

}  // namespace tavorine
