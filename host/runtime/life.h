// How long objects live. Shared objects (type 4 and below) are counted by handles and uses and end when neither is
// left; a plain object ends with its handle or when its owner releases it.
#pragma once

#include <unordered_map>

#include "tavorine/object_model.h"

namespace tavorine::runtime {

/// Objects that the runtime allocated. Others, built in place by their owner, are never ended here.
class LiveObjects {
 public:
  struct Entry {
    u32 handle = 0;
    u32 openings = 0;  ///< of the handle of a plain object; shared objects count theirs themselves
  };

  std::unordered_map<const Object*, Entry> entries;
  std::unordered_map<u32, Object*> handles;
  u32 lastHandle = 0;  ///< handles are numbered through, so that an old one is never taken for a new one
};

/// Zeroed storage with the method table set.
Object* allocateObject(Context&, const ClassRecord&);
/// Frees an object that was never initialised, or is already destroyed.
void freeObject(Context&, Object*);
void releaseObject(Context&, Object*);

/// Closes a handle and hands the object to the caller instead of ending it. Null when others hold it open.
Object* takeFromHandle(Context&, u32 handle);

extern const HandleTable handleTable;
extern const ObjectUseTracker useTracker;

}  // namespace tavorine::runtime
