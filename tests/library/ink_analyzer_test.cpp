// The ink analyzer through the built library: by itself, and added to a recognizer.
#include <algorithm>
#include <cmath>
#include <random>

#include "component.h"
#include "ink/processor/ink_processor.h"
#include "labelled_ink.h"
#include "library_fixture.h"
#include "support/small_bundle.h"
#include "tavorine/analysis.h"
#include "tavorine/properties.h"
#include "word_list.h"

namespace tavorine {
namespace {

using Ink = std::vector<Stroke>;

// Draws ink from one sample word, has it analysed through the library's function tables and
// compares the records found, written out as short text. The helpers place copies of the word and
// marks over it in units of its size, write() clears, fills and runs a reader, and findings()
// turns the analyzer's result list into text. The analyzer runs by itself or as a resource of
// recognizers; its list then tells about the ink of the recognizer that ran. The later tests cover
// parameter limits, lifetimes of lists and cursors, failing allocations and random orders of
// calls.
Ink operator+(Ink a, const Ink& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

/// "hellohello". One line is a strike only when it is at least half as long again as the letters are tall.
Ink longWord() {
  const Ink first = readInk(TAVORINE_SOURCE_DIR "/samples/hello.txt");
  Ink second = first;
  for (Stroke& stroke : second) {
    // The copy lies 325 units to the right, so that the two words stand in a row as one.
    for (auto& point : stroke) point.x += 325;
  }
  return first + second;
}

class InkAnalyzerTest : public LibraryTest {
 protected:
  // The members are initialised before this body runs, so `word` can be measured here. The largest
  // coordinates serve as the size of a box that has its corner at the origin.
  InkAnalyzerTest() {
    for (const Stroke& stroke : word) {
      for (const auto [x, y] : stroke) width = std::max(width, x), height = std::max(height, y);
    }
  }

  /// Three words stand side by side; rows are counted in heights of a word.
  Ink wordAt(f32 place, f32 row = 0) const {
    Ink ink = word;
    for (Stroke& stroke : ink) {
      // Place 1 begins at 1.6 widths and ends at 2.6, which leaves 0.6 of a width between
      // neighbours. Row -1 lies one height above.
      for (auto& [x, y] : stroke) x += place * 1.6f * width, y += row * height;
    }
    return ink;
  }
  Ink threeWords() const { return wordAt(0) + wordAt(1) + wordAt(2); }
  /// From shares of the middle word's box.
  Ink overMiddle(Ink ink) const {
    for (Stroke& stroke : ink) {
      // Share 0 falls on 1.6 widths, where wordAt(1) begins, and share 1 on 2.6, where it ends.
      for (auto& [x, y] : stroke) x = (1.6f + x) * width, y *= height;
    }
    return ink;
  }
  Ink strike() const { return overMiddle({{{-0.02f, 0.71f}, {1.02f, 0.72f}}}); }

  // Stops at the first stroke that is refused. It begins no group, so the strokes go into the one
  // that is open.
  bool add(host::Object& reader, const Ink& ink) {
    return std::ranges::all_of(ink, [&](const Stroke& stroke) { return engine.input(reader).stroke<f32>(stroke); });
  }
  bool write(host::Object& reader, const Ink& ink) {
    return engine.clearInput(reader) && add(reader, ink) && engine.run(reader);
  }
  // An empty object stands for both failures, that of the creation and that of adding the model.
  host::Object make(u32 type) {
    host::Object made = engine.create(type);
    return made && engine.addResource(made, model) ? std::move(made) : host::Object();
  }
  /// It reads `joinedText`, and fast.
  void useSmallModel() {
    // A second engine builds the bundle and hands it over as saved bytes. Objects made from now on
    // get this model; `analyzer` was given the former one when the fixture was made.
    TestEngine maker{TavorineHWR};
    host::Object made = makeSmallBundle(maker, {.hasTuningTable = true});
    model = engine.load(maker.save(made).value());
  }
  /// On the small model's line, a group for each stroke.
  bool addInGroups(host::Object& reader, InkGroupClass kind, const Ink& ink) {
    return std::ranges::all_of(ink, [&](const Stroke& stroke) {
      return engine.input(reader).beginGroup(u32(kind)) && writeOnLine(engine, reader, {stroke});
    });
  }
  std::string bestOf(host::Object& reader) {
    const std::vector<host::Candidate> texts = engine.candidates(reader);
    return texts.empty() ? "?" : texts[0].text;
  }

  /// "4:5-9" for each record: its kind and its ranges of strokes. "?" when there is no list.
  std::string findings(const host::Object& of) {
    // Both owners end with this call, so no list is held when the caller runs the analyzer again.
    const host::Object list(user, api<AnalyzerParamApi>().getResultList(user, of.handle()));
    const host::Object cursor(user, list ? api<ResultListApi>().createCursor(user, list.handle()) : 0);
    if (!cursor) return "?";
    const auto& walk = api<ResultCursorApi>();
    std::string text;
    for (const u32 at = cursor.handle(); walk.cursorIsAtEnd(user, at) == 0; walk.cursorNext(user, at)) {
      ResultItem items[40];
      CallerItemBuffer buffer = {items, 40};
      EXPECT_TRUE(walk.cursorCopyItems(user, at, &buffer));
      text += (text.empty() ? "" : " ") + std::to_string(walk.cursorGetKind(user, at));
      for (const ResultItem& item : std::span(items, buffer.count)) {
        text += ":" + std::to_string(item.start.input) + "-" + std::to_string(item.end.input);
      }
    }
    return text;
  }
  // `end` is one past the last stroke, while a record names the last stroke itself: range(3, 6)
  // gives ":3-5".
  static std::string range(size_t first, size_t end) {
    return ":" + std::to_string(first) + "-" + std::to_string(end - 1);
  }
  /// What should be found when the middle word has marks of one kind.
  std::string struck(AnalysisKind kind, size_t marks) const {
    // With n = 4 and one mark of kind 5 the text is "0:0-12 1:0-3 2:4-7:12-12 3:12-12 4:4-7
    // 5:12-12 1:8-11". Record 2 needs two ranges because the strokes of the third word are
    // numbered between the struck word and its mark.
    const std::string all = range(3 * n, 3 * n + marks), middle = range(n, 2 * n);
    std::string text =
        "0" + range(0, 3 * n + marks) + " 1" + range(0, n) + " 2" + middle + all + " 3" + all + " 4" + middle;
    for (size_t i = 3 * n; i < 3 * n + marks; i++) text += " " + std::to_string(kind) + range(i, i + 1);
    return text + " 1" + range(2 * n, 3 * n);
  }
  std::string plain(size_t strokes) const { return "0" + range(0, strokes) + " 1" + range(0, strokes); }

  const Ink word = longWord();
  const size_t n = word.size();
  f32 width = 0, height = 0;
  host::Object model = engine.loadFile(TAVORINE_SOURCE_DIR "/models/latin_words.res");
  // Must stay below `model`: members are initialised in the order of their declaration, and make()
  // adds the model.
  host::Object analyzer = make(TypeId::InkAnalyzer);
};

TEST_F(InkAnalyzerTest, NamesTheMarksAndWhatTheyStrike) {
  ASSERT_TRUE(write(analyzer, threeWords()));
  EXPECT_EQ(findings(analyzer), plain(3 * n));
  const std::pair<AnalysisKind, Ink> cases[] = {
      {StrikeKind, strike()},
      {DoubleStrikeKind,
       overMiddle({{{0, 0.56f}, {0.5f, 0.52f}, {1, 0.57f}}, {{0, 0.77f}, {0.5f, 0.73f}, {1, 0.78f}}})},
      {CrossKind, overMiddle({{{0, 0.1f}, {1, 1.1f}}, {{1, 0.1f}, {0, 1.1f}}})},
      {ScribbleKind,
       overMiddle({{{0, 0.35f}, {1, 0.45f}, {0, 0.55f}, {1, 0.65f}, {0, 0.75f}, {1, 0.85f}, {0, 0.95f}}})},
  };
  // The words on both sides are never marked, so each must keep a plain record of its own.
  for (const auto& [kind, marks] : cases) {
    ASSERT_TRUE(write(analyzer, threeWords() + marks));
    EXPECT_EQ(findings(analyzer), struck(kind, marks.size()));
  }
}

TEST_F(InkAnalyzerTest, KeepsACorrectionInTheLineOfTheStruckWord) {
  // The correction stands one height above the struck word. The strike is stroke 3n, so the
  // correction has 3n + 1 to 4n, and the first record must still reach over all 4n + 1 strokes.
  ASSERT_TRUE(write(analyzer, threeWords() + strike() + wordAt(1, -1)));
  const std::string found = findings(analyzer);
  EXPECT_TRUE(found.starts_with("0" + range(0, 4 * n + 1))) << found;
  EXPECT_NE(found.find(" 9" + range(3 * n + 1, 4 * n + 1)), std::string::npos) << found;
}

TEST_F(InkAnalyzerTest, ParametersHaveLimitsAndTakeEffectInTheNextRun) {
  const auto& parameters = api<AnalyzerParamApi>();
  const u32 handle = analyzer.handle();
  ASSERT_TRUE(write(analyzer, threeWords() + strike()));
  for (u32 i = 0; i < AnalysisParameterCount; i++) {
    EXPECT_EQ(parameters.getParameter(user, handle, i), i <= 12 ? 0.5f : 0);
    // 0 comes last, so every parameter is off when the loops are done. A refused value must leave
    // the one before it in place. NAN needs its own check, because it is neither below 0 nor above
    // 1.
    for (const f32 value : {1.f, 0.3f, 0.f}) {
      EXPECT_TRUE(parameters.setParameter(user, handle, i, value));
      for (const f32 wrong : {-0.1f, 1.1f, NAN}) EXPECT_FALSE(parameters.setParameter(user, handle, i, wrong));
      EXPECT_FLOAT_EQ(parameters.getParameter(user, handle, i), value);
    }
  }
  // A getter reports failure as -1, which cannot be a value, since those lie between 0 and 1. An
  // unknown number and a handle of another type give different errors.
  EXPECT_EQ(parameters.getParameter(user, handle, 32), -1);
  EXPECT_FALSE(parameters.setParameter(user, handle, 32, 0.5f));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  EXPECT_EQ(parameters.getParameter(user, model.handle(), 0), -1);
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);

  // With all parameters at 0 the run succeeds but there is no list. With PlainGroupParameter alone
  // the strike counts as an ordinary stroke, hence 3n + 1.
  ASSERT_TRUE(engine.run(analyzer));
  EXPECT_EQ(findings(analyzer), "?");
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  ASSERT_TRUE(parameters.setParameter(user, handle, PlainGroupParameter, 0.5f) && engine.run(analyzer));
  EXPECT_EQ(findings(analyzer), plain(3 * n + 1));
}

TEST_F(InkAnalyzerTest, ListOutlivesTheAnalyzerAndItsCursorChecksBuffers) {
  ASSERT_TRUE(write(analyzer, threeWords() + strike()));
  host::Object list(user, api<AnalyzerParamApi>().getResultList(user, analyzer.handle()));
  EXPECT_EQ(host::Object(user, api<AnalyzerParamApi>().getResultList(user, analyzer.handle())).get(), list.get());
  // `list` is still held here, and the run is refused; elsewhere findings() has let go of its list
  // before the next run.
  ASSERT_TRUE(add(analyzer, strike()));
  EXPECT_FALSE(engine.run(analyzer));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  const host::Object cursor(user, api<ResultListApi>().createCursor(user, list.handle()));
  // From here on the cursor alone must keep the records alive.
  analyzer.close();
  list.close();

  const auto& walk = api<ResultCursorApi>();
  const u32 at = cursor.handle();
  while (walk.cursorGetKind(user, at) != MarkedGroupKind) ASSERT_TRUE(walk.cursorNext(user, at));
  ResultItem item;
  // A buffer that is too small is no failure: `count` becomes the number of ranges needed, and
  // what fits is filled, so `item` gets the first range.
  for (CallerItemBuffer buffer : {CallerItemBuffer{nullptr, 0}, {&item, 1}}) {
    EXPECT_TRUE(walk.cursorCopyItems(user, at, &buffer));
    EXPECT_EQ(buffer.count, 2u);
  }
  EXPECT_EQ(item.start, (SourcePosition{0, u16(n), 0}));
  EXPECT_EQ(item.end, (SourcePosition{0, u16(2 * n - 1), u16(word.back().size() - 1)}));
  ResultItem both[2];
  CallerItemBuffer boastful = {both, 0x40000000};  // only the room that is needed counts
  EXPECT_TRUE(walk.cursorCopyItems(user, at, &boastful) && both[1].start.input == 3 * n);
  CallerItemBuffer nowhere = {nullptr, 1};
  // The second call is made only when the first returns false, so both have to fail.
  EXPECT_FALSE(walk.cursorCopyItems(user, at, &nowhere) || walk.cursorCopyItems(user, at, nullptr));
  EXPECT_EQ(engine.lastError(), ErrorBadBuffer);
  while (walk.cursorIsAtEnd(user, at) == 0) walk.cursorNext(user, at);
  EXPECT_EQ(walk.cursorGetKind(user, at), -1);
  EXPECT_EQ(engine.lastError(), ErrorIteratorAtEnd);
}

TEST_F(InkAnalyzerTest, RecognizerDoesNotReadWhatIsStruck) {
  const auto wordCount = [&](host::Object& reader) { return std::ranges::count(bestOf(reader), ' ') + 1; };
  host::Object reader = make(TypeId::FullRecognizer), other = make(TypeId::FullRecognizer);
  // Both recognizers share one analyzer. After `other` has run it on different ink, `reader` must
  // still get the findings for its own.
  ASSERT_TRUE(engine.addResource(reader, analyzer) && engine.addResource(other, analyzer));
  ASSERT_TRUE(write(reader, threeWords()));
  EXPECT_EQ(wordCount(reader), 3) << bestOf(reader);
  EXPECT_EQ(findings(analyzer), plain(3 * n));

  // Everything may be struck.
  ASSERT_TRUE(write(other, wordAt(1) + strike()));
  EXPECT_EQ(findings(analyzer).find(" 1:"), std::string::npos);

  ASSERT_TRUE(add(reader, strike()) && engine.run(reader));
  EXPECT_EQ(wordCount(reader), 2) << bestOf(reader);
  EXPECT_EQ(findings(analyzer), struck(StrikeKind, 1));
  // The ink stays the same in the next two runs, so a change of resources alone must change the
  // reading. Without the analyzer the strike may itself be read as something, hence at least 3.
  ASSERT_TRUE(engine.removeResource(reader, analyzer) && engine.run(reader));
  EXPECT_GE(wordCount(reader), 3) << bestOf(reader);
  ASSERT_TRUE(engine.addResource(reader, analyzer) && engine.run(reader));
  EXPECT_EQ(wordCount(reader), 2) << bestOf(reader);
}

TEST_F(InkAnalyzerTest, ScribbledCharacterIsDroppedOrLeftOutByTheModel) {
  useSmallModel();
  const Ink letters = joinedText("loov", true);
  Stroke scribble;
  // The points swing between x = 300 and x = 440 while y goes from 203 down to 296 in steps of
  // 6.2.
  for (u32 i = 0; i < 16; i++) scribble.push_back({i % 2 ? 440.f : 300.f, 203 + 6.2f * f32(i)});
  host::Object lexicon = compileWordList(engine, std::vector<CountedWord>{{"lov"}});
  // With a tolerance the struck ink stays, and a word of the lexicon may leave it out.
  for (const u8 tolerance : {u8(0), u8(50)}) {
    host::Object reader = make(TypeId::FullRecognizer);
    ASSERT_TRUE(engine.set(reader, Tolerance50Property, tolerance) && engine.addResource(reader, analyzer) &&
                engine.addResource(reader, lexicon));
    // The scribble begins no group and so becomes stroke 1 in the group of the third letter, whose
    // own stroke is 0. That is why "4:0-0 8:1-1" is expected.
    ASSERT_TRUE(addInGroups(reader, InkGroupClass::Character, {letters[0], letters[1], letters[2]}) &&
                add(reader, {scribble}) && addInGroups(reader, InkGroupClass::Character, {letters[3]}) &&
                engine.run(reader));
    EXPECT_EQ(bestOf(reader), "lov");
    EXPECT_NE(findings(analyzer).find(" 4:0-0 8:1-1"), std::string::npos) << findings(analyzer);
    // Five strokes were written. Without tolerance the scribble and the struck letter are gone
    // before the model reads, which leaves 3.
    auto* front = static_cast<CharacterRecognizer*>(reader.as<HostRecognizerRoot>()->target);
    EXPECT_EQ(statics<FrontOperations>(engine.ctx).inkProcessor(engine.ctx, front)->record().strokeCount(),
              tolerance ? 5u : 3u);
  }
}

TEST_F(InkAnalyzerTest, SurvivesFailingAllocations) {
  // The line is 220 long over letters 100 tall, more than the 150 that a strike needs. Its number
  // follows theirs, so record 2 is a single range, 0-2. The lone point, stroke 4, comes first as
  // record 31.
  const Ink ink =
      Ink{{{0, 0}, {50, 100}}, {{60, 0}, {110, 100}}, {{-50, 60}, {170, 60}}, {{900, 0}, {900, 100}}, {{500, 0}}};
  const auto scenario = [&] {
    host::Object own = make(TypeId::InkAnalyzer);
    return own && api<AnalyzerParamApi>().setParameter(user, own.handle(), LoneMarkParameter, 0.5f) &&
           write(own, ink) && findings(own).starts_with("31:4-4 0:0-3 2:0-2");
  };
  ASSERT_TRUE(scenario());  // the engine's own tables grow once
  forEachFailingAllocation(engine, scenario);
}

TEST_F(InkAnalyzerTest, RecognizerReadsRightAfterAnAllocationHasFailed) {
  useSmallModel();
  // Each word is one stroke in a group of its own, and the line becomes stroke 1 of the last
  // group. The first record therefore has three ranges: 0-0, 0-0 and 0-1.
  const Ink words = joinedText("l o lol"), line = {{{800, 251}, {1300, 251}}};
  // With reuse, the words have been read once before the line comes, so the failure hits a run
  // that already has earlier results.
  for (const bool withReuse : {false, true}) {
    bool hasFailed = true;
    // Tries each allocation up to 15, then goes on in growing steps: 17, 19 and so on to 31, then
    // 34. It ends once a run needs fewer allocations than the number chosen to fail.
    for (u32 allocation = 1; hasFailed; allocation += 1 + allocation / 15) {
      host::Object reader = make(TypeId::FullRecognizer);
      ASSERT_TRUE(engine.addResource(reader, analyzer) && addInGroups(reader, InkGroupClass::Word, words));
      ASSERT_TRUE((!withReuse || engine.run(reader)) && add(reader, line));
      const u64 before = engine.allocationCount();
      engine.failAllocation(allocation);
      const bool ran = engine.run(reader);
      hasFailed = engine.allocationCount() - before >= allocation;
      engine.failAllocation(0);
      // A run may get over the failure. If it does not, the next one must succeed on the same
      // objects, and both ways must give the same reading.
      ASSERT_TRUE(ran || (hasFailed && engine.run(reader))) << allocation;
      ASSERT_EQ(bestOf(reader), "l o") << allocation;
      ASSERT_EQ(findings(analyzer), "0:0-0:0-0:0-1 1:0-0:0-0 2:0-1 3:1-1 4:0-0 5:1-1") << allocation;
    }
  }
}

TEST_F(InkAnalyzerTest, SurvivesCallsInAnyOrder) {
  // The seed is fixed, so every run of the test makes the same calls.
  std::mt19937 random(14);
  constexpr u32 types[] = {TypeId::InkAnalyzer, TypeId::InkAnalyzer, TypeId::FullRecognizer, TypeId::SimpleRecognizer};
  host::Object all[4];
  const Ink inks[] = {{{{0, 0}, {50, 100}}, {{60, 0}, {110, 100}}}, {{{-50, 60}, {170, 60}}}, {{{400, 0}}}};
  for (u32 step = 0; step < 500; step++) {
    for (u32 i = 0; i < 4; i++) {
      // Replaces what the step before has closed, so each call below has live objects.
      if (!all[i]) all[i] = make(types[i]);
    }
    host::Object &any = all[random() % 4], &finder = all[random() % 2], &reader = all[2 + random() % 2];
    const u32 choice = random();
    switch (random() % 12) {
      case 0:
      case 1:
        engine.addResource(reader, finder);
        break;
      case 2:
        engine.removeResource(reader, finder);
        break;
      case 3:
        engine.set(any, SpeedQualityProperty, u8(17)), engine.set(any, PipelineFlag5Property, u8(choice % 2));
        break;
      case 4:
        api<AnalyzerParamApi>().setParameter(user, finder.handle(), choice % 32, f32(choice / 32 % 3) / 2);
        break;
      case 5:
        any.close();
        break;
      case 6:
        engine.removeResource(any, model), engine.addResource(any, model);
        break;
      case 7:
        engine.clearInput(any, choice % 2);
        break;
      default:
        // Four of the twelve choices end here. Ink piles up over the steps until case 7 clears it,
        // so the line may come to lie over letters written earlier.
        add(any, inks[choice % 3]), engine.run(any), findings(finder);
    }
  }
  // Whatever was added to them last, both recognizers take another analyzer.
  for (host::Object* reader : {&all[2], &all[3]}) {
    // The last step may have closed this one, and nothing makes it anew after the loop.
    if (!*reader) continue;
    ASSERT_TRUE(engine.addResource(*reader, analyzer) && write(*reader, wordAt(1) + strike()));
    EXPECT_NE(findings(analyzer).find(" 5" + range(n, n + 1)), std::string::npos);
  }
}

}  // namespace
}  // namespace tavorine
