/*
 * Checks a list of resources that may contain other lists: what it lets in, how nested lists look
 * when opened out, how it is stored and how long adding it takes. The fixture fills lists through
 * add and reads them back with flattened or values, whose order is then compared with one given by
 * hand or worked out by a simple model. The order of calls matters, since a list that sits in
 * another one can no longer be changed.
 */
#include "recognizer/resource_list.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <random>

#include "component.h"
#include "linguistic/language_resource.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Resources = std::vector<const Object*>;

class ResourceListTest : public testing::Test {
 protected:
  host::Object simple(u16 value) {
    host::Object resource = engine.create(SimpleResource317::typeId);
    if (resource) resource.as<SimpleResource317>()->value = value;
    return resource;
  }
  host::Object list(std::initializer_list<const host::Object*> items = {}) {
    host::Object made = engine.create(ResourceList::typeId);
    for (const host::Object* item : items) EXPECT_TRUE(add(made, *item));
    return made;
  }
  bool add(const host::Object& to, const host::Object& what) { return to.as<ResourceList>()->add(ctx, what.get()); }
  Resources flattened(const host::Object& object) {
    auto& list = *object.as<ResourceList>();
    Resources all;
    for (u32 i = 0; i < list.flattenedCount(ctx); i++) all.push_back(list.flattenedItem(ctx, i));
    return all;
  }
  std::vector<u16> values(const host::Object& object) {
    std::vector<u16> all;
    for (const Object* each : flattened(object)) all.push_back(static_cast<const SimpleResource317*>(each)->value);
    return all;
  }
  // Takes operations that return a bool as well as those that return a pointer: false and null
  // both count as refused.
  template <class F>
  void expectRefused(u32 error, F operation) {
    engine.clearError();
    EXPECT_FALSE(operation());
    EXPECT_EQ(engine.lastError(), error);
  }

  TestEngine engine{TavorineHWR};
  Context& ctx = engine.ctx;
};

TEST_F(ResourceListTest, HoldsEachResourceOnce) {
  host::Object a = simple(1), b = simple(2), other = engine.makeAlphabet({});
  host::Object inner = list({&a}), outer = list({&inner, &b});
  auto& resources = *outer.as<ResourceList>();
  EXPECT_TRUE(resources.add(ctx, b.get()));
  EXPECT_EQ(resources.count(ctx), 2u);
  EXPECT_EQ(resources.get(ctx, 1), b.get());
  EXPECT_TRUE(resources.containsResource(ctx, a.get()));
  // Nested contents count too: the two lists outer and inner, then a and b, with b counted once
  // although it was added twice.
  EXPECT_EQ(resources.resourceMemorySize(ctx), 2 * (sizeof(ResourceBase) + 24) + 2 * sizeof(SimpleResource317));

  expectRefused(ErrorIndexOutOfRange, [&] { return resources.get(ctx, 2); });
  expectRefused(ErrorIndexOutOfRange, [&] { return resources.flattenedItem(ctx, 2); });
  expectRefused(ErrorArgumentMismatch, [&] { return add(outer, other); });
  expectRefused(ErrorArgumentMismatch, [&] { return add(outer, outer); });
  // This would close a circle. Inner is also in use here, yet the circle is what gets reported.
  expectRefused(ErrorArgumentMismatch, [&] { return add(inner, outer); });
  // Inner belongs to outer by now, so it can neither gain nor lose a member until it is taken out
  // again.
  expectRefused(ErrorObjectInUse, [&] { return add(inner, b); });
  expectRefused(ErrorObjectInUse, [&] { return inner.as<ResourceList>()->remove(ctx, a.get()); });
  expectRefused(ErrorArgumentMismatch, [&] { return resources.remove(ctx, a.get()); });
  EXPECT_TRUE(resources.remove(ctx, inner.get()));
  EXPECT_EQ(values(outer), (std::vector<u16>{2}));
}

