// How objects are made, copied and asked: interfaces and properties are looked for in the class and its parents.
#include <gtest/gtest.h>

#include "core/object/stored_form.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

constexpr u32 InterfaceOfAll = 0x9000, InterfaceOfSome = 0x9001, InterfaceOfNone = 0x9002;
const int tableOfBase = 0, tableOfLeaf = 0;

/// The base of three levels; the one in the middle has no class record.
class Base : public Object {
 public:
  static constexpr u32 typeId = 0x8000;
  static constexpr u32 sizeProperty = 0x80000000, fixedProperty = 0x80000001;
  bool getSize(Context&, u32* out) const { return *out = size, true; }
  bool setSize(Context& ctx, const u32* value) {
    if (value && *value > 100) return ctx.fail(ErrorInvalidArgument, *value);
    return size = value ? *value : 7, true;
  }
  static constexpr InterfaceEntry interfaces[] = {{InterfaceOfAll, &tableOfBase}, {InterfaceOfSome, &tableOfBase}, {}};
  static const PropertyRecord properties[];
  bool init(Context&) { return true; }
  u32 size = 7;
};
const PropertyRecord Base::properties[] = {
    property<&Base::getSize, &Base::setSize>(sizeProperty), property<&Base::getSize, nullptr>(fixedProperty), {}};

/// It has no default initialiser, only one that takes a block or none.
class Leaf final : public Base {
 public:
  static constexpr u32 typeId = 0x8002;
  struct Parameters {
    u32 size;
  };
  bool init(Context&, const Parameters* parameters) {
    if (parameters) size = parameters->size;
    return true;
  }
  bool init(Context& ctx, const Leaf& source) {
    size = source.size;
    return values.assign(ctx, source.values);
  }
  static constexpr InterfaceEntry interfaces[] = {{InterfaceOfSome, &tableOfLeaf}, {}};
  Array<u32> values;
};

class Stored final : public Base {
 public:
  static constexpr u32 typeId = 0x8003;
  static constexpr u32 formatVersion = 1;
  template <class Form>
  bool storedForm(Form& form) {
    return form.number(size);
  }
  static const InterfaceEntry interfaces[];
};
const InterfaceEntry Stored::interfaces[] = {{Persistable::interfaceId, &persistable<Stored>}, {}};

struct RuntimeTest : testing::Test {
  TestEngine engine{describe<Base>(KindConcrete, 3),
                    {4, 2, {KindAbstract, 0x8001, Base::typeId, -1, nullptr, nullptr, nullptr}, 0, 0},
                    describe<Leaf>(KindConcrete, 0x8001),
                    describe<Stored>(KindConcrete, Base::typeId)};
  Context& ctx = engine.ctx;
};

TEST_F(RuntimeTest, AsksClassAndParents) {
  const auto query = [&](u32 id) { return ctx.types->queryInterface(ctx, ctx.classOf(Leaf::typeId), id); };
  EXPECT_EQ(query(InterfaceOfAll), &tableOfBase);
  EXPECT_EQ(query(InterfaceOfSome), &tableOfLeaf) << "the nearest answer wins";
  EXPECT_EQ(query(InterfaceOfNone), nullptr);

  host::Object leaf = engine.create(Leaf::typeId);
  EXPECT_TRUE(leaf.isA(Base::typeId) && leaf.isA(0x8001) && leaf.isA(3));
  EXPECT_FALSE(leaf.isA(Stored::typeId) || leaf.isA(0x8009));
  EXPECT_EQ(engine.get<u32>(leaf, Base::sizeProperty), 7u);
  EXPECT_TRUE(engine.set(leaf, Base::sizeProperty, 50u));
  EXPECT_EQ(engine.get<u32>(leaf, Base::sizeProperty), 50u);
  EXPECT_FALSE(engine.set(leaf, Base::sizeProperty, 101u));
  EXPECT_EQ(engine.get<u32>(leaf, Base::sizeProperty), 50u);
  EXPECT_TRUE(engine.reset(leaf, Base::sizeProperty));
  EXPECT_EQ(engine.get<u32>(leaf, Base::sizeProperty), 7u);

  const auto refuses = [&](auto done, u32 code) {
    EXPECT_FALSE(done);
    EXPECT_EQ(engine.lastError(), code);
  };
  refuses(engine.get<u16>(leaf, Base::sizeProperty), ErrorInvalidArgument);
  refuses(engine.set(leaf, Base::sizeProperty, u16{1}), ErrorInvalidArgument);
  refuses(engine.get<u32>(leaf, 1), ErrorArgumentMismatch);
  refuses(engine.set(leaf, Base::fixedProperty, 1u), ErrorInvalidOperation);
}

