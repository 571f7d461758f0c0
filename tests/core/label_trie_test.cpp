/*
 * Tests a trie of label words against ordinary maps and sets. Random words are inserted and
 * merged, and the tree is then walked from its root to read them back. Passing nullptr for a node
 * means the root. linearizeTrie ends the life of the tree, so it comes after the other checks. The
 * remaining tests drive the trie to its limits: failing allocations, a full alphabet and a very
 * long word.
 */
#include "core/labels/label_trie.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>
#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

using Word = std::vector<Label>;
using Words = std::map<Word, u8>;  // with the first value

// Walks the children depth first, with beginning holding the labels on the way down. Siblings must
// strictly ascend, which also rules out duplicates; last starts at -1 because 0 is a valid label.
// It calls itself once per level, so it does not suit very long words.
void collect(const TrieNode* parent, Word& beginning, Words& words) {
  int last = -1;
  for (const TrieNode* node = parent->firstChild; node; node = node->nextSibling) {
    EXPECT_GT(node->label, last) << "children out of order";
    last = node->label;
    beginning.push_back(node->label);
    if (node->flags & TrieNode::EndOfWord) words[beginning] = node->valueA;
    collect(node, beginning, words);
    beginning.pop_back();
  }
}

Words wordsOf(const LabelTrie& trie) {
  Word beginning;
  Words words;
  collect(trie.root(), beginning, words);
  return words;
}

bool insertAll(Context& ctx, LabelTrie& trie, const Words& words) {
  for (const auto& [word, value] : words) {
    if (!trie.insertTrieWord(ctx, nullptr, word, true, value, 0)) return false;
  }
  return true;
}

Words randomWords(std::mt19937& random, u32 labels) {
  Words words;
  for (u32 n = random() % 12; n > 0; n--) {
    Word word(1 + random() % 4);
    // Few distinct labels make words share beginnings, which is what inserting and merging have to
    // handle.
    for (Label& label : word) label = Label(random() % labels * 1000);
    words[word] = u8(random());
  }
  return words;
}

TEST(LabelTrie, HoldsAndMergesWords) {
  TestEngine engine;
  std::mt19937 random(1);
  for (int round = 0; round < 300; round++) {
    const Words ours = randomWords(random, 1 + round % 30), theirs = randomWords(random, 1 + round % 30);
    LabelTrie trie, other;
    ASSERT_TRUE(trie.init(engine.ctx, 1) && other.init(engine.ctx, 1));
    ASSERT_TRUE(insertAll(engine.ctx, trie, ours) && insertAll(engine.ctx, other, theirs));
    ASSERT_EQ(wordsOf(trie), ours);

    ASSERT_TRUE(trie.mergeTrie(engine.ctx, nullptr, other, nullptr));
    Words all = ours;
    std::set<Word> nodes;
    std::set<Label> labels;
    size_t longest = 0;
    // insert keeps the existing entry, so for a word in both tries our value is the expected one.
    all.insert(theirs.begin(), theirs.end());
    for (const auto& [word, value] : all) {
      longest = std::max(longest, word.size());
      labels.insert(word.begin(), word.end());
      // Collects every beginning of a word, the empty one included, as each stands for one node
      // and the empty one for the root.
      for (size_t length = 0; length <= word.size(); length++) nodes.emplace(word.begin(), word.begin() + length);
    }
    Words merged = wordsOf(trie);
    ASSERT_EQ(merged.size(), all.size());
    for (const auto& [word, value] : all) {
      ASSERT_TRUE(merged.contains(word));
      // The beginning of one of our words had a value of 0 already.
      if (ours.contains(word) || merged[word] != 0) {
        ASSERT_EQ(merged[word], value);
      }
    }
    EXPECT_EQ(trie.countTrieWords(nullptr), all.size());
    EXPECT_EQ(trie.trieDepth(nullptr), longest);
    EXPECT_EQ(std::vector(trie.alphabet().begin(), trie.alphabet().end()), std::vector(labels.begin(), labels.end()));
    // Without words the set is empty, but the root still counts as one node.
    EXPECT_EQ(trie.linearizeTrie(engine.ctx), std::max<size_t>(nodes.size(), 1));
  }
}

