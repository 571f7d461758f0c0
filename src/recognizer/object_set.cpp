/*
 * Keeps the resources that a recognizer is given and builds the pipeline's recognizer and decoder
 * from them. There is one place each for a classifier, a label filter and a simple resource, where
 * a new one replaces the old; linguistic resources add up. A resource list is kept as a member,
 * and its contents also go into these places. Adding changes only the set, and bindPipelineParts
 * then brings the pipeline into line. Despite their names, removalObserver holds the recognizer
 * and linguisticCompanion the decoder.
 */
#include "recognizer/object_set.h"

#include <algorithm>

#include "recognizer/recognizer_port.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {
constexpr ObjectSetOperations setOperations = {
    .objectSetAccepts = slot<&ObjectSet::accepts>,
    .objectSetAdd = slot<&ObjectSet::add>,
    .objectSetContains = slot<&ObjectSet::contains>,
    .objectSetRemove = slot<&ObjectSet::remove>,
    .objectSetCount = slot<&ObjectSet::count>,
    .objectSetGet = slot<&ObjectSet::get>,
};
}  // namespace

constinit const LightClassRecord ObjectSet::record = lightRecord<ObjectSet>(LightQueryObject::record);

bool ObjectSet::init(Context& ctx, InitCursor& parameters) {
  // Both parameters are optional and go by position: the second can only be given after the first.
  // One that is left out keeps its default.
  if (parameters.next != parameters.end) {
    noIdeographicResources_ = *parameters.next++ != 0;
    if (parameters.next != parameters.end) mixedAlphabeticOnly_ = *parameters.next++ != 0;
  }
  return nestedLists_.init(ctx, 1, ctx.classOf(ResourceList::typeId));
}

ObjectSet::~ObjectSet() {
  // The decoder is attached to the recognizer, so it ends first.
  linguisticCompanion.reset();
  removalObserver.reset();
}

const void* ObjectSet::query(u32 id) const {
  return id == ObjectSetOperations::queryId ? &setOperations : nullptr;
}

// ---- what it takes ----

bool ObjectSet::suits(Context& ctx, ClassifierResource* resource) const {
  // This setting decides alone, and noIdeographicResources_ is then not looked at. The right type
  // is not enough: at least one of the four sources must have a sub-model.
  if (mixedAlphabeticOnly_) {
    constexpr u32 SourceCount = 4;
    if (!ctx.isInstanceOf(resource, TypeId::AlphabeticMixedResource)) return false;
    for (u32 source = 0; source < SourceCount; source++) {
      if (resource->methods().subModelBlobC(ctx, resource, 0, source)) return true;
    }
    return false;
  }
  return !noIdeographicResources_ || (!ctx.isInstanceOf(resource, TypeId::IdeographicMixedResource) &&
                                      !ctx.isInstanceOf(resource, TypeId::IdeographicInkResource));
}

bool ObjectSet::accepts(Context& ctx, Object* object) {
  // Classifiers must also pass the set's own settings. The types in the second loop are accepted
  // by type alone.
  for (u32 id : {TypeId::SegmentClassifierResource, TypeId::AlphabeticInkResource, TypeId::AlphabeticMixedResource,
                 TypeId::IdeographicMixedResource, TypeId::IdeographicInkResource, TypeId::ModelBundle}) {
    if (ctx.isInstanceOf(object, id)) return suits(ctx, static_cast<ClassifierResource*>(object));
  }
  for (u32 id :
       {LabelFilterResource::typeId, LabeledResource::familyId, SimpleResource317::typeId, ResourceList::typeId}) {
    if (ctx.isInstanceOf(object, id)) return true;
  }
  return false;
}

bool ObjectSet::add(Context& ctx, Object* object) {
  if (!mayBeAdded(ctx, object)) return false;
  // Adding a member twice succeeds and changes nothing, so a list may hold something that the set
  // already has.
  if (contains(ctx, object)) return true;
  if (ctx.isInstanceOf(object, ClassifierResource::typeId)) {
    return addClassifier(ctx, static_cast<ClassifierResource*>(object));
  }
  if (ctx.isInstanceOf(object, LabelFilterResource::typeId)) {
    return addFilter(ctx, static_cast<LabelFilterResource*>(object));
  }
  if (ctx.isInstanceOf(object, LabeledResource::familyId)) {
    return linguisticResources_.append(ctx, Used(ctx, static_cast<LabeledResource*>(object)));
  }
  if (ctx.isInstanceOf(object, SimpleResource317::typeId)) {
    simpleResource_ = Used(ctx, static_cast<SimpleResource317*>(object));
    return true;
  }
  ResourceList* list = asResourceList(ctx, object);
  return list ? addList(ctx, list) : ctx.fail(ErrorArgumentMismatch, object);
}

bool ObjectSet::addClassifier(Context& ctx, ClassifierResource* resource) {
  // The filter that is held has the first say, then the set's settings. Either refusal leaves the
  // old classifier in place, and they give different errors.
  if (labelFilterResource_ && !labelFilterResource_->acceptsClassifierResource(ctx, resource)) {
    return ctx.fail(ErrorInvalidArgument, resource);
  }
  if (!suits(ctx, resource)) return ctx.fail(ErrorNotReady, resource);
  heldClassifier_ = Used(ctx, resource);
  return true;
}

