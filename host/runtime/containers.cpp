#include "host/runtime/containers.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "host/runtime/memory.h"

namespace tavorine {

struct HostStringMap::Entry {
  uintptr_t value = 0;
};

namespace runtime {

static_assert(sizeof(ObjectList) == sizeof(HostList) && sizeof(ItemPool) == sizeof(HostItemPool) &&
              sizeof(StringMap) == sizeof(HostStringMap));

// ---- list ----

const HostList::Statics ObjectList::statics = {
    .find = slot<&ObjectList::find>,
    .append = slot<&ObjectList::append>,
    .remove = slot<&ObjectList::remove>,
};

bool ObjectList::init(Context& ctx, i32, Class* type) {
  elementClass = type;
  return type || ctx.fail(ErrorInvalidArgument);
}

void ObjectList::destroy(Context& ctx) {
  if (count != 0) remove(ctx, 0, count);
  ctx.environment->freeMemory(ctx, items);
}

i32 ObjectList::find(Context&, const Object* object) {
  Object** end = items + count;
  Object** found = std::find(items, end, object);
  return found == end ? -1 : i32(found - items);
}

bool ObjectList::append(Context& ctx, Object* const* objects, u32 added) {
  for (u32 i = 0; i < added; i++) {
    if (!ctx.queries->isInstanceOf(ctx, objects[i], elementClass)) return ctx.fail(ErrorArgumentMismatch, objects[i]);
  }
  if (added > capacity - count) {
    const u64 needed = std::max<u64>(u64(count) + added, u64(capacity) + capacity / 2);
    if (needed > UINT32_MAX) return false;
    void* block = ctx.environment->reallocate(ctx, items, sizeof(Object*), size_t(needed));
    if (!block) return false;
    items = static_cast<Object**>(block);
    capacity = u32(needed);
  }
  for (u32 i = 0; i < added; i++) {
    ctx.uses->acquireUse(ctx, objects[i]);
    items[count++] = objects[i];
  }
  return true;
}

bool ObjectList::remove(Context& ctx, u32 position, u32 removed) {
  if (position > count || removed > count - position) return ctx.fail(ErrorIndexOutOfRange, position);
  // An object may end here and look at the list while it does: it is out of it by then.
  std::rotate(items + position, items + position + removed, items + count);
  count -= removed;
  for (u32 i = 0; i < removed; i++) ctx.uses->releaseUse(ctx, items[count + i]);
  return true;
}

// ---- pool ----

namespace {

/// Free items are chained through their own memory.
struct FreeItem {
  FreeItem* next;
};

struct PoolState {
  PoolState(Context& ctx, size_t bytes, size_t count)
      : itemBytes(bytes), itemsPerBlock(count), blocks(EngineAllocator<u8*>(ctx)) {}

  const size_t itemBytes, itemsPerBlock;
  FreeItem* firstFree = nullptr;
  std::vector<u8*, EngineAllocator<u8*>> blocks;

  void freeAllOf(u8* block) {
    for (size_t i = itemsPerBlock; i-- > 0;) firstFree = new (block + i * itemBytes) FreeItem{firstFree};
  }
};

PoolState& stateOf(ItemPool& pool) {
  return *static_cast<PoolState*>(pool.state[0]);
}

}  // namespace

const HostItemPool::Statics ItemPool::statics = {
    .reset = slot<&ItemPool::reset>,
    .take = slot<&ItemPool::take>,
    .giveBack = slot<&ItemPool::giveBack>,
};

bool ItemPool::init(Context& ctx, u32 itemBytes, u32 itemsPerBlock) {
  if (itemBytes == 0 || itemsPerBlock == 0) return ctx.fail(ErrorInvalidArgument, itemBytes);
  const size_t rounded = (size_t(itemBytes) + 7) / 8 * 8;
  state[0] = makeIn<PoolState>(ctx, ctx, rounded, itemsPerBlock);
  return state[0] != nullptr;
}

void ItemPool::destroy(Context& ctx) {
  reset(ctx, 0);
  endIn(ctx, &stateOf(*this));
}

void ItemPool::reset(Context& ctx, i32 keepBlocks) {
  PoolState& pool = stateOf(*this);
  pool.firstFree = nullptr;
  for (u8* block : pool.blocks) {
    if (keepBlocks) {
      pool.freeAllOf(block);
    } else {
      ctx.environment->freeMemory(ctx, block);
    }
  }
  if (!keepBlocks) pool.blocks.clear();
}

void* ItemPool::take(Context& ctx) {
  PoolState& pool = stateOf(*this);
  if (!pool.firstFree) {
    if (!orOutOfMemory([&] { return pool.blocks.emplace_back(), true; })) return nullptr;
    void* block = ctx.environment->allocate(ctx, pool.itemBytes, pool.itemsPerBlock);
    if (!block) {
      pool.blocks.pop_back();
      return nullptr;
    }
    pool.blocks.back() = static_cast<u8*>(block);
    pool.freeAllOf(pool.blocks.back());
  }
  void* item = pool.firstFree;
  pool.firstFree = pool.firstFree->next;
  return std::memset(item, 0, pool.itemBytes);
}

void ItemPool::giveBack(Context&, void* item) {
  PoolState& pool = stateOf(*this);
  if (item) pool.firstFree = new (item) FreeItem{pool.firstFree};
}

// ---- map ----

namespace {

struct HashBytes {
  using is_transparent = void;
  size_t operator()(std::string_view bytes) const { return std::hash<std::string_view>()(bytes); }
};
using Entries = std::unordered_map<std::string, HostStringMap::Entry, HashBytes, std::equal_to<>,
                                   EngineAllocator<std::pair<const std::string, HostStringMap::Entry>>>;

Entries& entriesOf(StringMap& map) {
  return *static_cast<Entries*>(map.state);
}

}  // namespace

const HostStringMap::Statics StringMap::statics = {
    .findOrInsert = slot<&StringMap::findOrInsert>,
    .find = slot<&StringMap::find>,
    .setValue = [](Context&, Entry* entry, uintptr_t value) { entry->value = value; },
    .getValue = [](Context&, const Entry* entry) { return entry->value; },
};

bool StringMap::init(Context& ctx) {
  state = makeIn<Entries>(ctx, Entries::allocator_type(ctx));
  return state != nullptr;
}

void StringMap::destroy(Context& ctx) {
  endIn(ctx, &entriesOf(*this));
}

StringMap::Entry* StringMap::find(Context& ctx, const void* bytes, u32 length) {
  if (!ctx.isReadable(bytes, length)) return ctx.fail(ErrorBadBuffer, bytes);
  const auto found = entriesOf(*this).find(std::string_view(static_cast<const char*>(bytes), length));
  return found == entriesOf(*this).end() ? nullptr : &found->second;
}

StringMap::Entry* StringMap::findOrInsert(Context& ctx, const void* bytes, u32 length, u8* isNew) {
  if (!ctx.isReadable(bytes, length)) return ctx.fail(ErrorBadBuffer, bytes);
  const std::string_view key(static_cast<const char*>(bytes), length);
  Entry* known = find(ctx, bytes, length);
  if (isNew) *isNew = !known;
  if (known) return known;
  return orOutOfMemory([&] { return &entriesOf(*this).emplace(key, Entry{}).first->second; });
}

}  // namespace runtime
}  // namespace tavorine
