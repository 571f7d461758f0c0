// How the classifier takes up ink, and what it tells a decoder about going from segment to segment.
#include "classifiers/alphabetic_ink_fixture.h"

namespace tavorine {
namespace {

// Feeds simple strokes to the classifier and checks the labels, probabilities and costs it answers
// with, as well as the ranges it reports to its decoder. The usual order is to write ink, prepare,
// step until everything is read and then ask; a changed setting, flag or resource is followed by
// another preparation. A listener stands in as the pipeline's consumer, so the tests drive the
// classifier directly and no decoding takes part. Expected costs are worked out by hand from box
// sizes, which is why the coordinates in the tests must not be changed on their own.
struct AlphabeticInkSteps : AlphabeticInk {
  AlphabeticInkSteps() {
    resource.maskedFeatureSet = 0;  // so that no segment is given up
    // The reader has already attached its plain decoder at this point; attaching the listener
    // afterwards directs the reports to it. The listener is declared before the reader and so
    // outlives it.
    reader.pipeline->attachPipelineConsumer(&listener);
  }

  /// Strokes from one corner of a box to the other.
  void write(std::initializer_list<Box> boxes) {
    for (const Box& box : boxes) EXPECT_TRUE(reader.write(DrawnStroke{{box.minX, box.minY}, {box.maxX, box.maxY}}));
  }
  void prepare() {
    reader.classifier->configureStepping(ctx);
    EXPECT_TRUE(reader.classifier->prepareRecognition(ctx));
  }
  /// -1 when it fails, else whether everything is read.
  i32 step(i32 limit = -1, i32 offset = 0) {
    // The 7 is neither of the two expected answers, so a successful call that leaves `done` unset
    // does not pass for 0 or 1.
    u8 done = 7;
    return reader.classifier->classifyInk(ctx, limit, offset, &done) ? done : -1;
  }
  i32 positionCount() { return reader.classifier->getPositionCount(ctx); }

