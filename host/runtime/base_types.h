// The types that all others derive from: objects (3), objects held by counting (4) and iterators (8). They have nothing
// of their own to initialise or to let go.
#pragma once

#include "core/object/class_kit.h"

namespace tavorine::runtime {

inline constexpr u32 HostObjectId = 3;
extern const ClassRecord sharedObjectClass;

class IteratorClass final : public HostIterator {
 public:
  bool init(Context&) { return true; }
};

}  // namespace tavorine::runtime
