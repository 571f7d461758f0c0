/*
 * Checks a filter that decides which labels of an alphabet are allowed, based on a set of code
 * units. Without a set it allows everything; marks and unmarks then build on each other in call
 * order until the set is dropped. The allowed helper applies the filter to an alphabet of five
 * labels and spells out what remains, so each state can be compared as a string. The last two
 * tests load earlier layouts: a set without its version, and a list of rules that has to be turned
 * into the same kind of answer.
 */
#include "resources/label_filter_resource.h"

#include <gtest/gtest.h>

#include <string>

#include "core/labels/text_services.h"
#include "support/alphabets.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

class LabelFilterTest : public testing::Test {
 protected:
  TextCursor text(std::string_view bytes) { return wholeTextCursor(utf8Text(engine.ctx, bytes)); }
  /// What is left of the alphabet: a letter for each allowed label.
  std::string allowed(LabelFilterResource& filter) {
    // One bit for each label, lowest first. Bits 0 to 4 start clear, so the letters found
    // afterwards come from the filter; bit 6 lies past the five labels and is not looked at.
    u8 mask[1] = {0x40};
    EXPECT_TRUE(filter.applyMaskMode(engine.ctx, alphabet.as<HostAlphabet>(), HostFilterSet::Set, mask));
    std::string labels;
    for (u32 label = 0; label < 5; label++) {
      // The letters must stand in the order of the alphabet below, as the label is the index into
      // both.
      if (mask[0] >> label & 1) labels += "abAB7"[label];
    }
    return labels;
  }

  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<LabelFilterResource>(KindConcrete, TypeId::ResourceBase)};
  host::Object alphabet = makeAlphabet(engine, {"a", "b", "A", "B", "7"});
  host::Object object = engine.create(LabelFilterResource::typeId);
  LabelFilterResource& filter = *object.as<LabelFilterResource>();
};

TEST_F(LabelFilterTest, AllowsEverythingWithoutASet) {
  Context& ctx = engine.ctx;
  const auto* labels = alphabet.as<HostAlphabet>();
  EXPECT_EQ(allowed(filter), "abAB7");
  EXPECT_TRUE(filter.isCodeUnitAllowed(ctx, 'x') && filter.acceptsLabelSet(ctx, labels));
  EXPECT_TRUE(filter.acceptsClassifierResource(ctx, nullptr));
  // Without a set the filter acts as all ones, even for the three bits past the alphabet.
  // Depending on the mode, 0x5A is filled, kept, inverted to 0xA5 or cleared.
  constexpr u8 expected[] = {0xFF, 0x5A, 0xA5, 0x00, 0xA5, 0x5A};
  for (u32 mode = 0; mode < std::size(expected); mode++) {
    u8 mask = 0x5A;
    EXPECT_TRUE(filter.applyMaskMode(ctx, labels, mode, &mask));
    EXPECT_EQ(mask, expected[mode]) << mode;
  }
}

TEST_F(LabelFilterTest, MarksAndUnmarks) {
  Context& ctx = engine.ctx;
  const TextCursor a = text("a"), seven = text("7");
  // Unmarking without a set starts from everything allowed, so only "a" goes.
  EXPECT_TRUE(filter.unmarkText(ctx, &a));
  EXPECT_EQ(allowed(filter), "bAB7");
  EXPECT_FALSE(filter.isTextAllowed(ctx, &a));
  EXPECT_TRUE(filter.unmarkAll(ctx));
  EXPECT_FALSE(filter.acceptsLabelSet(ctx, alphabet.as<HostAlphabet>()));
  EXPECT_TRUE(filter.markText(ctx, &seven));
  EXPECT_TRUE(filter.acceptsLabelSet(ctx, alphabet.as<HostAlphabet>()));
  EXPECT_EQ(allowed(filter), "7");

  // A rule starts with a mask and the value that the masked unit must have. 0xFF00 clears the low
  // byte, so 0x0041 can never come out.
  EXPECT_TRUE(filter.markMatching(ctx, {0xFF00, 0x0041})) << "matches nothing";
  EXPECT_EQ(allowed(filter), "7");
  // Takes the units 0x60 to 0x7F, among them 'a' with 0x61. 'A' gives 0x40 and '7' gives 0x20, so
  // neither matches.
  EXPECT_TRUE(filter.markMatching(ctx, {0xFFE0, 0x0060}));
  EXPECT_EQ(allowed(filter), "ab7");
  // The last three numbers are a second mask and the range its result must lie in. 'B' is 0x42 and
  // gives 2, which is inside; 'A' gives 1 and stays out.
  EXPECT_TRUE(filter.markMatching(ctx, {0xFFE0, 0x0040, 0x001F, 2, 26}));
  EXPECT_EQ(allowed(filter), "abB7");
  EXPECT_TRUE(filter.unmarkMatching(ctx, {0xFFFF, 'b'}));
  EXPECT_EQ(allowed(filter), "aB7");
  EXPECT_TRUE(filter.markMatching(ctx, {0, 0}));
  EXPECT_EQ(allowed(filter), "abAB7");
  // An emptied set allows nothing, but dropping it brings back the state without a set, which
  // allows everything.
  EXPECT_TRUE(filter.unmarkMatching(ctx, {0, 0}) && filter.dropFilterSet(ctx));
  EXPECT_EQ(allowed(filter), "abAB7");
}

