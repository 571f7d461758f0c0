// Handwriting through the built library: the same ink always reads the same, strange ink and damaged models do no harm,
// and effort grows with the ink. A small model, made here by the same code, reads the drawn letters; the shipped one,
// which is trained anew from time to time, reads the samples.
#include <algorithm>
#include <ctime>
#include <fstream>
#include <limits>
#include <random>

#include "component.h"
#include "families/character_recognizer.h"
#include "labelled_ink.h"
#include "library_fixture.h"
#include "support/small_ink_model.h"

namespace tavorine {
namespace {

using Bytes = std::vector<u8>;
constexpr const char* shippedModel = TAVORINE_SOURCE_DIR "/models/latin.res";

/// Knows "t", "o", "l", "s" and "x".
const Bytes& smallModel() {
  // The bytes are made once, in an engine of their own, and outlive it. Only the saved form leaves
  // the lambda, so each test can load a fresh model into its own engine and nothing is shared
  // between engines.
  static const Bytes stored = [] {
    TestEngine engine{TavorineHWR};
    host::Object model = makeSmallInkModel(engine, {"t", "o", "l", "s", "x"});
    return engine.save(model).value();
  }();
  return stored;
}

/// What can be learnt of the ink: the candidates, and what each label of each segment costs.
struct Reading {
  std::vector<host::Candidate> candidates;
  // In a fixed order: by position, then span, then rank. That order is what makes two readings
  // comparable entry by entry.
  std::vector<Cost> costs;
  bool operator==(const Reading&) const = default;
  std::string text() const { return candidates.empty() ? "" : candidates[0].text; }
};

// Each test gets a fresh small model and a recognizer that uses it. The helpers act on the
// recognizer they are given, so a test can also bring its own.
class HandwritingTest : public LibraryTest {
 protected:
  host::Object makeRecognizer(const host::Object& model) {
    // A second host::Object is made from the model's handle for addResource, so the caller's model
    // can stay const. If the resource is refused the result is an empty object, which callers must
    // test before use.
    host::Object recognizer = engine.create(TypeId::SimpleRecognizer),
                 same(user, engine.ctx.handles->handleOf(engine.ctx, model.get(), 1));
    return engine.addResource(recognizer, same) ? std::move(recognizer) : host::Object();
  }
  // Adds to the ink already there and stops at the first refused stroke, leaving the accepted ones
  // before it in place.
  bool write(host::Object& recognizer, const DrawnInk& ink) {
    return std::ranges::all_of(ink,
                               [&](const DrawnStroke& stroke) { return engine.input(recognizer).stroke<f32>(stroke); });
  }
  std::string textOf(host::Object& recognizer) { return Reading{engine.candidates(recognizer), {}}.text(); }

  // Needs a run beforehand, since it asks the recognizer behind the host object about the segments
  // of that run.
  Reading readingOf(host::Object& recognizer) {
    Context& ctx = engine.ctx;
    auto& reader = *static_cast<CharacterRecognizer*>(recognizer.as<HostRecognizerRoot>()->target);
    Reading reading = {engine.candidates(recognizer), {}};
    for (i32 position = 0; position < reader.getPositionCount(ctx); position++) {
      for (i32 span = 0; span < reader.getSpanCount(ctx, position); span++) {
        // The segment is selected before its labels are checked, and once is enough for its 20
        // ranks.
        reader.selectSegment(ctx, position, span, 0, nullptr);
        for (u16 rank = 0; rank < 20; rank++) {
          PathStep step{};
          // The reference points into the vector and holds only until the next emplace_back, so
          // the step must be used up within this round. The answer of checkSegmentLabel is not
          // looked at: an entry is kept for every rank, and the lists of two readings stay in
          // line.
          Cost& cost = reading.costs.emplace_back(0);
          step.position = position;
          step.hypothesis = u16(span);
          step.label = reader.getRankedLabel(ctx, position, span, rank);
          step.cost = &cost;
          reader.checkSegmentLabel(ctx, step);
        }
      }
    }
    return reading;
  }
  Reading read(host::Object& recognizer, const DrawnInk& ink) {
    // An expectation rather than an assertion, because the assertion macros of GoogleTest return
    // without a value and cannot stand in a function that returns one. Clearing comes first, so
    // ink from an earlier call plays no part.
    EXPECT_TRUE(engine.clearInput(recognizer) && write(recognizer, ink) && engine.run(recognizer))
        << std::hex << engine.lastError();
    return readingOf(recognizer);
  }

