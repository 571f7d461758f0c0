// What every resource has: a name and two words that the host can read and set, and a stored form that each class
// continues with its own fields. A resource writes `formatVersion` and `storedForm`; `resourceMethods<T>()` makes the
// beginning of its method table from them.
#pragma once

#include "core/object/class_kit.h"
#include "core/object/stored_form.h"
#include "families/buffer_capacity.h"

namespace tavorine {

struct ResourceBase : SharedObject {
  static constexpr u32 typeId = TypeId::ResourceBase;
  static constexpr u32 formatVersion = 256;
  static constexpr u32 NameSize = 56;

  struct Methods {
    ObjectMethods object;
    i32 (*load)(Context&, ResourceBase*, StreamReader*, u32 storedVersion);
    i32 (*finishLoad)(Context&, ResourceBase*, StreamReader*, u32 storedVersion);  ///< may be missing
    u32 (*version)(Context&);
    i32 (*addSerializedSize)(Context&, ResourceBase*, u32 version, u32* total);
    i32 (*save)(Context&, ResourceBase*, StreamWriter*);
    u32 (*resourceMemorySize)(Context&, ResourceBase*);
  };

  /// The value of the name property. In a getter `length` is the caller's room, then the full length.
  struct Name {
    const char* bytes;
    u32 length;
  };

  bool init(Context&) { return true; }

  template <class Form>
  bool storedForm(Form& form);

  static constexpr u32 UnknownMemorySize = 0xFFFFFFFF;
  /// Bytes of the object and of all it owns.
  u32 resourceMemorySize(Context&) { return sizeof(ResourceBase); }

  bool getMemoryFootprint(Context&, u32* bytes);
  bool getResourceName(Context&, Name*);
  bool setResourceName(Context&, const Name*);
  bool getResourceWord(Context&, u32*);
  bool setResourceWord(Context&, const u32*);
  bool getResourceGroup(Context&, u32*);
  bool setResourceGroup(Context&, const u32*);

  u8 borrowedData = 0;  ///< the stream that is being loaded lies in memory that outlives the object
  u32 leadWord = 0;     ///< loaded and written back unchanged
  char name[NameSize] = {};
  u32 resourceWord = 0x01000000;
  u32 groupWord = 0;

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];
  static constexpr OwnExtension extension = {typeId, &bufferCapacityExtension};
};

/// XOR with a fixed key: its own inverse. Without `wholeField` only bytes up to the last one that is not zero count.
void scrambleResourceName(const char* source, char* destination, bool wholeField);

template <class Form>
bool ResourceBase::storedForm(Form& form) {
  constexpr u32 Marker = 0xFFFFFFFF;
  char scrambled[NameSize];
  if constexpr (!Form::reading) scrambleResourceName(name, scrambled, true);
  u32 word = Marker;
  if (!form.number(leadWord) || !form.values(std::span(scrambled)) || !form.number(word)) return false;
  // Older streams have no marker: the word after the name is the resource word itself.
  const bool marked = word == Marker;
  if (!marked) resourceWord = word;
  if ((marked && !form.number(resourceWord)) || !form.number(groupWord)) return false;
  if constexpr (Form::reading) scrambleResourceName(scrambled, name, marked);
  return true;
}

/// Slots 0 to 7 of a resource's method table.
template <class T>
constexpr ResourceBase::Methods resourceMethods() {
  return {
      .object = objectMethods<T>(),
      .load = [](Context& ctx, ResourceBase* self, StreamReader* reader, u32 storedVersion) -> i32 {
        return persistable<T>.load(ctx, self, reader, storedVersion);
      },
      .finishLoad = nullptr,
      .version = persistable<T>.version,
      .addSerializedSize = [](Context& ctx, ResourceBase* self, u32 version, u32* total) -> i32 {
        return persistable<T>.addSerializedSize(ctx, self, version, total);
      },
      .save = [](Context& ctx, ResourceBase* self, StreamWriter* writer) -> i32 {
        return persistable<T>.save(ctx, self, writer);
      },
      .resourceMemorySize = slotOf<T, &T::resourceMemorySize>,
  };
}

/// The `load` of a resource that lets go of what it had when it is loaded again, and ends up empty when it cannot be
/// read.
template <class T>
i32 loadAfresh(Context& ctx, ResourceBase* self, StreamReader* reader, u32 storedVersion) {
  T& resource = *static_cast<T*>(self);
  const u8 borrowedData = resource.borrowedData;
  renew(resource);
  resource.borrowedData = borrowedData;
  if (persistable<T>.load(ctx, self, reader, storedVersion)) return 1;
  renew(resource);
  return 0;
}

/// Prepares the base part and calls the resource's own `load`.
i32 loadResourceChain(Context&, Object*, StreamReader*, u32 storedVersion);

/// Interface 17 of a resource class.
template <class T>
inline constexpr Persistable persistableResource = {
    .load = &loadResourceChain,
    .version = persistable<T>.version,
    .addSerializedSize = persistable<T>.addSerializedSize,
    .save = persistable<T>.save,
};

}  // namespace tavorine
