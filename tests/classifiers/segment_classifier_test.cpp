// The segment classifier, its parts and its resource, on ink and networks so plain that all can be worked out by hand.
#include <random>

#include "classifiers/fixed_output_fixture.h"
#include "classifiers/segment/classifier.h"
#include "resources/level_settings_probe.h"
#include "support/small_segment_model.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"
#include "tavorine/properties.h"

namespace tavorine {
namespace {

using Numbers = std::vector<i32>;
using Reader = CharacterRecognizer;
constexpr Cost Never = CostImpossible;
// Costs are negative logarithms in units of 1 / 8192. An even chance would cost 8192 ln 2 = 5678;
// the middle row lies a little beside it.
constexpr Cost Undecided = 5743;  // the middle row of the logistic table: 8192 ln(1 + exp(4 / 255))

// A test builds a resource with make(), hands it to begin(), draws ink, calls run() and then asks
// for costs. The types are registered in the constructor because make() and hire() create their
// objects by type id.
struct Segments : FixedOutputs {
  Segments() {
    const ExtendedTypeDescriptor types[] = {
        describe<SegmentClassifierResource>(KindConcrete, TypeId::ClassifierResource),
        describe<SegmentClassifier>(KindConcrete, Reader::familyId)};
    EXPECT_TRUE(engine.registerTypes(types));
  }

  /// The outputs are by feature group. Every stroke but a line's first is a piece, with a score of 3 / 4.
  host::Object make(const std::vector<std::string>& labels, const std::vector<Numbers>& outputs, u16 tag = 5,
                    u16 featureFlags = 0x0002) {
    host::Object object = engine.create(SegmentClassifierResource::typeId);
    auto& made = *object.as<SegmentClassifierResource>();
    // A label in angle brackets becomes a reserved entry, and its role is the member of the
    // alphabet that is to hold its index. Any other label is plain text.
    const std::map<std::string, Label HostAlphabet::*> roles = {{"<junk>", &HostAlphabet::reservedLabel1},
                                                                {"<bar>", &HostAlphabet::dashClass},
                                                                {"<gap>", &HostAlphabet::reservedLabel2}};
    std::vector<host::AlphabetEntry> entries;
    for (const std::string& label : labels) {
      entries.push_back(roles.contains(label) ? host::AlphabetEntry{.reserved = true, .role = roles.at(label)}
                                              : host::AlphabetEntry{.text = label});
    }
    made.labelSet = Owned(ctx, static_cast<HostAlphabet*>(engine.makeAlphabet(entries).give()));
    // The number of networks decides these flags. They have to be set before the features are
    // initialised below, since the sizes of the networks are taken from those features.
    made.featureFlags = u16(featureFlags | (outputs.size() > 1 ? 0x2000 : 0));
    made.classifierFlags = outputs.size() > 2 ? 0x1001 : 0;
    made.featureSizeA = 6;  // three strokes
    made.featureSizeB = made.featureSizeC = made.classifierParamB = 2;
    made.featureSizeD = 10;
    made.classifierParamA = 8;
    made.classifierParamC = made.classifierLimitA = made.classifierLimitB = 1;
    made.outputCount = u16(outputs[0].size());
    SegmentFeatures features;
    EXPECT_TRUE(features.init(ctx, made, 0));
    for (u32 group = 0; group < outputs.size(); group++) {
      std::vector<f32> sums;
      // The sums are logarithms of shares out of 32768, so where the shares of a network add up to
      // 32768 their exponentials add up to one: 16384 gives ln 0.5 = -0.693. The logarithm of zero
      // would be infinite; -50 stands in for it, a share of about 2e-22.
      for (const i32 share : outputs[group]) sums.push_back(share == 0 ? -50.0f : f32(std::log(share / 32768.0)));
      // The tag decides which inputs follow the features: one for context unless bit 4 is set, and
      // two for boundaries if bit 2 is. With 34 features, tag 5 makes 34 inputs, tag 1 makes 35
      // and tag 3 makes 37.
      const u32 inputCount = u32(features.vector(group).size()) + !(tag & 4) + (tag & 2);
      made.networksA[group] = blobWithSums(ctx, sums, inputCount, tag);
    }
    // The second output is the score: e to the power of its sum is 0.75, whatever the 16 inputs
    // are.
    made.baseNetwork = blobWithSums(ctx, {std::log(0.25f), std::log(0.75f)}, 16);
    std::ranges::copy(std::vector<f32>{1, 0.5f, 1}, made.baseFactors);
    made.scoreFactorA = made.workingFactorA = 0.5f;
    // The working factor is the stored factor negated, here -10.
    made.workingFactorB = -(made.scoreFactorB = 10);
    std::ranges::copy(std::vector<f32>{0, 12, 1, 10, 0.5f, -2}, made.scoreParams);
    EXPECT_TRUE(fillSegmentClasses(ctx, made, 3));
    return object;
  }
  // Each share is half the one before, and with junk they add up to 32768. Without junk 31744
  // remain, so that "b" has 8 / 31 of what counts.
  host::Object usual() { return make({"a", "b", "'", "d", "e", "<junk>"}, {{16384, 8192, 4096, 2048, 1024, 1024}}); }
  SegmentClassifierResource& resource() { return *model.as<SegmentClassifierResource>(); }

