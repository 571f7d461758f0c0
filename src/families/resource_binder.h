// Answered by recognizers that work with several classifier resources at once.
#pragma once

#include "families/classifier_resource.h"

namespace tavorine {

/// Interface 545.
struct ResourceBinder {
  static constexpr u32 interfaceId = TypeId::ResourceBinder;
  static constexpr u32 MaxResources = 3;
  /// Replaces what was bound; each may be null.
  i32 (*bindResources)(Context&, Object*, ClassifierResource*, ClassifierResource*, ClassifierResource*);
  u32 (*boundResourceCount)(Context&, Object*);
  ClassifierResource* (*boundResource)(Context&, Object*, u32 index);
};

}  // namespace tavorine