  // The order matters: the recognizer is initialised from the model, and both need the engine of
  // the base class, which is constructed before them.
  host::Object model = engine.load(smallModel()), recognizer = makeRecognizer(model);
};

// ---- the same ink, the same reading ----

TEST_F(HandwritingTest, readsInkAlikeHoweverItComes) {
  const host::Object shipped = engine.loadFile(shippedModel);
  struct {
    host::Object recognizer;
    std::vector<DrawnInk> inks;
  } readers[] = {{makeRecognizer(model), {drawnText("tools lot"), drawnText("x")}}, {makeRecognizer(shipped), {}}};
  for (const char* name : {"hello", "hello_world", "year"}) {
    readers[1].inks.push_back(readInk(TAVORINE_SOURCE_DIR "/samples/" + std::string(name) + ".txt"));
  }
  for (auto& [reader, inks] : readers) {
    ASSERT_TRUE(reader) << std::hex << engine.lastError();
    for (const DrawnInk& ink : inks) {
      // The whole ink in a single run; this is the measure for the two other ways below.
      const Reading atOnce = read(reader, ink);
      EXPECT_NE(atOnce.text(), "");
      ASSERT_TRUE(engine.clearInput(reader));
      // Nothing is cleared between the runs, so each one sees all strokes so far and must extend
      // what the runs before it found.
      for (const DrawnStroke& stroke : ink) ASSERT_TRUE(write(reader, {stroke}) && engine.run(reader));
      // At the end of a step a segment may be kept that is given up when its neighbour is known: costs may differ.
      const Reading grown = readingOf(reader);
      EXPECT_EQ(grown.text(), atOnce.text()) << "stroke by stroke";
      // The comparison is one-sided. A label impossible at once may have a cost when the ink has
      // grown, say 500, but a label that costs 500 at once must cost 500 in both. The lists must
      // also be equally long.
      EXPECT_TRUE(
          std::ranges::equal(atOnce.costs, grown.costs, [](Cost a, Cost b) { return a == b || a == CostImpossible; }));
      DrawnInk moved = ink;
      for (DrawnStroke& stroke : moved) {
        for (auto& point : stroke) point = {point.x + 3000, point.y - 20000};
      }
      // Here the whole reading must match, every cost and score included, not just the text.
      EXPECT_EQ(read(reader, moved), atOnce) << "somewhere else";
    }
  }
}

/// The numbers hold for x86-64 and 32-bit ARM. They change with the features, the drawn letters and the small model.
TEST_F(HandwritingTest, readsInkAlikeOnEveryProcessor) {
  const Reading reading = read(recognizer, drawnText("tools lot"));
  u64 checksum = 0;
  // Order counts as well as value: costs 0, 1 give the factor itself, while 1, 0 give its square.
  // The product wraps at 64 bits, which is well defined for unsigned numbers. The cast to u32
  // keeps a negative cost from filling the upper half.
  for (const Cost cost : reading.costs) checksum = (checksum ^ u32(cost)) * 0x100000001B3;
  EXPECT_EQ(checksum, 13092219125443696189u);
  // An assertion, since the lines below index both candidates.
  ASSERT_EQ(reading.candidates.size(), 2u);
  EXPECT_EQ(reading.candidates[0].text, "tools lot");
  EXPECT_FLOAT_EQ(reading.candidates[0].score, 0.99892348f);
  EXPECT_EQ(reading.candidates[1].text, "toots lot");
}

// ---- strange ink, much ink ----

TEST_F(HandwritingTest, survivesStrangeStrokes) {
  constexpr f32 NaN = std::numeric_limits<f32>::quiet_NaN(), Huge = std::numeric_limits<f32>::max();
  // No points at all, a number that is none, and an infinite one in the second point: one bad
  // point is enough to refuse the whole stroke.
  const DrawnStroke refused[] = {{}, {{NaN, 0}}, {{0, 0}, {1, -std::numeric_limits<f32>::infinity()}}};
  for (const DrawnStroke& stroke : refused) {
    EXPECT_FALSE(engine.input(recognizer).stroke<f32>(stroke));
    EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  }
  // These are accepted. The width of the first, Huge minus -Huge, overflows f32 to infinity; the
  // second has almost no size; the third is a single point; the last has 50000 points in one
  // place.
  const DrawnStroke strange[] = {
      {{-Huge, Huge}, {Huge, -Huge}}, {{1e-30f, 0}, {0, 1e-38f}}, {{5, 5}}, DrawnStroke(50000, {7, 7})};
  for (const DrawnStroke& stroke : strange) {
    read(recognizer, {stroke, stroke});
    // Written without clearing, so the letters join the strange strokes. Those may be read as
    // anything, hence only the end of the text is compared.
    EXPECT_TRUE(write(recognizer, drawnText("so", 1000)) && engine.run(recognizer));
    EXPECT_TRUE(textOf(recognizer).ends_with("so")) << textOf(recognizer);
  }
  EXPECT_NE(read(recognizer, {{{1 << 24, 0}, {0, 1 << 24}}, {{0, 0}, {0, 99}}}).text(), "");
}

// Runs a tenth of the ink and then all of it, and compares the growth of time and memory with the
// factor ten of the ink.
TEST_F(HandwritingTest, takesEffortInProportionToTheInk) {
  struct Effort {
    f64 seconds;
    size_t bytes;
  };
  const auto effortFor = [&](const DrawnInk& ink) {
    Effort least = {std::numeric_limits<f64>::max(), 0};
    for (u32 round = 0; round < 3; round++) {
      host::Object reader = makeRecognizer(model);
      // Taken after the recognizer is made, so that only what the ink adds is counted and not the
      // fixed cost of a recognizer.
      const size_t before = engine.liveBytes();
      const std::clock_t start = std::clock();
      EXPECT_TRUE(write(reader, ink) && engine.run(reader));
      EXPECT_TRUE(!textOf(reader).empty() || ink.front()[0].x == ink.back()[0].x) << "only a heap has no reading";
      // The shortest time of three rounds counts, as other work on the machine can only lengthen
      // it. The bytes are simply those of the last round.
      least = {std::min(least.seconds, f64(std::clock() - start) / CLOCKS_PER_SEC), engine.liveBytes() - before};
    }
    return least;
  };
  // The line is 100 words of ten letters side by side; the heap is one stroke 10000 times in the
  // same place, where position gives no help in parting the strokes.
  DrawnInk line, heap(10000, drawnText("o")[0]);
  for (u32 word = 0; word < 100; word++) {
    std::ranges::copy(drawnText("lossolxosl", f32(word) * 1500), std::back_inserter(line));
  }
  for (const DrawnInk& ink : {line, heap}) {
    const Effort some = effortFor({ink.begin(), ink.begin() + ptrdiff_t(ink.size() / 10)}), all = effortFor(ink);
    EXPECT_LT(all.seconds, 6 * 10 * some.seconds) << "the square would be 100; a busy machine makes 35";
    // Memory does not depend on how busy the machine is, so its limit is much closer to ten: 15
    // times against 60 for the time.
    EXPECT_LT(f64(all.bytes), 1.5 * 10 * f64(some.bytes));
  }
}

// ---- damaged models ----

TEST_F(HandwritingTest, survivesDamagedModels) {
  // Flips the lowest bit, the highest bit or all bits, by the position modulo 3: byte 4 gets 0x80.
  // As no entry is zero, the byte always changes.
  constexpr u8 changes[] = {0x01, 0x80, 0xFF};
  // A failed assertion leaves only this lambda, which is why the loops below ask HasFailure
  // themselves.
  const auto damage = [&](const Bytes& stored, size_t at) {
    SCOPED_TRACE("byte " + std::to_string(at));
    ASSERT_FALSE(engine.load({stored.data(), at})) << "the rest is missing";
    const size_t blocks = engine.liveBlocks();
    Bytes changed = stored;
    changed[at] ^= changes[at % std::size(changes)];
    // A changed model may be refused or may load and read nonsense; both will do. What counts is
    // that the model and its reader, gone at the end of this block, leave as many live blocks as
    // before.
    if (const host::Object damaged = engine.load(changed)) {
      host::Object reader = makeRecognizer(damaged);
      if (reader && write(reader, drawnText("to")) && engine.run(reader)) textOf(reader);
    }
    ASSERT_EQ(engine.liveBlocks(), blocks);
  };
  for (size_t at = 0; at < smallModel().size() && !HasFailure(); at++) damage(smallModel(), at);

  // The shipped one is mostly weights: a look at its beginning and here and there.
  std::ifstream file(shippedModel, std::ios::binary);
  const Bytes shipped(std::istreambuf_iterator<char>(file), {});
  std::mt19937 random(1);
  // The first 200 bytes in order, then 200 drawn from a generator with a fixed seed, so a failure
  // comes back at the same byte for the same file.
  for (u32 i = 0; i < 400 && !HasFailure(); i++) damage(shipped, i < 200 ? i : random() % shipped.size());
}

// ---- what else the user may do ----

TEST_F(HandwritingTest, readsOnlyWhatAFilterAllows) {
  host::Object filter = engine.create(TypeId::LabelFilter);
  const auto& filters = api<LabelFilterApi>();
  ASSERT_TRUE(filters.labelFilterOpB(user, filter.handle()) &&
              filters.labelFilterClusterOpC(user, filter.handle(), "xl", 2) && engine.addResource(recognizer, filter));
  EXPECT_EQ(read(recognizer, drawnText("lx")).text(), "lx");
  // Looping over a member of the returned Reading keeps the whole temporary alive; a function
  // returning a reference into it would not.
  for (const host::Candidate& candidate : read(recognizer, drawnText("tolx")).candidates) {
    // The space is allowed besides the filter's letters, since it may part words.
    EXPECT_EQ(candidate.text.find_first_not_of("lx "), std::string::npos) << candidate.text;
  }
  ASSERT_TRUE(engine.removeResource(recognizer, filter));
  EXPECT_EQ(read(recognizer, drawnText("tolx")).text(), "tolx");
}

TEST_F(HandwritingTest, stopsWhenTheUserWishes) {
  const std::string text(60, 'o');
  i32 calls = 0;
  ASSERT_TRUE(write(recognizer, drawnText(text)));
  // The callback says yes to the first call and no to the second. The count of 2 below shows that
  // it is not asked again after its no.
  EXPECT_FALSE(engine.run(recognizer, [&](i32, i32) { return ++calls < 2; }));
  EXPECT_EQ(engine.lastError(), ErrorCancelled);
  EXPECT_EQ(calls, 2);
  EXPECT_TRUE(engine.candidates(recognizer).empty());
  // No ink is written again: a cancelled run gives no candidates but keeps the strokes, and the
  // next run reads them all.
  ASSERT_TRUE(engine.run(recognizer));
  EXPECT_EQ(textOf(recognizer), text);
}

TEST_F(HandwritingTest, failsCleanlyWithoutMemory) {
  forEachFailingAllocation(engine, [&] {
    // Loaded inside the lambda, hiding the fixture's model, so that the allocations of loading are
    // among those made to fail. Each step is tested before the next one uses its result.
    const host::Object model = engine.load(smallModel());
    host::Object reader = model ? makeRecognizer(model) : host::Object();
    return reader && write(reader, drawnText("so")) && engine.run(reader) && textOf(reader) == "so";
  });
}

}  // namespace
}  // namespace tavorine
