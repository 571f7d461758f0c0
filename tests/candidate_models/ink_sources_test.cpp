// From the ink of a node to the inputs of the networks, and the stored form of a model that has everything on.
#include "candidate_models/candidate_fixture.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Points = std::vector<Point<i16>>;
using Parameters = InkCandidateParameters;

// A label that stands in the alphabet but has no output of its own. The cost maps below therefore
// hold "a" and "b" and leave this one out, and a label set that names it is refused.
const std::string NoOutputLabel = "\uFFFD";
const std::vector<Share> Ab = {{"a", 0.5}, {"b", 0.25}, {NoOutputLabel}};
// The number that goes with the three labels of Ab. RefusesPartsThatDoNotFit has 3 outputs turned
// down because none is left for junk, and 6 because they are more than the labels allow.
constexpr u32 OutputCount = 4;
// A closed shape 30 wide and 40 high, from y 60 to y 100. Several expected numbers below are
// worked out from this box, so changing a point means working them out again.
const Strokes Loop = {{{20, 60}, {5, 65}, {0, 85}, {12, 100}, {28, 90}, {30, 70}, {20, 60}}};
// One stroke that runs to and fro over nearly the same bar, which is what makes the outlines
// matter in RetracedInkIsReadByItsOutlines.
const Strokes Retraced = {{{0, 50}, {10, 100}, {1, 51}, {11, 99}, {0, 52}, {10, 100}, {40, 100}, {11, 99}}};

class InkSourcesTest : public testing::Test {
 protected:
  CandidateEngine engine;
  // Refers into engine, so it has to stay declared after it: members are initialised in the order
  // of their declaration.
  Context& ctx = engine.ctx;
};

// ---- the ink of a node ----

std::vector<Points> strokesOf(const PointSequenceList& ink) {
  // Copies the points out, so that whole inks compare by value and the result stays valid when the
  // list is filled again.
  std::vector<Points> strokes;
  for (u32 i = 0; i < ink.count(); i++) strokes.emplace_back(ink.sequence(i).begin(), ink.sequence(i).end());
  return strokes;
}

TEST_F(InkSourcesTest, FitsInkAsTheModesSay) {
  // Needed acts only when the ink does not fit as it stands: a coordinate beyond the size, as 100
  // is beyond 99, or one that is not whole, as 30.5. Always acts in any case and Never leaves that
  // step out. With both on Never the line gives the unit instead, if there is a line and a size.
  constexpr u8 Needed = 0, Always = 1, Never = 255;
  // The box is 21 wide and 40 high with its centre at (20.5, 80). Centring gives x -10.5 and 10.5,
  // cut towards zero to -10 and 10, and moves the line base 101 to 21.
  const ScriptedStroke inside = {{10, 60}, {31, 100}};
  const struct {
    const char* name;
    u8 translateMode, scaleMode;
    u16 inkSize;
    ScriptedStroke stroke;
    std::optional<WritingLine> line;
    Points fitted;
    // Without a line the pair is 0 and -1, so a negative height tells that there is none. A height
    // is rounded but stays at least 1: 0.2 gives 1.
    i16 refBase, refHeight;
  } cases[] = {
      {"as it is", Needed, Needed, 100, inside, {{99.5f, 0.2f}}, {{10, 60}, {31, 100}}, 100, 1},
      {"outside", Needed, Needed, 99, inside, {{101, 49.5f}}, {{-10, -20}, {10, 20}}, 21, 50},
      {"centred", 2, Needed, 100, inside, {}, {{-10, -20}, {10, 20}}, 0, -1},
      {"too large", Never, Needed, 20, inside, {}, {{0, 0}, {11, 20}}, 0, -1},
      {"not whole", Never, Needed, 100, {{10, 60}, {30.5f, 100}}, {}, {{0, 0}, {51, 100}}, 0, -1},
      {"the line's height limits", Always, Always, 100, inside, {{100, 50}}, {{0, 0}, {42, 80}}, 80, 100},
      {"the way to the line limits", Always, Always, 100, inside, {{-20, 50}}, {{0, 0}, {26, 50}}, -100, 63},
      {"level ink keeps its length", Always, Always, 100, {{10, 60}, {500, 60}}, {}, {{0, 0}, {490, 0}}, 0, -1},
      {"in line heights", Never, Never, 100, inside, {{90, 30}}, {{33, -100}, {103, 33}}, 0, 100},
      {"which needs a line", Never, Never, 100, {{1.9f, -1.9f}, {1e6, -1e6}}, {}, {{1, -1}, {32767, -32768}}, 0, -1},
      {"and a size", Never, Never, 0, inside, {{90, 30}}, {{10, 60}, {31, 100}}, 90, 30},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Bench b(engine, Ab);
    // The index -1 stands for ink that belongs to no line.
    b.addInk({c.stroke}, 0, c.line ? b.view->addLine(c.line->base, c.line->height) : -1);
    const Parameters parameters = {.translateMode = c.translateMode, .scaleMode = c.scaleMode, .inkSize = c.inkSize};
    NodeInk ink;
    ASSERT_TRUE(ink.assembleNodeInk(ctx, parameters, ProcessedInkView::of(ctx, b.view.get()), b.lattice, 0, 9));
    EXPECT_EQ(strokesOf(ink.fitted()), std::vector<Points>{c.fitted});
    EXPECT_EQ(std::pair(ink.reference().refBase, ink.reference().refHeight), std::pair(c.refBase, c.refHeight));
  }
}