bool ObjectSet::addFilter(Context& ctx, LabelFilterResource* filter) {
  // The filter is asked even when no classifier is held. It then gets null, and its answer
  // decides.
  if (!filter->acceptsClassifierResource(ctx, heldClassifier_.get())) return ctx.fail(ErrorArgumentMismatch, filter);
  labelFilterResource_ = Used(ctx, filter);
  return true;
}

bool ObjectSet::addList(Context& ctx, ResourceList* list) {
  // What the list's resources replace is kept until all of them are in.
  Used classifier(ctx, heldClassifier_.get());
  Used filter(ctx, labelFilterResource_.get());
  Used language(ctx, simpleResource_.get());
  // Linguistic resources are only appended, so the old count is enough to undo them: with 2 before
  // and 3 from the list, truncating to 2 leaves the first two.
  const u32 linguisticCount = linguisticResources_.count();

  // What the set does not accept is passed over without an error. An accepted resource that cannot
  // be added stops the walk and undoes the whole list.
  const bool added = list->forEachFlattened(ctx, ResourceList::Order::Forwards, [&](ResourceBase* resource) {
    return !accepts(ctx, resource) || add(ctx, resource);
  });
  Object* const object = list;
  // The list itself goes in last, once its contents are in. If this append fails, the contents are
  // taken back too.
  if (added && statics<HostList>(ctx).append(ctx, nestedLists_.get(), &object, 1)) return true;

  heldClassifier_ = std::move(classifier);
  labelFilterResource_ = std::move(filter);
  simpleResource_ = std::move(language);
  linguisticResources_.truncate(linguisticCount);
  return false;
}

// ---- what it has ----

/// Everything that `count` counts, until `visit` returns false.
template <class Visit>
bool ObjectSet::visitMembers(Context& ctx, Visit visit) {
  const std::span lists(nestedLists_->items, nestedLists_->count);
  const auto visitDirect = [&](Object* member) {
    const bool isCovered = std::ranges::any_of(
        lists, [&](Object* list) { return static_cast<ResourceList*>(list)->containsResource(ctx, member); });
    // What one of the lists contains is not visited by itself, only through that list. A list with
    // a classifier and a filter, plus one lexicon added directly, makes 2 members. An empty place
    // is passed over without ending the walk.
    return !member || isCovered || visit(member);
  };
  return visitDirect(heldClassifier_.get()) && visitDirect(labelFilterResource_.get()) &&
         std::ranges::all_of(linguisticResources_, [&](const auto& each) { return visitDirect(each.get()); }) &&
         visitDirect(simpleResource_.get()) && std::ranges::all_of(lists, visit);
}

u32 ObjectSet::count(Context& ctx) {
  u32 count = 0;
  // The comparison holds after each step, so the walk goes on to the end.
  visitMembers(ctx, [&](Object*) { return ++count > 0; });
  return count;
}

Object* ObjectSet::get(Context& ctx, i32 index) {
  Object* found = nullptr;
  i32 passed = 0;
  visitMembers(ctx, [&](Object* member) {
    // Indices follow the order of the walk: classifier, filter, linguistic resources, simple
    // resource, lists. A negative index matches nothing and fails like one that is too large.
    if (passed++ == index) found = member;
    return !found;
  });
  return found ? found : ctx.fail(ErrorIndexOutOfRange, u32(index));
}

bool ObjectSet::contains(Context& ctx, const Object* object) {
  // Unlike count, this also finds what came in with a list, since it looks at the places
  // themselves. Null is never contained.
  return object &&
         (statics<HostList>(ctx).find(ctx, nestedLists_.get(), object) >= 0 || object == heldClassifier_.get() ||
          object == labelFilterResource_.get() || object == simpleResource_.get() ||
          std::ranges::any_of(linguisticResources_, [&](const auto& each) { return each.get() == object; }));
}

bool ObjectSet::remove(Context& ctx, Object* object) {
  if (!contains(ctx, object)) return ctx.fail(ErrorArgumentMismatch, object);
  if (ResourceList* list = asResourceList(ctx, object)) {
    list->forEachFlattened(ctx, ResourceList::Order::Backwards, [&](ResourceBase* resource) {
      // A later addition may have replaced something from the list, so only what is still held is
      // removed.
      if (contains(ctx, resource)) remove(ctx, resource);
      return true;
    });
    const i32 place = statics<HostList>(ctx).find(ctx, nestedLists_.get(), list);
    return statics<HostList>(ctx).remove(ctx, nestedLists_.get(), u32(place), 1) != 0;
  }
  if (object == heldClassifier_.get()) {
    // The recognizer lets go of the classifier before the set gives up its hold; the filter below
    // is treated likewise.
    if (removalObserver) removalObserver->attachClassifierResource(ctx, nullptr);
    heldClassifier_.reset();
  } else if (object == labelFilterResource_.get()) {
    if (removalObserver) removalObserver->setLabelFilter(ctx, nullptr);
    labelFilterResource_.reset();
  } else if (object == simpleResource_.get()) {
    simpleResource_.reset();
  } else {
    // The object is known to be a member and the other places are ruled out, so this search cannot
    // miss.
    const auto isObject = [&](const auto& each) { return each.get() == object; };
    removeLinguisticResourceAt(
        ctx, u32(std::ranges::find_if(linguisticResources_, isObject) - linguisticResources_.begin()));
  }
  return true;
}

