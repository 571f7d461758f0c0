// Rows of ideographs through the built library. A small model, made here, knows five drawn characters; the shipped
// one reads the sample.
#include "component.h"
#include "families/character_recognizer.h"
#include "labelled_ink.h"
#include "library_fixture.h"
#include "resources/ideographic_ink_resource.h"
#include "support/small_mixed_models.h"
#include "word_list.h"

namespace tavorine {
namespace {

/// In squares of 100 units. The last one has two units.
const std::vector<std::pair<std::string, DrawnInk>> characters = {
    {"十", {{{0, 45}, {100, 42}}, {{50, 0}, {52, 100}}}},
    {"口", {{{0, 0}, {3, 100}}, {{0, 0}, {100, 2}, {97, 100}}, {{3, 95}, {97, 95}}}},
    {"工", {{{15, 0}, {85, 2}}, {{50, 0}, {51, 98}}, {{0, 100}, {100, 98}}}},
    {"大", {{{0, 35}, {100, 32}}, {{50, 0}, {45, 55}, {0, 100}}, {{48, 40}, {100, 100}}}},
    {"八", {{{35, 0}, {28, 60}, {0, 100}}, {{60, 0}, {70, 60}, {100, 100}}}},
};

// Takes three bytes per character, which holds for the UTF-8 form of all the labels above; shorter
// or longer ones would be cut wrongly. Characters start 130 units apart, so squares of 100 leave
// gaps of 30: the third one begins at x = 260. An unknown character leaves its place empty.
DrawnInk rowOf(std::string_view text) {
  DrawnInk ink;
  for (size_t i = 0; 3 * i < text.size(); i++) {
    for (const auto& [label, strokes] : characters) {
      if (label != text.substr(3 * i, 3)) continue;
      // A copy, since the points are moved and the drawings are shared by all tests.
      for (DrawnStroke stroke : strokes) {
        for (auto& point : stroke) point.x += 130 * f32(i);
        ink.push_back(stroke);
      }
    }
  }
  return ink;
}

/// With the usual four networks, and two labels in a cluster.
std::vector<u8> smallModel(i32 keptClusters) {
  TestEngine engine{TavorineHWR};
  Context& ctx = engine.ctx;
  host::Object object = engine.create(ClassifierResource517::typeId);
  auto& resource = *object.as<ClassifierResource517>();
  std::vector<host::AlphabetEntry> entries;
  std::vector<DrawnInk> drawings;
  // The order of the entries gives the labels their numbers, counted from 0, and drawings run in
  // the same order. A later test relies on this when it looks up single outputs.
  for (const auto& [label, strokes] : characters) {
    entries.push_back({.text = label});
    drawings.push_back(strokes);
  }
  // Has no drawing, so there are six entries for five drawings.
  entries.push_back({.reserved = true, .role = &HostAlphabet::reservedLabel1});
  resource.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
  // One zero for each entry, the reserved one included, so the size must be taken after the last
  // push_back.
  const std::vector<i8> first(entries.size(), 0);
  const u32 categories[] = {u32(LabelCategory::Plain)};
  const ShapeBand square[] = {{0, 1, 1}};
  // Evaluated from left to right and stopped at the first failure, so outputCount is read only
  // once the networks are filled and the compact model is built. The limits 1 and 3 enclose the
  // two or three strokes of the drawn characters.
  EXPECT_TRUE(small_ink_model::fillIdeographic(ctx, resource, drawings) &&
              resource.compactModel.build(ctx, {categories, first, first, square}) &&
              resource.outputSpanLow.assign(ctx, resource.outputCount, 1) &&
              resource.outputSpanHigh.assign(ctx, resource.outputCount, 3));
  // Stored as one less than the number wanted: 1 becomes 0 and 100 becomes 99.
  std::ranges::fill(resource.levelTuning, keptClusters - 1);
  return engine.save(object).value();
}

// The tests build their own models and recognizers, because these differ in type, lexicon and kept
// clusters.
class IdeographsTest : public LibraryTest {
 protected:
  // Adds the resources in the order given and returns an empty object if creation or any addition
  // fails. They come as pointers because an initializer_list holds copies, and the callers' own
  // objects are meant.
  host::Object recognizerWith(u32 type, std::initializer_list<host::Object*> resources) {
    host::Object made = engine.create(type);
    const auto add = [&](host::Object* each) { return engine.addResource(made, *each); };
    return made && std::ranges::all_of(resources, add) ? std::move(made) : host::Object();
  }
  /// Adds the ink to what is there.
  std::string read(host::Object& recognizer, const DrawnInk& ink) {
    const auto write = [&](const DrawnStroke& stroke) { return engine.input(recognizer).stroke<f32>(stroke); };
    // An empty recognizer, a refused stroke and a failed run all give "failed", which no test
    // expects as a text. It stays distinct from the empty string, which means that the run went
    // well but found no candidates.
    if (!recognizer || !std::ranges::all_of(ink, write) || !engine.run(recognizer)) return "failed";
    const std::vector<host::Candidate> texts = engine.candidates(recognizer);
    return texts.empty() ? "" : texts[0].text;
  }
};

TEST_F(IdeographsTest, CutsAndReadsARowUnderEveryRecognizerAndDecoder) {
  // The second word differs from the first only in its fourth character, so the lexicon alone
  // cannot decide between them: the ink has to.
  const CountedWord words[] = {{"大工八十口", 0}, {"大工八口口", 0}, {"大工", 0}};
  host::Object lexicon = compileWordList(engine, words);
  for (const i32 keptClusters : {1, 100}) {
    host::Object model = engine.load(smallModel(keptClusters));
    for (const u32 type : {TypeId::SimpleRecognizer, TypeId::FullRecognizer}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", clusters " << keptClusters);
      host::Object plain = recognizerWith(type, {&model}), lexical = recognizerWith(type, {&model, &lexicon});
      EXPECT_EQ(read(plain, rowOf("大工八十口")), "大工八十口");
      EXPECT_EQ(read(lexical, rowOf("大工八十口")), "大工八十口");
      if (keptClusters == 1) continue;  // labels that look different are not even scored
      // Needed because read adds to the ink; otherwise the two characters would be drawn over the
      // row before.
      ASSERT_TRUE(engine.clearInput(lexical));
      // The drawn pair is not in the list, and the only word of two characters differs from it in
      // the second one.
      EXPECT_EQ(read(lexical, rowOf("大八")), "大工") << "the nearest word";
    }
  }
}

// Thirty characters, written first in one go and then with a run after every stroke; both must
// give the same text, with and without a lexicon whose only word is the whole row.
TEST_F(IdeographsTest, ALongRowReadsTheSameStrokeByStroke) {
  std::string text;
  for (u32 i = 0; i < 6; i++) text += "大工八十口";
  const CountedWord words[] = {{text, 0}};
  host::Object model = engine.load(smallModel(1)), lexicon = compileWordList(engine, words);
  const DrawnInk ink = rowOf(text);
  for (const u32 type : {TypeId::SimpleRecognizer, TypeId::FullRecognizer}) {
    for (const bool hasLexicon : {false, true}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", lexicon " << hasLexicon);
      host::Object recognizer = hasLexicon ? recognizerWith(type, {&model, &lexicon}) : recognizerWith(type, {&model});
      EXPECT_EQ(read(recognizer, ink), text);
      ASSERT_TRUE(engine.clearInput(recognizer));
      // The first run decides on the scale, so it gets a whole character.
      std::string last = read(recognizer, {ink.begin(), ink.begin() + 3});
      // The five characters have 3, 3, 2, 2 and 3 strokes, so the row has 78. After the opening
      // three this makes 75 more runs, each on all the ink so far, and only the text of the last
      // is compared.
      for (size_t stroke = 3; stroke < ink.size(); stroke++) last = read(recognizer, {ink[stroke]});
      EXPECT_EQ(last, text);
    }
  }
}

