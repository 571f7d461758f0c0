/*
 * Checks the canonical forms of texts and the search for Arabic presentation forms. Decomposing,
 * composing and composing without accents run through formOf, first on chosen texts with known
 * results. Then decomposing and composing are held against each other for single characters, and
 * the order of marks against a stable sort.
 */
#include "core/unicode/composition.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace tavorine {
namespace {

using Text = std::vector<i32>;

// The form writes into a buffer with room for each code point at its longest, and returns the part
// it used, which must begin where the buffer does.
template <class Form>
Text formOf(Form form, const Text& text) {
  Text out(text.size() * MaxDecomposedLength);
  const std::span<i32> used = form(text, out.data());
  EXPECT_EQ(used.data(), out.data());
  return {used.begin(), used.end()};
}

TEST(Composition, GivesCanonicalForms) {
  struct Case {
    Text text, decomposed, composed, withoutAccents;
  };
  // In the text 0x61 0x301 0x327 0x323 the marks have the classes 230, 202 and 220, so the order
  // becomes 0x327 0x323 0x301. Composing then joins 0x61 with 0x323 to 0x1EA1 across 0x327, whose
  // class is lower, and leaves the other two marks.
  const Case cases[] = {
      {{}, {}, {}, {}},
      {{0x1E69}, {0x73, 0x323, 0x307}, {0x1E69}, {0x73}},
      {{0x1E9B, 0x323}, {0x17F, 0x323, 0x307}, {0x1E9B, 0x323}, {0x17F}},
      {{0x61, 0x301, 0x327, 0x323}, {0x61, 0x327, 0x323, 0x301}, {0x1EA1, 0x327, 0x301}, {0x61}},
      {{0x61, 0x5B0, 0x94D}, {0x61, 0x94D, 0x5B0}, {0x61, 0x94D, 0x5B0}, {0x61, 0x94D, 0x5B0}},
      {{0x61, 0x315, 0x300, 0x301}, {0x61, 0x300, 0x301, 0x315}, {0xE0, 0x301, 0x315}, {0x61}},
      {{0x301, 0x61}, {0x301, 0x61}, {0x301, 0x61}, {0x61}},
      {{0x1F82}, {0x3B1, 0x313, 0x300, 0x345}, {0x1F82}, {0x1FB3}},
      {{0x212B, 0x37E}, {0x41, 0x30A, 0x3B}, {0xC5, 0x3B}, {0x41, 0x3B}},
      {{0x958}, {0x915, 0x93C}, {0x915, 0x93C}, {0x915, 0x93C}},  // excluded from composition
      {{0xAC00, 0x11A8}, {0x1100, 0x1161, 0x11A8}, {0xAC01}, {0xAC01}},
      {{0xAC01, 0x11A8}, {0x1100, 0x1161, 0x11A8, 0x11A8}, {0xAC01, 0x11A8}, {0xAC01, 0x11A8}},
      {{0xFB01, -1, 0x7FFFFFFF}, {0xFB01, -1, 0x7FFFFFFF}, {0xFB01, -1, 0x7FFFFFFF}, {0xFB01, -1, 0x7FFFFFFF}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(formOf(decomposeText, c.text), c.decomposed);
    EXPECT_EQ(formOf(composeText, c.text), c.composed);
    // Not every mark goes: 0x5B0, 0x94D and 0x93C stay, and of 0x1F82 the 0x345 stays and gives
    // 0x1FB3.
    EXPECT_EQ(formOf(composeWithoutAccents, c.text), c.withoutAccents);
  }
}

TEST(Composition, RestoresEveryCharacter) {
  int kept = 0;
  for (i32 c = 0; c < 0x30000; ++c) {
    const Text apart = formOf(decomposeText, {c}), together = formOf(composeText, {c});
    // Equivalent texts must have one form: composing gives the same from the character and from
    // its parts, and decomposing gives the same from the character and from its composed form.
    ASSERT_EQ(formOf(composeText, apart), together) << std::hex << c;
    ASSERT_EQ(formOf(decomposeText, together), apart) << std::hex << c;
    // Counts what comes apart and is put together as itself. 0x212B becomes 0xC5 and 0x958 stays
    // in parts, so neither counts.
    kept += apart != Text{c} && together == Text{c};
  }
  EXPECT_EQ(kept, 917 + 11172);  // letters with a pair of their own, and syllables
}

// Longer than any call stack or quadratic method could take.
TEST(Composition, OrdersLongRunsOfMarks) {
  // The fixed seed gives the same text in each run.
  std::mt19937 random(7);
  Text text = {'a'};
  // The marks end at 0x34E, since 0x34F has class 0 and would divide the run.
  for (int i = 0; i < 200000; ++i) text.push_back(0x300 + i32(random() % 0x4F));
  const Text ordered = formOf(decomposeText, text);

  Text expected;
  for (i32 c : text) {
    // Taken apart before sorting, because some marks are themselves composed: 0x344 gives 0x308
    // 0x301.
    const Text parts = formOf(decomposeText, {c});
    expected.insert(expected.end(), parts.begin(), parts.end());
  }
  // Marks of equal class must keep their order, so the sort has to be stable. The letter in front
  // takes no part.
  std::stable_sort(expected.begin() + 1, expected.end(),
                   [](i32 a, i32 b) { return combiningClassOf(a) < combiningClassOf(b); });
  EXPECT_EQ(ordered, expected);
}

TEST(Composition, FindsPresentationForms) {
  const Text beh = {0x628}, lamAlef = {0x644, 0x627};
  EXPECT_EQ(presentationFormOf(beh, DecompositionIsolated), 0xFE8F);
  EXPECT_EQ(presentationFormOf(beh, DecompositionFinal), 0xFE90);
  EXPECT_EQ(presentationFormOf(beh, DecompositionInitial), 0xFE91);
  EXPECT_EQ(presentationFormOf(beh, DecompositionMedial), 0xFE92);
  EXPECT_EQ(presentationFormOf(lamAlef, DecompositionFinal), 0xFEFC);
  // This ligature has only an isolated and a final form.
  EXPECT_EQ(presentationFormOf(lamAlef, DecompositionInitial), -1);
  EXPECT_EQ(presentationFormOf(Text{'a'}, DecompositionInitial), -1);
  EXPECT_EQ(presentationFormOf({}, DecompositionInitial), -1);

  int forms = 0;
  for (i32 c = 0xFB50; c <= 0xFEFF; ++c) {
    Decomposition parts, found;
    if (!decompositionOf(c, &parts) || parts.tag < DecompositionInitial || parts.tag > DecompositionIsolated) continue;
    ++forms;
    // The form found need not be `c` itself: 0xFBF9 and 0xFC03 are both the isolated form of 0x626
    // 0x649. So tag and mapping are compared instead. If nothing is found, -1 has no decomposition
    // and the assertion fails.
    ASSERT_TRUE(decompositionOf(presentationFormOf(parts.mapping(), DecompositionTag(parts.tag)), &found));
    EXPECT_EQ(found.tag, parts.tag);
    EXPECT_TRUE(std::ranges::equal(found.mapping(), parts.mapping())) << std::hex << c;
  }
  EXPECT_EQ(forms, 731);
}

}  // namespace
}  // namespace tavorine
