// The filter that reads ink a first time, around the shipped bundle. That is trained anew from time to time, so only
// what any sound model reads is expected of it.
#include "core/object/making.h"
#include "ink/filters/character_line_filter.h"
#include "ink/measures/result_measures.h"
#include "labelled_ink.h"
#include "library_fixture.h"
#include "recognizer/recognition_filter/filter.h"
#include "recognizer/recognition_filter/segment_results.h"

namespace tavorine {
namespace {

using Strokes = std::vector<Stroke>;
using Ranges = std::vector<std::array<u16, 6>>;

Ranges numbersOf(const Array<ResultItem>& ranges) {
  Ranges numbers;
  // Start and end become three numbers each, the middle one being the stroke. The cast compiles
  // only if the item is exactly twelve bytes.
  for (const ResultItem& range : ranges) numbers.push_back(std::bit_cast<std::array<u16, 6>>(range));
  return numbers;
}

class RecognitionFilterTest : public LibraryTest {
 protected:
  /// A bundle with copies of the shipped one's models, and these filters before its own.
  CompositeParameterBlock blockLikeShipped(std::vector<InkFilter*> chain) {
    ClassifierResource* pattern = shipped.as<ClassifierResource>();
    // Each copy is given up as a plain pointer, for whatever is built from the block to take over.
    const auto copy = [&](auto* object) { return createInnerObject(ctx, object, pattern).give(); };
    const auto& parts = pattern->methods();
    CompositeParameterBlock block = {.reportedKind = ClassifierKind::Segments,
                                     .options = {.classifierIndex = ClassifierIndex::AlphabeticInk},
                                     .memberConstant = -1,
                                     .memberCount = 5,
                                     .memberLabel = LabelNone,
                                     .hypothesisModel = copy(parts.hypothesisModel(ctx, pattern)),
                                     .lattice = copy(parts.lattice(ctx, pattern)),
                                     .candidateModel = copy(parts.candidateModel(ctx, pattern)),
                                     .levels = {.levelBoxThreshold = 16},
                                     .precisionBoxDefaults = {8, 8, 8, 8, 8, 8}};
    std::ranges::fill(block.levels.levelOptionMasks, CompositeClassifierResource::AllSources);
    std::ranges::fill(block.levels.levelRecordDefaults, 100);
    std::ranges::fill(block.levels.levelPipelineWords, 1);

    InkProcessorParams& ink = block.inkBlock;
    parts.fillInkBlock(ctx, pattern, &ink);
    // This reads the shipped filters through `ink`, so it must come before the block's array is
    // replaced. Their copies follow the filters handed in.
    for (InkFilter* filter : std::span(ink.filters, ink.filterCount)) chain.push_back(copy(filter));
    auto* filters = static_cast<InkFilter**>(ctx.environment->allocate(ctx, sizeof chain[0], chain.size()));
    std::ranges::copy(chain, filters);
    ink.filters = filters;
    ink.filterCount = u32(chain.size());
    // Until here the block still points to the shipped bundle's own segmenters. They are replaced
    // with copies as the filters were.
    ink.firstSegmenter = copy(ink.firstSegmenter);
    ink.secondSegmenter = copy(ink.secondSegmenter);
    return block;
  }
  HostAlphabet* alphabet() { return shipped.as<ClassifierResource>()->labelSet.get(); }
  HostAlphabet* alphabetCopy() { return createInnerObject(ctx, alphabet(), nullptr).give(); }

