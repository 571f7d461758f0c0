// The containers that the host lends to the component.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>
#include <string>

#include "core/object/held.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

// Has no content; it exists so that liveObjects() can count what the list still holds.
class Item final : public SharedObject {
 public:
  static constexpr u32 typeId = 0x8000;
  bool init(Context&) { return true; }
};

struct ContainersTest : testing::Test {
  TestEngine engine{describe<Item>(KindConcrete, 4)};
  Context& ctx = engine.ctx;
};

TEST_F(ContainersTest, ListHoldsItsObjects) {
  const auto& lists = statics<HostList>(ctx);
  forEachFailingAllocation(engine, [&] {
    Part<HostList> list;
    if (!list.init(ctx, 1, ctx.classOf(Item::typeId))) return false;
    Object* items[4];
    for (Object*& item : items) {
      Owned<Item> made = create<Item>(ctx);
      // The append takes over the mark, so made lets go only after success. If the append fails,
      // made still releases the item.
      Object* object = made.get();
      if (!object || !lists.append(ctx, list.get(), &object, 1)) return false;
      item = made.give();  // the list has the only mark
    }
    Object* withNull[] = {items[0], nullptr};
    EXPECT_FALSE(lists.append(ctx, list.get(), withNull, 2));
    EXPECT_EQ(list->count, 4u) << "all or nothing";
    // Items 1 and 2 go and end, since the list had their only marks. Item 3 moves down to index 1,
    // and items[1] is from here on just an address to compare.
    EXPECT_TRUE(lists.remove(ctx, list.get(), 1, 2));
    EXPECT_EQ(engine.liveObjects(Item::typeId), 2u);
    EXPECT_EQ(lists.find(ctx, list.get(), items[3]), 1);
    EXPECT_EQ(lists.find(ctx, list.get(), items[1]), -1);
    // Two items are left: the first range runs past the end, and the second starts past it, which
    // is refused even for zero items.
    EXPECT_FALSE(lists.remove(ctx, list.get(), 1, 2));
    EXPECT_FALSE(lists.remove(ctx, list.get(), 3, 0));
    return true;
  });
}

TEST_F(ContainersTest, PoolGivesZeroedItems) {
  const auto& pools = statics<HostItemPool>(ctx);
  constexpr u32 bytes = 12;
  forEachFailingAllocation(engine, [&] {
    Part<HostItemPool> pool;
    if (!pool.init(ctx, bytes, 3u)) return false;
    for (const i32 keep : {1, 0, 1}) {
      // Begun anew in each round, because after a reset the same addresses may come back.
      std::set<u8*> taken;
      for (int i = 0; i < 8; i++) {
        auto* item = static_cast<u8*>(pools.take(ctx, pool.get()));
        if (!item) return false;
        EXPECT_TRUE(taken.insert(item).second);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(item) % 8, 0u);
        EXPECT_EQ(std::count(item, item + bytes, 0), bytes);
        // Dirties the memory, so an item handed out again without being zeroed shows up in the
        // next round.
        std::memset(item, 0xFF, bytes);
      }
      // The item given back last is the next one taken, and giving back null in between must not
      // change that.
      pools.giveBack(ctx, pool.get(), *taken.begin());
      pools.giveBack(ctx, pool.get(), nullptr);
      EXPECT_EQ(pools.take(ctx, pool.get()), *taken.begin());
      pools.reset(ctx, pool.get(), keep);
    }
    return true;
  });
}

TEST_F(ContainersTest, MapDoesWhatAMapDoes) {
  const auto& maps = statics<HostStringMap>(ctx);
  forEachFailingAllocation(engine, [&] {
    Part<HostStringMap> map;
    if (!map.init(ctx)) return false;
    std::map<std::string, std::pair<HostStringMap::Entry*, uintptr_t>> model;
    // The fixed seed repeats the same keys in each attempt.
    std::mt19937 random(1);
    for (u32 i = 0; i < 60; i++) {
      // At most ten different keys, the empty one and one to three equal bytes of 0, 1 or 2, so 60
      // rounds repeat many. Zero bytes show that the length counts, not a terminator.
      std::string key(random() % 4, char(random() % 3));
      // Neither true nor false, so the comparison fails if the map leaves it unwritten.
      u8 isNew = 2;
      auto* entry = maps.findOrInsert(ctx, map.get(), key.data(), u32(key.size()), &isNew);
      if (!entry) return false;
      const auto [known, inserted] = model.try_emplace(key, entry, 0);
      EXPECT_EQ(isNew, inserted);
      EXPECT_EQ(entry, known->second.first) << "entries stay where they are";
      // A new entry must read 0, the value the model starts with; a known one must still have what
      // was last set.
      EXPECT_EQ(maps.getValue(ctx, entry), known->second.second);
      maps.setValue(ctx, entry, known->second.second = i);
    }
    EXPECT_EQ(maps.find(ctx, map.get(), "other", 5), nullptr);
    return true;
  });
}

}  // namespace
}  // namespace tavorine
