/*
 * Creates, ends and measures objects through the function pointers of a class record, whose
 * address in the object serves as its type. Creation stores that address first and then hands the
 * record's `init` a cursor over the parameter bytes; deletion runs `fini` before the memory goes
 * back to the environment. The inheritance test compares record addresses up the chain of parents.
 */
#include "core/object/light_object.h"

namespace tavorine {

constinit const LightClassRecord LightObject::record = {
    sizeof(LightObject), nullptr, &initLightObject, &finiLightObject, &lightObjectExtraSize, nullptr};
// With `init` and `fini` null, this record cannot make or end an object; it is a link in the
// parent chain that `isLightInstanceOf` walks.
constinit const LightClassRecord LightQueryObject::record = {
    sizeof(LightQueryObject), &LightObject::record, nullptr, nullptr, nullptr, nullptr};

i32 initLightObject(Context&, LightObject*, InitCursor*) {
  return 1;
}
void finiLightObject(Context&, LightObject*) {}
u32 lightObjectExtraSize(Context&, const LightObject*) {
  return 0;
}

bool lightObjectInitV(Context& ctx, LightObject* storage, const LightClassRecord& record, InitCursor* cursor) {
  // Must come before `init`: the one that `lightRecord` makes reads the class from the storage and
  // puts it back after constructing over it.
  storage->lightClass = &record;
  return record.init(ctx, storage, cursor) != 0;
}

bool lightObjectInit(Context& ctx, LightObject* storage, const LightClassRecord& record, const void* parameters,
                     u32 length) {
  const u8* bytes = static_cast<const u8*>(parameters);
  InitCursor cursor{bytes, bytes + length};
  return lightObjectInitV(ctx, storage, record, &cursor);
}

LightObject* newLightObjectV(Context& ctx, const LightClassRecord& record, InitCursor* cursor) {
  auto* object = static_cast<LightObject*>(ctx.environment->allocate(ctx, 1, record.instanceSize));
  if (!object) return nullptr;
  if (lightObjectInitV(ctx, object, record, cursor)) return object;
  // No `fini` here, since an `init` made by `lightRecord` has already destroyed its object when it
  // returns 0.
  ctx.environment->freeMemory(ctx, object);
  return nullptr;
}

LightObject* newLightObject(Context& ctx, const LightClassRecord& record, const void* parameters, u32 length) {
  const u8* bytes = static_cast<const u8*>(parameters);
  InitCursor cursor{bytes, bytes + length};
  return newLightObjectV(ctx, record, &cursor);
}

void deleteLightObject(Context& ctx, LightObject* object) {
  if (!object) return;
  object->lightClass->fini(ctx, object);
  ctx.environment->freeMemory(ctx, object);
}

u32 lightObjectMemorySize(Context& ctx, const LightObject* object) {
  return object ? object->lightClass->instanceSize + object->lightClass->extraSize(ctx, object) : 0;
}

bool isLightInstanceOf(const LightObject* object, const LightClassRecord& record) {
  for (const LightClassRecord* own = object->lightClass; own; own = own->parent) {
    if (own == &record) return true;
  }
  return false;
}

}  // namespace tavorine