  Owned<InkFilter> makeFilter(const std::vector<InkFilter*>& innerChain = {}, f32 exponent = 1) {
    // The inner filters are handed over with the block, so a caller must not use them again. An
    // exponent of 1 leaves the scores as they are.
    const RecognitionFilterBlock block = {blockLikeShipped(innerChain), alphabetCopy(), exponent};
    return newObjectFromBlock<InkFilter>(ctx, TypeId::SegmentRecognitionFilter, block);
  }
  /// Levels lines by their characters. It has been stored and loaded.
  host::Object bundleAround(Owned<InkFilter> filter) {
    const CharacterLineBlock lines = {.minGroups = 2, .fullBoundGroups = 6, .lowestAngle = -10, .highestAngle = 10};
    // The given filter comes first, then the one for lines, then the shipped ones.
    const CompositeParameterBlock block = blockLikeShipped(
        {filter.give(), newObjectFromBlock<InkFilter>(ctx, TypeId::CharacterLineFilter, lines).give()});
    host::Object bundle = engine.create(TypeId::ModelBundle, &block, sizeof block);
    // The block has no place for the alphabet, so it is set on the finished bundle, before that is
    // saved.
    bundle.as<ClassifierResource>()->labelSet = {ctx, alphabetCopy()};
    return engine.load(engine.save(bundle).value());
  }
  /// Empty on failure.
  std::string read(host::Object& bundle, const Strokes& strokes, const host::Progress& progress = {}) {
    host::Object recognizer = engine.create(TypeId::FullRecognizer);
    const auto write = [&](const Stroke& stroke) { return engine.input(recognizer).stroke<f32>(stroke); };
    // Any failure gives an empty string, a cancelled run too. Callers tell them apart by the
    // engine's last error.
    if (!recognizer || !engine.addResource(recognizer, bundle) || !std::ranges::all_of(strokes, write) ||
        !engine.run(recognizer, progress)) {
      return "";
    }
    const std::vector<host::Candidate> candidates = engine.candidates(recognizer);
    return candidates.empty() ? "" : candidates[0].text;
  }

  /// One more segment. An empty stroke stands for a box.
  void addSegment(ProcessedInk& ink, const Strokes& strokes, f32 x = 0) {
    // At least one stroke is needed, since the last stroke is worked out below as the count less
    // one. The segment begins after the strokes already there.
    const u32 first = ink.strokeCount();
    for (const Stroke& stroke : strokes) {
      // Every stroke, box or not, gets one sequence, one shape value and one entry in the
      // alternatives, so that one index fits all three.
      ASSERT_TRUE(openWideSequence(ctx, ink.ink) && ink.shapeValues.append(ctx, 0));
      for (const auto& point : stroke) ASSERT_TRUE(appendWidePointF32(ctx, ink.ink, point.x + x, point.y));
      // For a box this is the index its list is about to get, so it must be taken before the list
      // is appended. -1 marks ordinary ink.
      ASSERT_TRUE(ink.strokeAlternatives.append(ctx, stroke.empty() ? i32(ink.alternativeLists.count()) : -1));
      if (!stroke.empty()) continue;
      // The list holds a corner and a size: with x = 0 the box reaches from (0, 2) to (30, 42).
      // Its one entry is label 3 with score 1.
      ASSERT_TRUE(ink.alternativeLists.append(ctx, {x, 2, 30, 40}) &&
                  ink.alternativeLists.last().entries.append(ctx, {3, 1}));
    }
    ASSERT_TRUE(ink.segments.append(ctx, {.firstStroke = first, .lastStroke = ink.strokeCount() - 1}));
  }

