/*
 * Gives a resource its loading entry point, its name scrambling and the accessors behind its
 * property records. A load goes from the Persistable interface to `loadResourceChain`, which sets
 * the base fields and then calls through the object's own method table. The property setters check
 * or default what the host passes, and the getters report through the pointer they are given.
 */
#include "families/resource_base.h"

#include <algorithm>

#include "tavorine/properties.h"

namespace tavorine {

namespace {

constexpr u8 NameKey[4] = {0x5A, 0xC3, 0x17, 0xE9};

bool mayStandInName(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '/' || c == '_' ||
         c == '-' || c == '+' || c == '.';
}

}  // namespace

i32 loadResourceChain(Context& ctx, Object* object, StreamReader* reader, u32 storedVersion) {
  auto* resource = static_cast<ResourceBase*>(object);
  const auto& methods = methodsOf(*resource);
  resource->leadWord = 0;
  // Set before `load` runs, so that a class can already consult it while reading its fields;
  // `loadAfresh` carries it across its renewal.
  resource->borrowedData = reader->stream->currentAddress(ctx) != nullptr;
  if (!methods.load(ctx, resource, reader, storedVersion)) return 0;
  // Reached only after a successful `load`; a class without this slot counts as finished.
  return methods.finishLoad ? methods.finishLoad(ctx, resource, reader, storedVersion) : 1;
}

void scrambleResourceName(const char* source, char* destination, bool wholeField) {
  u32 count = ResourceBase::NameSize;
  // Trailing zeros stay zero in this mode. With `wholeField` the padding is XORed as well, so the
  // stored field shows no zero tail.
  if (!wholeField) {
    while (count > 0 && source[count - 1] == 0) count--;
  }
  for (u32 i = 0; i < ResourceBase::NameSize; i++)
    destination[i] = i < count ? char(u8(source[i]) ^ NameKey[i % 4]) : 0;
}

constinit const ResourceBase::Methods ResourceBase::table = resourceMethods<ResourceBase>();
constinit const InterfaceEntry ResourceBase::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<ResourceBase>}, {}};
constinit const PropertyRecord ResourceBase::properties[] = {
    property<&ResourceBase::getMemoryFootprint, nullptr>(MemoryFootprintProperty),
    property<&ResourceBase::getResourceName, &ResourceBase::setResourceName>(ResourceNameProperty),
    property<&ResourceBase::getResourceWord, &ResourceBase::setResourceWord>(ResourceWordProperty),
    property<&ResourceBase::getResourceGroup, &ResourceBase::setResourceGroup>(ResourceGroupProperty),
    {}};

bool ResourceBase::getMemoryFootprint(Context& ctx, u32* bytes) {
  const u32 size = methodsOf(*this).resourceMemorySize(ctx, this);
  if (size == UnknownMemorySize) return false;
  *bytes = size + 64;
  return true;
}

bool ResourceBase::getResourceName(Context& ctx, Name* value) {
  // A name of 56 characters fills the field without a terminator, and the search then ends at the
  // field's end.
  const u32 length = u32(std::find(name, name + NameSize, '\0') - name);
  const u32 copied = std::min(length, value->length);
  if (value->bytes && copied > 0) {
    char* room = const_cast<char*>(value->bytes);
    if (!ctx.isWritable(room, copied)) return ctx.fail(ErrorBadBuffer, room);
    std::copy_n(name, copied, room);
  }
  // The full length even when the copy was cut: with room for 4, a name of 10 gives 4 bytes, no
  // terminator, and length 10. Null `bytes` just asks for the length.
  value->length = length;
  return true;
}

bool ResourceBase::setResourceName(Context& ctx, const Name* value) {
  u32 length = 0;
  if (value && value->length == 0xFFFFFFFF) {
    for (;; length++) {
      // The end is unknown here, so each byte is probed before it is read, and nothing past the
      // terminator is touched.
      if (!ctx.isReadable(value->bytes + length, 1)) return ctx.fail(ErrorBadBuffer, value->bytes);
      if (value->bytes[length] == 0) break;
      // Tested after the terminator, so 56 characters and a zero pass, while a 57th character
      // fails.
      if (length == NameSize) return ctx.fail(ErrorInvalidArgument, value->bytes);
    }
  } else if (value) {
    length = value->length;
    if (length > 0 && !ctx.isReadable(value->bytes, length)) return ctx.fail(ErrorBadBuffer, value->bytes);
  }
  if (length > NameSize) return ctx.fail(ErrorInvalidArgument, length);
  if (length > 0 && !std::all_of(value->bytes, value->bytes + length, mayStandInName)) {
    return ctx.fail(ErrorInvalidArgument, value->bytes);
  }
  // All checks come first, so a refused name leaves the old one intact. A null or empty value
  // clears the field.
  if (length > 0) std::copy_n(value->bytes, length, name);
  std::fill(name + length, name + NameSize, '\0');
  return true;
}

bool ResourceBase::getResourceWord(Context&, u32* value) {
  *value = resourceWord;
  return true;
}

bool ResourceBase::setResourceWord(Context&, const u32* value) {
  // Null restores the value that a new resource starts with.
  resourceWord = value ? *value : 0x01000000;
  return true;
}

bool ResourceBase::getResourceGroup(Context&, u32* value) {
  *value = groupWord;
  return true;
}

bool ResourceBase::setResourceGroup(Context&, const u32* value) {
  groupWord = value ? *value : 0;
  return true;
}

}  // namespace tavorine
