// The context: the first argument of every function. It leads to the host's services, which are plain tables of
// functions, and offers the few calls that everybody needs as members.
//
// In all tables a result that is "done or not" is an i32 that is 1 or 0. A function that fails has reported one error,
// except after a failed allocation, which is silent.
#pragma once

#include <type_traits>

#include "tavorine/errors.h"
#include "tavorine/types.h"

namespace tavorine {

struct Context;
struct Object;
struct ClassRecord;
struct BasicTypeDescriptor;
struct PropertyRecord;

/// The host's handle of a registered class, valid as long as the engine.
struct Class;

/// What an interface query gives when the class answers the interface without a table of its own.
inline const void* const AnsweredWithoutTable = reinterpret_cast<const void*>(uintptr_t{1});

struct HostEnvironment {
  /// 16-byte aligned, contents undefined; a count of 0 gives a block all the same. Null: no memory.
  void* (*allocate)(Context&, size_t elementSize, size_t count);
  /// A null block asks for a new one. On failure the old block stays valid and unchanged.
  void* (*reallocate)(Context&, void* block, size_t elementSize, size_t count);
  void (*freeMemory)(Context&, void* block);
  void* (*copyElements)(Context&, void* to, const void* from, size_t elementSize, size_t count);
  void* (*moveElements)(Context&, void* to, const void* from, size_t elementSize, size_t count);
  void* (*fillElements)(Context&, void* to, u8 value, size_t elementSize, size_t count);
  void (*swapElements)(Context&, void* a, void* b, size_t elementSize, size_t count);
  i32 (*checkReadableBuffer)(Context&, const void* pointer, size_t bytes);
  i32 (*checkWritableBuffer)(Context&, void* pointer, size_t bytes);
  i32 (*compareAndSwap64)(Context&, u64* address, u32 oldLow, u32 oldHigh, u32 newLow, u32 newHigh);
  u64 (*currentTime)(Context&);  ///< microseconds, never falling
  void (*clearError)(Context&);
  void (*reportError)(Context&, u32 code, uintptr_t argument);
  u32 (*lastError)(Context&);
};

/// Words 4 to 6 each lead to an object whose first word is a function that tells which descriptor form the host reads.
struct HostCapabilities {
  struct Probe {
    i32 (*descriptorForm)(Context&);
  };
  uintptr_t flags;
  uintptr_t words[3];
  const Probe* probes[3];
};

struct TypeRuntime {
  void* unused[2];
  Class* (*classOf)(Context&, u32 typeId);  ///< null for an unknown id, nothing reported: ids come from streams
  const HostCapabilities* (*hostCapabilities)(Context&, u32 one);
  const void* (*initTableOf)(Context&, u32 typeId);
  const void* (*vtableOf)(Context&, u32 typeId);
  const void* (*staticTableOf)(Context&, u32 typeId);
  const void* (*interfaceOfType)(Context&, u32 typeId, u32 interfaceId);
  const BasicTypeDescriptor* (*descriptorOfClass)(Context&, Class*);
  const ClassRecord* (*classInfoOf)(Context&, Class*);
  /// Asks the class, then each parent; the first answer wins.
  const void* (*queryInterface)(Context&, Class*, u32 interfaceId);
  Class* (*parentClassOf)(Context&, Class*);
  void* unusedToo[3];
  Object* (*allocateObject)(Context&, Class*);  ///< zeroed, method table set, not initialised
  void (*freeObject)(Context&, Object*);        ///< frees without destroying
  /// A type without a default initialiser gets the one for blocks, with null and 0.
  Object* (*newObject)(Context&, Class*);
  void (*releaseObject)(Context&, Object*);
  Object* (*newObjectFromBlock)(Context&, Class*, const void* block, u32 bytes);
};
static_assert(offsetof(TypeRuntime, classOf) == 2 * sizeof(void*));
static_assert(offsetof(TypeRuntime, allocateObject) == 15 * sizeof(void*));

struct ObjectQueries {
  i32 (*isInstanceOf)(Context&, const Object*, Class*);
  i32 (*getObjectProperty)(Context&, Object*, u32 id, void* value, u32 bytes);
  i32 (*setObjectProperty)(Context&, Object*, u32 id, const void* value, u32 bytes);
  Object* (*createInnerObject)(Context&, Object* source, void* owner, uintptr_t ignored);
  i32 (*findProperty)(Context&, Object*, u32 id, const PropertyRecord**, void** target);
};

struct HandleTable {
  u32 (*handleOf)(Context&, Object*, u32 one);
  Object* (*objectOf)(Context&, u32 handle);
  void (*closeHandle)(Context&, u32 handle);
};

struct ObjectUseTracker {
  void (*acquireUse)(Context&, Object*);
  void (*releaseUse)(Context&, Object*);
  i32 (*isInUse)(Context&, Object*);
  void* unused[3];
  Object* (*retain)(Context&, Object*);
  void* unusedToo;
  void (*release)(Context&, Object*);
};
static_assert(offsetof(ObjectUseTracker, release) == 8 * sizeof(void*));

struct HostMath {
  f64 (*hostExp)(f64);
  f64 (*hostLog)(f64);
  f64 (*hostSqrt)(f64);
  f64 (*hostPow)(f64, f64);
  f64 (*fmod)(f64, f64);
  f64 (*hostAtan2)(f64 y, f64 x);
};

struct Context {
  const HostEnvironment* environment;
  const TypeRuntime* types;
  const ObjectQueries* queries;
  const HandleTable* handles;
  const ObjectUseTracker* uses;
  uintptr_t engineVersion;
  void* engine;
  uintptr_t reserved[2];
  const HostMath* maths;

  /// Reports an error and gives the failure value: `return ctx.fail(ErrorNotReady, argument);`
  Failure fail(u32 code, uintptr_t argument = 0) {
    environment->reportError(*this, code, argument);
    return {};
  }
  Failure fail(u32 code, const void* argument) { return fail(code, reinterpret_cast<uintptr_t>(argument)); }

  Class* classOf(u32 typeId) { return types->classOf(*this, typeId); }
  bool isInstanceOf(const Object* object, u32 typeId) {
    return object && queries->isInstanceOf(*this, object, classOf(typeId)) != 0;
  }
  bool isReadable(const void* pointer, u64 bytes) {
    return bytes <= SIZE_MAX && environment->checkReadableBuffer(*this, pointer, size_t(bytes)) != 0;
  }
  bool isWritable(void* pointer, u64 bytes) {
    return bytes <= SIZE_MAX && environment->checkWritableBuffer(*this, pointer, size_t(bytes)) != 0;
  }
};

}  // namespace tavorine
