// The segmenters and assemblers: their prices by hand, and their cuts against all cuts that there are.
#include <random>

#include "ink/ink_fixture.h"
#include "ink/lines/line_spread.h"

namespace tavorine {
namespace {

// Tests two segmenters, which cut strokes into line segments, and two assemblers, which join the
// segments of their own segmenter into text lines. `feed` puts a page into the shared record and
// hands its strokes to a finder, after which `findLines` or `assembleLines` may run, even several
// times. One group of tests works out prices by hand from a few dots. The other lets the finder
// itself price every possible part and compares its choice with an exhaustive search, so it checks
// the search and not the prices.
constexpr ParamGraph681::Parameters FitPrices = {.maxExtension = 200,
                                                 .maxThickness = 100,
                                                 .horizontalPass = 1,
                                                 .gapFromGroup = 1,
                                                 .lineCost = 3,
                                                 .splitWeightX = 0.5f,
                                                 .splitWeightY = 2,
                                                 .orderWeight = 1,
                                                 .spreadWeight = 4,
                                                 .spreadNumerator = 0.125f,
                                                 .spreadCap = 1,
                                                 .gapWeight = 0.25f,
                                                 .overlapWeightA = 1,
                                                 .overlapWeightB = 3,
                                                 .overlapLength = 0.5f,
                                                 .overlapCap = 2};
// These are positional, so moving a field of `Parameters` would silently change which price a
// number sets.
constexpr ParamGraph683::Parameters FitLinePrices = {nullptr, 2, 0.5f, 0.75f, 0.5f, 1, 2, 4, 0.125f, 1, 0};

class LineFindingTest : public InkTest {
 protected:
  template <class Finder>
  void feed(Finder& finder, const Page& page, size_t first = 0, size_t end = SIZE_MAX) {
    // The whole page goes into the record, but only the strokes from `first` up to `end` go to the
    // finder. The finder then counts from its own first stroke, which the assembler test with tags
    // relies on.
    clearProcessedInk(ink);
    for (const Pen& pen : page) ASSERT_TRUE(insertWideSequence(ctx, ink.ink, ink.strokeCount(), pen));
    finder.reset(ctx);
    for (size_t i = first; i < std::min(end, page.size()); i++) ASSERT_TRUE(finder.addStroke(ctx, &ink.ink, u32(i)));
  }

  /// What the strokes cost as one line, without the cost of a line itself: that is set so high that none is cut.
  f64 priceAsOneLine(ParamGraph680& segmenter, const Page& page, f64 unit, size_t first = 0, size_t end = SIZE_MAX) {
    const f32 own = segmenter.lineCost(ctx), high = 1e6f;
    // A second line would cost another 1e6, so one line wins as long as its own price stays below
    // that and no limit forces a cut. The cost of the line includes this amount, which is why it
    // is subtracted at the end.
    segmenter.setLineCost(ctx, high);
    feed(segmenter, page, first, end);
    EXPECT_TRUE(segmenter.findLines(ctx, 0, unit));
    EXPECT_EQ(segmenter.lineCount(ctx), 1u);
    segmenter.setLineCost(ctx, own);
    return segmenter.firstLine(ctx)->cost - high;
  }

  Page randomPage(u32 strokes) {
    Page page(strokes);
    for (Pen& pen : page) {
      // Strokes start on one of four rows 130 apart and reach at most 99 further down, so
      // neighbouring rows stay at least 31 apart.
      const f32 x = f32(random() % 500), y = f32(random() % 4 * 130);
      for (u32 points = 1 + random() % 3; points > 0; points--) pen.push_back({x + random() % 80, y + random() % 100});
    }
    return page;
  }

  /// Each bit of a number below 2^(count - 1) stands for a cut. `price(first, end)` is that of one part.
  static f64 cheapestOfAllCuts(u32 count, const std::function<f64(u32, u32)>& price) {
    f64 best = HUGE_VAL;
    // Bit k cuts after item k. For three items, `cuts` = 2 gives the parts 0 to 1 and 2 alone,
    // priced as (0, 2) and (2, 3). `count` must be at least 1, and each further item doubles the
    // work.
    for (u32 cuts = 0; cuts < 1u << (count - 1); cuts++) {
      f64 cost = 0;
      for (u32 first = 0, end = 1; end <= count; end++) {
        if (end == count || cuts >> (end - 1) & 1) cost += price(std::exchange(first, end), end);
      }
      best = std::min(best, cost);
    }
    return best;
  }