  Listener listener;
  InkReader reader{engine, model};
  AlphabeticInkClassifier& classifier = *reader.classifier;
};

// ---- steps ----

TEST_F(AlphabeticInkSteps, TakesUpInkStepByStep) {
  prepare();
  EXPECT_TRUE(step() == 1 && classifier.getProgressScale(ctx) == 0) << "no ink yet";
  for (u32 i = 0; i < 45; i++) write({{f32(i) * 100, 0, f32(i) * 100, 90}});
  EXPECT_EQ(classifier.getProgressScale(ctx), 3);
  // Drops what was reported during preparation and the step without ink, so that the list below
  // starts with the first real step.
  listener.ranges.clear();
  // The limit of 5 ends this step early. Steps without a limit take 20 strokes here: 5, then 25,
  // then 45, which also fits a progress scale of 3 for 45 strokes.
  EXPECT_TRUE(step(5, 10) == 0 && positionCount() == 5 && classifier.getProgress(ctx) == 1);
  EXPECT_TRUE(step(3, 10) == 0 && positionCount() == 5) << "never falls";
  EXPECT_TRUE(step() == 0 && positionCount() == 25);
  EXPECT_TRUE(step() == 1 && positionCount() == 45 && classifier.getProgress(ctx) == 3);
  // The first two numbers are the position count before and after the step, both moved by the
  // offset: 0 + 10 and 5 + 10 for the first call. The second call adds nothing and so reports 15
  // twice.
  const std::vector<std::array<i32, 3>> told = {{10, 15, 15}, {15, 15, 15}, {5, 25, 25}, {25, 45, 45}};
  EXPECT_EQ(listener.ranges, told);

  // Costs of older positions are gone, the best labels stay.
  EXPECT_TRUE(reader.costOf({.position = 45}, &AlphabeticInkClassifier::checkSegmentLabel) == CostImpossible);
  // The last step read positions 25 to 44, and probabilities are held for these. Position 24
  // belongs to the step before: its sum is 0, yet its ranked label can still be asked for.
  for (const auto& [position, isHeld] : {std::pair(24, false), {25, true}, {44, true}}) {
    f32 sum = 0;
    for (Label label = 0; label < letters.size(); label++) {
      sum += classifier.getLabelProbability(ctx, position, 0, label);
    }
    EXPECT_NEAR(sum, isHeld ? 1 : 0, 0.02f);
    EXPECT_NE(classifier.getRankedLabel(ctx, position, 0, 0), LabelNone);
  }

  // Other settings need other tables: all ink is read again.
  reader.pipeline->steppingSetting[StepSegmentSpan] = 2;
  prepare();
  EXPECT_TRUE(step() == 0 && positionCount() == 20 && classifier.getSpanCount(ctx, 10) == 2);
  // Without stepping, the 45 strokes that took several calls above are read in a single one, and
  // the progress scale drops to 1.
  classifier.setRecognizerFlags(ctx, NoStepping);
  prepare();
  EXPECT_TRUE(step() == 1 && positionCount() == 45 && classifier.getProgressScale(ctx) == 1);
  EXPECT_TRUE(classifier.resetClassifierInput(ctx, 0) && positionCount() == 0 && step() == 1);
}

TEST_F(AlphabeticInkSteps, GivesUpSegmentsWithTooManyStrokes) {
  // The allowed span exceeds the 20 strokes written, so it is not this setting that limits the
  // segments.
  reader.pipeline->steppingSetting[StepSegmentSpan] = 30;
  for (u32 i = 0; i < 20; i++) write({{f32(i) * 10, 0, f32(i) * 10 + 40, 90}});
  prepare();
  EXPECT_EQ(step(), 1);
  // Spans count from 0: index `most - 1` is a segment of `most` strokes and still gets a label,
  // while index `most` has one stroke more and gets none.
  const i32 most = resource.featureSizeA / 2;
  EXPECT_NE(classifier.getRankedLabel(ctx, 19, most - 1, 0), LabelNone);
  EXPECT_EQ(classifier.getRankedLabel(ctx, 19, most, 0), LabelNone) << "the features have no place for more";
}

TEST_F(AlphabeticInkSteps, RefusesWhatItCannotUse) {
  EXPECT_FALSE(classifier.attachClassifierResource(ctx, nullptr) && classifier.prepareRecognition(ctx));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  EXPECT_TRUE(step() == -1 && !classifier.getLabelClasses(ctx) && !classifier.isLabelAllowed(ctx, 0));
  // One missing network is enough to make preparation fail, until the flag below excludes its
  // group.
  resource.networksA[2].reset();
  EXPECT_TRUE(classifier.attachClassifierResource(ctx, &resource) && !classifier.prepareRecognition(ctx));
  classifier.setRecognizerFlags(ctx, NoClassifierGroupA);
  EXPECT_TRUE(classifier.prepareRecognition(ctx)) << "does not need it";

  const auto [tag, inputs, hidden, units, members, outputs] = resource.networksA[0]->shape();
  // Takes over the layer sizes of the present network and lowers the tag by 4, so the replacement
  // differs in kind, not in shape.
  const WeightMatrixSet::Parameters old = {u16(tag - 4), 0, 10, inputs, hidden, units, members, outputs};
  resource.networksA[0] = create<WeightMatrixSet>(ctx, old);
  // Leaving out both groups does not help, because this network is still needed. With stroke
  // features off instead, preparation succeeds.
  classifier.setRecognizerFlags(ctx, NoClassifierGroupA | NoClassifierGroupB);
  EXPECT_TRUE(!classifier.prepareRecognition(ctx) && engine.lastError() == ErrorNotReady);
  classifier.setRecognizerFlags(ctx, NoClassifierGroupA | NoStrokeFeatures);
  EXPECT_TRUE(classifier.prepareRecognition(ctx)) << "only pictures have changed since";
}

// ---- labels ----

TEST_F(AlphabeticInkSteps, ReadsOnlyUsableLabels) {
  const Label o = 4, x = 9, count = Label(letters.size() + 1);
  ASSERT_TRUE(letters[o] == "o" && letters[x] == "x");
  const auto best = [&] {
    // Each call starts from empty ink and prepares again, so changes to the listener's mask or the
    // filter made in between are taken up. The answer is the top label for the first stroke alone.
    EXPECT_TRUE(classifier.resetClassifierInput(ctx, 1) && reader.write(drawnText("o")));
    prepare();
    EXPECT_EQ(step(), 1);
    return classifier.getRankedLabel(ctx, 0, 0, 0);
  };
  EXPECT_EQ(best(), o);
  // `count` is 13, one more than there are letters: 0 and 12 are allowed, 13 is not, 14 and 15 are
  // again, and 16 is past the end. Writing `count + 0` turns the label into an int, since the
  // pairs in the list must share one type.
  for (const auto& [label, isAllowed] : {std::pair(0, true),
                                         {count - 1, true},
                                         {count + 0, false},
                                         {count + 1, true},
                                         {count + 2, true},
                                         {count + 3, false}}) {
    EXPECT_EQ(classifier.isLabelAllowed(ctx, Label(label)), isAllowed) << label;
  }
  // The mask leaves a single label, so "x" wins although an "o" was drawn, and the second rank
  // stays empty.
  listener.useful = {x};
  EXPECT_EQ(best(), x);
  EXPECT_EQ(classifier.getRankedLabel(ctx, 0, 0, 1), LabelNone);
  listener.useful.clear();

  host::Object filter = engine.create(LabelFilterResource::typeId);
  auto& rules = *filter.as<LabelFilterResource>();
  EXPECT_TRUE(rules.markMatching(ctx, {0xFFFF, 'x'}) && classifier.setLabelFilter(ctx, &rules));
  // Edits the filter while the classifier already has it; the next preparation must go by the
  // edited rules.
  EXPECT_TRUE(rules.unmarkAll(ctx) && rules.markMatching(ctx, {0xFFFF, 'x'}));
  EXPECT_EQ(best(), x);
  EXPECT_TRUE(classifier.isLabelAllowed(ctx, x) && !classifier.isLabelAllowed(ctx, o));
  EXPECT_FALSE(classifier.isLabelAllowed(ctx, count + 1)) << "the alphabet has no apostrophe";
  // This adds to the marks, so "x" and "o" are both allowed now and the drawn shape decides again.
  EXPECT_TRUE(rules.markMatching(ctx, {0xFFFF, 'o'}));
  EXPECT_EQ(best(), o) << "the filter was edited";

  host::Object another = engine.create(LabelFilterResource::typeId);
  auto& fewer = *another.as<LabelFilterResource>();
  EXPECT_TRUE(fewer.markMatching(ctx, {0xFFFF, 'x'}) && fewer.unmarkAll(ctx) && fewer.markMatching(ctx, {0xFFFF, 'x'}));
  // The second "o" is added without a reset and becomes position 1. Only the new filter lets "x"
  // through, so this answer shows that the filter is taken up by the step itself.
  EXPECT_TRUE(classifier.setLabelFilter(ctx, &fewer) && reader.write(drawnText("o")) && step() == 1);
  EXPECT_EQ(classifier.getRankedLabel(ctx, 1, 0, 0), x) << "without another preparation";
  // The filters are locals and end before the fixture's classifier, so the classifier is made to
  // let go of them first.
  classifier.setLabelFilter(ctx, nullptr);
}

TEST_F(AlphabeticInkSteps, ComparesASingleCharacterWithItsGuide) {
  const auto costOn = [&](f32 baseline, f32 height) {
    EXPECT_TRUE(classifier.resetClassifierInput(ctx, 0));
    // A height of 0 stands for no guide: the check is then met without calling `setGuideByKind`.
    EXPECT_TRUE(height == 0 || classifier.setGuideByKind(ctx, 1, baseline, 0, height));
    EXPECT_TRUE(reader.write(drawnText("o", 0, 300, 100)));
    prepare();
    EXPECT_EQ(step(), 1);
    classifier.selectSegment(ctx, 0, 0, 0, nullptr);
    return reader.costOf({.position = 0, .label = 4}, &AlphabeticInkClassifier::checkSegmentLabel);
  };
  // The cost without a guide holds the classifier's score for the letter; subtracting it leaves
  // the guide's share. With a line of 50 for a letter of 100, in 64ths of the line, the height is
  // 64 too much and the centre 32 off, and height weighs three times: (192 + 32) * 128 = 28672.
  const Cost plain = costOn(0, 0);
  EXPECT_EQ(costOn(300, 100) - plain, 0);
  // Twice as high as the line, and its centre half a line too high.
  EXPECT_EQ(costOn(300, 50) - plain, (3 * 64 + 32) * 128);
  EXPECT_EQ(costOn(300, -50) - plain, 0) << "no line is that high";
}

struct AlphabeticInkLabels : AlphabeticInkSteps {
  ClassifierResource514& use(const std::vector<std::string>& labels) {
    // The classifier lets go of the old resource before `model` is replaced. The fixture's own
    // `resource` is a reference and stays bound to the first model, so tests must work with the
    // one returned here.
    EXPECT_TRUE(classifier.attachClassifierResource(ctx, nullptr));
    model = makeSmallInkModel(engine, labels);
    auto& resource = *model.as<ClassifierResource514>();
    resource.maskedFeatureSet = 0;
    EXPECT_TRUE(classifier.attachClassifierResource(ctx, &resource));
    return resource;
  }
  std::vector<f32> probabilitiesFor(const DrawnInk& ink) {
    EXPECT_TRUE(classifier.resetClassifierInput(ctx, 1) && reader.write(ink));
    prepare();
    EXPECT_EQ(step(), 1);
    std::vector<f32> found;
    // Reads four labels of the first stroke, so the model needs at least four labels and the ink
    // should be a single stroke.
    for (Label label = 0; label < 4; label++) found.push_back(classifier.getLabelProbability(ctx, 0, 0, label));
    return found;
  }
};

TEST_F(AlphabeticInkLabels, TellsBarsByTheirDirection) {
  // The networks know a bar and a letter.
  ClassifierResource514& barred = use({"-", "o", "\U000F0002", "\U000F0003"});
  barred.labelSet->dashClass = 0;
  // The networks score just the first two labels. The last two get their probability from the
  // bar's score and the direction of the stroke, which is how label 3 can come out above label 0.
  barred.outputCount = 2;
  DrawnInk bar = drawnText("-");
  std::vector<f32> found = probabilitiesFor(bar);
  EXPECT_TRUE(found[3] > found[0] && found[0] > 0.4f && found[2] == 0);
  // The same bar drawn the other way must favour label 2 instead, and must do so with several of
  // the inputs to the score switched off.
  std::ranges::reverse(bar[0]);
  classifier.setRecognizerFlags(ctx, NoPointFeatures | NoClassifierGroupA | NoClassifierGroupB);
  found = probabilitiesFor(bar);
  EXPECT_TRUE(found[2] > found[0] && found[0] > 0.4f && found[3] == 0);
}

TEST_F(AlphabeticInkLabels, SharesScoresWithinAGroup) {
  ClassifierResource514& grouped = use({"o", "x", "v", "l"});
  EXPECT_LT(probabilitiesFor(drawnText("o"))[1], 0.1f);
  // Group g holds the members from offsets[g] up to, but not including, offsets[g + 1]. One group
  // thus takes two offsets, and here it joins labels 0 and 1.
  const u16 offsets[] = {0, 2};
  const Label members[] = {0, 1};
  EXPECT_TRUE(grouped.groupOffsets.assign(ctx, offsets) && grouped.groupMembers.assign(ctx, members));
  // "x" gains from sharing with "o", from under 0.1 to over 0.2, yet stays behind the label that
  // was drawn; "v" is outside the group and gains nothing.
  const std::vector<f32> found = probabilitiesFor(drawnText("o"));
  EXPECT_TRUE(found[0] > found[1] && found[1] > 0.2f && found[2] < 0.1f);
}

TEST_F(AlphabeticInkLabels, ListensToStoredExamples) {
  ClassifierResource514& taught = use({"o", "x", "v", "l"});
  WideSequenceList ink;
  NetworkInputs inputs;
  Owned<FeatureStageA> stage = create<FeatureStageA>(ctx);
  u8 isMeasured;
  i16 example[FeatureStageA::FeatureCount];
  // Measures a "v" from the same fitted ink that the network inputs are made of, so that the
  // stored vector can match what the classifier measures later. Every call relies on the one
  // before, hence the single chain.
  ASSERT_TRUE(copyInk(ctx, drawnText("v"), ink) && inputs.init(ctx, taught, 0) &&
              inputs.readSegment(ctx, ink, 0, 1, StrokeExtent(ink.sequence(0))) &&
              stage->computeFeatures(ctx, &inputs.features().fittedInk(), &isMeasured));
  stage->copyFeatures(ctx, example);
  const KeyedObjectTable::Parameters parameters = {1, FeatureStageA::FeatureCount, 0};
  host::Object examples = engine.create(KeyedObjectTable::typeId, &parameters, sizeof parameters);
  EXPECT_TRUE(examples.as<KeyedObjectTable>()->addKeyVector(ctx, "v", reinterpret_cast<const u16*>(example)));
  taught.methods().setKeyedTable(ctx, &taught, examples.as<KeyedObjectTable>());
  const std::vector<f32> found = probabilitiesFor(drawnText("v"));
  EXPECT_TRUE(found[2] == 1 && found[0] == 0) << "only one label has an example";
  classifier.selectSegment(ctx, 0, 0, 0, nullptr);
  // A match with a stored example lowers the cost below 0, so it acts as a reward and not just as
  // the absence of a penalty.
  EXPECT_LT(reader.costOf({.position = 0, .label = 2}, &AlphabeticInkClassifier::checkSegmentLabel), 0);
}

// ---- from segment to segment ----

/// Boxes of 127 units make lines of 128 units, or 8192 64ths: a gap of 1 unit is one of 64 / 8192 line heights.
TEST_F(AlphabeticInkSteps, MeasuresGapsByTheLine) {
  // The smallest difference that counts: one 64th of a unit. The coordinates used here hold it
  // exactly as f32, so a gap one such step past a limit is really seen as past it.
  constexpr f32 Least = 1.0f / 64;
  const struct {
    f32 gap;
    StepKind kind;
    LabelCategory before, after;
    Cost cost;
  } cases[] = {
      {192, StepKind::Join, {}, {}, 0},
      {192 + Least, StepKind::Join, {}, {}, 10},
      {-32, StepKind::Join, {}, {}, 0},
      {-32 - Least, StepKind::Join, {}, {}, 4},
      {-255, StepKind::Join, {}, {}, CostImpossible},
      {192, StepKind::Space, {}, {}, 0},
      {192 - Least, StepKind::Space, {}, {}, 10},
      {64, StepKind::Space, LabelCategory::Plain, LabelCategory::Joiner, 0},
      {25, StepKind::Space, LabelCategory::Opening, LabelCategory::Plain, 380},
      {-255, StepKind::Space, {}, {}, 0},
      {0, StepKind::LineBreak, {}, {}, CostImpossible},
      {-255, StepKind::LineBreak, {}, {}, 0},
      {0, StepKind::Space, {}, LabelCategory::Gap, CostImpossible},
      {192 - Least, StepKind::Gap, {}, {}, 10},
  };
  reader.pipeline->flags |= RecognitionPipeline::AltPath;  // heights do not count
  const auto writeWithGap = [&](f32 gap) {
    EXPECT_TRUE(classifier.resetClassifierInput(ctx, 1));
    write({{0, 0, 127, 127}, {127 + gap, 0, 254 + gap, 127}});
    prepare();
    EXPECT_EQ(step(), 1);
  };
  // Costs grow by 10 for each 64th that a gap misses its limit, and by 4 for overlap beyond 32
  // units when joining. A space after an opening label needs 1638: a gap of 25 units is 1600, so
  // 38 are missing and the cost is 380. At -255 the second box lies wholly left of the first,
  // which rules out joining and suits a line break.
  for (const auto& [gap, kind, before, after, cost] : cases) {
    writeWithGap(gap);
    EXPECT_EQ(reader.boundaryCost({.kind = kind, .category = after, .previousCategory = before}), cost)
        << gap << ", " << i32(kind);
  }

  // What words need, by the category before and after: a wide gap, half a line, a narrow one, or no more than an
  // overlap.
  const std::map<char, Cost> gaps = {{'w', 12288}, {'h', 4096}, {'n', 1638}, {'o', -1638}};
  // Rows are the category before, columns the one after. The limits are 1.5, 0.5, 0.2 and -0.2 of
  // the 8192 in a line, the last two cut to whole numbers.
  const std::string_view leastGaps[] = {"wwnhnw", "nnnhnn", "wwnhnw", "hhhhhh", "wwnhnw", "oooooo"};
  // An overlap of 26 units is 1664, just past the 1638 that 'o' tolerates, so every pair has a
  // cost above 0: 260 for 'o' and (12288 + 1664) * 10 = 139520 for 'w'.
  writeWithGap(-26);
  for (u32 before = 0; before < 6; before++) {
    for (u32 after = 0; after < 6; after++) {
      EXPECT_EQ(
          reader.boundaryCost(
              {.kind = StepKind::Space, .category = LabelCategory(after), .previousCategory = LabelCategory(before)}),
          10 * (gaps.at(leastGaps[before][after]) + 26 * 64))
          << before << after;
    }
  }
  // With this flag a line break between boxes side by side costs nothing, whereas the table above
  // has it refused.
  classifier.setRecognizerFlags(ctx, NoClassPreselection);
  EXPECT_TRUE(reader.boundaryCost({.kind = StepKind::LineBreak}) == 0 && reader.contextCost({}) == 0);
}

TEST_F(AlphabeticInkSteps, BreaksWhereGroupsEnd) {
  write({{0, 0, 50, 90}});
  // Closes the group after the first stroke, so the next two form a group of their own.
  EXPECT_TRUE(classifier.closeInputGroup(ctx, 1));
  write({{60, 0, 99, 90}, {900, 0, 950, 90}});
  prepare();
  EXPECT_EQ(step(), 1);
  const auto cost = [&](i32 position, u16 span, StepKind kind) {
    return reader.boundaryCost({.position = position, .span = span, .kind = kind});
  };
  // The gap is only 10 units wide, but a group ends there: joining is refused and the space is
  // free.
  EXPECT_TRUE(cost(1, 0, StepKind::Join) == CostImpossible && cost(1, 0, StepKind::Space) == 0);
  EXPECT_EQ(cost(2, 0, StepKind::Space), CostImpossible) << "the second group is one word";
  EXPECT_LT(cost(2, 0, StepKind::Join), CostImpossible);
  // A segment must not reach into the next group.
  const InkStep across = {.position = 2, .previousSpan = 1, .kind = StepKind::Space};
  // The segment before covers strokes 0 and 1, which lie on both sides of the group's end.
  EXPECT_EQ(reader.boundaryCost(across), CostImpossible);
}

TEST_F(AlphabeticInkSteps, ComparesHeightsAndPlaces) {
  // Two letters of one height, one twice as high on the same line, one that hangs a whole line too low.
  write({{0, 0, 50, 99}, {60, 0, 110, 99}, {120, -100, 170, 99}, {180, 100, 230, 199}});
  prepare();
  EXPECT_EQ(step(), 1);
  EXPECT_EQ(reader.contextCost({.position = 1}), 0);
  // Read as shape 0, the same stroke costs 128 * 88 = 11264. The four parts fit 64 / 3, 32 * 6 /
  // 5, 32 / 3 and 16 * 6 / 5, each rounded down: height and place, first seen from one letter and
  // then from the other.
  EXPECT_EQ(reader.contextCost({.position = 2, .shape = 1}), 0) << "shape 1 is two lines high";
  // It is 64 too high, a third of which counts, and its centre lies 32 too high; seen from it, the other is half as
  // high and 16 too low.
  EXPECT_EQ(reader.contextCost({.position = 2}), 128 * (21 + 38 + 10 + 19));
  // With shape 1 the tall letter's height is as expected, which leaves the place: a whole line is
  // 64, and 64 * 6 / 5 rounds down to 76, counted once from either side.
  EXPECT_EQ(reader.contextCost({.position = 3, .previousShape = 1}), 128 * 2 * 76);
  EXPECT_EQ(reader.contextCost({.position = 3, .previousShape = -1}), 0) << "such as after an enclosing symbol";
}

TEST_F(AlphabeticInkSteps, WeighsWhatASymbolEncloses) {
  model = makeSmallInkModel(engine, {"o", "\U000F0001"});
  model.as<ClassifierResource514>()->maskedFeatureSet = 0;
  ASSERT_TRUE(classifier.attachClassifierResource(ctx, model.as<ClassifierResource>()));
  const auto cost = [&](const Box& symbol) {
    EXPECT_TRUE(classifier.resetClassifierInput(ctx, 1));
    // The first stroke lies far to the left and is not meant to be enclosed; the next two are the
    // contents, and the symbol comes last, at position 3.
    write({{-500, 0, -400, 10}, {0, 0, 40, 63}, {50, 0, 100, 63}, symbol});
    prepare();
    EXPECT_EQ(step(), 1);
    return reader.contextCost({.position = 3, .kind = StepKind::Enclose, .label = 1});
  };
  EXPECT_EQ(cost({0, 0, 100, 63}), 0);
  // The step names stroke 2 as the segment before, yet stroke 1 counts too: the cost is for the 10
  // units of it that are left outside. At a height of 64, one unit is one 64th.
  EXPECT_EQ(cost({10, 0, 100, 63}), 640 * 10) << "the symbol is 64 high";
  EXPECT_EQ(cost({-30, 0, 100, 63}), 640 * 2) << "room costs a fifteenth";
  EXPECT_EQ(cost({200, 0, 300, 63}), CostImpossible);
  // Room of 420 units at a fifteenth gives 28; the other 10 are for reaching over the far left
  // stroke.
  EXPECT_EQ(cost({-420, 0, 100, 63}), 640 * (28 + 10)) << "holds an earlier stroke";
}

// ---- for results ----

TEST_F(AlphabeticInkSteps, NamesPlacesInTheInk) {
  write({{0, 0, 10, 90}, {20, 0, 30, 90}, {-300, 400, -200, 500}});
  EXPECT_TRUE(reader.write(DrawnStroke{{5, 5}}));
  prepare();
  EXPECT_EQ(step(), 1);
  const auto range = [&](i32 first, i32 last) {
    ResultItem item{};
    CallerItemBuffer out = {&item, 1};
    classifier.getInputRange(ctx, first, last, 0, &out);
    const auto [start, end] = item;
    return std::vector<i32>{start.input, start.point, end.input, end.point};
  };
  using Range = std::vector<i32>;
  // Position 2 with span 1 covers strokes 1 and 2, so the range runs from the first point of
  // stroke 1 to the last of stroke 2, point 1 of its two.
  const i32 start = reader.classifier->methods().segmentStartKey(ctx, &classifier, 2, 1);
  EXPECT_EQ(range(start, classifier.methods().segmentEndKey(ctx, &classifier, 2, 1)), (Range{1, 0, 2, 1}));
  // With the first key past the last, the range is the place in between: from the last point of
  // stroke 1 to the first of stroke 2.
  EXPECT_EQ(range(4, 3), (Range{1, 1, 2, 0})) << "between two segments";
  EXPECT_EQ(range(3, 2), (Range{1, 1, 1, 1}));
  EXPECT_EQ(range(0, -1), (Range{0, 0, 0, 0})) << "before the ink";
  ResultItem whole{};
  // Without a buffer the call just reports how many items it needs. That count then serves as the
  // capacity for the second call.
  CallerItemBuffer out = {nullptr, 0};
  classifier.getFullInputRange(ctx, &out);
  EXPECT_EQ(out.count, 1u);
  out.items = &whole;
  classifier.getFullInputRange(ctx, &out);
  EXPECT_TRUE(whole.end == (SourcePosition{0, 3, 0}));

  const auto marker = [&](i32 from, i32 to, MarkerKind kind) {
    Label labels[2] = {7, 7};
    // Labels are written from the back of the buffer and the index of the first one is returned,
    // so an index of 2 means that nothing was written.
    const i32 end = classifier.writeSegmentLabels(ctx, labels, 2, from, 0, 0, to, 0, 0, kind);
    return end == 2 ? Label(0) : labels[end];
  };
  EXPECT_EQ(marker(0, 1, MarkerKind::NoBreakSpace), LabelNoBreakSpace);
  EXPECT_EQ(marker(1, 2, MarkerKind::Space), LabelSpace);
  EXPECT_EQ(marker(0, 1, MarkerKind::WordBreak), 0);
  // The pipeline flag is not enough for a line break; the alphabet must have a label for it too.
  reader.pipeline->flags |= RecognitionPipeline::LineBreaksOn;
  EXPECT_EQ(marker(1, 2, MarkerKind::Space), LabelSpace) << "the alphabet has no line break";
  resource.labelSet->lineBreakLabel = 0;
  EXPECT_EQ(marker(1, 2, MarkerKind::Space), LabelLineBreak);
  // Stroke 1 stands beside stroke 0, while stroke 2 starts further down and to the left. So the
  // first gap remains a space even when line breaks are possible.
  EXPECT_EQ(marker(0, 1, MarkerKind::Space), LabelSpace);
  i32 top, bottom;
  EXPECT_TRUE(classifier.getInkVerticalExtent(ctx, &top, &bottom) && top == 0 && bottom == 500);
}

}  // namespace
}  // namespace tavorine
