// The two mixed classifiers: how they take boxes and typed text, and what they tell a decoder about the way from one
// character to the next. Their labels' costs are in label_scoring_test.cpp.
#include "classifiers/fixed_output_fixture.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

// Marks a step or label that a decoder may not take, as opposed to one that is merely dear.
constexpr Cost Never = CostImpossible;
using Range = std::array<i32, 3>;

// A short script stands for what a user enters, and spelt turns the classifier's answer back into
// text. Most tests compare the two, so both helpers have to agree on the signs for breaks.
struct MixedInputs : FixedOutputs {
  // Only "o" and "a" have an output, 3/4 and 1/4, so each drawn box reads as "o". The other labels
  // can come only from typed text.
  static inline const Model plain = {{"o", "a", "b", "'", "\n", " ", "\u00A0"}, {{24576, 8192}}};

  /// 'O' is a box, '+' one more stroke, '[' an empty box, '|' a required break and '?' an optional one. '/' types a
  /// line break, '_' a no-break space, and anything else itself.
  bool enter(std::string_view script) {
    f32 x = 0;
    // Starts from empty input and stops at the first token that is refused, which leaves what came
    // before it in place.
    return clear() && std::ranges::all_of(script, [&](char token) {
             // Every token moves on by 100, typed ones too. Boxes are 50 wide and equally high, so
             // the scripts contain no jump to the left.
             x += 100;
             // A box is opened by close(1) before its first stroke, whereas a further stroke goes
             // into whatever is open.
             if (token == 'O' || token == '+') return (token == '+' || close(1)) && drawBox({x, 0, x + 49, 99});
             // The numbers are the kinds of break: 1 for a box, 2 for a required break and 3 for
             // an optional one.
             if (token == '[' || token == '|' || token == '?') return close(token == '[' ? 1 : token == '|' ? 2 : 3);
             return type(token == '/' ? "\n" : token == '_' ? "\u00A0" : std::string(1, token));
           });
  }
  std::string between(i32 position, MarkerKind kind = MarkerKind::Space, i32 room = 256) {
    std::vector<Label> labels(size_t(room), 0);
    std::string text;
    // The labels are written at the end of the buffer, and the call returns the index of the
    // first. Reading runs from there to the end, and an index equal to room means that nothing
    // stands between the two positions.
    for (i32 i = classifier->writeSegmentLabels(ctx, labels.data(), room, position - 1, 0, 0, position, 0, 0, kind);
         i < room; i++) {
      text += labels[size_t(i)] == LabelSpace ? ' ' : labels[size_t(i)] == LabelLineBreak ? '/' : '_';
    }
    return text;
  }
  /// The best labels, and what stands between them when words part there.
  std::string spelt() {
    std::string text;
    for (i32 position = 0; position < classifier->getPositionCount(ctx); position++) {
      // Rank 0 is the best label. A position where no label is left shows as "#".
      const Label label = classifier->getRankedLabel(ctx, position, 0, 0);
      text += between(position) + (label == LabelNone ? "#" : plain.labels[label]);
    }
    return text;
  }
  // Gives the start and the end of a range as input and point numbers.
  std::vector<i32> range(i32 first, i32 last) {
    // Zeroed first, so a call that writes nothing reads as four zeros.
    ResultItem item{};
    CallerItemBuffer out = {&item, 1};
    classifier->getInputRange(ctx, first, last, 0, &out);
    return {item.start.input, item.start.point, item.end.input, item.end.point};
  }
};

template <class Resource>
struct BothMixed : MixedInputs {
  // Selects the expected value where the two classifiers follow different rules.
  static constexpr bool isAlphabetic = std::is_same_v<Resource, ClassifierResource513>;
  // Builds and attaches the resource when the fixture is made, so each test starts with a
  // classifier that is ready for input.
  Resource& resource = use<Resource>(plain);
};
using MixedResources = testing::Types<ClassifierResource513, ClassifierResource516>;
TYPED_TEST_SUITE(BothMixed, MixedResources);