TEST_F(InkSourcesTest, OrdersPiecesAsWrittenAndJoinsTheClosest) {
  Bench b(engine, Ab);
  // The first two strokes lie so far apart that their squared distance, 2 * 60000 * 60000 = 7.2e9,
  // does not fit in 32 bits. A search for the closest pair that overflowed could join them by
  // mistake.
  b.addInk({{{-30000, -30000}}, {{30000, 30000}, {0, 0}, {1, 0}, {9, 0}}, {{11, 0}}});
  b.addInk({{{20, 0}}}, 0, b.view->addLine(120, 30));
  // Each piece is a stroke with a first point and an end that is not included. Stroke 1 comes as
  // points 2 to 4 and then 0 to 2, out of order, and has to come back as one run of four points.
  b.addNode({{{3, 0, 1}, {1, 2, 4}, {0, 0, 1}, {2, 0, 1}, {1, 0, 2}}, 0, 1});
  const ProcessedInkView view = ProcessedInkView::of(ctx, b.view.get());
  NodeInk ink;
  // The last argument limits the strokes of the result. Four strokes must become three, so the
  // smallest gap is closed: (9, 0) to (11, 0) is 2, while (11, 0) to (20, 0) is 9.
  ASSERT_TRUE(ink.assembleNodeInk(ctx, b.parameters, view, b.lattice, 2, 3));
  EXPECT_EQ(strokesOf(ink.fitted()),
            (std::vector<Points>{{{-30000, -30000}}, {{30000, 30000}, {0, 0}, {1, 0}, {9, 0}, {11, 0}}, {{20, 0}}}));
  // The count is of the strokes as written, before any are joined to meet the limit.
  EXPECT_EQ(ink.strokeCount(), 4u);
  // A node on two lines gets one that covers both. The lines reach from 50 to 100 and from 90 to
  // 120, so the base is 120 and the height 120 - 50 = 70.
  EXPECT_EQ(std::pair(ink.reference().refBase, ink.reference().refHeight), std::pair(i16(120), i16(70)));
  ASSERT_TRUE(ink.assembleNodeInk(ctx, b.parameters, view, b.lattice, 2, 1));
  // With a limit of 1 everything ends up in one stroke that still has all 1 + 4 + 1 + 1 points.
  EXPECT_EQ(strokesOf(ink.fitted()).at(0).size(), 7u);
  // A node that takes in a segment of this kind has no ink to give, so the same call now fails.
  b.view->segments[0].kindAndFlags = u8(SegmentKind::Break);
  EXPECT_FALSE(ink.assembleNodeInk(ctx, b.parameters, view, b.lattice, 2, 1));
}

// ---- the sources ----

PointSequenceList wholeInk(Context& ctx, const Strokes& strokes) {
  // The cast cuts fractions off, so callers that scale their strokes must round them first.
  PointSequenceList ink;
  for (const ScriptedStroke& stroke : strokes) {
    EXPECT_TRUE(openPointSequence(ctx, ink));
    for (const auto [x, y] : stroke) EXPECT_TRUE(appendSequencePoint(ctx, ink, i16(x), i16(y)));
  }
  return ink;
}

/// All producers on, with short vectors, and no networks yet. The stage object borrows the matcher.
Owned<InkInterpolator> switchProducersOn(Bench& b) {
  b.parameters.translateMode = b.parameters.scaleMode = Parameters::Always;
  b.parameters.inkSize = 1024;
  // Takes away the network the bench comes with. A test then gives networks only to the sources it
  // asks about, and a cost can come from nowhere else.
  b.source().blobB.reset();
  GroupModel& group = b.group();
  group.extractorFlags = 0x1011;
  group.extractorWord = 0x3F;
  // The comparison in NetworksGetWhatTheProducersGiveAndTheBoundaryFlags sets up an extractor of
  // its own with these same flags, word and numbers. Change them in both places.
  std::ranges::copy(std::array<i16, 4>{6, 2, 4, 10}, group.extractorParams);
  group.classifierFlags = 0x5001;
  group.analyzerMask = 1;
  std::ranges::copy(std::array{0x7Fu, 12u}, group.analyzerWords);
  std::ranges::fill(group.analyzerShorts, 1);
  auto matcher = create<InkInterpolator>(
      b.ctx, InkInterpolator::Parameters{.pointCount = 2, .featureSet = 127, .weights = {1, 1, 1, 1, 1, 1, 1}});
  group.featureStageObject = create<InkBoxQuantizer>(b.ctx, InkBoxQuantizer::Parameters{matcher.get(), 1, 0x14});
  const PointSequenceList example = wholeInk(b.ctx, Tick);
  EXPECT_TRUE(group.featureStageObject->addTemplate(b.ctx, &example));
  return matcher;
}
// Indexed by source. The first two are overlapping parts of one extractor vector: 42 values, 7
// that both read, and 24 more, 73 in all. The first part is 0 to 49 and the second 42 to 73.
constexpr u32 VectorLengths[] = {7 * 6 + 7, 7 + 12 * 2, 1 + 2 * 4, 1 + 2 * 4, 1 + 2 * 8, 1 + 7, 1 + 1 + 2};

// Reads what the last evaluation left in the network's buffer. The next evaluation overwrites it,
// hence the copy.
std::vector<i16> inputsOf(Bench& b, u32 source, u32 group = 0) {
  NeuralNetwork& network = *b.model->subModelNetB(b.ctx, group, source);
  const i16* inputs = static_cast<const i16*>(network.inputBuffer(b.ctx));
  return {inputs, inputs + network.shape().inputCount};
}

