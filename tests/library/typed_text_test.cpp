// Typed text through the built library: a recognizer reads it back letter by letter, and a text recognizer says whether
// it can be read at all.
#include <algorithm>
#include <random>

#include "labelled_ink.h"
#include "library_fixture.h"
#include "word_list.h"

namespace tavorine {
namespace {

// These tests type text into recognizers through the host interface and compare what comes back,
// down to words and letters. The helpers form a chain: makeRecognizer gives the recognizer, read
// clears the input, types and runs, and bestText or spellResult turns the outcome into a string to
// compare. canRead takes another path: it asks a text recognizer directly, with neither input nor
// run. One test keeps a small model of two recognizers beside the real ones and compares them
// after random steps, some with a failing allocation.
class TypedTextTest : public LibraryTest {
 protected:
  /// A recognizer for handwriting reads typed text with a punctuation resource.
  host::Object makeRecognizer() {
    host::Object recognizer = engine.create(TypeId::SimpleRecognizer),
                 signs = engine.create(TypeId::PunctuationResource);
    // An empty object stands for failure, so the read that follows reports it. Without the move
    // the conditional would ask for a copy of the recognizer, since its other branch is a
    // temporary.
    return engine.addResource(recognizer, signs) ? std::move(recognizer) : host::Object();
  }
  // The old input goes first, as a run reads all that was typed since the last clearing. The chain
  // stops at the first step that fails.
  bool read(host::Object& recognizer, std::string_view text) {
    return engine.clearInput(recognizer) && engine.input(recognizer).text(text) && engine.run(recognizer);
  }
  /// The best text; "-" when there is none.
  std::string bestText(host::Object& recognizer) {
    const std::vector<host::Candidate> candidates = engine.candidates(recognizer);
    return candidates.empty() ? "-" : candidates.front().text;
  }
  host::Object resultOf(const host::Object& recognizer, u32 kind = 0) {
    return {user, api<ResultProviderApi>().getRecognitionResultOfKind(user, recognizer.handle(), kind)};
  }

  /// The best of the alternatives and in brackets its parts: words, and letters within them.
  std::string spell(const host::Object& alternatives) {
    // The text comes from where the iterator stands, which is the best alternative as long as
    // nobody moved it. Each child part then opens its own alternatives and goes through the same
    // method. A letter has no children, so the recursion ends there and adds no brackets: "a"
    // typed alone gives a[a[a]], which is text, word and letter.
    const auto& parts = api<LabelIteratorApi>();
    std::string out = textAt(alternatives.handle()), inner;
    const host::Object each(user, api<ScoredIteratorApi>().scoredIteratorOpenChild(user, alternatives.handle()));
    for (; parts.labelIteratorIsAtEnd(user, each.handle()) == 0; parts.labelIteratorNext(user, each.handle())) {
      inner += (inner.empty() ? "" : ",") + spell({user, parts.labelIteratorOpenCandidates(user, each.handle())});
    }
    return inner.empty() ? out : out + "[" + inner + "]";
  }
  std::string spellResult(const host::Object& result) {
    return spell({user, api<ResultApi>().resultOpenIterator(user, result.handle())});
  }