void ObjectSet::removeLinguisticResourceAt(Context& ctx, u32 index) {
  // The decoder has its own order, since bindPipelineParts hands the resources over from last to
  // first. The place is therefore looked up there; a negative one means that the decoder does not
  // have it.
  const i32 inCompanion = indexInDecoder(ctx, linguisticCompanion.get(), linguisticResources_[index].get());
  if (inCompanion >= 0) linguisticCompanion->removeResource(ctx, inCompanion);
  linguisticResources_.remove(index);
}

// ---- the pipeline's parts ----

bool ObjectSet::makeRecognizer(Context& ctx) {
  // The classifier names the class of recognizer that can read with it.
  Class* type = heldClassifier_->getClassifierClass(ctx);
  Owned made(ctx, static_cast<CharacterRecognizer*>(ctx.types->newObject(ctx, type)));
  if (!made || !made->attachClassifierResource(ctx, heldClassifier_.get())) return false;
  // Stored only once the classifier is attached, so a recognizer that failed to take it is not
  // kept.
  removalObserver = std::move(made);
  return true;
}

bool ObjectSet::makeDecoder(Context& ctx, RecognitionPipeline& pipeline) {
  const bool searchesLexicons = !linguisticResources_.empty();
  // A decoder with lexicons cannot work in a list mode, so this combination is refused before one
  // is made.
  if (searchesLexicons && pipeline.listSetting[ListMode] != 0) return ctx.fail(ErrorNotReady, this);
  const u32 type = searchesLexicons ? TypeId::LexicalDecoder : TypeId::PlainDecoder;
  linguisticCompanion = newObject<RecognitionDecoder>(ctx, type);
  return bool(linguisticCompanion);
}

bool ObjectSet::bindPipelineParts(Context& ctx, RecognitionPipeline& pipeline, bool reportMissing, bool& created) {
  const auto takesResources = [&] { return linguisticCompanion->has(&RecognitionDecoder::Methods::addResource); };
  // The last result goes before the recognizer or decoder that it may read from is replaced.
  pipeline.letResultGo(ctx);
  // Equal answers mean the wrong kind of decoder. After a first lexicon is added to a set with a
  // plain decoder, both are false, so the decoder is dropped and a lexical one made below.
  if (linguisticCompanion && takesResources() == linguisticResources_.empty()) {
    pipeline.attachPipelineConsumer(nullptr);
    linguisticCompanion.reset();
  }
  // The recognizer was made for another classifier. The pipeline lets go of it before it ends.
  if (removalObserver && removalObserver->getClassifierResource(ctx) != heldClassifier_.get()) {
    if (linguisticCompanion) linguisticCompanion->reset(ctx, 1);  // it has nothing left to ask the recognizer
    pipeline.attachPipelineRecognizer(nullptr);
    removalObserver.reset();
  }
  created = !removalObserver;
  // Without a classifier the binding fails either way; reportMissing only decides whether an error
  // is recorded.
  if (!heldClassifier_) return reportMissing && ctx.fail(ErrorNoTarget);
  if (created && !makeRecognizer(ctx)) return false;
  // Given at each binding, because addFilter does not tell the recognizer.
  if (!removalObserver->setLabelFilter(ctx, labelFilterResource_.get())) return false;
  pipeline.attachPipelineRecognizer(removalObserver.get());
  // Only a new recognizer brings the resource's defaults with it; binding a kept one again does
  // not apply them a second time.
  if (created && !pipeline.applyResourceDefaults(ctx)) return false;

  if (!linguisticCompanion && !makeDecoder(ctx, pipeline)) return false;
  pipeline.attachPipelineConsumer(linguisticCompanion.get());
  // Repeated for a decoder that was kept, since the recognizer or the simple resource may have
  // changed.
  if (!linguisticCompanion->attachRecognizer(ctx, removalObserver.get()) ||
      !linguisticCompanion->setLanguage(ctx, simpleResource_.get())) {
    return false;
  }
  // Goes from last to first: with 3 resources, 2, 1, 0. What the decoder already has is skipped,
  // so a later binding adds only what is new. A decoder that takes no resources gets a count of 0.
  for (u32 i = takesResources() ? linguisticResources_.count() : 0; i-- > 0;) {
    LabeledResource* resource = linguisticResources_[i].get();
    if (indexInDecoder(ctx, linguisticCompanion.get(), resource) < 0 &&
        !linguisticCompanion->addResource(ctx, resource))
      return false;
  }
  return true;
}

}  // namespace tavorine