TEST_F(InkSourcesTest, EachSourceReadsTheInkAndCanBeSwitchedOff) {
  using A = CandidateModelAttachment;
  // The order must be that of the sources, because the test compares an index into this table with
  // the index of the source that has the network.
  constexpr u8 A::*switches[] = {&A::noPointFeatures,    &A::noStrokeFeatures,   &A::noClassifierGroupA,
                                 &A::noClassifierGroupB, &A::noClassifierGroupC, &A::noGroupAnalyzer,
                                 &A::noStageObject};
  for (u32 k = 0; k < FeatureSourceCount; k++) {
    SCOPED_TRACE(k);
    Bench b(engine, Ab);
    const auto matcher = switchProducersOn(b);
    b.group().sources[k].blobB = randomBlob(ctx, {.inputCount = VectorLengths[k], .outputCount = OutputCount});
    // Keeps the costs of the first node readable after the run has gone on to the second, so that
    // the two can be compared.
    b.attachment.keepStaleCosts = 1;
    b.addInk(Tick);
    b.addInk(Loop);
    ASSERT_TRUE(b.attach() && b.runTo(1));
    const Costs ofLoop = b.costs(1);
    EXPECT_EQ(ofLoop.size(), 2u);
    // Different ink must give different costs, or the network would not be reading features of the
    // ink at all.
    EXPECT_NE(b.costs(0), ofLoop);
    EXPECT_EQ(b.model->subModelFeatureScale(ctx, 0, k), 1024);

    b.attachment.floatNetworks = 1;
    ASSERT_TRUE(b.attach() && b.runTo(1));
    // Costs are -8192 times the natural logarithm of a share, so 600 allows the float and the
    // fixed networks to differ by about 7.6 percent in the share: exp(600 / 8192) = 1.076.
    EXPECT_NEAR(b.stepCost("a", 1), ofLoop.at("a"), 600);
    for (u32 off = 0; off < FeatureSourceCount; off++) {
      // The attachment is read when attaching, so each switch needs a new attach. Only source k
      // has a network, so costs vanish exactly when its own switch is set.
      b.attachment.*switches[off] = 1;
      ASSERT_TRUE(b.attach() && b.runTo(1));
      EXPECT_EQ(b.costs(1).empty(), off == k) << off;
      b.attachment.*switches[off] = 0;
    }
  }
}

TEST_F(InkSourcesTest, NetworksGetWhatTheProducersGiveAndTheBoundaryFlags) {
  Bench b(engine, Ab);
  const auto matcher = switchProducersOn(b);
  b.parameters.weightExponent = 0.5f;
  b.parameters.weightFromSpan = 1;
  for (u32 k = 0; k < FeatureSourceCount; k++) {
    // The two boundary flags take the last two inputs, so each network is made that much wider
    // than the vector of its source.
    b.group().sources[k] = {.appendBoundary = 1,
                            .blobB = randomBlob(ctx, {.inputCount = VectorLengths[k] + 2, .outputCount = OutputCount})};
  }
  // The constant 1024 becomes 0 under both tables.
  for (FeatureNormalization* table : {&b.group().normalization, &b.source(StageSource).normalization}) {
    // A table may be longer than the vector it serves: the stage source has only 4 values. One
    // that is too short is refused, as RefusesPartsThatDoNotFit shows.
    ASSERT_TRUE(table->lows.assign(ctx, 73, 0) && table->highs.assign(ctx, 73, 2048));
  }
  b.addInk(Loop, 2);
  // The head has points 0 to 3 and the tail points 3 to 6 of the seven, so each has one true end
  // of the stroke. The typed node has no ink, and stateWeight fails for it at the end.
  const i32 head = b.addNode({{{0, 0, 4}}}), tail = b.addNode({{{0, 3, 7}}}), typed = b.addTyped({{0, 1}});
  f32 weight = 0;
  ASSERT_TRUE(b.attach() && b.model->stateWeight(ctx, 0, 0, &weight));
  // The exponent 0.5 turns a span of 3 into its square root, about 1.73.
  EXPECT_FLOAT_EQ(weight, std::sqrt(3.0f));

  // The loop as it is fitted: 1024 / 50 of its size, since the line is higher than it.
  Strokes scaled = Loop;
  // The top of the loop at y 60 goes to 0 and its left edge is 0 already. The point (20, 60)
  // becomes (409.6, 0) and is rounded to (410, 0). The line base moves likewise, (100 - 60) *
  // 20.48 = 819, which is the number handed to the extractor below.
  for (auto& [x, y] : scaled[0]) x = std::round(x * 20.48f), y = std::round((y - 60) * 20.48f);
  const PointSequenceList fitted = wholeInk(ctx, scaled);
  InkFeatureExtractor extractor;
  std::vector<i16> expected(73), lows(73, 0), highs(73, 2048);
  ASSERT_TRUE(extractor.initFeatureExtractor(ctx, 0, 0x1011, 0x3F, 0, 6, 2, 4, 10) &&
              extractor.extractFeatures(ctx, expected.data(), &fitted, 0, 1, 819, 1024, lows.data(), highs.data()));
  // The ranges 0 to 49 and 42 to 73 overlap in the seven values that both networks receive.
  EXPECT_TRUE(std::equal(&expected[0], &expected[49], inputsOf(b, TrajectorySource).begin()));
  EXPECT_TRUE(std::equal(expected.begin() + 42, expected.end(), inputsOf(b, RasterSource).begin()));

  for (u32 k = 0; k < FeatureSourceCount; k++) {
    SCOPED_TRACE(k);
    const auto flagsAt = [&](i32 position) {
      // Called for its side effect: working out the weight fills the input buffers for the node,
      // and they are read straight after.
      EXPECT_TRUE(b.model->stateWeight(ctx, position, 0, &weight));
      const std::vector<i16> inputs = inputsOf(b, k);
      return std::pair(inputs.end()[-2] / 1024, inputs.end()[-1] / 1024);
    };
    EXPECT_EQ(flagsAt(0), std::pair(1, 1));
    // Has to be taken before the next flagsAt call, which fills the same buffer for another node.
    std::vector<i16> ofNode = inputsOf(b, k);
    // The first value of the trajectory vector is not the constant, so it is left out here. The
    // other vectors begin with 1024, which the two tables turn into 0.
    if (k != TrajectorySource) {
      EXPECT_EQ(ofNode[0], k == RasterSource || k == StageSource ? 0 : 1024);
    }
    EXPECT_EQ(flagsAt(head), std::pair(1, -1));
    EXPECT_EQ(flagsAt(tail), std::pair(-1, 1));
    // Option B forces the first flag to -1 and option C the second. An odd k sets B alone and an
    // even k sets C alone, so both cases come up. They are cleared again because the model is
    // shared by all rounds.
    ASSERT_TRUE(b.model->setOptionB(ctx, k % 2) && b.model->setOptionC(ctx, 1 - k % 2));
    EXPECT_EQ(flagsAt(0), k % 2 ? std::pair(-1, 1) : std::pair(1, -1));
    ASSERT_TRUE(b.model->setOptionB(ctx, 0) && b.model->setOptionC(ctx, 0));

    // The same ink from a caller: one source alone, without flags.
    flagsAt(head);
    // The neighbouring source stands for those that must stay untouched. The remainder wraps the
    // last source round to the first.
    const std::vector<i16> ofNext = inputsOf(b, (k + 1) % FeatureSourceCount);
    u8 computed = 0;
    ASSERT_TRUE(b.model->computeInkFeatures(ctx, &fitted, 0, i32(k), 819, 1024, &computed) && computed);
    ofNode.end()[-2] = ofNode.end()[-1] = 0;
    EXPECT_EQ(inputsOf(b, k), ofNode);
    EXPECT_EQ(inputsOf(b, (k + 1) % FeatureSourceCount), ofNext);
  }
  EXPECT_FALSE(b.model->stateWeight(ctx, typed, 0, &weight));
}

