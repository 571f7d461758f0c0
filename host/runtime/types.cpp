/*
 * Registers the classes that a component describes and answers questions about them. accept files
 * one descriptor at a time. After a batch, complete gets the number of classes from before it,
 * checks the parents and sets up the extensions' values; on failure dropFrom takes the whole batch
 * back. Lookups of interfaces and properties walk from a class up through its parents, so the
 * nearest one that answers wins. Two function tables at the end offer all this to callers.
 */
#include "host/runtime/types.h"

#include <cstring>

#include "core/object/class_kit.h"
#include "host/runtime/state.h"
#include "host/runtime/stream_reader.h"
#include "host/runtime/stream_writer.h"

namespace tavorine::runtime {

// ---- registration ----

bool TypeRegistry::isDerived(const Class* type, const Class* family) const {
  if (!family) return false;
  while (type && type != family) type = parentOf(*type);
  // A class counts as derived from itself. The walk ends at null when the family is not among the
  // parents.
  return type != nullptr;
}

bool TypeRegistry::accept(Context& ctx, const void* descriptor) {
  if (!descriptor) return ctx.fail(ErrorInvalidArgument);
  // A leading 4 marks an extended descriptor with an ordinary one inside; from here on only the
  // inner one is read.
  if (*static_cast<const u32*>(descriptor) == 4) {
    descriptor = &static_cast<const ExtendedTypeDescriptor*>(descriptor)->basic;
  }
  const u32 kind = *static_cast<const u32*>(descriptor);
  if (kind > KindConcrete) return ctx.fail(ErrorInvalidArgument, descriptor);
  BasicTypeDescriptor basic{};
  // An interface's descriptor is read only up to `statics`. The fields from there on stay zero, so
  // they cannot differ when the same interface is compared again below.
  std::memcpy(&basic, descriptor, kind == KindInterface ? offsetof(BasicTypeDescriptor, statics) : sizeof basic);
  // Property ids carry the type id in their upper half, so it never has more than 16 bits.
  if (basic.typeId > UINT16_MAX) return ctx.fail(ErrorInvalidArgument, basic.typeId);
  if (kind == KindConcrete && !basic.tables) return ctx.fail(ErrorInvalidArgument, basic.typeId);
  if (const Class* known = find(basic.typeId)) {
    // Registering the same descriptor twice succeeds and adds nothing; the same id with other
    // contents is refused.
    if (std::memcmp(&known->descriptor, &basic, sizeof basic) == 0) return true;
    return ctx.fail(ErrorInvalidArgument, basic.typeId);
  }
  return orOutOfMemory([&] {
    if (basic.typeId >= byId_.size()) byId_.resize(basic.typeId + 1);
    // `byId_` points into `classes_`, so an entry must keep its address while further classes are
    // added.
    byId_[basic.typeId] = &classes_.emplace_back(Class{basic});
    return true;
  });
}

bool TypeRegistry::hasKnownParents(const Class& type) const {
  size_t steps = 0;
  const Class* last = &type;
  while (const Class* parent = parentOf(*last)) {
    // Without repetition a chain among n classes has at most n - 1 steps, so more than n means
    // that the parents lead in a circle. With 3 classes the fourth step gives up.
    if (++steps > classes_.size()) return false;  // a ring
    last = parent;
  }
  // The alphabets work without their parent, which comes with the component.
  return last->descriptor.parentId == -1 || last->descriptor.parentId == EngineServicesId;
}

bool TypeRegistry::complete(Context& ctx, size_t before) {
  // Parents are checked only when the batch is in, so a class may be registered before its parent.
  for (size_t i = before; i < classes_.size(); i++) {
    if (hasKnownParents(classes_[i])) continue;
    // Copied, because dropFrom destroys the entry that holds the id.
    const u32 typeId = classes_[i].descriptor.typeId;
    dropFrom(ctx, before);
    return ctx.fail(ErrorInvalidArgument, typeId);
  }
  // Extensions are started in the order of registration, and only when every parent check has
  // passed. Each gets a zeroed record.
  for (size_t i = before; i < classes_.size(); i++) {
    const ClassExtension* extension = classes_[i].descriptor.extension;
    if (!extension) continue;
    void* values = ctx.environment->allocate(ctx, 1, extension->recordSize);
    if (values) std::memset(values, 0, extension->recordSize);
    if (!values || !extension->init(ctx, values)) {
      // The class does not hold these values yet, so dropFrom would not free them. It also skips
      // `fini` for this class, whose `init` has not succeeded.
      ctx.environment->freeMemory(ctx, values);
      dropFrom(ctx, before);
      return false;
    }
    classes_[i].values = values;
  }
  return true;
}

void TypeRegistry::dropFrom(Context& ctx, size_t before) {
  // Goes from the newest class backwards, so extensions end in the reverse order of their start. A
  // class without values never had its extension started and gets no `fini`. The pointer in
  // `byId_` is cleared before its entry goes away.
  while (classes_.size() > before) {
    Class& type = classes_.back();
    if (type.values && type.descriptor.extension->fini) type.descriptor.extension->fini(ctx, type.values);
    ctx.environment->freeMemory(ctx, type.values);
    byId_[type.descriptor.typeId] = nullptr;
    classes_.pop_back();
  }
}

namespace {

TypeRegistry& typesOf(Context& ctx) {
  return stateOf(ctx).types;
}
const ClassRecord* recordOf(const Class* type) {
  return type ? type->record() : nullptr;
}
Class* classOfObject(Context& ctx, const Object* object) {
  return object->methodTable->getClass(ctx, object);
}

// ---- looking up ----

const void* staticTableOf(Context& ctx, u32 typeId) {
  const Class* type = typesOf(ctx).find(typeId);
  if (!type) return nullptr;
  // A static type has its function table in `tables`, other kinds in `statics`. For an interface
  // that is null, since accept does not read the field.
  return type->descriptor.kind == KindStatic ? type->descriptor.tables : type->descriptor.statics;
}

const void* queryInterface(Context& ctx, Class* type, u32 interfaceId) {
  for (; type; type = typesOf(ctx).parentOf(*type)) {
    const ClassRecord* record = type->record();
    if (!record || !record->queryInterface) continue;
    // A null answer is not final: the question then goes to the parent class.
    if (const void* answer = record->queryInterface(ctx, interfaceId)) return answer;
  }
  return nullptr;
}

// ---- making objects ----

Object* allocate(Context& ctx, Class* type) {
  // Only concrete types can be made. accept lets none of them in without tables, which is why the
  // record is used unchecked.
  if (!type || type->descriptor.kind != KindConcrete) return ctx.fail(ErrorInvalidOperation, type);
  return allocateObject(ctx, *type->record());
}

/// Allocates an object and runs one initialiser on it.
template <class Initialise>
Object* make(Context& ctx, Class* type, Initialise initialise) {
  Object* object = allocate(ctx, type);
  if (!object) return nullptr;
  const auto* table = static_cast<const InitialiserTable*>(type->record()->initialisers);
  // A class without initialisers is given an empty table, so the callbacks need to test only
  // single entries. An object whose initialiser fails is freed here and never reaches the caller.
  if (initialise(table ? *table : InitialiserTable{}, object)) return object;
  freeObject(ctx, object);
  return nullptr;
}

Object* newObject(Context& ctx, Class* type) {
  return make(ctx, type, [&](const InitialiserTable& table, Object* object) -> bool {
    // The default initialiser has precedence. A class that has only the block initialiser gets a
    // null block of 0 bytes.
    if (table.byDefault) return table.byDefault(ctx, object) != 0;
    if (table.block) return table.block(ctx, object, nullptr, 0) != 0;
    return ctx.fail(ErrorInvalidOperation, type);
  });
}

Object* newObjectFromBlock(Context& ctx, Class* type, const void* block, u32 bytes) {
  return make(ctx, type, [&](const InitialiserTable& table, Object* object) -> bool {
    if (!table.block) return ctx.fail(ErrorInvalidOperation, type);
    return table.block(ctx, object, block, bytes) != 0;
  });
}

// ---- properties and copies ----

i32 isInstanceOf(Context& ctx, const Object* object, Class* family) {
  return object && typesOf(ctx).isDerived(classOfObject(ctx, object), family);
}

i32 findProperty(Context& ctx, Object* object, u32 id, const PropertyRecord** record, void** target) {
  for (Class* type = classOfObject(ctx, object); type; type = typesOf(ctx).parentOf(*type)) {
    const ClassRecord* tables = type->record();
    // The nearest class wins, so a derived class can answer for an id that its parent also knows.
    // On a miss only `record` is cleared; `target` must not be used then.
    if (tables && tables->findProperty && tables->findProperty(ctx, object, id, record, target)) return 1;
  }
  *record = nullptr;
  return 0;
}

bool getObjectProperty(Context& ctx, Object* object, u32 id, void* value, u32 bytes) {
  const PropertyRecord* record;
  void* target;
  if (!object || !value) return ctx.fail(ErrorInvalidArgument, id);
  if (!findProperty(ctx, object, id, &record, &target)) return ctx.fail(ErrorArgumentMismatch, id);
  if (!record->get) return ctx.fail(ErrorInvalidOperation, id);
  // The size has to match exactly, because `get` is not told how much room `value` has.
  if (bytes != record->size) return ctx.fail(ErrorInvalidArgument, id);
  return record->get(ctx, target, value) != 0;
}

bool setObjectProperty(Context& ctx, Object* object, u32 id, const void* value, u32 bytes) {
  const PropertyRecord* record;
  void* target;
  if (!object) return ctx.fail(ErrorInvalidArgument, id);
  if (!findProperty(ctx, object, id, &record, &target)) return ctx.fail(ErrorArgumentMismatch, id);
  if (!record->set) return ctx.fail(ErrorInvalidOperation, id);
  // A null value goes on to the setter whatever the byte count; only an actual value must have the
  // property's size.
  if (value && bytes != record->size) return ctx.fail(ErrorInvalidArgument, id);
  if (!record->set(ctx, target, value)) return false;
  // Reached only after a successful set, so a refused value does not mark the object as changed.
  markChanged(ctx, object);
  return true;
}

/// Through a stored form in memory, for classes that can be saved but not copied.
Object* copyByStoring(Context& ctx, Object* source) {
  std::vector<u8> bytes;
  return saveObject(ctx, source, 0, bytes) ? loadObject(ctx, bytes, false) : nullptr;
}

Object* createInnerObject(Context& ctx, Object* source, void*, uintptr_t) {
  if (!source) return ctx.fail(ErrorInvalidArgument);
  Class* type = classOfObject(ctx, source);
  const ClassRecord* record = recordOf(type);
  const auto* table = record ? static_cast<const InitialiserTable*>(record->initialisers) : nullptr;
  // A copy initialiser is preferred. Without one a persistable object is saved and loaded again,
  // and any other is refused.
  if (table && table->copy) {
    return make(ctx, type, [&](const InitialiserTable&, Object* copy) { return table->copy(ctx, copy, source); });
  }
  if (interfaceOf<Persistable>(ctx, source)) return copyByStoring(ctx, source);
  return ctx.fail(ErrorInvalidOperation, source);
}

}  // namespace

// Lookups by id go through find. For an unknown id the answer is null and no error is set, as
// recordOf and queryInterface both accept a null class.
const TypeRuntime typeRuntime = {
    .classOf = [](Context& ctx, u32 typeId) { return typesOf(ctx).find(typeId); },
    .hostCapabilities = [](Context& ctx, u32) -> const HostCapabilities* { return &stateOf(ctx).capabilities; },
    .initTableOf = [](Context& ctx, u32 typeId) -> const void* {
      const ClassRecord* record = recordOf(typesOf(ctx).find(typeId));
      return record ? record->initialisers : nullptr;
    },
    .vtableOf = [](Context& ctx, u32 typeId) -> const void* {
      const ClassRecord* record = recordOf(typesOf(ctx).find(typeId));
      return record ? record->methods : nullptr;
    },
    .staticTableOf = &staticTableOf,
    .interfaceOfType = [](Context& ctx, u32 typeId,
                          u32 interfaceId) { return queryInterface(ctx, typesOf(ctx).find(typeId), interfaceId); },
    .descriptorOfClass = [](Context&, Class* type) -> const BasicTypeDescriptor* {
      return type ? &type->descriptor : nullptr;
    },
    .classInfoOf = [](Context&, Class* type) { return recordOf(type); },
    .queryInterface = &queryInterface,
    .parentClassOf = [](Context& ctx, Class* type) { return type ? typesOf(ctx).parentOf(*type) : nullptr; },
    .allocateObject = &allocate,
    .freeObject = &freeObject,
    .newObject = &newObject,
    .releaseObject = &releaseObject,
    .newObjectFromBlock = &newObjectFromBlock,
};

const ObjectQueries objectQueries = {
    .isInstanceOf = &isInstanceOf,
    .getObjectProperty = slot<&getObjectProperty>,
    .setObjectProperty = slot<&setObjectProperty>,
    .createInnerObject = &createInnerObject,
    .findProperty = &findProperty,
};

}  // namespace tavorine::runtime