  ProcessedInk ink;
  // The fixed seed gives the same pages on every run, and each test starts again from it.
  std::mt19937 random{3};
};

Page transposed(const Page& page) {
  return moved(page, [](Point<f32> point) { return Point<f32>{point.y, point.x}; });
}

TEST_F(LineFindingTest, GapsAreSummedAsTheIntervalsCome) {
  IntervalList list;
  OrderGaps order;
  // Room for all eight steps is reserved up front, since `add` is not given a context.
  ASSERT_TRUE(list.reserve(ctx, 8) && order.reserve(ctx, 8));
  // In `gaps`, the distances 0.5 and 1 count as none, while 1.5 counts in full. `leftBehind` keeps
  // the gaps before the start of the newest interval: {35, 40} cuts the gap from 30 to 50 down to
  // 5, so 0.5 + 1.5 + 5 = 7, and {-9, -5} leaves nothing. {70, 71} is then measured from 60, the
  // furthest end so far.
  const struct {
    Interval added;
    f64 gaps, leftBehind;
  } steps[] = {{{0, 10}, 0, 0},     {{10.5f, 20}, 0, 0.5}, {{21.5f, 30}, 1.5, 2}, {{50, 60}, 21.5, 22},
               {{35, 40}, 16.5, 7}, {{-9, -5}, 21.5, 0},   {{15, 49}, 5, 0},      {{70, 71}, 15, 10}};
  for (const auto& step : steps) {
    list.add(step.added);
    order.add(step.added);
    EXPECT_EQ(list.gapSum(), step.gaps) << step.added.lo;
    EXPECT_EQ(order.gapSum(), step.leftBehind) << step.added.lo;
  }
}

TEST_F(LineFindingTest, MomentsWeighStepsByLengthAndTheLastPointByOne) {
  const Pen pen = {{0, 0}, {3, 4}};
  // The order is weight, x, y, xx, yy, xy. The step has length 5 and the last point counts 1, so
  // the weight is 6 and x is 5 * 1.5 + 3 = 10.5. The two modes differ in the squares alone: spread
  // along the step, xx is 5 * 9 / 3 = 15, and at its middle 5 * 1.5 * 1.5 = 11.25.
  const auto values = [&](StepMass mass) { return std::bit_cast<std::array<f64, 6>>(strokeMoments(pen, mass)); };
  EXPECT_EQ(values(StepMass::AlongTheStep), (std::array<f64, 6>{6, 10.5, 14, 15 + 9, 80.0 / 3 + 16, 20 + 12}));
  EXPECT_EQ(values(StepMass::AtItsMiddle), (std::array<f64, 6>{6, 10.5, 14, 11.25 + 9, 20 + 16, 15 + 12}));
}

// Two dots 10 apart in y have the variance 25, or 0.25 in units of 10.
TEST_F(LineFindingTest, TheSpreadSegmenterPricesByHand) {
  // Empty braces take the default parameters, so changing a default changes the expected numbers
  // here.
  const auto price = [&](const ParamGraph608::Parameters& params, const Page& page) {
    return priceAsOneLine(*create<ParamGraph608>(ctx, params), page, 10);
  };
  const Page forwards = {{{0, 0}}, {{30, 10}}}, backwards = {{{30, 0}}, {{0, 10}}};
  const f64 spread = 18 * (0.25 - 0.05), band = 17;
  EXPECT_NEAR(price({}, forwards), 0.4 * 3 + spread + band, 1e-5);
  EXPECT_NEAR(price({}, backwards), 0.5 * (0.01 + 0.1) * 3 + spread + band, 1e-5);
  EXPECT_NEAR(price({.gapFromGroup = 0}, backwards), 0.4 * 3 + spread + band, 1e-5);
  // Two dots always lie on one line, so no variance is left across the principal axis. What
  // remains is the distance of 0 from 0.05.
  EXPECT_NEAR(price({.principalAxis = 1}, forwards), 0.4 * 3 + 18 * 0.05 + band, 1e-5);
  // The vertical pass charges for the step back even though `gapFromGroup` is 0.
  EXPECT_NEAR(price({.horizontalPass = 0, .verticalPass = 1, .gapFromGroup = 0}, transposed(backwards)),
              price({}, backwards), 1e-5);
  EXPECT_NEAR(price({}, {forwards[0], {}, forwards[1]}), price({}, forwards), 1e-5) << "an empty stroke is free";
}

TEST_F(LineFindingTest, TheFitSegmenterPricesByHand) {
  ParamGraph681::Parameters params = FitPrices;
  const auto price = [&](const Page& page) { return priceAsOneLine(*create<ParamGraph681>(ctx, params), page, 10); };
  const Page forwards = {{{0, 0}}, {{30, 10}}}, backAndUp = {{{30, 10}}, {{0, 0}}},
             backAndDown = {{{30, 0}}, {{0, 10}}};
  // The variance is 0.25, so the spread is 0.5 + 1 = 1.5. The dots are 3 units apart in x and 1 in
  // y, so the splits are 2.25 + 4 = 6.25. The order cost is added where the second dot is the
  // lower one.
  const f64 spread = 0.125 / 0.25 + 4 * 0.25, splits = squared(3 * 0.5) + squared(1 * 2), order = 1;
  // The step back of 3 units is capped at `overlapCap`, and a dot counts as 0.1 units long against
  // an `overlapLength` of 0.5, which gives 0.4. Going up multiplies this by weight A, going down
  // by weight B.
  const f64 back = 2 * (0.1 / 0.5);  // capped, and for a short stroke
  EXPECT_NEAR(price(forwards), squared(3 * 0.25) + spread + splits + order, 1e-5);
  EXPECT_NEAR(price(backAndUp), squared(back * 1) + spread + splits, 1e-5);
  EXPECT_NEAR(price(backAndDown), squared(back * 3) + spread + splits + order, 1e-5);
  params.gapFromGroup = 0;
  EXPECT_NEAR(price(backAndUp), squared(3 * 0.25) + spread + splits, 1e-5);
  // Two dots of 0.1 units make 0.2 / 0.8 = 0.25. The fitted line has no variance, so three
  // quarters of the plain one remain: 0.75 * 0.25 = 0.1875.
  params.fitLength = 0.8f;  // a quarter of it is there, and the fitted line meets both dots
  EXPECT_NEAR(price(forwards), squared(3 * 0.25) + 0.125 / 0.1875 + 4 * 0.1875 + splits + order, 1e-5);
  params = FitPrices;
  params.horizontalPass = 0, params.verticalPass = 1;
  // The split weights stay with their axes when the page is turned: x now spans 1 unit at 0.5, and
  // y spans 3 units at 2.
  EXPECT_NEAR(price(transposed(backAndDown)), squared(back * 1) + spread + squared(1 * 0.5) + squared(3 * 2) + order,
              1e-5);
}

TEST_F(LineFindingTest, LinesAreLimitedInLengthAndThicknessAndTheCheaperDirectionWins) {
  const auto linesOf = [&](const ParamGraph608::Parameters& params, const Page& page) {
    const Owned<ParamGraph608> segmenter = create<ParamGraph608>(ctx, params);
    feed(*segmenter, page);
    EXPECT_TRUE(segmenter->findLines(ctx, 0, 100));
    std::string text;
    for (const LineSegment* line = segmenter->firstLine(ctx); line; line = line->next) {
      // The text has a direction and a number of strokes for each line, so "h3h3" is two
      // horizontal lines of three.
      text += line->horizontal ? 'h' : 'v';
      text += std::to_string(line->last - line->first + 1);
    }
    return text;
  };
  const Page row = writtenRow(6), twoRows = writtenRow(1) + writtenRow(1, 0, 150);
  EXPECT_EQ(linesOf({}, {}), "");
  EXPECT_EQ(linesOf({.maxExtension = 1}, row), "h3h3");
  // The row that was cut in two at this extension stays whole when it runs down the page, so the
  // limit does not hold for vertical lines.
  EXPECT_EQ(linesOf({.maxExtension = 1, .verticalPass = 1}, transposed(row)), "v6");
  EXPECT_EQ(linesOf({.verticalPass = 1}, row), "h6");
  EXPECT_EQ(linesOf({.verticalPass = 1}, {{{1, 1}}}), "v1");
  // A line cost of 1000 makes a cut unattractive, so it is the thickness limit that decides
  // between these two cases.
  EXPECT_EQ(linesOf({.maxThickness = 2.5f, .lineCost = 1000}, twoRows), "h2");
  EXPECT_EQ(linesOf({.maxThickness = 2.4f, .lineCost = 1000}, twoRows), "h1h1");
}

TEST_F(LineFindingTest, TheCutIntoLinesIsTheBestOfAll) {
  ParamGraph681::Parameters fitted = FitPrices;
  fitted.fitLength = 3;
  const Owned<ParamGraph680> segmenters[] = {create<ParamGraph608>(ctx), create<ParamGraph681>(ctx, fitted)};
  for (u32 round = 0; round < 32; round++) {
    ParamGraph680& segmenter = *segmenters[round % 2];
    // Runs from 1 to 8 strokes, which is what `prices` has room for, with two pages of each size
    // for either segmenter.
    const u32 count = 1 + round / 4;
    const Page page = randomPage(count);
    f64 prices[8][9];
    for (u32 first = 0; first < count; first++) {
      for (u32 end = first + 1; end <= count; end++) {
        prices[first][end] = segmenter.lineCost(ctx) + priceAsOneLine(segmenter, page, 100, first, end);
      }
    }
    // Pricing the parts has left the segmenter with a part of the page, so it needs the whole page
    // again.
    feed(segmenter, page);
    ASSERT_TRUE(segmenter.findLines(ctx, 0, 100));
    f64 chosen = 0;
    u32 next = 0;
    // The lines must follow one another without a gap or overlap, and end at the last stroke.
    for (const LineSegment* line = segmenter.firstLine(ctx); line; next = line->last + 1, line = line->next) {
      ASSERT_EQ(line->first, next);
      chosen += prices[line->first][line->last + 1];
    }
    EXPECT_EQ(next, count);
    // Compares costs and not the cuts themselves, so two equally cheap cuts cannot make the test
    // fail.
    EXPECT_NEAR(chosen, cheapestOfAllCuts(count, [&](u32 first, u32 end) { return prices[first][end]; }), 1e-6);
  }
}

LineSegment dotSegment(u32 stroke, f64 x, f64 y, f64 weight) {
  // The six moments have the same order as in the test of `strokeMoments`. A dot has no extent, so
  // its bounds and its mean coincide.
  return {stroke, stroke, {weight, weight * x, weight * y, weight * x * x, weight * y * y, weight * x * y}, x, x, y, y,
          x,      y};
}

TEST_F(LineFindingTest, TheAssemblersPriceByHand) {
  const LineSegment rows[] = {dotSegment(0, 0, 0, 3), dotSegment(1, 40, 20, 1), dotSegment(5, 10, 50, 1)};
  const LineSegment columns[] = {dotSegment(0, 20, 0, 3), dotSegment(1, 0, 40, 1)};
  const u8 withoutLast[] = {0, 0, 1};
  const Page page(4, {{0, 0}});
  const auto tagStroke = [&](ParamGraph682& assembler) {
    // The assembler gets strokes 2 and 3 of the record, so stroke 1 of a segment is the tagged
    // stroke 3. A line that starts there costs 25 instead of 100 below, and 0.5 instead of 2 with
    // the other assembler. Tags come after `feed`, which clears the record.
    feed(assembler, page, 2);
    ASSERT_TRUE(ink.strokeTags.assign(ctx, 4, NoStrokeTag));
    ink.strokeTags[3] = 1;  // the second of the group
  };

  const Owned<ParamGraph682> drift = makeAssembler<ParamGraph609, ParamGraph608>(ctx, {}, {});
  tagStroke(*drift);
  // Weights 3 and 1 at y = 0 and 20 have their mean at 5 and the variance (3 * 25 + 225) / 4 = 75.
  // A single dot has the variance 0, which leaves 11 * 3.
  const f64 both = 0.97 * 400 + 100 + 11 * (75 - 3);
  EXPECT_NEAR(drift->horizontalLineCost(ctx, ink, rows, 0, 1, nullptr, 10), both, 1e-3);
  EXPECT_NEAR(drift->horizontalLineCost(ctx, ink, rows, 0, 2, withoutLast, 10), both, 1e-3);
  EXPECT_NEAR(drift->verticalLineCost(ctx, ink, columns, 0, 1, nullptr, 10), both, 1e-3);
  EXPECT_NEAR(drift->horizontalLineCost(ctx, ink, rows, 0, 0, nullptr, 10), 100 + 11 * 3, 1e-3);
  EXPECT_NEAR(drift->horizontalLineCost(ctx, ink, rows, 1, 1, nullptr, 10), 25 + 11 * 3, 1e-3);

  ParamGraph683::Parameters params = FitLinePrices;
  Owned<ParamGraph682> fit = makeAssembler<ParamGraph683, ParamGraph681>(ctx, params, FitPrices);
  tagStroke(*fit);
  // Here the heights 0 and 2 enter as equals, with the variance 1, and not weighted 3 to 1.
  const f64 joined = 2 + 0.75 + squared(2 * 2), spread = 0.125 / 1 + 4 * 1;
  EXPECT_NEAR(fit->horizontalLineCost(ctx, ink, rows, 0, 1, nullptr, 10), joined + squared(2 * 1) + spread, 1e-9);
  // The segment left out still counts for the extent in y, which is 5 units and not 2.
  EXPECT_NEAR(fit->horizontalLineCost(ctx, ink, rows, 0, 2, withoutLast, 10), joined + squared(5 * 1) + spread, 1e-9);
  EXPECT_NEAR(fit->verticalLineCost(ctx, ink, columns, 0, 1, nullptr, 10), joined + squared(2 * 0.5) + spread, 1e-9);
  // Without any variance the quotient is capped, which adds 1.
  EXPECT_NEAR(fit->horizontalLineCost(ctx, ink, rows, 1, 1, nullptr, 10), 0.5 + 1, 1e-9);
  params.fitLength = 0.8f;  // half of it is there
  for (const f32 weight : {0.25f, 0.5f}) {
    params.splitWeightX = weight;
    fit = makeAssembler<ParamGraph683, ParamGraph681>(ctx, params, FitPrices);
    // The cheaper of the fitted and the plain price counts. At weight 0.25 the fitted one is 1 +
    // 0.25 + 2 = 3.25 against 4.125, but at 0.5 it would be 4 + 0.25 + 2 = 6.25.
    EXPECT_NEAR(fit->horizontalLineCost(ctx, ink, rows, 0, 1, nullptr, 10),
                joined + squared(2 * 1) + (weight < 0.5f ? squared(4 * 0.25) + 0.125 / 0.5 + 4 * 0.5 : spread), 1e-6);
  }
}

TEST_F(LineFindingTest, TheCutIntoTextLinesIsTheBestOfAll) {
  ParamGraph681::Parameters eager = FitPrices;
  // Cheap lines make the segmenters cut often, so that the assemblers have segments to join.
  eager.lineCost = 0;
  const Owned<ParamGraph682> assemblers[] = {makeAssembler<ParamGraph609, ParamGraph608>(ctx, {}, {.lineCost = 0.1f}),
                                             makeAssembler<ParamGraph683, ParamGraph681>(ctx, FitLinePrices, eager)};
  ink.sizeEstimate = ink.sizeEstimateHigh = 100;
  for (u32 round = 0; round < 48; round++) {
    ParamGraph682& assembler = *assemblers[round % 2];
    const u32 guides = std::array{0, 1, 3, 14}[round / 2 % 4];
    // Fourteen guide lines from -700 reach down to 860, so some lie above and some below the
    // writing. With guides, the unit is 80 and no longer the estimate of 100.
    const f64 origin = guides > 3 ? -700 : 80, spacing = 120, unit = guides ? 80 : 100;
    feed(assembler, randomPage(3 + round / 8));
    ASSERT_TRUE(assembler.assembleLines(ctx, ink, guides, origin, spacing));
    // The segments of all text lines lie in one array, so the first segment of the first text line
    // is its start.
    const LineSegment* segments = assembler.firstTextLine(ctx)->first;
    const u32 count = assembler.segmenter(ctx)->lineCount(ctx);
    ASSERT_TRUE(std::ranges::is_sorted(std::span(segments, count), {}, &LineSegment::meanY));

    const auto price = [&](u32 first, u32 end) {
      return assembler.horizontalLineCost(ctx, ink, segments, first, end - 1, nullptr, unit);
    };
    // Every end of the next text line, on every guide line from `free` on.
    const std::function<f64(u32, u32)> onGuides = [&](u32 first, u32 free) {
      f64 best = first == count ? 0 : HUGE_VAL;
      for (u32 end = first + 1; end <= count; end++) {
        for (u32 line = free; line < guides; line++) {
          f64 cost = price(first, end);
          // Writing is drawn to a quarter of the spacing above its guide line: the one at 80
          // attracts means at 50.
          for (u32 i = first; i < end; i++) cost += squared(segments[i].meanY - (origin + (line - 0.25) * spacing));
          // Text lines take guide lines in order and may skip some, hence `line + 1`. A part that
          // already costs as much as the best is not followed further, and one of 1e6 or more is
          // not considered.
          if (cost < std::min(best, 1e6)) best = std::min(best, cost + onGuides(end, line + 1));
        }
      }
      return best;
    };
    // The cost kept in the first text line is that of the whole layout.
    EXPECT_NEAR(assembler.firstTextLine(ctx)->cost, guides ? onGuides(0, 0) : cheapestOfAllCuts(count, price), 1e-6);
    EXPECT_LE(assembler.textLineCount(ctx), guides ? guides : count);
  }
  // Assembling must leave the segmenter's own line cost as it was.
  EXPECT_EQ(assemblers[0]->segmenter(ctx)->lineCost(ctx), 0.1f);
}

TEST_F(LineFindingTest, GuidesLowerTheCostOfALineAndMayBeCountless) {
  ink.sizeEstimate = ink.sizeEstimateHigh = 100;
  const Owned<ParamGraph682> assembler = makeAssembler<ParamGraph609, ParamGraph608>(ctx, {}, {.lineCost = 1000});
  feed(*assembler, writtenRow(2, 0, 30000) + writtenRow(2, 0, 30300));
  ASSERT_TRUE(assembler->assembleLines(ctx, ink, 0, 0, 0));
  EXPECT_EQ(assembler->textLineCount(ctx), 1u);
  // The rows are 300 apart, as the guide lines are, so each gets its own.
  ASSERT_TRUE(assembler->assembleLines(ctx, ink, 0xFFFFFFFF, 0, 300));
  EXPECT_EQ(assembler->textLineCount(ctx), 2u);
  // At this spacing the guide lines still reach past 42000, but about 30 million of them lie
  // between the two rows. The call has to fail, and the earlier result must not remain.
  EXPECT_FALSE(assembler->assembleLines(ctx, ink, 0xFFFFFFFF, 0, 1e-5));
  EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
  EXPECT_EQ(assembler->firstTextLine(ctx), nullptr);
}

TEST_F(LineFindingTest, WritingIsTakenToBeAsLargeAsItsGuidesSuggest) {
  ink.sizeEstimate = ink.sizeEstimateHigh = 1;  // at this size any two strokes are too thick for a line
  const Owned<ParamGraph682> assembler = makeAssembler<ParamGraph609, ParamGraph608>(ctx, {}, {});
  feed(*assembler, writtenRow(3));
  for (const u32 guides : {0, 1}) {
    ASSERT_TRUE(assembler->assembleLines(ctx, ink, guides, 0, 300));
    EXPECT_EQ(assembler->segmenter(ctx)->lineCount(ctx), guides ? 1u : 3u);
  }
}

TEST_F(LineFindingTest, ColumnsAreReadFromTheRight) {
  ink.sizeEstimate = ink.sizeEstimateHigh = 100;
  const Owned<ParamGraph682> assembler = makeAssembler<ParamGraph609, ParamGraph608>(ctx, {}, {.verticalPass = 1});
  feed(*assembler, transposed(writtenRow(4) + writtenRow(4, 0, 400)));
  // One guide line is given but two text lines are expected, so guides do not limit columns.
  ASSERT_TRUE(assembler->assembleLines(ctx, ink, 1, 0, 150));
  ASSERT_EQ(assembler->textLineCount(ctx), 2u);
  EXPECT_EQ(assembler->firstTextLine(ctx)->horizontal, 0);
  // After the exchange of axes, strokes 4 to 7 form the right column, so stroke 4 has to come
  // first.
  EXPECT_EQ(assembler->firstTextLine(ctx)->first->first, 4u);
}

}  // namespace
}  // namespace tavorine
