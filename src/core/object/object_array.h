// Objects that belong to whoever holds the array. They lie side by side as plain pointers, as parameter blocks hand
// them on.
#pragma once

#include "core/object/stored_form.h"

namespace tavorine {

template <class T>
class ObjectArray {
 public:
  ~ObjectArray() { clear(); }

  u32 count() const { return objects_.count(); }
  T* operator[](u32 i) const { return objects_[i]; }
  T** data() { return objects_.data(); }

  /// Room to take `count` objects over without failing.
  [[nodiscard]] bool reserve(Context& ctx, u32 count) { return objects_.reserve(ctx, count); }
  /// Takes over the objects of a parameter block, and frees the array that they came in.
  void adoptReserved(Context& ctx, T* const* objects, u32 count) {
    ctx_ = &ctx;
    objects_.appendAllReserved({objects, count});
    ctx.environment->freeMemory(ctx, const_cast<T**>(objects));
  }
  void clear() {
    for (T* object : objects_) ctx_->types->releaseObject(*ctx_, object);
    objects_.clear();
  }

  /// Their number, then each with its header. The array grows with what is read, not with what the count claims.
  template <class Form>
  bool storedForm(Form& form, u32 familyId) {
    u32 total = count();
    if (!form.number(total)) return false;
    for (u32 i = 0; i < total; i++) {
      if constexpr (Form::reading) {
        Owned<T> object;
        if (!form.object(object, familyId) || !objects_.append(form.ctx, object.get())) return false;
        ctx_ = &form.ctx;
        static_cast<void>(object.give());
      } else if (!form.object(Lent{objects_[i]}, familyId)) {
        return false;
      }
    }
    return true;
  }

 private:
  /// What forms that write expect of a holder.
  struct Lent {
    T* object;
    T* get() const { return object; }
    T& operator*() const { return *object; }
    explicit operator bool() const { return object != nullptr; }
  };

  Array<T*> objects_;
  Context* ctx_ = nullptr;
};

}  // namespace tavorine
