/*
 * Checks that a lexicon keeps exactly its words through compiling, saving, loading, reopening and
 * listing. What `listed` reads from a compiled lexicon is compared with a plain set of the same
 * words. An option given to the save picks the node by node layout, the packed one or pages of a
 * given size, and the result is loaded as a copy or in place. Streams of earlier versions are put
 * together field by field in `oldLexicon`.
 */
#include <random>

#include "core/unicode/utf8.h"
#include "linguistic/lexicon_fixture.h"
#include "linguistic/old_streams.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

constexpr u32 NodeByNode = 0, Packed = 4;
// The page size lies above the low three bits, which keep the layout: a size of 3 gives 4 | 24 =
// 28.
constexpr u32 inPages(u32 bytes) {
  return Packed | bytes << 3;
}

using Letters = std::vector<std::string>;

/// Short words, so that they share beginnings and many come again.
Letters randomWords(size_t count, const Letters& letters, u32 seed) {
  // The standard fixes the sequence of this generator, so a seed gives the same words everywhere,
  // which the checksum of the stored forms relies on.
  std::mt19937 random(seed);
  Letters words(count);
  for (std::string& word : words) {
    for (u32 length = 1 + random() % 6; length > 0; length--) word += letters[random() % letters.size()];
  }
  return words;
}

Letters ideographs(u32 count) {
  Letters letters(count);
  for (u32 i = 0; i < count; i++) {
    u8 bytes[MaxUtf8Length];
    letters[i].assign(bytes, bytes + encodeUtf8(i32(0x4E00 + i), bytes));
  }
  return letters;
}

class LexiconFormsTest : public LexiconTest {
 protected:
  const Persistable& persistableOf(const host::Object& object) {
    return *interfaceOf<Persistable>(engine.ctx, object.get());
  }
  // Saves, loads, lists and then extends `all` by `more` under each option, both copied and
  // resident. `fitsInPages` says whether the paged options, which are the ones above `Packed`, are
  // expected to succeed.
  void expectWordsInEachForm(const Letters& all, const Letters& more, bool fitsInPages) {
    const Words distinct(all.begin(), all.end());
    Words together = distinct;
    together.insert(more.begin(), more.end());
    host::Object made = compiledLexicon(all);
    ASSERT_EQ(listed(made), distinct);
    EXPECT_EQ(words(made), distinct) << "through the graph";
    EXPECT_EQ(engine.get<u32>(made, WordCountProperty), distinct.size());

    for (const u32 option : {NodeByNode, Packed, inPages(3), inPages(100), inPages(1 << 20)}) {
      for (const bool resident : {false, true}) {
        SCOPED_TRACE(testing::Message() << "option " << option << (resident ? ", resident" : ""));
        const auto stored = engine.save(made, option);
        ASSERT_EQ(stored.has_value(), fitsInPages || option <= Packed);
        if (!stored) continue;
        addToChecksum(*stored);
        // The call adds to what is there; the result is an upper bound and need not be the exact
        // size.
        u32 size = 16;  // of the block's header
        ASSERT_TRUE(
            persistableOf(made).addSerializedSize(engine.ctx, made.get(), LexiconResource::formatVersion, &size));
        EXPECT_GE(size, stored->size());
        host::Object loaded = resident ? engine.loadResident(*stored) : engine.load(*stored);
        // The node by node form cannot be used in place, so a resident load has to fail with a
        // format error.
        if (resident && option == NodeByNode) {
          EXPECT_FALSE(loaded);
          EXPECT_EQ(engine.lastError(), ErrorBadFormat);
          continue;
        }
        ASSERT_EQ(listed(loaded), distinct);
        EXPECT_TRUE(engine.save(loaded, option) == stored);
        EXPECT_TRUE(engine.save(loaded, Packed) == engine.save(made, Packed));

        // Reopening makes the loaded lexicon take words again without losing those it has, so the
        // next compile gives the union of both lists.
        ASSERT_TRUE(engine.reopen(loaded));
        EXPECT_EQ(engine.get<u32>(loaded, WordCountProperty), distinct.size());
        EXPECT_TRUE(addAll(loaded, more) && engine.compile(loaded));
        EXPECT_EQ(listed(loaded), together);
      }
    }
  }
};

