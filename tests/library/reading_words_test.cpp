// Handwriting under lexicons and grammars, through the built library as a host's user has it.
#include <random>

#include "component.h"
#include "library_fixture.h"
#include "support/small_ink_model.h"
#include "word_list.h"

namespace tavorine {
namespace {

/// This writer's "a" is an "o" that leans a little, and his "7" such an "r". With a `lean` of 0.5 they are half way.
DrawnInk inkOf(std::string_view text, f32 lean = 1) {
  // The text is first drawn with the letters this writer's "a" and "7" derive from; the strokes of
  // just those characters are sheared afterwards. "farm" is thus drawn as "form", and its second
  // letter then leans.
  std::string upright(text);
  std::ranges::replace(upright, 'a', 'o');
  std::ranges::replace(upright, '7', 'r');
  DrawnInk ink = drawnText(upright);
  // Index in `ink` of the first stroke of character i. It has to move in step with the text, or
  // the wrong letter would lean.
  size_t stroke = 0;
  for (size_t i = 0; i < text.size(); i++) {
    if (text[i] != upright[i]) {
      // The shear grows with the height above y = 250, where a point stays put. A point at y = 150
      // moves 30 to the right with a lean of 1 and 15 with 0.5. Just the first stroke of the
      // letter is moved.
      for (auto& point : ink[stroke]) point.x += std::round(0.3f * lean * (250 - point.y));
    }
    // A space has no strokes in the drawing, so it must not advance the index.
    if (text[i] != ' ') stroke += small_ink_model::strokesOf(upright.substr(i, 1)).size();
  }
  return ink;
}

const std::vector<u8>& letterModel() {
  // Built once per process and kept as bytes, from which each test loads its own model. The engine
  // it is made with lives only inside this lambda.
  static const std::vector<u8> stored = [] {
    TestEngine engine{TavorineHWR};
    const std::vector<std::string> labels = {"f", "o", "a", "r", "m", "t", "l", "1", "2", "7", "-"};
    const auto fill = [&](Context& ctx, ClassifierResource514& resource, std::vector<DrawnInk> drawings) {
      // Replaces the drawings handed in, so that "a" and "7" are learnt as this writer leans them.
      // Drawing i belongs to label i.
      for (size_t i = 0; i < labels.size(); i++) drawings[i] = inkOf(labels[i]);
      return small_ink_model::fill(ctx, resource, drawings);
    };
    host::Object model = small_ink_model::makeModel<ClassifierResource514>(engine, labels, {}, fill);
    return engine.save(model).value();
  }();
  return stored;
}

class ReadingWordsTest : public LibraryTest {
 protected:
  host::Object lexiconOf(std::initializer_list<const char*> words) {
    std::vector<CountedWord> list;
    // With equal counts no word is preferred for its frequency.
    for (const char* word : words) list.push_back({word, 0});
    return compileWordList(engine, list);
  }
  host::Object grammarOf(std::string_view pattern) {
    host::Object grammar = engine.create(TypeId::Grammar);
    const CallerText text{pattern.data(), u32(pattern.size())};
    // A failure is reported here, but the grammar is returned all the same, so the test goes on.
    EXPECT_TRUE(api<GrammarBuilderApi>().grammarAddText(user, grammar.handle(), 0, 0, &text, 0) &&
                engine.compile(grammar));
    return grammar;
  }
  host::Object recognizerWith(std::initializer_list<host::Object*> resources) {
    host::Object made = engine.create(TypeId::SimpleRecognizer);
    const auto add = [&](host::Object* each) { return engine.addResource(made, *each); };
    // The letter model goes in first, then the resources in the order given, up to the first that
    // is refused. On a failure the result is an empty object, which callers must test before they
    // write to it.
    return made && add(&model) && std::ranges::all_of(resources, add) ? std::move(made) : host::Object();
  }
  bool write(host::Object& recognizer, const DrawnInk& ink) {
    return std::ranges::all_of(ink,
                               [&](const DrawnStroke& each) { return engine.input(recognizer).stroke<f32>(each); });
  }
  std::string read(std::initializer_list<host::Object*> resources, const DrawnInk& ink) {
    host::Object recognizer = recognizerWith(resources);
    // "failed" keeps an error apart from a run that found no candidates, which gives an empty
    // string.
    if (!write(recognizer, ink) || !engine.run(recognizer)) return "failed";
    const std::vector<host::Candidate> texts = engine.candidates(recognizer);
    return texts.empty() ? "" : texts[0].text;
  }

