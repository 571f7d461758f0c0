/*
 * Types text into a classifier and checks the positions, labels, costs, input ranges and progress
 * it gives back. The fixture holds one engine, one pipeline and one classifier; type() hands over
 * text, step() turns it into counted positions, and read() prints those. Costs can be asked as
 * soon as text is typed, without a step. Blanks take no position of their own but lie at the
 * boundary before the next character. Labels belong to the bound resource, which the classifier
 * makes itself when none is attached, so their numbers depend on what was typed or learnt before.
 */
#include "classifiers/typed_text_classifier.h"

#include <gtest/gtest.h>

#include "core/labels/text_services.h"
#include "support/scripted_recognizer.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

class TypedTextClassifierTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(pipeline.init(ctx));
    classifier = create<TypedTextClassifier>(ctx);
    ASSERT_TRUE(classifier);
    // GoesInSteps changes the stepping setting of this pipeline and then calls configureStepping,
    // so the two must be joined before a test body runs.
    pipeline->attachPipelineRecognizer(classifier.get());
  }

  bool type(std::string_view text) { return classifier->addTypedText(ctx, text.data(), u32(text.size())); }
  // The limit is the highest total of positions to reach, not a number to add, and -1 sets none.
  // The result tells whether all typed text has been read; a failing call is reported here
  // instead.
  bool step(i32 limit = -1) {
    u8 done;
    EXPECT_TRUE(classifier->classifyInk(ctx, limit, 0, &done));
    return done;
  }

  /// What is read at each position, with the blanks before it.
  std::string read() {
    std::string text;
    const i32 count = classifier->getPositionCount(ctx);
    for (i32 position = 0; position < count; position++) {
      Label blanks[256];
      // The labels are packed against the end of the buffer and the call returns the index of the
      // first one, so three blanks come back as 253. An index of 256 means no blanks, and the loop
      // is skipped.
      for (i32 i = classifier->writeSegmentLabels(ctx, blanks, 256, position - 1, 0, 0, position, 0, 0, {}); i < 256;) {
        text += blanks[i] == LabelSpace ? ' ' : blanks[i] == LabelLineBreak ? '/' : '_';
        i++;
      }
      OwnedText letter(ctx);
      const Label label = classifier->getRankedLabel(ctx, position, 0, 0);
      // A position whose label has no text is shown as "none", which keeps it apart from a label
      // with an empty text.
      const bool hasText = classifier->boundResource()->labelSet->textOfLabel(ctx, label, letter);
      text += "[" + (hasText ? std::string(std::string_view(letter)) : "none") + "]";
    }
    return text;
  }

  Label labelOf(std::string_view text) { return labelOfUtf8(ctx, *classifier->boundResource()->labelSet, text); }
  // Calls one of the classifier's path checks on a step that comes from the position just before,
  // and returns what it added to a sum of 0. Each lookup also checks that the call returns false
  // exactly when the sum reaches CostImpossible, so the two answers cannot drift apart.
  Cost cost(bool (TypedTextClassifier::*ask)(Context&, PathStep*), i32 position, StepKind kind, Label label = 0,
            u32 row = 0, u32 column = 0) {
    Cost sum = 0;
    PathStep step{};
    step.position = position;
    step.previousPosition = step.previousStartPosition = position - 1;
    step.kind = kind;
    step.label = label;
    step.row = row;
    step.column = column;
    step.cost = &sum;
    step.bound = CostImpossible;
    const bool isPossible = (classifier.get()->*ask)(ctx, &step);
    EXPECT_EQ(isPossible, sum < CostImpossible);
    return sum;
  }
  Cost joinCost(i32 position, StepKind kind) { return cost(&TypedTextClassifier::checkBoundary, position, kind); }
  Cost labelCost(i32 position, Label label) {
    return cost(&TypedTextClassifier::checkSegmentLabel, position, StepKind::Join, label);
  }

  // The order of the members matters: ctx refers into the engine, and the pipeline and classifier
  // are made with ctx. They are destroyed in reverse, so the engine goes last.
  TestEngine engine{describe<ResourceBase>(KindAbstract, 4),
                    describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                    describe<ScriptedResource>(KindConcrete, TypeId::ClassifierResource),
                    describe<PunctuationResource>(KindConcrete, TypeId::ClassifierResource),
                    describe<LabelFilterResource>(KindConcrete, TypeId::ResourceBase),
                    describe<TypedTextClassifier>(KindConcrete, 3)};
  Context& ctx = engine.ctx;
  LightPart<RecognitionPipeline> pipeline;
  Owned<TypedTextClassifier> classifier;
};