// ---- input ----

TYPED_TEST(BothMixed, KeepsBoxesAndTextInTheirOrder) {
  // Empty boxes vanish, two required breaks give two spaces, and two optional ones give one. A
  // line break swallows the spaces around it. A typed character without a label, such as "z",
  // leaves only a gap, and none at the start.
  const std::pair<const char*, const char*> cases[] = {
      {"O+Oab", "ooab"}, {"++a", "oa"},      {"[[O[", "o"},     {"O[a", "oa"},    {"a+b+", "aobo"}, {"O +", "o o"},
      {"a[|+", "a o"},   {"O|O", "o o"},     {"O||O", "o  o"},  {"O??O", "o o"},  {"O?|O", "o o"},  {"O|?O", "o o"},
      {"?O", "o"},       {" a  b", " a  b"}, {"a__b", "a__b"},  {"a_ b", "a  b"}, {"a _b", "a  b"}, {"O|_b", "o b"},
      {"O?_b", "o_b"},   {"O? b", "o b"},    {"a _//b", "a/b"}, {"O|/b", "o/b"},  {"a/ _b", "a/b"}, {"/a", "/a"},
      {"azb", "a b"},    {"z+b", "ob"},
  };
  for (const auto& [script, text] : cases) {
    ASSERT_TRUE(this->enter(script) && this->run()) << script;
    EXPECT_EQ(this->spelt(), text) << script;
  }
  // The helper has room for 256 labels, and of the 300 typed spaces just that many come back.
  ASSERT_TRUE(this->clear() && this->type("a\n b _a" + std::string(300, ' ') + "b") && this->run());
  EXPECT_EQ(this->spelt(), "a/b  a" + std::string(256, ' ') + "b") << "in one piece";

  // The caller may ask for another kind of space. A no-break space is written at both breaks, but
  // a word break only at the required one and only by the ideographic classifier.
  ASSERT_TRUE(this->enter("O|O?O") && this->run());
  EXPECT_EQ(this->between(1, MarkerKind::NoBreakSpace) + this->between(2, MarkerKind::NoBreakSpace), "__");
  EXPECT_EQ(this->between(1, MarkerKind::WordBreak), TestFixture::isAlphabetic ? "" : " ");
  EXPECT_EQ(this->between(2, MarkerKind::WordBreak), "");
  // A further box, below the others and back at the left edge, so that its place alone suggests a
  // new line.
  ASSERT_TRUE(this->close(1) && this->drawBox({0, 200, 49, 299}) && this->run());
  this->pipeline->flags &= ~RecognitionPipeline::LineBreaksOn;
  EXPECT_EQ(this->between(3), "");
  this->pipeline->flags |= RecognitionPipeline::LineBreaksOn;
  // The first sign belongs to the optional break before the third box, the second to the jump
  // before the fourth.
  EXPECT_EQ(this->between(2) + this->between(3), " /") << "the last box lies to the left";
}