  struct Word {
    std::vector<std::string> alternatives;
    // Only ever compared, as the identity of the resource. The default equality includes it, so
    // words match only if the same object is credited.
    Object* resource;
    u32 firstStroke, lastStroke;
    bool operator==(const Word&) const = default;
  };
  host::Object resultOf(host::Object& recognizer) {
    return {user, api<ResultProviderApi>().getRecognitionResult(user, recognizer.handle())};
  }
  /// Of the best text, with the spaces between them.
  std::vector<Word> wordsOf(const host::Object& result) {
    const auto& scored = api<ScoredIteratorApi>();
    const auto& parts = api<LabelIteratorApi>();
    const host::Object texts(user, api<ResultApi>().resultOpenIterator(user, result.handle()));
    // The iterator over the texts is not moved on, so this opens the parts of the first one.
    const host::Object each(user, scored.scoredIteratorOpenChild(user, texts.handle()));
    std::vector<Word> words;
    // Any answer but 0 ends the loop, an error too.
    for (; parts.labelIteratorIsAtEnd(user, each.handle()) == 0; parts.labelIteratorNext(user, each.handle())) {
      ResultItem item = {};
      CallerItemBuffer items = {&item, 1};
      parts.labelIteratorGetItems(user, each.handle(), &items);
      const host::Object other(user, parts.labelIteratorOpenCandidates(user, each.handle()));
      // This has to be opened before the loop below moves `other` on: it belongs to the
      // alternative the iterator stands at, here the first.
      const host::Object resource(user, scored.scoredIteratorOpenExtra(user, other.handle()));
      Word& word = words.emplace_back(Word{{}, resource.get(), item.start.input, item.end.input});
      for (; scored.scoredIteratorIsAtEnd(user, other.handle()) == 0; scored.scoredIteratorNext(user, other.handle())) {
        word.alternatives.push_back(textAt(other.handle()));
      }
    }
    return words;
  }

