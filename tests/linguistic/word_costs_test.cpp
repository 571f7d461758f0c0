// What words cost in a lexicon that knows how common they are and which classes of them follow each other.
#include "linguistic/lexicon_fixture.h"
#include "linguistic/old_streams.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Model = WordCostModel;

constexpr u32 ClassCount = 3;
// Lies outside the words' range of -12 to -2, so a level 0 that was wrongly read from the range
// would show.
constexpr f32 ZeroValue = -20;
struct Range {
  f32 low, high;
  u16 count;
};
using Ranges = std::array<Range, 5>;
// Indexed by Model::Group. Each count is larger than the highest level named in the tables below:
// pairs go up to 4 and have 5 levels.
constexpr Ranges ranges = {{{-12, -2, 6}, {-9, -1, 3}, {-8, -2, 4}, {-3, 1, 5}, {-7, 2, 3}}};
// Indexed by group, then kind, then offset and scale. A level worth x costs (offset + scale * x) *
// 8192 at weight 1.
constexpr f32 weights[5][3][2] = {{{4, 0.4f}, {2, 0.2f}, {1.5f, 0.15f}},
                                  {{0.5f, 0.3f}, {0.25f, 0.25f}, {0, 0.5f}},
                                  {{1, 0.75f}, {0, 0.5f}, {0, 0.25f}},
                                  {{0, 0.5f}, {0, 1}, {-1, 0.5f}},
                                  {{2, 0.5f}, {0, 0.5f}, {0, 0.5f}}};
constexpr u8 unigrams[] = {2, 0, 1};
// Rows are the earlier class and columns the later one: class 1 after class 2 is entry 2 * 3 + 1 =
// 7, which is level 1 among the bigrams and 3 among the pairs.
constexpr u8 bigrams[] = {0, 1, 2, 3, 2, 1, 0, 1, 3}, pairs[] = {4, 3, 2, 1, 0, 1, 2, 3, 4};
/// Classes 0, 1, 2 and 2, 0, 0 in a row, with their levels.
constexpr u32 secondRows[] = {0, 1, 1, 2}, thirdRows[] = {0, 1, 2};
// Rows say where the entries of each class begin and end. For 2, 0, 0 the first class 2 owns entry
// 1, whose key is 0; that entry owns third entry 1, whose key is 0 and whose level is 1. Class 1
// begins and ends at 1 and so starts no trigram.
constexpr u8 secondKeys[] = {1, 0}, thirdKeys[] = {2, 0}, trigrams[] = {2, 1};

/// "a" of level 5 and class 1, "ab" of level 0 and class 2, "b" of level 3 and class 0.
StoredBytes storedModel(Model::Detail detail, bool hasCharacterClasses = false, const Ranges& levels = ranges) {
  // The additions follow the order in which the stream is read, so none can be moved. Each detail
  // stores all that the smaller ones do and more.
  StoredBytes bytes(LexiconResource::typeId, LexiconResource::formatVersion);
  const auto addRange = [&](Model::Group group, std::span<const u8> table) {
    bytes.add(levels[group].low, levels[group].high, levels[group].count).addAll(table);
  };
  addBaseWithAlphabet(bytes, 769, "ab");
  constexpr u8 flags[] = {1, 4, 8}, groups[] = {1, 3, 5};
  bytes.add(u8(flags[detail] | 2), 0u);
  if (detail != Model::Words) bytes.add(u16(ClassCount));
  // The words' range has the value of level 0 as an extra number before its count, so addRange
  // does not fit it.
  bytes.add(levels[0].low, levels[0].high, ZeroValue, levels[0].count);
  if (detail != Model::Words) {
    addRange(Model::Unigram, unigrams);
    addRange(Model::Bigram, bigrams);
  }
  if (detail == Model::Trigrams) {
    addRange(Model::Pair, pairs);
    bytes.addAll(std::span(secondRows)).add(2u).addAll(std::span(secondKeys));
    bytes.addAll(std::span(thirdRows)).add(2u).addAll(std::span(thirdKeys));
    addRange(Model::Trigram, trigrams);
  }
  // Six numbers for each group, an offset and a scale for three kinds. Bigrams have three groups
  // and so take the first 18 numbers.
  bytes.addAll(std::span(&weights[0][0][0], groups[detail] * 6u));
  if (detail != Model::Words) bytes.add(u8(hasCharacterClasses));
  if (hasCharacterClasses) {
    // Each number is its own index, which shows where a value was read from: 0 to 80 are the
    // bigrams, 81 to 809 the trigrams, and then offsets and scales take turns, so the first scale
    // is 811 and the last offset 814.
    for (u32 i = 0; i < 81 + 729 + 6; i++) bytes.add(f32(i));
  }
  // The first three numbers are the least costs of the three kinds, and 7 is what optionByte gives
  // back.
  bytes.add(-50000, -60000, -70000, u8(7), u16(2), 4u, u8(2)).add(u8(2));
  const auto addNode = [&](u8 label, u8 word, u8 level, u8 wordClass) {
    bytes.add(label, word, level);
    if (detail != Model::Words) bytes.add(wordClass);
  };
  // Nodes are written in the order of their states: "a" is 1, "b" is 2 and "ab" is 3.
  addNode(0, 0x81, 5, 1);
  addNode(1, 0x80, 3, 0);
  addNode(1, 0x80, 0, 2);
  return bytes;
}

