// The part of a recognizer that holds what the host adds to it. It offers every resource that comes within reach to the
// recognizer's other parts, and takes it back from them when it goes.
#pragma once

#include "recognizer/resource_list.h"

namespace tavorine {

class ResourceListOwner;

/// Interface 528: a part that works with resources. It holds them only as long as the owner reaches them.
struct ResourceConsumer {
  static constexpr u32 interfaceId = TypeId::ResourceConsumer;
  i32 (*acceptsResource)(Context&, Object* part, ResourceBase*, ResourceListOwner*);
  i32 (*attachResource)(Context&, Object* part, ResourceBase*, ResourceListOwner*);
  void (*detachResource)(Context&, Object* part, ResourceBase*, ResourceListOwner*);
};

/// The interface's table for a class with these three operations.
template <class T>
inline constexpr ResourceConsumer resourceConsumer = {
    .acceptsResource = slot<&T::acceptsResource>,
    .attachResource = slot<&T::attachResource>,
    .detachResource = slot<&T::detachResource>,
};

/// Whether the object agrees to be added to a recognizer, as a lexicon does once it is compiled. Reports when not.
bool mayBeAdded(Context&, Object*);

class ResourceListOwner final : public Object {
 public:
  static constexpr u32 typeId = TypeId::ResourceListOwner;

  bool init(Context& ctx) { return resources_.init(ctx); }

  // ---- parts: they belong to the recognizer ----

  bool addPart(Context&, Object* part);
  bool removePart(Context&, Object* part);
  /// For a part that takes another resource in this one's place: the resource leaves the recognizer. No error when it
  /// cannot, because it came with a list.
  void dropResource(Context&, ResourceBase*);

  // ---- what the host adds ----

  /// All or nothing.
  bool add(Context&, Object* resource);
  bool remove(Context&, Object* resource);
  u32 count(Context& ctx) { return resources_->count(ctx); }
  ResourceBase* get(Context& ctx, u32 index) { return resources_->get(ctx, index); }

  ResourceList& resources() { return *resources_; }

  struct Statics {
    i32 (*addPart)(Context&, ResourceListOwner*, Object* part);
    i32 (*removePart)(Context&, ResourceListOwner*, Object* part);
    void (*dropResource)(Context&, ResourceListOwner*, ResourceBase*);
  };
  static const Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  bool isWanted(Context&, ResourceBase*);
  bool attachToParts(Context&, ResourceBase*);
  void detachFromParts(Context&, ResourceBase*);

  Part<ResourceList> resources_;
  Array<Object*, GrowExactly> parts_;
};

}  // namespace tavorine
