// What an engine accepts as a component and as a type, and that a refused component leaves nothing behind.
#include <gtest/gtest.h>

#include <vector>

#include "core/object/class_kit.h"
#include "host/engine.h"
#include "host/error_text.h"
#include "host/runtime/stream_reader.h"

namespace tavorine {
namespace {

class Shape final : public Object {
 public:
  static constexpr u32 typeId = 0x8000;
  bool init(Context&) { return true; }
};

ExtendedTypeDescriptor family(u32 id, i32 parent, const ClassExtension* extension = nullptr) {
  return {4, 2, {KindAbstract, id, parent, -1, nullptr, nullptr, extension}, UsualFlags, 0};
}
ExtendedTypeDescriptor shape(i32 parent) {
  return describe<Shape>(KindConcrete, parent);
}

/// What the component under test offers; every second type in the basic form.
std::vector<ExtendedTypeDescriptor> offered;

i32 offerTypes(Context& ctx, AcceptType accept, void* user) {
  for (size_t i = 0; i < offered.size(); i++) {
    const void* descriptor = i % 2 ? static_cast<const void*>(&offered[i]) : &offered[i].basic;
    if (!accept(ctx, descriptor, user)) return 0;
  }
  return 1;
}

const DependencyBlock dependency = {
    .hostName = "Engine",
    .requiredVersion = EngineVersion,
    .services = family(41, 3),
    .maths = {4, 2, {KindStatic, 12, -1, -1, &dependency, nullptr, nullptr}, UsualFlags, 0},
};
const HostEntryTable* entryTable;
const ComponentRecord component = {
    .magic = ComponentMagic,
    .name = "test",
    .registerTypes = &offerTypes,
    .dependency = &dependency,
    .initialise = [](const HostEntryTable* table) -> i32 {
      entryTable = table;
      return 1;
    },
};

struct Values {
  u32 hosts[2];
  ClassExtension::Capacity capacity;
};
const PropertyRecord capacityValue = {
    .size = 4,
    .get = [](Context&, void* record, void* out) -> i32 {
      *static_cast<u32*>(out) = static_cast<Values*>(record)->capacity.capacity;
      return 1;
    },
    .set = [](Context&, void* record, const void* in) -> i32 {
      static_cast<Values*>(record)->capacity.capacity = *static_cast<const u32*>(in);
      return 1;
    },
};
const ClassExtension extension = {
    .recordSize = sizeof(Values),
    .init = [](Context&, void* record) -> i32 {
      static_cast<Values*>(record)->capacity.capacity = 128;
      return 1;
    },
    .property = [](u32 index) { return index == 0 ? &capacityValue : nullptr; },
};

TEST(Registration, TakesBothFormsAndLateParents) {
  host::Engine engine;
  offered = {shape(0x8001), family(0x8001, 0x8002), family(0x8002, 3), family(0x8003, 3, &extension)};
  ASSERT_TRUE(engine.loadComponent(component));
  EXPECT_TRUE(engine.loadComponent(component)) << "a second time changes nothing";
  engine.create(Shape::typeId).close();
  EXPECT_EQ(engine.context().types->parentClassOf(engine.context(), engine.context().classOf(0x8001)),
            engine.context().classOf(0x8002));
  EXPECT_EQ(engine.context().types->staticTableOf(engine.context(), 12), &dependency);
  EXPECT_EQ(entryTable->contextOfEngine(engine.handle(), 0), &engine.context());
  EXPECT_EQ(entryTable->contextOfEngine(engine.handle() + 1, 0), nullptr);

  EXPECT_EQ(engine.classValue(0x8003, 0), 128u);
  EXPECT_TRUE(engine.setClassValue(0x8003, 0, 256));
  EXPECT_EQ(engine.classValue(0x8003, 0), 256u);
  EXPECT_EQ(engine.classValue(0x8003, 1), std::nullopt);
  EXPECT_EQ(engine.classValue(0x8002, 0), std::nullopt);
}

TEST(Registration, RefusedComponentLeavesNothing) {
  ExtendedTypeDescriptor unknownKind = family(0x8002, 3), withoutClass = family(0x8002, 3);
  unknownKind.basic.kind = 5;
  withoutClass.basic.kind = KindConcrete;
  const std::vector<ExtendedTypeDescriptor> refused[] = {
      {family(0x8001, 3), family(0x8001, 4)},            // one id, two types
      {family(0x8001, 3), family(4, 3)},                 // an id of the host
      {family(0x8001, 0x8002)},                          // unknown parent
      {family(0x8001, 0x8002), family(0x8002, 0x8001)},  // a ring of parents
      {family(0x8001, 3), unknownKind},
      {family(0x8001, 3), withoutClass},
      {family(0x8001, 3), family(0x18001, 3)},  // ids have 16 bits
  };
  host::Engine engine;
  for (size_t i = 0; i < std::size(refused); i++) {
    SCOPED_TRACE(i);
    engine.clearError();
    offered = refused[i];
    EXPECT_FALSE(engine.loadComponent(component));
    EXPECT_NE(engine.lastError(), 0u);
    for (u32 id : {12, 41, 0x8001, 0x8002}) EXPECT_EQ(engine.context().classOf(id), nullptr) << id;
  }
  offered = {};
  ComponentRecord other = component;
  other.magic++;
  EXPECT_FALSE(engine.loadComponent(other));
  DependencyBlock newer = dependency;
  newer.requiredVersion++;
  other = component;
  other.dependency = &newer;
  EXPECT_FALSE(engine.loadComponent(other));
  EXPECT_TRUE(engine.loadComponent(component));
}

TEST(Registration, TellsWhyAFileIsOfNoUse) {
  host::Engine engine;
  EXPECT_FALSE(engine.loadComponent("/nowhere/libNothing.so"));
  EXPECT_EQ(lastErrorText(engine), "cannot open shared object file: No such file or directory");
  EXPECT_FALSE(engine.loadComponent("libm.so.6"));
  EXPECT_EQ(lastErrorText(engine), "the library is another one: it does not export TavorineHWR");
  EXPECT_FALSE(engine.loadFile("/nowhere/model.res"));
  EXPECT_EQ(lastErrorText(engine), "No such file or directory");

  // A reason goes with its error.
  EXPECT_FALSE(engine.load({}));
  EXPECT_EQ(lastErrorText(engine), host::errorText(engine.lastError()));
  EXPECT_FALSE(engine.loadFile("/"));
  engine.clearError();
  EXPECT_EQ(lastErrorText(engine), "no error was reported");
  for (const bool afterAnError : {false, true}) {
    EXPECT_FALSE(afterAnError && engine.loadFile("/"));
    engine.failAllocation(1);
    EXPECT_FALSE(engine.create(HostAlphabet::growableId));
    EXPECT_EQ(lastErrorText(engine), "out of memory") << afterAnError;
  }

  const struct {
    runtime::BlockHeader block;
    runtime::ObjectHeader object;
  } stored = {{NestedObjectTag, 1, sizeof stored.object}, {Shape::typeId, 0}};
  EXPECT_FALSE(engine.load({reinterpret_cast<const u8*>(&stored), sizeof stored}));
  EXPECT_EQ(lastErrorText(engine), "no component is loaded that knows such objects");
}

TEST(Registration, SurvivesFailingAllocations) {
  host::Engine engine;
  offered = {family(0x8001, 3, &extension), family(0x8002, 3, &extension)};
  const size_t blocks = engine.liveBlocks();
  for (u64 n = 1; n <= 2; n++) {
    engine.failAllocation(n);
    EXPECT_FALSE(engine.loadComponent(component));
    EXPECT_EQ(engine.context().classOf(0x8001), nullptr);
    EXPECT_EQ(engine.liveBlocks(), blocks);
  }
  EXPECT_TRUE(engine.loadComponent(component));
}

}  // namespace
}  // namespace tavorine