constexpr auto Join = StepKind::Join, LineBreak = StepKind::LineBreak, Space = StepKind::Space,
               NoBreakSpace = StepKind::NoBreakSpace;

TEST_F(TypedTextClassifierTest, CutsTextIntoCharacters) {
  // In the expected text a space is a space, '/' a line break and '_' a no-break space. "\r\n"
  // makes one line break, but a lone "\r" is a character of its own. A combining accent stays with
  // its letter, and a stray byte such as \xC3 is still one position. Blanks after the last
  // character belong to no position, so " \n" prints nothing. Of 300 blanks read() shows 256, as
  // many as its buffer holds.
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {" \n", ""},
      {"a b", "[a] [b]"},
      {"\n a  \u00A0b", "/ [a]  _[b]"},
      {"e\u0301\u00A0\u00A0x", "[e\u0301]__[x]"},
      {"a\r\nb\rc", "[a]/[b][\r][c]"},
      {"\u1112\u1161\u11AB\uAE00", "[\u1112\u1161\u11AB][\uAE00]"},
      {"\u0915\u094D\u0937\u0924", "[\u0915\u094D\u0937][\u0924]"},
      {"\u0644\u0627\u0628\u0651", "[\u0644\u0627][\u0628][\u0651]"},
      {"\xC3(", "[\xC3][(]"},
      {"a" + std::string(300, ' ') + "b", "[a]" + std::string(256, ' ') + "[b]"},
  };
  // Without stepping, one call must read a whole text, which the loop relies on when it expects
  // the first step() to be done.
  classifier->setRecognizerFlags(ctx, NoStepping);
  for (const auto& [text, expected] : cases) {
    ASSERT_TRUE(type(text));
    EXPECT_TRUE(step());
    EXPECT_EQ(read(), expected);
    // The length modulo 2 passes both 0 and 1 over the cases, and either must leave no positions
    // behind for the next text.
    EXPECT_TRUE(classifier->resetClassifierInput(ctx, text.size() % 2));
    EXPECT_EQ(classifier->getPositionCount(ctx), 0);
  }
}

TEST_F(TypedTextClassifierTest, TellsWhatPartsWords) {
  // The positions are a0 b1 c2 d3 e4 .5 f6. Position 7 is the end of the text, after the trailing
  // space, where joining is impossible.
  ASSERT_TRUE(type("ab c\nd\u00A0e.f "));
  const Cost no = CostImpossible;
  // A stronger gap also allows the weaker ones: the line break before position 3 can be taken as a
  // space or no-break space for nothing, while the no-break space before position 4 allows neither
  // of the others. Reading over a gap as a join costs CostCap, which is dear but still possible.
  const struct {
    i32 position;
    Cost join, lineBreak, space, noBreakSpace;
  } cases[] = {
      {0, 0, no, no, no},      {1, 0, no, no, no}, {2, CostCap, no, 0, 0}, {3, CostCap, 0, 0, 0},
      {4, CostCap, no, no, 0}, {5, 0, no, no, no}, {7, no, 0, 0, 0},
  };
  for (const auto& [position, join, lineBreak, space, noBreakSpace] : cases) {
    SCOPED_TRACE(position);
    EXPECT_EQ(joinCost(position, Join), join);
    EXPECT_EQ(joinCost(position, LineBreak), lineBreak);
    EXPECT_EQ(joinCost(position, Space), space);
    EXPECT_EQ(joinCost(position, NoBreakSpace), noBreakSpace);
  }

  const auto wordCost = [this](i32 position, u32 row, u32 column) {
    return cost(&TypedTextClassifier::addBoundaryCost, position, Space, 0, row, column);
  };
  // Within a word, by the category before and after: free, at the cap, or never.
  const std::string_view unparted[] = {"x1000x", "00000x", "11010x", "01000x", "11011x", "00000x"};
  // Position 1 lies between "a" and "b", where nothing was typed, so the cost of a space there
  // comes from the categories alone. Row 0 with column 1 is '1' and gives CostCap; row 1 with
  // column 0 is '0' and is free; column 5 is impossible in each row.
  for (u32 row = 0; row < 6; row++) {
    for (u32 column = 0; column < 6; column++) {
      const char found = unparted[row][column];
      EXPECT_EQ(wordCost(1, row, column), found == 'x' ? no : found == '1' ? CostCap : 0) << row << column;
    }
  }
  EXPECT_EQ(wordCost(2, 0, 0), 0);
  EXPECT_LT(wordCost(4, 0, 0), CostCap) << "a no-break space is better kept than read over";
  EXPECT_EQ(wordCost(2, 0, 6), no) << "no such category";
  EXPECT_EQ(wordCost(2, 0xFFFFFFFF, 0), no);
}

