/*
 * Checks the lookups of character properties in two ways. Totals over all code points show entries
 * that were lost or added, while single characters fix the values themselves, also at and beyond
 * the ends of the range. Decompositions are compared as lists, in which an empty one stands for
 * none.
 */
#include "core/unicode/character_data.h"

#include <gtest/gtest.h>

#include <vector>

namespace tavorine {
namespace {

// When there is no decomposition, the list is empty and `tag` keeps its old value.
std::vector<i32> mappingOf(i32 codePoint, u32* tag = nullptr) {
  Decomposition parts;
  if (!decompositionOf(codePoint, &parts)) return {};
  if (tag) *tag = parts.tag;
  return {parts.mapping().begin(), parts.mapping().end()};
}

// The totals of the character database, which show that no part of the tables is missing.
TEST(CharacterData, IsWhole) {
  int decompositions = 0, exceptions = 0, upper = 0, lower = 0, title = 0, softDotted = 0, special = 0, control = 0;
  int combining = 0, lastScript = 0;
  for (i32 c = 0; c <= 0x10FFFF; ++c) {
    Decomposition parts;
    const i32 graphemeBreak = graphemeBreakOf(c);
    if (standardDecompositionOf(c, &parts)) {
      // Hangul syllables, which have the breaks LV and LVT, are left out, or their 11172 would be
      // in the total too.
      decompositions += !(graphemeBreak & (GraphemeBreakLv | GraphemeBreakLvt));
      // An exception has a decomposition in the standard that decompositionOf does not give.
      exceptions += !decompositionOf(c, &parts);
    }
    // The simple mappings give -1 where there is none, so 0 and above counts as one.
    upper += toUpperSimple(c) >= 0;
    lower += toLowerSimple(c) >= 0;
    title += toTitleSimple(c) >= 0;
    softDotted += isSoftDotted(c);
    // Without a buffer only the returned number is of use. It is added up, so the total is not one
    // of characters.
    special += i32(specialCasingEntries(c, nullptr, 0));
    // Compared as a whole: '\r' and '\n' have values of their own, 1 and 2, and are not counted.
    control += graphemeBreak == GraphemeBreakControl;
    combining += combiningClassOf(c) > 0;
    lastScript += scriptOf(c) == 60;
  }
  EXPECT_EQ(decompositions, 5389);
  EXPECT_EQ(exceptions, 545);
  EXPECT_EQ(upper, 902);
  EXPECT_EQ(lower, 893);
  EXPECT_EQ(title, 8);
  EXPECT_EQ(softDotted, 44);
  EXPECT_EQ(special, 130);
  EXPECT_EQ(control, 201);
  EXPECT_EQ(combining, 384);
  EXPECT_EQ(lastScript, 1220);
}

TEST(CharacterData, AnswersForSingleCharacters) {
  // The case carries the function to ask, so all properties with this signature share one loop.
  struct Case {
    i32 (*property)(i32);
    i32 codePoint, expected;
  };
  // A simple mapping tells -1, not the character itself, when it has nothing to give: 0x1C4 has
  // the title form 0x1C5, but 0x1C5, which is one already, has -1. The combining class tells 0
  // from invalid: 0x10FFFD has 0 and 0x10FFFE has -1.
  const Case cases[] = {
      {combiningClassOf, 'a', 0},
      {combiningClassOf, 0x301, 230},
      {combiningClassOf, 0x327, 202},
      {combiningClassOf, 0x94D, 9},
      {combiningClassOf, 0x10FFFD, 0},
      {combiningClassOf, 0x10FFFE, -1},
      {combiningClassOf, -1, -1},
      {graphemeBreakOf, 0xAC00, 128},
      {graphemeBreakOf, 0xAC01, 256},
      {graphemeBreakOf, 0x11A7, 64},
      {graphemeBreakOf, 0x200D, 8},
      {graphemeBreakOf, ' ', 512},
      {graphemeBreakOf, '\r', 1},
      {graphemeBreakOf, '\n', 2},
      {graphemeBreakOf, '\t', 4},
      {graphemeBreakOf, 0xBC4, 8},
      {graphemeBreakOf, 0x93E, 8},
      {graphemeBreakOf, -1, 512},
      {scriptOf, 0x915, ScriptDevanagari},
      {scriptOf, 0xA95, ScriptGujarati},
      {scriptOf, 0xB95, ScriptTamil},
      {scriptOf, 0x7C0, ScriptCommon},
      {scriptOf, 0x627, ScriptArabic},
      {scriptOf, 0x301, ScriptInherited},
      {scriptOf, 'z', 33},
      {scriptOf, -1, ScriptCommon},
      {toLowerSimple, 0x130, 'i'},
      {toUpperSimple, 0x294, 0x241},
      {toLowerSimple, 0x241, 0x294},
      {toLowerSimple, 0x1C4, 0x1C6},
      {toTitleSimple, 0x1C4, 0x1C5},
      {toTitleSimple, 0x1C5, -1},
      {toTitleSimple, 'a', -1},
      {toUpperSimple, 0x101, 0x100},
      {toUpperSimple, 0x100, -1},
      {toLowerSimple, 0x7FFFFFFF, -1},
      {toUpperSimple, 0x10428, 0x10400},
  };
  for (const Case& c : cases) EXPECT_EQ(c.property(c.codePoint), c.expected) << std::hex << c.codePoint;
}

TEST(CharacterData, Decomposes) {
  using List = std::vector<i32>;
  u32 tag = 0;
  EXPECT_EQ(mappingOf(0xC5, &tag), (List{0x41, 0x30A}));
  EXPECT_EQ(tag, DecompositionCanonical);
  // A syllable comes apart into all its letters at once, not into a shorter syllable and a final.
  EXPECT_EQ(mappingOf(0xAC01), (List{0x1100, 0x1161, 0x11A8}));
  EXPECT_EQ(mappingOf(0xD788), (List{0x1112, 0x1175}));
  // Only one step is taken: 0x623 could be taken apart further, but stays.
  EXPECT_EQ(mappingOf(0xFEF7, &tag), (List{0x644, 0x623}));
  EXPECT_EQ(tag, DecompositionIsolated);
  // Besides plain and invalid values these are exceptions. From 0x2F800 to 0x2FA1D there are 542
  // code points, which with 0x37E, 0x387 and 0xF907 add up to the 545 expected in IsWhole.
  for (i32 none : {-1, 0x41, 0x37E, 0x387, 0xF907, 0x2F800, 0x2FA1D, 0x7FFFFFFF}) EXPECT_EQ(mappingOf(none), List{});
}

}  // namespace
}  // namespace tavorine
