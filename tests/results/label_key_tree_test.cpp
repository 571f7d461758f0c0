/*
 * Checks the packed key that names a place and an alternative, and the tree that keeps label
 * entries under such keys. The key test packs numbers and reads them back, up to the ends of their
 * ranges. The tree tests get a new store each: adding at a place returns an index, the place with
 * that index makes the key of the entry, and lookups by key must agree with a std::map model or a
 * table of expected labels.
 */
#include "results/store/label_key_tree.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "results/store/label_store.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

TEST(PackedLabelKey, NamesAPlaceAndAnAlternative) {
  // The outer positions are the ends of a signed 21-bit number; hypotheses go up to 16383, the
  // largest number of 14 bits.
  for (i32 position : {-1048576, -1, 0, 77, 1048575}) {
    for (u32 hypothesis : {0u, 2047u, 2048u, 16383u}) {
      const auto place = PackedLabelKey::ofHypothesis(position, hypothesis);
      EXPECT_FALSE(place.isDistance());
      EXPECT_EQ(place.position(), position);
      EXPECT_EQ(place.hypothesis(), hypothesis);
    }
    for (i32 distance : {-1, -2049, -16384}) {
      const auto place = PackedLabelKey::ofDistance(position, distance, true);
      EXPECT_TRUE(place.isDistance() && place.beforeInk());
      EXPECT_EQ(place.position(), position);
      EXPECT_EQ(place.distance(), distance);
    }
  }
  const auto place = PackedLabelKey::ofHypothesis(-5, 9);
  for (i32 alternative : {-1, 0, 32767}) {
    const auto key = place.withAlternative(alternative);
    EXPECT_EQ(key.alternative(), alternative);
    EXPECT_EQ(key.node(), place);
  }
  // Position -5 fills the low 21 bits as 0x1FFFFB, hypothesis 9 starts at bit 21 (9 << 21 is
  // 0x1200000) and alternative 3 at bit 36.
  EXPECT_EQ(place.withAlternative(3).bits(), 0x0000003001200000u + 0x1FFFFB);
  EXPECT_TRUE(PackedLabelKey().isNone());
  // Distances are clamped to -16384 to -1, so 5 becomes -1 and -20000 becomes -16384.
  EXPECT_EQ(PackedLabelKey::ofDistance(1, 5).distance(), -1) << "would name a hypothesis";
  EXPECT_EQ(PackedLabelKey::ofDistance(1, -20000).distance(), -16384);
}

class LabelKeyTreeTest : public testing::Test {
 protected:
  Label codeOf(PackedLabelKey key) { return codeOfResultItem(ctx, *store->keyTree.labelEntryOfKey(ctx, key), *store); }

  TestEngine engine{describe<LabelHelper627>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
  Owned<LabelHelper627> store = create<LabelHelper627>(ctx);
};

TEST_F(LabelKeyTreeTest, FindsWhatAModelFinds) {
  std::mt19937 random(1);
  // The tags of each place in the order they were added; a tag's index here is the alternative
  // that the tree must return.
  std::map<u64, std::vector<i32>> model;
  LabelKeyTree& tree = store->keyTree;
  for (u32 step = 0; step < 20000; step++) {
    // Rising, falling and scattered keys
    const i32 position = step % 3 == 0 ? i32(step) : step % 3 == 1 ? -i32(step) : i32(random() % 500);
    const auto place = PackedLabelKey::ofHypothesis(position, random() % 4);
    const i32 tag = i32(random() % 5) - 1;
    auto& tags = model[place.bits()];
    const auto known = std::ranges::find(tags, tag);
    // Tag -1 matches nothing, so it adds an entry each time: with tags {2, -1}, tag 2 gives index
    // 0 and another -1 gives 2.
    const bool expectOld = tag != -1 && known != tags.end();
    const i32 expected = i32(expectOld ? known - tags.begin() : std::ssize(tags));
    if (!expectOld) tags.push_back(tag);

    // Neither true nor false, so a call that leaves it unwritten fails the check.
    u8 existed = 2;
    ASSERT_EQ(tree.addLabelEntry(ctx, place.withAlternative(i32(random() % 9)), tag, &existed), expected);
    ASSERT_EQ(existed, expectOld);
  }
  ASSERT_EQ(tree.all().size(), model.size());
  for (const LabelNode* node : tree.all()) {
    const auto& tags = model.at(node->key.bits());
    ASSERT_EQ(tree.findLabelNode(ctx, node->key), node);
    ASSERT_EQ(tree.labelEntryOfKey(ctx, node->key.withAlternative(-1)), nullptr);
    ASSERT_EQ(tree.labelEntryOfKey(ctx, node->key.withAlternative(i32(tags.size()))), nullptr);
    ASSERT_EQ(tree.labelEntryOfKey(ctx, node->key.withAlternative(i32(tags.size()) - 1))->tag, tags.back());
  }
  EXPECT_EQ(tree.findLabelNode(ctx, PackedLabelKey::ofHypothesis(0, 99)), nullptr);
  tree.clearLabelKeyTree(ctx);
  EXPECT_TRUE(tree.all().empty());
}

TEST_F(LabelKeyTreeTest, KeepsLabelsAndRunsOfBlanks) {
  LabelKeyTree& tree = store->keyTree;
  struct Case {
    std::vector<Label> labels;
    Label code;
    u32 count;
  };
  const Case cases[] = {{{}, LabelLineBreak, 0},
                        {{7, 8}, 7, 1},
                        {{LabelSpace, LabelSpace, LabelSpace}, LabelSpace, 3},
                        {{LabelLineBreak}, LabelLineBreak, 1},
                        {std::vector<Label>(20000, LabelNoBreakSpace), LabelNoBreakSpace, 16383}};
  const auto place = PackedLabelKey::ofHypothesis(1, 0);
  for (const Case& c : cases) {
    const auto key = place.withAlternative(tree.addLabelEntry(ctx, place, -1));
    // Setting the labels must keep this bit, which is checked below.
    tree.labelEntryOfKey(ctx, key)->kind |= LabelEntry::OtherShapeClass;
    ASSERT_TRUE(tree.setLabelEntryLabel(ctx, key, c.labels));
    const LabelEntry& entry = *tree.labelEntryOfKey(ctx, key);
    EXPECT_EQ(codeOf(key), c.code);
    EXPECT_EQ(labelCountOfEntry(ctx, entry), c.count);
    EXPECT_NE(entry.kind & LabelEntry::OtherShapeClass, 0);

    // Labels are written up against the end: three blanks in a room of four leave slot 0 alone and
    // return the address of slot 1. A room that is one slot too short gives null.
    std::vector<Label> room(c.count + 1, 1);
    Label* end = room.data() + room.size();
    EXPECT_EQ(tree.writeEntryLabels(ctx, *store, key, room.data(), end), room.data() + 1);
    EXPECT_EQ(std::ranges::count(room, c.code), i64(c.count));
    if (c.count > 0) {
      EXPECT_EQ(tree.writeEntryLabels(ctx, *store, key, room.data() + 2, end), nullptr);
    }
  }
  tree.dropLastLabelEntry(ctx, place);
  EXPECT_EQ(tree.findLabelNode(ctx, place)->entries.count(), std::size(cases) - 1);
  EXPECT_FALSE(tree.setLabelEntryLabel(ctx, place.withAlternative(40), {}));
}

}  // namespace
}  // namespace tavorine