  host::Object model = engine.load(letterModel()), language = makeLanguage(engine, "en_US");
};

TEST_F(ReadingWordsTest, lexiconsAndGrammarsDecideWhatTheInkLeavesOpen) {
  // Half a lean puts the letter between "o" and "a", so the model alone does not settle it and the
  // word lists can.
  const DrawnInk between = inkOf("farm", 0.5f);
  host::Object withForm = lexiconOf({"form", "fort", "roam"}), withFarm = lexiconOf({"farm", "fort", "roam"});
  EXPECT_EQ(read({&withForm}, between), "form");
  EXPECT_EQ(read({&withFarm}, between), "farm");
  // The same ink is read twice with the counts swapped, so a fixed preference for either word
  // would fail one of the rounds.
  for (const auto& [form, farm] : {std::pair{1u, 1000000u}, {1000000u, 1u}}) {
    host::Object counted =
        compileWordList(engine, std::vector<CountedWord>{{"form", form}, {"farm", farm}}, {.weight = 3});
    EXPECT_EQ(read({&counted}, between), form > farm ? "form" : "farm");
  }
  // After "to" one of the two is likelier, after "at" the other.
  const std::vector<CountedWord> classified = {{"to", 1, 1}, {"at", 1, 2}, {"form", 1, 3}, {"farm", 1, 4}};
  // Five classes, 0 to 4, in a flat table with a row for the class before and a column for the
  // class after. Index 1 * 5 + 3 = 8 favours "form" after "to", and 2 * 5 + 4 = 14 favours "farm"
  // after "at". Other pairs gain nothing.
  ClassSequence sequence = {5, std::vector<f32>(5 * 5)};
  sequence.gains[1 * 5 + 3] = sequence.gains[2 * 5 + 4] = 3;
  host::Object inContext = compileWordList(engine, classified, {.weight = 3}, sequence);
  // The "o" of the last word is drawn upright, since inkOf leans only "a" and "7". The gain for
  // the pair must therefore outweigh what the ink itself suggests.
  EXPECT_EQ(read({&inContext, &language}, inkOf("to farm at form", 0.5f)), "to form at farm");

  // A fifth of the lean leaves the "7" closer to "r", which is what the model reads alone. The
  // grammar allows only a digit there.
  const DrawnInk date = inkOf("17-12", 0.2f);
  host::Object dates = grammarOf("[12][0-9]-1[012]");
  EXPECT_EQ(read({}, date), "1r-12");
  EXPECT_EQ(read({&dates}, date), "17-12");
}

TEST_F(ReadingWordsTest, creditsEachWordToItsResource) {
  host::Object small = lexiconOf({"to"}), large = lexiconOf({"form", "farm", "formal", "moral"}),
               numbers = grammarOf("[0-9]+");
  host::Object recognizer = recognizerWith({&small, &numbers, &large, &language});
  ASSERT_TRUE(write(recognizer, inkOf("farm to 127")) && engine.run(recognizer));
  std::vector<Word> words = wordsOf(resultOf(recognizer));
  // Three words and the two spaces between them.
  ASSERT_EQ(words.size(), 5u);
  EXPECT_EQ(words[0], (Word{{"farm", "form"}, large.get(), 0, 3}));
  // A space has no ink of its own: it runs from the last stroke before it, 3, to the first after
  // it, 4, and is credited to the language.
  EXPECT_EQ(words[1], (Word{{" "}, language.get(), 3, 4}));
  // Only the first alternative of these two words is checked, as the others are left open.
  words[2].alternatives.resize(1);
  words[4].alternatives.resize(1);
  // The two letters cover three strokes, 4 to 6, so the number begins at stroke 7.
  EXPECT_EQ(words[2], (Word{{"to"}, small.get(), 4, 6}));
  EXPECT_EQ(words[4], (Word{{"127"}, numbers.get(), 7, 9}));
}

TEST_F(ReadingWordsTest, resourcesKnowRoughlyWhatMemoryTheyHold) {
  for (const char* name : {"latin.res", "latin_words.res", "japanese.res", "english.res", "english_lines.res"}) {
    const size_t before = engine.liveBytes();
    const host::Object resource = engine.loadFile(std::string(TAVORINE_SOURCE_DIR "/models/") + name);
    const size_t held = engine.liveBytes() - before;
    // A property that can't be read counts as 0, which fails the lower bound below. If 1000 bytes
    // are held, 501 to 1000 are accepted.
    const u32 told = engine.get<u32>(resource, MemoryFootprintProperty).value_or(0);
    // A bundle counts its models, but not the bundle that one of its filters may carry.
    EXPECT_TRUE(told > held / 2 && told <= held) << name << ": " << told << " of " << held;
  }
}

TEST_F(ReadingWordsTest, readsALongLineAlikeHoweverItComes) {
  constexpr std::string_view line = "form a formal farm to roam from motor to moral flora at a loft for a troll";
  host::Object words = lexiconOf(
      {"a", "at", "farm", "flora", "for", "form", "formal", "from", "loft", "moral", "motor", "roam", "to", "troll"});
  host::Object recognizer = recognizerWith({&words, &language});
  ASSERT_TRUE(write(recognizer, inkOf(line)) && engine.run(recognizer));
  const std::vector<host::Candidate> atOnce = engine.candidates(recognizer);
  const std::vector<Word> itsWords = wordsOf(resultOf(recognizer));
  EXPECT_EQ(atOnce.at(0).text, line);

  ASSERT_TRUE(engine.clearInput(recognizer));
  // The same recognizer now gets the line stroke by stroke with a run after each. What the earlier
  // runs made of half a word must not show in the last result.
  for (const DrawnStroke& stroke : inkOf(line)) ASSERT_TRUE(write(recognizer, {stroke}) && engine.run(recognizer));
  EXPECT_EQ(engine.candidates(recognizer), atOnce);
  // This also compares the alternatives, the strokes and the credited resources, which the texts
  // alone would not show.
  EXPECT_EQ(wordsOf(resultOf(recognizer)), itsWords);
}

TEST_F(ReadingWordsTest, checksTypedText) {
  host::Object recognizer = engine.create(TypeId::TextRecognizer), words = lexiconOf({"farm", "to"});
  ASSERT_TRUE(engine.addResource(recognizer, words) && engine.addResource(recognizer, language));
  // Four characters and 37 times eight more make 300.
  std::string longText = "farm";
  while (longText.size() < 300) longText += " to farm";
  // A capital is accepted at the start of a word but not inside it, and the beginning of a word is
  // not a word: "far" fails, and so does the long text once a lone "t" follows it.
  const std::pair<std::string, i32> cases[] = {
      {"Farm", 1}, {"Farm fArm", 0}, {"far", 0}, {longText, 1}, {longText + " t", 0}};
  for (const auto& [text, isRead] : cases) {
    EXPECT_EQ(api<TextRecognitionApi>().recognizeText(user, recognizer.handle(), text.data(), u32(text.size())), isRead)
        << text;
  }
}

// Random steps change one recognizer. After each full run it has to agree with a new one that is
// given the same state at once.
TEST_F(ReadingWordsTest, keepsItsPromisesInAnyOrder) {
  host::Object resources[] = {lexiconOf({"to", "a"}), lexiconOf({"form", "farm"}), grammarOf("[0-9]+"),
                              makeLanguage(engine, "fr_FR")};
  const DrawnInk ink = inkOf("form a 12 to farm 7 to a form 21 a farm");
  // The fixed seed makes a failure repeatable, and the trace below names its round and step.
  std::mt19937 random(11);
  for (u32 round = 0; round < 6; round++) {
    host::Object recognizer = recognizerWith({}), held;
    std::vector<Word> heldWords;
    // `has`, `written` and `texts` mirror the recognizer's state, and each step that changes one
    // must change the other. `texts` starts at 2 without being set, so it has to match what a new
    // recognizer uses.
    bool has[std::size(resources)] = {};
    size_t written = 0;
    u32 texts = 2;
    const auto withoutResources = [](std::vector<Word> words) {
      for (Word& word : words) word.resource = nullptr;
      return words;
    };
    // Resources are added in the order of the array here, whereas the recognizer under test got
    // them in a random one. EXPECT is used because ASSERT can't leave a lambda that returns a
    // value.
    const auto fresh = [&] {
      host::Object made = recognizerWith({});
      for (u32 i = 0; i < std::size(resources); i++) EXPECT_TRUE(!has[i] || engine.addResource(made, resources[i]));
      EXPECT_TRUE(engine.set(made, CandidateCountCProperty, texts) &&
                  write(made, {ink.begin(), ink.begin() + written}) && engine.run(made));
      return made;
    };
    for (u32 step = 0; step < 40; step++) {
      SCOPED_TRACE("round " + std::to_string(round) + ", step " + std::to_string(step));
      const u32 action = random() % 8, which = random() % std::size(resources);
      if (action < 2) {
        // Adds 1 to 14 strokes, or none once all are written.
        const size_t end = std::min<size_t>(written + 1 + random() % 14, ink.size());
        ASSERT_TRUE(write(recognizer, {ink.begin() + std::exchange(written, end), ink.begin() + end}));
      } else if (action < 4) {
        ASSERT_TRUE(has[which] ? engine.removeResource(recognizer, resources[which])
                               : engine.addResource(recognizer, resources[which]));
        has[which] = !has[which];
      } else if (action == 4) {
        // The run may be stopped part way, so its outcome is not checked. The next full run has to
        // cope with whatever it left behind.
        engine.run(recognizer, [stopAt = i32(random() % 100)](i32 done, i32) { return done < stopAt; });
      } else if (action == 5 && which == 0) {
        ASSERT_TRUE(engine.clearInput(recognizer, random() % 2));
        written = 0;
      } else if (action == 5) {
        // `which` is 1 to 3 here, as 0 went to the branch above, so the count is never set to 0.
        ASSERT_TRUE(engine.set(recognizer, CandidateCountCProperty, texts = which) && engine.restart(recognizer));
      } else if (written > 0) {
        ASSERT_TRUE(engine.run(recognizer)) << std::hex << engine.lastError();
        if (held) {
          // The result kept from the last comparison must still read the same after ink, resources
          // or settings have changed.
          ASSERT_EQ(withoutResources(wordsOf(held)), heldWords) << "an old result";
        }
        host::Object other = fresh();
        ASSERT_EQ(engine.candidates(recognizer), engine.candidates(other));
        held = resultOf(recognizer);
        // Taken from the new recognizer, not from `held`, so the check above also compares the
        // words of the two.
        heldWords = withoutResources(wordsOf(resultOf(other)));
      }
    }
  }
}

TEST_F(ReadingWordsTest, survivesFailedAllocations) {
  host::Object words = lexiconOf({"to", "a"}), numbers = grammarOf("[0-9]+");
  // Does everything from making the recognizer to reading its candidates, and returns an empty
  // list if any step fails.
  const auto texts = [&] {
    host::Object recognizer = recognizerWith({&words, &numbers, &language});
    const bool hasRun = recognizer && write(recognizer, inkOf("a 7")) && engine.run(recognizer);
    return hasRun ? engine.candidates(recognizer) : std::vector<host::Candidate>();
  };
  const std::vector<host::Candidate> expected = texts();  // and the alphabets keep what they work out
  ASSERT_EQ(expected.at(0).text, "a 7");
  forEachFailingAllocation(engine, [&] { return texts() == expected; });
}

}  // namespace
}  // namespace tavorine
