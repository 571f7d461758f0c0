// Lexicons and grammars as a user of the host makes them: filled, compiled, stored, loaded and listed.
#include <algorithm>
#include <random>
#include <set>

#include "library_fixture.h"

namespace tavorine {
namespace {

// These tests fill lexicons and grammars through the builder interfaces, compile them and read the
// words back. A lexicon takes words until it is compiled and must be reopened before it takes
// more. The helper add passes words in a chosen encoding, and wordsOf walks an iterator over the
// finished lexicon. The largest test also saves and loads the lexicon in several forms and expects
// the same bytes from each.
class WordListTest : public LibraryTest {
 protected:
  bool add(const host::Object& lexicon, std::string_view word, u32 codecKind = HostString::Utf8) {
    // The length counts bytes in whatever encoding is named, so two-byte text has to be handed
    // over as chars at twice its count of characters.
    const CallerText text{word.data(), u32(word.size())};
    return lexicons.lexiconAddWords(user, lexicon.handle(), engine.encoding(codecKind), &text) != 0;
  }

  std::vector<std::string> wordsOf(const host::Object& lexicon) {
    const auto& list = api<WordIteratorApi>();
    const host::Object each(user, lexicons.lexiconOpenWordIterator(user, lexicon.handle()));
    std::vector<std::string> words;
    for (; list.wordIteratorIsAtEnd(user, each.handle()) == 0; list.wordIteratorNext(user, each.handle())) {
      char room[100];
      CallerTextBuffer word{room, sizeof room};
      // A word that does not fit the room, or any other failure, empties the whole list, so the
      // comparison fails instead of passing with words missing.
      if (!list.wordIteratorGetWord(user, each.handle(), 0, &word)) return {};
      words.emplace_back(room, word.length);
    }
    return words;
  }

