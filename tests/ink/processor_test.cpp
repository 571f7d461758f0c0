// The ink processor: what its input makes of the record, the steps of its run, and what may go wrong in both.
#include <map>
#include <random>

#include "ink/ink_fixture.h"
#include "ink/processor/run_steps.h"

namespace tavorine {
namespace {

using enum InkGroupClass;
constexpr f32 NaN = std::numeric_limits<f32>::quiet_NaN(), Infinite = std::numeric_limits<f32>::infinity();

using InkProcessorTest = InkTest;

// ---- input ----

TEST_F(InkProcessorTest, RepeatedPointsAreStoredOnceAndKeepTheirPlaceInTheInput) {
  ProcessedInk& ink = start();
  // The first group stays empty, so both strokes belong to group 1, where the longer one is input
  // 1. That gives the leading {1, 1, ...} of the source positions expected below.
  group(Word);
  group(Word);
  // 1.0000001f is the next f32 above 1. The fourth point is therefore a near repeat and not an
  // exact one, and it is dropped like the second.
  write({{{5, 5}}, {{0, 0}, {0, 0}, {1, 0}, {1.0000001f, 0}, {2, 0}}});
  EXPECT_EQ(strokeOf(ink, 1), (Pen{{0, 0}, {1, 0}, {2, 0}}));
  const ProcessedInkView view = ProcessedInkView::of(ctx, processor.get());
  // Of the input points 0 to 4, number 1 repeats 0 exactly and number 3 nearly repeats 2. The
  // exact repeat moves the recorded position of the first stored point on to 1, whereas the near
  // one leaves that of the second stored point at 2, not 3.
  const u16 firsts[] = {0, 2, 4}, lasts[] = {1, 2, 4};
  for (u32 i = 0; i < 3; i++) {
    EXPECT_EQ(*view.sourcePosition(ctx, 1, i), (SourcePosition{1, 1, firsts[i]}));
    EXPECT_EQ(*view.recordedSourcePosition(ctx, 1, i), (SourcePosition{1, 1, lasts[i]}));
  }
  // The pointer leads to a run of positions closed by NoPosition. The last point came from one
  // input point, so the end mark is the second entry.
  EXPECT_EQ(view.sourcePosition(ctx, 1, 2)[1], NoPosition);
}

// In a layout a pair of numbers is the first and last stroke of a segment, and an upright bar is
// the item between two groups. The edge cases are the empty groups: one at the start leaves a bar
// in front, one between two characters brings back the bar that these would not have, and one at
// the end leaves two bars.
TEST_F(InkProcessorTest, GroupsAreSeparatedUnlessBothAreCharacters) {
  // Letters begin groups, "?" one of an unknown class; "." is a stroke. Those side by side make no line break.
  const std::pair<std::string, std::string> cases[] = {
      {"w..", "0-1"},         {"ww.", "| 0-0"},    {"c.c.", "0-0 1-1"}, {"w.c.", "0-0 | 1-1"},
      {"c.cc.", "0-0 | 1-1"}, {"w.?.", "0-0 1-1"}, {".w.", "0-0 1-1"},  {"w.w", "0-0 | |"}};
  for (const auto& [input, layout] : cases) {
    ProcessedInk& ink = start();
    for (const char step : input) {
      // The stroke count sets x, so the bars stand at 0, 50, 100 and so on at one height.
      step == '.' ? write({bar(f32(ink.strokeCount()) * 50, 0)})
                  : group(step == 'w'   ? Word
                          : step == 'c' ? Character
                                        : InkGroupClass(5));
    }
    run();
    EXPECT_EQ(layoutOf(ink), layout) << input;
  }
}

TEST_F(InkProcessorTest, TypedTextAndBoxesBecomeItems) {
  ProcessedInk& ink = start();
  // "?" is not in the alphabet. It still becomes an item of its own, with LabelNone, so that the
  // characters keep their places in the text.
  ASSERT_TRUE(processor->addTypedText(ctx, "a?b", 3));
  write({bar(0, 0)});
  // The boxes for "b" and "" each add an outline as a stroke, numbers 1 and 2, while the blank of
  // no size adds none. The last bar is therefore stroke 3. The run puts t3 to t5 in the place of
  // the outlines, but the bar keeps its number, hence 3-3 at the end.
  ASSERT_TRUE(addBox("b", 100, 0, 40, 80) && addBox(" ", 0, 0, 0, 0) && addBox("", 200, 0, 40, 80));
  write({bar(300, 0)});
  EXPECT_EQ(layoutOf(ink), "t0 t1 t2 0-3");
  // The outline is a closed path of five points. The box is 80 high, but it is drawn 40 high about
  // its middle at 40, which gives 20 to 60.
  EXPECT_EQ(strokeOf(ink, 1), (Pen{{100, 20}, {140, 20}, {140, 60}, {100, 60}, {100, 20}}));
  run();
  EXPECT_EQ(layoutOf(ink), "t0 t1 t2 0-0 t3 t4 t5 3-3");

  const ProcessedInkView view = processor->view();
  const Label labels[] = {a, LabelNone, b, b, Space, LabelNone};
  // The last number counts characters within a typed text, so "a?b" gives 0, 1 and 2 for the same
  // input 0. The bar is input 1 and has no list here, which is why the boxes begin at input 2.
  const SourcePosition places[] = {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}, {0, 2, 0}, {0, 3, 0}, {0, 4, 0}};
  for (u32 list = 0; list < 6; list++) {
    EXPECT_EQ(view.alternativeList(ctx, list)->entries[0].label, labels[list]);
    EXPECT_EQ(*view.unitSourcePosition(ctx, list), places[list]);
  }
  EXPECT_EQ(std::pair(ink.alternativeLists[3].y, ink.alternativeLists[3].height), std::pair(20.0f, 40.0f));
  // The lists for the line break and the blank follow the six lists of the input, as 6 and 7. An
  // item that does not exist has the index -1.
  EXPECT_EQ(std::tuple(view.lineBreakItem(ctx), view.spaceItem(ctx), view.markItem(ctx)), std::tuple(6, 7, -1));
  EXPECT_EQ(ink.alternativeLists[6].entries.count(), 3u);
  EXPECT_EQ(ink.alternativeLists[7].entries[0].label, GapBlank);