TEST_F(LexiconFormsTest, HaveNoWordsBehindANodeWithoutALabel) {
  // 130 letters are too many for seven-bit labels and 300 for eight-bit ones, so wider nodes are
  // tried as well.
  for (const u32 letters : {0, 130, 300}) {
    Letters all = ideographs(letters);
    all.insert(all.begin(), {"a", "ab", "b"});
    host::Object made = compiledLexicon(all);
    auto& graph = const_cast<PackedGraph&>(made.as<LexiconResource>()->graph());
    // Node 1 is the first child of the root and stands for "a". It keeps its children and stays
    // final but loses its label, so "a" and "ab" both lie behind it and the words from the third
    // on remain.
    graph.setNode(1, {graph.firstChild(1), LabelNone, true}, {});
    const Words rest(all.begin() + 2, all.end());
    for (const u32 option : {NodeByNode, Packed}) {
      host::Object loaded = engine.load(*engine.save(made, option));
      ASSERT_EQ(listed(loaded), rest) << letters << " " << option;
      EXPECT_EQ(arcsOf(*loaded.as<LabeledResource>(), 0)[0].label, LabelNone);
      ASSERT_TRUE(engine.reopen(loaded) && engine.compile(loaded));
      EXPECT_EQ(listed(loaded), rest);
    }
  }
}

TEST_F(LexiconFormsTest, GiveBackTheWords) {
  // Letters of one to four bytes, and one of two characters.
  const Letters mixed = {"a", "b", "c", "-", "\u00E9", "\u4E00", "\U0001F600", "e\u0301"};
  expectWordsInEachForm(randomWords(2000, mixed, 1), randomWords(300, mixed, 2), true);
  // Over 128 different letters rule out pages, hence the false; 300 go past the eight-bit labels
  // too.
  for (const u32 count : {200, 300}) {
    expectWordsInEachForm(randomWords(500, ideographs(count), 3), randomWords(100, ideographs(count), 4), false);
  }
  // The sum runs over each form stored above, so other seeds, options or words give another
  // number.
  EXPECT_EQ(checksum_, 5119956505277717864u) << "every processor stores the same";
}

TEST_F(LexiconFormsTest, HoldNodesOfVeryManyChildren) {
  // 32768 letters from U+4E00 end at U+CDFF, short of the surrogates at U+D800. With "-" in front
  // they all hang from one node.
  Letters words = ideographs(0x8000);
  for (std::string& word : words) word = "-" + word;
  host::Object made = compiledLexicon(words);
  EXPECT_TRUE(listed(engine.load(*engine.save(made))) == Words(words.begin(), words.end()));
}

TEST_F(LexiconTest, AcceptsWhatAGrammarOfItsWordsAccepts) {
  // Each letter is escaped, so that it means itself.
  const Letters letters = {"a", "b", "*", "]", "\u00E9", "e\u0301"};
  Letters escaped;
  for (const std::string& letter : letters) escaped.push_back("\\" + letter);
  // The count is also the seed. Both letter lists have six entries, so the two calls of
  // `randomWords` draw the same indices and the regex gets the same words, only escaped.
  for (u32 count = 1; count <= 100; count++) {
    const host::Object lexicon = compiledLexicon(randomWords(count, letters, count));
    std::string choice;
    for (const std::string& word : randomWords(count, escaped, count)) choice += (choice.empty() ? "" : "|") + word;
    host::Object around = engine.create(RegexResource::typeId);
    auto& grammar = *around.as<RegexResource>();
    const TextRef name = utf8Text(engine.ctx, "lexicon");
    ASSERT_TRUE(grammar.regexDefineFromResource(engine.ctx, name, lexicon.as<LabeledResource>(), 0) &&
                defineMain(grammar, "{lexicon}") && engine.compile(around));
    const Words expected = words(lexicon);
    ASSERT_EQ(words(compiled(choice)), expected) << choice;
    ASSERT_EQ(words(around), expected) << choice;
  }
}