TEST_F(RuntimeTest, MakesObjects) {
  const Leaf::Parameters parameters{3};
  EXPECT_EQ(engine.create(Leaf::typeId).as<Leaf>()->size, 7u) << "no default initialiser: the one for blocks, without";
  EXPECT_EQ(engine.create(Leaf::typeId, &parameters, sizeof parameters).as<Leaf>()->size, 3u);
  EXPECT_FALSE(engine.create(Leaf::typeId, &parameters, sizeof parameters - 1));
  EXPECT_EQ(engine.lastError(), ErrorBadInitArguments);
  for (u32 id : {0x8001, 4, 0x8009}) {
    EXPECT_FALSE(engine.create(id));
    EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
  }
}

TEST_F(RuntimeTest, CopiesObjects) {
  host::Object leaf = engine.create(Leaf::typeId), stored = engine.create(Stored::typeId);
  ASSERT_TRUE(leaf.as<Leaf>()->values.append(ctx, 5));
  stored.as<Stored>()->size = 9;
  const auto copyOf = [&](host::Object& source) {
    return engine.adopt(ctx.queries->createInnerObject(ctx, source.get(), nullptr, 0));
  };
  forEachFailingAllocation(engine, [&] {
    host::Object copy = copyOf(leaf);
    return copy && copy.as<Leaf>()->values[0] == 5;
  });
  forEachFailingAllocation(engine, [&] {
    host::Object copy = copyOf(stored);
    return copy && copy.as<Stored>()->size == 9;
  });
  host::Object neither = engine.create(Base::typeId);
  EXPECT_FALSE(copyOf(neither));
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
}

TEST_F(RuntimeTest, Memory) {
  const HostEnvironment& memory = *ctx.environment;
  const size_t bytesBefore = engine.liveBytes();
  void* empty = memory.allocate(ctx, 8, 0);
  EXPECT_NE(empty, nullptr);
  EXPECT_EQ(memory.allocate(ctx, SIZE_MAX / 2, 3), nullptr);
  EXPECT_EQ(memory.allocate(ctx, 1, SIZE_MAX / 2 + 1), nullptr);
  auto* bytes = static_cast<u8*>(memory.reallocate(ctx, empty, 1, 3));
  EXPECT_EQ(reinterpret_cast<uintptr_t>(bytes) % 16, 0u);
  EXPECT_EQ(bytes[2], 0xA5);
  bytes[2] = 1;
  EXPECT_EQ(memory.reallocate(ctx, bytes, SIZE_MAX / 2, 3), nullptr);
  EXPECT_EQ(bytes[2], 1) << "a refused request leaves the block";
  EXPECT_EQ(engine.liveBytes(), bytesBefore + 3);
  memory.freeMemory(ctx, bytes);
  EXPECT_TRUE(memory.checkReadableBuffer(ctx, nullptr, 0));
  EXPECT_FALSE(memory.checkReadableBuffer(ctx, nullptr, 1));
  EXPECT_FALSE(memory.checkReadableBuffer(ctx, &memory, SIZE_MAX));
}

}  // namespace
}  // namespace tavorine