  Context& ctx = engine.ctx;
  host::Object shipped = engine.loadFile(TAVORINE_SOURCE_DIR "/models/latin_words.res");
  const Strokes sentence = readInk(TAVORINE_SOURCE_DIR "/samples/sentence.txt");
  // The first two strokes of the sample, enough for quick readings.
  const Strokes word = {sentence.begin(), sentence.begin() + 2};
};

// ---- results by hand ----

TEST_F(RecognitionFilterTest, cutsRangesAtStrokesThatWereLeftOut) {
  ProcessedInk ink;
  addSegment(ink, Strokes(8, Stroke(10)));
  // The strokes that were read, by their numbers in the ink: 0, 3 and 5 were left out. Stroke i of
  // a reading is stroke fed[i] here.
  const u16 fed[] = {1, 2, 4, 6, 7};
  // Strokes 0 to 1 of the reading are 1 and 2 in the ink, neighbours, so one range will do.
  // Strokes 1 to 2 are 2 and 4, so the range is cut: the first piece runs to point 9, the last of
  // stroke 2, and the second starts at point 0 of stroke 4. A reading has no stroke 5, so the last
  // case is refused.
  const std::pair<ResultItem, Ranges> cases[] = {
      {{{8, 0, 3}, {9, 1, 5}}, {{8, 1, 3, 9, 2, 5}}},
      {{{8, 1, 3}, {9, 2, 5}}, {{8, 2, 3, 8, 2, 9}, {9, 4, 0, 9, 4, 5}}},
      {{{8, 0, 3}, {9, 4, 5}}, {{8, 1, 3, 8, 2, 9}, {8, 4, 0, 8, 4, 9}, {8, 6, 0, 9, 7, 5}}},
      {{{8, 0, 3}, {9, 5, 5}}, {}}};
  for (const auto& [range, expected] : cases) {
    Array<ResultItem> out;
    EXPECT_EQ(appendInkRanges(ctx, ink.ink, fed, range, out), !expected.empty());
    // A refused range must leave nothing behind in the output.
    EXPECT_EQ(numbersOf(out), expected);
  }
}

TEST_F(RecognitionFilterTest, ranksCandidatesAndTheEntriesOfBoxes) {
  // The second entry repeats label 4 and is dropped, so label 0 moves up to the second place.
  const LabelEntry entries[] = {{.label = 4, .score = 0.5f, .secondScore = 0.75f, .cost = 11},
                                {.label = 4, .score = 0.4f},
                                {.label = 0, .score = 0.3f, .cost = 12}};
  SegmentResult result;
  takeCandidates(ctx, entries, 2, result);
  // With the exponent 2 the first score goes from 0.5 to 0.25. Its second value, its cost and the
  // score of the next candidate stay as they were.
  EXPECT_EQ(std::tuple(result.labels[0], result.scores[0].score, result.scores[0].secondValue, result.costs[0]),
            std::tuple(4, 0.25f, 0.75f, 11));
  EXPECT_EQ(std::tuple(result.labels[1], result.scores[1].score, result.costs[1]), std::tuple(0, 0.3f, 12));
  // Places without a candidate hold markers, not leftovers.
  EXPECT_EQ(std::tuple(result.labels[2], result.costs[19]), std::tuple(LabelNone, CostImpossible));

  AlternativeList list = {1, 2, 30, 40};
  ClassModel model;
  // Ranked by score these give 1, 0, 4, 3. Labels 0 and 4 tie at 0.2 and keep their order, and
  // label 2 is left out for its score of 0.
  constexpr LabelAlternative scored[] = {{0, 0.2f}, {1, 0.7f}, {2, 0}, {3, 0.1f}, {4, 0.2f}};
  // Only labels 0 and 1 have a shape in this model. Label 4, third in the ranking, therefore has
  // no class to count.
  ASSERT_TRUE(list.entries.assign(ctx, scored) && model.labelPrimaryShape.assign(ctx, 2, 0) &&
              model.shapeBands.append(ctx, {0.5f, 1.5f, 0}));
  result = resultOfBox(list, &model);
  EXPECT_EQ(boxOfResult(result), (Box{1, 2, 31, 42}));
  EXPECT_EQ(std::vector(result.labels, result.labels + 5), (std::vector<Label>{1, 0, 4, 3, LabelNone}));
  EXPECT_EQ(std::tuple(result.classCounts[0], result.classBottoms[0][0], result.classTops[0][0], result.classCounts[2]),
            std::tuple(1u, -2.f, 1.f, 0u));
}

// ---- the filter by itself ----

TEST_F(RecognitionFilterTest, readsRunsBetweenBoxesWithoutEnclosingStrokes) {
  const Owned<InkFilter> filter = makeFilter();
  ProcessedInk plain, ink;
  addSegment(plain, word);
  // The long diagonal is to be left out, and the box splits the rest into two runs of the same
  // word: strokes 0 and 2, then strokes 4 and 5.
  addSegment(ink, {word[0], {{0, 0}, {900, 900}}, word[1], {}, word[0], word[1]});
  ink.shapeValues[0] = ink.shapeValues[1] = 0.5f;
  // While processing is disabled the filter succeeds but adds no results.
  ink.processingDisabled = 1;
  ASSERT_TRUE(filter->apply(ctx, ink) && ink.segmentResults.empty());
  ink.processingDisabled = 0;
  // The ink is filtered twice on purpose. The second pass must replace the results of the first,
  // or the count below would be too high.
  ASSERT_TRUE(filter->apply(ctx, plain) && filter->apply(ctx, ink) && filter->apply(ctx, ink));

  const u32 count = plain.segmentResults.count();
  ASSERT_GT(count, 0u);
  ASSERT_EQ(ink.segmentResults.count(), 2 * count + 1);
  EXPECT_EQ(resultCountOf(ink.segments[0]), 2 * count + 1);
  // Results follow the order of the ink, so the box's comes right after the first run's.
  EXPECT_EQ(boxOfResult(ink.segmentResults[count]), (Box{0, 2, 30, 42}));
  Box all = EmptyBox;
  for (u32 i = 0; i < count; i++) {
    const SegmentResult& expected = plain.segmentResults[i];
    SegmentResult behindBox;
    // The run behind the box starts at stroke 4, so its results are those of the plain word with
    // the stroke numbers moved by 4.
    ASSERT_TRUE(copySegmentResult(ctx, expected, behindBox, 4));
    EXPECT_TRUE(sameSegmentResult(ink.segmentResults[count + 1 + i], behindBox));
    // The first run skips stroke 1, so its stroke numbers differ from the plain word's by no
    // single offset. Costs and boxes are compared instead.
    EXPECT_EQ(ink.segmentResults[i].costs[0], expected.costs[0]);
    EXPECT_EQ(boxOfResult(ink.segmentResults[i]), boxOfResult(expected));
    EXPECT_GT(candidateCountOf(expected), 2u);
    EXPECT_GT(expected.classCounts[0], 0u);
    unionBox(all, boxOfResult(expected));
  }
  // Together the results cover exactly the word's ink, so no stroke got lost.
  EXPECT_EQ(all, boundsOfPointsF32(plain.ink.points));
}

TEST_F(RecognitionFilterTest, copiesTheResultsOfAnIdenticalSegment) {
  const Owned<InkFilter> filter = makeFilter();
  ProcessedInk before, ink;
  addSegment(before, {word[0], word[1], {}});
  ASSERT_TRUE(filter->apply(ctx, before));
  before.segmentResults[0].costs[0] = 4711;  // no reading gives this
  addSegment(ink, {word[0]});
  // The same strokes again, but 1000 further right and behind one more stroke. A copied result has
  // to be moved in both respects.
  addSegment(ink, {word[0], word[1], {}}, 1000);
  // This is an index into the segments of `previous`, not of this ink.
  ink.segments[1].identicalSegment = 0;
  ink.previous = &before;
  ASSERT_TRUE(filter->apply(ctx, ink) && filter->apply(ctx, ink));

  const std::span<SegmentResult> copies = resultsOf(ink, ink.segments[1]);
  ASSERT_EQ(copies.size(), before.segmentResults.count());
  // The copied results are stored first and the newly read ones after them, although the segment
  // that is read comes first in the ink.
  EXPECT_EQ(ink.segments[0].firstResult, copies.size());
  EXPECT_GT(resultCountOf(ink.segments[0]), 0u);
  for (u32 i = 0; i < copies.size(); i++) {
    SegmentResult expected;
    // Stroke numbers move by 1, for the stroke of the segment before, and only x is shifted below.
    ASSERT_TRUE(copySegmentResult(ctx, before.segmentResults[i], expected, 1));
    expected.minX += 1000;
    expected.maxX += 1000;
    EXPECT_TRUE(sameSegmentResult(copies[i], expected)) << i;
  }
}

TEST_F(RecognitionFilterTest, refusesToWorkWithoutABundle) {
  ProcessedInk ink;
  host::Object empty = engine.create(TypeId::SegmentRecognitionFilter);
  EXPECT_FALSE(empty.as<InkFilter>()->apply(ctx, ink));
  EXPECT_EQ(engine.lastError(), ErrorNotReady);
  EXPECT_FALSE(engine.save(empty));
  const RecognitionFilterBlock block = {};
  // A block that is one byte short is refused as an argument, whereas the filter made with no
  // block at all exists but is not ready.
  EXPECT_FALSE(engine.create(TypeId::SegmentRecognitionFilter, &block, sizeof block - 1));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
}

TEST_F(RecognitionFilterTest, isStoredAsItsBundleAndItsExponent) {
  host::Object filter = engine.adopt(makeFilter({}, 2).give());
  const std::vector<u8> stored = engine.save(filter).value();
  host::Object loaded = engine.load(stored);
  EXPECT_TRUE(engine.save(loaded) == stored);
  // Without its first 16 and its last 4 bytes, what is stored is a complete bundle that loads by
  // itself.
  EXPECT_TRUE(engine.load(std::span(stored).subspan(16, stored.size() - 20)).isA(TypeId::ModelBundle));
  ProcessedInk plain, squared;
  addSegment(plain, word);
  addSegment(squared, word);
  // The same word goes through a filter with the exponent 1 and through the loaded one with 2, so
  // the loaded filter's best score must be the square of the other's.
  ASSERT_TRUE(makeFilter()->apply(ctx, plain) && loaded.as<InkFilter>()->apply(ctx, squared));
  const f32 score = plain.segmentResults[0].scores[0].score;
  EXPECT_FLOAT_EQ(squared.segmentResults[0].scores[0].score, score * score);
}

// ---- in a bundle ----

TEST_F(RecognitionFilterTest, aBundleReadsWithItAlsoNested) {
  // In `twice` the filter's own bundle has such a filter in its chain, so the ink is read at one
  // more level.
  host::Object once = bundleAround(makeFilter()), twice = bundleAround(makeFilter({makeFilter().give()}));
  const std::string text = read(once, sentence);
  EXPECT_TRUE(text.find("will") != text.npos || text.find("see") != text.npos) << text;
  EXPECT_EQ(read(twice, word), read(once, word));
}

TEST_F(RecognitionFilterTest, reportsProgressAndStopsAtAnyCall) {
  host::Object bundle = bundleAround(makeFilter());
  std::vector<i32> steps;
  // The callback notes each step and then returns true, which lets the run go on.
  ASSERT_NE(read(bundle, word, [&](i32 done, i32) { return steps.push_back(done), true; }), "");
  EXPECT_TRUE(std::ranges::is_sorted(steps));
  ASSERT_GT(steps.size(), 2u);
  // Takes at most eight of the steps, spread evenly: of 40 steps every sixth, which makes seven.
  for (size_t i = 0; i < steps.size(); i += 1 + steps.size() / 8) {
    // Stops at the first call that reaches the chosen step. The text must be empty then, not half
    // read.
    EXPECT_EQ(read(bundle, word, [&](i32 done, i32) { return done < steps[i]; }), "") << steps[i];
    EXPECT_EQ(engine.lastError(), ErrorCancelled);
  }
}

TEST_F(RecognitionFilterTest, failsCleanlyWithoutMemory) {
  const Owned<InkFilter> pattern = makeFilter();
  ProcessedInk input;
  // One straight stroke and a box keep each round short, yet both kinds of result occur.
  addSegment(input, {{{0, 0}, {0, 50}, {0, 100}}, {}});
  ASSERT_TRUE(pattern->apply(ctx, input));
  forEachFailingAllocation(engine, [&] {
    ProcessedInk ink;
    const Owned<InkFilter> filter = createInnerObject(ctx, pattern.get(), nullptr);
    if (!filter || !copyProcessedInk(ctx, input, ink) || !ink.segments.append(ctx, {.lastStroke = 1})) return false;
    // Both segments cover the same strokes, but only this one names an identical segment. It takes
    // the path that copies from `previous`, while the other is read anew, so allocations fail on
    // both paths.
    ink.segments[0] = {.lastStroke = 1, .identicalSegment = 0};
    ink.previous = &input;
    if (filter->apply(ctx, ink)) return true;
    // Lets allocations succeed again. The filter must then finish on the very ink it gave up on,
    // with the same results as an undisturbed pass.
    engine.failAllocation(0);
    EXPECT_TRUE(filter->apply(ctx, ink)) << "it goes on afterwards";
    EXPECT_TRUE(std::ranges::equal(resultsOf(ink, ink.segments[1]), input.segmentResults, sameSegmentResult));
    // This round did meet a failure, so it is reported as failed even though the second attempt
    // worked.
    return false;
  });
}

}  // namespace
}  // namespace tavorine