  const LexiconBuilderApi& lexicons = api<LexiconBuilderApi>();
  const GrammarBuilderApi& grammars = api<GrammarBuilderApi>();
};

TEST_F(WordListTest, holdsManyWordsInEachForm) {
  // Stems of many lengths with all endings, so that no level of the tree is too wide for pages.
  constexpr const char* endings[] = {"x", "xs", "xed", "xer", "xers", "xing", "xings", "xly", "xable", "xably"};
  std::minstd_rand random;
  std::set<std::string> stems;
  while (stems.size() < 20'000) {
    std::string stem(4 + random() % 9, ' ');
    // Stems use only a to h and every ending begins with x, so no two pairs of stem and ending
    // make the same word: 20,000 stems give 200,000 different words.
    for (char& letter : stem) letter = char('a' + random() % 8);
    stems.insert(stem);
  }
  std::vector<std::string> expected;
  for (const std::string& stem : stems) {
    for (const char* ending : endings) expected.push_back(stem + ending);
  }
  // Some first, then all, after it was opened again.
  host::Object lexicon = engine.create(TypeId::Lexicon);
  const size_t before = engine.liveBytes();
  // Steps of ten pick the ending "x" of each stem. These 20,000 words are added again below with
  // all the others and must still be listed once.
  for (size_t i = 0; i < expected.size(); i += 10) ASSERT_TRUE(add(lexicon, expected[i]));
  ASSERT_TRUE(engine.compile(lexicon) && engine.reopen(lexicon));
  for (const std::string& word : expected) ASSERT_TRUE(add(lexicon, word));
  ASSERT_TRUE(engine.compile(lexicon));
  // At most ten bytes a word may stay in use, here less than 2,000,000 in all.
  EXPECT_LT(engine.liveBytes() - before, 10 * expected.size());

  constexpr u32 packed = 4, inPages = packed | 4096 << 3;
  const auto stored = engine.save(lexicon);
  ASSERT_TRUE(stored);
  for (const u32 option : {packed, inPages}) {
    const auto form = engine.save(lexicon, option);
    ASSERT_TRUE(form);
    host::Object copied = engine.load(*form), resident = engine.loadResident(*form);
    // Whichever way a form was loaded, saving it plainly must give the very bytes of the first
    // plain save.
    EXPECT_TRUE(engine.save(copied) == stored && engine.save(resident) == stored);
  }
  std::vector<std::string> words = wordsOf(engine.load(*stored));
  // The iterator follows its own order, and the endings above are not in alphabetical order
  // either, so both sides are sorted.
  std::ranges::sort(words);
  std::ranges::sort(expected);
  EXPECT_TRUE(words == expected);
}

TEST_F(WordListTest, takesWordsInEveryEncoding) {
  host::Object lexicon = engine.create(TypeId::Lexicon);
  const auto utf16 = std::u16string_view(u"\u00E9t\u00E9");
  // The last two words are one: the first holds "à" as a single byte, the other is UTF-8 with a
  // blank in front and a line break behind. Blanks at the ends are cut, so two words remain of
  // three.
  ASSERT_TRUE(add(lexicon, {reinterpret_cast<const char*>(utf16.data()), utf16.size() * 2}, HostString::Utf16) &&
              add(lexicon, "\xE0 la", HostString::Bytes) && add(lexicon, " \xC3\xA0 la\n") && engine.compile(lexicon));
  EXPECT_EQ(wordsOf(lexicon), (std::vector<std::string>{"\xC3\xA0 la", "\xC3\xA9t\xC3\xA9"}));

  EXPECT_FALSE(add(lexicon, "more"));
  ASSERT_TRUE(engine.reopen(lexicon) && add(lexicon, "more") && engine.compile(lexicon));
  EXPECT_EQ(wordsOf(lexicon).size(), 3u);
}

TEST_F(WordListTest, goesIntoGrammars) {
  host::Object lexicon = engine.create(TypeId::Lexicon), grammar = engine.create(TypeId::Grammar);
  ASSERT_TRUE(add(lexicon, "one") && add(lexicon, "two") && engine.compile(lexicon));
  const CallerText number{"number", 6}, end{"end", 3}, dot{"[.!]", 4}, sentence{"{number} {number}{end}", 22};
  // The names have to be known for the sentence to mean anything: {number} is any word of the
  // lexicon, and {end} is a full stop or an exclamation mark. The lexicon is compiled before it
  // goes in.
  ASSERT_TRUE(grammars.grammarAddResource(user, grammar.handle(), 0, &number, lexicon.handle(), 0) &&
              grammars.grammarAddPair(user, grammar.handle(), 0, 0, &end, &dot, 0.5f) &&
              grammars.grammarAddText(user, grammar.handle(), 0, 0, &sentence, 0));
  EXPECT_FALSE(engine.isReady(grammar));
  ASSERT_TRUE(engine.compile(grammar)) << std::hex << engine.lastError();
  EXPECT_TRUE(engine.isReady(grammar));
}

TEST_F(WordListTest, readsWideTextUpToItsOwnEnd) {
  host::Object lexicon = engine.create(TypeId::Lexicon);
  // Zero bytes within characters, and two of them side by side across the first two.
  for (const char16_t* word : {u"ab", u"a\u4E00\u4E2D"}) {
    // This length says that the text ends at its own zero. Where the low byte comes first, "a" and
    // U+4E00 are 61 00 00 4E, so the end must be sought in whole characters and not in pairs of
    // zero bytes.
    const CallerText text{word, 0xFFFFFFFF};
    ASSERT_TRUE(lexicons.lexiconAddWords(user, lexicon.handle(), engine.encoding(HostString::Utf16), &text));
  }
  ASSERT_TRUE(engine.compile(lexicon));
  // The order is that of the iterator, not of the codes: U+4E00 is greater than "b" and still
  // comes first.
  EXPECT_EQ(wordsOf(lexicon), (std::vector<std::string>{"a\u4E00\u4E2D", "ab"}));
}

}  // namespace
}  // namespace tavorine
