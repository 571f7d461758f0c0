/*
 * Checks which lower and upper forms chooseCaseMapping gives under its flags, and that isCased
 * agrees with it. A form is a sequence, since one character may become several, as 0xDF becomes
 * two letters.
 */
#include "core/unicode/case_mapping.h"

#include <gtest/gtest.h>

#include <vector>

namespace tavorine {
namespace {

using Text = std::vector<i32>;

// Spans have no comparison of their own, so the tests compare copies.
Text toText(std::span<const i32> text) {
  return {text.begin(), text.end()};
}

TEST(CaseMapping, ChoosesBothCases) {
  // Rows with the same code point show what a flag changes: 0x3A3 becomes 0x3C3 in lower case, but
  // 0x3C2 with CaseWordFinal. A character without a mapping, even the invalid -1, gives itself.
  const struct {
    i32 codePoint;
    u32 flags;
    Text lower, upper;
  } cases[] = {
      {'a', 0, {'a'}, {'A'}},
      {'I', 0, {'i'}, {'I'}},
      {'7', 0, {'7'}, {'7'}},
      {0xE9, 0, {0xE9}, {0xC9}},
      {0xB5, 0, {0xB5}, {0xB5}},
      {0xDF, 0, {0xDF}, {'S', 'S'}},
      {0x130, 0, {'i', 0x307}, {0x130}},
      {0x307, 0, {0x307}, {0x307}},  // has mappings for single languages only
      {0x1C5, 0, {0x1C6}, {0x1C4}},
      {0x3A3, 0, {0x3C3}, {0x3A3}},
      {0x3A3, CaseWordFinal, {0x3C2}, {0x3A3}},
      {0x3AC, 0, {0x3AC}, {0x391}},
      {0x3AC, CaseKeepsGreekAccents, {0x3AC}, {0x386}},
      {0x390, 0, {0x390}, {0x399}},
      {0x390, CaseKeepsGreekAccents, {0x390}, {0x399, 0x308, 0x301}},
      {-1, 3, {-1}, {-1}},
  };
  for (const auto& c : cases) {
    const CaseMapping mapping = chooseCaseMapping(c.codePoint, c.flags);
    EXPECT_EQ(toText(mapping.lower), c.lower) << std::hex << c.codePoint;
    EXPECT_EQ(toText(mapping.upper), c.upper) << std::hex << c.codePoint;
  }
}

TEST(CaseMapping, TellsWhatHasCase) {
  for (i32 c : {i32('a'), i32('Z'), 0xDF, 0x149, 0x1C5}) EXPECT_TRUE(isCased(c)) << std::hex << c;
  // 0xB5 is here because both its forms are itself in the table above.
  for (i32 c : {i32('7'), 0xB5, 0x5D0, -1}) EXPECT_FALSE(isCased(c)) << std::hex << c;
  // Whatever changes with its case has case, under any flags.
  for (i32 c = 0; c < 0x11000; ++c) {
    for (u32 flags = 0; flags < 4; ++flags) {
      const CaseMapping mapping = chooseCaseMapping(c, flags);
      // This holds in one direction only: a cased character that maps to itself both ways would
      // pass.
      ASSERT_TRUE(isCased(c) || (toText(mapping.lower) == Text{c} && toText(mapping.upper) == Text{c})) << c;
    }
  }
}

}  // namespace
}  // namespace tavorine
