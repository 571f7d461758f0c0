/*
 * Drawn text goes through an InkReader, and what the classifier then answers is compared as text,
 * as costs or as a checksum. The helper readAll walks positions and spans and lets read question
 * one segment at a time, so two readers can be compared as plain vectors. Later tests feed broken
 * strokes, compare time and memory for short and long ink, count allocations, and make allocations
 * fail.
 */
#include <ctime>
#include <limits>

#include "classifiers/alphabetic_ink_fixture.h"

namespace tavorine {
namespace {

/// What a decoder can learn of all labels of a segment.
struct Reading {
  std::vector<Cost> costs;
  // Two entries for each label, probability then score, and a last one for the whole segment.
  std::vector<f32> values;
  // Indexed by rank, unlike costs, which is indexed by label.
  std::vector<Label> ranked;
  // Compares floats exactly, so a single NaN among the values makes two readings unequal.
  bool operator==(const Reading&) const = default;
};

Reading read(InkReader& reader, i32 position, i32 span) {
  Context& ctx = reader.ctx;
  AlphabeticInkClassifier& classifier = *reader.classifier;
  // The segment is selected before its labels are asked about, as the fixed-output fixture does
  // too.
  classifier.selectSegment(ctx, position, span, 0, nullptr);
  Reading reading;
  for (Label label = 0; label < letters.size(); label++) {
    // The step points at this local. It starts at 0 for each label, so nothing carries over from
    // the label before.
    Cost cost = 0;
    PathStep step{};
    step.position = position;
    step.hypothesis = u16(span);
    step.label = label;
    step.cost = &cost;
    const bool isPossible = classifier.checkSegmentLabel(ctx, &step);
    // The returned flag and the cost must tell the same story: refused means a cost of at least
    // CostImpossible.
    EXPECT_EQ(isPossible, cost < CostImpossible);
    reading.costs.push_back(cost);
    reading.values.push_back(classifier.getLabelProbability(ctx, position, span, label));
    reading.values.push_back(classifier.getRankedLabelScore(ctx, position, span, label));
    // Here the loop variable serves as a rank, which works because there are as many ranks to ask
    // for as labels.
    reading.ranked.push_back(classifier.getRankedLabel(ctx, position, span, label));
  }
  reading.values.push_back(classifier.getSegmentProbability(ctx, position, span));
  return reading;
}

// The order is by position, then by span. Equal results therefore also mean equally many segments,
// not just equal scores.
std::vector<Reading> readAll(InkReader& reader) {
  std::vector<Reading> all;
  for (i32 position = 0; position < reader.classifier->getPositionCount(reader.ctx); position++) {
    for (i32 span = 0; span < reader.classifier->getSpanCount(reader.ctx, position); span++) {
      all.push_back(read(reader, position, span));
    }
  }
  return all;
}

TEST_F(AlphabeticInk, ReadsText) {
  // The model is replaced by its stored and reloaded form, so all the reading below runs on the
  // loaded copy.
  const auto stored = engine.save(model);
  ASSERT_TRUE(stored && (model = engine.load(*stored))) << std::hex << engine.lastError();
  for (const char* text : {"t", "tool", "lion", "x-x", "toil soon", "civil"}) {
    // Six texts under nine flag sets make 54 readers, a new one each time, so no state passes from
    // one combination to the next.
    for (const u32 flags : {0x0u, 0x1u, 0x2u, 0x4u, 0x100u, 0x200u, 0x300u, 0x302u, 0x103u}) {
      InkReader reader(engine, model);
      reader.classifier->setRecognizerFlags(ctx, flags);
      ASSERT_TRUE(reader.isReady && reader.write(drawnText(text)) && reader.run()) << std::hex << engine.lastError();
      EXPECT_EQ(reader.text(), text) << "with flags " << std::hex << flags;
    }
  }
}

// ---- the same ink, the same scores ----

TEST_F(AlphabeticInk, ScoresInkAlikeWhereverItLies) {
  // Uses a new reader for each ink, so the second reading cannot profit from results of the first.
  const auto readings = [&](const DrawnInk& ink) {
    InkReader reader(engine, model);
    EXPECT_TRUE(reader.write(ink) && reader.run());
    return readAll(reader);
  };
  const DrawnInk ink = drawnText("tilt ox");
  const std::vector<Reading> original = readings(ink);
  for (const auto [x, y] : {std::array{5000.0f, -777.0f}, {-64.0f, 3.0f}}) {
    DrawnInk moved = ink;
    for (DrawnStroke& stroke : moved) {
      for (auto& point : stroke) point = {point.x + x, point.y + y};
    }
    // The comparison is exact: a shift may not change even the last bit of a probability.
    EXPECT_EQ(readings(moved), original) << x;
  }
}

TEST_F(AlphabeticInk, ScoresInkAlikeHoweverItComes) {
  const DrawnInk ink = drawnText("tilt ox");
  InkReader whole(engine, model), growing(engine, model);
  ASSERT_TRUE(whole.write(ink) && whole.run());
  // A run after each stroke makes the classifier revise a reading it has already finished, while
  // the other reader sees all strokes before its only run.
  for (const DrawnStroke& stroke : ink) ASSERT_TRUE(growing.write(stroke) && growing.run());
  EXPECT_EQ(growing.text(), whole.text());
  EXPECT_EQ(readAll(growing), readAll(whole));
}

/// The number holds for x86-64 and 32-bit ARM. It changes with the features and with the drawn letters.
TEST_F(AlphabeticInk, ScoresInkAlikeOnEveryProcessor) {
  u64 checksum = 0;
  // The multiplication after the xor makes the order of the costs count, and the u64 wraps by
  // definition. Zeros at the very start leave no trace, since (0 ^ 0) times anything is 0.
  const auto mix = [&](Cost cost) { checksum = (checksum ^ u32(cost)) * 0x100000001B3; };
  for (const u32 flags : {0x0u, 0x1u, 0x102u, 0x200u}) {
    InkReader reader(engine, model);
    reader.classifier->setRecognizerFlags(ctx, flags);
    ASSERT_TRUE(reader.write(drawnText("tool box-", 3.5f, 200, 37)) && reader.run());
    // Only the integer costs are mixed in; the floating-point values and the ranking stay out of
    // the number.
    for (const Reading& reading : readAll(reader)) std::ranges::for_each(reading.costs, mix);
    for (i32 position = 1; position < reader.classifier->getPositionCount(ctx); position++) {
      // Four kinds by four shapes, -1 to 2, give 16 steps and 32 costs for each position.
      // Reordering these loops or adding a kind changes the checksum although no score has
      // changed.
      for (const StepKind kind : {StepKind::Join, StepKind::LineBreak, StepKind::Space, StepKind::Gap}) {
        for (i8 shape = -1; shape < 3; shape++) {
          // The previous shape cycles with the position: 1 for position 1, 2 for position 2, 0 for
          // position 3.
          const InkStep step = {.position = position, .kind = kind, .shape = shape, .previousShape = i8(position % 3)};
          mix(reader.boundaryCost(step));
          mix(reader.contextCost(step));
        }
      }
    }
  }
  EXPECT_EQ(checksum, 6015465310986819813u);
}

// ---- strange ink, much ink ----

TEST_F(AlphabeticInk, SurvivesStrangeStrokes) {
  constexpr f32 NaN = std::numeric_limits<f32>::quiet_NaN(), Huge = std::numeric_limits<f32>::max();
  // Covers no points, no usable number, an extent that overflows f32 (Huge minus -Huge is
  // infinite), good and broken coordinates mixed, and a height close to zero.
  const DrawnInk strange = {{},
                            {{NaN, NaN}},
                            {{-Huge, Huge}, {Huge, -Huge}},
                            {{0, 0}, {NaN, 5}, {9, std::numeric_limits<f32>::infinity()}},
                            {{1 << 24, 0}, {-(1 << 24), 1}},
                            {{0.5f, 0}, {0.5f, 1e-30f}},
                            {}};
  for (const u32 flags : {0x0u, 0x4u, 0x10u}) {
    for (const bool isGuided : {false, true}) {
      InkReader reader(engine, model);
      reader.classifier->setRecognizerFlags(ctx, flags);
      // The guide is broken as well: its baseline is NaN and its height 0.
      if (isGuided) reader.classifier->setGuideByKind(ctx, 1, NaN, 0, 0);
      for (const DrawnStroke& stroke : strange) {
        // Strokes without points are refused, the others are accepted however odd their
        // coordinates.
        EXPECT_EQ(reader.write(stroke), !stroke.empty());
        // Must succeed even after the first stroke, which was refused, so there is no ink at all
        // yet.
        EXPECT_TRUE(reader.run());
      }
      // The result does not matter, but building the text from such ink has to come to an end.
      reader.text();
      EXPECT_TRUE(reader.write(drawnText("ox")) && reader.run());
      const std::string text = reader.text();
      // The strange strokes may be read as something in front, so just the end of the text is
      // compared.
      EXPECT_TRUE(text.ends_with("ox")) << text;
    }
  }
}

TEST_F(AlphabeticInk, GrowsInProportion) {
  struct Effort {
    // Starts at the maximum so that the first round always replaces it.
    f64 seconds = std::numeric_limits<f64>::max();
    size_t bytes = 0;
  };
  const auto effortFor = [&](const DrawnInk& ink) {
    Effort least;
    // The shortest of three rounds counts, which keeps a disturbance in one round out of the
    // ratio. The bytes are those of the last round.
    for (u32 round = 0; round < 3; round++) {
      // Taken before the reader exists, so the difference includes the reader itself.
      const size_t before = engine.liveBytes();
      InkReader reader(engine, model);
      Listener listener;
      reader.pipeline->attachPipelineConsumer(&listener);
      const std::clock_t start = std::clock();
      reader.classifier->configureStepping(ctx);
      EXPECT_TRUE(reader.write(ink) && reader.classifier->prepareRecognition(ctx));
      for (u8 done = 0; !done;) EXPECT_TRUE(reader.classifier->classifyInk(ctx, -1, 0, &done));
      least.seconds = std::min(least.seconds, f64(std::clock() - start) / CLOCKS_PER_SEC);
      least.bytes = engine.liveBytes() - before;
    }
    return least;
  };
  // Appends the stroke ten places from the end until there are enough: with 12 strokes the next is
  // a copy of stroke 2. Fewer than ten to begin with would make the unsigned index wrap.
  const auto repeated = [](DrawnInk ink, size_t count) {
    while (ink.size() < count) ink.push_back(ink[ink.size() - 10]);
    return ink;
  };
  const DrawnInk line = drawnText("ocunsvzlcnou"), heap(10, drawnText("o")[0]);
  // The line grows from 100 to 1000 strokes, the heap, one stroke on top of itself, from 100 to
  // 10000.
  for (const auto& [ink, factor] : {std::pair(line, 10u), std::pair(heap, 100u)}) {
    const Effort some = effortFor(repeated(ink, 100)), many = effortFor(repeated(ink, 100 * factor));
    // For the line the limit is 30 times the time for 10 times the ink. Quadratic growth would
    // take about 100 times as long and fail.
    EXPECT_LT(many.seconds, 3 * factor * some.seconds);
    EXPECT_LT(f64(many.bytes), 1.5 * factor * f64(some.bytes));
  }
}

TEST_F(AlphabeticInk, AllocatesNothingForFurtherSegments) {
  InkReader reader(engine, model);
  Listener listener;
  reader.pipeline->attachPipelineConsumer(&listener);
  const auto allocationsFor = [&](const char* text) {
    EXPECT_TRUE(reader.classifier->resetClassifierInput(ctx, 1) && reader.write(drawnText(text)));
    reader.classifier->configureStepping(ctx);
    EXPECT_TRUE(reader.classifier->prepareRecognition(ctx));
    // Counting starts after preparation, so only what classifyInk itself allocates is compared.
    const u64 before = engine.allocationCount();
    u8 done;
    EXPECT_TRUE(reader.classifier->classifyInk(ctx, -1, 0, &done));
    return engine.allocationCount() - before;
  };
  EXPECT_GT(allocationsFor("tiltxoxnuvsc"), 0u);
  // The same ink again, then shorter ink, must manage with the memory that the first call
  // obtained.
  EXPECT_EQ(allocationsFor("tiltxoxnuvsc"), 0u);
  EXPECT_EQ(allocationsFor("soxt"), 0u);
  EXPECT_EQ(listener.resets, 3u);
}

TEST_F(AlphabeticInk, SurvivesFailingAllocations) {
  const DrawnInk ink = drawnText("tox");
  // Created outside the callback, so its own allocations are not among those made to fail.
  host::Object filter = engine.create(LabelFilterResource::typeId);
  forEachFailingAllocation(engine, [&] {
    LightPart<RecognitionPipeline> pipeline;
    Owned<AlphabeticInkClassifier> classifier = create<AlphabeticInkClassifier>(ctx);
    if (!pipeline.init(ctx) || !classifier || !classifier->attachClassifierResource(ctx, &resource)) return false;
    pipeline->attachPipelineRecognizer(classifier.get());
    pipeline->steppingSetting[StepSettleLag] = 2;
    classifier->setLabelFilter(ctx, filter.as<LabelFilterResource>());
    for (const DrawnStroke& stroke : ink) {
      // Both coordinates lie interleaved in the points, hence the stride of a whole point for
      // each.
      if (!classifier->addStroke(ctx, &stroke[0].x, sizeof stroke[0], &stroke[0].y, sizeof stroke[0],
                                 i32(stroke.size()))) {
        return false;
      }
    }
    classifier->configureStepping(ctx);
    if (!classifier->prepareRecognition(ctx)) return false;
    for (u8 done = 0; !done;) {
      if (!classifier->classifyInk(ctx, -1, 0, &done)) return false;
    }
    // Without a failure the run must also be complete, with one position for each stroke.
    return classifier->getPositionCount(ctx) == i32(ink.size());
  });
}

}  // namespace
}  // namespace tavorine
