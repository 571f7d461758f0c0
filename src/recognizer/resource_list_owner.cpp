#include "recognizer/resource_list_owner.h"

#include <algorithm>

namespace tavorine {

constinit const ResourceListOwner::Statics ResourceListOwner::statics = {
    .addPart = slot<&ResourceListOwner::addPart>,
    .removePart = slot<&ResourceListOwner::removePart>,
    .dropResource = slot<&ResourceListOwner::dropResource>,
};
constinit const InterfaceEntry ResourceListOwner::interfaces[] = {
    {ResourceContainer::interfaceId, &resourceContainer<ResourceListOwner>}, {}};

bool mayBeAdded(Context& ctx, Object* object) {
  const auto* consent = object ? interfaceOf<AttachableInterface>(ctx, object) : nullptr;
  return !consent || consent->isReady(ctx, object) || ctx.fail(ErrorAttachRefused, object);
}

// ---- parts ----

bool ResourceListOwner::addPart(Context& ctx, Object* part) {
  if (!interfaceOf<ResourceConsumer>(ctx, part)) return ctx.fail(ErrorArgumentMismatch, part);
  return std::ranges::find(parts_, part) != parts_.end() || parts_.append(ctx, part);
}

bool ResourceListOwner::removePart(Context& ctx, Object* part) {
  Object** found = std::ranges::find(parts_, part);
  if (found == parts_.end()) return ctx.fail(ErrorArgumentMismatch, part);
  parts_.remove(u32(found - parts_.begin()));
  return true;
}

bool ResourceListOwner::isWanted(Context& ctx, ResourceBase* resource) {
  return std::ranges::any_of(parts_, [&](Object* part) {
    return interfaceOf<ResourceConsumer>(ctx, part)->acceptsResource(ctx, part, resource, this) != 0;
  });
}

bool ResourceListOwner::attachToParts(Context& ctx, ResourceBase* resource) {
  return std::ranges::all_of(parts_, [&](Object* part) {
    const auto* consumer = interfaceOf<ResourceConsumer>(ctx, part);
    return !consumer->acceptsResource(ctx, part, resource, this) || consumer->attachResource(ctx, part, resource, this);
  });
}

void ResourceListOwner::detachFromParts(Context& ctx, ResourceBase* resource) {
  for (u32 i = parts_.count(); i-- > 0;) {
    const auto* consumer = interfaceOf<ResourceConsumer>(ctx, parts_[i]);
    if (consumer->acceptsResource(ctx, parts_[i], resource, this)) {
      consumer->detachResource(ctx, parts_[i], resource, this);
    }
  }
}

void ResourceListOwner::dropResource(Context& ctx, ResourceBase* resource) {
  detachFromParts(ctx, resource);
  if (resources_->holds(ctx, resource) && !resources_->remove(ctx, resource)) ctx.environment->clearError(ctx);
}

// ---- what the host adds ----

bool ResourceListOwner::add(Context& ctx, Object* added) {
  // What is in a list may be of use to somebody else: there it is enough that nobody minds.
  const bool isResource = ctx.isInstanceOf(added, ResourceBase::typeId);
  if (!isResource || (!asResourceList(ctx, added) && !isWanted(ctx, static_cast<ResourceBase*>(added)))) {
    return ctx.fail(ErrorArgumentMismatch, added);
  }
  const u32 before = resources_->flattenedCount(ctx);
  if (!resources_->add(ctx, added)) return false;

  // A part may drop others while it takes one, so the new ones are noted first.
  Array<ResourceBase*> reached;
  bool attached = resources_->forEachFlattened(ctx, ResourceList::Order::Forwards,
                                               [&](ResourceBase* resource) { return reached.append(ctx, resource); });
  for (u32 i = before; attached && i < reached.count(); i++) attached = attachToParts(ctx, reached[i]);
  if (!attached) remove(ctx, added);
  return attached;
}

bool ResourceListOwner::remove(Context& ctx, Object* removed) {
  if (!resources_->holds(ctx, removed)) return ctx.fail(ErrorArgumentMismatch, removed);
  const Used<Object> stillHere(ctx, removed);
  if (!resources_->remove(ctx, removed)) return false;
  const auto leave = [&](ResourceBase* resource) {
    if (!resources_->containsResource(ctx, resource)) detachFromParts(ctx, resource);
    return true;
  };
  if (ResourceList* list = asResourceList(ctx, removed)) {
    list->forEachFlattened(ctx, ResourceList::Order::Backwards, leave);
  } else {
    leave(static_cast<ResourceBase*>(removed));
  }
  return true;
}

}  // namespace tavorine
