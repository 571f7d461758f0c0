// The steps of a run that move strokes within their line, and what moves with a stroke.
#include <map>
#include <random>

#include "ink/ink_fixture.h"
#include "ink/processor/run_steps.h"

namespace tavorine {
namespace {

using enum InkGroupClass;
using StrokeOrderTest = InkTest;
constexpr f32 Infinite = std::numeric_limits<f32>::infinity();

TEST_F(StrokeOrderTest, AStrokeMovesBeforeThoseThatItLiesClearlyBefore) {
  InkProcessorParams params = plainParams();
  params.orderBySecondSegmenter = 1;  // by more than a quarter of 100
  for (const InkGroupClass code : {Word, Text}) {
    // An order lists the strokes by when they were written, so 3 is the short bar. At 170 it ends
    // 20 before the bar at 200, within the 25, and stays last. At 70 it also ends 20 before the
    // bar at 100, but 120 before the one at 200, and goes ahead of both.
    for (const auto& [x, order] : {std::pair<f32, Order>{20, {0, 3, 1, 2}},
                                   {70, {0, 3, 1, 2}},
                                   {170, {0, 1, 2, 3}},
                                   {-50, {3, 0, 1, 2}},
                                   {95, {0, 1, 3, 2}}}) {
      ProcessedInk& ink = start(params);
      group(code);
      write({bar(0, 0, 50), bar(100, 0, 50), bar(200, 0, 50), bar(x, 0, 10)});
      run();
      EXPECT_EQ(inputOrderOf(ink), order) << x;
    }
  }
}

TEST_F(StrokeOrderTest, InRowsAndColumnsTheToleranceDecidesWhetherAStrokeMoves) {
  const Page nearlyBefore = {bar(0, 0, 50), bar(100, 0, 50), bar(80, 0, 10)};
  // The last bar, from 80 to 90, lies inside the wide third one, from 70 to 160. Without the
  // typical size it passes only the bar at 200; with it, it passes three strokes.
  const Page clearlyBefore = {bar(0, 0, 50), bar(100, 0, 50), bar(70, 0, 90), bar(200, 0, 50), bar(80, 0, 10)};
  InkProcessorParams params = plainParams();
  params.orderBySecondSegmenter = 1;
  for (const auto& [page, typicalSize, order] : {std::tuple<Page, u8, Order>{nearlyBefore, 1, {0, 1, 2}},
                                                 {clearlyBefore, 0, {0, 1, 2, 4, 3}},
                                                 {clearlyBefore, 1, {0, 4, 1, 2, 3}}}) {
    for (const bool horizontal : {true, false}) {
      params.estimateTypicalSize = typicalSize;
      ProcessedInk& ink = start(params);
      group(Word);
      // For a column x and y change places, so that the distances down the page equal those along
      // the row and the same order is due.
      write(horizontal ? page : moved(page, [](Point<f32> p) { return Point<f32>{p.y, p.x}; }));
      // Has to be set between writing and running, as the segment must exist and the run is to see
      // the new direction.
      ink.segments[0].horizontal = horizontal;
      run();
      EXPECT_EQ(inputOrderOf(ink), order) << horizontal;
    }
  }
}

TEST_F(StrokeOrderTest, WritingThatRunsLeftwardsIsOrderedFromTheRight) {
  InkProcessorParams params = plainParams();
  params.reorderStrokes = 1;
  ProcessedInk& ink = start(params);
  group(Line);
  // Each bar runs to the left and the rightmost comes first, so the order of writing is already
  // that of reading. From left to right it would be 2, 1, 0.
  write({bar(1000, 0, -200), bar(750, 0, -200), bar(500, 0, -200)});
  ASSERT_TRUE(orderByPosition(ctx, ink, params, nullptr));
  EXPECT_EQ(inputOrderOf(ink), (Order{0, 1, 2}));
}

TEST_F(StrokeOrderTest, ANumberKeepsItsDirectionInALineThatRunsLeftwards) {
  InkProcessorParams params = plainParams();
  params.reorderStrokes = 1;
  ProcessedInk& ink = start(params);
  group(Line);
  // A word on the left first, then two words from the right, then three digits between them.
  write({bar(200, 0, -200), bar(1200, 0, -200), bar(950, 0, -200), bar(300, 0, 40), bar(400, 0, 40), bar(500, 0, 40)});
  run();
  EXPECT_EQ(inputOrderOf(ink), (Order{1, 2, 3, 4, 5, 0}));
  // The flags follow the new order and are 1 for leftward strokes. In the order of writing they
  // would be 1, 1, 1, 0, 0, 0.
  EXPECT_EQ(std::vector(ink.strokeFlags.begin(), ink.strokeFlags.end()), (std::vector<u8>{1, 1, 0, 0, 0, 1}));
}

/// The rule for units as it stands, tried on every cut of the strokes. Gives the order of reading and the flags.
std::pair<Order, std::vector<u8>> cheapestUnits(const Page& page, f32 height) {
  // The strokes from first up to but not including end, with their extent. A total above 0 means
  // that the unit runs leftwards.
  struct Unit {
    u32 first, end;
    f32 minX, maxX, total;
  };
  const auto boxOf = [&](u32 stroke) { return boundsOfPointsF32(page[stroke]); };
  const auto unitOf = [&](u32 first, u32 end) {
    // Starting at half the height favours leftwards: a unit that gives no other sign counts as
    // such.
    Unit unit = {first, end, boxOf(first).minX, boxOf(first).maxX, height / 2};
    for (u32 stroke = first; stroke < end; stroke++) {
      const Box box = boxOf(stroke);
      // Positive when the pen went left. At height 100 a first stroke going 120 to the right takes
      // 120 - 50 = 70 off the initial 50, giving -20, a rightward unit. A later stroke of that
      // length takes off only 20.
      const f32 drift = page[stroke].front().x - page[stroke].back().x;
      unit.total +=
          std::max(drift - height / 2, 0.0f) - std::max(-drift - (stroke == first ? height / 2 : height), 0.0f);
      f32 passed = Infinite;
      // Finds the leftmost edge among the earlier strokes of the unit that reach beyond this one's
      // left edge. After a stroke from 300 to 400, one from 200 to 250 adds 100; another earlier
      // one from 150 to 220 would bring that to nothing.
      for (u32 i = first; i < stroke; i++) passed = boxOf(i).maxX > box.minX ? std::min(passed, boxOf(i).minX) : passed;
      if (passed != Infinite && passed > box.minX) unit.total += passed - box.minX;
      // Going on to the right counts against leftwards, by at most one height. It has to come
      // before unit.maxX is raised below, or the difference would be zero.
      unit.total -= std::clamp(box.maxX - unit.maxX, 0.0f, height);
      unit.minX = std::min(unit.minX, box.minX);
      unit.maxX = std::max(unit.maxX, box.maxX);
    }
    return unit;
  };
  std::map<f32, std::vector<std::vector<Unit>>> byCost;
  // Bit k cuts after stroke k: with four strokes, cuts = 5 gives the units 0, 1 to 2, and 3. The
  // page must not be empty, since page.size() - 1 would wrap around.
  for (u32 cuts = 0; cuts < 1u << (page.size() - 1); cuts++) {
    std::vector<Unit> units;
    f32 cost = 0;
    for (u32 end = 1; end <= page.size(); end++) {
      if (end < page.size() && !(cuts >> (end - 1) & 1)) continue;
      const Unit unit = unitOf(units.empty() ? 0 : units.back().end, end);
      // A rightward unit lowers the cost by its total, while a leftward one adds nothing here.
      cost += std::min(unit.total, 0.0f);
      for (u32 i = 0; i < unit.first; i++)
        cost += std::max(std::min(unit.maxX - boxOf(i).minX, boxOf(i).maxX - unit.minX), 0.0f);
      if (!units.empty()) {
        const Unit& before = units.back();
        // Below zero these are gaps: left when the unit lies to the left of the one before, right
        // when it lies to the right.
        const f32 left = unit.maxX - before.minX, right = before.maxX - unit.minX;
        const bool dear = (before.total > 0) == (unit.total > 0) || right < left;
        // At height 100, a gap of 30 costs 100 - 30 = 70 if dear. Otherwise only 25 of it counts:
        // a rightward unit then costs 25 - 25 = 0 and a leftward one -25. An overlap adds its full
        // width.
        cost += std::max(std::min(left, right), dear ? -height : -height / 4) + (dear             ? height
                                                                                 : unit.total > 0 ? 0
                                                                                                  : height / 4);
      }
      units.push_back(unit);
    }
    byCost[cost].push_back(units);
  }
  // Equal costs share one key, so a second entry means that the rule does not settle the reading.
  // The test skips such pages.
  if (byCost.begin()->second.size() > 1) return {};  // a tie
  std::vector<Unit> units = byCost.begin()->second[0];
  // Units are read from the right, by their right edges, while the strokes within each keep the
  // order of writing.
  std::ranges::sort(units, std::greater(), [](const Unit& unit) { return std::pair(unit.maxX, unit.first); });
  std::pair<Order, std::vector<u8>> reading;
  for (const Unit& unit : units) {
    for (u32 i = unit.first; i < unit.end; i++) reading.first.push_back(i), reading.second.push_back(unit.total > 0);
  }
  return reading;
}

TEST_F(StrokeOrderTest, TheUnitsOfALineThatRunsLeftwardsAreTheCheapestOfAll) {
  InkProcessorParams params = plainParams();
  params.reorderStrokes = params.defaultGroupKind = 1;
  // The seed is fixed and the engine is used without a distribution, so a round number names the
  // same page on every platform.
  std::mt19937 random(5);
  u32 compared = 0;
  for (u32 round = 0; round < 300; round++) {
    Page page(2 + round % 5);
    for (Pen& pen : page) {
      const f32 x = f32(random() % 700);
      pen = bar(x, 0, f32(random() % 300) - 150);
    }
    const auto expected = cheapestUnits(page, 100);
    if (expected.first.empty()) continue;
    ProcessedInk& ink = start(params);
    write(page);
    run();
    ASSERT_EQ(std::pair(inputOrderOf(ink), std::vector(ink.strokeFlags.begin(), ink.strokeFlags.end())), expected)
        << round;
    compared++;
  }
  // Guards against ties leaving the test with next to nothing to compare.
  EXPECT_GT(compared, 100u);
}

TEST_F(StrokeOrderTest, BoxesAreOrderedByTheirEdgesAndWritingByTheirCentres) {
  InkProcessorParams params = plainParams();
  params.orderBySecondSegmenter = 1;
  // The first number counts the boxes. From 59 to 99, writing goes before box a, but a second box
  // does not; that one goes first only when it ends at 59, just before a begins at 60.
  for (const auto& [boxes, x, order] :
       {std::tuple<u32, f32, Order>{1, 59, {1, 0}}, {1, 61, {0, 1}}, {2, 59, {0, 1}}, {2, 19, {1, 0}}}) {
    ProcessedInk& ink = start(params);
    group(Line);
    ASSERT_TRUE(addBox("a", 60, 0, 80, 100));
    // Both branches of the conditional need the type void, hence the cast.
    boxes == 2 ? void(addBox("b", x, 0, 40, 100)) : write({bar(x, 0, 40)});
    run();
    EXPECT_EQ(inputOrderOf(ink), order) << boxes << " " << x;
  }
}

TEST_F(StrokeOrderTest, ReorderingTakesEverythingAboutAStrokeAlong) {
  ProcessedInk& ink = start();
  write(writtenRow(4));
  run();
  ASSERT_TRUE(ink.strokeWeights.assign(ctx, 4, 0) && ink.segmentResults.resize(ctx, 1));
  ink.strokeWeights[2] = ink.shapeValues[2] = ink.strokeFlags[2] = 1;
  ASSERT_TRUE(ink.segmentResults[0].ranges.append(ctx, {{0, 0, 3}, {0, 2, 7}}));
  // Stroke 3 is left out, and a stroke that is left out is dropped.
  const u16 order[] = {2, 0, 1};
  // Each attempt starts from a fresh copy. If an allocation fails, the copy must still have its
  // old order, values and ranges.
  forEachFailingAllocation(engine, [&] {
    ProcessedInk copy;
    if (!copyProcessedInk(ctx, ink, copy)) return false;
    const bool done = reorderStrokes(ctx, copy, order);
    EXPECT_EQ(inputOrderOf(copy), (done ? Order{2, 0, 1} : Order{0, 1, 2, 3}));
    EXPECT_EQ(copy.strokeWeights[0] + copy.shapeValues[0] + copy.strokeFlags[0], done ? 3 : 0);
    std::vector<SourcePosition> ends;
    for (const ResultItem& range : copy.segmentResults[0].ranges) ends.insert(ends.end(), {range.start, range.end});
    using Ends = std::vector<SourcePosition>;
    // The range ran from point 3 of stroke 0 to point 7 of stroke 2. Strokes 0 and 1 are now 1 and
    // 2 and still adjoin, up to the last point, 19; the old stroke 2 is now first and needs a
    // range of its own.
    EXPECT_EQ(ends, (done ? Ends{{0, 1, 3}, {0, 2, 19}, {0, 0, 0}, {0, 0, 7}} : Ends{{0, 0, 3}, {0, 2, 7}}));
    return done;
  });

  WideSequenceList tooShort;
  Array<u32> map;
  // An empty list cannot replace four strokes: the call has to fail and leave the ink as it was.
  EXPECT_FALSE(processor->view().replaceInk(ctx, &tooShort, &map, nullptr));
  EXPECT_EQ(ink.strokeCount(), 4u);
}

}  // namespace
}  // namespace tavorine
