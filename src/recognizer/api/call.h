// What every function for a host's user begins with: handles become objects, and whatever does not fit is refused
// before anything changes. Each check reports what is wrong and answers false or null.
//
//   u32 resultOpenIterator(u32 engine, u32 handle) {
//     const Call<IterableResult> result(engine, handle);
//     return result ? handOut(result.ctx(), result->openResultIterator(result.ctx())) : 0;
//   }
#pragma once

#include "core/host_entry.h"
#include "core/object/class_kit.h"
#include "tavorine/api.h"

namespace tavorine {

/// An object that a user names, of type T or of any.
template <class T = Object>
class Call {
 public:
  /// An unknown engine or object is not reported.
  Call(u32 engineHandle, u32 objectHandle) : ctx_(contextOfEngine(engineHandle)) {
    Object* object = ctx_ ? ctx_->handles->objectOf(*ctx_, objectHandle) : nullptr;
    if constexpr (!std::is_same_v<T, Object>) {
      if (object && !ctx_->isInstanceOf(object, T::typeId)) object = ctx_->fail(ErrorInvalidOperation, object);
    }
    object_ = static_cast<T*>(object);
  }

  explicit operator bool() const { return object_ != nullptr; }
  Context& ctx() const { return *ctx_; }
  T* get() const { return object_; }
  T* operator->() const { return object_; }

  /// What the object's class offers under an interface of its own; null for a call that found nothing.
  template <class Interface>
  const Interface* operations() const {
    const auto* table = object_ ? interfaceOf<Interface>(ctx(), object_) : nullptr;
    return table || !object_ ? table : ctx().fail(ErrorInvalidOperation, object_);
  }
  /// Nobody uses the object, so that it may be changed.
  bool isFree() const { return !ctx().uses->isInUse(ctx(), object_) || ctx().fail(ErrorObjectInUse, object_); }
  /// The iterator stands on something.
  bool isBeforeEnd() const {
    return !methodsOf<HostIterator>(*object_).isAtEnd(ctx(), object_) || ctx().fail(ErrorIteratorAtEnd, object_);
  }

 private:
  Context* ctx_;
  T* object_;
};

// ---- arguments ----

/// 0 stands for the default encoding. A handle that names nothing is not reported.
HostTextEncoding* encodingOf(Context&, u32 handle);

/// Whether a text and the record that names it can be read.
bool isReadableText(Context&, const CallerText*);
/// The same for the record of a buffer that will be written. Whoever writes there checks the room that it names.
template <class Buffer>
bool isWritableRecord(Context& ctx, Buffer* record) {
  return ctx.isWritable(record, sizeof *record) || ctx.fail(ErrorBadBuffer, record);
}

/// Appends a readable text in UTF-8. There must be some.
bool readText(Context&, const CallerText&, const TextCodec*, TextBuffer& utf8);

// ---- answers ----

/// A new object becomes the user's, who closes the handle.
template <class T>
u32 handOut(Context& ctx, Owned<T> object) {
  const u32 handle = object ? ctx.handles->handleOf(ctx, object.get(), 1) : 0;
  if (handle) (void)object.give();
  return handle;
}
/// An object that stays its owner's gets a handle as well.
inline u32 lend(Context& ctx, Object* object) {
  return object ? ctx.handles->handleOf(ctx, object, 1) : 0;
}

// ---- iterators ----

template <class T>
i32 isIteratorAtEnd(u32 engine, u32 handle) {
  const Call<T> iterator(engine, handle);
  return iterator ? methodsOf<HostIterator>(*iterator.get()).isAtEnd(iterator.ctx(), iterator.get()) : -1;
}

template <class T>
i32 moveIterator(u32 engine, u32 handle) {
  const Call<T> iterator(engine, handle);
  return iterator && iterator.isBeforeEnd() &&
         methodsOf<HostIterator>(*iterator.get()).next(iterator.ctx(), iterator.get());
}

/// A number that belongs to what the iterator stands on.
template <auto Number>
auto numberAt(u32 engine, u32 handle) {
  const Call<typename kit::ClassOfMember<decltype(Number)>::Type> iterator(engine, handle);
  using Result = decltype((iterator.get()->*Number)(iterator.ctx()));
  return iterator && iterator.isBeforeEnd() ? (iterator.get()->*Number)(iterator.ctx()) : Result(-1);
}

/// Opens another iterator over what this one stands on.
template <auto Open>
u32 openAt(u32 engine, u32 handle) {
  const Call<typename kit::ClassOfMember<decltype(Open)>::Type> iterator(engine, handle);
  return iterator && iterator.isBeforeEnd() ? handOut(iterator.ctx(), (iterator.get()->*Open)(iterator.ctx())) : 0;
}

}  // namespace tavorine
