// The segment classifier through the built library: alone and as a child of the composite, under both decoders.
#include "component.h"
#include "families/character_recognizer.h"
#include "host/words.h"
#include "library_fixture.h"
#include "support/small_segment_model.h"
#include "word_list.h"

namespace tavorine {
namespace {

// Reads drawn joined writing with a small segment model and checks texts, starts of lines and
// words, costs and behaviour when memory runs out. The model is built once, in an engine of its
// own, and kept as bytes that each test loads. Every test runs for four readers: the simple and
// the full recognizer, each with and without a word list. write() fills and runs the recognizer,
// read() returns its best text, and classifier() reaches the object behind the handle for what the
// host's interface does not tell.
const std::vector<u8>& joinedModel() {
  static const std::vector<u8> stored = [] {
    TestEngine engine{TavorineHWR};
    host::Object model = makeSmallSegmentModel(engine);
    return engine.save(model).value();
  }();
  return stored;
}

// What varies between the instances of the suite. `hasLexicon` stands for both the language and
// the word list.
struct ReaderKind {
  u32 typeId;
  bool hasLexicon;
};

class JoinedWritingTest : public LibraryTest, public testing::WithParamInterface<ReaderKind> {
 protected:
  // The chain stops at the first resource that is refused, and the caller then gets an empty
  // object.
  host::Object makeRecognizer() {
    host::Object made = engine.create(GetParam().typeId);
    const bool isMade =
        made && engine.addResource(made, model) &&
        (!GetParam().hasLexicon || (engine.addResource(made, language) && engine.addResource(made, lexicon)));
    return isMade ? std::move(made) : host::Object();
  }
  /// Only free text is parted into lines by the composite.
  bool write(host::Object& reader, const DrawnInk& ink, bool runsAfterEachStroke = false) {
    // Starts from no ink, so strokes of an earlier call cannot mix in.
    if (!engine.clearInput(reader)) return false;
    host::Input input = engine.input(reader);
    if (GetParam().typeId == TypeId::FullRecognizer && !input.beginGroup(u32(InkGroupClass::Text))) return false;
    const auto add = [&](const DrawnStroke& each) {
      // Running after each stroke makes the recognizer extend or revise what it has already read;
      // the final run below comes in both cases.
      return input.stroke<f32>(each) && (!runsAfterEachStroke || engine.run(reader));
    };
    return std::ranges::all_of(ink, add) && engine.run(reader);
  }
  std::string read(const DrawnInk& ink, bool runsAfterEachStroke = false) {
    // A failure becomes text as well, so a comparison that fails shows the error number.
    if (!write(recognizer, ink, runsAfterEachStroke)) return "error " + std::to_string(engine.lastError());
    const std::vector<host::Candidate> texts = engine.candidates(recognizer);
    return texts.empty() ? "" : texts[0].text;
  }
  CharacterRecognizer& classifier() {
    return *static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target);
  }
  /// The first stroke of each line.
  std::vector<u32> lineStarts() {
    std::vector<u32> strokes;
    for (i32 position = 0, line = -1; position < classifier().getPositionCount(engine.ctx); position++) {
      const i32 own = classifier().positionGroupAt(engine.ctx, position);
      // `line` takes the group of this position and gives back the one before, so just the first
      // position of each group goes on. Groups 0, 0, 1 let positions 0 and 2 through; -1 at the
      // start lets the first one through.
      if (std::exchange(line, own) == own) continue;
      ResultItem item = {};
      CallerItemBuffer range = {&item, 1};
      classifier().getInputRange(engine.ctx, 2 * position, 2 * position + 1, 0, &range);
      strokes.push_back(item.start.input);
    }
    return strokes;
  }
  std::vector<u32> wordStarts() {
    std::vector<u32> strokes;
    for (const host::Word& word : host::wordsOfBestReading(engine, recognizer)) {
      // Spaces and line ends come as words too; they are not above ' ' and are skipped.
      if (word.text[0] > ' ') strokes.push_back(word.input.front().start.input);
    }
    return strokes;
  }

  // Seven words in three lines. Each word has one "i" and so two strokes, the word itself and its
  // dot, which is why the expected word starts go up by 2.
  static DrawnInk page() {
    DrawnInk ink = joinedText("nil inn", 300, true);
    for (const DrawnStroke& stroke : joinedText("lin ill", 800, true)) ink.push_back(stroke);
    for (const DrawnStroke& stroke : joinedText("inn nil lin", 1300, true)) ink.push_back(stroke);
    return ink;
  }

