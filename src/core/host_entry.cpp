#include "core/host_entry.h"

#include <atomic>

namespace tavorine {

namespace {
/// Each engine that loads the component sets it, while the threads of others may read it.
constinit std::atomic<const HostEntryTable*> hostEntry = nullptr;
}  // namespace

i32 setHostEntry(const HostEntryTable* table) {
  hostEntry = table;
  return 1;
}

Context* contextOfEngine(u32 engineHandle) {
  const HostEntryTable* table = hostEntry;
  return table ? table->contextOfEngine(engineHandle, 0) : nullptr;
}

}  // namespace tavorine
