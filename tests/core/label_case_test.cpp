/*
 * Checks how a label is mapped to the labels of its lower case, its capital and its capital
 * without accents. Each test builds an alphabet from a list of texts, in which a label is the
 * position of its text. A variant exists only if the alphabet has a label for it; otherwise
 * LabelNone takes its place, and the call still succeeds.
 */
#include "core/labels/label_case.h"

#include <gtest/gtest.h>

#include <string_view>

#include "core/labels/text_services.h"
#include "support/alphabets.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

host::Object makeCasedAlphabet(host::Engine& engine) {
  return makeAlphabet(engine, {"a", "A", "é", "É", "E", "7", "Σ", "σ", "ς", "ά", "Ά", "Α", "ß", "SS", "µ", "Μ", "",
                               "e\u0301", "\u0327"});
}

TEST(LabelCase, FindsTheVariantsOfALetter) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  const host::Object object = makeCasedAlphabet(engine);
  const auto& alphabet = *object.as<HostAlphabet>();
  const struct {
    std::string_view text;
    u32 flags;
    std::string_view lower, upper, upperWithoutAccents;  // empty: none
  } cases[] = {
      {"a", 0, "a", "A", "A"},
      {"A", 0, "a", "A", "A"},
      {"é", 0, "é", "É", "E"},
      {"e\u0301", 0, "é", "É", "E"},
      {"7", 0, "", "", ""},
      {"Σ", 0, "σ", "Σ", "Σ"},
      {"Σ", CaseWordFinal, "ς", "Σ", "Σ"},
      {"ά", 0, "ά", "Α", "Α"},
      {"ά", CaseKeepsGreekAccents, "ά", "Ά", "Α"},
      {"ß", 0, "ß", "", ""},
      {"µ", 0, "", "", ""},
      {"\u0327", 0, "", "", ""},
  };
  for (const auto& c : cases) {
    const Label label = labelOfUtf8(ctx, alphabet, c.text);
    ASSERT_NE(label, LabelNone) << c.text;
    HostAlphabet::CaseTriple variants;
    ASSERT_TRUE(caseVariantOfLabel(ctx, alphabet, label, c.flags, variants)) << c.text;
    EXPECT_EQ(variants[0], labelOfUtf8(ctx, alphabet, c.lower)) << c.text;
    EXPECT_EQ(variants[1], labelOfUtf8(ctx, alphabet, c.upper)) << c.text;
    EXPECT_EQ(variants[2], labelOfUtf8(ctx, alphabet, c.upperWithoutAccents)) << c.text;
    // A lower-case variant is enough to count as cased: ß has one, but no capital.
    EXPECT_EQ(labelHasCasedCharacter(ctx, alphabet, label), !c.lower.empty()) << c.text;
  }
}

TEST(LabelCase, LabelsWithoutTextHaveNoCase) {
  TestEngine engine;
  const host::Object object = makeAlphabet(engine, {"7", "", "?"});
  const host::Object malformed = makeAlphabet(engine, {"\x80\u0345"});  // the accent alone has a capital
  const auto& alphabet = *object.as<HostAlphabet>();
  // In turn: an empty text, a label just past the end, LabelNone, and text that is not valid
  // UTF-8.
  const std::pair<const HostAlphabet*, Label> cases[] = {
      {&alphabet, 1}, {&alphabet, 3}, {&alphabet, LabelNone}, {malformed.as<HostAlphabet>(), 0}};
  for (const auto& [from, label] : cases) {
    // Starts with other values to show that the call overwrites all three.
    Label out[3] = {1, 2, 3};
    EXPECT_EQ(caseVariantOfLabelEntry(engine.ctx, from, label, 0, out), 1);
    for (Label variant : out) EXPECT_EQ(variant, LabelNone);
  }
  EXPECT_EQ(symbolSetHasCasedLabel(engine.ctx, alphabet), 0);
  EXPECT_EQ(symbolSetHasCasedLabel(engine.ctx, *makeAlphabet(engine, {"7", "", "x"}).as<HostAlphabet>()), 1);
}

TEST(LabelCase, SurvivesEachFailingAllocation) {
  TestEngine engine;
  forEachFailingAllocation(engine, [&] {
    const host::Object object = makeCasedAlphabet(engine);
    HostAlphabet::CaseTriple variants;
    // Label 2 is é. The object is tested first because building the alphabet may be what failed.
    return object && caseVariantOfLabel(engine.ctx, *object.as<HostAlphabet>(), 2, 0, variants) &&
           symbolSetHasCasedLabel(engine.ctx, *object.as<HostAlphabet>()) == 1;
  });
}

}  // namespace
}  // namespace tavorine