// Each refused script is the accepted one plus a single token. Since entering stops there, reading
// must give the same text and places as before: a refusal leaves the input untouched.
TYPED_TEST(BothMixed, RefusesInputOutOfOrder) {
  const struct {
    const char *accepted, *refused;
    u32 error;
  } cases[] = {{"O++", "O+++", ErrorGroupFull},
               {"+", "+[", ErrorNotReady},
               {"+", "+?", ErrorNotReady},
               {" ", " +", ErrorNotReady}};
  for (const auto& [accepted, refused, error] : cases) {
    ASSERT_TRUE(this->enter(accepted) && this->run());
    const auto before = std::pair(this->spelt(), this->range(0, 1));
    EXPECT_TRUE(!this->enter(refused) && this->engine.lastError() == error) << refused;
    EXPECT_TRUE(this->run() && std::pair(this->spelt(), this->range(0, 1)) == before) << refused;
  }
  // The break of kind 0 is accepted at the start and refused once a box has been opened.
  EXPECT_TRUE(this->clear() && this->close(0) && this->close(1) && !this->close(0));
  EXPECT_TRUE(!this->draw({}) && this->engine.lastError() == ErrorInvalidArgument);
  EXPECT_TRUE(this->run() && this->spelt().empty());
  // An unknown kind of break is accepted as input. It shows only when a decoder asks about the
  // boundary.
  EXPECT_TRUE(this->drawBox() && this->close(0xFFFFFFFF) && this->close(1) && this->drawBox() && this->run());
  EXPECT_EQ(this->ask(&CharacterRecognizer::checkBoundary, {}), Never) << "nobody knows such a break";

  // Without a resource there are no labels to map input to, so each request fails or comes back
  // empty.
  ASSERT_TRUE(this->classifier->attachClassifierResource(this->ctx, nullptr));
  EXPECT_TRUE(!this->type("a") && this->engine.lastError() == ErrorNotReady);
  EXPECT_TRUE(!this->drawBox() && !this->prepare() && this->step() == -1 && this->rankingAt().empty());
  // A resource for cut ink is of the wrong kind and is refused on attachment, not later while
  // reading.
  const host::Object other = this->plain.template make<ClassifierResource514>(this->engine);
  EXPECT_FALSE(this->classifier->attachClassifierResource(this->ctx, other.as<ClassifierResource>()));
}

TYPED_TEST(BothMixed, NamesPlacesInTheInput) {
  using Places = std::vector<i32>;
  // The typed text is input 0, the two strokes of the box are inputs 1 and 2, and the next typed
  // text is input 3. The space makes no position, so there are four positions.
  ASSERT_TRUE(this->type("a b") && this->close(1) && this->drawBox() && this->draw({{0, -7.5f}, {1, 1}, {2, 2}}));
  EXPECT_EQ(this->range(0, -1), (Places{0, 0, 0, 0})) << "nothing is read yet";
  ASSERT_TRUE(this->type("a") && this->run());
  // Each position takes two numbers, so 2 and 3 mean position 1, the "b". Typed characters count
  // from 1, which makes it the third of its input.
  EXPECT_EQ(this->range(2, 3), (Places{0, 3, 0, 3}));
  // The box at position 2 runs from the first point of its first stroke, counted from 0, to the
  // last point of its second.
  EXPECT_EQ(this->range(4, 5), (Places{1, 0, 2, 2}));
  EXPECT_EQ(this->range(0, 7), (Places{0, 1, 3, 1}));
  // A first number beyond the last asks for the space between: from the last point of the box to
  // the next typed character.
  EXPECT_EQ(this->range(6, 5), (Places{2, 2, 3, 1})) << "between two segments";
  i32 top, bottom;
  // The top of -7.5 becomes -8, so rounding does not cut the ink.
  EXPECT_TRUE(this->classifier->getInkVerticalExtent(this->ctx, &top, &bottom) && top == -8 && bottom == 99);
}

TYPED_TEST(BothMixed, IsSureOfTypedCharacters) {
  // The model has seven labels, numbered from 0, so count is the first number past them.
  const Label apostrophe = 3, count = 7;
  ASSERT_TRUE(this->type("'a") && this->run());
  EXPECT_EQ(this->costsAt(), (std::vector<Cost>{Never, Never, Never, 0, Never, Never, Never}));
  // A typed character also answers to one number beyond the labels, count + 1, while the numbers
  // on either side of it do not.
  EXPECT_TRUE(this->costOf(count + 1) == 0 && this->costOf(count) == Never && this->costOf(count + 2) == Never);
  EXPECT_TRUE(this->probabilityOf(count + 1) == 1 && this->confidenceOf(apostrophe) == 1 &&
              this->probabilityOf(0) == 0);
  EXPECT_EQ(this->rankingAt(), std::vector<Label>{apostrophe});
  EXPECT_EQ(this->classifier->getRankedLabel(this->ctx, 0, 0, 25), LabelNone);
  // Only "b" is of use now. Neither the typed "a" nor the outputs for the box offer it, so both
  // positions stay empty but reading still succeeds.
  this->listener.useful = {2};
  ASSERT_TRUE(this->enter("aO") && this->run()) << "though no output is of use";
  EXPECT_EQ(this->spelt(), "##");
  EXPECT_EQ(this->probabilityOf(0, 1), 0);
}

