/*
 * Checks where texts are cut into characters. clusters asks joinsGraphemeCluster at each place
 * between two code points, also giving it the one before them, and writes the lengths as digits
 * for comparison with the table.
 */
#include "core/unicode/grapheme.h"

#include <gtest/gtest.h>

#include <string>

namespace tavorine {
namespace {

/// The text's characters as their numbers of code points.
std::string clusters(const std::u32string& text) {
  std::string lengths;
  // It is -1 while the cluster has only one code point, so that nothing from the cluster before
  // can influence the answer.
  i32 beforePrevious = -1;
  int length = 1;
  // One step beyond the end closes the last cluster. An empty text gives an empty string.
  for (size_t i = 1; i <= text.size(); ++i) {
    const i32 previous = i32(text[i - 1]);
    // For 0x915 0x94D 0x937 the last question has all three and joins them; with 0xA95 at the end
    // it does not, which gives "21".
    if (i < text.size() && joinsGraphemeCluster(beforePrevious, previous, i32(text[i]))) {
      ++length;
      beforePrevious = previous;
    } else {
      // Nothing separates the numbers, so clusters in the table must stay shorter than 10.
      lengths += std::to_string(length);
      length = 1;
      beforePrevious = -1;
    }
  }
  return lengths;
}

TEST(Grapheme, CutsTextsIntoCharacters) {
  const struct {
    std::u32string text;
    std::string lengths;
  } cases[] = {
      {U"ab", "11"},
      {U"a\u0301\u0323b", "31"},
      {U"\r\n\r", "21"},
      {U"\n\r", "11"},
      {U"\t\u0301", "11"},
      {U"\u1100\u1100\u1161\u1161\u11A8\u11A8\u1100", "61"},
      {U"\uAC00\u11A8", "2"},
      {U"\uAC01\u1161", "11"},
      {U"\uAC01\u11A8", "2"},
      {U"\uAC00\uAC00", "11"},
      {U"\u0644\u0627", "2"},
      {U"\u0644\u0671", "2"},
      {U"\u0644\u0628", "11"},
      {U"\u0627\u0651", "11"},
      {U"a\u200D", "11"},
      {U"a\u200C", "2"},
      {U"\u0915\u094D\u0937\u093F", "4"},  // conjunct and vowel sign
      {U"\u0915\u094D\u0A95", "21"},       // another script
      {U"\u0995\u09CD\u09B7", "21"},       // Bengali keeps its consonants apart
      {U"\u094D\u0937", "11"},             // no consonant before
      {U"\u0915\u093C\u0937", "21"},       // not a virama
  };
  // The message is the index of the row.
  for (const auto& c : cases) EXPECT_EQ(clusters(c.text), c.lengths) << &c - cases;
}

}  // namespace
}  // namespace tavorine