TEST_F(ResourceListTest, FlattensToFirstOccurrences) {
  std::mt19937 random(7);
  for (i32 round = 0; round < 200; round++) {
    std::vector<host::Object> leaves, lists;
    std::vector<Resources> expected;  // of each list
    for (u16 i = 0; i < 5; i++) leaves.push_back(simple(i));
    for (i32 i = 0; i < 5; i++) {
      lists.push_back(list());
      Resources& all = expected.emplace_back();
      for (u32 added = random() % 5; added > 0; added--) {
        // Only lists that are finished go into others, so there are no circles.
        const u32 pick = random() % u32(leaves.size() + lists.size() - 1);
        // With 5 leaves and 3 lists pick runs from 0 to 6: 0 to 4 are leaves, 5 and 6 are lists[0]
        // and lists[1], and lists[2] is the one being filled.
        const bool isLeaf = pick < leaves.size();
        ASSERT_TRUE(add(lists.back(), isLeaf ? leaves[pick] : lists[pick - leaves.size()]));
        const Resources brought = isLeaf ? Resources{leaves[pick].get()} : expected[pick - leaves.size()];
        // A resource keeps the place where it was first met: {a, b} followed by {b, c, a} gives
        // {a, b, c}.
        for (const Object* each : brought) {
          if (std::ranges::find(all, each) == all.end()) all.push_back(each);
        }
      }
      ASSERT_EQ(flattened(lists.back()), all);
    }
  }
}

TEST_F(ResourceListTest, IsStoredFlat) {
  host::Object a = simple(1), b = simple(2), c = simple(3);
  host::Object inner = list({&b, &c, &a}), outer = list({&a, &inner, &b});
  const auto stored = engine.save(outer);
  ASSERT_TRUE(stored);
  host::Object loaded = engine.load(*stored);
  ASSERT_TRUE(loaded);
  // Opened out, outer reads a, then b, c, a, then b, which is 1, 2, 3 without the repeats. The
  // loaded list has these three as direct members and no inner list.
  EXPECT_EQ(values(loaded), (std::vector<u16>{1, 2, 3}));
  EXPECT_EQ(loaded.as<ResourceList>()->count(ctx), 3u);
  sweepStoredForm(engine, outer, [&](host::Object& object) {
    if (object.typeId() == ResourceList::typeId) flattened(object);
  });
}

TEST_F(ResourceListTest, ReadsOlderForms) {
  const auto stored = [](u16 version, u32 typeId) {
    StoredBytes bytes(ResourceList::typeId, version);
    bytes.add(2u);
    for (u16 value : {5, 6}) {
      bytes.add(NestedObjectTag, u16(265), 10u, typeId, 0u, value);
      // Version 257 pads between items, so that the next one begins at a multiple of 4. Nothing
      // follows the value 6, so it gets no padding.
      if (version == 257 && value == 5) bytes.align(4);
    }
    return bytes.bytes();
  };
  for (u16 version : {256, 257}) {
    host::Object loaded = engine.load(stored(version, SimpleResource317::typeId));
    ASSERT_TRUE(loaded) << version;
    EXPECT_EQ(values(loaded), (std::vector<u16>{5, 6}));
  }
  EXPECT_FALSE(engine.load(stored(256, HostAlphabet::growableId))) << "no resource";
}

TEST_F(ResourceListTest, IsAddedAndRemovedWithoutAWalkForEachItem) {
  constexpr u32 count = 2000;
  host::Object made = list(), recognizer = engine.create(TypeId::SimpleRecognizer);
  for (u32 i = 0; i < count; i++) ASSERT_TRUE(add(made, engine.create(TypeId::LabelFilter)));
  host::Object loaded = engine.load(*engine.save(made));
  // One walk is the measure, so that slow machines and checked builds pass too.
  const std::clock_t start = std::clock();
  ASSERT_EQ(loaded.as<ResourceList>()->flattenedCount(ctx), count);
  const std::clock_t walked = std::clock();
  ASSERT_TRUE(engine.addResource(recognizer, loaded) && engine.removeResource(recognizer, loaded));
  // With a walk of 1 ms the limit is 50 + 100 ms, while a walk for each of the 2000 items would
  // take about 2000 ms. The fixed tenth of a second helps when the clock is too coarse to time one
  // walk.
  EXPECT_LT(std::clock() - walked, 50 * (walked - start) + CLOCKS_PER_SEC / 10);
}

}  // namespace
}  // namespace tavorine