TEST_F(InkSourcesTest, OnlyGuideFeaturesSeeTheLine) {
  for (const FeatureSource k : {TrajectorySource, DirectionGridSource}) {
    for (const u16 guide : {0, 0x0100}) {
      Bench b(engine, Ab);
      const auto matcher = switchProducersOn(b);
      b.group().extractorFlags |= guide;
      b.group().classifierFlags |= guide;
      b.source(k).blobB =
          randomBlob(ctx, {.inputCount = VectorLengths[k] + (guide ? 9 : 0), .outputCount = OutputCount});
      b.attachment.keepStaleCosts = 1;
      // Both lines leave the fitted loop the same, because its own height of 40 sets the factor
      // 1024 / 40 = 25.6 each time. Only the reference differs: the base is 40 * 25.6 = 1024 below
      // the top for this line and 15 * 25.6 = 384 for the next. Costs can thus differ only through
      // the guide features.
      b.addInk(Loop, 0, b.view->addLine(100, 40));
      b.addInk(Loop, 0, b.view->addLine(75, 30));
      ASSERT_TRUE(b.attach() && b.runTo(1));
      EXPECT_EQ(b.costs(0) != b.costs(1), guide != 0) << k;
    }
  }
}

/// Every stroke after the first of a group is a mark of the one class there is.
void switchRasterStageOn(Bench& b, FeatureSource reader) {
  Owned<FloatMlp> network = trainedNetwork(b.ctx, {.inputCount = 16, .outputCount = 3}, 0);
  network->weights().first.weight(2, 0) = 9;
  b.parameters.rasterStageBlob = fixedBlob(b.ctx, *network);
  b.parameters.rasterStageParams = {.leftVariance = 0.1f,
                                    .rightVariance = 0.1f,
                                    .maxGroupStrokes = 1,
                                    .rejectClass = 1,
                                    .acceptThreshold = -1,
                                    .coverageMode = 2};
  // The four inputs are the first feature of the source, the value from the raster stage, and the
  // two boundary flags, in that order.
  b.source(reader) = {.appendRaster = 1,
                      .appendBoundary = 1,
                      .blobB = randomBlob(b.ctx, {.inputCount = 4, .outputCount = OutputCount}, 1)};
}

TEST_F(InkSourcesTest, RasterStageTellsOfMarksNearANode) {
  Bench b(engine, Ab);
  switchRasterStageOn(b, RunSource);
  b.addInk({{{10, 50}, {10, 100}}, {{9, 30}, {11, 30}}});
  // Takes the small bar out of the node but leaves it in the ink, so the stage has to find it
  // beside the node and not in it.
  b.lattice.nodes[0].pieces.pop_back();
  const i32 unlined = b.addInk(Tick, 0, -1);
  ASSERT_TRUE(b.attach() && b.runTo());
  const Costs dotted = b.costs();
  EXPECT_NEAR(inputsOf(b, RunSource)[1], 1024, 20);
  // With the raster stage on, a node without a writing line cannot be evaluated.
  EXPECT_FALSE(b.evaluate(unlined));

  // Moves only the mark away. The node's own ink is unchanged, so the second input falls from
  // about 1024 to -1024 while the others stay.
  for (Point<f32>& point : b.view->ink.sequence(1)) point.x += 500;
  // The ink was changed in place, so results kept from the first run must be dropped before
  // running again.
  ASSERT_TRUE(b.model->reset(ctx) && b.runTo());
  EXPECT_EQ(inputsOf(b, RunSource), (std::vector<i16>{1024, -1024, 1024, 1024}));
  EXPECT_NE(b.costs(), dotted);
}

/// A second group for the outlines of retraced ink.
GroupModel& switchImageOn(Bench& b) {
  b.parameters.resamplerOn = 1;
  b.parameters.resamplerParams = {24, 0.1f, 0.1f, 1, 0.5f, 0.2f, 20, 0.5f, 0.75f};
  b.parameters.resampleThreshold = 0.1f;
  GroupModel& group = b.addGroup();
  group.imageMode = 1;
  group.imageWidth = 24;
  group.imageHeight = 20;
  group.rasterizerScale = 0.1f;
  return group;
}