TEST_F(TypedTextClassifierTest, IsReadOnlyAsItself) {
  host::Object resource = engine.create(PunctuationResource::typeId);
  auto* punctuation = resource.as<PunctuationResource>();
  // U+FE91 is U+0628 at the beginning of a word.
  for (std::string_view text : {"'", "\uFE91"}) {
    punctuation->labelSet->addSymbol(ctx, wholeTextCursor(utf8Text(ctx, text)));
  }
  ASSERT_TRUE(classifier->attachClassifierResource(ctx, punctuation));
  ASSERT_TRUE(type("a'\u0628"));
  ASSERT_TRUE(classifier->prepareRecognition(ctx));
  // The two symbols added above and the two new ones in the text, "a" and U+0628, make four of the
  // seven labels. The typed apostrophe is already there and adds none.
  const u32 count = punctuation->labelSet->labelCount(ctx);
  EXPECT_EQ(count, 7u);
  const Label apostrophe = labelOf("'"), beh = labelOf("\u0628"), initialBeh = labelOf("\uFE91");
  // The loop runs past the set on purpose. Labels count + 1 and count + 2 are allowed although the
  // set does not hold them, while count and count + 3 are refused.
  for (u32 label = 0; label <= count + 3; label++) {
    // Position 1 can be read by two labels, the apostrophe of the set and count + 1. Position 2
    // takes the typed letter as well as its initial form.
    const bool fits[] = {label == labelOf("a"), label == apostrophe || label == count + 1,
                         label == beh || label == initialBeh};
    for (i32 position = 0; position < 3; position++) {
      EXPECT_EQ(labelCost(position, Label(label)), fits[position] ? 0 : CostImpossible) << position << " " << label;
      EXPECT_EQ(classifier->getLabelProbability(ctx, position, 0, Label(label)), fits[position]);
    }
    EXPECT_EQ(classifier->isLabelAllowed(ctx, Label(label)), label < count || label == count + 1 || label == count + 2);
  }
  EXPECT_EQ(labelCost(0, LabelNone), CostImpossible);

  host::Object filter = engine.create(LabelFilterResource::typeId);
  // Unmarking the character must shut out both labels that read as it, also the one outside the
  // set, and leave other letters alone.
  ASSERT_TRUE(filter.as<LabelFilterResource>()->unmarkMatching(ctx, {.mask = 0xFFFF, .value = '\''}));
  ASSERT_TRUE(classifier->setLabelFilter(ctx, filter.as<LabelFilterResource>()));
  EXPECT_EQ(labelCost(1, apostrophe), CostImpossible);
  EXPECT_EQ(labelCost(1, Label(count + 1)), CostImpossible);
  EXPECT_EQ(labelCost(0, labelOf("a")), 0);
  // Another one adds to the symbols of the same resource.
  const Owned<TypedTextClassifier> other = create<TypedTextClassifier>(ctx);
  // The ten digits were not in the set when the filter was attached, so an answer stored at that
  // time could not cover them.
  ASSERT_TRUE(other->attachClassifierResource(ctx, punctuation) && other->addTypedText(ctx, "xyz 0123456789", 14));
  EXPECT_TRUE(classifier->isLabelAllowed(ctx, labelOf("9"))) << "the filter is asked about new labels";

  // Detaching with null succeeds but leaves nothing bound, so no label is allowed and preparing
  // fails until a resource is attached.
  EXPECT_TRUE(classifier->attachClassifierResource(ctx, nullptr));
  EXPECT_FALSE(classifier->isLabelAllowed(ctx, 0));
  EXPECT_FALSE(classifier->prepareRecognition(ctx));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
}

