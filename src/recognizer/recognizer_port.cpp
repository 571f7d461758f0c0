/*
 * Keeps the lexical resources and the language of a recognizer, and makes or refits the decoder
 * that works with them. A lexical resource that is attached is merely noted; `isDecoderCurrent`
 * then tells that the decoder no longer fits, and `prepareDecoder` brings it into line. Detaching
 * reaches into the decoder at once, so that it does not go on using what leaves. Before the
 * decoder changes or ends, its pipeline must let the result go, because the result reads from it.
 */
#include "recognizer/recognizer_port.h"

#include <algorithm>

#include "graphs/graph_union.h"
#include "tavorine/properties.h"

namespace tavorine {

i32 indexInDecoder(Context& ctx, RecognitionDecoder* decoder, const LabeledResource* resource) {
  // -1 stands for no decoder, for one that takes no resources, and for a resource that is not
  // found.
  if (!decoder || !decoder->has(&RecognitionDecoder::Methods::addResource)) return -1;
  // Searches from the end. An empty decoder starts at -1 and skips the loop.
  i32 index = decoder->resourceCount(ctx) - 1;
  while (index >= 0 && decoder->resourceAt(ctx, index) != resource) index--;
  return index;
}

constinit const RecognizerPort::Statics RecognizerPort::statics = {
    .isDecoderCurrent = slot<&RecognizerPort::isDecoderCurrent>,
    .prepareDecoder = [](Context& ctx, RecognizerPort* port, RecognitionPipeline* pipeline) -> i32 {
      return port->prepareDecoder(ctx, *pipeline);
    },
};
constinit const InterfaceEntry RecognizerPort::interfaces[] = {
    {ResourceConsumer::interfaceId, &resourceConsumer<RecognizerPort>}, {}};
constinit const PropertyRecord RecognizerPort::properties[] = {
    property<&RecognizerPort::getTwoPass, &RecognizerPort::setTwoPass>(TwoPassProperty), {}};

bool RecognizerPort::getTwoPass(Context&, u8* value) {
  *value = twoPass_;
  return true;
}

bool RecognizerPort::setTwoPass(Context&, const u8* value) {
  // Null switches it off. The present decoder is not touched; `prepareDecoder` reads the value
  // when it chooses a class.
  twoPass_ = value ? *value : 0;
  return true;
}

// ---- resources ----

bool RecognizerPort::acceptsResource(Context& ctx, ResourceBase* resource, ResourceListOwner*) {
  return ctx.isInstanceOf(resource, LabeledResource::familyId) || ctx.isInstanceOf(resource, SimpleResource317::typeId);
}

bool RecognizerPort::attachResource(Context& ctx, ResourceBase* resource, ResourceListOwner* owner) {
  if (ctx.isInstanceOf(resource, LabeledResource::familyId)) {
    // The decoder has no room for more, and every run would fail.
    if (linguisticResources_.count() == GraphUnion::MostMembers) return ctx.fail(ErrorCountLimitExceeded, resource);
    return linguisticResources_.append(ctx, static_cast<LabeledResource*>(resource));
  }
  if (ctx.isInstanceOf(resource, SimpleResource317::typeId)) {
    // The new language is in place before the old one is dropped. If dropping leads back to
    // `detachResource`, the old one is no longer the current language there, and the new one
    // stays.
    SimpleResource317* old = languageResource_;
    useLanguage(ctx, static_cast<SimpleResource317*>(resource));
    if (old) owner->dropResource(ctx, old);
  }
  return true;
}

void RecognizerPort::detachResource(Context& ctx, ResourceBase* resource, ResourceListOwner* owner) {
  if (resource == languageResource_) {
    // Another language in the owner's list may take over; with none, the port goes on without a
    // language.
    ResourceBase* next = owner->resources().firstOfFamily(ctx, SimpleResource317::typeId);
    useLanguage(ctx, static_cast<SimpleResource317*>(next));
    return;
  }
  LabeledResource** found = std::ranges::find(linguisticResources_, resource);
  if (found == linguisticResources_.end()) return;
  // The decoder may number its resources differently, so the index is looked up there. This must
  // come before the removal, after which `found` no longer points to this resource.
  const i32 index = indexInDecoder(ctx, decoder_.get(), *found);
  linguisticResources_.remove(u32(found - linguisticResources_.begin()));
  // The decoder has not been given this resource, so its result can stay.
  if (index < 0) return;
  letResultGo(ctx);
  decoder_->removeResource(ctx, index);
}

/// The decoder keeps no language that may end; it gets the new one when it is prepared.
void RecognizerPort::useLanguage(Context& ctx, SimpleResource317* language) {
  // A decoder that does not hold the outgoing language keeps its result.
  if (decoder_ && languageResource_ && decoder_->getLanguage(ctx) == languageResource_) {
    letResultGo(ctx);
    decoder_->setLanguage(ctx, nullptr);
  }
  languageResource_ = language;
}

// ---- the decoder ----

/// A result reads from the decoder that made it.
void RecognizerPort::letResultGo(Context& ctx) {
  // Callers have checked that there is a decoder; it need not be joined to a pipeline.
  if (decoder_->pipeline) decoder_->pipeline->letResultGo(ctx);
}

void RecognizerPort::releaseDecoder(Context& ctx) {
  if (!decoder_) return;
  letResultGo(ctx);
  RecognitionPipeline* pipeline = decoder_->pipeline;
  // The pipeline must not keep a pointer to a decoder that ends. If it has another consumer by
  // now, that one stays.
  if (pipeline && pipeline->consumer == decoder_.get()) pipeline->attachPipelineConsumer(nullptr);
  decoder_.reset();
}

bool RecognizerPort::isDecoderCurrent(Context& ctx) {
  if (!decoder_) return false;
  const bool takesResources = decoder_->has(&RecognitionDecoder::Methods::addResource);
  // Without lexical resources, a decoder that takes some is the wrong kind. Otherwise both tests
  // are needed: for A and B in the port, a decoder with A and C has the right count but lacks B,
  // and one with A, B and C has both but one too many.
  if (linguisticResources_.empty()) {
    if (takesResources) return false;
  } else if (!takesResources || !ctx.isInstanceOf(decoder_.get(), TypeId::LexicalDecoder) ||
             u32(decoder_->resourceCount(ctx)) != linguisticResources_.count() ||
             !std::ranges::all_of(linguisticResources_,
                                  [&](auto* each) { return indexInDecoder(ctx, decoder_.get(), each) >= 0; })) {
    return false;
  }
  return decoder_->getLanguage(ctx) == languageResource_;
}

bool RecognizerPort::prepareDecoder(Context& ctx, RecognitionPipeline& pipeline) {
  // The result goes first, since the steps below may end the decoder it reads from or change its
  // resources.
  pipeline.letResultGo(ctx);
  const u32 wanted = linguisticResources_.empty() ? TypeId::PlainDecoder
                     : twoPass_                   ? TypeId::TwoPassDecoder
                                                  : TypeId::LexicalDecoder;
  if (!ctx.isInstanceOf(decoder_.get(), wanted)) {
    // Also takes the old decoder out of its pipeline, so if no new one can be made, that pipeline
    // is not left pointing to it.
    releaseDecoder(ctx);
    decoder_ = newObject<RecognitionDecoder>(ctx, wanted);
    if (!decoder_) return false;
  }
  pipeline.attachPipelineConsumer(decoder_.get());
  decoder_->attachRecognizer(ctx, pipeline.recognizer);
  if (decoder_->has(&RecognitionDecoder::Methods::addResource)) {
    // A decoder that is kept is emptied and filled again, which gives it the port's resources in
    // the port's order. Going from the last index down, 2, 1, 0 for three, means a removal does
    // not shift those still to come.
    for (i32 i = decoder_->resourceCount(ctx); i-- > 0;) decoder_->removeResource(ctx, i);
    for (LabeledResource* resource : linguisticResources_) {
      // A decoder filled only in part has fewer resources than the port, so `isDecoderCurrent`
      // does not accept it.
      if (!decoder_->addResource(ctx, resource)) return false;
    }
  }
  // The language is set just when it differs; null is passed on as well, when the port has none.
  return decoder_->getLanguage(ctx) == languageResource_ || decoder_->setLanguage(ctx, languageResource_);
}

}  // namespace tavorine
