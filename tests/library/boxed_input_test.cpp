// Characters written into boxes among typed text, through the built library as a host's user has it.
#include "component.h"
#include "families/character_recognizer.h"
#include "families/labels.h"
#include "host/words.h"
#include "library_fixture.h"
#include "support/small_mixed_models.h"
#include "word_list.h"

namespace tavorine {
namespace {

using Texts = std::vector<std::string>;
// LamAlef is the two letters in turn, not a code point of its own, so Beh with LamAlef is the same
// text as the three letters written one by one.
constexpr const char *Lam = "\u0644", *Alef = "\u0627", *Beh = "\u0628", *LamAlef = "\u0644\u0627";

// A test calls start first, which makes the recognizer that the other helpers write to, then
// enters boxes and typed text, and then calls read. costs looks into the recognizer after a
// reading. The helpers return false at the first refused step, so they can be chained with &&.
class BoxedInputTest : public LibraryTest {
 protected:
  /// Made by the linked code, and loaded by the library.
  host::Object modelBy(host::Object (*make)(host::Engine&, const Texts&, const Texts&), const Texts& written,
                       const Texts& typedOnly, const char* name = "") {
    TestEngine maker{TavorineHWR};
    host::Object made = make(maker, written, typedOnly);
    // The name has to be in place before saving, since the library sees just the saved bytes.
    std::strcpy(made.as<ResourceBase>()->name, name);
    return engine.load(maker.save(made).value());
  }
  host::Object letters() { return modelBy(makeSmallMixedModel, {"t", "o", "l", "s", "x"}, {"4", "2"}); }
  host::Object ideographs() { return modelBy(makeSmallIdeographicMixedModel, signs, {"4", "2"}); }
  host::Object lexiconOf(const Texts& words) {
    std::vector<CountedWord> list;
    for (const std::string& word : words) list.push_back({word, 0});
    return compileWordList(engine, list);
  }
  // A new recognizer takes the place of the last one, so earlier input is gone, but x keeps its
  // value. Resources are added in the order given, up to the first that is refused.
  bool start(std::initializer_list<host::Object*> resources, u32 type = TypeId::FullRecognizer) {
    recognizer = engine.create(type);
    // Nothing is pruned: these networks are so sure that only one label would be left.
    return recognizer && engine.set(recognizer, SteppingSettingProperty, std::array{StepOptionNoPruning, -1, -1, -1}) &&
           std::ranges::all_of(resources, [&](host::Object* each) { return engine.addResource(recognizer, *each); });
  }

  bool draw(std::string_view character) {
    // Characters are set 500 apart, so those in neighbouring boxes do not fall on the same spot.
    // An empty string moves on too, but has no stroke to draw.
    x += 500;
    return std::ranges::all_of(drawnText(character, x),
                               [&](const DrawnStroke& stroke) { return engine.input(recognizer).stroke<f32>(stroke); });
  }
  /// A box for each character; one without any is a space.
  bool write(const Texts& characters) {
    return std::ranges::all_of(characters, [&](const std::string& character) {
      return engine.input(recognizer).beginGroup(u32(InkGroupClass::Character)) && draw(character);
    });
  }
  /// Into the last box, where it goes on with the word.
  bool type(std::string_view text) { return engine.input(recognizer).text(text); }
  // Unlike type, this begins a group of its own, so the text does not join the word in the last
  // box.
  bool typeWords(std::string_view text) {
    return engine.input(recognizer).beginGroup(u32(InkGroupClass::Text)) && type(text);
  }
  std::string read() {
    // A failed run gives "failed", which keeps it apart from a run that found no candidate and
    // gives an empty string.
    if (!engine.run(recognizer)) return "failed";
    const std::vector<host::Candidate> texts = engine.candidates(recognizer);
    return texts.empty() ? "" : texts[0].text;
  }