// ---- steps ----

TYPED_TEST(BothMixed, ReadsStepByStep) {
  // A reference, so it sees the ranges that the listener adds with each step.
  std::vector<Range>& told = this->listener.ranges;
  ASSERT_TRUE(this->enter(std::string(45, 'O')) && this->prepare());
  EXPECT_EQ(this->classifier->getProgressScale(this->ctx), 3);
  // The third step reaches the last box but still returns 0. Only the next call finds nothing left
  // and says 1, and so does each call after it.
  EXPECT_TRUE(this->step(5, 10) == 0 && this->step(3) == 0 && this->step() == 0 && this->step() == 1 &&
              this->step() == 1);
  EXPECT_EQ(told, (std::vector<Range>{{10, 15, 15}, {5, 25, 25}, {25, 45, 45}}));
  // Costs are kept for the boxes of the latest step alone, 25 to 44. A decoder has to fetch them
  // before it asks for the next step.
  EXPECT_TRUE(this->costOf(0, 24) == Never && this->costOf(0, 25) == costOfShare(24576));
  EXPECT_EQ(this->spelt(), std::string(45, 'o')) << "the best labels stay";

  told.clear();
  // The stroke goes into the last box, which is still open. Its old reading no longer counts, so
  // one position fewer is there until the next step reads box 44 again.
  ASSERT_TRUE(this->drawBox());
  EXPECT_EQ(this->classifier->getPositionCount(this->ctx), 44) << "the last box has another stroke";
  EXPECT_EQ(this->step(), 1);
  // Without stepping a single step reads all 45 boxes, and the costs of the first one are there
  // again.
  this->classifier->setRecognizerFlags(this->ctx, NoStepping);
  EXPECT_TRUE(this->prepare() && this->step() == 1 && this->costOf(0, 0) == costOfShare(24576));
  EXPECT_EQ(told, (std::vector<Range>{{44, 45, 45}, {0, 45, 45}}));
}

TYPED_TEST(BothMixed, JudgesByTheGuideOnlyWhatIsAlone) {
  // Whatever this setting is, even negative or as large as it can be, the outcome must be the
  // same.
  for (const i32 stepSize : {1, 0, -7, INT32_MAX}) {
    this->pipeline->steppingSetting[StepSettleLag] = stepSize;
    this->listener.ranges.clear();
    // The guide comes after the box was opened.
    ASSERT_TRUE(this->enter("[") && this->guide(100, 50) && this->drawBox({0, 0, 50, 100}) && this->run());
    // While the box is alone, its fit to the guide is added to the cost of the network.
    EXPECT_EQ(this->costOf(0), costOfShare(24576) + 7 * 4096);
    // The typed character gives the box a neighbour, so the box is read again and loses the extra
    // cost.
    ASSERT_TRUE(this->type("a") && this->step(0) == 0 && this->run());
    EXPECT_EQ(this->costOf(0), costOfShare(24576));
    // The third number is 0 after the first run, though the box had been read. The second run
    // therefore starts again at box 0.
    EXPECT_EQ(this->listener.ranges, (std::vector<Range>{{0, 1, 0}, {0, 2, 2}}));
    // A height of 0 makes no guide, so nothing is carried over into the next round.
    ASSERT_TRUE(this->guide(0, 0));
  }
}