TEST(LabelTrie, BecomesAChainLevelByLevel) {
  TestEngine engine;
  forEachFailingAllocation(engine, [&] {
    LabelTrie trie;
    if (!trie.init(engine.ctx, 0)) return false;
    const Word a{2, 9}, b{4};
    if (!trie.insertTrieWord(engine.ctx, nullptr, a, true, 0, 0)) return false;
    // Inserted without an end of word, so it adds a node but is not counted as a word.
    TrieNode* four = trie.insertTrieWord(engine.ctx, nullptr, b, false, 0, 0);
    if (!four) return false;
    EXPECT_EQ(trie.countTrieWords(nullptr), 1u);
    EXPECT_EQ(trie.trieDepth(four), 1u);
    EXPECT_EQ(trie.linearizeTrie(engine.ctx), 4u);
    std::vector<std::pair<int, int>> chain;
    for (const TrieNode* node = trie.root(); node; node = node->nextSibling)
      chain.push_back({node->label, node->flags});
    // The order is root, 2, 4, 9. Labels have become positions in the sorted alphabet 2, 4, 9, and
    // the low bits of the flags count the children: two for the root, one for 2. 0x8000 marks the
    // end of the word at 9.
    EXPECT_EQ(chain, (std::vector<std::pair<int, int>>{{0, 2}, {0, 1}, {1, 0}, {2, 0x8000}}));
    // The tree is gone.
    EXPECT_FALSE(trie.insertTrieWord(engine.ctx, nullptr, b, true, 0, 0));
    EXPECT_EQ(trie.countTrieWords(nullptr), 0u);
    EXPECT_EQ(trie.linearizeTrie(engine.ctx), 0u);
    return true;
  });
}

// Every node's label is in the alphabet, whatever failed.
TEST(LabelTrie, SurvivesAFullAlphabet) {
  TestEngine engine;
  LabelTrie trie, other;
  ASSERT_TRUE(trie.init(engine.ctx, 0) && other.init(engine.ctx, 1));
  // Tries initialised with different numbers, here 0 and 1, cannot be merged.
  EXPECT_FALSE(trie.mergeTrie(engine.ctx, nullptr, other, nullptr));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  EXPECT_EQ(engine.lastErrorArgument(), 1u);
  for (u32 i = 0; i < 65520; i++) {
    // All but the last few labels come below one node in turn, so that no node has too many children to walk.
    const Word word{Label(i / 256), Label(i)};
    ASSERT_TRUE(trie.insertTrieWord(engine.ctx, nullptr, word, true, 0, 0)) << i;
  }
  // Its label would be number 65521. The error names it, and the words and alphabet stay as they
  // were.
  const Word refused{65520};
  EXPECT_FALSE(trie.insertTrieWord(engine.ctx, nullptr, refused, true, 0, 0));
  EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
  EXPECT_EQ(engine.lastErrorArgument(), 65520u);
  EXPECT_EQ(trie.countTrieWords(nullptr), 65520u);
  EXPECT_EQ(trie.alphabet().size(), 65520u);
}

TEST(LabelTrie, TakesWordsOfAnyLength) {
  TestEngine engine;
  LabelTrie trie, copy;
  // A million levels would exhaust the stack if merging, measuring or counting called itself for
  // each level. The result is therefore not read back with collect.
  const Word word(1000000, 5);
  ASSERT_TRUE(trie.init(engine.ctx, 2) && copy.init(engine.ctx, 2));
  EXPECT_FALSE(trie.insertTrieWord(engine.ctx, nullptr, {}, true, 0, 0));
  ASSERT_TRUE(trie.insertTrieWord(engine.ctx, nullptr, word, true, 1, 2));
  ASSERT_TRUE(copy.mergeTrie(engine.ctx, nullptr, trie, nullptr));
  EXPECT_EQ(copy.trieDepth(nullptr), word.size());
  EXPECT_EQ(copy.countTrieWords(nullptr), 1u);
}

}  // namespace
}  // namespace tavorine