  CharacterRecognizer& reader() {
    return *static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target);
  }
  /// For each position what its best label costs after a small letter, and the second best one if there is any.
  std::vector<Cost> costs() {
    Context& ctx = engine.ctx;
    CharacterRecognizer& reader = this->reader();
    std::vector<Cost> found;
    for (i32 position = 0; position < reader.getPositionCount(ctx); position++) {
      // The position is selected before its ranked labels are asked for and checked.
      reader.selectSegment(ctx, position, 0, 0, nullptr);
      for (const u16 rank : {0, 1}) {
        // The checks add to this through step.cost, so each rank starts again from 0.
        Cost cost = 0;
        PathStep step{.position = position,
                      .previousPosition = position - 1,
                      .recognizer = &reader,
                      .cost = &cost,
                      .bound = CostImpossible};
        step.label = reader.getRankedLabel(ctx, position, 0, rank);
        // The first position has nothing before it, hence no context cost. A label that fails a
        // check is left out, so the list can be shorter than two per position: the six signs below
        // give seven numbers.
        if (reader.checkSegmentLabel(ctx, step) && (position == 0 || reader.addContextCost(ctx, step)))
          found.push_back(cost);
      }
    }
    return found;
  }

  const Texts signs = {"\u5C71", "\u5DDD", "\u65E5", "\u672C", "\u8A9E", "\u4EBA"};
  host::Object recognizer;
  f32 x = 0;
};

TEST_F(BoxedInputTest, readsBoxesAndTypedTextAsOneString) {
  host::Object model = letters();
  // "ol" is typed into the box of the "o" and completes "tool". The space after the typed line
  // break is dropped, and the empty box becomes the space before "x".
  ASSERT_TRUE(start({&model}) && write({"t", "o"}) && type("ol") && typeWords("42\n 4") && write({"s", "o", "", "x"}));
  EXPECT_EQ(read(), "tool 42\n4 so x");
  const std::vector<host::Word> words = host::wordsOfBestReading(engine, recognizer);
  ASSERT_FALSE(words.empty() || words[0].input.empty());
  EXPECT_TRUE(words[0].input.front().start.input == 0 && words[0].input.back().end.point == 2) << "up to the typed l";

  // The input was not cleared, so the new box continues the last word.
  ASSERT_TRUE(write({"o"}));
  EXPECT_EQ(read(), "tool 42\n4 so xo") << "it goes on where it was";
}

/// "C", "W" and "T" begin a group, "." ends a section, what stands in brackets is typed and all else is drawn.
TEST_F(BoxedInputTest, losesNoTextWhereGroupsSectionsAndTypedTextMeet) {
  const auto enter = [&](std::string_view script) {
    host::Input input = engine.input(recognizer);
    for (size_t i = 0; i < script.size(); i++) {
      // The index in "CWLT" is added to Character to get the group class, so the letters must keep
      // the order of that enum. For other characters find gives npos, which is not below 4.
      const size_t kind = std::string_view("CWLT").find(script[i]), end = script.find(']', i);
      const bool isTaken = kind < 4           ? input.beginGroup(u32(InkGroupClass::Character) + u32(kind))
                           : script[i] == '.' ? input.endSection()
                           : script[i] == '[' ? type(script.substr(i + 1, end - i - 1))
                                              : draw(script.substr(i, 1));
      if (!isTaken) return false;
      // Skips the typed text, so its letters are neither drawn nor taken as commands.
      if (script[i] == '[') i = end;
    }
    return true;
  };
  TestEngine maker{TavorineHWR};
  host::Object made = makeSmallInkModel(maker, {"t", "o", "l", "s", "x"});
  host::Object forInk = engine.load(maker.save(made).value()), forBoxes = letters();
  const struct {
    const char *script, *fromInk, *fromBoxes;  ///< null: not for boxes
  } cases[] = {
      {"[to lo]Wx", "to lo x", "to lo x"},
      {"[to\n]Wx", "to\nx", "to\nx"},
      {"[to ]Cx", "to x", "to x"},
      {"oTl", "o l", nullptr},
      {"o.l", "o\nl", nullptr},
      {"Co.l", "o\nl", nullptr},
      {"o[\n]l", "o\nl", nullptr},
      {"Wo[ ]l", "o l", "o l"},
      {"Wo[t ]l", "ot l", "ot l"},
      {"Wo[\n]Wl", "o\nl", nullptr},
  };
  for (const auto& [script, fromInk, fromBoxes] : cases) {
    // The script is entered once for each model, with a new recognizer, so nothing remains from
    // the run before.
    for (const auto& [model, expected] : {std::pair(&forInk, fromInk), {&forBoxes, fromBoxes}}) {
      if (!expected) continue;
      ASSERT_TRUE(start({model}) && enter(script)) << script;
      EXPECT_EQ(read(), expected) << script;
    }
  }
}

TEST_F(BoxedInputTest, readsOneCharacterWithoutAComposite) {
  host::Object first = letters(), second = ideographs();
  for (const auto& [model, character] : {std::pair(&first, "t"), {&second, "\u65E5"}}) {
    // The character is drawn without beginning a group, and the guide is set before the ink.
    ASSERT_TRUE(start({model}, TypeId::SimpleRecognizer) && engine.input(recognizer).guideByKind(1, 300, 0, 100));
    EXPECT_TRUE(draw(character) && read() == character) << read();
  }
}

TEST_F(BoxedInputTest, judgesALoneCharacterByTheGuideOfItsBox) {
  host::Object model = letters();
  const auto costsWith = [&](const std::function<bool(host::Input)>& guide, bool isInBox = true) {
    const auto box = [&] { return engine.input(recognizer).beginGroup(u32(InkGroupClass::Character)); };
    // Each run draws at the same place, so a difference in cost can come from the guide alone.
    x = 0;
    // The order matters: normally the box is begun before its guide is set. With isInBox false the
    // guide comes first and the box after it.
    EXPECT_TRUE(start({&model}) && (!isInBox || box()) && guide(engine.input(recognizer)) && (isInBox || box()) &&
                draw("o") && !read().empty());
    return costs();
  };
  // The base line lies at three quarters of a gap, and the body is a quarter high.
  const auto byGap = [](host::Input input) { return input.guideByGap(0, 200, 900, 240); };
  const auto without = costsWith([](host::Input) { return true; });
  // The guide must make a difference at all, or the comparison below would hold for a guide that
  // is ignored.
  EXPECT_NE(costsWith(byGap), without);
  // Three quarters of the gap of 240 are 180, which puts the base line at 200 + 180 = 380, and a
  // quarter is 60.
  EXPECT_EQ(costsWith(byGap), costsWith([](host::Input input) { return input.guideByKind(1, 380, 0, 60); }));
  EXPECT_EQ(costsWith(byGap, false), without) << "a new box forgets it";
}

TEST_F(BoxedInputTest, readsWholeNumbersOfAnyWidthAlike) {
  host::Object model = letters();
  // The argument serves just to choose the type of the coordinates.
  const auto costsAs = [&]<class T>(T) {
    EXPECT_TRUE(start({&model}) && engine.input(recognizer).beginGroup(u32(InkGroupClass::Character)));
    // At -700 the values include negative ones, so an integer read without its sign would change
    // the costs.
    for (const DrawnStroke& stroke : drawnText("t", -700)) {
      std::vector<host::Point<T>> points;
      // The f32 points are rounded as well, so all three types carry the same coordinates.
      for (const auto& point : stroke) points.push_back({T(std::round(point.x)), T(std::round(point.y))});
      EXPECT_TRUE(engine.input(recognizer).stroke<T>(points));
    }
    EXPECT_EQ(read(), "t");
    return costs();
  };
  EXPECT_EQ(costsAs(i32()), costsAs(f32()));
  EXPECT_EQ(costsAs(i16()), costsAs(f32()));
}

TEST_F(BoxedInputTest, keepsToALexicon) {
  host::Object model = letters(), lexicon = lexiconOf({"tool", "lot"}), language = makeLanguage(engine, "en_US");
  ASSERT_TRUE(start({&model, &lexicon, &language}) && write({"t", "o", "o", "l", "", "l"}) && type("ot"));
  EXPECT_EQ(read(), "tool lot");
  // Clearing the input leaves the lexicon in place. "loot" is what was drawn, but it is not among
  // the words, so it must not come out.
  ASSERT_TRUE(engine.clearInput(recognizer) && write({"l", "o", "o", "t"}));
  EXPECT_NE(read(), "loot");
}

TEST_F(BoxedInputTest, keepsToALexiconWhenTheModeBringsAnotherAlphabet) {
  TestEngine maker{TavorineHWR};
  // The letters are those of the box model in another order, so a lexicon matched to one alphabet
  // does not fit the other.
  host::Object made = makeSmallInkModel(maker, {"x", "s", "l", "o", "t"});
  host::Object forInk = engine.load(maker.save(made).value()), forBoxes = letters();
  forInk.as<ClassifierResource>()->groupWord = forBoxes.as<ClassifierResource>()->groupWord = 7;
  host::Object lexicon = lexiconOf({"sol", "lot"});
  ASSERT_TRUE(start({&forInk, &forBoxes, &lexicon}));
  constexpr u32 FreeInk = 0x20;
  // Going back to 0 shows that the change also works in the other direction.
  for (const u32 mode : {0u, FreeInk, 0u}) {
    ASSERT_TRUE(engine.clearInput(recognizer) && engine.input(recognizer).modeFlags(mode) && write({"s", "o", "l"}));
    EXPECT_EQ(read(), "sol") << mode;
    // Both models can read "sol", so the text alone would not show that the mode had switched
    // them.
    EXPECT_EQ(reader().getClassifierResource(engine.ctx), (mode ? forInk : forBoxes).as<ClassifierResource>());
  }
}

TEST_F(BoxedInputTest, readsIdeographsWithFewClustersAndWithAll) {
  host::Object model = ideographs(), lexicon = lexiconOf({signs[2] + signs[3] + signs[4], "42"});
  host::Object language = makeLanguage(engine, "ja_JP");
  auto& tuning = model.as<ClassifierResource516>()->levelTuning;
  for (const i32 clusterCount : {0, 500}) {
    // The tuning is changed in the loaded model itself, before a recognizer is started with it.
    std::ranges::fill(tuning, clusterCount);
    ASSERT_TRUE(start({&model}) && write(signs) && type("42"));
    EXPECT_EQ(read(),
              "\u5C71\u5DDD\u65E5\u672C\u8A9E\u4EBA"
              "42")
        << clusterCount;
    // The three signs make up the one ideographic word of the lexicon, and the typed numbers are
    // in it as well.
    ASSERT_TRUE(start({&model, &lexicon, &language}) && write({signs[2], signs[3], signs[4]}) && typeWords("42 42"));
    EXPECT_EQ(read(),
              "\u65E5\u672C\u8A9E"
              "42 42")
        << clusterCount;
    recognizer.close();
  }
}

TEST_F(BoxedInputTest, joinsLamAndAlefInArabic) {
  // The name of the model decides: with "ar-EG" the drawn Lam and Alef count as the lexicon's
  // single letter, while with "fa" they do not match it and nothing is read.
  for (const auto& [name, expected] : {std::pair("ar-EG", std::string(Beh) + LamAlef), {"fa", ""}}) {
    // The lexicon has the ligature as one letter, and the networks know only its parts.
    host::Object model = modelBy(makeSmallMixedModel, {Beh, Lam, Alef}, {LamAlef}, name);
    host::Object lexicon = lexiconOf({std::string(Beh) + LamAlef, std::string(Alef) + Lam});
    ASSERT_TRUE(start({&model, &lexicon}) && write({Beh, Lam, Alef}));
    EXPECT_EQ(read(), expected) << name;
  }
}

/// The numbers hold for x86-64 and 32-bit ARM. They change with the features, the drawn letters and the small models.
TEST_F(BoxedInputTest, readsAlikeOnEveryProcessor) {
  host::Object first = letters(), second = ideographs();
  ASSERT_TRUE(start({&first}) && write({"s", "l", "o", "t"}) && read() == "slot");
  // Two numbers for each of the four letters, the best label first: for "s" 0 and 76174.
  EXPECT_EQ(costs(), (std::vector<Cost>{0, 76174, 25179, 81155, 24437, 89190, 24437, 89190}));
  ASSERT_TRUE(start({&second}) && write(signs) && !read().empty());
  EXPECT_EQ(costs(), (std::vector<Cost>{0, 139, 2801, 75974, 2943, 221, 225}));
}

TEST_F(BoxedInputTest, failsCleanlyWithoutMemory) {
  host::Object model = letters();
  // The chain stops at the first step that fails, but the recognizer is closed either way, so the
  // next run starts without it. The model is made outside, so its allocations are not among those
  // that fail.
  const auto scenario = [&] {
    const bool isRead = start({&model}) && write({"s", "o"}) && typeWords("4") && read() == "so 4";
    recognizer.close();
    return isRead;
  };
  // One undisturbed run shows that the scenario works, so a later failure comes from the missing
  // memory.
  ASSERT_TRUE(scenario());
  forEachFailingAllocation(engine, scenario);
}

}  // namespace
}  // namespace tavorine
