// Several resources that a host adds to a recognizer as one. Lists may hold lists; what counts in the end is the flat
// sequence of the resources in them, each at its first place.
#pragma once

#include "core/object/stored_form.h"
#include "families/resource_base.h"

namespace tavorine {

class ResourceList final : public ResourceBase {
 public:
  static constexpr u32 typeId = TypeId::ResourceList;
  static constexpr u32 formatVersion = 258;

  bool init(Context&);

  // ---- what it holds itself ----

  bool add(Context&, Object* resource);
  bool remove(Context&, Object* resource);
  u32 count(Context&) const { return items_->count; }
  ResourceBase* get(Context&, u32 index);
  bool holds(Context&, const Object* resource);

  // ---- with the lists in it ----

  enum class Order { Forwards, Backwards };
  /// Calls `visit` with each resource of the flat sequence until it returns false. The whole walk costs no more than
  /// asking for one item by its index.
  template <class Visit>
  bool forEachFlattened(Context& ctx, Order order, Visit visit) {
    return visitFlattened(ctx, order, nullptr, visit);
  }
  u32 flattenedCount(Context&);
  ResourceBase* flattenedItem(Context&, u32 index);
  /// Whether the resource is in this list or in one below it.
  bool containsResource(Context&, const Object* resource);
  /// The first resource of a family in the flat sequence, or null.
  ResourceBase* firstOfFamily(Context&, u32 familyId);

  template <class Form>
  bool storedForm(Form&);
  bool finishLoading(Context&, bool complete);
  u32 resourceMemorySize(Context&);

  struct Statics {
    u32 (*flattenedCount)(Context&, ResourceList*);
    ResourceBase* (*flattenedItem)(Context&, ResourceList*, u32 index);
    i32 (*containsResource)(Context&, ResourceList*, const Object*);
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// A list on the way from the outermost one to the resource that is being visited.
  struct Place {
    ResourceList& list;
    u32 index;
    const Place* outer;
  };
  template <class Visit>
  bool visitFlattened(Context&, Order, const Place* outer, Visit& visit);
  /// Whether the resource is one of the first `count` items or in a list among them.
  bool hasAmongFirst(Context&, u32 count, const Object* resource);
  static bool occursBefore(Context&, const Place*, const Object* resource);
  ResourceBase* item(u32 index) const { return static_cast<ResourceBase*>(items_->items[index]); }
  void clear(Context&);

  Part<HostList> items_;
};

/// The object as a list, or null when it is none.
ResourceList* asResourceList(Context&, Object*);

template <class Visit>
bool ResourceList::visitFlattened(Context& ctx, Order order, const Place* outer, Visit& visit) {
  for (u32 step = 0; step < items_->count; step++) {
    const u32 i = order == Order::Forwards ? step : items_->count - 1 - step;
    const Place place = {*this, i, outer};
    if (ResourceList* list = asResourceList(ctx, item(i))) {
      if (!list->visitFlattened(ctx, order, &place, visit)) return false;
    } else if (!occursBefore(ctx, &place, item(i)) && !visit(item(i))) {
      return false;
    }
  }
  return true;
}

/// Interface 152 for a class with these four operations.
template <class T>
inline constexpr ResourceContainer resourceContainer = {
    .add = slot<&T::add>,
    .remove = slot<&T::remove>,
    .count = slot<&T::count>,
    .get = slot<&T::get>,
};

}  // namespace tavorine