TEST_F(IdeographsTest, TypedTextBesideThemMayBePartedAnywhereForOneUnit) {
  for (const bool isStrict : {false, true}) {
    host::Object model = engine.load(smallModel(1));
    // Set on the loaded model before a recognizer is made from it. The model is loaded anew for
    // each mode, so the setting does not carry over.
    model.as<ClassifierResource517>()->costTermMode = isStrict;
    host::Object recognizer = recognizerWith(TypeId::FullRecognizer, {&model});
    // The typed text goes in before the ink, which gives one input of two typed characters
    // followed by a drawn one.
    ASSERT_TRUE(engine.input(recognizer).text("大工"));
    ASSERT_EQ(read(recognizer, rowOf("口")), "大工口");
    auto& reader = *static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target);
    for (const i32 position : {1, 2}) {  // within the text, and where the ink begins
      // Puts one question about the step that ends at this position and began one before it. The
      // question is a pointer to a member function, so the same code serves both checkBoundary and
      // addBoundaryCost.
      const auto costOf = [&](auto question, StepKind kind, u32 column = 0) {
        // Starting from 100 and returning the difference shows that the recognizer adds to the
        // cost it finds and does not overwrite it. A refusal is turned into CostImpossible.
        Cost cost = 100;
        PathStep step = {.position = position, .previousPosition = position - 1, .kind = kind, .cost = &cost};
        step.column = column;
        step.bound = CostImpossible;
        return (reader.*question)(engine.ctx, step) ? cost - 100 : CostImpossible;
      };
      SCOPED_TRACE(testing::Message() << "strict " << isStrict << ", position " << position);
      EXPECT_EQ(costOf(&CharacterRecognizer::checkBoundary, StepKind::Join), 0);
      EXPECT_EQ(costOf(&CharacterRecognizer::checkBoundary, StepKind::Space), isStrict ? CostImpossible : 8192);
      // In strict mode the two questions differ: checkBoundary refuses the space, while
      // addBoundaryCost accepts the step and adds CostCap. Column 2 adds nothing in either mode.
      EXPECT_EQ(costOf(&CharacterRecognizer::addBoundaryCost, StepKind::Space, 1), isStrict ? CostCap : 8192);
      EXPECT_EQ(costOf(&CharacterRecognizer::addBoundaryCost, StepKind::Space, 2), 0);
    }
  }
}