  // The length is passed in bytes, not in characters. The answer is 1 for text that can be read
  // and 0 for text that cannot.
  i32 canRead(const host::Object& recognizer, std::string_view text) {
    return api<TextRecognitionApi>().recognizeText(user, recognizer.handle(), text.data(), u32(text.size()));
  }
};

TEST_F(TypedTextTest, comesBackLetterByLetter) {
  host::Object recognizer = makeRecognizer();
  ASSERT_TRUE(read(recognizer, "hello world")) << std::hex << engine.lastError();
  // The blank between the words is a part of its own with one letter in it, hence " [ ]" between
  // the two words.
  EXPECT_EQ(spellResult(resultOf(recognizer)), "hello world[hello[h,e,l,l,o], [ ],world[w,o,r,l,d]]");

  const host::Candidate best = engine.candidates(recognizer).at(0);
  EXPECT_EQ(best.text, "hello world");
  EXPECT_NEAR(best.score, 1, 1e-5);
  EXPECT_EQ(best.secondScore, 1);

  // In the table below, "\r\n" comes back as one "\n", blanks at the ends vanish, and two blanks
  // in a row make one word of one letter that holds them both.
  const std::string manyBlanks(300, ' '), manyLetters(1000, 'm');
  const struct {
    std::string typed, read;
  } cases[] = {
      {"가각", "가각[가각[가,각]]"},  // Hangul syllables
      {"क्षक", "क्षक[क्षक[क्ष,क]]"},      // a virama joins two letters
      {"لاب", "لاب[لاب[لا,ب]]"},      // and so are lam and alef
      {"a\r\nb", "a\nb[a[a],\n[\n],b[b]]"},
      {" a ", "a[a[a]]"},
      {"a  b", "a  b[a[a],  [  ],b[b]]"},
  };
  for (const auto& each : cases) {
    ASSERT_TRUE(read(recognizer, each.typed)) << each.typed;
    EXPECT_EQ(spellResult(resultOf(recognizer)), each.read);
  }
  // For so long a gap just the two ends are checked, not how many blanks come back.
  ASSERT_TRUE(read(recognizer, "a" + manyBlanks + "b"));
  EXPECT_EQ(bestText(recognizer).front(), 'a');
  EXPECT_EQ(bestText(recognizer).back(), 'b');
  ASSERT_TRUE(read(recognizer, manyLetters));
  EXPECT_EQ(bestText(recognizer), manyLetters);
  // Empty text is no error: the run succeeds and leaves no candidates, which bestText shows as
  // "-".
  ASSERT_TRUE(read(recognizer, ""));
  EXPECT_EQ(bestText(recognizer), "-");
}

TEST_F(TypedTextTest, isOneReadingHoweverItFallsIntoWords) {
  host::Object recognizer = makeRecognizer(), language = engine.create(TypeId::Language),
               words = compileWordList(engine, std::vector<CountedWord>{{"a", 1}, {"-", 1}, {"b", 1}, {"a-b", 1}});
  // The list allows "a-b" as one word and also as "a", "-" and "b". Both ways spell the same text,
  // so they must come out as a single candidate and not as two equal ones.
  ASSERT_TRUE(engine.addResource(recognizer, words) && engine.addResource(recognizer, language) &&
              read(recognizer, "a-b"));
  EXPECT_EQ(bestText(recognizer), "a-b");
  EXPECT_EQ(engine.candidates(recognizer).size(), 1u);
}

TEST_F(TypedTextTest, keepsAResultThatTheUserHolds) {
  host::Object recognizer = makeRecognizer();
  ASSERT_TRUE(read(recognizer, "one"));
  // This result belongs to the first run. It has to outlast both the clearing of the input by the
  // second read and the closing of the recognizer, so it may not lean on either.
  const host::Object held = resultOf(recognizer);
  const std::string before = spellResult(held);
  ASSERT_TRUE(read(recognizer, "two"));
  EXPECT_EQ(spellResult(held), before);
  EXPECT_EQ(bestText(recognizer), "two");
  recognizer.close();
  EXPECT_EQ(spellResult(held), "one[one[o,n,e]]");
}

TEST_F(TypedTextTest, isRefusedByAFilterWithoutOneOfItsLetters) {
  host::Object recognizer = engine.create(TypeId::TextRecognizer), filter = engine.create(TypeId::LabelFilter);
  EXPECT_EQ(canRead(recognizer, "hello world"), 1);

  const auto& filters = api<LabelFilterApi>();
  // Three bytes are passed, and the blank in the middle divides "h" from "x". "hello world" is now
  // refused for its h, while "yellow world" still passes with its blank.
  ASSERT_TRUE(filters.labelFilterClusterOpD(user, filter.handle(), "h x", 3));
  ASSERT_TRUE(engine.addResource(recognizer, filter));
  EXPECT_EQ(canRead(recognizer, "hello world"), 0);
  EXPECT_EQ(canRead(recognizer, "yellow world"), 1) << "the blank was no part of the list";

  ASSERT_TRUE(engine.removeResource(recognizer, filter));
  EXPECT_EQ(canRead(recognizer, "hello world"), 1);
  // The same filter now works the other way round: what was named passes and the rest does not.
  // "hh" is read, and "he" fails at its second letter.
  ASSERT_TRUE(filters.labelFilterOpB(user, filter.handle()) &&
              filters.labelFilterTextOpC(user, filter.handle(), "h", 1) && engine.addResource(recognizer, filter));
  EXPECT_EQ(canRead(recognizer, "hh"), 1);
  EXPECT_EQ(canRead(recognizer, "he"), 0);
}

/// What comes back of typed characters. Blanks at the ends are dropped; of a run of them the line breaks stay, or where
/// there is none as many blanks as it had, all like the first.
std::string readingOf(std::span<const std::string> characters) {
  std::string text;
  std::vector<std::string> gap;
  for (const std::string& character : characters) {
    if (character == "\n" || character == " " || character == "\u00A0") {
      gap.push_back(character);
      continue;
    }
    // A single line break drives out the other blanks: " ", "\n", " " leaves one "\n", while two
    // breaks stay two.
    if (std::ranges::count(gap, "\n")) std::erase_if(gap, [](const std::string& blank) { return blank != "\n"; });
    // The whole gap is written with its first blank, so a no-break space followed by a plain one
    // gives two no-break spaces. While the text is empty nothing is added, which drops the blanks
    // at the start. Those at the end stay in the gap and are never written.
    for (size_t i = 0; i < gap.size() && !text.empty(); i++) text += gap[0];
    text += character;
    gap.clear();
  }
  return text;
}

/// Two recognizers share their symbols, and their user does whatever comes to mind, at times without memory. A run
/// reads all that was typed, and a result that somebody holds never changes.
TEST_F(TypedTextTest, keepsItsPromisesInAnyOrder) {
  const std::string characters[] = {"a", "z", "\u00E9", "\u0915\u094D\u0937", ".", "-", "'", "\n", " ", "\u00A0"};
  host::Object filter = engine.create(TypeId::LabelFilter);
  ASSERT_TRUE(api<LabelFilterApi>().labelFilterTextOpD(user, filter.handle(), "z", 1));
  // This is the model: what the recognizer should hold as input, and which of the two resources it
  // should have. It may change only when the call on the real recognizer succeeded.
  struct Reader {
    host::Object recognizer;
    std::vector<std::string> typed;
    bool hasSigns = false, hasFilter = false;
  };
  for (u32 seed = 0; seed < 100; seed++) {
    // The numbers depend on the seed alone, so the seed and step in the trace are enough to repeat
    // a failure.
    std::mt19937 random(seed);
    host::Object signs = engine.create(TypeId::PunctuationResource);
    Reader readers[] = {{engine.create(TypeId::SimpleRecognizer), {}}, {engine.create(TypeId::SimpleRecognizer), {}}};
    std::vector<std::pair<host::Object, std::string>> held;
    // An assertion inside the lambda leaves just the lambda, so the loop has to ask for failures
    // itself.
    for (u32 step = 0; step < 100 && !HasFailure(); step++) {
      SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
      auto& [recognizer, typed, hasSigns, hasFilter] = readers[random() % 2];
      const bool lacksMemory = random() % 4 == 0;
      const auto addOrRemove = [&, &recognizer = recognizer](host::Object& resource, bool& isThere) {
        const bool done =
            isThere ? engine.removeResource(recognizer, resource) : engine.addResource(recognizer, resource);
        ASSERT_TRUE(done || lacksMemory) << std::hex << engine.lastError();
        // The flag turns only when the call succeeded; after a failed one the resource must be
        // where it was.
        isThere ^= done;
      };
      if (lacksMemory) {
        held.clear();  // they may lose their texts
        // One of the next 1 to 50 allocations fails. A step that needs fewer gets through, so
        // success is allowed here as well.
        engine.failAllocation(1 + random() % 50);
      }
      switch (random() % 10) {
        case 0:
        case 1:
        case 2:
          typed.push_back(characters[random() % std::size(characters)]);
          // A refused text must leave no trace in the input, so it goes from the model too.
          if (!engine.input(recognizer).text(typed.back())) typed.pop_back();
          break;
        case 3:
        case 4: {
          const bool hasRead = engine.run(recognizer);
          engine.failAllocation(0);
          // With memory, a run succeeds exactly when the signs are there. Without it a run may
          // fail, but it may still not succeed when the signs are missing.
          ASSERT_TRUE(hasRead == hasSigns || (lacksMemory && !hasRead)) << std::hex << engine.lastError();
          if (!hasRead) break;
          // One "z" is enough for the filter to refuse the whole text, not just that letter.
          const std::string text = hasFilter && std::ranges::count(typed, "z") ? "" : readingOf(typed);
          // The expected spelling is taken from the result of kind 1, but the one that is kept is
          // of kind 0. Both must spell the same, though the second is first opened some steps
          // later or after the recognizer is gone.
          const std::string all = spellResult(resultOf(recognizer, 1));
          ASSERT_TRUE(all.starts_with(text.empty() ? "?" : text + "[")) << all << " for " << text;
          held.emplace_back(resultOf(recognizer), all);  // into this one nobody has looked yet
          break;
        }
        case 5:
          // Whatever becomes of this run, the model stays as it is: the next full run must still
          // read everything typed.
          engine.run(recognizer, [](i32, i32) { return false; });
          break;
        case 6:
          if (engine.clearInput(recognizer, random() % 2 == 0)) typed.clear();
          break;
        case 7:
          addOrRemove(signs, hasSigns);
          break;
        case 8:
          addOrRemove(filter, hasFilter);
          break;
        case 9:
          // The outcome is ignored, as no count from 1 to 20 may change the best text.
          engine.set(recognizer, CandidateCountAProperty + random() % 3, u32(1 + random() % 20));
          break;
      }
      engine.failAllocation(0);
      // About half of the steps check one held result and let it go. The others let results grow
      // old over further runs.
      if (held.empty() || random() % 2) continue;
      const auto any = held.begin() + random() % held.size();
      ASSERT_EQ(spellResult(any->first), any->second);
      held.erase(any);
    }
    // The signs and both recognizers go first, so the results still held must live without them.
    signs.close();
    for (Reader& reader : readers) reader.recognizer.close();
    for (const auto& [result, expected] : held) ASSERT_EQ(spellResult(result), expected) << "seed " << seed;
  }
}

TEST_F(TypedTextTest, leavesAGapForWhatTheModelLacks) {
  const std::string models = TAVORINE_SOURCE_DIR "/models/", samples = TAVORINE_SOURCE_DIR "/samples/";
  const struct {
    const char *model, *sample, *written, *letter;
  } cases[] = {{"latin_words", "hello", "hello", "x"},
               {"latin", "hello", "hello", "x"},
               {"japanese", "japanese", "日本の山川", "日"}};
  for (const auto& [model, sample, written, letter] : cases) {
    host::Object resource = engine.loadFile(models + model + ".res"),
                 recognizer = engine.create(TypeId::FullRecognizer);
    ASSERT_TRUE(engine.addResource(recognizer, resource));
    // None of the three leaves anything behind the ink when typed last, so the best text is just
    // what was written.
    for (const char* typed : {" ", "é", "€"}) {
      SCOPED_TRACE(std::string(model) + " and " + typed);
      ASSERT_TRUE(engine.clearInput(recognizer));
      for (const Stroke& stroke : readInk(samples + sample + ".txt")) engine.input(recognizer).stroke<f32>(stroke);
      ASSERT_TRUE(engine.input(recognizer).text(typed) && engine.run(recognizer));
      EXPECT_EQ(bestText(recognizer), written);
      // The input is not cleared here: ink, the typed character and the letter are read together.
      // What could not be read now shows as one blank, as in "hello x".
      ASSERT_TRUE(engine.input(recognizer).text(letter) && engine.run(recognizer));
      EXPECT_EQ(bestText(recognizer), std::string(written) + " " + letter);
    }
    host::Object judge = engine.create(TypeId::TextRecognizer);
    ASSERT_TRUE(engine.addResource(judge, resource));
    EXPECT_EQ(canRead(judge, letter), 1);
    EXPECT_EQ(canRead(judge, std::string(letter) + "é"), 0) << "it is asked for all of the text";
  }
}

TEST_F(TypedTextTest, failsCleanlyWithoutMemory) {
  host::Object recognizer = makeRecognizer();
  ASSERT_TRUE(read(recognizer, "a b"));
  ASSERT_EQ(bestText(recognizer), "a b");
  // The text was read before, so this part covers just the fetching of candidates. The next one
  // makes a recognizer anew in each try, and must ask whether it got one.
  forEachFailingAllocation(engine, [&] { return bestText(recognizer) == "a b"; });
  forEachFailingAllocation(engine, [&] {
    host::Object recognizer = engine.create(TypeId::TextRecognizer);
    return recognizer && canRead(recognizer, "ab") == 1;
  });
}

}  // namespace
}  // namespace tavorine