TEST_F(InkSourcesTest, RetracedInkIsReadByItsOutlines) {
  Bench b(engine, Ab);
  // The two groups share one cost. The second, which reads outlines, and the first, which reads
  // the ink itself, are weighted by the two complementary numbers of the resampler.
  switchImageOn(b).sources[RunSource] = {.blobB = randomBlob(ctx, {.inputCount = 9, .outputCount = OutputCount}, 1),
                                         .weightKind = SubModel::ResamplerWeightA};
  b.source().weightKind = SubModel::ResamplerWeightB;
  b.attachment.keepStaleCosts = 1;
  b.addInk(Tick);
  b.addInk(Retraced);
  b.addInk({{Retraced[0].rbegin(), Retraced[0].rend()}});
  ASSERT_TRUE(b.attach() && b.runTo(1));
  EXPECT_TRUE(!b.model->groupHasTracer(ctx, 0) && b.model->groupHasTracer(ctx, 1));
  // A plain tick is not retraced, so the random network of the outline group has next to no say
  // and the cost stays that of the first group: 8192 * ln 2, about 5678.
  EXPECT_NEAR(b.stepCost("a", 0), Half, 2);

  const Owned<StrokeResampler> resampler = create<StrokeResampler>(ctx, b.pattern->parameters().resamplerParams);
  ASSERT_TRUE(resampler->resampleStrokes(ctx, &b.view->ink, 1, 1));
  // Read while the network still holds the result for node 1. Evaluating node 2 further down
  // replaces it.
  const f64 ofOutlines = -8192 * std::log(b.model->subModelNetB(ctx, 1, RunSource)->getOutputF32(ctx, 1));
  // Makes sure that the next check means something: the outlines must pull the cost by more than
  // 500, far beyond the tolerance of 30.
  EXPECT_GT(std::abs(ofOutlines - Half) * resampler->retraceComplement(ctx), 500);
  EXPECT_NEAR(b.stepCost("a", 1), std::lerp(ofOutlines, f64(Half), f64(resampler->retraceValue(ctx))), 30);

  const std::vector<i16> forwards = inputsOf(b, RunSource, 1);
  ASSERT_TRUE(b.evaluate(2));
  // Node 2 is the same stroke written backwards. Its outlines are the same, so the network sees
  // equal inputs.
  EXPECT_EQ(inputsOf(b, RunSource, 1), forwards);

  b.model->disableGroup(ctx, 1);
  ASSERT_TRUE(b.model->reset(ctx) && b.runTo(1));
  // With the outline group off, the remaining cost is divided by the small weight of the first
  // group alone. Rounding errors grow by the same division, hence the tolerance.
  EXPECT_NEAR(b.stepCost("a", 1), Half, 2 / resampler->retraceValue(ctx));
}

TEST_F(InkSourcesTest, OutlinesAreClosedAndTheShortOnesGo) {
  const GroupModel group = {.imageWidth = 200, .imageHeight = 200, .rasterizerScale = 0.01f};
  const auto widthsOfOutlines = [&](u32 strokeLimit) {
    ImageRoundTrip image;
    EXPECT_TRUE(image.init(ctx, group, 1000, strokeLimit));
    // A speck, a short bar, and a large frame, which has an outer and an inner outline.
    for (const ScriptedStroke& stroke :
         Strokes{{{50, 50}}, {{0, 0}, {20, 0}}, {{40, 0}, {196, 0}, {196, 196}, {40, 196}, {40, 0}}}) {
      EXPECT_TRUE(insertWideSequence(ctx, image.rasterInk(), 0, stroke));
    }
    // The base at 98 comes out near 500 and the height of 49 near 250, a factor of about 5.1. The
    // frame, 156 wide, is then about 796 and the bar, 20 wide, about 102.
    EXPECT_TRUE(image.run(ctx, WritingLine{98, 49}));
    EXPECT_NEAR(image.reference().refBase, 500, 10);
    EXPECT_NEAR(image.reference().refHeight, 250, 10);
    std::vector<i32> widths;  // in hundreds
    for (const Points& outline : strokesOf(image.outlines())) {
      EXPECT_EQ(outline.front(), outline.back());
      // Adding 50 rounds to the nearest hundred, which makes the widths 8 and 1 and hides the
      // thickness of the pen.
      widths.push_back((boundsOfPointsI16(outline).maxX - boundsOfPointsI16(outline).minX + 50) / 100);
    }
    return widths;
  };
  // The speck is dropped under either limit. The bar survives a limit of 9 but not one of 2, and
  // the frame keeps both its outlines each time.
  EXPECT_EQ(widthsOfOutlines(9), (std::vector{1, 8, 8}));
  EXPECT_EQ(widthsOfOutlines(2), (std::vector{8, 8}));
}

/// Gives the distance of `other` from the example.
u32 addExample(Bench& b, const std::vector<std::string>& texts, const Strokes& example, const Strokes& other) {
  const KeyedObjectTable::Parameters block = {.vectorLength = FeatureStageA::FeatureCount};
  KeyedObjectTable* table = create<KeyedObjectTable>(b.ctx, &block).give();
  b.parameters.templates.keyedTable = Used(b.ctx, table);
  const Owned<FeatureStageA> stage = create<FeatureStageA>(b.ctx);
  const PointSequenceList exampleInk = wholeInk(b.ctx, example), otherInk = wholeInk(b.ctx, other);
  u8 computed;
  u16 vector[FeatureStageA::FeatureCount];
  EXPECT_TRUE(stage->computeFeatures(b.ctx, &exampleInk, &computed));
  // The stage holds one set of features at a time, so the example's must be copied out before the
  // other ink is computed.
  stage->copyFeatures(b.ctx, reinterpret_cast<i16*>(vector));
  // Every text gets the same vector, so the distance to the first entry holds for all of them.
  for (const std::string& text : texts) EXPECT_TRUE(table->addKeyVector(b.ctx, text, vector));
  EXPECT_TRUE(stage->computeFeatures(b.ctx, &otherInk, &computed));
  return stage->bestDistance(b.ctx, table->entries()[0]);
}