TEST_F(IdeographsTest, AnswersToolsAboutItsInkAndNetworks) {
  Context& ctx = engine.ctx;
  host::Object model = engine.load(smallModel(100)), recognizer = recognizerWith(TypeId::SimpleRecognizer, {&model});
  ASSERT_EQ(read(recognizer, rowOf("口工")), "口工");
  auto& reader = *static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target);
  i32 top, bottom;
  // Both values are set by the call, so they are compared only after it has succeeded. The drawn
  // strokes of both characters reach from y = 0 to y = 100.
  EXPECT_TRUE(reader.getInkVerticalExtent(ctx, &top, &bottom) && top == 0 && bottom == 100);
  for (const u32 position : {0u, 1u}) {
    f32 strokeCount = 0;
    // Comes before the outputs are read, as they are to be those of this very character. Both
    // characters have three strokes.
    ASSERT_TRUE(reader.classifyStrokeRange(ctx, i32(position), 0, &strokeCount));
    EXPECT_EQ(strokeCount, 3);
    const NeuralNetwork* network = reader.methods().getRecognizerParameter(ctx, &reader, 0, RunFeatures);
    ASSERT_TRUE(network);
    // By their order in the table of characters the first drawn one is label 1 and the second
    // label 2. The outputs lie one further on, so outputs 2 and 3 are the ones that must win.
    const u32 label = 1 + position;
    EXPECT_GT(network->getOutputF32(ctx, label + 1), 0.5f);
  }
}

/// The numbers are what the first build gave: they only show that all builds agree.
TEST_F(IdeographsTest, CostsAreTheSameOnEveryProcessor) {
  host::Object model = engine.load(smallModel(100)), recognizer = recognizerWith(TypeId::SimpleRecognizer, {&model});
  ASSERT_EQ(read(recognizer, rowOf("八口")), "八口");
  auto& reader = *static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target);
  std::vector<Cost> costs;
  for (i32 position = 0; position < reader.getPositionCount(engine.ctx); position++) {
    // Position 0 has one span, position 1 two and position 2 three, which gives the six costs
    // expected below.
    for (u16 span = 0; span <= position; span++) {
      // The address is valid only until the next emplace_back, so the step is finished within this
      // round.
      PathStep step{.position = position, .hypothesis = span, .cost = &costs.emplace_back(0)};
      step.label = reader.getRankedLabel(engine.ctx, position, span, 0);
      reader.selectSegment(engine.ctx, position, span, 0, nullptr);
      reader.checkSegmentLabel(engine.ctx, step);
    }
  }
  // Compared exactly and with their number, so an additional or missing position fails as well as
  // a changed cost.
  EXPECT_EQ(costs, (std::vector<Cost>{47007, 38272, 320, 320, 68694, 108036}));
}

TEST_F(IdeographsTest, TheShippedModelReadsTheSample) {
  host::Object model = engine.loadFile(TAVORINE_SOURCE_DIR "/models/japanese.res");
  ASSERT_TRUE(model);
  for (const u32 type : {TypeId::SimpleRecognizer, TypeId::FullRecognizer}) {
    // A new recognizer for each type starts without ink, so nothing has to be cleared, while the
    // large model is loaded only once.
    host::Object recognizer = recognizerWith(type, {&model});
    EXPECT_EQ(read(recognizer, readInk(TAVORINE_SOURCE_DIR "/samples/japanese.txt")), "日本の山川");
  }
}

}  // namespace
}  // namespace tavorine