TEST_F(LabelFilterTest, SurvivesItsStoredForm) {
  Context& ctx = engine.ctx;
  EXPECT_FALSE(engine.create(LabelFilterResource::typeId, "x", 1));
  EXPECT_EQ(engine.lastError(), ErrorBadInitArguments);
  EXPECT_TRUE(engine.create(LabelFilterResource::typeId, nullptr, 0));
  {
    host::Object loaded = engine.load(*engine.save(object));
    EXPECT_EQ(allowed(*loaded.as<LabelFilterResource>()), "abAB7");
  }
  const TextCursor a = text("a"), seven = text("7");
  ASSERT_TRUE(filter.unmarkText(ctx, &a));
  const u32 size = engine.get<u32>(object, MemoryFootprintProperty).value();
  // The set made by the unmark has to be counted on top of the object itself.
  EXPECT_GT(size, sizeof filter);
  sweepStoredForm(engine, object, [&](host::Object& loaded) { allowed(*loaded.as<LabelFilterResource>()); });
  host::Object loaded = engine.load(*engine.save(object));
  EXPECT_EQ(allowed(*loaded.as<LabelFilterResource>()), "bAB7");
  EXPECT_TRUE(filter.unmarkText(ctx, &seven)) << "can be changed after it was stored";
  EXPECT_EQ(allowed(filter), "bAB");

  // The inner object takes over the filter as it is now, so it also lacks the 7 that was unmarked
  // after saving.
  host::Object copy = engine.adopt(ctx.queries->createInnerObject(ctx, &filter, nullptr, 0));
  EXPECT_EQ(allowed(*copy.as<LabelFilterResource>()), "bAB");
}

TEST_F(LabelFilterTest, ReadsASetWithoutItsVersion) {
  const TextCursor a = text("a");
  ASSERT_TRUE(filter.unmarkText(engine.ctx, &a));
  const std::vector<u8> present = engine.save(object).value();
  // 72 bytes and one more byte, which is 1 here, follow the header. This puts the set's version at
  // 89, where the bytes 0, 1 are 256 in little endian.
  constexpr size_t Header = 16, SetVersion = Header + 72 + 1;
  ASSERT_EQ(std::tuple(present[SetVersion - 1], present[SetVersion], present[SetVersion + 1]), std::tuple(1, 0, 1));
  StoredBytes older(LabelFilterResource::typeId, 267);
  // Takes the bytes 16 to 88 and goes on at 91, so only the two version bytes are left out.
  older.addAll(std::span(present).first(SetVersion).subspan(Header));
  host::Object loaded = engine.load(older.addAll(std::span(present).subspan(SetVersion + 2)).bytes());
  ASSERT_TRUE(loaded);
  EXPECT_EQ(allowed(*loaded.as<LabelFilterResource>()), "bAB7");
}

TEST_F(LabelFilterTest, ReadsOlderRules) {
  // All of A to Z, then without B. The third rule is none, the last one is for a single unit.
  const auto rules = [](u16 version) {
    StoredBytes bytes(LabelFilterResource::typeId, version);
    if (version >= 266) bytes.fill(60).add(0xFFFFFFFF, 1u, 2u);
    bytes.add(4u);
    // Each rule is 0 to mark or 1 to unmark, then mask, value, second mask and range. The first
    // also takes lower case, as 'a' & 0xFFC0 is 0x40. The second has to be applied after it, or B
    // would be allowed again. Mask 0x00FF can never give 0x161.
    const u16 values[][6] = {{0, 0xFFC0, 0x40, 0x1F, 1, 26},
                             {1, 0xFFFF, 'B', 0, 0, 0},
                             {0, 0x00FF, 0x161, 0, 0, 0},
                             {0, 0xFFFF, '7', 0, 0, 0}};
    for (const auto& rule : values) {
      if (version <= 262) {
        // Up to 262 this field has 32 bits. The 5 in its upper half must not change what the rule
        // does.
        bytes.add(u32(0x50000 + rule[0]));
      } else {
        bytes.add(rule[0]);
      }
      bytes.addAll(std::span(rule).subspan(1));
    }
    return bytes.bytes();
  };
  for (const u16 version : {262, 265, 266}) {
    host::Object loaded = engine.load(rules(version));
    ASSERT_TRUE(loaded) << version;
    EXPECT_EQ(allowed(*loaded.as<LabelFilterResource>()), "abA7");
  }
  forEachFailingAllocation(engine, [&] { return bool(engine.load(rules(266))); });

  // Announces a million rules but has four bytes after the count, so the load must fail.
  const auto cut = StoredBytes(LabelFilterResource::typeId, 265).add(1000000u).add(0u).bytes();
  EXPECT_FALSE(engine.load(cut));
}

}  // namespace
}  // namespace tavorine