TEST_F(InkSourcesTest, TemplatesMoveTheCostsOfLikelyLabels) {
  Bench b(engine, {{"'", 0.5}, {"b", 0.25}, {"c", 0.125}});
  const Cost distance = Cost(addExample(b, {"'", "c"}, Loop, Tick));
  // The limit is not itself included: "c" has an example too, but costs exactly Eighth and so is
  // not moved until the table is set again with its usual limit.
  b.parameters.templates.keyedDistanceLimit = Eighth;
  b.parameters.templates.keyedDistanceScale = 2;
  b.parameters.templates.keyedDistanceOffset = 3000;
  b.attachment.keepStaleCosts = 1;
  b.addInk(Tick);
  b.addInk(Loop);
  b.addInk(Strokes(10, Tick[0]));
  ASSERT_TRUE(b.attach() && b.runTo(1) && b.evaluate(2));
  const auto withQuoteAt = [](Cost cost) {
    return Costs{{"'", cost}, {"apostrophe entry", cost}, {"b", Quarter}, {"c", Eighth}};
  };
  // A distance of less than 3000 lowers the cost and a greater one raises it, two units for each
  // unit of distance. The entry that shares its cost with the quote moves along, while "b" has no
  // example and stays.
  EXPECT_EQ(b.costs(0), withQuoteAt(Half + 2 * (distance - 3000)));
  // Node 1 is the example itself, so it lies much closer to the table entry than the tick does.
  EXPECT_LT(b.stepCost("'", 1), b.stepCost("'", 0) - 5000);
  EXPECT_EQ(b.costs(2), withQuoteAt(Half)) << "the stage declines so many strokes";

  // A copy may be given the table anew, with the usual numbers, and leaves its pattern alone.
  b.model->setKeyedTable(ctx, b.model->keyedTable(ctx));
  b.attachment.noPruning = 1;
  ASSERT_TRUE(b.model->attach(ctx, b.attachment) && b.runTo());
  EXPECT_NEAR(b.stepCost("c"), Eighth + 9.6 * (distance - 10000), 1);
  b.model->setKeyedTable(ctx, nullptr);
  EXPECT_TRUE(b.pattern->keyedTable(ctx));
}

TEST_F(InkSourcesTest, RefusesPartsThatDoNotFit) {
  const auto blob = [](Bench& b, u32 inputs, u32 outputs) {
    return randomBlob(b.ctx, {.inputCount = inputs, .hiddenCount = 3, .outputCount = outputs});
  };
  const std::pair<const char*, std::function<void(Bench&)>> faults[] = {
      {"more inputs than features", [&](Bench& b) { b.source().blobB = blob(b, 10, 4); }},
      {"no room for the flags", [&](Bench& b) { b.source().appendBoundary = 1; }},
      {"more classes than labels", [&](Bench& b) { b.source().blobB = blob(b, 9, 6); }},
      {"no output for junk", [&](Bench& b) { b.source().blobB = blob(b, 9, 3); }},
      {"outputs differ", [&](Bench& b) { b.source(DirectionGridSource).blobB = blob(b, 1, 5); }},
      {"not an output for each set", [&](Bench& b) { b.source().blobA = constantBlob(b.ctx, {1}); }},
      {"a set with a label that has no output",
       [&](Bench& b) {
         // The same network as in the case before, but now there is a set for it. The refusal has
         // to come from the label in the set.
         b.source().blobA = constantBlob(b.ctx, {1});
         EXPECT_TRUE(b.parameters.labelSets.append(b.ctx, {b.labels({NoOutputLabel})}));
       }},
      {"secondary without a hidden layer", [&](Bench& b) { b.source().blobC = constantBlob(b.ctx, b.outputs); }},
      {"a short table",
       [](Bench& b) {
         EXPECT_TRUE(b.source().normalization.lows.resize(b.ctx, 8) && b.source().normalization.highs.resize(b.ctx, 8));
       }},
      {"alike labels beyond the alphabet",
       [](Bench& b) {
         b.parameters.segmentTableItems = b.labels({"gap entry"});
         EXPECT_TRUE(b.parameters.segmentTableIndex.assign(b.ctx, std::array<u16, 2>{0, 1}));
       }},
      {"their groups out of order",
       [](Bench& b) {
         // The index holds offsets into the items, so they may not fall. A good one is {0, 2} in
         // switchEverythingOn: one group made of items 0 and 1.
         EXPECT_TRUE(b.parameters.segmentTableIndex.assign(b.ctx, std::array<u16, 2>{1, 0}));
       }},
      {"a huge image", [](Bench& b) { switchImageOn(b).imageHeight = 1 << 28; }},
      {"templates without a stage",
       [](Bench& b) {
         addExample(b, {"a"}, Tick, Tick);
         b.parameters.templates.featureStageType = TypeId::InkInterpolator;
       }},
      {"no ink processor", [](Bench& b) { b.attachment.inkProcessor = b.attachment.labelSource; }},
  };
  for (const auto& [name, damage] : faults) {
    // A new bench for each fault, so that no damage carries over to the next case.
    Bench b(engine, Ab);
    b.addInk(Tick);
    damage(b);
    EXPECT_FALSE(b.attach()) << name;
    // Some faults leave no model at all. Where there is one, it must refuse to evaluate and give
    // out no network.
    if (!b.model) continue;
    EXPECT_FALSE(b.evaluate(0) || b.model->subModelNetB(ctx, 0, RunSource)) << name;
    EXPECT_TRUE(b.costs().empty());
  }
}

// ---- everything on ----

Owned<InkInterpolator> switchEverythingOn(Bench& b) {
  Context& ctx = b.ctx;
  Owned<InkInterpolator> matcher = switchProducersOn(b);
  Parameters& p = b.parameters;
  for (const FeatureSource k : {RasterSource, GeometrySource, StageSource}) {
    b.source(k).blobB = constantBlob(ctx, b.outputs);
  }
  switchRasterStageOn(b, DirectionGridSource);
  // The third network reads the hidden layer of the second, so its 2 inputs must equal
  // hiddenCount. The three outputs of the first go with the two label sets appended below.
  b.source() = {.blobA = randomBlob(ctx, {.inputCount = 1, .outputCount = 3}),
                .blobB = randomBlob(ctx, {.inputCount = 2, .hiddenCount = 2, .outputCount = OutputCount}),
                .blobC = randomBlob(ctx, {.inputCount = 2, .outputCount = OutputCount})};
  FeatureNormalization& table = b.source(StageSource).normalization;
  // Four entries, one for each value of the stage vector.
  EXPECT_TRUE(table.lows.assign(ctx, 4, -1024) && table.highs.assign(ctx, 4, 1024));
  switchImageOn(b).sources[RunSource] = {.blobB = constantBlob(ctx, b.outputs), .weightKind = 1};
  EXPECT_TRUE(p.labelSets.append(ctx, {b.labels({"a"})}) && p.labelSets.append(ctx, {b.labels({"a", "b"})}));
  p.segmentTableItems = b.labels({"a", "b"});
  EXPECT_TRUE(p.segmentTableIndex.assign(ctx, std::array<u16, 2>{0, 2}) && p.pairCalibration.create(ctx, 1, 6));
  p.calibrationKind = p.calibrationColumns = 1;
  p.segmentBlend = p.weightExponent = 0.5f;
  p.noRasterNet = p.pairAdjustOn = p.sizeRulesOn = p.markLabelsOn = 1;
  b.attachment.classHeapSize = 1;
  b.addInk({Retraced[0], {{9, 30}}, {{19, 30}}});
  b.addTyped({{0, 0.5f}});
  return matcher;
}

