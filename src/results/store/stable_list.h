// A list whose elements stay where they are while it grows, so that others may keep pointers to them.
#pragma once

#include "core/array.h"

namespace tavorine {

template <class T>
class StableList {
 public:
  ~StableList() { clear(); }

  u32 count() const { return elements_.count(); }
  std::span<T* const> all() const { return elements_; }

  /// A new element, made from the arguments. Null: no memory.
  template <class... Arguments>
  T* insert(Context& ctx, u32 at, const Arguments&... arguments) {
    if (!elements_.reserve(ctx, u64(count()) + 1)) return nullptr;
    void* storage = ctx.environment->allocate(ctx, sizeof(T), 1);
    if (!storage) return nullptr;
    ctx_ = &ctx;
    T* element = new (storage) T(arguments...);
    elements_.insertReserved(at, element);
    return element;
  }
  template <class... Arguments>
  T* append(Context& ctx, const Arguments&... arguments) {
    return insert(ctx, count(), arguments...);
  }

  void clear() {
    for (T* element : elements_) {
      element->~T();
      ctx_->environment->freeMemory(*ctx_, element);
    }
    elements_.release();
  }

 private:
  Array<T*> elements_;
  Context* ctx_ = nullptr;
};

}  // namespace tavorine