TYPED_TEST(BothMixed, ReadsItsInputAnewWithAnotherResource) {
  // Each classifier takes its examples from a different feature stage. Having them in the first
  // resource checks that the change of resource copes with them.
  this->template teach<std::conditional_t<TestFixture::isAlphabetic, FeatureStageA, FeatureStageB>>(
      this->resource, {{0, 0}, {49, 99}}, {{"o", 0}});
  ASSERT_TRUE(this->enter("O++Oa") && this->run());
  FixedOutputModel larger = this->manyLabels();
  // Typed text has to be looked up again: the same "a" is label 1 in the first resource and label
  // 150 in this one.
  larger.labels[150] = "a";
  const host::Object second = larger.make<TypeParam>(this->engine);
  second.as<TypeParam>()->featureSizeA = 3;
  ASSERT_TRUE(this->classifier->attachClassifierResource(this->ctx, second.as<TypeParam>()) && this->run());
  EXPECT_TRUE(this->rankingAt(0).empty()) << "it has no room for three strokes";
  // Boxes with few enough strokes are scored with the new outputs.
  EXPECT_EQ(this->costOf(199, 1), costOfShare(96));
  EXPECT_EQ(this->rankingAt(2), std::vector<Label>{150});
  // The second resource is local to this test and goes before the fixture does, so the classifier
  // is dismissed while it still exists.
  this->dismiss();
}

// ---- from character to character ----

TEST_F(MixedInputs, PartsWordsWhereTheUserDid) {
  using enum StepKind;
  // The cost of one unit, and the two multiples of it that appear in the table.
  constexpr Cost One = 8192, Five = 5 * One, Cap = 15 * One;
  constexpr auto Opening = LabelCategory::Opening, Closing = LabelCategory::Closing;
  // The first question asks for a break inside one character, the second for a step from one
  // character to the next.
  constexpr Question within = &CharacterRecognizer::checkBoundary, newWord = &CharacterRecognizer::addBoundaryCost;
  const struct {
    const char* script;
    Question question;
    StepKind kind;
    // The strict column is the ideographic classifier with its penalty mode on. It agrees with the
    // alphabetic one except in two rows that join characters: strict allows "OO" and forbids
    // "O|O", and the alphabetic classifier does the reverse.
    Cost alphabetic, ideographic, strict;
    // Left out, it is the neutral category. Opening and closing signs change what a space costs.
    LabelCategory category = {};
  } cases[] = {
      {"OO", within, Join, 0, 0, 0},
      {"+a", within, Join, 0, 0, 0},
      {"a_b", within, NoBreakSpace, Never, One, Never},
      {"O|O", within, Join, Never, One, Never},
      {"a b", within, Space, 0, 0, 0},
      {"O?O", within, Join, 0, 0, 0},
      {"O?O", within, Space, One, One, One},
      {"OO", newWord, Space, Never, One, Never},
      {"aO", newWord, Space, Cap, One, Cap, Opening},
      {"a_b", newWord, Space, 0, One, 0, Closing},
      {"OO", newWord, Join, Never, 0, 0},
      {"O|O", newWord, Space, 0, 0, 0},
      {"O|O", newWord, Join, 0, 0, Never},
      {"O|O", newWord, LineBreak, Never, Never, Never},
      {"a/b", newWord, LineBreak, 0, 0, 0},
      {"O?O", newWord, LineBreak, Five, 0, Five},
      {"O?O", newWord, Space, Five, 0, Five, Opening},
      {"O?O", newWord, Space, 0, 0, 0, Closing},
      {"a b", newWord, Space, Never, 0, Never, LabelCategory::Gap},
  };
  for (const auto& row : cases) {
    // Enters the script again for each resource, so that no answer is left over from the one
    // before.
    const auto cost = [&] {
      EXPECT_TRUE(enter(row.script) && run());
      return ask(row.question, {.kind = row.kind, .category = row.category});
    };
    // The rows have no names, so a failure gives the row's distance from the start of the table.
    SCOPED_TRACE("row " + std::to_string(&row - cases));
    use<ClassifierResource513>(plain);
    EXPECT_EQ(cost(), row.alphabetic);
    auto& resource = use<ClassifierResource516>(plain);
    EXPECT_EQ(cost(), row.ideographic);
    // The mode is changed on the resource already attached, and the next question must follow it.
    resource.penaltyMode = 1;
    EXPECT_EQ(cost(), row.strict);
  }
}

