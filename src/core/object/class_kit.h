// Turns an ordinary class into what the host needs: tables of functions. A class writes down its type id, its `init`
// functions, its operations, and where it has them its method table, interfaces and properties; everything else is made
// here. Where a slot fits no member function, a lambda in the table casts the object itself.
//
//   class TaskRunner final : public Object {
//    public:
//     static constexpr u32 typeId = TypeId::TaskRunner;
//     bool init(Context& ctx, Progress callback, void* user);
//     ...
//   };
//
// What a class may declare:
//   bool init(Context&)                             default initialiser
//   bool init(Context&, const T& source)            copy
//   struct Parameters; init(Context&, const Parameters&)    from a block of exactly that size
//   struct Parameters; init(Context&, const Parameters*)    the same, null for no block
//   static constexpr u32 wrongBlockError            what a block of another size reports; ErrorNone: nothing
//   using Parameters = NoParameters; init(Context&, NoParameters)    from no block only
//   using Arguments = void(A, B); init(Context&, A, B)       from arguments
//   void destroy(Context&)                          what must happen before the members let go by themselves
//   static const Methods table                      the family's method table; `object` is objectMethods<T>()
//   static const InterfaceEntry interfaces[]        ends with {}
//   static const PropertyRecord properties[]        ends with {}; or its own findProperty
//   static const Statics statics                    functions of the class, without an object
//   static constexpr OwnExtension extension         values that the host keeps for the class
//   static u32 effectiveResourceType(Context&, Object*)      the last word of its class record
//
// An `init` either finishes or returns false; members that were set by then let go by themselves, and `destroy` is not
// called. A class with a component class as its parent calls the parent's `init` first.
#pragma once

#include <new>
#include <type_traits>

#include "core/object/held.h"
#include "tavorine/host_types.h"