  host::Object model = engine.load(joinedModel()), language = makeLanguage(engine, "en_US");
  host::Object lexicon = compileWordList(
      engine, std::vector<CountedWord>{{"nil", 0}, {"inn", 0}, {"lin", 0}, {"ill", 0}, {"linnilinnillin", 0}});
  // makeRecognizer() adds the three objects above, so this must be declared after them.
  host::Object recognizer = makeRecognizer();
};

INSTANTIATE_TEST_SUITE_P(Readers, JoinedWritingTest,
                         testing::Values(ReaderKind{TypeId::SimpleRecognizer, false},
                                         ReaderKind{TypeId::SimpleRecognizer, true},
                                         ReaderKind{TypeId::FullRecognizer, false},
                                         ReaderKind{TypeId::FullRecognizer, true}));

TEST_P(JoinedWritingTest, readsAWordInOneStroke) {
  for (const char* text : {"nil", "inn", "linnilinnillin", "ill lin"}) EXPECT_EQ(read(joinedText(text)), text);
}

TEST_P(JoinedWritingTest, partsLinesAfterTheirLateDotsHoweverTheInkComes) {
  for (const bool runsAfterEachStroke : {false, true}) {
    EXPECT_EQ(read(page(), runsAfterEachStroke), "nil inn\nlin ill\ninn nil lin") << runsAfterEachStroke;
    EXPECT_EQ(wordStarts(), (std::vector<u32>{0, 2, 4, 6, 8, 10, 12}));
    // The full recognizer parts the lines itself, so only the simple one has all of them in its
    // classifier. The lines have 2, 2 and 3 words of two strokes, hence 0, 4 and 8.
    if (GetParam().typeId == TypeId::SimpleRecognizer) {
      EXPECT_EQ(lineStarts(), (std::vector<u32>{0, 4, 8}));
    }
    // More positions in a stroke than stay open.
    EXPECT_EQ(read(joinedText("nil linnilinnillin inn", 300, true), runsAfterEachStroke), "nil linnilinnillin inn");
  }
}

TEST_P(JoinedWritingTest, takesItsLineFromAGuide) {
  const auto costWith = [&](const std::function<bool(host::Input)>& guide) {
    // A new recognizer for each guide, so that nothing of the former guide or ink is left.
    recognizer = makeRecognizer();
    host::Input input = engine.input(recognizer);
    EXPECT_TRUE(guide(input) && input.stroke<f32>(joinedText("nil")[0]) && engine.run(recognizer));
    const i32 last = classifier().getPositionCount(engine.ctx) - 1;
    return std::pair(last, classifier().getSegmentProbability(engine.ctx, last, 1));
  };
  const auto byGap = [](host::Input input) { return input.guideByGap(0, -60, 900, 480); };
  const auto byLines = [](host::Input input) { return input.guideByKind(1, 300, 0, 120); };
  const auto without = costWith([](host::Input) { return true; }), guided = costWith(byLines);
  // The guide must change the result, or the two equalities below would prove nothing. Both ways
  // of giving the same line must agree, and a guide of no width must count as none.
  EXPECT_NE(guided, without);
  EXPECT_EQ(costWith(byGap), guided);
  EXPECT_EQ(costWith([](host::Input input) { return input.guideByGap(0, -60, 0, 480); }), without) << "of no width";
}

/// The numbers hold for x86-64 and 32-bit ARM. They change with the features, the drawn letters and the small model.
TEST_P(JoinedWritingTest, readsAlikeOnEveryProcessor) {
  ASSERT_TRUE(write(recognizer, joinedText("nil inn", 300, true)));
  Context& ctx = engine.ctx;
  CharacterRecognizer& reader = classifier();
  EXPECT_FLOAT_EQ(engine.candidates(recognizer).at(0).score, GetParam().hasLexicon ? 0.99689376f : 0.99999332f);
  // The costs are compared for the simple recognizer alone; for the full one the score above has
  // to do.
  if (GetParam().typeId == TypeId::FullRecognizer) return;
  u64 checksum = 0;
  for (i32 position = 0; position < reader.getPositionCount(ctx); position++) {
    for (i32 span = 0; span < reader.getSpanCount(ctx, position); span++) {
      // Must come before the labels are checked, since they are judged on the selected segment.
      reader.selectSegment(ctx, position, span, 0, nullptr);
      for (Label label = 0; label < 3; label++) {
        Cost cost = 0;
        // A segment with `span` s covers s + 1 positions: at position 2, span 0 follows position
        // 1, and span 2 follows -1, the start of the ink.
        PathStep step = {.position = position,
                         .previousPosition = position - span - 1,
                         .hypothesis = u16(span),
                         .label = label,
                         .cost = &cost};
        // Without an earlier segment there is no boundary to check, so `position > span` keeps out
        // a previous position of -1.
        if (reader.checkSegmentLabel(ctx, step) && position > span) reader.checkBoundary(ctx, step);
        // The multiplication after each cost wraps in 64 bits and makes the order count, so two
        // costs that change places are noticed.
        checksum = (checksum ^ u32(cost)) * 0x100000001B3;
      }
    }
  }
  EXPECT_EQ(checksum, 15324333159152561950u);
}

TEST_P(JoinedWritingTest, survivesFailingAllocations) {
  const DrawnInk ink = joinedText("nil", 300, true);
  // The reading has to work with all allocations before a failing one can tell anything.
  ASSERT_EQ(read(ink), "nil");
  forEachFailingAllocation(engine, [&] {
    // Made inside the scenario, so allocations fail while resources are added as well as while ink
    // is read.
    host::Object reader = makeRecognizer();
    return reader && write(reader, ink, true);
  });
}

}  // namespace
}  // namespace tavorine
