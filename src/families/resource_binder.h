// Answered by recognizers that work with several classifier resources at once.
#pragma once

#include "families/classifier_resource.h"

namespace tavorine {

/// Whether the host's mode flags ask for a resource that reads ink and typed text, where there is one.
constexpr bool prefersMixedResource(u32 modeFlags) {
  constexpr u32 WantsInk = 0x20, InputKinds = 0x1E, OnlyCharacters = 0x02;
  return !(modeFlags & WantsInk) || (modeFlags & InputKinds) == OnlyCharacters;
}

/// What a binder holds: at most one resource of each kind.
struct BoundResources {
  ClassifierResource *segments = nullptr, *ink = nullptr, *mixed = nullptr;

  /// In place of the one of its kind. False: it is of none of them.
  bool put(Context& ctx, ClassifierResource* resource) {
    const ClassifierKind kind = resource->getResourceKind(ctx);
    if (kind == ClassifierKind::Segments) segments = resource;
    if (kind == ClassifierKind::Ink) ink = resource;
    if (kind == ClassifierKind::Mixed) mixed = resource;
    return holds(resource);
  }
  bool holds(const ClassifierResource* resource) const {
    return resource == segments || resource == ink || resource == mixed;
  }
  u32 count() const { return !!segments + !!ink + !!mixed; }
  ClassifierResource* at(Context& ctx, u32 index) const {
    u32 left = index;
    for (ClassifierResource* resource : {segments, ink, mixed}) {
      if (resource && left-- == 0) return resource;
    }
    return ctx.fail(ErrorIndexOutOfRange, index);
  }
  /// The one that reads ink that is not written into boxes.
  ClassifierResource* forInk() const { return segments ? segments : ink; }
  bool operator==(const BoundResources&) const = default;
};

struct ResourceBinder {
  static constexpr u32 interfaceId = TypeId::ResourceBinder;
  static constexpr u32 MaxResources = 3;
  /// Replaces what was bound; each may be null.
  i32 (*bindResources)(Context&, Object*, ClassifierResource*, ClassifierResource*, ClassifierResource*);
  u32 (*boundResourceCount)(Context&, Object*);
  ClassifierResource* (*boundResource)(Context&, Object*, u32 index);
};

}  // namespace tavorine