/// The second box is twice as high as the first, on the same base line; both are half as wide as the first is high.
TYPED_TEST(BothMixed, ComparesHeightsAndPlaces) {
  using enum FixedOutputModel::Shape;
  const struct {
    i8 previous, shape;
    // Both are differences in line heights, as the two shapes would see the line. Two small
    // letters differ by 0.75 in place and 1.5 in size, because the second box is twice as high.
    f64 byPlace, bySize;
  } cases[] = {
      {Small, Tall, 0, 0},
      {Small, Small, 0.5 + 0.25, 1 + 0.5},
      {Small, Dash, 2 * 0.5, 2 * (1.5 + 0.5)},  // only the first one tells the line, and a dash has a width
      {Small, Dot, 2 * 0.875, 2 * (1.75 + 0.25)},
      {Dash, Small, 2 * 0.25, 2 * 0.75},
      {Small, Flat, 0, 0},
      {NoShape, Small, 0, 0},
      {Small, 60, 0, 0},
  };
  const auto costOf = [](f64 byPlace, f64 bySize) {
    // The classifiers weigh place and size differently. For 0.75 and 1.5 the alphabetic one gives
    // 3 * 8192 = 24576 and the other 1.2375 * 8192, rounded to 10138. The added 0.5 does the
    // rounding.
    return Cost(8192 * (TestFixture::isAlphabetic ? 2 * byPlace + bySize : 0.33 * byPlace + 0.66 * bySize) + 0.5);
  };
  const auto box = [&](const Box& where) { return this->close(1) && this->drawBox(where); };
  const auto context = [&](const InkStep& step) { return this->ask(&CharacterRecognizer::addContextCost, step); };
  // Positions 0 and 1 are the pair that the table describes. Position 2 lies far below and back at
  // the left, and position 3 is typed.
  ASSERT_TRUE(box({0, 0, 49, 99}) && box({100, -100, 149, 99}) && box({0, 300, 49, 399}) && this->type("a"));
  // Both boxes have a guide at their own base line, so they can be compared although the second is
  // lower and to the left.
  ASSERT_TRUE(this->guide(100, 9) && box({500, 0, 549, 99}) && this->guide(400, 9) && box({0, 200, 49, 399}) &&
              this->run());
  for (const auto& [previous, shape, byPlace, bySize] : cases) {
    // The plus signs print the shapes as numbers, since an i8 would come out as a character.
    EXPECT_EQ(context({.shape = shape, .previousShape = previous}), costOf(byPlace, bySize)) << +previous << +shape;
  }
  EXPECT_EQ(context({.position = 2}), 0) << "on a new line";
  EXPECT_TRUE(context({.position = 3}) == 0 && context({.position = 4}) == 0) << "beside a typed one";
  // Measured from their own guides, these boxes are again 100 and 200 high on the line, so the
  // answer is that of the first two.
  EXPECT_EQ(context({.position = 5}), costOf(0.75, 1.5)) << "guides tell where the lines are";
}

TYPED_TEST(BothMixed, SeesNoNewLineInEveryJumpToTheLeft) {
  this->pipeline->flags |= RecognitionPipeline::LineBreaksOn;
  // The second box lies to the left but at the same height as the first, and only the first has a
  // guide.
  ASSERT_TRUE(this->close(1) && this->drawBox({100, 0, 149, 99}) && this->guide(0, 9) && this->close(1) &&
              this->drawBox({0, -100, 49, 99}) && this->run());
  EXPECT_EQ(this->between(1), "") << "not after the first character";
  // 2 * 0.75 + 1.5 and 0.33 * 0.75 + 0.66 * 1.5
  EXPECT_EQ(this->ask(&CharacterRecognizer::addContextCost, {}), TestFixture::isAlphabetic ? 24576 : 10138)
      << "nor when one of the two has a guide";
}