TEST_F(LexiconTest, TakesWordsUntilItIsCompiled) {
  host::Object object = engine.create(LexiconResource::typeId);
  auto& lexicon = *object.as<LexiconResource>();
  // The argument is evaluated before the body, so `lastError` is that of the call under test.
  // Clearing it afterwards keeps it from passing for the next failure.
  const auto failsWith = [&](u32 error, bool succeeded) {
    const bool expected = !succeeded && engine.lastError() == error;
    engine.clearError();
    return expected;
  };
  EXPECT_TRUE(failsWith(ErrorNotReady, engine.compile(object)));
  // Nothing is left of a word of mere white space, so it is refused and the lexicon stays empty,
  // which means that it still cannot be compiled.
  EXPECT_TRUE(failsWith(ErrorInvalidArgument, lexicon.addLexiconWord(engine.ctx, " \t\r\n\u00A0\u2028")));
  EXPECT_TRUE(failsWith(ErrorNotReady, engine.compile(object)));
  EXPECT_TRUE(failsWith(ErrorAttachRefused, bool(lexicon.openLexiconWordIterator(engine.ctx))));
  EXPECT_TRUE(failsWith(ErrorAttachRefused, engine.save(object).has_value()));

  // White space around a word is cut off, so the second "new" is a duplicate: five calls give four
  // words, the longest being "new york" with 8 characters.
  EXPECT_TRUE(addAll(object, std::initializer_list<const char*>{"new", " \tnew\r\n", "new york", "n", "ne"}));
  EXPECT_EQ(engine.get<u32>(object, WordCountProperty), 4u);
  EXPECT_EQ(engine.get<u32>(object, LongestWordProperty), 8u);
  EXPECT_FALSE(engine.isReady(object));
  EXPECT_TRUE(engine.compile(object) && engine.compile(object) && engine.isReady(object));
  EXPECT_EQ(listed(object), (Words{"new", "new york", "n", "ne"}));
  EXPECT_TRUE(failsWith(ErrorNotReady, lexicon.addLexiconWord(engine.ctx, "old")));

  // A word comes before its continuations. The lexicon stays as it is as long as it is listed.
  auto iterator = lexicon.openLexiconWordIterator(engine.ctx);
  HostTextEncoding* utf8 = statics<HostTextEncoding>(engine.ctx).defaultTextEncoding(engine.ctx, 1);
  char room[4];
  // Room for one character: enough for "n", which leaves 1 as the length, but not for "ne".
  CallerTextBuffer text = {room, 1};
  EXPECT_TRUE(iterator->getWord(engine.ctx, utf8, &text) && iterator->next(engine.ctx));
  EXPECT_EQ(std::string_view(room, text.length), "n");
  EXPECT_FALSE(iterator->getWord(engine.ctx, utf8, &text)) << "no room for two letters";
  // The open iterator counts as a use, which is why it has to go before the last reopen can
  // succeed.
  EXPECT_TRUE(failsWith(ErrorObjectInUse, engine.reopen(object)));
  while (!iterator->isAtEnd(engine.ctx)) EXPECT_TRUE(iterator->next(engine.ctx));
  EXPECT_TRUE(failsWith(ErrorIteratorAtEnd, iterator->next(engine.ctx)));
  EXPECT_TRUE(failsWith(ErrorIteratorAtEnd, iterator->getWord(engine.ctx, utf8, &text)));
  iterator.reset();
  EXPECT_TRUE(engine.reopen(object) && !engine.isReady(object));
}

TEST_F(LexiconTest, SurvivesFailedAllocations) {
  // The callback returns false when a failed allocation stopped it, after checking what the
  // failure left behind, and true once all steps went through.
  forEachFailingAllocation(engine, [&] {
    host::Object object = compiledLexicon(std::initializer_list<const char*>{"tool", "to", "ten"});
    if (!object) return false;
    // A failed open must not leave the object in use, or it could not be reopened.
    if (!object.as<LexiconResource>()->openLexiconWordIterator(engine.ctx)) {
      EXPECT_FALSE(engine.ctx.uses->isInUse(engine.ctx, object.get()));
      return false;
    }
    if (!engine.reopen(object)) {
      EXPECT_EQ(engine.get<u32>(object, WordCountProperty), 3u);
      return false;
    }
    return addAll(object, std::initializer_list<const char*>{"tea"}) && engine.compile(object);
  });
}

