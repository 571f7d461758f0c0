// The order of words at one place, and of what runs from left to right in right-to-left text.
#include <random>
#include <set>

#include "result_fixture.h"

namespace tavorine {
namespace {

class WordOrderTest : public ResultFixture {
 protected:
  Owned<IterableResult> result = makeResult({});
  LabelHelper627& store = *result->store;
};

// Words with equal texts count as the same word. `score` holds the raw score until the word's pass
// is ranked and the share after that, with -1 for a word that was left out.
struct ModelWord {
  std::string text;
  f32 score;
  bool secondPass;
};

/// The best 40 distinct words, by repeated choice.
template <class Key>
std::vector<i32> modelOrder(const std::vector<ModelWord>& words, const Key& key) {
  std::vector<i32> order;
  for (;;) {
    i32 best = -1;
    for (i32 i = 0; i < std::ssize(words); i++) {
      const auto isSame = [&](i32 other) { return words[size_t(other)].text == words[size_t(i)].text; };
      // A negative key keeps a word out, and so does an equal text that is already chosen. Ties go
      // to the lower index: different texts with scores 1, 2, 2 give the order 1, 2, 0.
      if (key(i) < 0 || std::ranges::any_of(order, isSame)) continue;
      if (best < 0 || key(i) > key(best)) best = i;
    }
    if (best < 0 || order.size() == 40) return order;
    order.push_back(best);
  }
}

TEST_F(WordOrderTest, RanksAndOrdersAsAPlainModel) {
  std::mt19937 random(7);
  for (i32 round = 0; round < 300; round++) {
    store.resetLabelStore(ctx);
    WordPositionNode& place = *store.wordPositions.wordPositionFor(ctx, 0, 9);
    std::vector<ModelWord> model;
    // Every tenth round has 150 longer words in each pass, so that the limit of 40 comes into
    // play; the others have up to 7 short ones.
    const u32 count = round % 10 == 0 ? 150 : random() % 8, length = round % 10 == 0 ? 5 : 2;
    for (const bool secondPass : {false, true}) {
      store.keyTree.markNew = secondPass;
      const size_t first = model.size();
      for (u32 i = 0; i < count; i++) {
        std::string text;
        for (u32 letters = random() % (length + 1); letters > 0; letters--) text += Letters[random() % 4];
        LabelHelper630 word;
        word.score = f32(random() % 9) / 4;
        // Entries of the first pass may be met again, so each pass has its own tags.
        ASSERT_TRUE(spell(store, word, text, i32(text.size()) - 1, i32(model.size()) * 1000));
        // An empty word has no keys, so its pass is told by the flags. The model keeps the empty
        // words of the two passes apart as "" and " ", while other equal texts are one word across
        // both.
        if (text.empty()) word.flags = secondPass ? LabelEntry::SecondPass : 0;
        ASSERT_EQ(place.addWordAlternative(ctx, store, word, false), i32(model.size()));
        model.push_back({text.empty() ? std::string(secondPass, ' ') : text, word.score, secondPass});
      }
      place.rankWordAlternatives(ctx, store);
      const auto order = modelOrder(model, [&](i32 i) { return i < i32(first) ? -1 : model[size_t(i)].score; });
      std::vector<f32> shares(model.size(), -1.0f);
      // Scores are divided by the sum of the two best: 2, 1 and 0.5 become 2/3, 1/3 and 1/6. A
      // word alone gets 1, and a best score of 0 gives 0 instead of dividing by zero.
      for (i32 i : order) {
        const f32 best = model[size_t(order[0])].score;
        shares[size_t(i)] = order.size() == 1 ? 1
                            : best <= 0       ? 0
                                              : model[size_t(i)].score / (best + model[size_t(order[1])].score);
      }
      for (size_t i = first; i < model.size(); i++) {
        model[i].score = shares[i];
        ASSERT_EQ(place.words[u32(i)].score, shares[i]) << "round " << round << ", word " << i;
      }
    }
    const auto order = modelOrder(model, [&](i32 i) {
      const ModelWord& word = model[size_t(i)];
      // Shares are at most 1, so adding 10 puts the ranked words of the first pass before those of
      // the second: 1/3 becomes 10.33 and beats 1.
      return word.score < 0 || word.secondPass ? word.score : word.score + 10;
    });
    for (i32 chosen = -1; chosen < std::ssize(model); chosen += 1 + chosen / 3) {
      AlternativeOrder found;
      ASSERT_EQ(place.orderWordAlternatives(ctx, store, chosen, found), std::ssize(order));
      ASSERT_TRUE(std::ranges::equal(order, std::span(found.indices, size_t(found.count))));
      // The rank is looked up by text, so a chosen word that was left out as a duplicate gets the
      // rank of its kept twin. It is -1 when nothing is chosen or the text is not in the order.
      const auto rank = std::ranges::find_if(
          order, [&](i32 i) { return chosen >= 0 && model[size_t(i)].text == model[size_t(chosen)].text; });
      ASSERT_EQ(found.chosenRank, rank == order.end() ? -1 : rank - order.begin());
    }
  }
}

TEST_F(WordOrderTest, LowersThePlacesScore) {
  for (const auto& [best, expected] : {std::pair(0.5f, 0.45f), std::pair(2.0f, 0.95f)}) {
    // The scores give last positions 1 and 4, so each case has a place of its own.
    WordPositionNode& place = *store.wordPositions.wordPositionFor(ctx, 0, i32(best * 2));
    place.score = 1;
    LabelHelper630 word;
    word.score = best;
    place.addWordAlternative(ctx, store, word, false);
    place.rankWordAlternatives(ctx, store);
    EXPECT_FLOAT_EQ(place.score, expected);
    EXPECT_EQ(place.words[0].score, 1);
  }
}

TEST_F(WordOrderTest, KeepsPlacesInTheOrderOfTheInk) {
  std::mt19937 random(3);
  std::set<std::pair<i32, i32>> model;
  for (i32 i = 0; i < 2000; i++) {
    // Only 900 pairs are possible, so 2000 draws must ask again for places that exist, and these
    // may not be added twice. The first position may lie beyond the last.
    const i32 first = i32(random() % 30) - 5, last = i32(random() % 30);
    model.insert({last, first});
    const WordPositionNode* node = store.wordPositions.wordPositionFor(ctx, first, last);
    ASSERT_EQ(std::pair(node->range.last, node->range.first), std::pair(last, first));
  }
  EXPECT_TRUE(std::ranges::equal(store.wordPositions.all(), model, {}, [](const WordPositionNode* node) {
    return std::pair(node->range.last, node->range.first);
  }));
}

/// Positions run from right to left: the first one is the rightmost.
class RightToLeftTest : public ResultFixture {
 protected:
  RightToLeftTest() {
    // Position 0 spans 300 to 308 and position 1 spans 290 to 298, so each lies 10 further left
    // than the one before.
    for (i32 i = 0; i < 20; i++)
      recognizer.positions[size_t(i)][0].box = Box{f32(300 - i * 10), 0, f32(308 - i * 10), 9};
  }
  std::string best(std::initializer_list<std::string_view> alphabet, std::string_view text, bool byInk) {
    // The fixture's letters stand for other texts here.
    host::Object other = makeScriptedResource(engine, alphabet);
    recognizer.resource = other.as<ClassifierResource>();
    const Owned<IterableResult> result = makeResult({});
    EXPECT_TRUE(addText(*result->store, text, 1, byInk));
    const Owned<ScoredResultIterator> texts = result->openResultIterator(ctx);
    return textOf(*texts).value_or("failed");
  }
};

TEST_F(RightToLeftTest, PutsNumbersInInkOrder) {
  // a to e are Hebrew letters and signs, 1 and 2 are digits.
  const auto read = [&](std::string_view text, bool byInk) {
    return best({"\xD7\x90", "\xD7\x91", "-", ".", "$", "1", "2"}, text, byInk);
  };
  EXPECT_EQ(read("a21b", false),
            "\xD7\x90"
            "21"
            "\xD7\x91");
  // The 2 has the earlier position and so lies to the right of the 1; read from the left, the ink
  // says 12.
  EXPECT_EQ(read("a21b", true),
            "\xD7\x90"
            "12"
            "\xD7\x91");
  EXPECT_EQ(read("2d11e", true), "$11.2") << "signs between and beside digits go with them";
  EXPECT_EQ(read("1ca2", true),
            "1-\xD7\x90"
            "2")
      << "others stay";
}

TEST_F(RightToLeftTest, PutsLatinWordsInInkOrder) {
  const auto read = [&](std::string_view text) { return best({"\xD7\x90", "x", "y", "z"}, text, true); };
  EXPECT_EQ(read("a d c b a"), "\xD7\x90 x y z \xD7\x90");
  EXPECT_EQ(read("b a c"), "x \xD7\x90 y") << "a Hebrew word parts them";
  // Puts z and y on another line than x and the Hebrew letter. Words change places only within a
  // line, so z y becomes y z and x stays behind them.
  for (i32 i = 0; i < 2; i++) recognizer.positions[size_t(i)][0].line = 1;
  EXPECT_EQ(read("d c b a"), "y z x \xD7\x90") << "another line";
}

TEST_F(WordOrderTest, FindsAPositionAndItsNeighbours) {
  LabelHelper632 positions;
  WordPositionNode *late = positions.wordPositionFor(engine.ctx, 0, 5),
                   *early = positions.wordPositionFor(engine.ctx, 1, 2);
  // Each search function in the table must give the same answers. Nodes are ordered by last
  // position, then by first: (2, 2) ends where (1, 2) does but begins later, so it falls between
  // `early` and `late`.
  for (const auto find : LabelHelper632::statics.findWordPosition) {
    WordPositionNode *before, *same, *after;
    EXPECT_FALSE(find(engine.ctx, &positions, 2, 2, &before, &same, &after));
    EXPECT_TRUE(before == early && !same && after == late);
    EXPECT_TRUE(find(engine.ctx, &positions, 1, 2, &before, &same, &after));
    EXPECT_TRUE(!before && same == early && after == late);
  }
}

}  // namespace
}  // namespace tavorine
