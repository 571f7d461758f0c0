#include "core/host_entry.h"

namespace tavorine {

namespace {
const HostEntryTable* hostEntry = nullptr;
}

i32 setHostEntry(const HostEntryTable* table) {
  hostEntry = table;
  return 1;
}

Context* contextOfEngine(u32 engineHandle) {
  return hostEntry ? hostEntry->contextOfEngine(engineHandle, 0) : nullptr;
}

}  // namespace tavorine
