#include "host/runtime/engine_list.h"

#include <mutex>
#include <type_traits>

namespace tavorine::runtime {

/// A list made by hand: the copies of the host that share it may be made with different standard libraries, whose
/// containers differ.
struct EngineList {
  struct Entry {
    Entry* next;
    u32 handle;
    Context* context;
  };
  HostEntryTable entryTable = {
      .reserved0 = {},
      .engineVersion = EngineVersion,
      .reserved1 = {},
      .contextOfEngine = [](u32 handle, u32) { return engineContext(handle); },
  };
  std::mutex lock;  ///< engines may be made and ended on different threads
  Entry* newest = nullptr;
  u32 lastHandle = 0;

  /// The link to the engine's entry; null for an unknown handle.
  Entry*& linkTo(u32 handle) {
    Entry** link = &newest;
    while (*link && (*link)->handle != handle) link = &(*link)->next;
    return *link;
  }
};
// Else the first binary to be unloaded could end the list for all.
static_assert(std::is_trivially_destructible_v<EngineList>);

extern "C" {
/// A program, its libraries and its plugins may each have a copy of the host, while a component knows one entry table.
/// So the loader gives all copies the first list that it finds. `inline` lets GCC mark it as unique: then plugins that
/// are opened with RTLD_LOCAL share it, too, and the one that it lies in stays loaded.
///
/// Programs must export the list by its name, which is also in cmake/install.cmake. Give it another name whenever its
/// fields change: the copies may be of different versions.
inline constinit EngineList TavorineEngines [[gnu::visibility("default")]];
}

u32 addEngine(Context& ctx) {
  EngineList& list = TavorineEngines;
  const std::lock_guard guard(list.lock);
  list.newest = new EngineList::Entry{list.newest, list.lastHandle + 1, &ctx};
  return ++list.lastHandle;
}

void removeEngine(u32 handle) {
  const std::lock_guard guard(TavorineEngines.lock);
  EngineList::Entry*& link = TavorineEngines.linkTo(handle);
  if (const EngineList::Entry* entry = link) {
    link = entry->next;
    delete entry;
  }
}

Context* engineContext(u32 handle) {
  const std::lock_guard guard(TavorineEngines.lock);
  const EngineList::Entry* entry = TavorineEngines.linkTo(handle);
  return entry ? entry->context : nullptr;
}

const HostEntryTable& hostEntryTable() {
  return TavorineEngines.entryTable;
}

}  // namespace tavorine::runtime
