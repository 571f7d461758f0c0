/*
 * Checks a byte trie against a std::set, then its node layout and its size limit. Nodes are eight
 * bytes each and refer to one another by index, with node 0 as the root.
 */
#include "core/labels/byte_trie.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <string>
#include <vector>

#include "support/test_engine.h"

namespace tavorine {
namespace {

TEST(ByteTrie, HoldsWhatWasInserted) {
  TestEngine engine;
  forEachFailingAllocation(engine, [&] {
    LightPart<ByteTrie> trie;
    if (!trie.init(engine.ctx)) return false;
    // The fixed seed gives each run the same words, so runs differ only in where an allocation
    // fails.
    std::mt19937 random(1);
    std::set<std::string> words;
    size_t longest = 0;
    for (int i = 0; i < 200; i++) {
      std::string word(random() % 6, ' ');
      for (char& c : word) c = char("ab\xFF"[random() % 3]);
      if (!trie->insertByteString(engine.ctx, word.c_str())) {
        EXPECT_EQ(trie->findByteString(word.c_str()), ByteTrie::None);
        return false;
      }
      // Inserting the empty word succeeds but stores nothing, so it must not be found.
      if (!word.empty()) words.insert(word);
      longest = std::max(longest, word.size());
      EXPECT_EQ(trie->longestWord(), longest);
    }
    std::string all;
    const auto check = [&](const auto& deeper) -> void {
      EXPECT_EQ(trie->findByteString(all.c_str()) != ByteTrie::None, words.contains(all)) << all;
      // Goes one byte deeper than the longest word of five, and tries 'x', which is in none of
      // them, so prefixes and overlong texts are checked too.
      if (all.size() == 6) return;
      for (char c : {'a', 'b', '\xFF', 'x'}) {
        all.push_back(c);
        deeper(deeper);
        all.pop_back();
      }
    };
    check(check);
    return true;
  });
}

TEST(ByteTrie, PutsNewChildrenFirst) {
  TestEngine engine;
  LightPart<ByteTrie> trie;
  ASSERT_TRUE(trie.init(engine.ctx));
  ASSERT_TRUE(trie->insertByteString(engine.ctx, "ab") && trie->insertByteString(engine.ctx, "ac"));
  u32 words[4][2];
  ASSERT_EQ(trie->nodes().size_bytes(), sizeof words);
  std::memcpy(words, trie->nodes().data(), sizeof words);
  EXPECT_EQ(words[0][0], 1u);
  EXPECT_EQ(words[0][1], 0xFFFFFFu);
  // The top byte holds the character and the low 24 bits the first child. That is node 3, "c",
  // added after "b"; its sibling link leads back to node 2. 0xFFFFFF means none.
  EXPECT_EQ(words[1][0], u32('a') << 24 | 3);
  EXPECT_EQ(words[3][0], u32('c') << 24 | 0xFFFFFF);
  EXPECT_EQ(words[3][1], 1u << 24 | 2);
}

TEST(ByteTrie, RefusesTooManyNodes) {
  TestEngine engine;
  LightPart<ByteTrie> trie;
  ASSERT_TRUE(trie.init(engine.ctx));
  const std::vector<u8> bytes(ByteTrie::MaxNodes, 1);
  // The root takes one node, so a single chain can hold MaxNodes - 1 bytes. One byte more is
  // refused, and longestWord stays as it was.
  EXPECT_TRUE(trie->insertByteRange(engine.ctx, 0, std::span(bytes).first(ByteTrie::MaxNodes - 1), 1));
  EXPECT_FALSE(trie->insertByteRange(engine.ctx, 0, bytes, 1));
  EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
  EXPECT_EQ(trie->longestWord(), ByteTrie::MaxNodes - 1);
  EXPECT_FALSE(trie->insertByteRange(engine.ctx, ByteTrie::None, bytes, 1));
}

}  // namespace
}  // namespace tavorine
