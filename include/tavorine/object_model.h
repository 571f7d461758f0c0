// How objects and classes look from outside: an object begins with its method table, a class is a record of tables,
// and a descriptor tells the host about one type.
#pragma once

#include "tavorine/context.h"
#include "tavorine/type_ids.h"

namespace tavorine {

/// Slots 0 and 1 of every method table; a family's operations follow.
struct ObjectMethods {
  void (*destroy)(Context&, Object*);
  Class* (*getClass)(Context&, const Object*);
};

struct Object {
  const ObjectMethods* methodTable;
};

struct PropertyRecord {
  u32 id;
  u32 size;
  i32 (*get)(Context&, void* target, void* out);
  i32 (*set)(Context&, void* target, const void* in);  ///< null restores the default
  uintptr_t zero;
};

/// The fourth initialiser takes arguments of the type's own.
template <class WithArguments>
struct Initialisers {
  i32 (*byDefault)(Context&, Object*);
  i32 (*copy)(Context&, Object*, const Object* source);
  i32 (*block)(Context&, Object*, const void* block, u32 bytes);
  WithArguments arguments;
};
using InitialiserTable = Initialisers<i32 (*)(Context&, Object*)>;

struct ClassRecord {
  u32 (*instanceSize)();
  const ObjectMethods* methods;
  const void* initialisers;  ///< an Initialisers table
  const void* (*queryInterface)(Context&, u32 interfaceId);
  i32 (*findProperty)(Context&, Object*, u32 id, const PropertyRecord**, void** target);
  u32 (*effectiveResourceType)(Context&, Object*);  ///< only model bundles have it
};

/// Per-class values that the host keeps for a family; only two families have them.
struct ClassExtension {
  struct Capacity {
    u32 capacity, used;
  };
  struct Access {
    const void* unused[2];
    Capacity* (*capacityOf)(void* record);
  };
  u32 recordSize;
  i32 (*init)(Context&, void* record);
  void (*fini)(Context&, void* record);
  const PropertyRecord* (*property)(u32 index);
  const Access* access;
};

enum TypeKind : u32 { KindInterface = 0, KindStatic = 1, KindAbstract = 2, KindConcrete = 3 };

struct BasicTypeDescriptor {
  u32 kind;
  u32 typeId;
  i32 parentId;         ///< -1: none
  i32 compatibleId;     ///< a type whose role this one also takes, or -1
  const void* tables;   ///< ClassRecord; the static table of a static-only type; the public table of an interface
  const void* statics;  ///< an interface's descriptor ends before this
  const ClassExtension* extension;
};

/// The form with flags. Its basic part lies 8 bytes in on both word sizes.
struct ExtendedTypeDescriptor {
  u32 form;    ///< 4
  u32 header;  ///< 2
  BasicTypeDescriptor basic;
  u32 flags;
  u32 zero;
};
static_assert(offsetof(ExtendedTypeDescriptor, basic) == 8);
static_assert(sizeof(void*) != 4 || sizeof(ExtendedTypeDescriptor) == 44);

/// The host's entry table, one for the process. The public entries find their engine through it.
struct HostEntryTable {
  uintptr_t reserved0[2];
  uintptr_t engineVersion;
  uintptr_t reserved1[4];
  Context* (*contextOfEngine)(u32 engineHandle, u32 zero);  ///< null for an unknown handle
};

struct DependencyBlock {
  const char* hostName;
  u32 requiredVersion;
  uintptr_t zero;
  ExtendedTypeDescriptor services;  ///< type 41
  ExtendedTypeDescriptor maths;     ///< type 12
};

using AcceptType = i32 (*)(Context&, const void* descriptor, void* user);

/// The one symbol that the library exports.
struct ComponentRecord {
  u32 magic;
  const char* name;
  u32 version;
  u32 secondVersion;
  i32 (*registerTypes)(Context&, AcceptType accept, void* user);
  const DependencyBlock* dependency;
  i32 (*initialise)(const HostEntryTable*);
  uintptr_t reserved[2];
};
static_assert(sizeof(void*) != 4 || sizeof(ComponentRecord) == 36);

inline constexpr u32 ComponentMagic = 0xB3C762DE;
inline constexpr u32 EngineVersion = 0x04090008;

/// An object that is held by counting: it ends when neither handles nor uses are left.
struct SharedObject : Object {
  static constexpr u32 typeId = 4;
  u32 handles;
  u32 uses;
  bool isHeldElsewhere() const { return handles != 0 || uses > 1; }
};

}  // namespace tavorine