namespace tavorine {

/// The parameters of a class that the host makes from an empty block.
struct NoParameters {};

// ---- functions for tables ----

namespace kit {

template <class Result, class... Arguments>
using TableFunction = Result (*)(Context&, Arguments...);

/// Booleans travel through tables as 1 or 0, new objects as pointers that the caller owns.
template <class To, class From>
constexpr To passResult(From&& value) {
  if constexpr (std::is_void_v<To>) {
    return;
  } else if constexpr (std::is_same_v<std::remove_cvref_t<From>, bool>) {
    return To(value ? 1 : 0);
  } else if constexpr (requires { value.give(); }) {
    return value.give();
  } else {
    return static_cast<To>(value);
  }
}

template <class T, class Self>
using SameConst = std::conditional_t<std::is_const_v<Self>, const T, T>;

template <class T, auto Member>
struct MemberSlot {
  template <class Result, class Self, class... Arguments>
  constexpr operator TableFunction<Result, Self*, Arguments...>() const {
    return [](Context& ctx, Self* self, Arguments... arguments) -> Result {
      auto* object = static_cast<SameConst<T, Self>*>(self);
      if constexpr (std::is_void_v<Result>) {
        (object->*Member)(ctx, static_cast<Arguments>(arguments)...);
      } else {
        return passResult<Result>((object->*Member)(ctx, static_cast<Arguments>(arguments)...));
      }
    };
  }
};

template <auto Function>
struct FunctionSlot {
  template <class Result, class... Arguments>
  constexpr operator TableFunction<Result, Arguments...>() const {
    return [](Context& ctx, Arguments... arguments) -> Result {
      if constexpr (std::is_void_v<Result>) {
        Function(ctx, static_cast<Arguments>(arguments)...);
      } else {
        return passResult<Result>(Function(ctx, static_cast<Arguments>(arguments)...));
      }
    };
  }
};

template <class Member>
struct ClassOfMember;
template <class T, class F>
struct ClassOfMember<F T::*> {
  using Type = T;
};

template <auto Member>
constexpr auto slotFor() {
  if constexpr (std::is_member_function_pointer_v<decltype(Member)>) {
    return MemberSlot<typename ClassOfMember<decltype(Member)>::Type, Member>{};
  } else {
    return FunctionSlot<Member>{};
  }
}

}  // namespace kit

/// The plain function that a table holds for a member function, or for a function of the class. It takes the form that
/// the table's slot asks for, and the compiler checks that it fits.
template <auto Member>
inline constexpr auto slot = kit::slotFor<Member>();

/// The same for a member function that a class inherits and that is called on the class itself.
template <class T, auto Member>
inline constexpr kit::MemberSlot<T, Member> slotOf{};

// ---- life ----

namespace kit {

/// Whether an object of class T begins with a host part. The host's own class for such a part does not contain itself.
template <class T, class Part>
inline constexpr bool beginsWith = std::is_base_of_v<Part, T>&& T::typeId != Part::typeId;

/// The host's part at the beginning of an object. The host initialises and destroys it.
template <class T>
using HostPart =
    std::conditional_t<beginsWith<T, HostRecognizerRoot>, HostRecognizerRoot,
                       std::conditional_t<beginsWith<T, HostIterator>, HostIterator,
                                          std::conditional_t<beginsWith<T, SharedObject>, SharedObject, Object>>>;

template <class T>
inline constexpr bool hasHostPart = !std::is_same_v<HostPart<T>, Object>;

template <class T>
void destroyHostPart(Context& ctx, Object* object) {
  if constexpr (hasHostPart<T>) {
    static_cast<const ObjectMethods*>(ctx.types->vtableOf(ctx, HostPart<T>::typeId))->destroy(ctx, object);
  }
}

/// Gives an object the values that its class names. What the host wrote into the storage stays: the constructor would
/// be free to forget it.
template <class T>
T* constructIn(Object* storage) {
  const HostPart<T> hostPart = *static_cast<const HostPart<T>*>(storage);
  T* object = new (static_cast<void*>(storage)) T();
  static_cast<HostPart<T>&>(*object) = hostPart;
  return object;
}

/// Lets the members go. The host's part outlives them.
template <class T>
void destruct(T& object) {
  const HostPart<T> hostPart = object;
  object.~T();
  new (static_cast<void*>(&object)) HostPart<T>(hostPart);
}

template <class T, class... Arguments>
bool construct(Context& ctx, Object* storage, Arguments&&... arguments) {
  T* object = constructIn<T>(storage);
  if constexpr (hasHostPart<T>) {
    const auto* table = static_cast<const InitialiserTable*>(ctx.types->initTableOf(ctx, HostPart<T>::typeId));
    if (!table->byDefault(ctx, object)) {
      object->~T();
      return false;
    }
  }
  if (object->init(ctx, std::forward<Arguments>(arguments)...)) return true;
  destruct(*object);
  destroyHostPart<T>(ctx, storage);
  return false;
}

template <class T>
void destroyObject(Context& ctx, Object* storage) {
  T* object = static_cast<T*>(storage);
  if constexpr (requires { object->destroy(ctx); }) object->destroy(ctx);
  destruct(*object);
  destroyHostPart<T>(ctx, storage);
}

}  // namespace kit

/// Gives an object the values it was constructed with, as before its `init`. What it held is let go.
template <class T>
void renew(T& object) {
  kit::destruct(object);
  kit::constructIn<T>(&object);
}

/// Slots 0 and 1 of a class's method table.
template <class T>
constexpr ObjectMethods objectMethods() {
  return {.destroy = &kit::destroyObject<T>,
          .getClass = [](Context& ctx, const Object*) { return ctx.classOf(T::typeId); }};
}

/// A new object of a component class. Empty: no memory, or `init` refused.
template <class T, class... Arguments>
Owned<T> create(Context& ctx, Arguments&&... arguments) {
  Object* storage = ctx.types->allocateObject(ctx, ctx.classOf(T::typeId));
  if (!storage) return {};
  if (kit::construct<T>(ctx, storage, std::forward<Arguments>(arguments)...)) return {ctx, static_cast<T*>(storage)};
  ctx.types->freeObject(ctx, storage);
  return {};
}

// ---- class records ----

struct InterfaceEntry {
  u32 id;
  const void* table;  ///< null: the class answers the interface without a table of its own
};

/// Values that the host keeps for a class, `static constexpr OwnExtension extension`. They do not pass to the classes
/// that derive from it.
struct OwnExtension {
  u32 typeId;
  const ClassExtension* values;
};

namespace kit {

template <class T>
inline constexpr ObjectMethods plainMethods = objectMethods<T>();

struct NoArguments {
  using Type = i32 (*)(Context&, Object*);
};

template <class T, class Signature>
struct ArgumentInitialiser;
template <class T, class... Arguments>
struct ArgumentInitialiser<T, void(Arguments...)> {
  using Type = i32 (*)(Context&, Object*, Arguments...);
  static constexpr Type function() {
    return [](Context& ctx, Object* object, Arguments... arguments) -> i32 {
      return construct<T>(ctx, object, static_cast<Arguments>(arguments)...);
    };
  }
};
template <class T>
struct ArgumentsOf : ArgumentInitialiser<T, typename T::Arguments> {};

/// Whether T has an `init` that takes these arguments.
template <class T, class... Arguments>
concept InitialisedBy = requires(T& object, Context& ctx, Arguments... arguments) {
  object.init(ctx, arguments...);
};

template <class T>
i32 initFromBlock(Context& ctx, Object* object, const void* block, u32 bytes) {
  using Parameters = typename T::Parameters;
  const auto* parameters = static_cast<const Parameters*>(block);
  constexpr bool optional = InitialisedBy<T, const Parameters*>;
  if constexpr (std::is_empty_v<Parameters>) {
    if (bytes == 0) return construct<T>(ctx, object, Parameters{});
    ctx.fail(ErrorBadInitArguments, block);
    return 0;
  }
  if constexpr (optional) {
    if (bytes == 0) return construct<T>(ctx, object, static_cast<const Parameters*>(nullptr));
  }
  if (!block || bytes != sizeof(Parameters)) {
    u32 error = ErrorBadInitArguments;
    if constexpr (requires { T::wrongBlockError; }) error = T::wrongBlockError;
    if (error != ErrorNone) ctx.fail(error, block);
    return 0;
  }
  if constexpr (optional) {
    return construct<T>(ctx, object, parameters);
  } else {
    return construct<T>(ctx, object, *parameters);
  }
}

template <class T>
constexpr auto initialisersOf() {
  constexpr bool takesArguments = requires {
    typename T::Arguments;
  };
  using WithArguments = typename std::conditional_t<takesArguments, ArgumentsOf<T>, NoArguments>::Type;
  Initialisers<WithArguments> table{};
  if constexpr (InitialisedBy<T>) {
    table.byDefault = [](Context& ctx, Object* object) -> i32 { return construct<T>(ctx, object); };
  }
  if constexpr (InitialisedBy<T, const T&>) {
    table.copy = [](Context& ctx, Object* object, const Object* source) -> i32 {
      return construct<T>(ctx, object, *static_cast<const T*>(source));
    };
  }
  if constexpr (requires { typename T::Parameters; }) {
    using Parameters = typename T::Parameters;
    if constexpr (InitialisedBy<T, const Parameters&> || InitialisedBy<T, const Parameters*>) {
      table.block = &initFromBlock<T>;
    }
  }
  if constexpr (takesArguments) table.arguments = ArgumentsOf<T>::function();
  return table;
}

template <class T>
inline constexpr auto initialisers = initialisersOf<T>();

template <class T>
const void* queryInterfaceOf(Context&, u32 id) {
  for (const InterfaceEntry* entry = T::interfaces; entry->id != 0; entry++) {
    if (entry->id == id) return entry->table ? entry->table : AnsweredWithoutTable;
  }
  return nullptr;
}

template <class T>
i32 findPropertyOf(Context& ctx, Object* object, u32 id, const PropertyRecord** record, void** target) {
  if constexpr (requires(T & t) { t.findProperty(ctx, id, record, target); }) {
    if (static_cast<T*>(object)->findProperty(ctx, id, record, target)) return 1;
  } else {
    for (const PropertyRecord* entry = T::properties; entry->size != 0; entry++) {
      if (entry->id != id) continue;
      *record = entry;
      *target = object;
      return 1;
    }
  }
  *record = nullptr;
  return 0;
}

/// Null for a class that neither declares interfaces nor inherits them.
template <class T>
constexpr auto interfaceQueryOf() -> const void* (*)(Context&, u32) {
  if constexpr (requires { T::interfaces; }) {
    return &queryInterfaceOf<T>;
  } else {
    return nullptr;
  }
}

template <class T>
constexpr auto propertyLookupOf() -> i32 (*)(Context&, Object*, u32, const PropertyRecord**, void**) {
  if constexpr (
      requires { T::properties; } || requires { &T::findProperty; }) {
    return &findPropertyOf<T>;
  } else {
    return nullptr;
  }
}

/// A family within a family begins its table with the outer one's, as `base`.
template <class Methods>
constexpr const ObjectMethods* objectPart(const Methods& methods) {
  if constexpr (requires { methods.object; }) {
    return &methods.object;
  } else {
    return objectPart(methods.base);
  }
}

template <class T>
constexpr const ObjectMethods* methodTableOf() {
  if constexpr (requires { T::table; }) {
    return objectPart(T::table);
  } else {
    return &plainMethods<T>;
  }
}

template <class T>
constexpr const void* staticTableOf() {
  if constexpr (requires { T::statics; }) {
    return &T::statics;
  } else {
    return nullptr;
  }
}

template <class T>
constexpr const ClassExtension* extensionOf() {
  if constexpr (requires { T::extension; }) {
    return T::extension.typeId == T::typeId ? T::extension.values : nullptr;
  } else {
    return nullptr;
  }
}

template <class T>
constexpr auto effectiveTypeOf() -> u32 (*)(Context&, Object*) {
  if constexpr (requires { &T::effectiveResourceType; }) {
    return &T::effectiveResourceType;
  } else {
    return nullptr;
  }
}

}  // namespace kit

template <class T>
inline constexpr ClassRecord classRecord = {
    .instanceSize = [] { return u32(sizeof(T)); },
    .methods = kit::methodTableOf<T>(),
    .initialisers = &kit::initialisers<T>,
    .queryInterface = kit::interfaceQueryOf<T>(),
    .findProperty = kit::propertyLookupOf<T>(),
    .effectiveResourceType = kit::effectiveTypeOf<T>(),
};

/// Flags of the extended descriptor form. A type without them is offered in the basic form.
inline constexpr u32 UsualFlags = 0x01000000;

/// What the host is told about a class.
template <class T>
constexpr ExtendedTypeDescriptor describe(TypeKind kind, i32 parentId, i32 compatibleId = -1, u32 flags = UsualFlags) {
  return {4,
          2,
          {kind, T::typeId, parentId, compatibleId, &classRecord<T>, kit::staticTableOf<T>(), kit::extensionOf<T>()},
          flags,
          0};
}

// ---- properties ----

namespace kit {

template <class F>
struct ValueOfGetter;
template <class T, class V>
struct ValueOfGetter<bool (T::*)(Context&, V*)> {
  using Type = V;
};
template <class T, class V>
struct ValueOfGetter<bool (T::*)(Context&, V*) const> {
  using Type = V;
};
template <class T, class V>
struct ValueOfGetter<bool (T::*)(Context&, const V*)> {
  using Type = V;
};

}  // namespace kit

/// A property read by `bool get(Context&, V* out)` and written by `bool set(Context&, const V* value)`, where a null
/// value restores the default. Either may be missing.
template <auto Get, auto Set>
constexpr PropertyRecord property(u32 id) {
  PropertyRecord record{.id = id, .size = 0, .get = nullptr, .set = nullptr, .zero = 0};
  if constexpr (!std::is_null_pointer_v<decltype(Get)>) {
    using T = typename kit::ClassOfMember<decltype(Get)>::Type;
    using Value = typename kit::ValueOfGetter<decltype(Get)>::Type;
    record.size = sizeof(Value);
    record.get = [](Context& ctx, void* target, void* out) -> i32 {
      return (static_cast<T*>(target)->*Get)(ctx, static_cast<Value*>(out));
    };
  }
  if constexpr (!std::is_null_pointer_v<decltype(Set)>) {
    using T = typename kit::ClassOfMember<decltype(Set)>::Type;
    using Value = typename kit::ValueOfGetter<decltype(Set)>::Type;
    record.size = sizeof(Value);
    record.set = [](Context& ctx, void* target, const void* in) -> i32 {
      return (static_cast<T*>(target)->*Set)(ctx, static_cast<const Value*>(in));
    };
  }
  return record;
}

}  // namespace tavorine