// ---- Arabic ----

TEST_F(MixedInputs, OffersLigaturesToACompositeInArabic) {
  auto& resource = use<ClassifierResource513>(plain);
  ASSERT_TRUE(enter("OOO") && run());
  CharacterRecognizerBase composite;
  // Asks how many segments may end at a position, first with position 0, then with position 2, and
  // last with -1, which stands for the last one.
  const auto spans = [&](const char* name, CharacterRecognizer* top) {
    std::strcpy(resource.name, name);
    pipeline->recognizer = top;
    const Range found = {classifier->getSpanCount(ctx, 0), classifier->hypothesisCount(ctx, 2),
                         classifier->getSpanCount(ctx, -1)};
    // The composite is local to this test, so the pipeline must not keep pointing at it.
    pipeline->recognizer = classifier.get();
    return found;
  };
  // The name has to be "ar", begin with "ar-" or begin with "arabic", all in small letters. The
  // second count of 2 lets two boxes be read as one ligature.
  for (const char* name : {"ar", "ar-EG", "arabic-x"}) EXPECT_EQ(spans(name, &composite), (Range{1, 2, 2})) << name;
  for (const char* name : {"", "Arabic", "ara", "arab-x"}) EXPECT_EQ(spans(name, &composite), (Range{1, 1, 1})) << name;
  EXPECT_EQ(spans("ar", classifier.get()), (Range{1, 1, 1})) << "a decoder would get a letter for nothing";
  EXPECT_EQ(costOf(1, 2, 1), costOfShare(8192)) << "the last position answers";
}

// The filter marks only the ligature of the first two labels. The alphabetic classifier also lets
// its two letters through, since the ligature may be written as separate letters, while the
// ideographic one takes the filter literally.
TEST_F(MixedInputs, AllowsTheLettersOfAnAllowedLigature) {
  const Model arabic = {{"\u0644", "\u0627", "\u0623", "\u0644\u0627", "\u0644\u0623"}, {{32768}}};
  host::Object filter = engine.create(LabelFilterResource::typeId);
  auto& rules = *filter.as<LabelFilterResource>();
  const TextCursor ligature = wholeTextCursor(utf8Text(ctx, "\u0644\u0627"));
  ASSERT_TRUE(rules.unmarkAll(ctx) && rules.markText(ctx, &ligature));
  const auto allowed = [&] {
    // The filter is set again for each resource, because the labels it is matched against have
    // changed.
    classifier->setLabelFilter(ctx, &rules);
    std::string found;
    for (Label label = 0; label < 5; label++) found += classifier->isLabelAllowed(ctx, label) ? '1' : '0';
    return found;
  };
  use<ClassifierResource513>(arabic);
  EXPECT_EQ(allowed(), "11010");
  use<ClassifierResource516>(arabic);
  EXPECT_EQ(allowed(), "00010");
}

TEST_F(MixedInputs, RefusesNetworksForOlderFeatures) {
  // The first pair fixes the type for the others. The network can be attached with any of these
  // tags, and it is prepare that turns the wrong ones down.
  for (const auto& [tag, isUsable] : {std::pair(0x0001, true), {0x0004, false}, {0xA001, false}, {0xA004, true}}) {
    use<ClassifierResource513>(plain).networksA[0] = blobWithSums(ctx, {0, 0}, 1, u16(tag));
    EXPECT_EQ(prepare(), isUsable) << tag;
  }
}

// ---- what may go wrong ----

