/*
 * Tells whether typed text can be read by sending it through a recognition pipeline and looking
 * for at least one candidate in the decoder's result. The classifier takes the text, readText
 * teaches it the symbols of the linguistic resources and runs the pipeline, and afterwards decoder
 * and input are given up on success and failure alike. Classifier resources and label filters go
 * to the classifier, where a new one replaces the old.
 */
#include "recognizer/text_recognizer.h"

#include "results/store/label_store.h"
#include "tavorine/api.h"

namespace tavorine {

constinit const RecognizerHost::Statics RecognizerHost::statics = {
    .recognizeTypedText = slot<&RecognizerHost::recognizeTypedText>,
};
constinit const InterfaceEntry RecognizerHost::interfaces[] = {
    {TextRecognitionApi::interfaceId, nullptr},
    {ResourceConsumer::interfaceId, &resourceConsumer<RecognizerHost>},
    {ResourceContainer::interfaceId, &resourceContainer<RecognizerHost>},
    {},
};

bool RecognizerHost::init(Context& ctx) {
  if (!pipeline_.init(ctx)) return false;
  classifier_ = create<TypedTextClassifier>(ctx);
  if (!classifier_) return false;
  classifier_->readAllOrNothing();
  pipeline_->attachPipelineRecognizer(classifier_.get());
  // The owner must be initialised before it takes parts; this object is itself one, beside the
  // port.
  return port_.init(ctx) && owner_.init(ctx) && owner_->addPart(ctx, this) && owner_->addPart(ctx, port_.get());
}

// ---- resources ----

bool RecognizerHost::acceptsResource(Context& ctx, ResourceBase* resource, ResourceListOwner*) {
  return ctx.isInstanceOf(resource, ClassifierResource::typeId) ||
         ctx.isInstanceOf(resource, LabelFilterResource::typeId);
}

bool RecognizerHost::attachResource(Context& ctx, ResourceBase* resource, ResourceListOwner* owner) {
  if (ctx.isInstanceOf(resource, LabelFilterResource::typeId)) {
    LabelFilterResource* old = classifier_->getLabelFilter(ctx);
    // Set before the old one is dropped, so that a detachResource call for the old filter finds it
    // out of use and leaves the new one alone.
    classifier_->setLabelFilter(ctx, static_cast<LabelFilterResource*>(resource));
    if (old) owner->dropResource(ctx, old);
  } else if (ctx.isInstanceOf(resource, ClassifierResource::typeId)) {
    // Read before the new one is attached, since boundResource would no longer name it afterwards.
    ClassifierResource* old = classifier_->boundResource();
    // The classifier may have made one itself, which ends when another takes its place.
    if (ctx.isInstanceOf(old, PunctuationResource::typeId)) old = nullptr;
    classifier_->attachClassifierResource(ctx, static_cast<ClassifierResource*>(resource));
    if (old) owner->dropResource(ctx, old);
  }
  return true;
}

/// Takes the next one that is still there.
void RecognizerHost::detachResource(Context& ctx, ResourceBase* resource, ResourceListOwner* owner) {
  // The list must no longer hold the resource that goes, or the search could hand it straight
  // back.
  ResourceList& others = owner->resources();
  if (resource == classifier_->getLabelFilter(ctx)) {
    ResourceBase* next = others.firstOfFamily(ctx, LabelFilterResource::typeId);
    classifier_->setLabelFilter(ctx, static_cast<LabelFilterResource*>(next));
  } else if (resource == classifier_->boundResource()) {
    ResourceBase* next = others.firstOfFamily(ctx, ClassifierResource::typeId);
    classifier_->attachClassifierResource(ctx, static_cast<ClassifierResource*>(next));
  }
}

// ---- recognition ----

i32 RecognizerHost::recognizeTypedText(Context& ctx, const void* text, u32 length) {
  // Text that the classifier refuses is not read, but the clean-up below still takes place.
  const i32 answer = classifier_->addTypedText(ctx, text, length) ? readText(ctx) : -1;
  port_->releaseDecoder(ctx);
  // Whatever happened, the next text must not meet this one.
  return classifier_->resetClassifierInput(ctx, 1) ? answer : -1;
}

i32 RecognizerHost::readText(Context& ctx) {
  for (LabeledResource* resource : port_->linguisticResources()) {
    // A resource without an alphabet is passed over; one whose symbols cannot be learnt ends the
    // reading.
    const HostAlphabet* symbols = resource->resourceAlphabet(ctx);
    if (symbols && !classifier_->learnSymbols(ctx, *symbols)) return -1;
  }
  // The order matters: the run needs the decoder and the defaults, and the first step that fails
  // stops the rest.
  if (!port_->prepareDecoder(ctx, *pipeline_) || !pipeline_->applyResourceDefaults(ctx) ||
      !pipeline_->runPipeline(ctx, nullptr, nullptr)) {
    return -1;
  }
  // Lives only for this call, as nothing but its candidate count is wanted.
  Part<LabelHelper627> store;
  if (!store.init(ctx) || !port_->decoder()->buildResult(ctx, store.get(), 1, 0)) return -1;
  // An empty result is an answer, 0, and not a failure.
  return store->candidateCount(ctx) > 0;
}

}  // namespace tavorine