TEST_F(InkSourcesTest, SurvivesEveryFailingAllocation) {
  Bench b(engine, Ab);
  const auto matcher = switchEverythingOn(b);
  addExample(b, {"a"}, Retraced, Tick);
  b.filterOut("b");
  b.gapThreshold = 0;
  ASSERT_TRUE(b.attach() && b.runTo());
  const Costs expected = b.costs();
  ASSERT_FALSE(expected.empty());
  // The model must go before the sweep, so that every round starts with attaching and passes
  // through all of its allocations.
  b.model.reset();
  forEachFailingAllocation(engine, [&] {
    const bool attached = b.attach(), done = attached && b.runTo() && b.evaluate(1);
    if (attached) {
      // Ends the forced failures. A model that attached but failed later must still give the right
      // costs, so a broken run may leave nothing half done behind.
      engine.failAllocation(0);
      EXPECT_TRUE(b.runTo());
      EXPECT_EQ(b.costs(), expected) << "after another try";
    }
    b.model.reset();
    return done;
  });
}

TEST_F(InkSourcesTest, StoredFormComesBackAndDamageIsHarmless) {
  Bench b(engine, Ab);
  const auto matcher = switchEverythingOn(b);
  ASSERT_TRUE(b.attach() && b.runTo());
  const Costs expected = b.costs();
  // There are two groups, the second for outlines, and the reported size has to cover both.
  EXPECT_GT(b.model->memorySize(ctx), 2 * sizeof(GroupModel));
  host::Object copy = engine.adopt(b.model.give());
  {
    const host::Object loaded = engine.load(*engine.save(copy));
    ASSERT_TRUE(loaded && b.attachCopyOf(loaded.as<CandidateModel>()) && b.runTo());
    EXPECT_EQ(b.costs(), expected);
    b.model.reset();
  }
  sweepStoredForm(engine, copy, [&](host::Object& loaded) {
    // Retracing costs the square of this.
    const bool isSlow = loaded.as<InkCandidateModel>()->parameters().resamplerParams.pointCount > 1000;
    // Attaching comes first in the condition, so damaged forms with a large count are still
    // attached and only the run is skipped.
    if (b.attachCopyOf(loaded.as<CandidateModel>()) && !isSlow && b.runTo()) {
      // The rank is far beyond any real one and the result is ignored: the call only has to
      // return.
      for (const std::string& text : b.candidates()) b.model->labelCost(ctx, {.rank = 65535, .label = b.label(text)});
    }
    b.model.reset();
  });
}

// ---- older versions ----

/// Loads a model as old bundles do: after telling it the alphabet.
struct OldBundle final : Object {
  static constexpr u32 typeId = 0x9541, formatVersion = 268;
  // Static, because the engine makes the bundle itself while loading and nothing can be passed in.
  // It has to be set before the first load.
  static inline HostAlphabet* alphabet = nullptr;
  static const InterfaceEntry interfaces[];
  bool init(Context& ctx) { return bool(model = create<InkCandidateModel>(ctx)); }
  template <class Form>
  bool storedForm(Form& form) {
    // Must come before the body is read. Forms below 264 do not load without the alphabet, as
    // LoadsEveryVersion checks by loading the bare model as well.
    model->setLabelSource(form.ctx, alphabet);
    return form.body(*model, form.version);
  }
  Owned<InkCandidateModel> model;
};
const InterfaceEntry OldBundle::interfaces[] = {{Persistable::interfaceId, &persistable<OldBundle>}, {}};

/// Float weights on the first input alone.
void addBlob(StoredBytes& bytes, u32 inputCount, const std::vector<f32>& shares) {
  // The size counts the 14 bytes of the header in the next line, 2 + 4 + 4 + 4, and then the
  // weights. For 16 inputs and two shares it is 14 + 4 * 16 * 2 = 142.
  bytes.add(u8(1), u16(0xFEA3), u16(256), u32(14 + 4 * inputCount * shares.size()));
  bytes.add(u16(0), inputCount, u32(0), u32(shares.size() + 1));
  // Weights are logarithms, so the network's exponentials give the shares back: 0.5 and 0.25 come
  // out as the costs Half and Quarter.
  for (f32 share : shares) bytes.add(std::log(share)).fill(4 * (inputCount - 1));
}