struct MixedTrouble : MixedInputs {
  /// With every part that a resource can have.
  static inline const Model full = {.labels = {"<bar>", "a", "<junk>", "-", " "},
                                    .outputs = {{8192, 16384, 8192}, {}, {}, {8192, 16384, 8192}},
                                    .stages = {{1, 2, 3}, {}, {}, {1, 2, 3}},
                                    .lookalikes = {1, 3},
                                    .clusters = {{0, 1}, {3}},
                                    .clusterOutputs = {24576, 8192}};

  /// All that a decoder asks.
  bool read(const host::Object& resource) {
    // A resource that cannot be attached ends the reading early. That is a valid outcome for a
    // damaged one.
    if (!employ(resource)) return false;
    classifier->setLabelFilter(ctx, filter.as<LabelFilterResource>());
    // A lone box with a guide, typed text, an optional break and a second box, so that both the
    // rules for single characters and those between neighbours are used.
    const bool isRead = guide(100, 50) && enter("O") && run() && type("a a") && close(3) && drawBox() && run();
    for (i32 position = 0; isRead && position < classifier->getPositionCount(ctx); position++) {
      for (const Label label : rankingAt(position)) {
        const LabelClass found = classOfLabel(classifier->getLabelClasses(ctx), label, 0);
        const InkStep step = {.position = position, .shape = found.shape, .category = LabelCategory(found.category)};
        // The answers are thrown away. What counts is that asking for every ranked label ends
        // properly whatever the resource holds.
        costOf(label, position), probabilityOf(label, position), confidenceOf(label, position);
        ask(&CharacterRecognizer::addBoundaryCost, step), ask(&CharacterRecognizer::addContextCost, step);
      }
    }
    // Lets go of the resource before the caller changes or destroys it.
    dismiss();
    return isRead;
  }

  host::Object filter = engine.create(LabelFilterResource::typeId);
};

TEST_F(MixedTrouble, SurvivesDamagedResources) {
  const auto sweep = [&](host::Object resource) {
    // The undamaged resource has to work first, or the damaged ones would fail at once and test
    // little.
    ASSERT_TRUE(read(resource));
    // The result of reading is ignored, as a changed resource may be either refused or read.
    sweepStoredForm(engine, resource, [&](host::Object& loaded) { read(loaded); });
  };
  host::Object alphabetic = full.make<ClassifierResource513>(engine),
               ideographic = full.make<ClassifierResource516>(engine);
  // Bounds and calibration are not part of the model, so they are added by hand to be covered by
  // the sweep too.
  FeatureBoundsTable& bounds = ideographic.as<FeatureResource>()->shapeFeatureBounds;
  bounds.present = 1;
  ASSERT_TRUE(bounds.low.assign(ctx, 17, -900) && bounds.high.assign(ctx, 17, 900) &&
              alphabetic.as<ClassifierResource513>()->calibration.create(ctx, 5, 2) &&
              ideographic.as<ClassifierResource516>()->calibration.create(ctx, 5, 2));
  sweep(std::move(alphabetic));
  sweep(std::move(ideographic));
}

TEST_F(MixedTrouble, FailsCleanlyWithoutMemory) {
  const DrawnStroke stroke = {{0, 0}, {49, 99}};
  host::Object alphabetic = full.make<ClassifierResource513>(engine),
               ideographic = full.make<ClassifierResource516>(engine);
  // Examples are added here, so that running out of memory is also tried while ink is compared
  // with them.
  teach<FeatureStageA>(*alphabetic.as<FeatureResource>(), stroke, {{"a", 1}});
  teach<FeatureStageB>(*ideographic.as<FeatureResource>(), stroke, {{"a", 1}});
  // Pointers, because a list of the objects themselves would have to copy them.
  for (const host::Object* resource : {&alphabetic, &ideographic}) {
    // The reading must report failure through its result when an allocation fails, so it is handed
    // on unchanged.
    forEachFailingAllocation(engine, [&] { return read(*resource); });
  }
}

}  // namespace
}  // namespace tavorine
