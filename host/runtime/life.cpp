/*
 * Creates objects, counts who holds them and ends them. Two maps in the engine's `LiveObjects` are
 * shared by all of this: object to entry, and handle to object. Closing a handle or releasing a
 * use lowers a count, and `end` follows when nothing holds the object. `end` goes through `forget`
 * first, so an object the maps don't know is left alone. The two tables at the bottom offer these
 * functions to the component.
 */
#include "host/runtime/life.h"

#include <cstring>
#include <utility>

#include "host/runtime/state.h"

namespace tavorine::runtime {

namespace {

LiveObjects& objectsOf(Context& ctx) {
  return stateOf(ctx).objects;
}

/// Null for a plain object.
SharedObject* asShared(Context& ctx, Object* object) {
  return ctx.isInstanceOf(object, SharedObject::typeId) ? static_cast<SharedObject*>(object) : nullptr;
}

/// From here on the object is unknown: whatever its `destroy` does with its own counters ends it no second time.
bool forget(Context& ctx, Object* object) {
  LiveObjects& objects = objectsOf(ctx);
  const auto entry = objects.entries.find(object);
  if (entry == objects.entries.end()) return false;
  // Handles start at 1, so for an object without one this looks for 0 and erases nothing. It must
  // come before the next line, which invalidates `entry`.
  objects.handles.erase(entry->second.handle);
  objects.entries.erase(entry);
  return true;
}

void end(Context& ctx, Object* object) {
  if (!forget(ctx, object)) return;
  // Recognizers drop their pointers before the memory goes back, because a later object may get
  // the same address and would pass for the old target.
  for (RecognizerState* recognizer : stateOf(ctx).recognizers) recognizer->objectEnds(object);
  object->methodTable->destroy(ctx, object);
  ctx.environment->freeMemory(ctx, object);
}

void acquireUse(Context& ctx, Object* object) {
  if (SharedObject* shared = asShared(ctx, object)) shared->uses++;
}

void releaseUse(Context& ctx, Object* object) {
  SharedObject* shared = asShared(ctx, object);
  if (!shared || shared->uses == 0) return;
  if (--shared->uses == 0 && shared->handles == 0) end(ctx, object);
}

/// The object's one handle, made when it has none.
u32 openHandle(Context& ctx, Object* object) {
  LiveObjects& objects = objectsOf(ctx);
  const auto entry = objects.entries.find(object);
  if (entry == objects.entries.end()) {
    ctx.fail(ErrorInvalidArgument, object);
    return 0;
  }
  u32& handle = entry->second.handle;
  if (handle == 0) {
    // Numbers go up by one and skip 0 and whatever is still open after a wrap: with `lastHandle`
    // at 0xFFFFFFFF and handle 1 still open, the next one is 2.
    u32 next = objects.lastHandle + 1;
    while (next == 0 || objects.handles.contains(next)) next++;
    if (!orOutOfMemory([&] { return objects.handles.emplace(next, object).second; })) return 0;
    handle = objects.lastHandle = next;
  }
  SharedObject* shared = asShared(ctx, object);
  (shared ? shared->handles : entry->second.openings)++;
  return handle;
}

Object* objectOf(Context& ctx, u32 handle) {
  const auto& handles = objectsOf(ctx).handles;
  const auto found = handles.find(handle);
  if (found != handles.end()) return found->second;
  return handle == 0 ? nullptr : static_cast<Object*>(ctx.fail(ErrorInvalidArgument, handle));
}

/// Counts one opening less. True when it was the last one.
bool closeOpening(Context& ctx, Object* object) {
  SharedObject* shared = asShared(ctx, object);
  LiveObjects::Entry& entry = objectsOf(ctx).entries.at(object);
  if (--(shared ? shared->handles : entry.openings) != 0) return false;
  // The entry's handle returns to 0, so opening the object again gives it a new number and the old
  // one stays invalid.
  objectsOf(ctx).handles.erase(std::exchange(entry.handle, 0));
  return true;
}

void closeHandle(Context& ctx, u32 handle) {
  Object* object = objectOf(ctx, handle);
  if (!object || !closeOpening(ctx, object)) return;
  SharedObject* shared = asShared(ctx, object);
  // A shared object with two openings and one use survives both closings; the `releaseUse` that
  // then brings `uses` to 0 ends it.
  if (!shared || shared->uses == 0) end(ctx, object);
}

}  // namespace

Object* allocateObject(Context& ctx, const ClassRecord& record) {
  const u32 size = record.instanceSize();
  void* storage = ctx.environment->allocate(ctx, 1, size);
  if (!storage) return nullptr;
  // New blocks arrive filled with `newBlockFill`, not with zeros.
  std::memset(storage, 0, size);
  Object* object = static_cast<Object*>(storage);
  object->methodTable = record.methods;
  if (orOutOfMemory([&] { return objectsOf(ctx).entries.emplace(object, LiveObjects::Entry{}).second; })) return object;
  ctx.environment->freeMemory(ctx, storage);
  return nullptr;
}

void freeObject(Context& ctx, Object* object) {
  // Runs no `destroy` and tells no recognizer; the storage is merely forgotten and freed.
  if (object && forget(ctx, object)) ctx.environment->freeMemory(ctx, object);
}

void releaseObject(Context& ctx, Object* object) {
  if (!object) return;
  SharedObject* shared = asShared(ctx, object);
  // A shared object loses one use here, or ends if it has neither uses nor handles. With handles
  // alone it stays until they are closed.
  if (shared && shared->uses > 0) {
    releaseUse(ctx, object);
  } else if (!shared || shared->handles == 0) {
    end(ctx, object);
  }
}

Object* takeFromHandle(Context& ctx, u32 handle) {
  Object* object = objectOf(ctx, handle);
  if (!object) return nullptr;
  if (!asShared(ctx, object) && objectsOf(ctx).entries.at(object).openings > 1) {
    return ctx.fail(ErrorObjectInUse, object);
  }
  // Even when this was the last opening the object is not ended: from here on the caller must
  // release it.
  closeOpening(ctx, object);
  return object;
}

const HandleTable handleTable = {
    .handleOf = [](Context& ctx, Object* object, u32) { return openHandle(ctx, object); },
    .objectOf = &objectOf,
    .closeHandle = &closeHandle,
};

const ObjectUseTracker useTracker = {
    .acquireUse = &acquireUse,
    .releaseUse = &releaseUse,
    .isInUse = [](Context& ctx, Object* object) -> i32 {
      const SharedObject* shared = asShared(ctx, object);
      return shared && shared->uses > 0;
    },
    .retain =
        [](Context& ctx, Object* object) {
          acquireUse(ctx, object);
          return object;
        },
    .release = &releaseUse,
};

}  // namespace tavorine::runtime
