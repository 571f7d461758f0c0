// When objects end: long random sequences of holds and releases are compared with the few rules written down plainly.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

std::map<const Object*, int> ended;

class Plain final : public Object {
 public:
  static constexpr u32 typeId = 0x8000;
  bool init(Context&) { return true; }
  void destroy(Context&) { ended[this]++; }
};

class Shared final : public SharedObject {
 public:
  static constexpr u32 typeId = 0x8001;
  bool init(Context&) { return true; }
  void destroy(Context& ctx) {
    ended[this]++;
    // A mark that comes and goes while the object ends must not end it again.
    ctx.uses->acquireUse(ctx, this);
    ctx.uses->releaseUse(ctx, this);
  }
};

struct LifeTest : testing::Test {
  TestEngine engine{describe<Plain>(KindConcrete, 3), describe<Shared>(KindConcrete, 4)};
  Context& ctx = engine.ctx;
  void SetUp() override { ended.clear(); }
};

struct Model {
  bool shared;
  u32 handles = 0, uses = 0;

  /// Whether the object ends with this call.
  bool releaseUse() { return shared && uses > 0 && --uses == 0 && handles == 0; }
  bool closeHandle() { return --handles == 0 && uses == 0; }
  bool release() { return uses > 0 ? releaseUse() : !shared || handles == 0; }
};

TEST_F(LifeTest, FollowsTheRules) {
  std::mt19937 random(1);
  std::vector<u32> staleHandles;
  for (int round = 0; round < 500; round++) {
    Model model{.shared = random() % 2 == 0};
    Object* object = ctx.types->newObject(ctx, ctx.classOf(model.shared ? Shared::typeId : Plain::typeId));
    ASSERT_TRUE(object);
    ended[object] = 0;
    u32 handle = 0;
    for (bool alive = true; alive;) {
      bool ends = false;
      switch (random() % 8) {
        case 0:
          ctx.uses->acquireUse(ctx, object);
          model.uses += model.shared;
          break;
        case 1:
          EXPECT_EQ(ctx.uses->retain(ctx, object), object);
          model.uses += model.shared;
          break;
        case 2:
        case 3:
          ends = model.releaseUse();
          (random() % 2 ? ctx.uses->releaseUse : ctx.uses->release)(ctx, object);
          break;
        case 4: {
          const u32 opened = ctx.handles->handleOf(ctx, object, 1);
          EXPECT_TRUE(model.handles++ == 0 || opened == handle) << "one object, one handle";
          handle = opened;
          break;
        }
        case 5:
        case 6:
          if (model.handles == 0) continue;
          ends = model.closeHandle();
          ctx.handles->closeHandle(ctx, handle);
          break;
        case 7:
          ends = model.release();
          ctx.types->releaseObject(ctx, object);
          break;
      }
      ASSERT_EQ(ended[object], ends ? 1 : 0);
      if (handle && (ends || model.handles == 0)) staleHandles.push_back(std::exchange(handle, 0));
      EXPECT_EQ(ctx.handles->objectOf(ctx, handle), handle ? object : nullptr);
      EXPECT_TRUE(ends || (ctx.uses->isInUse(ctx, object) != 0) == (model.uses > 0));
      alive = !ends;
    }
  }
  for (u32 stale : staleHandles) ASSERT_EQ(ctx.handles->objectOf(ctx, stale), nullptr);
}

TEST_F(LifeTest, ObjectsBuiltInPlaceAreNeverFreed) {
  Shared part{};
  part.methodTable = static_cast<const ObjectMethods*>(ctx.types->vtableOf(ctx, Shared::typeId));
  ctx.uses->acquireUse(ctx, &part);
  const auto* initialisers = static_cast<const InitialiserTable*>(ctx.types->initTableOf(ctx, Shared::typeId));
  EXPECT_TRUE(initialisers->byDefault(ctx, &part));
  EXPECT_TRUE(ctx.uses->isInUse(ctx, &part)) << "an object may be initialised again while it is held";
  ctx.uses->releaseUse(ctx, &part);
  ctx.types->releaseObject(ctx, &part);
  EXPECT_EQ(ctx.handles->handleOf(ctx, &part, 1), 0u);
  EXPECT_EQ(ended[&part], 0);
}

TEST_F(LifeTest, HandlesOfTheUser) {
  host::Object first = engine.create(Shared::typeId);
  EXPECT_TRUE(first.isA(4));
  EXPECT_EQ(first.typeId(), Shared::typeId);
  host::Object second = std::move(first);
  EXPECT_FALSE(first);
  Object* given = second.give();
  EXPECT_FALSE(second);
  EXPECT_EQ(ended[given], 0);
  ctx.types->releaseObject(ctx, given);
  EXPECT_EQ(ended[given], 1);

  host::Object plain = engine.create(Plain::typeId);
  const u32 handle = ctx.handles->handleOf(ctx, plain.get(), 1);
  EXPECT_EQ(plain.give(), nullptr) << "the other handle owns it too";
  ctx.handles->closeHandle(ctx, handle);
  EXPECT_TRUE(plain);

  host::Object orphan;
  {
    host::Engine other;
    other.registerType(describe<Plain>(KindConcrete, 3));
    orphan = other.create(Plain::typeId);
    EXPECT_TRUE(orphan);
  }
  EXPECT_FALSE(orphan) << "its engine has ended";
}

TEST_F(LifeTest, SurvivesFailingAllocations) {
  forEachFailingAllocation(engine, [&] { return bool(engine.create(Shared::typeId)); });
}

}  // namespace
}  // namespace tavorine