  /// A new classifier with a guide by which the ink is in the line's frame already.
  bool hire(const host::Object& object) {
    // The resource goes to the classifier only after the pipeline has it, and the guide comes
    // last. Tests that want another guide or none set it after this.
    dismiss();
    classifier = newObject<Reader>(ctx, SegmentClassifier::typeId);
    if (!classifier) return false;
    pipeline->attachPipelineRecognizer(classifier.get());
    return classifier->attachClassifierResource(ctx, object.as<ClassifierResource>()) && guide(0, 100);
  }
  void begin(host::Object object) {
    // The old classifier goes before the model it was working with is replaced.
    dismiss();
    model = std::move(object);
    ASSERT_TRUE(hire(model));
  }
  bool drawAll(const DrawnInk& ink) {
    return std::ranges::all_of(ink, [this](const DrawnStroke& stroke) { return draw(stroke); });
  }
  /// Upright strokes, each of them one position.
  bool drawStems(const Numbers& xs, f32 baseline = 0) {
    // A box without width is an upright line. Y grows downwards, so the stem stands on its
    // baseline and reaches 100 above it, one line height under the guide of hire().
    return std::ranges::all_of(xs, [&](i32 x) { return drawBox({f32(x), baseline - 100, f32(x), baseline}); });
  }
  Numbers lines() {
    Numbers found;
    for (i32 i = 0; i < classifier->getPositionCount(ctx); i++) found.push_back(classifier->positionGroupAt(ctx, i));
    return found;
  }
  Numbers rangeOf(i32 firstKey, i32 lastKey) {
    // The item starts as zeros, so a range that the classifier leaves unanswered reads as four
    // zeros.
    ResultItem item = {};
    CallerItemBuffer buffer = {&item, 1};
    classifier->getInputRange(ctx, firstKey, lastKey, 0, &buffer);
    return {item.start.input, item.start.point, item.end.input, item.end.point};
  }
  std::vector<f32> inputsOf(i32 position, i32 span, u32 group = 0) {
    f32 strokes;
    // Classifying leaves the inputs in the network, from which they are read back before another
    // call can replace them. The strokes' own output is not looked at.
    EXPECT_TRUE(classifier->classifyStrokeRange(ctx, position, span, &strokes));
    NeuralNetwork& network = *classifier->methods().getRecognizerParameter(ctx, classifier.get(), 0, group);
    std::vector<f32> inputs;
    for (u32 i = 0; i < network.shape().inputCount; i++) inputs.push_back(network.getInputF32(ctx, i));
    return inputs;
  }
  InkTrace traceOf(const DrawnInk& drawing) {
    WideSequenceList ink;
    InkTrace trace;
    // The frame is left at its default, so points come out in the units of the drawing, and the
    // classifier takes no part.
    EXPECT_TRUE(copyInk(ctx, drawing, ink) && StrokeTracer().trace(ctx, ink, 0, ink.count(), {}, trace));
    return trace;
  }
};

// ---- lines, frames and trace ----

TEST_F(Segments, partsLinesByTheirCosts) {
  const auto breaksOf = [&](const DrawnInk& drawing, bool asksEachTime) {
    WideSequenceList ink;
    EXPECT_TRUE(copyInk(ctx, drawing, ink));
    auto tracker = std::make_unique<StrokeStatsTracker>();
    Array<u32> breaks;
    for (u32 i = 0; i < ink.count(); i++) {
      EXPECT_TRUE(tracker->reserveStroke(ctx));
      tracker->trackStroke(ctx, ink.sequence(i));
      breaks.clear();
      // Either the tracker is asked after every stroke or only after the last. The list is cleared
      // each time, so both ways end with the answer for the whole ink, and these have to agree.
      // Each break is the index of a stroke that begins a line.
      EXPECT_TRUE((!asksEachTime && i + 1 < ink.count()) || tracker->segmentTrackedLines(ctx, breaks));
    }
    return Numbers(breaks.begin(), breaks.end());
  };
  // Stems of 75: a line of them costs 75 + 2.2 |477.9 / 75 - 18.75| = 102.2, and so much the jumps within one may cost.
  const auto stem = [](f32 x, f32 y = 0) { return DrawnStroke{{x, y}, {x, y + 75}}; };
  DrawnInk many;
  // Jumps of 1 cost about 0.12 each, 12 in all, far less than a new line. The break among 102
  // stems therefore comes from their number alone, and it is gone once one stem is taken away.
  for (i32 i = 0; i < 102; i++) many.push_back(stem(f32(i)));
  const std::pair<DrawnInk, Numbers> cases[] = {
      {{stem(0), stem(840)}, {}},  // 0.12 a unit
      {{stem(0), stem(860)}, {1}},
      {{stem(0), stem(-1660)}, {}},  // 0.1 (0.5 * 76 / 75 + 0.1) a unit
      {{stem(0), stem(-1710)}, {1}},
      {{stem(0), stem(50), stem(0, 200), stem(50, 200), stem(0, 400)}, {2, 4}},
      {{{{0, 0}, {9, 0}}, {{10, 0}, {19, 0}}}, {}},
  };
  for (const auto& [ink, breaks] : cases) {
    EXPECT_EQ(breaksOf(ink, false), breaks) << ink[1][0].x;
    EXPECT_EQ(breaksOf(ink, true), breaks);
  }
  EXPECT_EQ(breaksOf(many, false).size(), 1u);
  many.pop_back();
  EXPECT_EQ(breaksOf(many, false).size(), 0u);
}

TEST_F(Segments, findsTheFrameOfALine) {
  constexpr f32 NaN = std::numeric_limits<f32>::quiet_NaN();
  const DrawnStroke stem = {{0, 270}, {0, 310}}, dash = {{0, 10}, {100, 10}};  // the stem's mean is 290, its spread 20
  const auto ruled = [](u32 count, f32 first, f32 spacing, f32 height) {
    return RuledGuide{RuledGuide::Lines, count, first, spacing, height};
  };
  // The second guide has both a ruled line and a gap. Its case expects 300 and 50, which are the
  // line's values, and not the 130 and 10 that the gap alone gives.
  RuledGuide byGap, yielding = ruled(1, 300, 0, 50);
  byGap.setByGap(100, 1, 40);
  yielding.setByGap(100, 1, 40);
  const struct {
    DrawnStroke stroke;
    RuledGuide guide;
    // Without a guide the band is centred on the mean height of the ink: 310 - 40 / 2 = 290 for
    // the stem, 35 - 50 / 2 = 10 for the dash. A single point still gets a height of 10. Guides
    // with a negative or tiny height, or with a first line that is no number, give the same frame
    // as none.
    f32 baseline, height;
  } cases[] = {
      {stem, {}, 310, 40},
      {dash, {}, 35, 50},
      {{{0, 0}, {200, 40}}, {}, 80, 120},
      {{{5, 5}}, {}, 10, 10},
      {stem, ruled(3, 200, 80, 20), 280, 20},
      {stem, ruled(3, 250, 80, 0), 250, 40},
      {stem, ruled(UINT32_MAX, 0, 100, 20), 300, 20},
      {stem, byGap, 130, 10},
      {stem, yielding, 300, 50},
      {dash, ruled(1, 0, 0, 0), 35, 50},
      {stem, ruled(1, 0, 0, -5), 310, 40},
      {stem, ruled(1, 0, 0, 1e-9f), 310, 40},
      {stem, ruled(2, NaN, 1, 20), 310, 40},
  };
  for (const auto& each : cases) {
    WideSequenceList ink;
    LineFrame frame;
    ASSERT_TRUE(copyInk(ctx, {each.stroke}, ink) && findLineFrame(ctx, ink, 0, 1, each.guide, {}, frame));
    // In the frame the baseline is 0 and the top of the body is -100. Both are checked, since one
    // point alone would not fix the scale. The message is the index of the case.
    EXPECT_NEAR(frame.fromInk({0, each.baseline}).y, 0, 1e-3) << &each - cases;
    EXPECT_NEAR(frame.fromInk({0, each.baseline - each.height}).y, -100, 1e-3) << &each - cases;
  }

  // A zigzag of height 50 that falls by 1 in 10 comes out level.
  DrawnStroke zigzag;
  // Even points lie on a baseline that falls by 2 for every 20 to the right, odd ones 50 above it.
  // Once level, they should come out near 0 and -100.
  for (i32 i = 0; i < 30; i++) zigzag.push_back({f32(20 * i), f32(200 + 2 * i - i % 2 * 50)});
  WideSequenceList ink;
  InkNormalizer normalizer;
  presetNormalizer(5, normalizer);
  LineFrame frame;
  ASSERT_TRUE(copyInk(ctx, {zigzag}, ink) && findLineFrame(ctx, ink, 0, 1, {}, normalizer, frame));
  for (u32 i = 0; i < 30; i++) EXPECT_NEAR(frame.fromInk(ink.points[i]).y, i % 2 ? -100 : 0, 8) << i;
  EXPECT_NEAR(frame.toInk(frame.fromInk({70, 30})).x, 70, 1e-3);

  // Moved as a whole by 10 the frame is still near, by 11 it is not; with the baseline kept, the
  // top may move by 8 but not by 9. The slope may differ by 0.06.
  const LineFrame earlier = {.baseline = 300, .topLine = 200, .bodyHeight = 80};
  const struct {
    f32 baseline, topLine, slope;
    bool isNear;
  } later[] = {{300, 200, 0.06f, true}, {300, 200, -0.061f, false}, {310, 210, 0, true},
               {289, 189, 0, false},    {300, 208, 0, true},        {300, 191, 0, false}};
  for (const auto& [baseline, topLine, slope, isNear] : later) {
    const LineFrame found = {.baseline = baseline, .topLine = topLine, .slope = slope, .bodyHeight = 80};
    EXPECT_EQ(found.isNear(earlier), isNear) << baseline << " " << topLine << " " << slope;
  }
}

TEST_F(Segments, cutsAtTurnsAndCrossings) {
  // The trace has a point every 10 units and keeps the true end, even if the last step is shorter.
  // The point numbers in the cases below count these steps.
  const InkTrace straight = traceOf({{{0, 0}, {35, 0}}});
  const Point<f32> points[] = {{0, 0}, {10, 0}, {20, 0}, {30, 0}, {35, 0}};
  EXPECT_TRUE(std::ranges::equal(straight.strokes.points, points));

  // For each position its point and its kind.
  const std::pair<DrawnInk, Numbers> cases[] = {
      {{{{0, 0}, {0, 80}, {0, -80}, {0, 0}}}, {0, 1, 8, 2, 24, 4}},
      {{{{0, 0}, {0, 70}, {0, -70}, {0, -10}}}, {0, 1}},                 // too near the ends
      {{{{0, 0}, {0, -80}, {0, -50}, {0, -200}}}, {0, 1, 11, 2}},        // a low turn clears a high one
      {{{{0, 0}, {0, -80}, {0, -40}, {0, -200}}}, {0, 1, 8, 4, 12, 2}},  // but not four points away
      {{{{0, 0}, {0, 100}, {30, 100}, {30, 0}}}, {0, 1, 13, 2}},
      {{{{0, 0}, {0, 100}, {-30, 100}, {-30, 0}}}, {0, 1}},  // round and to the left
      {{{{-52, 3}, {50, 3}}, {{0, 100}, {0, -100}}}, {0, 1, 12, 1, 22, 8}},
      {{{{-52, 3}, {50, 3}}, {{0, -100}, {0, 100}}}, {0, 1, 12, 1}},                                 // on the way down
      {{{{-102, 0}, {48, 0}, {48, -50}, {-2, -50}, {-2, -53}, {1, -53}, {1, 100}}}, {0, 1, 10, 8}},  // none in the loop
  };
  for (const auto& [ink, expected] : cases) {
    Numbers found;
    const InkTrace trace = traceOf(ink);
    // Flattened to point, kind, point, kind, so that one comparison covers the number of positions
    // as well.
    for (const TracePosition& position : trace.positions)
      found.insert(found.end(), {i32(position.point), position.flags});
    EXPECT_EQ(found, expected);
  }
}

// ---- what the networks read ----

TEST_F(Segments, describesPiecesToTheGapNetwork) {
  begin(usual());
  // After a stem at 0: an L of 40 by 30, and a dot.
  InkTrace trace = traceOf({{{0, 0}}, {{100, -80}, {100, -50}, {140, -50}}, {{60, -120}}});
  trace.positions[1].reach = 140;
  const f32 letter[] = {1,    -0.2f, -57.5f / 400, -0.795f, -0.845f, -0.825f, -0.5f, -0.5f,
                        0.5f, 0,     3 / 7.f,      0,       4 / 7.f, 0.25f,   0.2f,  0.15f};
  const f32 dot[] = {1, -0.3f, -0.3f, -0.995f, -0.995f, -0.9975f, -0.5f, -0.5f, 0.5f, 0, 0, 0, 0, -0.2f, 0, 0};
  // The pair's picture has 128 columns and 112 rows; the L takes 64 or 65 and 48 or 49 of them.
  const f32 pair[] = {1, -0.3f, -580 / 3600.f, -0.595f, -0.645f, -0.825f, -0.748f, -0.783f,
                      1, 0,     3 / 7.f,       0,       4 / 7.f, 0.15f,   -0.2f,   -0.2f};
  // The inputs cannot be read directly, so each is found from a score. The network has weights
  // only in the row of the score, and input 0 is constantly 1, which makes the logit 2 plus the
  // input under test.
  for (u32 input = 0; input < GapModel::InputCount; input++) {
    // The logit of the score is 2 and that input.
    const NetworkShape shape = {.networkTag = 1, .inputCount = GapModel::InputCount, .outputCount = 3};
    Owned<FloatMlp> network = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
    network->weights().first.weight(2, 0) = 2;
    // This adds instead of assigning, because for input 0 the weight of 2 is already there: the
    // logit is then 3, and 3 - 2 gives back the 1.
    network->weights().first.weight(2, input) += 1;
    resource().baseNetwork = create<PackedWeightBlob>(ctx);
    ASSERT_TRUE(resource().baseNetwork->importFloatWeights(ctx, network.get()));
    GapModel gaps;
    GapItems found;
    ASSERT_TRUE(gaps.init(ctx, resource()) && gaps.findItems(ctx, trace, 0, 0, 3, found));
    // The first stroke of a line is no piece, so three strokes make two single pieces and one
    // pair.
    ASSERT_TRUE(found.singles.scores.count() == 2 && found.pairs.scores.count() == 1);
    // The inverse of the logistic function, less the constant 2. An input of -0.995 gives a logit
    // of 1.005 and a score of 0.732, which leads back to -0.995.
    const auto inputOf = [](f32 score) { return std::log(score / (1 - score)) - 2; };
    EXPECT_NEAR(inputOf(found.singles.scores[0]), letter[input], 1e-3) << input;
    EXPECT_NEAR(inputOf(found.singles.scores[1]), dot[input], 1e-3) << input;
    EXPECT_NEAR(inputOf(found.pairs.scores[0]), pair[input], input == 6 || input == 7 ? 3e-3 : 1e-3) << input;
    // The line loses its last stroke and gets it back.
    ASSERT_TRUE(gaps.findItems(ctx, trace, 0, 3, 2, found));
    EXPECT_TRUE(found.singles.items.count() == 1 && found.pairs.items.empty());
    ASSERT_TRUE(gaps.findItems(ctx, trace, 0, 2, 3, found));
    EXPECT_TRUE(found.singles.items.count() == 2 && found.pairs.items.count() == 1);
  }
}

TEST_F(Segments, addsContextAndBoundariesToTheFeatures) {
  // Tag 3 adds three inputs to the 34 features: the context at 34, then whether the piece of ink
  // begins and ends at the edges of a stroke.
  begin(make({"a"}, {{32768}}, 3));
  // The last stroke goes down and up again, so its turn cuts it into positions 4 and 5. The first
  // of them ends inside the stroke and the second begins there, which is where the -1 in the cases
  // comes from.
  ASSERT_TRUE(drawStems({0, 100, 400, 450}) && draw({{900, -100}, {900, 0}, {900, -100}}) && run());
  const struct {
    i32 position, span;
    f32 weight, begins, ends;
  } cases[] = {
      {0, 0, std::exp(-1.0f), 1, 1},      // one height to the right, with a variance of a half
      {1, 0, 0, 1, 1},                    // too faint
      {3, 0, 1, 1, 1},                    // within the reach to the left
      {3, 1, std::exp(-2.53125f), 1, 1},  // 2.25 beyond it
      {4, 0, 0, 1, -1},
      {5, 0, 0, -1, 1},
  };
  for (const auto& each : cases) {
    const std::vector<f32> inputs = inputsOf(each.position, each.span);
    ASSERT_EQ(inputs.size(), 37u);
    // A piece counts with twice its score of 3 / 4, times its weight, less 1. Nothing near gives
    // -1 and a piece in full reach 0.5; the weight exp(-1) = 0.368 gives -0.448.
    EXPECT_NEAR(inputs[34], 1.5f * each.weight - 1, 1e-4) << &each - cases;
    EXPECT_TRUE(inputs[35] == each.begins && inputs[36] == each.ends) << &each - cases;
  }
}

TEST_F(Segments, ordersFeaturesAsTheResourceSaysAndWhereverTheInkIs) {
  const auto inputsWith = [&](u8 layout, f32 x) {
    begin(make({"a"}, {{32768}}, 5, 0x0111));
    // The layout has to be set between begin() and run(), since each call starts with a new
    // resource.
    resource().optionByte1 = layout;
    EXPECT_TRUE(draw({{x, -130}, {x + 60, -50}, {x + 60, 20}}) && run());
    return inputsOf(0, 0);
  };
  std::vector<f32> inputs = inputsWith(0, 0);
  // 70000 is beyond 16 bits, so equal inputs show that features are measured from the ink itself
  // and not from the origin.
  EXPECT_EQ(inputsWith(0, 70000), inputs);
  // Call the inputs A (0 to 5), B (6 to 11), C (12 to 41) and D (the rest). The first rotation
  // makes A C B D, the second D A C B, which is the order of layout 1.
  std::rotate(inputs.begin() + 6, inputs.begin() + 12, inputs.begin() + 42);
  std::rotate(inputs.begin(), inputs.begin() + 42, inputs.end());
  EXPECT_EQ(inputsWith(1, 0), inputs);
}

// ---- costs ----

TEST_F(Segments, costsLabels) {
  const auto cost = costOfShare;
  // Two strokes as one label: the cost of joining them, and the label's cost once for each stroke.
  const auto twice = [](i32 share) { return Undecided + 2 * costOfShare(share); };
  begin(usual());
  pipeline->steppingSetting[StepSegmentSpan] = 4;
  ASSERT_TRUE(drawStems({0, 50, 150, 150, 150, 150}) && run());
  // Three labels hold nine tenths of what is no junk; the fourth is the last to be kept.
  EXPECT_EQ(costsAt(0), (Numbers{cost(16384), cost(8192), cost(4096), cost(2048), Never, Never}));
  EXPECT_EQ(costsAt(1, 1), (Numbers{twice(16384), twice(8192), twice(4096), twice(2048), Never, Never}));
  EXPECT_EQ(costOf(0, 2, 1), Never) << "a prior of 5";
  // The strokes 2, 3 and 4 lie on the same place. Joining them costs nothing, so only three times
  // the label's cost is left.
  EXPECT_EQ(costOf(0, 4, 2), 3 * cost(16384));
  EXPECT_EQ(costOf(0, 5, 3), Never) << "more strokes than the features can take";
  // These labels lie beyond the six outputs of the network. Label 7 gets the cost of label 2, the
  // apostrophe.
  EXPECT_EQ((Numbers{costOf(6), costOf(7), costOf(8), costOf(9)}), (Numbers{Never, cost(4096), Never, Never}));
  // The ranking still lists label 4, whose cost is Never, but not the junk label 5.
  EXPECT_EQ(rankingAt(1, 1), (std::vector<Label>{0, 1, 2, 3, 4}));
  EXPECT_NEAR(classifier->getLabelProbability(ctx, 1, 1, 1), 8 / 31.0, 1e-4);
  EXPECT_NEAR(confidenceOf(1), 1 / (1 + std::exp(-0.575 / 4)), 1e-5);
  EXPECT_EQ(classifier->getSegmentProbability(ctx, 0, 0), confidenceOf(0));
  classifier->selectSegment(ctx, 2, 1, 0, nullptr);
  // 40960 is 5 * 8192, the prior of 5 for joining strokes that are one height apart. 85173 is 8192
  // ln 32768, the cost of the smallest share, 1 of 32768, counted for two strokes.
  EXPECT_EQ(ask(&Reader::checkSegmentLabelSecondary, {.position = 2, .span = 1}), 40960 + 2 * 85173);

  pipeline->steppingSetting[StepOptions] = StepOptionNoPruning;
  // Without pruning the prior of 5 is paid and not refused, but only labels that the listener
  // finds useful get a cost. Labels 1, 2, 3 and 5 stay at Never.
  listener.useful = {0, 4};
  ASSERT_TRUE(hire(model) && drawStems({0, 100}) && drawStems({0}, 1000) && run());
  EXPECT_EQ(costsAt(1, 1), (Numbers{40960 + 2 * cost(16384), Never, Never, Never, 40960 + 2 * cost(1024), Never}));
  EXPECT_EQ(costOf(0, 2, 1), Never) << "across lines";
}

TEST_F(Segments, combinesNetworksAndKeepsTheGapClassApart) {
  begin(make({"a", "b", "c"}, {{16384, 16384, 0}, {4096, 4096, 24576}, {2048, 30720, 0}, {2048, 0, 30720}}));
  pipeline->steppingSetting[StepOptions] = StepOptionNoPruning;
  ASSERT_TRUE(drawStems({0}) && run());
  // b: the root of 8192 and the root of a quarter of 30720, which is 87.
  EXPECT_EQ(costOf(0), costOfShare(4096));
  EXPECT_EQ(costOf(1), costOfShare(i32(isqrt(8192 * 87))));
  ASSERT_TRUE(classifier->setRecognizerFlags(ctx, NoClassifierGroupA | NoCandidateTrim) && run());
  // With one network of the second pair switched off, its partner is first joined with 4096,
  // giving 2896, and the result with 16384, giving 6888.
  EXPECT_EQ(costOf(0), costOfShare(i32(isqrt(isqrt(2048 * 4096) * 16384))));
  pipeline->candidateTableSelector = 2;
  // The table now chosen takes the confidence from a share of "a" that is 2048 of 32768.
  EXPECT_NEAR(confidenceOf(0), 1 / 16.0, 1e-5);
  EXPECT_EQ(classifier->getProgressScale(ctx), 3);

  begin(make({"a", "<gap>", "b", "c"}, {{12288, 32768, 12288, 8192}}));
  ASSERT_TRUE(drawStems({0}) && run());
  // The gap has half of the whole and is taken out before the letters are costed, so "c" has 8192
  // of the 32768 that the letters share. The gap's own half is given under label 4, past the
  // outputs, and label 1 stays at Never.
  EXPECT_EQ((Numbers{costOf(1), costOf(3), costOf(4)}), (Numbers{Never, costOfShare(8192), costOfShare(16384)}));
  EXPECT_EQ(rankingAt().size(), 3u);
  EXPECT_NEAR(classifier->getSegmentProbability(ctx, 0, 0), 1 / (1 + std::exp(-0.575 / 2)), 1e-5);
}

TEST_F(Segments, tellsBarsApart) {
  begin(make({"a", "<bar>", "-", "_", "\U000F0002", "\U000F0003"}, {{8192, 24576}}, 5, 0x0102));
  // The first bar goes 90 to the right and 30 back, so 30 of 120 units, a quarter, lead left. It
  // lies below the baseline, the second one well above.
  ASSERT_TRUE(draw({{0, 10}, {90, 10}, {60, 10}}) && draw({{300, -50}, {390, -50}}) && run());
  const auto cost = costOfShare;
  // A quarter of the way is to the left: 24576 / 4 / 0.9, and three times that.
  EXPECT_EQ(costsAt(0), (Numbers{cost(8192), Never, cost(24576), cost(24822), cost(6827), cost(20480)}));
  EXPECT_EQ(costsAt(1), (Numbers{cost(8192), Never, cost(24576), cost(24330), Never, cost(27307)}));
  EXPECT_EQ(rankingAt(), (std::vector<Label>{2, 0}));
}

TEST_F(Segments, costsBoundaries) {
  begin(usual());
  // Position 2 is the second half of a stroke, 3 is on the next line.
  ASSERT_TRUE(drawStems({0}) && draw({{50, -100}, {50, 0}, {50, -100}}) && drawStems({0}, 1000) && run());
  // The groups confirm the layout that the cases rely on: four positions, of which only the last
  // is on another line.
  ASSERT_EQ(lines(), (Numbers{0, 0, 0, 1}));
  using enum StepKind;
  // A boundary is asked about twice: when it is checked and when its cost is added to a path. The
  // whole numbers are multiples of 8192: 40960 is 5 of them, 49152 is 6 and 81920 is 10. Inside a
  // stroke there can be no space, and strokes on different lines cannot be joined.
  const struct {
    InkStep step;
    Cost checked, added;
  } cases[] = {
      {{.kind = Join}, Undecided, Undecided},
      {{.kind = Join, .category = LabelCategory::Gap}, 49152, 49152},
      {{.kind = Space}, 40960, 81920},
      {{.kind = Space, .category = LabelCategory::Closing}, 40960, 400},
      {{.kind = NoBreakSpace, .previousCategory = LabelCategory::Joiner}, 40960, Undecided},
      {{.kind = Space, .previousCategory = LabelCategory::AltQuote}, 40960, 0},
      {{.kind = Space, .category = LabelCategory::Gap}, 49152, Never},
      {{.kind = LineBreak}, 40960, Never},
      {{.position = 2, .kind = Space}, Never, Never},
      {{.position = 3, .kind = Join}, Never, Never},
      {{.position = 3, .kind = LineBreak}, 0, 0},
      {{.position = 3, .kind = StepKind::Gap}, Never, 0},
      {{.position = 4}, Never, Never},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(ask(&Reader::checkBoundary, each.step), each.checked) << &each - cases;
    EXPECT_EQ(ask(&Reader::addBoundaryCost, each.step), each.added) << &each - cases;
  }
  // Position p has the keys 2p for its start and 2p + 1 for its end. Keys 2 to 7 therefore run
  // from the start of position 1 to the end of position 3.
  EXPECT_EQ(rangeOf(0, 1), (Numbers{0, 0, 0, 1}));
  EXPECT_EQ(rangeOf(2, 7), (Numbers{1, 0, 2, 1}));
  // Keys in reverse order name what lies between two positions: from the end of position 2 to the
  // start of position 3.
  EXPECT_EQ(rangeOf(6, 5), (Numbers{1, 2, 2, 0}));
  EXPECT_EQ(rangeOf(1, 0), (Numbers{1, 0, 1, 0}));
  EXPECT_EQ(rangeOf(0, -1), (Numbers{0, 0, 0, 0}));
}

TEST_F(Segments, costsEnclosures) {
  begin(make({"a", "\U000F0001"}, {{32768}}));
  pipeline->flags |= RecognitionPipeline::AltPath;
  ASSERT_TRUE(drawBox({0, -100, 30, 0}) && drawBox({50, -100, 150, 0}) && drawBox({20, -130, 140, 15}) &&
              drawBox({400, -100, 450, 0}) && run());
  const auto costOfEnclosing = [&](i32 position, i32 first) {
    Cost cost = 0;
    // The step covers the strokes from first up to position, the last being the one that encloses.
    // Previous positions are counted in halves, hence the doubling. The classifier adds to the
    // cost through the pointer, so it has to begin at zero.
    PathStep step = {.position = position, .previousPosition = 2 * first, .label = 1, .cost = &cost};
    classifier->addContextCost(ctx, step);
    return cost;
  };
  // Room of 30, 30 and 15; 10 stick out; the stroke before reaches in by 10.
  EXPECT_EQ(costOfEnclosing(2, 1), 614 + 409);
  EXPECT_EQ(costOfEnclosing(3, 1), Never);
}

// ---- steps ----

TEST_F(Segments, goesBackOnlyAsFarAsNewInkCanMatter) {
  using Ranges = std::vector<std::array<i32, 3>>;
  const auto rangesOfRun = [&] {
    // Only the ranges of this run are wanted, so those of earlier runs are dropped first.
    listener.ranges.clear();
    EXPECT_TRUE(run());
    return listener.ranges;
  };
  begin(usual());
  pipeline->steppingSetting[StepSettleLag] = 4;
  ASSERT_TRUE(drawStems({0, 50, 100, 150, 200, 250}));
  // Each range holds its first position, its end, and that end less the lag of 4. Six positions
  // are thus reported in two parts, the second of which leaves 2 as the first open position.
  EXPECT_EQ(rangesOfRun(), (Ranges{{0, 4, 0}, {4, 6, 2}}));
  EXPECT_EQ(rangesOfRun(), Ranges{});
  ASSERT_TRUE(drawStems({300}));
  // A new stroke on the same line goes back to position 2, where the last run left off. A stroke
  // on a new line, further down, starts at 7 and goes back to nothing.
  EXPECT_EQ(rangesOfRun(), (Ranges{{2, 6, 2}, {6, 7, 3}}));
  ASSERT_TRUE(drawStems({0}, 1000));
  EXPECT_EQ(rangesOfRun(), (Ranges{{7, 8, 4}}));
  EXPECT_EQ(costOf(0, 4, 1), Undecided + 2 * costOfShare(16384));

  // All open positions lie in one stroke, so all ink is traced anew; under a larger guide it has fewer of them.
  ASSERT_TRUE(clear() && guide(0, 100) && draw({{0, 0}, {0, -100}, {0, 0}, {0, -100}, {0, 0}, {0, -100}, {0, 0}}) &&
              run());
  ASSERT_TRUE(guide(0, 200) && drawStems({50}));
  EXPECT_EQ(rangesOfRun().front(), (std::array{0, 4, 0}));

  ASSERT_TRUE(clear() && classifier->setRecognizerFlags(ctx, NoStepping) && drawStems({0, 50, 100, 150, 200}) &&
              prepare());
  // Run by hand, five positions are not done after the first step, which returns 0; the next one
  // finishes them and returns 1.
  EXPECT_EQ(step(2), 0);
  EXPECT_EQ(step(), 1);
}

TEST_F(Segments, readsAgainWhatALateStrokeLiesNear) {
  // All that "a" has over "b" is the piece of ink that lies near.
  begin(make({"a", "b"}, {{16384, 16384}}, 1));
  // Tag 1 puts the context input last, so the last index is the one that tells of ink nearby.
  const u32 inputCount = resource().networksA[0]->shape().inputCount;
  const NetworkShape shape = {.networkTag = 1, .inputCount = inputCount, .outputCount = 3};
  Owned<FloatMlp> network = create<FloatMlp>(ctx, shape, nullptr, FloatWeights{});
  // Row 1 belongs to "a" and all other weights are zero, so "a" leads "b" by exactly the value of
  // this input.
  network->weights().first.weight(1, inputCount - 1) = 1;
  Owned<PackedWeightBlob> blob = create<PackedWeightBlob>(ctx);
  ASSERT_TRUE(blob->importFloatWeights(ctx, network.get()));
  resource().networksA[0] = std::move(blob);

  // Under a guide all would be traced anew.
  ASSERT_TRUE(input().setGuideByKind(ctx, classifier.get(), 0, 0, 0, 0) && drawStems({0, 100}) && run());
  // With no piece near, the input is -1 and "a" costs 8192 ln(1 + e) = 10758.
  EXPECT_NEAR(costOf(0, 1), 8192 * std::log(1 + std::exp(1.0f)), 9);
  ASSERT_TRUE(drawStems({50}) && run());
  // The stem at 50 is drawn after the one at 100 but lies just to its left. The input of the older
  // position rises to 0.5 and the cost falls to 3884, which happens only if that position is read
  // again.
  EXPECT_NEAR(costOf(0, 1), 8192 * std::log(1 + std::exp(-0.5f)), 9);
}

TEST_F(Segments, readsInkThatComesStrokeByStrokeAsAtOnce) {
  begin(makeSmallSegmentModel(engine));
  DrawnInk ink = joinedText("nil inn lin", 0, true);
  for (const DrawnStroke& stroke : joinedText("ill lin", 500, true)) ink.push_back(stroke);
  const auto costsOf = [&](bool runsAfterEachStroke) {
    EXPECT_TRUE(clear() && input().setGuideByKind(ctx, classifier.get(), 2, 0, 500, 100));
    // In the slow way each stroke is followed by a run, so earlier positions are costed while the
    // line is still growing and have to be corrected later.
    for (const DrawnStroke& stroke : ink) EXPECT_TRUE(draw(stroke) && (!runsAfterEachStroke || run()));
    EXPECT_TRUE(run());
    Numbers costs = lines();
    // From position 3 on, a span of up to three strokes still leaves a stroke before it, so there
    // is a boundary to ask about.
    for (i32 position = classifier->getPositionCount(ctx) - 1; position > 2; position--) {
      for (u16 span = 0; span < 3; span++) {
        for (Label label = 0; label < 3; label++) costs.push_back(costOf(label, position, span));
        costs.push_back(ask(&Reader::checkBoundary, {.position = position, .span = span}));
      }
    }
    return costs;
  };
  EXPECT_EQ(costsOf(true), costsOf(false));
}

TEST_F(Segments, keepsEveryPositionInStepWithTheInk) {
  begin(make({"a", "b"}, {{16384, 16384}}, 3));
  std::mt19937 random(7);
  const auto upTo = [&](u32 most) { return f32(random() % most); };
  for (u32 round = 0; round < 12; round++) {
    // The lag goes from 1 to 12 over the rounds, so both short and long stretches of open
    // positions are tried.
    pipeline->steppingSetting[StepSettleLag] = i32(1 + round);
    ASSERT_TRUE(input().resetInput(ctx, classifier.get(), round % 2));
    std::vector<Numbers> known;  // as a decoder has seen them
    for (i32 stroke = 0; stroke < 15; stroke++) {
      // Strokes begin in one of three rows that are 150 apart, and mostly drift to the right by
      // steps of -20 to 39.
      DrawnStroke points = {{upTo(1000), 150 * upTo(3)}};
      for (f32 i = upTo(12); i > 0; i--) points.push_back({points.back().x + upTo(60) - 20, points[0].y + upTo(100)});
      listener.ranges.clear();
      ASSERT_TRUE(draw(points) && run());
      // A decoder keeps what lies before the start of a reported range and forgets the rest.
      // Whatever it has kept must still begin at the same stroke and point, or its paths would
      // name the wrong ink.
      for (const auto& range : listener.ranges) known.resize(std::min(known.size(), size_t(range[0])));
      for (i32 position = 0; position < classifier->getPositionCount(ctx); position++) {
        if (size_t(position) == known.size()) known.push_back(rangeOf(2 * position, 2 * position + 1));
        ASSERT_EQ(rangeOf(2 * position, 2 * position + 1)[0], known[size_t(position)][0]);
        ASSERT_EQ(rangeOf(2 * position, 2 * position + 1)[1], known[size_t(position)][1]);
      }
      // The last position has to end in the newest stroke, so no ink is left without a position.
      ASSERT_EQ(known.back()[2], stroke);
    }
  }
}

TEST_F(Segments, takesStrangeInputAndOtherResources) {
  begin(usual());
  EXPECT_TRUE(run());
  EXPECT_EQ(rangeOf(0, 1), (Numbers{0, 0, 0, 0}));
  EXPECT_FALSE(draw({}));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  const i32 whole[] = {0, -100, 0, 0};
  const auto* integers = interfaceOf<ShortInkInput<i32>>(ctx, classifier.get(), InkInputShortI32);
  // X and y are interleaved, so both strides are 8 bytes and y starts one number later. The two
  // points make the same stem as drawStems() at 0.
  ASSERT_TRUE(integers->addStroke(ctx, classifier.get(), whole, 8, whole + 1, 8, 2) && drawStems({50}) &&
              drawStems({0}, 1000) && run());
  EXPECT_EQ(lines(), (Numbers{0, 0, 1}));

  Model many = manyLabels();
  const host::Object larger = make(many.labels, {many.outputs[0]});
  pipeline->steppingSetting[StepSegmentSpan] = 9;
  // The new resource comes while the ink is still there, and the next run has to cost that ink
  // again with the new labels.
  ASSERT_TRUE(classifier->attachClassifierResource(ctx, larger.as<ClassifierResource>()) && run());
  EXPECT_EQ(costOf(1, 1, 1), Undecided + 2 * costOfShare(128));
  EXPECT_EQ(classifier->getSpanCount(ctx, -1), 9);

  // Only success is asked for: heights of zero, below zero, tiny and huge, and points far away,
  // almost equal or infinite must not make a run fail.
  for (const f32 height : {0.0f, -1.0f, 1e-30f, 1e30f}) {
    ASSERT_TRUE(clear() && guide(0, height) && draw({{1e7f, 1e7f}}) && draw({{0, 0}, {1e-30f, 0}}) &&
                draw({{-1e7f, 5}, {1e7f, 5}, {0, std::numeric_limits<f32>::infinity()}}) && run());
  }
  ASSERT_TRUE(classifier->attachClassifierResource(ctx, nullptr));
  EXPECT_FALSE(classifier->getLabelClasses(ctx));
  EXPECT_EQ(engine.lastError(), ErrorInvalidOperation);
}

// ---- the resource ----

TEST_F(Segments, refusesNetworksThatDoNotFit) {
  // Each change is made to a fresh model that is already attached, so that one fault at a time
  // reaches prepare().
  const std::function<void()> breaks[] = {
      [&] { resource().baseNetwork = blobWithSums(ctx, {0}, 16); },
      [&] {
        resource().baseNetwork = blobWithSums(ctx, {0, 0}, 15);
      },
      [&] { resource().networksA[0] = blobWithSums(ctx, std::vector<f32>(6), 34, 1); },
      [&] { resource().networksA[0] = blobWithSums(ctx, std::vector<f32>(5), 34); },
      [&] { resource().networksA[0] = blobWithSums(ctx, std::vector<f32>(resource().outputCount = 7), 34); },
      [&] { resource().optionByte1 = 1; },
  };
  for (const auto& spoil : breaks) {
    begin(usual());
    spoil();
    EXPECT_FALSE(prepare()) << &spoil - breaks;
    EXPECT_EQ(engine.lastError(), ErrorBadFormat);
  }
}

TEST_F(Segments, survivesItsStoredFormAndWhatDamageMakesOfIt) {
  model = make({"a", "<gap>", "<bar>", "-"}, {{16384, 16384, 16384}}, 3);
  resource().extraModels[0][1] = blobWithSums(ctx, {0});
  resource().extraModels[0][2] = blobWithSums(ctx, {0}, 1, 0);
  // 255 does not count towards the largest span, which is still 3 after loading.
  resource().labelSpanHigh[0] = 255;
  ASSERT_TRUE(resource().calibration.create(ctx, 4, 1) && engine.set(model, ClassifierScaleProperty, 2.0f));
  // Setting the property leaves the working factor as it was. It is worked out from the stored
  // factors on loading, which is why the copy has 2.
  EXPECT_EQ(resource().workingFactorA, 0.5f);
  {
    const host::Object loaded = engine.load(engine.save(model).value());
    const auto& copy = *loaded.as<SegmentClassifierResource>();
    EXPECT_TRUE(copy.workingFactorA == 2 && copy.workingFactorB == -10 && copy.spanLowMin == 1 &&
                copy.spanHighMax == 3);
    // Of the two extra models only the one with the default tag comes back; the one with tag 0 is
    // dropped.
    EXPECT_TRUE(copy.extraModels[0][1] && !copy.extraModels[0][2]);
  }
  sweepStoredForm(engine, model, [&](host::Object& damaged) {
    // Damaged forms may be refused at any of these steps. Where one gets through, its costs are
    // read too. The classifier is dismissed each time, before the damaged object goes.
    if (hire(damaged) && drawStems({0, 50}) && run()) costsAt(1, 1);
    dismiss();
  });
}

TEST_F(Segments, readsOlderStreams) {
  const auto bytesOf = [&](Owned<WeightBlob> blob) {
    std::vector<u8> bytes;
    // The sink gets the vector as its last argument and returns the number of bytes it took.
    const auto write = [](const void* from, u32 count, void* to) {
      std::copy_n(static_cast<const u8*>(from), count, std::back_inserter(*static_cast<std::vector<u8>*>(to)));
      return count;
    };
    {
      // The writer holds a pointer to the vector, so its life ends with this block, before the
      // vector is returned.
      Owned<StreamWriter> writer(ctx, statics<StreamWriter>(ctx).openSink(ctx, write, &bytes, 0));
      EXPECT_TRUE(blob->saveBlob(ctx, writer.get()));
    }
    return bytes;
  };
  const std::vector<u8> gaps = bytesOf(blobWithSums(ctx, {0, 0}, 16)),
                        labels = bytesOf(blobWithSums(ctx, {0, 0, 0, 0}, 34));
  const std::vector<u8> present = engine.save(model = usual()).value();
  const auto stored = [&](u16 version, u8 letter = 1) {
    StoredBytes bytes(SegmentClassifierResource::typeId, version);
    const bool hasAlphabet = version >= 514;
    if (hasAlphabet) {
      // The head is as it is today, up to the flags and sizes of the features.
      const u16 features[] = {2, 6, 2, 2, 10};
      // The five numbers are the feature flags and sizes as make() sets them. Where they are
      // found, the head ends. The first 16 bytes are left out, since StoredBytes is given the type
      // and version itself.
      const auto end = std::ranges::search(present, std::span(reinterpret_cast<const u8*>(features), 10)).begin();
      bytes.addAll(std::span(present.begin() + 16, end));
    } else {
      if (version >= 512) bytes.add(u16(269));
      bytes.add(u8(2), u16('x'), u16('y'));
    }
    // The lists by label further down have one element for each entry, so their lengths follow
    // from this number: nine with an alphabet, five for three classes without text and two
    // letters.
    const u32 entries = hasAlphabet ? 9 : 5;
    bytes.add(u16(2), u16(6), u16(2), u16(2), u16(10), u8(0)).fill(12);
    if (version >= 516) bytes.add(u8(2));
    // Streams before 269 are packed; an alignment of 1 adds nothing.
    bytes.align(version >= 269 ? 4 : 1).addAll(gaps).add(1.0f, 2.0f);
    if (version >= 517) bytes.add(3.0f);
    bytes.align(version >= 269 ? 4 : 1).addAll(labels).fill(3);
    // Three classes without text, then y.
    if (version < 513) bytes.fill(3, 255).add(letter, u8(2), u8(1), u8(0), u8(1));
    if (version == 513) bytes.fill(6, 255).add(u16(letter), u16(2), u16(1), u16(0), u16(1));
    bytes.fill(4, 255).fill(4, 2).add(0.5f, 10.0f).fill(12 * 4 + 3 * 2);
    if (version >= 515) bytes.add(u16(274));
    bytes.add(u8(1)).align(4).add(0u).fill(entries).add(u8(1)).align(4).add(0u).fill(entries).fill(entries, 255);
    if (version >= 274) bytes.fill(4 * entries);
    if (version >= 512) bytes.add(u16(256)).align(4).fill(4 * 2 * (entries - 4)).add(0.25f, 7.0f);
    return bytes.bytes();
  };
  for (const u16 version : std::vector<u16>{268, 269, 512, 513, 514, 515, 516, 517}) {
    SCOPED_TRACE(version);
    host::Object loaded = engine.load(stored(version));
    ASSERT_TRUE(loaded) << std::hex << engine.lastError();
    auto& old = *loaded.as<SegmentClassifierResource>();
    EXPECT_TRUE(old.outputCount == 4 && old.spanLowMin == 255 && old.spanHighMax == 2);
    // What a stream is too old to hold gets a default: 1 for this option, 0 for the third factor
    // and 0.575 for the slope.
    EXPECT_EQ(old.classifierOption, version >= 516 ? 2 : 1);
    EXPECT_EQ(old.baseFactors[2], version >= 517 ? 3 : 0);
    EXPECT_EQ(old.calibration.cell(version >= 514 ? 5 : 3, 0).slope, version >= 512 ? 7 : 0.575f);
    if (version < 514) {
      const HostAlphabet& alphabet = *old.labelSet;
      // An alphabet made from an old stream gives the classes without text the first three labels,
      // in the order gap, junk, bar.
      EXPECT_EQ((Numbers{alphabet.reservedLabel2, alphabet.reservedLabel1, alphabet.dashClass}), (Numbers{0, 1, 2}));
      EXPECT_EQ(labelOfUtf8(ctx, alphabet, "x"), 4);
    }
    // An old stream has to be fit for work as well: it is saved in the present form, loaded again
    // and used for a run.
    EXPECT_TRUE(engine.load(engine.save(loaded).value()) && hire(loaded) && drawStems({0}) && run());
    dismiss();
  }
  EXPECT_FALSE(engine.load(stored(513, 2))) << "there is no third code unit";
  // 267 is one below the oldest version that is read.
  EXPECT_FALSE(engine.load(stored(267)));
  EXPECT_EQ(engine.lastError(), ErrorBadFormat);
  sweepDamagedForm(engine, stored(512));
}

TEST_F(Segments, fillsSettingsByLevel) {
  model = make({"a"}, {{32768}, {32768}, {32768}, {32768}});
  LevelSettingsProbe probe(ctx, resource());
  EXPECT_EQ(probe.apply(1, 0, false), (Numbers{0x302, 0, -1, 60, 60, 60, -1, 75}));
  EXPECT_EQ(probe.apply(14, 3, false), (Numbers{0, 1, -1, 16, 16, 16, -1, 300}));
  // The last two rows differ in level but not in the other arguments. Only the first two results
  // change between them; the spans of 20 and the final 200 stay.
  EXPECT_EQ(probe.apply(2, 5, true), (Numbers{0x100, 0, -1, 20, 20, 20, -1, 200}));
  EXPECT_EQ(probe.apply(9, 5, true), (Numbers{0, 1, -1, 20, 20, 20, -1, 200}));
}

}  // namespace
}  // namespace tavorine