  // With a Mixed resource boxes get no outline, so the stroke count stays 0. An item without any
  // alternatives is also taken and becomes t1.
  InkProcessorParams mixed = plainParams();
  mixed.resourceKind = ClassifierKind::Mixed;
  ProcessedInk& unframed = start(mixed);
  ASSERT_TRUE(addBox("b", 100, 0, 40, 80) && processor->addTextAlternatives(ctx, nullptr, 0, 0, 0, 0, 0));
  EXPECT_EQ(layoutOf(unframed), "t0 t1");
  EXPECT_EQ(unframed.strokeCount(), 0u);
  // The guide is set after the first two items and before the two boxes for "a". The second of
  // these is segment 3, and it has to lie on the guide's baseline of 70.
  processor->setGuideRecord(ctx, 3, 70, 50, 40, 0, 0);
  ASSERT_TRUE(addBox("a", 200, 0, 40, 80) && addBox("a", 300, 0, 40, 80));
  run();
  ASSERT_EQ(unframed.lineMetrics.count(), 1u) << "items in a row share their line";
  EXPECT_EQ(unframed.lineMetrics[unframed.segments[3].lineIndex].baseline, 70);
}

// The first box reaches from 0 to 10, and an overlap is cut at its middle. For {6, 10} the overlap
// is 6 to 10, so the first box ends at 8 and the second goes from 8 to 16. In the third case the
// second box begins further left, at -4, and still gets the right-hand part, 3 to 6. Boxes that do
// not meet stay as they are.
TEST_F(InkProcessorTest, NeighbouringBoxesShareTheirOverlap) {
  const struct {
    f32 x, width, widthBefore, newX, newWidth;
  } cases[] = {{6, 10, 8, 8, 8}, {2, 4, 4, 4, 2}, {-4, 10, 3, 3, 3}, {12, 5, 10, 12, 5}};
  for (const auto& c : cases) {
    ProcessedInk& ink = start();
    ASSERT_TRUE(addBox("a", 0, 0, 10, 10) && addBox("b", c.x, 0, c.width, 10));
    EXPECT_EQ(std::tuple(ink.alternativeLists[0].width, ink.alternativeLists[1].x, ink.alternativeLists[1].width),
              std::tuple(c.widthBefore, c.newX, c.newWidth));
  }
}

TEST_F(InkProcessorTest, InputThatIsRefusedOrLacksMemoryChangesNothing) {
  ProcessedInk& ink = start();
  const f32 zero = 0;
  // A stroke needs at least one point, so counts of 0 and below are refused.
  EXPECT_FALSE(processor->addStroke(ctx, &zero, 4, &zero, 4, 0) || processor->addStroke(ctx, &zero, 4, &zero, 4, -1));
  EXPECT_FALSE(addStroke(ctx, *processor, {{0, 0}, {NaN, 1}}) || addStroke(ctx, *processor, {{0, -Infinite}}));
  // Each number is finite by itself, but x + width is 6e38, beyond the largest f32 of about
  // 3.4e38.
  EXPECT_FALSE(addBox("a", 3e38f, 0, 3e38f, 1));
  EXPECT_EQ(engine.lastError(), ErrorInvalidArgument);
  EXPECT_EQ(summaryOf(ink), summaryOf({}));

  // The inputs build on one another. The second box overlaps the first from 6 to 10, so taking it
  // also changes the first one, and a failure on the way must not leave that half done.
  const std::function<bool()> inputs[] = {[&] { return addPage(ctx, *processor, writtenRow(1)); },
                                          [&] { return addBox("a", 0, 0, 10, 10); },
                                          [&] { return addBox("b", 6, 0, 10, 10); },
                                          [&] { return processor->addTypedText(ctx, "ab", 2); },
                                          [&] { return addBox("b", 0, 0, 0, 0); },
                                          [&] { return addPage(ctx, *processor, writtenRow(1, 0, 0, 40)); }};
  forEachFailingAllocation(engine, [&] {
    processor->resetInkProcessor(ctx, 0);
    // all_of stops at the first input that fails, right after its summary has been compared with
    // the one taken before it. The result is true when all six inputs went through.
    const bool done = std::ranges::all_of(inputs, [&](const auto& input) {
      const std::string before = summaryOf(ink);
      if (input()) return true;
      EXPECT_EQ(summaryOf(ink), before);
      return false;
    });
    processor->resetInkProcessor(ctx, 0);
    return done;
  });
}

TEST_F(InkProcessorTest, NumbersOfStrokesAndPointsNeverWrap) {
  ProcessedInk& ink = start();
  Pen longStroke;
  for (u32 i = 0; i < 66000; i++) longStroke.push_back({f32(i), 0});
  write({longStroke});
  // The position of a point is a u16. The 66000 points are all kept, but a position beyond 65535
  // stays at 65535 instead of starting again at 0, so point 65999 reports 65535.
  EXPECT_EQ(startPositionOf(ink, 0, 65999).point, 65535);
  group(Word);
  const Pen dot = {{1, 1}};
  while (addStroke(ctx, *processor, dot)) continue;
  // The loop ends at the first dot that is refused. The long stroke and 65534 dots make up the
  // 65535 strokes.
  EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
  EXPECT_EQ(ink.strokeCount(), 65535u);
}

// ---- the steps of a run ----

TEST_F(InkProcessorTest, SizeIsAQuantileOfTheRisesAndFalls) {
  InkProcessorParams params = plainParams();
  params.sizeQuantileLow = 0.25f;
  params.sizeQuantileHigh = 1;
  params.sizeMargin = 1;
  params.sizeInkScale = 5;
  params.estimateTypicalSize = 1;
  params.typicalSizeQuantile = 0.5f;
  ProcessedInk& ink = start(params);
  run();
  // Without ink there are no samples to take a quantile of. Both estimates then fall back to 1,
  // and the typical size to -1 for none.
  EXPECT_EQ(std::tuple(ink.sizeEstimate, ink.sizeEstimateHigh, ink.typicalSize), std::tuple(1, 1, -1));
  processor->setInputCoordinate(ctx, 254);
  run();
  EXPECT_DOUBLE_EQ(ink.sizeEstimateHigh, 20);

  // Samples 10, 30 (the width), 20, 40 and 50: margin 1 / (5 / 5 + 1), element round(5 (0.25 + 1) / 2) = 3.
  const Page page = {{{0, 0}, {0, 10}, {5, 10}, {30, 5}, {30, 25}}, bar(0, 0, 3, 40), bar(0, 0, 8, 50)};
  // In order the samples are 10, 20, 30, 40, 50. The low estimate is element 1, which is 20, and
  // the high one is element 3 with the margin of one half, 40 * 1.5 = 60. A resolution of 508 is
  // twice 254 and doubles both. Neither 127 nor 0 makes them smaller.
  for (const auto [resolution, size, high] : {std::array{0., 20., 60.}, {127., 20., 60.}, {508., 40., 120.}}) {
    processor->resetInkProcessor(ctx, 1);
    processor->setInputCoordinate(ctx, f32(resolution));
    write(page);
    run();
    EXPECT_NEAR(ink.sizeEstimate, size, 1e-9);
    EXPECT_NEAR(ink.sizeEstimateHigh, high, 1e-9);
  }
  // The three strokes have 4 + 1 + 1 = 6 steps, of which 3 run along an axis. Six steps in three
  // strokes leave 6 - 3 inner points, and at one of these, (0, 10), two axis steps meet.
  EXPECT_FLOAT_EQ(ink.axisStepRatio, 3.0f / 6);
  EXPECT_FLOAT_EQ(ink.cornerRatio, 1.0f / (6 - 3));
  EXPECT_EQ(ink.typicalSize, (8 + 40) / 2);  // element 2 - trunc((3 * 0.5 + 1) / 2) of the widths and of the heights
}

TEST_F(InkProcessorTest, ABoxShowsHalfItsWidthAndCountsAsMoreInk) {
  InkProcessorParams params = plainParams();
  params.sizeMargin = 1;
  params.sizeInkScale = 6;
  ProcessedInk& ink = start(params);
  ASSERT_TRUE(addBox("a", 0, 0, 100, 40));
  run();
  EXPECT_EQ(ink.sizeEstimate, 50);
  // Half the width of 100 is the sample value 50. The margin 1 / (4 / 6 + 1) is 0.6, and 50 * 1.6
  // = 80. With the two samples alone it would be 0.75, which gives 87.5.
  EXPECT_NEAR(ink.sizeEstimateHigh, 80, 1e-4) << "two samples and a third of 6: margin 1 / (4 / 6 + 1)";
}

TEST_F(InkProcessorTest, GroupsThatGoOnBelowBeginANewLine) {
  // A bar is 100 high. A word that begins at 101 lies wholly below the first one and starts a
  // line, while at 99 it does not. When the words also share a stretch of x, here 40 to 50, less
  // is enough: 41 starts a line and 39 does not. For characters a group at 50 that bridges both
  // rows prevents the break.
  const struct {
    InkGroupClass code;
    Page groups;
    const char* layout;
  } cases[] = {
      {Character, {bar(0, 0), bar(50, 0), bar(0, 101), bar(50, 101)}, "0-0 1-1 ~ 2-2 3-3"},
      {Character, {bar(0, 0), bar(0, 101), bar(50, 50)}, "0-0 1-1 2-2"},
      {Word, {bar(0, 0, 50), bar(60, 101, 50)}, "0-0 / 1-1"},
      {Word, {bar(0, 0, 50), bar(60, 99, 50)}, "0-0 | 1-1"},
      {Word, {bar(0, 0, 50), bar(40, 41, 50)}, "0-0 / 1-1"},
      {Word, {bar(0, 0, 50), bar(40, 39, 50)}, "0-0 | 1-1"},
  };
  for (const auto& c : cases) {
    ProcessedInk& ink = start();
    for (const Pen& pen : c.groups) group(c.code), write({pen});
    run();
    EXPECT_EQ(layoutOf(ink), c.layout);
  }
  ProcessedInk& ink = start();
  group(Word), write({bar(0, 0)});
  processor->addTypedText(ctx, "\n", 1);
  group(Word), write({bar(0, 200)});
  run();
  EXPECT_EQ(layoutOf(ink), "0-0 t0 | 1-1") << "the typed line feed is the break";

  processor->resetInkProcessor(ctx, 1);
  for (const f32 top : {0.0f, 100.0f}) {
    group(Word);
    processor->setGuideByGap(ctx, 0, top, 100, 100);
    // `top` serves as x here, so the bars stand side by side at the same height. The cells alone
    // lie one above the other.
    write({bar(top, 50)});
  }
  run();
  EXPECT_EQ(layoutOf(ink), "0-0 / 1-1") << "cells count in place of their ink";
}

TEST_F(InkProcessorTest, GuidesBecomeLineMetricsOnce) {
  ProcessedInk& ink = start();
  // The guide has baselines at 100, 150, 200 and so on. Ink beyond either end gets the first or
  // last line: -500 gives 100 and 900 gives 200. The largest u32 as the number of lines must not
  // overflow, and 5085 still finds 5100, the line with index 100.
  const struct {
    u32 lines;
    f32 centre, baseline;
  } cases[] = {{3, 135, 150}, {3, 105, 100}, {3, -500, 100}, {3, 900, 200}, {0xFFFFFFFF, 5085, 5100}};
  for (const auto& c : cases) {
    group(Word);
    processor->setGuideRecord(ctx, c.lines, 100, 50, 40, 0, 0);
    write({bar(0, c.centre - 50)});
  }
  group(Word);
  // This guide has the height 0. The cell set after it is the one that gives the group its line.
  processor->setGuideRecord(ctx, 1, 100, 50, 0, 0, 0);
  processor->setGuideByGap(ctx, 0, 20, 50, 80);
  write({bar(0, 0)});
  group(Text);
  processor->setGuideByGap(ctx, 0, 20, 50, 80);
  write({bar(0, 0)});
  // The second run works on a record that already has its metrics. The count must stay 6, so the
  // guides may not be turned into lines again. There are separators between the groups, hence the
  // index 2 * i. The Text group at the end has a cell too, but gets no line.
  for (u32 runs = 0; runs < 2; runs++) {
    run();
    ASSERT_EQ(ink.lineMetrics.count(), 6u);
    for (u32 i = 0; i < 5; i++) EXPECT_EQ(ink.lineMetrics[ink.segments[2 * i].lineIndex].baseline, cases[i].baseline);
    EXPECT_EQ(std::pair(ink.lineMetrics[5].baseline, ink.lineMetrics[5].height), std::pair(80.0f, 20.0f));
    EXPECT_EQ(ink.segments.last().lineIndex, -1);
  }
}

TEST_F(InkProcessorTest, StrokesOnALineAreWalkedAtEqualSteps) {
  // A step that is not above 0, which includes NaN, must leave the points as they are.
  for (const f32 step : {10.0f, 0.0f, -1.0f, NaN}) {
    InkProcessorParams params = plainParams();
    params.resample = 1;
    params.maximumStep = step;
    ProcessedInk& ink = start(params);
    const Page page = {bar(0, 0, 25, 0), bar(0, 0, 25, 0), {{0, 0}, {6, 0}, {6, 8}, {6, 18}}};
    write({page[0]});
    group(Word);
    processor->setGuideByGap(ctx, 0, 0, 100, 100);
    write({page[1], page[2]});
    run();
    EXPECT_EQ(strokeOf(ink, 0), page[0]) << "it has no line";
    expectNear(strokeOf(ink, 1), step > 0 ? Pen{{0, 0}, {10, 0}, {20, 0}, {25, 0}} : page[1]);
    // A step is the straight distance from the last point taken, not the length of the way. (6, 0)
    // is 6 from the start and is passed over, and (6, 8) is exactly 10 away. Along the way the
    // point would have been (6, 4).
    expectNear(strokeOf(ink, 2), step > 0 ? Pen{{0, 0}, {6, 8}, {6, 18}} : page[2]);
    EXPECT_EQ(startPositionOf(ink, 1, 1).point, 1);
    // (6, 8) is point 2 of the input, so the stored point 1 leads back to 2 once the stroke has
    // been walked.
    EXPECT_EQ(startPositionOf(ink, 2, 1).point, step > 0 ? 2 : 1);
  }
}

TEST_F(InkProcessorTest, RowsBecomeLinesAndALateStrokeJoinsItsOwn) {
  // The input order is the row at 400, the one at 0, the one at 800, and last a single stroke at
  // the end of the row at 400. Sorted from top to bottom, that last stroke, number 9, has to come
  // before 6, 7 and 8.
  const Page page = writtenRow(3, 0, 400) + writtenRow(3, 0, 0) + writtenRow(3, 0, 800) + writtenRow(1, 480, 400);
  InkProcessorParams params = usualParams(alphabet);
  ProcessedInk* ink = &start(params);
  // The tag goes to input stroke 4. After sorting this is stroke 1, so tags have to move along
  // with their strokes.
  for (u32 i = 0; i < page.size(); i++) ASSERT_TRUE(addStroke(ctx, *processor, page[i], i == 4 ? 77 : NoStrokeTag));
  run();
  EXPECT_EQ(layoutOf(*ink), "0-2 / 3-6 / 7-9");
  EXPECT_EQ(inputOrderOf(*ink), (Order{3, 4, 5, 0, 1, 2, 9, 6, 7, 8}));
  EXPECT_EQ(ink->strokeTags[1], 77u);
  EXPECT_EQ(std::pair(ink->segments[0].inputGroupCode, ink->segments[0].groupClass), std::pair(Text, Line));

  // In this mode strokes stay in input order, so the late stroke cannot join its row and becomes a
  // line of its own.
  params.secondSegmenterMode = 1;
  ink = &start(params);
  write(page);
  run();
  EXPECT_EQ(layoutOf(*ink), "0-2 / 3-5 / 6-8 / 9-9");
  EXPECT_TRUE(std::ranges::is_sorted(inputOrderOf(*ink)));
  EXPECT_EQ(std::pair(ink->segments[0].inputGroupCode, ink->segments[2].inputGroupCode), std::pair(None, Text));

  InkProcessorParams first = plainParams();
  first.useFirstSegmenter = 1;
  first.firstSegmenter = create<ParamGraph608>(ctx).give();
  ink = &start(first);
  write(page);
  run();
  EXPECT_EQ(layoutOf(*ink), "0-2 / 3-5 / 6-8 / 9-9");

  // `params` still has secondSegmenterMode set from above. The default group kind of 1
  // nevertheless keeps all ten strokes in one segment.
  params.defaultGroupKind = 1;
  ink = &start(params);
  write(page);
  run();
  EXPECT_EQ(layoutOf(*ink), "0-9");
}

TEST_F(InkProcessorTest, AStrokeRoundOthersHasAShapeValueAndNoTypicalSize) {
  InkProcessorParams params = plainParams();
  params.shapeDescriptors = params.estimateTypicalSize = 1;
  start(params);
  Pen ring;
  // 25 points at 15 degrees each go once round, and the last one falls on the first, so the ring
  // is closed about the bar.
  for (u32 i = 0; i <= 24; i++) ring.push_back(turned({{{200, 0}}}, f32(i) * 15)[0][0]);
  write({bar(0, 0, 10, 30), ring});
  run();
  const ProcessedInkView view = processor->view();
  EXPECT_EQ(view.shapeDescriptor(ctx, 0), 0);
  EXPECT_GT(view.shapeDescriptor(ctx, 1), 0.5f);
  // This is the mean of the bar's width and height, (10 + 30) / 2. The ring, about 400 across,
  // would show at once if it were counted.
  EXPECT_EQ(view.typicalSize(ctx), 20);
}

TEST_F(InkProcessorTest, GroupsOfTheRunBeforeAreFoundAgain) {
  start(usualParams(alphabet), usualChain(ctx));
  const ProcessedInkView view = processor->view();
  EXPECT_EQ(view.previousSegmentCount(ctx), 0xFFFFFFFF);
  const auto writeWords = [&](const std::vector<Page>& words) {
    for (const Page& word : words) group(Word), write(word);
    run();
  };
  writeWords({writtenRow(2), writtenRow(2), writtenRow(3)});
  const f64 size = processor->record().sizeEstimate;
  // After the swap the finished run is the previous record, which the next run compares itself
  // with. The reset must follow the swap, or it would clear the very groups that are to be found
  // again.
  ASSERT_TRUE(processor->makeAlternateRecord(ctx));
  processor->swapRecords(ctx);
  processor->resetInkProcessor(ctx, 1);
  Page rewritten = writtenRow(3);
  // The last stroke loses its final point, so this word differs from the earlier one in that
  // stroke alone.
  rewritten[2].pop_back();
  const auto larger = [](Point<f32> point) { return Point<f32>{point.x, point.y * 1.05f}; };
  writeWords({writtenRow(2), moved(writtenRow(3), larger), rewritten});

  std::vector<std::pair<i32, i32>> matches;
  // Words are at the even indices because a separator stands between each two. The unchanged word
  // finds its twin at 0, and the two changed words have none and carry a prefixValue instead.
  for (const u32 i : {0, 2, 4})
    matches.emplace_back(view.segment(ctx, i)->identicalSegment, view.segment(ctx, i)->prefixValue);
  EXPECT_EQ(matches, (std::vector<std::pair<i32, i32>>{{0, -1}, {-1, 2}, {-1, 1}}));
  EXPECT_EQ(view.previousSegment(ctx, 2)->lastStroke, 3u);
  EXPECT_EQ(processor->record().sizeEstimate, size) << "a small change is not taken";

  processor->resetInkProcessor(ctx, 1);
  group(Word);
  // Three typed characters and a separator put the word at index 4. The earlier run has the same
  // two strokes at both 0 and 2, and the match must be 2.
  ASSERT_TRUE(processor->addTypedText(ctx, "aaa", 3));
  writeWords({writtenRow(2)});
  EXPECT_EQ(view.segment(ctx, 4)->identicalSegment, 2) << "it has moved on in the list";
}

// ---- what others install ----

/// Notes what it sees. As a task it stands half done before it applies.
struct Probe final : InkFilter {
  // The id is that of an existing kind of filter, so Probe has to be registered before one can be
  // created.
  static constexpr u32 typeId = TypeId::SegmentRecognitionFilter;
  bool init(Context&) { return true; }
  bool init(Context&, const Probe&) { return true; }
  // strcat returns `seen`, which is not null, so the result converts to true.
  bool reset(Context&, i32 keep) { return std::strcat(seen, keep ? "keep;" : "free;"); }
  bool apply(Context&, ProcessedInk& ink) { return std::strcat(seen, (layoutOf(ink) + ";").c_str()); }
  bool runTask(Context& ctx, TaskRunner* runner, void* ink) {
    runner->setTaskProgress(ctx, this, 0.5f);
    return apply(ctx, *static_cast<ProcessedInk*>(ink));
  }
  static const Methods table;
  static const WeightedTask task;
  static const InterfaceEntry interfaces[];
  // It must begin as an empty string, because strcat looks for the end of what is there. All the
  // notes of one Probe have to fit into 99 characters.
  char seen[100] = "";
};
const Probe::Methods Probe::table = filterMethods<Probe>();
const WeightedTask Probe::task = {[](Context&, Object*) { return 50.0f; },
                                  [](Context&, Object*, TaskRunner*) { return 1; }, slot<&Probe::runTask>};
const InterfaceEntry Probe::interfaces[] = {{WeightedTask::interfaceId, &task}, {}};

TEST_F(InkProcessorTest, AFilterThatIsATaskReportsProgress) {
  ASSERT_TRUE(engine.registerType(describe<Probe>(KindConcrete, Filter)));
  start(plainParams(), chainOf(create<InkFilter588>(ctx), create<Probe>(ctx)));
  write(writtenRow(2));
  std::vector<i32> percents;
  const Progress note = [](i32 percent, i32, void* user) {
    // push_back returns nothing, so the comma supplies the 1 that the callback has to return.
    // Without a capture the lambda converts to a plain function pointer, and the list comes in
    // through `user`.
    return static_cast<std::vector<i32>*>(user)->push_back(percent), 1;
  };
  const Owned<TaskRunner> runner = create<TaskRunner>(ctx, note, &percents);
  ASSERT_TRUE(runner->addTask(ctx, processor.get()) && runner->runTask(ctx, processor.get(), nullptr));
  // The first value is the 0.5 that runTask sets before it applies, and the second is the end of
  // the run.
  EXPECT_EQ(percents, (std::vector{50, 100}));
  EXPECT_STREQ(static_cast<Probe*>(statics<InkProcessor>(ctx).filter(ctx, processor.get(), 1))->seen, "0-1;");
}

TEST_F(InkProcessorTest, ALinkAndItsProcessorMayEndInEitherOrder) {
  ASSERT_TRUE(engine.registerType(describe<Probe>(KindConcrete, Filter)));
  const Owned<Probe> probe = create<Probe>(ctx);
  const auto install = [&](InkProcessorLink& link) {
    link.connect(*processor);
    // give() hands the assembler over to the processor. The probe stays owned by the test and
    // serves in both filter places, which is why its notes can still be read after the processor
    // has gone.
    processor->setSecondSegmenter(ctx, usualAssembler(ctx).give());
    processor->setOptionalFilterA(ctx, probe.get());
    processor->setOptionalFilterB(ctx, probe.get());
  };
  ProcessedInk& ink = start(usualParams(alphabet), usualChain(ctx));
  ParamGraph682* own = processor->secondSegmenter(ctx);
  InkProcessorLink first;
  install(first);
  processor->setStopAfterB(ctx, 1);
  write(writtenRow(2) + writtenRow(2, 0, 400));
  run();
  EXPECT_TRUE(ink.lineMetrics.empty());
  {
    // Connecting the second link releases the first. When the second ends, it must take away what
    // was installed and put back the processor's own segmenter, and the live count of 1 shows that
    // no assembler stays behind.
    InkProcessorLink second;
    install(second);
    EXPECT_EQ(first.processor(), nullptr);
  }
  EXPECT_EQ(processor->secondSegmenter(ctx), own);
  EXPECT_EQ(processor->optionalFilterB(ctx), nullptr);
  EXPECT_EQ(engine.liveObjects(ParamGraph609::typeId), 1u);

  install(first);
  processor.reset();
  EXPECT_EQ(first.processor(), nullptr);
  // Filter A notes the four strokes as one segment, and filter B the two lines that were made of
  // them.
  EXPECT_STREQ(probe->seen, "0-3;0-1 / 2-3;free;free;");
}

// ---- whole runs ----

InkProcessorParams everyStep(HostAlphabet* alphabet) {
  InkProcessorParams params = usualParams(alphabet);
  params.orderBySecondSegmenter = params.shapeDescriptors = params.estimateTypicalSize = params.reorderStrokes = 1;
  return params;
}

TEST_F(InkProcessorTest, AfterAnyInputsResetsAndRunsEachPointLeadsBackToItsInput) {
  // The seed is fixed and mt19937 is defined exactly by the standard, so a failing round can be
  // repeated.
  std::mt19937 random(7);
  const auto below = [&](u32 n) { return u32(random() % n); };
  for (u32 round = 0; round < 30 && !HasFailure(); round++) {
    InkProcessorParams params = everyStep(alphabet);
    for (u8* flag : {&params.useSecondSegmenter, &params.secondSegmenterMode, &params.orderBySecondSegmenter,
                     &params.reorderStrokes, &params.defaultGroupKind}) {
      *flag = u8(below(2));
    }
    // The line is found but not turned or scaled, so that points stay near where they were.
    ProcessedInk& ink =
        start(params,
              chainOf(create<InkFilter586>(ctx, SkewLineBlock{.lowestAngle = 0, .highestAngle = 0, .normalizeSize = 0}),
                      create<InkFilter613>(ctx, SmoothingSettings{.minTolerance = 0.01f})));
    // The key is the group and the number of the input within it, which are the first two parts of
    // a SourcePosition. Strokes before the first group count as group 0.
    std::map<std::pair<u32, u32>, Pen> given;
    u32 groups = 0, inputs = 0, runs = 0;
    for (u32 step = 0; step < 40; step++) {
      const f32 x = f32(below(900)), y = f32(below(3) * 400);
      const u32 action = below(20);
      if (action < 9) {
        Pen& pen = given[{groups ? groups - 1 : 0, inputs++}] = writtenRow(1, x, y, 6)[0];
        pen.resize(1 + below(24));
        write({pen});
      } else if (action < 11) {
        ASSERT_TRUE(below(2) ? addBox(below(3) ? "a" : " ", x, y, 50, f32(below(2) * 90))
                             : processor->addTypedText(ctx, "b ", 2));
        inputs++;
      } else if (action < 13 && (groups || given.empty())) {
        // A first group is begun only while no stroke has been given. Strokes written before it
        // would otherwise share the keys {0, n} with those of the group.
        group(InkGroupClass(u32(Character) + below(5)));
        groups++, inputs = 0;
      } else if (action < 15) {
        below(2) ? processor->setGuideByGap(ctx, x, y, 80, 200) : processor->setGuideRecord(ctx, 3, 0, 400, 100, 0, 0);
      } else if (action < 19) {
        run();
        runs++;
      } else {
        processor->resetInkProcessor(ctx, i32(below(2)));
        given.clear();
        groups = inputs = runs = 0;
      }
      ASSERT_NO_FATAL_FAILURE(expectConsistent(ink));
      // The walk over the strokes is made after a run or a reset and at the last step. The check
      // above is made after each step.
      if (action < 15 && step < 39) continue;

      u32 written = 0;
      for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) {
        if (!ink.isWritten(stroke)) continue;
        written++;
        const Pen points = strokeOf(ink, stroke);
        const SourcePosition first = startPositionOf(ink, stroke, 0);
        const Pen& pen = given.at({first.group, first.input});
        ASSERT_EQ(first.point, 0);
        ASSERT_EQ(startPositionOf(ink, stroke, u32(points.size() - 1)).point + 1u, pen.size());
        for (u32 i = 0; i < points.size(); i++) {
          const Point<f32> source = pen.at(startPositionOf(ink, stroke, i).point);
          // Before the first run a point must be exactly where its source is. After two runs it
          // may lie up to 40 + 20 = 60 away.
          ASSERT_LE(std::hypot(points[i].x - source.x, points[i].y - source.y), runs ? 40 + 10 * runs : 0)
              << "a step of the input, and one of each run";
        }
      }
      ASSERT_EQ(written, given.size());
    }
  }
}

