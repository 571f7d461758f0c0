// How one object holds another: `Owned` ends it, `Used` keeps it from ending, `Part` is built inside its owner. All let
// go by themselves, also when an initialiser gives up half way.
#pragma once

#include <cstring>
#include <type_traits>
#include <utility>

#include "tavorine/host_types.h"

namespace tavorine {

/// An object that belongs to whoever holds this. It is let go with `releaseObject`.
template <class T>
class Owned {
 public:
  Owned() = default;
  Owned(Context& ctx, T* object) : object_(object), ctx_(&ctx) {}
  Owned(Owned&& other) noexcept : object_(std::exchange(other.object_, nullptr)), ctx_(other.ctx_) {}
  /// From a holder of a class that is derived from T.
  template <class Derived>
  requires std::is_convertible_v<Derived*, T*> Owned(Owned<Derived>&& other)
  noexcept : object_(std::exchange(other.object_, nullptr)), ctx_(other.ctx_) {}
  Owned& operator=(Owned&& other) noexcept {
    if (this != &other) {
      reset();
      object_ = std::exchange(other.object_, nullptr);
      ctx_ = other.ctx_;
    }
    return *this;
  }
  ~Owned() { reset(); }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

  void reset() {
    if (T* object = std::exchange(object_, nullptr)) ctx_->types->releaseObject(*ctx_, object);
  }
  /// Hands the object on: the caller owns it now.
  [[nodiscard]] T* give() { return std::exchange(object_, nullptr); }

 private:
  template <class>
  friend class Owned;
  T* object_ = nullptr;
  Context* ctx_ = nullptr;
};

/// A mark on a shared object that belongs to somebody else: it cannot end as long as the mark stands.
template <class T>
class Used {
 public:
  Used() = default;
  Used(Context& ctx, T* object) : object_(object), ctx_(&ctx) {
    if (object) ctx.uses->acquireUse(ctx, object);
  }
  Used(Used&& other) noexcept : object_(std::exchange(other.object_, nullptr)), ctx_(other.ctx_) {}
  Used& operator=(Used&& other) noexcept {
    if (this != &other) {
      reset();
      object_ = std::exchange(other.object_, nullptr);
      ctx_ = other.ctx_;
    }
    return *this;
  }
  ~Used() { reset(); }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }

  void reset() {
    if (T* object = std::exchange(object_, nullptr)) ctx_->uses->releaseUse(*ctx_, object);
  }

 private:
  T* object_ = nullptr;
  Context* ctx_ = nullptr;
};

/// An object built in place inside its owner, through its class's tables: `list_.init(ctx, 1, elementClass)`.
template <class T>
class Part {
 public:
  Part() = default;
  Part(const Part&) = delete;
  ~Part() { reset(); }

  /// Without arguments the default initialiser runs, else the one that takes them.
  template <class... Arguments>
  bool init(Context& ctx, Arguments... arguments) {
    reset();
    std::memset(storage_, 0, sizeof storage_);
    get()->methodTable = static_cast<const ObjectMethods*>(ctx.types->vtableOf(ctx, T::typeId));
    const void* table = ctx.types->initTableOf(ctx, T::typeId);
    bool built;
    if constexpr (sizeof...(Arguments) == 0) {
      built = static_cast<const InitialiserTable*>(table)->byDefault(ctx, get()) != 0;
    } else if constexpr (requires { typename T::Initialise; }) {
      built = static_cast<const Initialisers<typename T::Initialise>*>(table)->arguments(ctx, get(), arguments...) != 0;
    } else {
      using Initialise = i32 (*)(Context&, Object*, Arguments...);
      built = static_cast<const Initialisers<Initialise>*>(table)->arguments(ctx, get(), arguments...) != 0;
    }
    ctx_ = built ? &ctx : nullptr;
    return built;
  }
  void reset() {
    if (Context* ctx = std::exchange(ctx_, nullptr)) get()->methodTable->destroy(*ctx, get());
  }

  T* get() { return reinterpret_cast<T*>(storage_); }
  const T* get() const { return reinterpret_cast<const T*>(storage_); }
  T* operator->() { return get(); }
  const T* operator->() const { return get(); }
  T& operator*() { return *get(); }
  explicit operator bool() const { return ctx_ != nullptr; }

 private:
  alignas(T) unsigned char storage_[sizeof(T)] = {};
  Context* ctx_ = nullptr;
};

/// A new object by type id, made with its default initialiser. Empty: refused or no memory.
template <class T = Object>
Owned<T> newObject(Context& ctx, u32 typeId) {
  return {ctx, static_cast<T*>(ctx.types->newObject(ctx, ctx.classOf(typeId)))};
}

/// The same, made with the initialiser that takes arguments.
template <class T, class... Arguments>
Owned<T> newObjectWith(Context& ctx, u32 typeId, Arguments... arguments) {
  Object* storage = ctx.types->allocateObject(ctx, ctx.classOf(typeId));
  if (!storage) return {};
  const auto* table = static_cast<const Initialisers<typename T::Initialise>*>(ctx.types->initTableOf(ctx, typeId));
  if (table->arguments(ctx, storage, arguments...)) return {ctx, static_cast<T*>(storage)};
  ctx.types->freeObject(ctx, storage);
  return {};
}

/// The table of an interface that the object's class answers, or null.
template <class Interface>
const Interface* interfaceOf(Context& ctx, const Object* object, u32 id = Interface::interfaceId) {
  const void* table = ctx.types->queryInterface(ctx, object->methodTable->getClass(ctx, object), id);
  return table == AnsweredWithoutTable ? nullptr : static_cast<const Interface*>(table);
}

}  // namespace tavorine
