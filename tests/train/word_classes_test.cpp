// The trainer of the English files learns which words like to follow each other.
#include "train/english/word_classes.h"

#include <gtest/gtest.h>

namespace tavorine::train {
namespace {

TEST(WordClasses, TellWhatFollowsAWordThatWasNeverSeen) {
  // Words in "ation" and in "ing" take turns. There are more than classes, and the last ones are rare.
  constexpr u32 CommonCount = 70, Count = 80;
  std::vector<CountedWord> words, pairs;
  const auto word = [](u32 i, bool takesTurns) {
    return std::string(1 + i / 20, char('a' + i % 20)) + (takesTurns ? "ation" : "ing");
  };
  for (const bool kind : {false, true}) {
    for (u32 first = 0; first < Count; first++) {
      words.push_back({word(first, kind), 1});
      const bool isRare = first >= CommonCount;
      for (u32 second = 0; second < (isRare ? 15 : CommonCount); second++) {
        pairs.push_back({word(first, kind) + "\t" + word(second, !kind), isRare ? 1u : 10u});
      }
    }
  }
  words.push_back({"relation", 1});

  const ClassSequence sequence = classifyWords(words, pairs);
  const u8 unseen = words.back().wordClass;
  for (u32 i = 0; i < 2 * Count; i++) {
    const f32 gain = sequence.gains[unseen * sequence.classCount + words[i].wordClass];
    EXPECT_EQ(gain > 0, i < Count) << words[i].word << " after it is worth " << gain;
  }
}

}  // namespace
}  // namespace tavorine::train