TEST_F(InkProcessorTest, ARunWithoutMemoryFailsAndLeavesTheRecordConsistent) {
  const Page page = writtenRow(2, 0, 400, 3) + writtenRow(1, 200, 0, 3) + writtenRow(1, 0, 0, 3);
  forEachFailingAllocation(engine, [&] {
    // The filters and the processor are made inside the attempt, so their allocations fail in turn
    // as well. Each such failure ends the attempt early with false.
    const Chain chain = usualChain(ctx);
    if (!std::ranges::all_of(chain, [](const auto& filter) { return bool(filter); })) return false;
    const Owned<InkProcessor> own = makeProcessor(ctx, everyStep(alphabet), chain);
    if (!own || !addPage(ctx, *own, page)) return false;
    const bool done = own->runInkProcessor(ctx);
    // This holds whether the run succeeded or not.
    expectConsistent(own->record());
    return done;
  });
}

TEST_F(InkProcessorTest, OddInkGivesFinitePointsOrAnError) {
  const auto scaled = [](f32 factor) {
    return moved(writtenRow(6) + writtenRow(6, 0, 400), [&](Point<f32> p) {
      return Point<f32>{p.x * factor, p.y * factor};
    });
  };
  const struct {
    Page page;
    // A height of 0 passes without an error, while 0.001 ends with ErrorCapacityExhausted.
    f32 cellHeight;  ///< below 0: no guide
    u32 error;
  } cases[] = {{{}, -1, ErrorNone},
               {{{{3, 3}}}, -1, ErrorNone},
               {{{{3, 3}}, {{3, 3}}, {{3, 3}}}, -1, ErrorNone},
               {scaled(1e-30f), -1, ErrorNone},
               {scaled(1e12f), -1, ErrorNone},
               {scaled(3e35f), -1, ErrorProcessingFailed},
               {writtenRow(2), 0, ErrorNone},
               {writtenRow(2), 1e-3f, ErrorCapacityExhausted}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    ProcessedInk& ink = start(everyStep(alphabet), usualChain(ctx));
    if (c.cellHeight >= 0) processor->setGuideByGap(ctx, 0, 0, 100, c.cellHeight);
    write(c.page);
    // The error that is compared below must come from the run alone.
    engine.clearError();
    EXPECT_EQ(processor->runInkProcessor(ctx), c.error == ErrorNone);
    EXPECT_EQ(engine.lastError(), c.error);
    expectConsistent(ink);
    if (c.error == ErrorProcessingFailed) {
      EXPECT_FALSE(processor->runInkProcessor(ctx)) << "nor does a second run hang";
    }
  }
}

