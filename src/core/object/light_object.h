// Objects that the host never sees: a small class record of their own in the first word, made and ended by the
// component. A light class writes `init(Context&, InitCursor&)` and its members let go by themselves.
#pragma once

#include <new>

#include "tavorine/context.h"

namespace tavorine {

struct LightObject;

/// The creation parameters that an `init` has not read yet.
struct InitCursor {
  const u8* next;
  const u8* end;
};

struct LightClassRecord {
  u32 instanceSize;
  const LightClassRecord* parent;
  i32 (*init)(Context&, LightObject*, InitCursor*);
  void (*fini)(Context&, LightObject*);                        ///< releases what the object owns, never the object
  u32 (*extraSize)(Context&, const LightObject*);              ///< bytes owned beside the instance
  const void* (*query)(Context&, const LightObject*, u32 id);  ///< only below `LightQueryObject`
};

struct LightObject {
  const LightClassRecord* lightClass;
  static const LightClassRecord record;
};

struct LightQueryObject : LightObject {
  static const LightClassRecord record;
};

i32 initLightObject(Context&, LightObject*, InitCursor*);
void finiLightObject(Context&, LightObject*);
u32 lightObjectExtraSize(Context&, const LightObject*);

bool lightObjectInitV(Context&, LightObject* storage, const LightClassRecord&, InitCursor*);
bool lightObjectInit(Context&, LightObject* storage, const LightClassRecord&, const void* parameters, u32 length);
LightObject* newLightObjectV(Context&, const LightClassRecord&, InitCursor*);
LightObject* newLightObject(Context&, const LightClassRecord&, const void* parameters, u32 length);
void deleteLightObject(Context&, LightObject*);
u32 lightObjectMemorySize(Context&, const LightObject*);
bool isLightInstanceOf(const LightObject*, const LightClassRecord&);

/// The record of a class T with `bool init(Context&, InitCursor&)`, and where it has them `u32 extraSize() const` and
/// `const void* query(u32 id) const`.
template <class T>
constexpr LightClassRecord lightRecord(const LightClassRecord& parent) {
  LightClassRecord record{};
  record.instanceSize = sizeof(T);
  record.parent = &parent;
  record.init = [](Context& ctx, LightObject* storage, InitCursor* cursor) -> i32 {
    const LightClassRecord* lightClass = storage->lightClass;
    T* object = new (static_cast<void*>(storage)) T;
    object->lightClass = lightClass;
    if (object->init(ctx, *cursor)) return 1;
    object->~T();
    return 0;
  };
  record.fini = [](Context&, LightObject* object) { static_cast<T*>(object)->~T(); };
  if constexpr (requires(const T& t) { t.extraSize(); }) {
    record.extraSize = [](Context&, const LightObject* object) { return static_cast<const T*>(object)->extraSize(); };
  } else {
    record.extraSize = &lightObjectExtraSize;
  }
  if constexpr (requires(const T& t) { t.query(u32{}); }) {
    record.query = [](Context&, const LightObject* object, u32 id) { return static_cast<const T*>(object)->query(id); };
  }
  return record;
}

/// A light object built inside its owner.
template <class T>
class LightPart {
 public:
  LightPart() = default;
  LightPart(const LightPart&) = delete;
  ~LightPart() { reset(); }
  bool init(Context& ctx, const void* parameters = nullptr, u32 length = 0) {
    reset();
    if (lightObjectInit(ctx, get(), T::record, parameters, length)) ctx_ = &ctx;
    return ctx_ != nullptr;
  }
  void reset() {
    if (ctx_) T::record.fini(*ctx_, get());
    ctx_ = nullptr;
  }
  T* get() { return reinterpret_cast<T*>(storage_); }
  T* operator->() { return get(); }
  T& operator*() { return *get(); }
  explicit operator bool() const { return ctx_ != nullptr; }

 private:
  alignas(T) unsigned char storage_[sizeof(T)];
  Context* ctx_ = nullptr;  ///< null: there is no object
};

}  // namespace tavorine
