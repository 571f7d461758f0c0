#include "host/runtime/engine_list.h"

#include <map>
#include <mutex>

namespace tavorine::runtime {

namespace {

/// Engines may be made and ended on different threads.
struct EngineList {
  std::mutex lock;
  std::map<u32, Context*> contexts;
  u32 lastHandle = 0;
};

EngineList& engines() {
  static EngineList list;
  return list;
}

}  // namespace

u32 addEngine(Context& ctx) {
  const std::lock_guard guard(engines().lock);
  engines().contexts.emplace(engines().lastHandle + 1, &ctx);
  return ++engines().lastHandle;
}

void removeEngine(u32 handle) {
  const std::lock_guard guard(engines().lock);
  engines().contexts.erase(handle);
}

Context* engineContext(u32 handle) {
  const std::lock_guard guard(engines().lock);
  const auto found = engines().contexts.find(handle);
  return found == engines().contexts.end() ? nullptr : found->second;
}

const HostEntryTable hostEntryTable = {
    .reserved0 = {},
    .engineVersion = EngineVersion,
    .reserved1 = {},
    .contextOfEngine = [](u32 handle, u32) { return engineContext(handle); },
};

}  // namespace tavorine::runtime