TEST_F(InkProcessorTest, InkThatHasGrownGetsNoMoreRoomForThat) {
  ProcessedInk& ink = start(plainParams());
  processor->setGuideByGap(ctx, 0, 0, 100, 100);
  write({bar(0, 0, 64, 0)});
  run();
  // The bar is 64 long, so steps of 1/256 make 64 * 256 steps and one point more. The second call
  // would need 524289 points. That limit has to be measured against the two points that were
  // written, or each call could grow the ink further.
  ASSERT_TRUE(resampleInk(ctx, ink, 1.0f / 256));
  EXPECT_EQ(ink.ink.points.count(), 64u * 256 + 1);
  EXPECT_FALSE(resampleInk(ctx, ink, 1.0f / 8192)) << "32 times the last ink, but half a million points from two";
  EXPECT_EQ(engine.lastError(), ErrorCapacityExhausted);
}

TEST_F(InkProcessorTest, TenThousandStrokesTakeMemoryInProportion) {
  ProcessedInk& ink = start(usualParams(alphabet), usualChain(ctx));
  // i / 50 is an integer division, so 50 strokes share each height, and 10000 of them make 200
  // rows.
  for (u32 i = 0; i < 10000; i++) write({bar(f32(i % 50) * 60, f32(i / 50) * 700, 30)});
  run();
  EXPECT_EQ(ink.lineMetrics.count(), 200u);
  // The limit is 1000 bytes for each stroke, 10 MB in all. A table with one byte for each pair of
  // strokes would already take 100 MB.
  EXPECT_LT(engine.liveBytes(), 10000u * 1000);
}

}  // namespace
}  // namespace tavorine
