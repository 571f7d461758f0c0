/*
 * Checks what a resource gets from ResourceBase alone: a name, two words, a memory size, a buffer
 * capacity kept per class, and the stored form in its present and older layouts. PlainResource
 * adds no data of its own, so what a test sees comes from the base. GoogleTest builds the fixture
 * anew for each test, so a name or word set in one test does not reach the next.
 */
#include "families/resource_base.h"

#include <gtest/gtest.h>

#include <string>

#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

/// The smallest possible resource.
struct PlainResource final : ResourceBase {
  static constexpr u32 typeId = 0x9001;
  static const Methods table;
  static const InterfaceEntry interfaces[];
};
// constinit rejects an initialiser that would have to run at start-up, so both tables are ready
// before an engine describes the type.
constinit const ResourceBase::Methods PlainResource::table = resourceMethods<PlainResource>();
constinit const InterfaceEntry PlainResource::interfaces[] = {
    {Persistable::interfaceId, &persistableResource<PlainResource>}, {}};

class ResourceBaseTest : public testing::Test {
 protected:
  // On return, length holds the full length of the name even when the room was shorter, so it must
  // not be taken for the number of bytes written.
  std::optional<ResourceBase::Name> name(const host::Object& object, char* room, u32 length) {
    ResourceBase::Name value = {room, length};
    if (!object.as<ResourceBase>()->getResourceName(engine.ctx, &value)) return std::nullopt;
    return value;
  }
  bool setName(std::string_view text) {
    return engine.set(resource, ResourceNameProperty, ResourceBase::Name{text.data(), u32(text.size())});
  }

  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<PlainResource>(KindConcrete, TypeId::ResourceBase)};
  // Must stay below engine: members are built in order of declaration and destroyed in reverse, so
  // the resource goes before its engine.
  host::Object resource = engine.create(PlainResource::typeId);
};

TEST_F(ResourceBaseTest, HasAName) {
  // The name array has 56 bytes, so 56 letters fill it with no NUL at the end, and 57 are refused.
  const std::string longest(56, 'x'), tooLong(57, 'x');
  for (const std::string& good : {std::string("en_GB/letters-2+a.b"), longest, std::string()}) {
    // Another name is set first, so that the empty one has something to replace.
    EXPECT_TRUE(setName("old") && setName(good));
    EXPECT_EQ(engine.resourceName(resource), good);
  }
  const ResourceBase::Name untilNul = {"until-nul", 0xFFFFFFFF};
  EXPECT_TRUE(engine.set(resource, ResourceNameProperty, untilNul));
  EXPECT_EQ(engine.resourceName(resource), "until-nul");
  for (std::string_view bad : {std::string_view("a b"), std::string_view("caf\xC3\xA9"), std::string_view(tooLong)}) {
    EXPECT_FALSE(setName(bad));
    EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
    EXPECT_EQ(engine.resourceName(resource), "until-nul");
  }
  EXPECT_FALSE(engine.set(resource, ResourceNameProperty, ResourceBase::Name{nullptr, 4}));
  EXPECT_EQ(engine.lastError(), ErrorBadBuffer);

  // Two bytes of room take "un" out of nine letters, and no NUL is written behind them.
  char room[5] = "####";
  EXPECT_EQ(name(resource, room, 2)->length, 9u);
  EXPECT_STREQ(room, "un##");
  EXPECT_EQ(engine.get<CallerTextBuffer>(resource, ResourceNameProperty)->length, 9u);
  EXPECT_TRUE(engine.reset(resource, ResourceNameProperty));
  EXPECT_EQ(engine.resourceName(resource), "");
}

TEST_F(ResourceBaseTest, HasWordsAndASize) {
  const auto word = [&](u32 id) { return engine.get<u32>(resource, id); };
  EXPECT_EQ(word(ResourceWordProperty), 0x01000000u);
  EXPECT_EQ(word(ResourceGroupProperty), 0u);
  EXPECT_TRUE(engine.set(resource, ResourceWordProperty, 5u));
  EXPECT_TRUE(engine.set(resource, ResourceGroupProperty, 6u));
  EXPECT_EQ(word(ResourceWordProperty), 5u);
  EXPECT_EQ(word(ResourceGroupProperty), 6u);
  EXPECT_TRUE(engine.reset(resource, ResourceWordProperty));
  EXPECT_TRUE(engine.reset(resource, ResourceGroupProperty));
  EXPECT_EQ(word(ResourceWordProperty), 0x01000000u);
  EXPECT_EQ(word(ResourceGroupProperty), 0u);
  EXPECT_EQ(word(MemoryFootprintProperty), sizeof(ResourceBase) + 64);
}

TEST_F(ResourceBaseTest, SharesABufferCapacity) {
  EXPECT_EQ(engine.classValue(307, BufferCapacityProperty), 128u);
  EXPECT_EQ(engine.classValue(307, BufferUsedProperty), 0u);
  // 17 comes back as 32: the capacity is rounded up, not kept as given.
  EXPECT_TRUE(engine.setClassValue(307, BufferCapacityProperty, 17));
  EXPECT_EQ(engine.classValue(307, BufferCapacityProperty), 32u);
  EXPECT_FALSE(engine.setClassValue(307, BufferUsedProperty, 1));
  EXPECT_FALSE(engine.classValue(PlainResource::typeId, BufferCapacityProperty)) << "belongs to the family alone";
}

TEST_F(ResourceBaseTest, SurvivesItsStoredForm) {
  ASSERT_TRUE(setName("letters"));
  ASSERT_TRUE(engine.set(resource, ResourceWordProperty, 0xFFFFFFFFu));
  resource.as<ResourceBase>()->leadWord = 77;
  const auto stored = engine.save(resource);
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->size(), 16u + 72);
  host::Object loaded = engine.load(*stored);
  EXPECT_EQ(engine.resourceName(loaded), "letters");
  EXPECT_EQ(loaded.as<ResourceBase>()->leadWord, 77u);
  sweepStoredForm(engine, resource);
}

TEST_F(ResourceBaseTest, ReadsTheOlderForm) {
  // Without a marker; the name is scrambled up to its last byte only.
  char name[ResourceBase::NameSize] = "short", scrambled[ResourceBase::NameSize];
  scrambleResourceName(name, scrambled, false);
  // The payload is 4 + 56 + 8 = 68 bytes: a word, the name, then two words whose different values
  // would give away a swap.
  const auto bytes = StoredBytes(PlainResource::typeId, 255).add(1u).addAll(scrambled).add(2u, 3u).bytes();
  EXPECT_EQ(bytes.size(), 16u + 68);
  host::Object loaded = engine.load(bytes);
  ASSERT_TRUE(loaded);
  EXPECT_EQ(engine.resourceName(loaded), "short");
  // The whole array is compared, so the zero bytes behind the text must come back too, not just
  // the part up to the first NUL.
  EXPECT_TRUE(std::ranges::equal(loaded.as<ResourceBase>()->name, name));
  EXPECT_EQ(loaded.as<ResourceBase>()->resourceWord, 2u);
  EXPECT_EQ(loaded.as<ResourceBase>()->groupWord, 3u);
}

}  // namespace
}  // namespace tavorine