class WordCostsTest : public LexiconTest {
 protected:
  static constexpr u32 a = 1, b = 2, ab = 3;  // their states

  /// A level's worth, as its definition has it.
  static Cost levelCost(Model::Group group, u32 kind, f32 weight, u32 level) {
    const auto [low, high, count] = ranges[group];
    const bool isWord = group == Model::Word;
    // A word's level 0 has a value of its own, so levels 1 to count - 1 share the range. Level 3
    // of 6 gives t = 2 / 4 and x = -7, which for kind 0 at weight 1 costs (4 - 0.4 * 7) * 8192,
    // about 9830. The other groups start their range at level 0.
    const f64 t = isWord ? (f64(level) - 1) / (count - 2) : f64(level) / (count - 1);
    const f64 x = isWord && level == 0 ? ZeroValue : (1 - t) * low + t * high;
    return Cost((weight * weights[group][kind][0] + weight * weights[group][kind][1] * x) * 8192);
  }
};

TEST_F(WordCostsTest, FollowTheModel) {
  const host::Object object = engine.load(storedModel(Model::Trigrams, true).bytes());
  ASSERT_TRUE(object) << std::hex << engine.lastError();
  Context& ctx = engine.ctx;
  auto& lexicon = *object.as<LexiconResource>();
  LabeledResource& graph = lexicon;
  EXPECT_TRUE(graph.hasWordAttributeA(ctx) && graph.hasWordAttributeB(ctx) && graph.hasClassTrigrams(ctx));
  EXPECT_EQ(graph.classCount(ctx), ClassCount);
  EXPECT_EQ(graph.optionByte(ctx), 7);
  const Model::CharacterClasses& classes = *lexicon.costModel().characterClasses();
  EXPECT_EQ(std::tuple(classes.bigram[80], classes.trigram[0], classes.offsets[2], classes.scales[0]),
            std::tuple(80, 81, 814, 811));

  // Kind 0 is Mixed, and 1 and 2 are the two values below it.
  for (u32 kind = 0; kind < 3; kind++) {
    for (const f32 weight : {0.5f, 1.0f}) {
      // The weight must be set before the table is made, because the costs in the table already
      // contain it.
      lexicon.weight = weight;
      const auto level = [&](Model::Group group, u32 of) { return levelCost(group, kind, weight, of); };
      CostTable* costs = graph.createCostTable(ctx, ClassifierKind(u32(ClassifierKind::Mixed) - kind));
      ASSERT_TRUE(costs && graph.costTableFlag(ctx, costs));
      EXPECT_EQ(graph.stateAttributeB(ctx, costs, ab), 2);
      EXPECT_EQ(graph.attributeACost(ctx, costs, a), level(Model::Word, 5));
      EXPECT_EQ(graph.attributeACost(ctx, costs, ab), level(Model::Word, 0));
      // Sums are compared with the least cost of their kind as a lower bound, while single parts
      // are compared as they are.
      const Cost floor = -50000 - 10000 * Cost(kind);
      const auto expect = [&](Cost cost, Cost expected) { EXPECT_EQ(cost, std::max(expected, floor)); };
      expect(graph.wordCost(ctx, costs, b), level(Model::Word, 3) + level(Model::Unigram, 2));
      expect(graph.wordCostAfterClass(ctx, costs, 2, a), level(Model::Word, 5) + level(Model::Bigram, 1));
      // A stored trigram takes the place of the bigram and is not added to it.
      expect(graph.wordCostAfterClasses(ctx, costs, 0, 1, ab), level(Model::Word, 0) + level(Model::Trigram, 2));
      expect(graph.wordCostAfterClasses(ctx, costs, 2, 0, b), level(Model::Word, 3) + level(Model::Trigram, 1));
      // No trigram starts with class 1, so the cost falls back to the pair 1, 0 at level 1 plus
      // the bigram 0, 1 at level 1.
      expect(graph.wordCostAfterClasses(ctx, costs, 1, 0, a),
             level(Model::Pair, 1) + level(Model::Word, 5) + level(Model::Bigram, 1));
      EXPECT_EQ(graph.classPairCost(ctx, costs, 2, 1, a), level(Model::Pair, 3));
      // 255 is no class of this model, so only the word's own cost is left.
      expect(graph.wordCostAfterClass(ctx, costs, 255, a), level(Model::Word, 5));
      graph.freeCostTable(ctx, costs);

      // The level that a cost comes from is found again.
      for (const Model::Group group : {Model::Word, Model::Unigram, Model::Bigram, Model::Pair, Model::Trigram}) {
        // Level 0 of the words is skipped because its value is not on the range's scale.
        for (u32 i = group == Model::Word; i < ranges[group].count; i++) {
          Model::QuantizedCost found;
          ASSERT_TRUE(lexicon.costModel().quantize(group, ClassifierKind(u32(ClassifierKind::Mixed) - kind), weight,
                                                   -level(group, i), found));
          EXPECT_EQ(found.level, i);
        }
      }
    }
  }
  // A weight of 0 makes words impossible, not free. Free is what they are without a table, as the
  // check with nullptr shows.
  lexicon.weight = 0;
  CostTable* impossible = graph.createCostTable(ctx, ClassifierKind::Ink);
  EXPECT_EQ(graph.wordCost(ctx, impossible, a), CostImpossible);
  EXPECT_EQ(graph.wordCostAfterClasses(ctx, impossible, 1, 1, a), CostImpossible);
  graph.freeCostTable(ctx, impossible);
  EXPECT_EQ(graph.wordCost(ctx, nullptr, a), 0);
  EXPECT_FALSE(graph.createCostTable(ctx, ClassifierKind(TypeId::IdeographicMixedResource)));
  EXPECT_FALSE(engine.reopen(const_cast<host::Object&>(object))) << "the words would lose their classes";
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
}

