/*
 * Checks the services that cut UTF-8 text into characters, turn it into labels of an alphabet and
 * back, and tell what kind of text a label has. Each test makes a TestEngine of its own and passes
 * its context on, so nothing carries over to the next test. Within a test the order counts: a
 * strict conversion can add labels to the alphabet, which later conversions then find.
 */
#include "core/labels/text_services.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "support/alphabets.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

std::vector<Label> contentsOf(const LabelBuffer& labels) {
  return {labels.data, labels.data + labels.count};
}

TEST(TextServices, CutTextsIntoCharacters) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  // Lam and alef count as one character, Arabic marks form a cluster apart from their letter, a
  // joiner after a Latin letter stands alone, and a conjunct ends where a consonant of another
  // script follows. Bytes that are not UTF-8 count one each.
  const struct {
    std::string_view text;
    std::vector<u32> characters;  // code points of each
  } cases[] = {
      {"", {}},
      {"a\u0301b", {2, 1}},
      {"\r\n\n\r", {2, 1, 1}},
      {"\u1100\u1161\u11A8", {3}},
      {"\uAC00\u11A8\uAC00", {2, 1}},
      {"\u0644\u0627\u0644\u0628", {2, 1, 1}},
      {"a\u200D", {1, 1}},
      {"\u0628\u0651\u064E", {1, 2}},
      {"\u0915\u094D\u0937\u093F", {4}},
      {"\u0915\u094D\u0A95", {2, 1}},
      {"\x80\xC3z", {1, 1, 1}},
  };
  for (const auto& c : cases) {
    const TextRef text = utf8Text(ctx, c.text);
    TextCursor cursor;
    ASSERT_TRUE(statics<HostTextIterator>(ctx).startCursor(ctx, &text, &cursor));
    std::vector<u32> characters;
    u32 end = 0;
    // A count of 0 ends the text. Each cluster has to begin where the last one ended, so no byte
    // is left out or read twice.
    while (const u32 count = advanceGraphemeCluster(ctx, cursor)) {
      EXPECT_EQ(cursor.clusterStart, end) << c.text;
      end = cursor.position;
      characters.push_back(count);
    }
    EXPECT_EQ(characters, c.characters) << c.text;
    EXPECT_EQ(end, c.text.size()) << c.text;
  }
}

TEST(TextServices, TurnTextsIntoLabelsAndBack) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  const host::Object object = makeAlphabet(engine, {"a", "", "e\u0301"});
  auto& alphabet = *object.as<HostAlphabet>();
  const auto labelsOf = [&](std::string_view text, bool strict) {
    OwnedLabels labels(ctx);
    EXPECT_TRUE(textToLabels(ctx, alphabet, utf8Text(ctx, text), strict, labels));
    EXPECT_EQ(labels.capacity % 16, 0u);
    return contentsOf(labels);
  };
  EXPECT_EQ(labelsOf("", true), std::vector<Label>());
  EXPECT_EQ(labelsOf("ae\u0301xa", false), (std::vector<Label>{0, 2, LabelNone, 0}));
  // Strict gives the unknown x the new label 3, where the line before got LabelNone. The check
  // after this relies on it, as x is then found without strict.
  EXPECT_EQ(labelsOf("ae\u0301xa", true), (std::vector<Label>{0, 2, 3, 0}));
  EXPECT_EQ(labelsOf(std::string(40, 'x'), false), std::vector<Label>(40, 3));
  EXPECT_EQ(labelOfUtf8(ctx, alphabet, "e\u0301"), 2);
  EXPECT_EQ(labelOfUtf8(ctx, alphabet, "e"), LabelNone);

  OwnedText text(ctx);
  // Label 1 has the empty text and adds nothing. The second round shows that the text is replaced,
  // not appended to.
  const Label labels[] = {2, 1, 0, 3};
  for (int round = 0; round < 2; ++round) {
    ASSERT_TRUE(labelsToText(ctx, alphabet, labels, text));
    EXPECT_EQ(std::string_view(text), "e\u0301ax");
  }
  EXPECT_FALSE(labelsToText(ctx, alphabet, std::vector<Label>{0, 77}, text));
}

TEST(TextServices, StrictConversionStopsAtWhatTheAlphabetRefuses) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  const host::Object source = makeAlphabet(engine, {"a"});
  Object* storage = ctx.types->allocateObject(ctx, ctx.classOf(HostAlphabet::compactId));
  const auto* table =
      static_cast<const Initialisers<HostAlphabet::Initialise>*>(ctx.types->initTableOf(ctx, HostAlphabet::compactId));
  // Made from the source with a last argument of 0, the copy takes no new labels, so the strict
  // conversion below fails at x and keeps the two labels before it.
  ASSERT_TRUE(table->arguments(ctx, storage, source.as<HostAlphabet>(), 0));
  const host::Object fixed = engine.adopt(storage);

  OwnedLabels labels(ctx);
  EXPECT_FALSE(textToLabels(ctx, *fixed.as<HostAlphabet>(), utf8Text(ctx, "aaxa"), true, labels));
  EXPECT_EQ(contentsOf(labels), (std::vector<Label>{0, 0}));
}

TEST(TextServices, TellWhatKindOfTextALabelHas) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  const struct {
    std::string_view text;
    // Each column asks about the whole text: 77 is no digit, and an Arabic letter beside a Latin
    // one is not Arabic text.
    i32 arabic, digit, arabicIndicDigit, ideograph;
  } cases[] = {
      {"", 0, 0, 0, 0},           {"7", 0, 1, 0, 0},      {"77", 0, 0, 0, 0},
      {"\x80", 0, 0, 0, 0},       {"\u0667", 0, 0, 1, 0}, {"\u0628\u0629", 1, 0, 0, 0},
      {"\u0628a", 0, 0, 0, 0},    {"\u4E00", 0, 0, 0, 1}, {"\U0002F9D4", 0, 0, 0, 1},
      {"\U0002F9D5", 0, 0, 0, 0},
  };
  for (const auto& c : cases) {
    const host::Object object = makeAlphabet(engine, {c.text});
    const auto& alphabet = *object.as<HostAlphabet>();
    EXPECT_EQ(isArabicText(ctx, alphabet, 0), c.arabic) << c.text;
    EXPECT_EQ(isAsciiDigitText(ctx, alphabet, 0), c.digit) << c.text;
    EXPECT_EQ(isArabicIndicDigitText(ctx, alphabet, 0), c.arabicIndicDigit) << c.text;
    EXPECT_EQ(isSingleIdeograph(ctx, alphabet, 0), c.ideograph) << c.text;
    // The alphabet has the single label 0, so label 1 gives -1, which is neither yes nor no.
    EXPECT_EQ(isAsciiDigitText(ctx, alphabet, 1), -1);
  }
}

TEST(TextServices, SurviveEachFailingAllocation) {
  TestEngine engine;
  Context& ctx = engine.ctx;
  forEachFailingAllocation(engine, [&] {
    const host::Object object = makeAlphabet(engine, {"a"});
    if (!object) return false;
    auto& alphabet = *object.as<HostAlphabet>();
    OwnedLabels labels(ctx);
    OwnedText text(ctx);
    return textToLabels(ctx, alphabet, utf8Text(ctx, "a long text, which does not fit into one step"), true, labels) &&
           labelsToText(ctx, alphabet, {labels.data, labels.count}, text) && isArabicText(ctx, alphabet, 0) != -1 &&
           isAsciiDigitText(ctx, alphabet, 0) != -1;
  });
}

}  // namespace
}  // namespace tavorine
