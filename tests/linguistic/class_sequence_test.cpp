// Sequences of classes: "x" alone, or any row of the letters a and b, which follow each other, and c, which ends it.
#include "linguistic/class_sequence_resource.h"
#include "linguistic/grammar_fixture.h"
#include "linguistic/old_streams.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

// Stands in the stored costs for a step that is not allowed; the words accepted from such a stream
// contain no step that is stored with it.
constexpr f32 Never = 8192;

// The stored form is put together value by value in stored(), loaded by the engine and then walked
// with words and arcsOf. GrammarTest does not register this resource type, so SetUp has to do it
// before a test can load or create one.
class ClassSequenceTest : public GrammarTest {
 protected:
  void SetUp() override {
    ASSERT_TRUE(engine.registerType(describe<AutomatonResource316>(KindConcrete, TypeId::LinguisticResource)));
  }

  static StoredBytes stored(u16 version, bool isFlagged = false) {
    StoredBytes bytes(AutomatonResource316::typeId, version);
    // The base settings come first, except in a flagged older stream, which gets them after
    // everything else.
    if (version > 513) {
      addBaseWithAlphabet(bytes, 769, "xabc");
    } else if (!isFlagged) {
      addOldBase(bytes);
    }
    bytes.add(u8(isFlagged ? 0xA0 : 9));
    // Width does not simply grow with the version: 266 is wide only when flagged, 300 and 513 are
    // wide, and 512 is narrow. It decides the size of the next two numbers and whether each block
    // of costs has its extra values.
    const bool isWide = version > 265 && version != 512 && (version != 266 || isFlagged);
    isWide ? bytes.add(u16(1), u16(2)) : bytes.add(u8(1), u8(2));
    bytes.add(u8(1), u8(2), u8(1), u8(77), u8(78));
    if (version > 260) bytes.align(4);
    for (u32 kind = 0; kind < (version > 257 ? 3u : 1u); kind++) {
      bytes.add(0.5f);
      if (isWide) bytes.add(0.0f);
      bytes.add(1.0f, Never);
      if (isWide) bytes.add(0.25f, 0.0f);
      bytes.add(2.0f, Never, 3.0f, Never);  // from ab and c to ab, then to c
    }
    bytes.add(u16('x'), u16('a'), u16('b'), u16('c'));
    if (isFlagged) addFlaggedBase(bytes);
    return bytes;
  }
};

TEST_F(ClassSequenceTest, GivesTheStepsBetweenClasses) {
  const host::Object object = engine.load(stored(514).bytes());
  ASSERT_TRUE(object) << std::hex << engine.lastError();
  // There are 22 words: the empty one, x, 2 single letters, 4 + 2 words of two symbols and 8 + 4
  // of three. "c" alone is missing because c can only end a row that has begun.
  EXPECT_EQ(words(object, 3),
            (std::set<std::string>{"",    "x",   "a",   "b",   "aa",  "ab",  "ba",  "bb",  "ac",  "bc",  "aaa",
                                   "aab", "aba", "abb", "baa", "bab", "bba", "bbb", "aac", "abc", "bac", "bbc"}));
  auto& resource = *object.as<LabeledResource>();
  Context& ctx = engine.ctx;
  object.as<LinguisticResource>()->weight = 0.5f;
  CostTable* costs = resource.createCostTable(ctx, ClassifierKind::Segments);
  // State 2 is reached by a, and leads on to a, b and c. Costs are divided by the weight: the
  // stored 2.0 and 3.0 become 4 and 6 units at weight 0.5.
  const auto arcs = arcsOf(resource, 2, costs);
  ASSERT_EQ(arcs.size(), 3u);
  EXPECT_EQ(std::tuple(arcs[0].target, arcs[0].label, arcs[0].cost), std::tuple(2u, 1, 4 * CostUnit));
  EXPECT_EQ(std::tuple(arcs[2].target, arcs[2].label, arcs[2].cost), std::tuple(4u, 3, 6 * CostUnit));
  EXPECT_TRUE(arcsOf(resource, 1, costs).empty() && arcsOf(resource, 4, costs).empty());
  EXPECT_EQ(resource.finalCost(ctx, costs, 3), CostUnit / 2);
  EXPECT_TRUE(resource.isSuccessorInRange(ctx, 0, 1) && resource.isSuccessorInRange(ctx, 2, 4));
  EXPECT_FALSE(resource.isSuccessorInRange(ctx, 1, 2) || resource.isSuccessorInRange(ctx, 2, 1));
  resource.freeCostTable(ctx, costs);

  // With a weight of zero every cost becomes impossible, so the start has no arcs left and even an
  // accepting state has no final cost.
  object.as<LinguisticResource>()->weight = 0;
  costs = resource.createCostTable(ctx, ClassifierKind::Ink);
  EXPECT_TRUE(arcsOf(resource, 0, costs).empty());
  EXPECT_EQ(resource.finalCost(ctx, costs, 1), CostImpossible);
  resource.freeCostTable(ctx, costs);
  EXPECT_FALSE(resource.createCostTable(ctx, ClassifierKind(TypeId::IdeographicMixedResource)));
}

TEST_F(ClassSequenceTest, IsStored) {
  const auto bytes = stored(514).bytes();
  host::Object object = engine.load(bytes);
  EXPECT_EQ(engine.save(object), bytes);
  const auto use = [&](host::Object& loaded) { words(loaded, 2); };
  sweepStoredForm(engine, object, use);
  const auto expected = words(object, 3);
  // The versions lie on both sides of each threshold in stored(), such as 257 and 258 for the
  // number of cost blocks or 260 and 261 for the alignment. All must accept the same words as the
  // current form.
  for (const u16 version : {256, 257, 258, 260, 261, 265, 266, 300, 512, 513}) {
    for (const bool isFlagged : {false, true}) {
      SCOPED_TRACE(testing::Message() << "version " << version << (isFlagged ? ", flagged" : ""));
      host::Object loaded = engine.load(stored(version, isFlagged).bytes());
      ASSERT_TRUE(loaded) << std::hex << engine.lastError();
      EXPECT_EQ(words(loaded, 3), expected);
      EXPECT_EQ(engine.get<f32>(loaded, ResourceWeightProperty), 0.5f);
      EXPECT_TRUE(engine.save(loaded));
      sweepDamagedForm(engine, stored(version, isFlagged).bytes(), use);
    }
  }
}

TEST_F(ClassSequenceTest, MatchesExactlyAtFirst) {
  host::Object object = engine.create(AutomatonResource316::typeId, nullptr, 0);
  EXPECT_FALSE(engine.create(AutomatonResource316::typeId, "x", 1));
  EXPECT_EQ(engine.lastError(), ErrorBadInitArguments);
  EXPECT_FALSE(engine.save(object)) << "without an alphabet";
  EXPECT_EQ(words(object), std::set<std::string>{""});
  const auto mode = [&] { return engine.get<u32>(object, MatchModeProperty); };
  // Either property resets the mode. The check at the top of the second round proves the first
  // reset, and the one after the loop proves the second.
  for (const u32 id : {MatchModeProperty, ExactMatchProperty}) {
    EXPECT_EQ(mode(), 0u);
    EXPECT_TRUE(engine.set(object, MatchModeProperty, 2u));
    EXPECT_EQ(mode(), 2u);
    EXPECT_TRUE(engine.reset(object, id));
  }
  EXPECT_EQ(mode(), 0u);
}

}  // namespace
}  // namespace tavorine