TEST_F(TypedTextClassifierTest, GoesInSteps) {
  ASSERT_TRUE(type(std::string(45, 'x')));
  classifier->configureStepping(ctx);
  EXPECT_EQ(classifier->getProgressScale(ctx), 3);
  // 45 characters take three steps, and progress goes up by one with each, reaching the scale of 3
  // exactly when the step reports done.
  for (i32 done = 1; done <= 3; done++) {
    EXPECT_EQ(step(), done == 3);
    EXPECT_EQ(classifier->getProgress(ctx), done);
  }
  ASSERT_TRUE(type("yyy"));
  // There are now 48 characters, so a limit of 47 leaves one unread and the step is not done. A
  // later limit of 5 is below what is already read and takes nothing back.
  EXPECT_FALSE(step(47));
  EXPECT_EQ(classifier->getPositionCount(ctx), 47);
  EXPECT_FALSE(step(5)) << "what was there stays";
  EXPECT_EQ(classifier->getPositionCount(ctx), 47);

  // A setting of the host's user, whatever it is, comes to an end.
  for (i32 setting : {0, -7, 1, 0x7FFFFFFF}) {
    ASSERT_TRUE(classifier->resetClassifierInput(ctx, 1));
    ASSERT_TRUE(type("ab"));
    pipeline->steppingSetting[StepSettleLag] = setting;
    classifier->configureStepping(ctx);
    // Two characters need two steps at most, whichever setting is used; the second call is made
    // only if the first was not done.
    EXPECT_EQ(step() || step(), true);
    EXPECT_EQ(classifier->getPositionCount(ctx), 2);
    EXPECT_EQ(classifier->getProgress(ctx), classifier->getProgressScale(ctx));
  }
}

TEST_F(TypedTextClassifierTest, NamesItsInput) {
  const auto rangeOf = [this](i32 first, i32 last) {
    ResultItem item;
    CallerItemBuffer buffer{&item, 1};
    classifier->getInputRange(ctx, first, last, 0, &buffer);
    EXPECT_EQ(buffer.count, 1u);
    return item;
  };
  ResultItem whole;
  CallerItemBuffer buffer{&whole, 1};
  classifier->getFullInputRange(ctx, &buffer);
  EXPECT_EQ(whole.start, (SourcePosition{})) << "there is none";

  ASSERT_TRUE(type("a b") && type(" ") && type("cd"));
  classifier->getFullInputRange(ctx, &buffer);
  EXPECT_EQ(whole.start, (SourcePosition{})) << "nothing is read yet";
  step();
  classifier->getFullInputRange(ctx, &buffer);
  EXPECT_EQ(whole.start, (SourcePosition{0, 0, 1}));
  EXPECT_EQ(whole.end, (SourcePosition{0, 1, 2}));
  EXPECT_EQ(rangeOf(2, 5).start, (SourcePosition{0, 0, 3}));
  // A last position before the first asks for the gap in front of the first, so (2, 1) is the
  // space between "b" and "c". It ends where the range of "c" starts.
  EXPECT_EQ(rangeOf(2, 1).start, (SourcePosition{0, 0, 1})) << "the space";
  EXPECT_EQ(rangeOf(2, 1).end, (SourcePosition{0, 0, 3}));
  // The count tells how many items there are, not how many were written, so a caller without
  // storage can learn the size it needs.
  CallerItemBuffer noRoom{};
  classifier->getInputRange(ctx, 0, 1, 0, &noRoom);
  EXPECT_EQ(noRoom.count, 1u);
}