TEST_F(LexiconTest, SurvivesDamagedForms) {
  host::Object object = compiledLexicon(std::initializer_list<const char*>{"b", "ab", "abb"});
  const auto use = [&](host::Object& loaded) {
    listed(loaded);
    words(loaded);
  };
  sweepStoredForm(engine, object, use, NodeByNode, Residence::Refused);
  sweepStoredForm(engine, object, use, Packed, Residence::AlsoDamaged);
  sweepStoredForm(engine, object, use, inPages(6), Residence::AlsoDamaged);
}

/// The words "a", "ab" and "b" as earlier versions stored them. `firstFlags` are those of a stream that has its
/// settings at the end.
StoredBytes oldLexicon(u16 version, bool packed, u8 firstFlags = 0) {
  StoredBytes bytes(LexiconResource::typeId, version);
  // The common settings have three places: in front with an alphabet after version 512, in front
  // without one up to 512, or at the end when `firstFlags` is set.
  if (version > 512) {
    addBaseWithAlphabet(bytes, version > 516 ? 769 : 768, "ab");
  } else if (firstFlags == 0) {
    addOldBase(bytes);
  }
  // Two labels and four nodes, which are the root, "a", "b" and "ab". The label count has two
  // bytes from version 264 on.
  const auto addHeader = [&] {
    version < 264 ? bytes.add(u8(2)) : bytes.add(u16(2));
    bytes.add(4u, u8(2));
  };
  if (version == 256) addHeader();
  bytes.add(u8(firstFlags | (packed ? 0 : 2)));
  if (version > 256) bytes.add(0u);
  if (version > 256 && version < 514) bytes.add(u8(1));
  if (version >= 519) bytes.add(0, 0, 0);
  if (version >= 515) bytes.add(u8(0));
  if (version > 256) addHeader();
  if (version >= 262 && (firstFlags & 0x10)) bytes.add(u8(99));
  if (packed || version < 516) bytes.add(u16('a'), u16('b'));
  if (packed) {
    bytes.add(u16(1), u16(2), u16(2), u16(1), u16(0), u8(0x7F), u8(0x80), u8(0x81), u8(0x81), u8(0));
  } else {
    bytes.add(u8(2), u8(0), u8(0x81), u8(1), u8(0x80), u8(1), u8(0x80));
  }
  if (firstFlags != 0) addFlaggedBase(bytes);
  return bytes;
}

TEST_F(LexiconTest, ReadsOlderStreams) {
  const auto expectWords = [&](const StoredBytes& stored, bool resident) {
    SCOPED_TRACE(resident ? "resident" : "copied");
    const std::vector<u8> bytes = stored.bytes();
    const host::Object loaded = resident ? engine.loadResident(bytes) : engine.load(bytes);
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    EXPECT_EQ(listed(loaded), (Words{"a", "ab", "b"}));
    EXPECT_EQ(engine.get<f32>(loaded, ResourceWeightProperty), 0.5f);
    EXPECT_EQ(engine.get<f32>(loaded, UnitScaleAProperty), 0.5f);
    EXPECT_EQ(engine.get<u32>(loaded, MatchModeProperty), 0u);
    sweepDamagedForm(
        engine, bytes, [&](host::Object& survivor) { words(survivor); }, resident);
  };
  for (const bool packed : {false, true}) {
    for (const u16 version : {256, 257, 258, 263, 264, 266, 512, 513, 514, 515, 516, 518, 519}) {
      SCOPED_TRACE(testing::Message() << "version " << version << (packed ? ", packed" : ""));
      // Resident loading needs the packed form, so even versions try it there and the others are
      // copied.
      expectWords(oldLexicon(version, packed), packed && version % 2 == 0);
      // These versions may also have the settings at the end. 0xB0 differs from 0xA0 by 0x10,
      // which from version 262 on brings one more byte after the header.
      if (version > 256 && version <= 512) {
        expectWords(oldLexicon(version, packed, 0xA0), false);
        expectWords(oldLexicon(version, packed, 0xB0), packed);
      }
    }
  }
}

}  // namespace
}  // namespace tavorine
