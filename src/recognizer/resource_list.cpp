#include "recognizer/resource_list.h"

namespace tavorine {

constinit const ResourceList::Statics ResourceList::statics = {
    .flattenedCount = slot<&ResourceList::flattenedCount>,
    .flattenedItem = slot<&ResourceList::flattenedItem>,
    .containsResource = slot<&ResourceList::containsResource>,
};
constinit const ResourceList::Methods ResourceList::table = resourceMethods<ResourceList>();
constinit const InterfaceEntry ResourceList::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<ResourceList>},
    {ResourceContainer::interfaceId, &resourceContainer<ResourceList>},
    {}};

ResourceList* asResourceList(Context& ctx, Object* object) {
  return ctx.isInstanceOf(object, ResourceList::typeId) ? static_cast<ResourceList*>(object) : nullptr;
}

bool ResourceList::init(Context& ctx) {
  return items_.init(ctx, 1, ctx.classOf(ResourceBase::typeId));
}

void ResourceList::clear(Context& ctx) {
  if (items_->count > 0) tavorine::statics<HostList>(ctx).remove(ctx, items_.get(), 0, items_->count);
}

// ---- what it holds itself ----

bool ResourceList::add(Context& ctx, Object* resource) {
  if (!ctx.isInstanceOf(resource, ResourceBase::typeId)) return ctx.fail(ErrorArgumentMismatch, resource);
  ResourceList* list = asResourceList(ctx, resource);
  if (list == this || (list && list->containsResource(ctx, this))) return ctx.fail(ErrorArgumentMismatch, resource);
  if (ctx.uses->isInUse(ctx, this)) return ctx.fail(ErrorObjectInUse, this);
  return holds(ctx, resource) || tavorine::statics<HostList>(ctx).append(ctx, items_.get(), &resource, 1) != 0;
}

bool ResourceList::remove(Context& ctx, Object* resource) {
  const i32 index = tavorine::statics<HostList>(ctx).find(ctx, items_.get(), resource);
  if (index < 0) return ctx.fail(ErrorArgumentMismatch, resource);
  if (ctx.uses->isInUse(ctx, this)) return ctx.fail(ErrorObjectInUse, this);
  return tavorine::statics<HostList>(ctx).remove(ctx, items_.get(), u32(index), 1) != 0;
}

ResourceBase* ResourceList::get(Context& ctx, u32 index) {
  return index < items_->count ? item(index) : ctx.fail(ErrorIndexOutOfRange, index);
}

bool ResourceList::holds(Context& ctx, const Object* resource) {
  return tavorine::statics<HostList>(ctx).find(ctx, items_.get(), resource) >= 0;
}

// ---- with the lists in it ----

bool ResourceList::hasAmongFirst(Context& ctx, u32 count, const Object* resource) {
  for (u32 i = 0; i < count; i++) {
    if (item(i) == resource) return true;
    ResourceList* list = asResourceList(ctx, item(i));
    if (list && list->containsResource(ctx, resource)) return true;
  }
  return false;
}

bool ResourceList::containsResource(Context& ctx, const Object* resource) {
  return hasAmongFirst(ctx, items_->count, resource);
}

bool ResourceList::occursBefore(Context& ctx, const Place* place, const Object* resource) {
  for (; place; place = place->outer) {
    if (place->list.hasAmongFirst(ctx, place->index, resource)) return true;
  }
  return false;
}

u32 ResourceList::flattenedCount(Context& ctx) {
  u32 count = 0;
  auto countEach = [&](ResourceBase*) { return ++count > 0; };
  forEachFlattened(ctx, Order::Forwards, countEach);
  return count;
}

ResourceBase* ResourceList::flattenedItem(Context& ctx, u32 index) {
  ResourceBase* found = nullptr;
  u32 passed = 0;
  auto stopAtIndex = [&](ResourceBase* resource) {
    if (passed++ == index) found = resource;
    return !found;
  };
  forEachFlattened(ctx, Order::Forwards, stopAtIndex);
  return found ? found : ctx.fail(ErrorIndexOutOfRange, index);
}

ResourceBase* ResourceList::firstOfFamily(Context& ctx, u32 familyId) {
  ResourceBase* found = nullptr;
  auto stopAtFamily = [&](ResourceBase* resource) {
    if (ctx.isInstanceOf(resource, familyId)) found = resource;
    return !found;
  };
  forEachFlattened(ctx, Order::Forwards, stopAtFamily);
  return found;
}

// ---- stored form ----

/// It is stored flat. Before version 258 there was no base part, before 257 no padding between the resources.
template <class Form>
bool ResourceList::storedForm(Form& form) {
  if (form.version >= 258 && !ResourceBase::storedForm(form)) return false;
  const auto separate = [&] { return form.version < 257 || form.align(4); };
  if constexpr (Form::reading) {
    constexpr u32 HeaderSize = 16;
    clear(form.ctx);
    u32 stored;
    if (!form.number(stored)) return false;
    if (!form.canHold(stored, HeaderSize)) return form.ctx.fail(ErrorBadFormat, stored);
    for (u32 i = 0; i < stored; i++) {
      Used<ResourceBase> read;
      if (!form.object(read, ResourceBase::typeId) || (i + 1 < stored && !separate())) return false;
      Object* resource = read.get();
      if (!tavorine::statics<HostList>(form.ctx).append(form.ctx, items_.get(), &resource, 1)) return false;
    }
    return true;
  } else {
    bool first = true;
    auto store = [&](ResourceBase* resource) {
      const bool separated = first || separate();
      first = false;
      return separated && form.object(Used<ResourceBase>(form.ctx, resource), ResourceBase::typeId);
    };
    return form.number(flattenedCount(form.ctx)) && forEachFlattened(form.ctx, Order::Forwards, store);
  }
}

bool ResourceList::finishLoading(Context& ctx, bool complete) {
  if (!complete) clear(ctx);
  return complete;
}

u32 ResourceList::resourceMemorySize(Context& ctx) {
  constexpr u32 ListSize = 24;
  u64 size = ResourceBase::resourceMemorySize(ctx) + ListSize;
  for (u32 i = 0; i < items_->count; i++) size += methodsOf(*item(i)).resourceMemorySize(ctx, item(i));
  return size < UnknownMemorySize ? u32(size) : UnknownMemorySize;
}

}  // namespace tavorine