// Writes the fields in the order in which they are read, each under the version that brought it
// in. Every value is distinct where a test looks at it, so a field read from the wrong place
// shows.
std::vector<u8> storedModel(u32 typeId, u16 v, bool rasterStage, u32 calibrationKind = 1) {
  StoredBytes bytes(typeId, v);
  bytes.add(u8(1), u8(2), u16(300));
  if (rasterStage) {
    addBlob(bytes, 16, {0.5f, 0.5f});
    bytes.add(0.25f, 0.5f, 0.75f);
    if (v >= 259) bytes.add(u8(1), u8(3), u16(2), 0.5f, u8(1), u8(0), u8(0), u8(0));
  } else {
    bytes.add(u8(0));
  }
  if (v >= 259) bytes.add(u8(1), u16(12), 0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f, 0.9f);
  bytes.add(u8(1));
  if (v >= 259) bytes.add(u8(0));
  bytes.add(u16(0), 0x3Fu, i16(1), i16(2), i16(3), i16(4), u16(1), 1u, 2u, 3u, 4u, 5u, 20u, 16u, i16(2));
  bytes.add(i16(1), i16(5), i16(6), i16(0), u8(1), i8(2), u16(0), 7u, 8u, i16(9), i16(10));
  bytes.fill(v >= 264 ? 2 : 1);
  // Forms from 264 on have a seventh source. Only RunSource gets a network, so the costs do not
  // depend on the version.
  for (u32 k = 0; k < (v >= 264 ? 7 : 6); k++) {
    bytes.fill(3);
    if (v >= 259) bytes.add(u8(0), 2.0f);
    bytes.fill(1);
    k == RunSource ? addBlob(bytes, 1, {0.5f, 0.25f, 0.25f}) : void(bytes.fill(1));
    bytes.fill(1);
  }
  if (v >= 262) bytes.add(u8(7));
  if (v >= 266) bytes.add(1.5f);
  // The second pair cost is stored before the first, so 2 and 3 are read back as pairCostSecond
  // and pairCostFirst.
  if (v >= 265) bytes.add(u8(1), 2.0f, 3.0f);
  bytes.add(u16(1), u16(2), Label(0), Label(1), 0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f);
  if (v >= 267) bytes.add(u8(1), 4.0f, 5.0f);
  if (v >= 268) bytes.add(u8(1));
  bytes.add(u16(1), u16(0), u16(1), Label(1), 0.25f, 80000, u16(11), u16(12));
  if (v >= 265) bytes.add(100, 200, 300);
  bytes.add(u8(1), 1.0f, u8(0), calibrationKind);
  if (v >= 264) bytes.add(u16(4));
  bytes.add(u16(256));
  // Kind 1 stores two floats for each of four cells and kind 2 only the slope. Any other kind has
  // nothing here.
  if (calibrationKind == 1) bytes.align(4).add(0.5f, 3.0f).fill(3 * 8);
  if (calibrationKind == 2) bytes.align(4).add(3.0f).fill(3 * 4);
  return bytes.bytes();
}

TEST_F(InkSourcesTest, LoadsEveryVersion) {
  ASSERT_TRUE(engine.registerType(describe<OldBundle>(KindConcrete, 3)));
  Bench b(engine, Ab);
  b.addInk(Tick);
  OldBundle::alphabet = b.attachment.labelSource;
  for (u16 v = 256; v <= 268; v++) {
    SCOPED_TRACE(v);
    // Alternates, so that forms with and without the raster network occur on both sides of the
    // version changes.
    const bool rasterStage = v % 2 == 0;
    EXPECT_EQ(bool(engine.load(storedModel(InkCandidateModel::typeId, v, rasterStage))), v >= 264);
    const host::Object bundle = engine.load(storedModel(OldBundle::typeId, v, rasterStage));
    ASSERT_TRUE(bundle);
    InkCandidateModel& model = *bundle.as<OldBundle>()->model;
    const Parameters& p = model.parameters();
    const RasterFeatureStage::Parameters& stage = p.rasterStageParams;
    if (rasterStage) {
      EXPECT_EQ(std::tuple(stage.rightVariance, stage.xReferenceMode, stage.maxGroupStrokes, stage.rejectClass,
                           stage.acceptThreshold, stage.keepRejectClass, stage.coverageMode, stage.meanYMode),
                v >= 259 ? std::tuple(0.75f, 1, 3, 2, 0.5f, 1u, 0u, 0) : std::tuple(0.75f, 0, 2, 1, -1.0f, 0u, 1u, 1));
    }
    EXPECT_EQ(p.resampleThreshold, v >= 259 ? 0.9f : 0);
    EXPECT_EQ(p.groupModels[0].sources[RunSource].weightValue, v >= 259 ? 2 : 1);
    EXPECT_EQ(p.groupModels[0].shapeGrids.rows[0] + p.groupModels[0].analyzerShorts[1], 16);
    // Before 262 the switch was not stored and follows from whether the form holds a raster
    // network.
    EXPECT_EQ(p.noRasterNet, v >= 262 ? 7 : !rasterStage);
    EXPECT_EQ(std::tuple(p.pairCostFirst, p.pairCostSecond, p.costThresholds[2]),
              v >= 265 ? std::tuple(3, 2, 300) : std::tuple(10, 10, CostImpossible));
    EXPECT_EQ(p.endCostOffset, v >= 266 ? 1.5f : 0);
    EXPECT_EQ(p.commaSizeLimit, v >= 267 ? 5 : 10);
    EXPECT_EQ(p.markLabelsOn, v >= 268);
    EXPECT_EQ(std::tuple(p.pruneCostLimit, p.pruneMinCount, p.pruneMaxCount), std::tuple(80000, 11, 12));
    EXPECT_EQ(model.classIndexLimit(ctx), 3);
    ASSERT_TRUE(b.attachCopyOf(&model) && b.runTo());
    EXPECT_EQ(b.costs(), (Costs{{"a", Half}, {"b", Quarter}}));
    EXPECT_NEAR(b.detail("a"), 0.5, 1e-6);
    b.model.reset();
  }

  // Calibration by slopes alone, also when saved again.
  host::Object sloped = engine.load(storedModel(InkCandidateModel::typeId, 268, false, 2));
  // The second load shows that saving keeps the slopes of a kind that has no other numbers.
  ASSERT_TRUE(sloped && (sloped = engine.load(engine.save(sloped).value())));
  EXPECT_EQ(sloped.as<InkCandidateModel>()->parameters().weightCalibration.cell(0, 0).slope, 3);

  // A kind of calibration that has no matrix.
  host::Object unknown = engine.load(storedModel(InkCandidateModel::typeId, 268, false, 3));
  ASSERT_TRUE(unknown);
  EXPECT_TRUE(engine.load(*engine.save(unknown)));

  // Version 258 takes the path on which most of the later fields are filled in with defaults, so
  // damage is tried there too.
  sweepDamagedForm(engine, storedModel(OldBundle::typeId, 258, false), [&](host::Object& bundle) {
    if (b.attachCopyOf(bundle.as<OldBundle>()->model.get())) b.runTo();
    b.model.reset();
  });
}

}  // namespace
}  // namespace tavorine