TEST_F(WordCostsTest, NeedNoMoreThanOneLevel) {
  // The words' range divides by count - 2 and the others by count - 1, and with these counts both
  // are 0. The single level must then be worth the low end.
  const Ranges few = {{{-12, -2, 2}, {-9, -1, 1}, {-8, -2, 1}, {-3, 1, 1}, {-7, 2, 1}}};
  const host::Object object = engine.load(storedModel(Model::Trigrams, false, few).bytes());
  auto& graph = *object.as<LexiconResource>();
  graph.weight = 1;
  CostTable* table = graph.createCostTable(engine.ctx, ClassifierKind::Mixed);
  const WordCosts& costs = *reinterpret_cast<const WordCosts*>(table);
  const auto worth = [](Model::Group group, f32 x) {
    return Cost((weights[group][0][0] + weights[group][0][1] * x) * 8192);
  };
  EXPECT_EQ(costs.levels[Model::Word][1], worth(Model::Word, -12));
  EXPECT_EQ(costs.levels[Model::Unigram][0], worth(Model::Unigram, -9));
  // Places beyond the count stay 0.
  EXPECT_EQ(costs.levels[Model::Unigram][1], 0);
  graph.freeCostTable(engine.ctx, table);
}

TEST_F(WordCostsTest, AreStored) {
  for (const Model::Detail detail : {Model::Words, Model::Bigrams, Model::Trigrams}) {
    const auto bytes = storedModel(detail).bytes();
    host::Object object = engine.load(bytes);
    ASSERT_TRUE(object) << detail;
    EXPECT_EQ(engine.save(object), bytes);
    EXPECT_EQ(listed(object), (Words{"a", "ab", "b"}));
    // The costs are dropped, since only the calls matter here. The classes tried are the first,
    // the last and one that does not exist, for each state including the root.
    const auto use = [&](host::Object& any) {
      LabeledResource& graph = *any.as<LabeledResource>();
      CostTable* costs = graph.createCostTable(engine.ctx, ClassifierKind::Ink);
      for (u32 state = 0; state < graph.stateCount(engine.ctx); state++) {
        for (const u8 other : {0, 2, 255}) {
          graph.wordCostAfterClass(engine.ctx, costs, other, state);
          graph.wordCostAfterClasses(engine.ctx, costs, other, 2, state);
        }
      }
      graph.freeCostTable(engine.ctx, costs);
    };
    sweepStoredForm(engine, object, use, 4, Residence::AlsoDamaged);
  }
}

TEST_F(WordCostsTest, NeedNoModel) {
  // Words that were given values without a model: only what the stream can announce is stored.
  host::Object object = engine.create(LexiconResource::typeId);
  // The same word is added twice, and the values of the first time stay: level 200 is read back
  // below, not 1.
  ASSERT_TRUE(object.as<LexiconResource>()->addLexiconWord(engine.ctx, "a", {.level = 200, .wordClass = 100}));
  ASSERT_TRUE(object.as<LexiconResource>()->addLexiconWord(engine.ctx, "a", {.level = 1, .wordClass = 1}));
  ASSERT_TRUE(engine.compile(object));
  for (const u32 option : {0, 4}) {
    const host::Object loaded = engine.load(*engine.save(object, option));
    ASSERT_TRUE(loaded);
    const PackedGraph& graph = loaded.as<LexiconResource>()->graph();
    EXPECT_EQ(graph.wordValues(1).level, 200);
    // The level survives saving without a model, but the class does not.
    EXPECT_FALSE(graph.layout().hasClasses);
  }
  LabeledResource& graph = *object.as<LabeledResource>();
  CostTable* costs = graph.createCostTable(engine.ctx, ClassifierKind::Ink);
  EXPECT_EQ(graph.wordCostAfterClasses(engine.ctx, costs, 3, 100, 1), 0);
  graph.freeCostTable(engine.ctx, costs);
}

}  // namespace
}  // namespace tavorine