TEST_F(TypedTextClassifierTest, ReadsWithAnInkResource) {
  // This resource knows only "a" and "b". The typed "?" has no label in it and turns into a blank,
  // which is why a space parts the last two letters.
  host::Object resource = makeScriptedResource(engine, {"a", "b"});
  ASSERT_TRUE(classifier->attachClassifierResource(ctx, resource.as<ClassifierResource>()));
  ASSERT_TRUE(type("a  b\na?") && type("b") && classifier->prepareRecognition(ctx) && step());
  EXPECT_EQ(read(), "[a]  [b]/[a] [b]") << "it has no blanks, and does not learn";
  EXPECT_EQ(joinCost(2, LineBreak), 0);
  EXPECT_EQ(labelCost(2, 0), 0);

  // From here on an unknown character keeps its position instead of becoming a blank. No label
  // fits it, so a path through position 3 is impossible.
  classifier->readAllOrNothing();
  // A reset with 1 keeps an attached resource and its labels, unlike the classifier's own, which
  // forgets its symbols in HasAResourceOfItsOwn.
  ASSERT_TRUE(classifier->resetClassifierInput(ctx, 1) && type("a  b\na?") && step());
  EXPECT_EQ(read(), "[a]  [b]/[a][none]");
  for (Label label : {0, 1, 2, 3, 4, 5, 0xFFFF}) EXPECT_EQ(labelCost(3, label), CostImpossible);

  resource.as<ClassifierResource>()->labelSet.reset();
  EXPECT_FALSE(type("a"));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
}

TEST_F(TypedTextClassifierTest, HasAResourceOfItsOwn) {
  ASSERT_TRUE(type("a"));
  { const Used<ClassifierResource> markOfAResult(ctx, classifier->boundResource()); }
  EXPECT_EQ(engine.liveObjects(PunctuationResource::typeId), 1u);
  ASSERT_TRUE(classifier->prepareRecognition(ctx));

  const host::Object others = makeAlphabet(engine, {"b", "", "a"});
  // Only "b" is new here: the empty text and the known "a" add no label. "b" gets 4, the last of
  // five.
  EXPECT_TRUE(classifier->learnSymbols(ctx, *others.as<HostAlphabet>()));
  EXPECT_EQ(classifier->boundResource()->labelSet->labelCount(ctx), 5u);
  EXPECT_EQ(labelOf("b"), 4);
  EXPECT_TRUE(classifier->resetClassifierInput(ctx, 1));
  EXPECT_EQ(labelOf("a"), LabelNone);
}

TEST_F(TypedTextClassifierTest, TakesAWholeTextOrNothing) {
  // When the second text cannot be added, the first must stay whole: one position for "a", or four
  // with "bcd" after it. The result of classifyInk is not checked, since its own allocations may
  // be the ones that fail.
  forEachFailingAllocation(engine, [&] {
    const Owned<TypedTextClassifier> made = create<TypedTextClassifier>(ctx);
    if (!made || !made->addTypedText(ctx, "a ", 2)) return false;
    const bool added = made->addTypedText(ctx, "\nbcd", 4);
    u8 done;
    made->classifyInk(ctx, -1, 0, &done);
    EXPECT_EQ(made->getPositionCount(ctx), added ? 4 : 1);
    return added && made->prepareRecognition(ctx) && made->resetClassifierInput(ctx, 0);
  });
  EXPECT_FALSE(classifier->addTypedText(ctx, nullptr, 5));
  EXPECT_EQ(engine.lastError(), ErrorBadBuffer);
  // A null pointer is refused only when a length comes with it; an empty text needs no buffer.
  EXPECT_TRUE(classifier->addTypedText(ctx, nullptr, 0));
}

}  // namespace
}  // namespace tavorine
