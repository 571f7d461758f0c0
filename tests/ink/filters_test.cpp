// What each filter does to a record. Where a rule iterates, the expected values come from solving its equations in
// double precision with a general solver.
#include "ink/ink_fixture.h"

namespace tavorine {
namespace {

// Builds ink records by hand and runs single filters on them, then compares strokes, lines and
// result boxes with worked-out values. A test calls given, or start and addGroup, to write strokes
// as a group, then recognise to attach results, then apply, which makes a filter and runs it on
// the processor's record. All the helpers work on that one record, so the order matters: recognise
// extends the last group only. The shape model shared by the tests decides how high a label's ink
// is expected to be relative to its line.
class InkFilterTest : public InkTest {
 protected:
  InkFilterTest() {
    const i8 primary[] = {0, 1, 0, 0}, secondary[] = {-1, -1, 1, -1};
    const ShapeBand bands[] = {{0, 1}, {0, 2}};  // small and tall
    EXPECT_TRUE(shapes.labelPrimaryShape.assign(ctx, primary) && shapes.labelSecondaryShape.assign(ctx, secondary) &&
                shapes.shapeBands.assign(ctx, bands));
  }

  /// The record of one group, as the filters find it.
  ProcessedInk& given(const Page& page, std::optional<LineMetrics> line = {}) {
    // The record starts afresh here, so tests that need untouched ink call given again and take
    // its reference anew. The class model is set before any result exists.
    start().classModel = &shapes;
    addGroup(page, line);
    return processor->record();
  }
  void addGroup(const Page& page, std::optional<LineMetrics> line = {}, InkGroupClass code = InkGroupClass(0)) {
    ProcessedInk& ink = processor->record();
    group(code);
    write(page);
    InkSegment& segment = ink.segments.last();
    segment.guideResolved = true;
    // The range of results begins empty at the current end of the list. recognise appends and
    // moves endResult on, so a group's results must be added before the next group is.
    segment.firstResult = segment.endResult = ink.segmentResults.count();
    if (!line) return;
    // The count before the append is the index the new line is about to get. A group without a
    // line keeps the index that writing gave it.
    segment.lineIndex = i32(ink.lineMetrics.count());
    ASSERT_TRUE(ink.lineMetrics.append(ctx, *line));
  }
  /// A result of the last group that covers one stroke.
  SegmentResult& recognise(u32 stroke, std::initializer_list<LabelAlternative> candidates = {{a, 1}}) {
    ProcessedInk& ink = processor->record();
    EXPECT_TRUE(ink.segmentResults.append(ctx, {}));
    ink.segments.last().endResult++;
    SegmentResult& result = ink.segmentResults.last();
    // 0xFFFF as the last point reaches past the end of the test strokes, so the range takes in the
    // whole stroke. The box is measured from this range, which must therefore exist first.
    EXPECT_TRUE(result.ranges.append(ctx, {{0, u16(stroke), 0}, {0, u16(stroke), 0xFFFF}}));
    measureResultBox(ink.ink, result);
    // Slots beyond the given candidates must read as empty, so all are cleared before the first
    // ones are filled.
    std::ranges::fill(result.labels, LabelNone);
    u32 slot = 0;
    for (const auto [label, score] : candidates) {
      result.labels[slot] = label;
      result.scores[slot].score = score;
      setShapeBands(result, slot++, &shapes);
    }
    return result;
  }
  void recogniseEachStroke(Label label = a) {
    const InkSegment segment = processor->record().segments.last();
    for (u32 stroke = segment.firstStroke; stroke <= segment.lastStroke; stroke++) recognise(stroke, {{label, 1}});
  }
  template <class T>
  void apply(const typename T::Parameters& params = {}) {
    const Owned<InkFilter> filter = create<T>(ctx, params);
    // A failed assertion here leaves only this helper; the calling test goes on with its own
    // checks.
    ASSERT_TRUE(filter->apply(ctx, processor->record()));
  }

  ClassModel shapes;
};

/// A character as the diagonal of its box.
Pen letter(f32 x, f32 top, f32 bottom, f32 width = 40) {
  // x is the middle of the character: letter(20, 60, 100) runs from (0, 60) to (40, 100).
  return {{x - width / 2, top}, {x + width / 2, bottom}};
}
Page sheared(const Page& page, f32 shear) {
  // Points at y = 0 stay where they are. As y grows downwards, a positive shear pushes ink above
  // that line to the left.
  return moved(page, [&](Point<f32> point) { return Point<f32>{point.x + shear * point.y, point.y}; });
}
f64 degreesOf(f64 slope) {
  return std::atan(slope) / radiansOf(1);
}
// With the base line at 0, writing of the expected size lies between y = -100 and y = 0. Filters
// that need a line can then be tested without one that estimates it.
constexpr LineMetrics Level = {.baseline = 0, .height = 100};

// ---- slant ----

TEST_F(InkFilterTest, SlantIsTheMeanAngleOfSteepStepsByLength) {
  // Upwards or downwards alike: 9 steps of 50 at the angle of (3, 4), one of 150 upright; level steps do not count.
  Page page = {{{-200, -75}, {-200, 75}, {200, 75}}};
  // The direction alternates from stroke to stroke, so a mean that took the sign of the step into
  // account would not come to the expected angle.
  for (u32 i = 0; i < 9; i++) page.push_back(i % 2 ? Pen{{0, 0}, {30, 40}} : Pen{{30, 40}, {0, 0}});
  ProcessedInk* ink = &given(page);
  apply<InkFilter588>({-45, 45});
  // atan2(3, 4) is 36.87 degrees. It holds for 450 of the 600 units of steep ink and the upright
  // step adds 0, which leaves a mean of 27.65 degrees.
  const f32 angle = f32(std::atan2(3, 4)) * 450 / 600, cosine = std::cos(angle), sine = std::sin(angle);
  // This is no plain rotation, which would add 30 * sine to y. The y axis is turned while level
  // lines stay level, and both directions shrink by the cosine.
  expectNear(strokeOf(*ink, 2), {{0, 0}, {30 * cosine - 40 * sine, 40 * cosine}});

  ink = &given(page);
  // The mean of 27.65 degrees would pass a limit of 30, yet the ink stays as it is: the limit
  // applies to the steps, which lean by 36.87.
  apply<InkFilter588>();
  expectNear(strokeOf(*ink, 2), page[2]);  // beyond 30 degrees
  page.pop_back();
  ink = &given(page);
  apply<InkFilter588>({-45, 45});
  EXPECT_EQ(strokeOf(*ink, 2), page[2]) << "18 extrema are too few";
}

TEST_F(InkFilterTest, WritingShearedBy15DegreesComesBackUpright) {
  for (const f32 degrees : {15.0f, -15.0f}) {
    const Page page = sheared(writtenRow(10), slopeOfAngle(degrees));
    const auto slantOf = [](const Pen& pen) { return degreesOf((pen[4].x - pen[0].x) / (pen[4].y - pen[0].y)); };
    ProcessedInk* ink = &given(page);
    apply<InkFilter588>();
    EXPECT_NEAR(slantOf(strokeOf(*ink, 3)), 0, 0.01);

    ink = &given(page, Level);
    recogniseEachStroke();
    apply<InkFilter589>();
    // The tolerance is wider than for the filter above, because part of this shear comes from a
    // search in steps.
    EXPECT_NEAR(slantOf(strokeOf(*ink, 3)), 0, 1);
    EXPECT_EQ(strokeOf(*ink, 3)[4], page[3][4]) << "it lies on the base line";
    EXPECT_NEAR(ink->segmentResults[3].maxX - ink->segmentResults[3].minX, 120, 2);
  }
}

TEST_F(InkFilterTest, ABoxWithoutInkKeepsItsSizeUnderAShear) {
  ProcessedInk& ink = given(sheared(writtenRow(10), 0.25f), Level);
  recogniseEachStroke();
  SegmentResult& typed = ink.segmentResults[9];
  // Without ranges the result has only its box, which recogniseEachStroke measured while the ink
  // was still linked.
  typed.ranges.clear();
  const Box before = boxOfResult(typed);
  apply<InkFilter589>();
  ASSERT_GT(ink.shearValue, 0.1f);
  // Ink moves by shear * (baseline - y), and a box without ink moves as a whole by the shift of
  // its middle. With a shear of 0.25 and a middle at y = -50 that is 12.5 to the right, and the
  // width stays the same.
  const f32 shift = ink.shearValue * (ink.lineMetrics[0].baseline - (before.minY + before.maxY) / 2);
  expectNear({{typed.minX, typed.minY}, {typed.maxX, typed.maxY}},
             {{before.minX + shift, before.minY}, {before.maxX + shift, before.maxY}}, 0.01f);
}

TEST_F(InkFilterTest, TheShearIsSoughtAsFarAsTheEvidenceGoesAndNearTheOneBefore) {
  // Bars of shear 0.5. Out of the range they do not count, and the widest gaps are at the range's last step.
  const auto shearOf = [&](u32 bars, Label label, const GapShearBlock& block = {}, std::optional<f32> before = {}) {
    Page page;
    // Each bar goes 50 to the right over a height of 100, hence the shear of 0.5.
    for (u32 i = 0; i < bars; i++) page.push_back({{f32(i) * 100 - 50, -100}, {f32(i) * 100, 0}});
    ProcessedInk &ink = given(page, Level), previous;
    recogniseEachStroke(label);
    previous.shearValue = before.value_or(0);
    // Having no previous record is a case of its own, different from a previous record whose shear
    // is 0.
    ink.previous = before ? &previous : nullptr;
    apply<InkFilter589>(block);
    return ink.shearValue;
  };
  // 0.57735 is the slope of 30 degrees, and a step is a thirtieth of it, about 0.01925.
  const f32 most = 0.57735f, step = most / 30;
  EXPECT_EQ(shearOf(4, a), 0);
  // The result is the mean of two estimates: the shear of the bars themselves, 0.5, and the step
  // of the search with the widest gaps, 26 * 0.01925 = 0.5004.
  EXPECT_NEAR(shearOf(9, a), (0.5f + 26 * step) / 2, 1e-4);
  // The range shrinks to 0.21 of the full one, -0.1212 to 0.1212. The bars at 0.5 fall outside and
  // give 0. The search starts at the lower end, and its 12th step reaches 0.1097, while a 13th
  // would be at 0.1289 and too far.
  EXPECT_NEAR(shearOf(9, A, {.minLabelFactor = 0.21f}), (-0.21f * most + 12 * step) / 2, 1e-4);
  EXPECT_NEAR(shearOf(9, a, {.minLabelFactor = 0, .labelShareScale = 1 / 0.21f}), (-0.21f * most + 12 * step) / 2,
              1e-4);
  // Six bars have 5 gaps, and the range is 2/7 of the full one, up to 0.165. From the lower end 17
  // steps reach 0.162; an 18th would pass the limit.
  EXPECT_NEAR(shearOf(6, a, {.fullShearGaps = 10}), (-most * 2 / 7 + 17 * step) / 2, 1e-4);
  EXPECT_EQ(shearOf(9, a, {}, 0.45f), 0.45f);
  EXPECT_NEAR(shearOf(9, a, {.fullShearGaps = 3}, -0.4f), (-0.4f + most / 4) / 2, 0.015) << "near the shear before";
  // Without a search its estimate counts as 0, so (0.5 + 0) / 2 remains.
  EXPECT_EQ(shearOf(9, a, {.angleStep = 0}), 0.25f) << "no search";
  // A step this small vanishes when added to a float of the size of the lower limit. A loop that
  // waited for the angle to reach the upper limit would not end.
  EXPECT_LT(shearOf(9, a, {.angleStep = 1e-12f}), 0) << "the search ends";
}

// ---- lines from strokes ----

TEST_F(InkFilterTest, TurnedWritingComesOutLevelAtTheTargetHeight) {
  const Owned<InkFilter> filters[] = {usualLineFilter(ctx), create<InkFilter612>(ctx), create<InkFilter671>(ctx)};
  // Small letters, a tall one now and then.
  Page row = writtenRow(24);
  for (u32 i = 2; i < row.size(); i += 4) row[i][0].y = -200;
  for (const auto& filter : filters) {
    for (const f32 degrees : {0.0f, 2.0f, -3.0f}) {
      ProcessedInk& ink = given(turned(row, degrees));
      // The second run meets ink that is already level and a group that already has its line. The
      // checks below show that it neither adds a line nor replaces the slope found in the original
      // writing.
      ASSERT_TRUE(filter->apply(ctx, ink) && filter->apply(ctx, ink));
      ASSERT_EQ(ink.lineMetrics.count(), 1u);
      const LineMetrics& line = ink.lineMetrics[0];
      const Pen first = strokeOf(ink, 0), last = strokeOf(ink, 23);
      EXPECT_NEAR(degreesOf((last[4].y - first[4].y) / (last[4].x - first[4].x)), 0, 0.3) << degrees;
      EXPECT_NEAR(degreesOf(line.slope), degrees, 0.3);
      EXPECT_EQ(std::pair(line.baseline, line.height), std::pair(0.0f, 100.0f));
      EXPECT_NEAR(first[4].y - first[0].y, 100 * 100 / line.estimatedHeight, 1);
      // Only the first filter of the array has this address, so the two checks below are for
      // usualLineFilter alone.
      if (&filter != filters) continue;
      EXPECT_NEAR(last[4].y, 0, 15) << "the skew filter finds the base line";
      EXPECT_NEAR(last[0].y, -100, 25);
    }
  }
}

TEST_F(InkFilterTest, LinesAreEstimatedByTheRules) {
  const auto estimate = [&](const Owned<InkFilter>& filter, const Page& page) {
    EstimatedLines found;
    // The estimate is called directly, without apply, so the ink is not levelled and the numbers
    // refer to the coordinates of the page.
    EXPECT_TRUE(
        interfaceOf<InkRangeOps>(ctx, filter.get())
            ->estimateRangeLines(ctx, filter.get(), &given(page).ink, 0, u32(page.size()), &found.slope, found.lines));
    return std::array{found.slope, found.lines[1], found.lines[2]};
  };
  const auto expect = [](std::array<f64, 3> found, std::array<f64, 3> expected) {
    for (u32 i = 0; i < 3; i++) EXPECT_NEAR(found[i], expected[i], 1e-4) << i;
  };
  const Owned<InkFilter> base = create<InkFilter612>(ctx), centre = create<InkFilter671>(ctx),
                         skew = create<InkFilter586>(ctx);
  // One point has no height to measure, so the lines are placed 5 below and 5 above it.
  expect(estimate(base, {{{7, 7}}}), {0, 12, 2});
  expect(estimate(skew, {{{0, 0}, {100, 20}}}), {0, 10 + 3 * 10, 10 - 3 * 10});
  expect(estimate(skew, {{{0, 0}, {400, 20}}}), {0, 10 + 5 * 20, 10 - 5 * 20});
  expect(estimate(base, {{{0, 0}, {0, 20}}}), {0, 11, 9});
  expect(estimate(centre, {{{0, 0}, {0, 20}}}), {0, 20, 0});

  Pen zigzag, scribble;
  for (u32 i = 0; i < 12; i++) {
    // Every second point is 20, 25 or 30 lower, and the whole drifts down by 1 for every 10 to the
    // right. The scribble has the same heights at a single x.
    zigzag.push_back({f32(10 * i), f32((20 + 5 * (i % 3)) * (i % 2) + i)});
    scribble.push_back({37.3f, zigzag.back().y});
  }
  expect(estimate(base, {zigzag}), {0.041645, 22.11752, 7.11211});
  expect(estimate(centre, {zigzag}), {0.12 * 0.3, 19.27404, 13.30828});
  // Without any width there is no slope to fit. 37.3 has no exact binary form, so a tiny spread
  // left by rounding must not be divided by either.
  EXPECT_EQ(estimate(base, {scribble})[0], 0);

  // 20 extrema are half the way to the full bound; with 15 that of 0.25 is halved once more.
  const Owned<InkFilter> bounded =
      create<InkFilter586>(ctx, SkewLineBlock{.fullBoundExtrema = 30, .lowestAngle = -2, .highestAngle = 2});
  // The bound opens from 10 extrema on: (20 - 10) / (30 - 10) is 0.5 and (15 - 10) / 20 is 0.25.
  // The real 8 degrees are far beyond it, so the estimate equals the bound.
  EXPECT_NEAR(estimate(bounded, turned(writtenRow(4), 8))[0], 0.5 * slopeOfAngle(2), 1e-7);
  EXPECT_NEAR(estimate(bounded, turned(writtenRow(3), -8))[0], -0.125 * slopeOfAngle(2), 1e-7);
}

TEST_F(InkFilterTest, OneInputFlagGivesTheSkewFilterOtherExpectations) {
  const auto heightWith = [&](u32 flags) {
    ProcessedInk& ink = given(writtenRow(8));
    ink.inputFlags = flags;
    apply<InkFilter586>();
    return ink.lineMetrics[0].estimatedHeight;
  };
  EXPECT_NE(heightWith(2), heightWith(0));
  // ~2u sets all bits except the one tested above, which shows that none of the others changes the
  // height.
  EXPECT_EQ(heightWith(~2u), heightWith(0));
}

TEST_F(InkFilterTest, LevellingTurnsAboutTheBaseLine) {
  const auto level = [&](u8 normalizeSize, LineMetrics& line) {
    ProcessedInk& ink = given({{{0, 10}, {80, 70}, {80, 20}}});
    create<InkFilter612>(ctx, BaseLineSettings{5, 80, 1, 1, normalizeSize})
        ->levelStrokeRange(ctx, &ink.ink, 0, 0, &line);
    return strokeOf(ink, 0);
  };
  const LineMetrics sloping = {10, 50, 0.75f};  // cosine 0.8: 40 high
  LineMetrics line = sloping;
  // With size normalisation the ink is scaled by 80 / 40 = 2 and the base line goes to 5. The
  // second point lies on the sloping line, 100 along it from the first, so it ends up at x = 200.
  expectNear(level(1, line), {{0, 5}, {200, 5}, {140, -75}});
  line = sloping;
  // Without it the ink keeps its size and turns about the base line at the middle of the stroke:
  // at x = 40 the line is at 10 + 0.75 * 40 = 40. The line is rewritten to match, with the height
  // 50 * 0.8 = 40.
  expectNear(level(0, line), {{-10, 40}, {90, 40}, {60, 0}});
  expectNear({{line.baseline, line.height}}, {{40, 40}});
  line = {10, 0.5f, 0};
  level(0, line);
  // A height of 0.5 is raised to 0.15 of the target, which is 12, and the base line moves up by
  // half of that.
  expectNear({{line.baseline, line.height}}, {{10 - 6, 0.15f * 80}});
}

// ---- smoothing ----

TEST_F(InkFilterTest, StrokesBecomeSmoothingSplines) {
  const Page page = {
      {{0, 0}, {3, 4}, {6, 0}, {12, 8}, {12, 18}}, {{0, 0}, {1, 2}, {3, 6}, {7, 14}}, {{0, 0}, {5, 5}, {9, 0}}};
  // Where the five points of the first stroke come to lie when smoothed, at the line height of
  // 100.
  const Pen knots = {
      {0.022f, 0.514f}, {3.1557f, 1.4836f}, {6.2319f, 2.3398f}, {11.0809f, 8.0694f}, {12.5095f, 17.5932f}};
  for (const f32 flatness : {0.001f, 0.0f}) {
    ProcessedInk& ink = given(page, Level);
    addGroup({page[0]});
    apply<InkFilter613>({.flatness = flatness});
    expectNear(strokeOf(ink, 0), knots);
    // The four points lie on y = 2x, so smoothing has nothing to move. The three points of the
    // next stroke are too few and come back exactly as they were.
    expectNear(strokeOf(ink, 1), page[1]);
    EXPECT_EQ(strokeOf(ink, 2), page[2]);
    EXPECT_EQ(strokeOf(ink, 3), page[0]) << "it has no line";
  }

  // Only the third piece strays by 0.75 from its chord.
  ProcessedInk* ink = &given({page[0]}, Level);
  // Flatness is a squared distance in units of the line height, so 0.75² is divided by 100². The
  // middle of the third piece is at (9.02, 4.51) and that of its chord at (8.66, 5.20), about 0.78
  // apart, just enough to split the piece.
  apply<InkFilter613>({.flatness = 0.75f * 0.75f / 10000});
  expectNear(strokeOf(*ink, 0), {knots[0], knots[1], knots[2], {9.022f, 4.514f}, knots[3], knots[4]});
  // For each new point the map gives the original point it belongs to. The inserted one shares the
  // index of the point at the end of its piece.
  EXPECT_EQ(std::vector(ink->pointMap.begin(), ink->pointMap.end()), (std::vector<u32>{0, 1, 2, 3, 3, 4}));

  ink = &given({{{0, 0}, {3, 4}, {6, 0}, {7, 7}, {12, 8}, {12, 18}}}, Level);
  // This makes the point a repetition of the one before it. The repetition has to be skipped,
  // giving the same five knots, while the map still counts it: the last knot belongs to point 5.
  ink->ink.points[3] = {6, 0};
  WideSequenceList smooth;
  Array<u32> map;
  ASSERT_TRUE(statics<InkFilter613>(ctx).smoothStrokeRange(ctx, create<InkFilter613>(ctx).get(), &ink->ink, 0, 0, -1,
                                                           -1, 100, &smooth, &map));
  expectNear({smooth.points.begin(), smooth.points.end()}, knots);
  EXPECT_EQ(map.last(), 5u);
}

TEST_F(InkFilterTest, CoarseInkIsSmoothedMore) {
  const SmoothingSettings settings = {0.1f, 0.3f, 0.4f, 0.2f, 0.6f, 0.1f, 0.3f};
  // The first value raises the tolerance from 0.1 to 0.3 as it goes from 0.2 to 0.6; the second
  // adds up to 0.4 as it goes from 0.1 to 0.3. So 0.3 is a quarter of the way and gives 0.1 + 0.2
  // / 4 = 0.15, and both at their ends give 0.3 + 0.4 = 0.7.
  for (const auto [axis, corner, tolerance] : {std::array{0.1f, 0.1f, 0.1f},
                                               {0.3f, 0.0f, 0.15f},
                                               {0.9f, 0.0f, 0.3f},
                                               {0.0f, 0.15f, 0.2f},
                                               {1.0f, 1.0f, 0.7f}}) {
    EXPECT_NEAR(settings.toleranceFor(axis, corner), tolerance, 1e-6);
  }
  // A start of 0 turns the increase off instead of letting it begin at once, so the base tolerance
  // is left.
  EXPECT_EQ((SmoothingSettings{0.1f, 0.3f, 0.4f, 0, 0.6f, 0, 0.3f}).toleranceFor(1, 1), 0.1f);
}

// ---- lines from characters ----

TEST_F(InkFilterTest, TheLineIsFittedToWhatTheCandidatesExpect) {
  const auto word = [&]() -> ProcessedInk& {
    ProcessedInk& ink = given({letter(20, 60, 100), letter(80, 25, 106), letter(140, 70, 150)});
    recognise(0, {{a, 0.8f}, {A, 0.2f}});
    recognise(1, {{b, 0.6f}});
    // recognise has filled in the shape bands of the model, so this bottom must be set afterwards,
    // or it would be overwritten.
    recognise(2, {{a, 0.7f}, {A, 0.3f}}).classBottoms[0][0] = -3;  // a descender
    return ink;
  };
  ProcessedInk* ink = &word();
  apply<InkFilter587>();
  const LineMetrics line = ink->lineMetrics[0];
  expectNear({{line.estimatedBaseline, line.estimatedHeight}, {line.baseline, line.height}},
             {{98.41f, 39.4401f}, {0, 100}});
  EXPECT_EQ(line.slope, 0);
  // The stroke ends at (100, 106), where the sloping line is at 98.41 + 9.41 = 107.82. The end is
  // thus 1.82 above the line, about -4.6 after scaling.
  EXPECT_NEAR(strokeOf(*ink, 1)[1].y, (106 - 98.41 - 0.094126 * 100) * 100 / 39.4401, 0.01);
  EXPECT_EQ(boxOfResult(ink->segmentResults[1]), boundsOfPointsF32(ink->ink.sequence(1)));

  ink = &word();
  apply<InkFilter587>({.neighbourDecay = 0.5f});
  expectNear({{ink->lineMetrics[0].baseline, ink->lineMetrics[0].height}}, {{98.3116f, 39.7602f}});
  EXPECT_NEAR(strokeOf(*ink, 2)[1].y, (150 - 98.3116 - 0.09653 * 160) * 100 / 39.7602, 0.01);

  ink = &word();
  const Owned<InkFilter587> bounded =
      create<InkFilter587>(ctx, CharacterLineBlock{.fullBoundGroups = 6, .lowestAngle = -5, .highestAngle = 5});
  LineMetrics alone;
  ASSERT_TRUE(
      statics<InkFilter587>(ctx).fitGroupRange(ctx, bounded.get(), &ink->segmentResults, 0, 3, &alone, nullptr, 0, 0));
  // Three of the six groups needed open half of the bound of 5 degrees. The slope fitted above,
  // 0.094, exceeds that and is cut.
  EXPECT_FLOAT_EQ(alone.slope, 0.5f * slopeOfAngle(5));

  ink = &word();
  // With processing switched off the filter still has to report success, but must not add a line.
  processor->enableProcessing(ctx, 0);
  apply<InkFilter587>();
  EXPECT_TRUE(ink->lineMetrics.empty());
}

TEST_F(InkFilterTest, ASlidingLineEvensOutWritingThatGrows) {
  Page page;
  for (u32 i = 0; i < 8; i++) page.push_back(letter(f32(i) * 100, i < 4 ? -50 : -200, 0));
  ProcessedInk& ink = given(page);
  recogniseEachStroke();
  SegmentResult& typed = recognise(7);
  typed.ranges.clear();
  apply<InkFilter587>({.neighbourDecay = 20, .lowestAngle = 0, .highestAngle = 0});
  expectNear(strokeOf(ink, 3), {{560, -100}, {640, 0}}, 0.01f);
  // The small letters are doubled, so x = 320 comes to 640. The gap of 60 after them is still
  // doubled, to 760, and the remaining 340 are halved, which ends at 930.
  expectNear(strokeOf(ink, 7), {{910, -100}, {930, 0}}, 0.01f);
  expectNear({{typed.minX, typed.minY}}, {{910, -100}}, 0.01f);
}

TEST_F(InkFilterTest, BarsFlatInkAndGuidesHaveRulesOfTheirOwn) {
  const auto estimateOf = [](const ProcessedInk& ink) {
    return Pen{{ink.lineMetrics[0].estimatedBaseline, ink.lineMetrics[0].estimatedHeight}};
  };
  ProcessedInk* ink = &given({letter(0, 49, 51, 60)});
  recogniseEachStroke(Dash);
  apply<InkFilter587>();
  // A dash has no height of its own to go by, so its width of 60 serves as the line height,
  // centred on y = 50: the base line is at 50 + 30.
  expectNear(estimateOf(*ink), {{80, 60}});

  // Flat writing that has grown keeps its line where that still tells the place of its ink.
  for (const auto& [normalizeSize, prefix, expected] :
       {std::tuple<u8, i32, Point<f32>>{0, -1, {51, 15}}, {0, 0, {80, 60}}, {1, 0, {51, 15}}}) {
    ProcessedInk previous;
    // The first pass, without a resolution, gives the line that is saved as the previous record.
    // Only the second pass, which can look back at it, is checked.
    for (const f32 resolution : {0.0f, 254.0f}) {
      ink = &given({letter(0, 49, 51, 60)});
      recogniseEachStroke(Dash);
      ink->resolution = resolution;
      ink->previous = resolution != 0 ? &previous : nullptr;
      ink->segments[0].prefixValue = prefix;
      apply<InkFilter587>({.normalizeSize = normalizeSize});
      ASSERT_TRUE(resolution != 0 || copyProcessedInk(ctx, *ink, previous));
    }
    expectNear(estimateOf(*ink), {expected});
  }

  ink = &given({letter(0, 0, 16)});
  recognise(0, {{A, 1}});  // twice as high as its line
  ink->resolution = 254;
  apply<InkFilter587>();
  // A tall letter of 16 suggests a line of 8, which is raised to the minimum of 15. The base line
  // stays at the bottom of the ink.
  expectNear(estimateOf(*ink), {{16, 15}});

  // What a ruler has drawn is a dash, and half as high as it is wide. Beside a letter it is no measure.
  for (const auto& [top, expected] : {std::pair<f32, Point<f32>>{50, {50 + 500, 1000}}, {40, {50, 15}}}) {
    // The first stroke is level and 2000 wide. With top = 50 the second is flat too, and the ruled
    // one sets the height of 1000. With top = 40 the second is a letter 10 high, which is raised
    // to 15.
    ink = &given({letter(1000, 50, 50, 2000), letter(2500, top, 50, 200)});
    recogniseEachStroke();
    ink->resolution = 254;
    apply<InkFilter587>();
    expectNear(estimateOf(*ink), {expected});
  }

  ink = &given({letter(0, 0, 50)});
  recognise(0, {{a, 0}});
  apply<InkFilter587>();
  EXPECT_EQ(ink->segments[0].lineIndex, -1) << "left to a later filter";

  const Page two = {letter(0, 10, 50), letter(100, 10, 50)};
  host::Object filter = engine.create(InkFilter587::typeId);
  // Without refitting, the given line puts the top at (10 - 60) * 100 / 25 = -200. Refitting on
  // one letter only records the estimate of 40; with two letters it is used: (10 - 50) * 100 / 40
  // = -100.
  for (const auto& [refit, letters, top] : {std::tuple<u8, u32, f32>{0, 2, -200}, {1, 1, -200}, {1, 2, -100}}) {
    ASSERT_TRUE(engine.set(filter, Option68Property, refit));
    ink = &given(two, LineMetrics{60, 25});
    for (u32 i = 0; i < letters; i++) recognise(i);
    ASSERT_TRUE(filter.as<InkFilter>()->apply(ctx, *ink));
    EXPECT_NEAR(strokeOf(*ink, 0)[0].y, top, 1e-3);
    EXPECT_NEAR(ink->lineMetrics[0].estimatedHeight, refit ? 40 : 0, 1e-3);
  }
}

TEST_F(InkFilterTest, SingleCharactersAndTypedBoxesGetTheLineOfTheirRun) {
  const Owned<InkFilter641> pattern = create<InkFilter641>(
      ctx, InkFilter641::Parameters{create<ParamGraph608>(ctx).give(), create<InkFilter587>(ctx).give()});
  InkProcessorParams params = plainParams();
  params.resourceKind = ClassifierKind::Mixed;
  ProcessedInk& original = start(params);
  original.classModel = &shapes;
  original.sizeEstimateHigh = 100;
  for (u32 i = 0; i < 3; i++) {
    addGroup({letter(f32(i) * 60, i == 2 ? 100 : 150, 200)}, {}, InkGroupClass::Character);
    recognise(i, {{i == 2 ? A : a, 1}});
    // The second result is far from the first in size and place, so it would spoil the common line
    // if this group took part.
    if (i == 1) setBoxOfResult(recognise(i), {0, 900, 9, 999});  // with two results it is left out
  }
  const Alternative texts[] = {{"a", 1, 0.001f}, {"A", 1, 0.9f}};
  for (const f32 x : {0.0f, 60.0f}) ASSERT_TRUE(processor->addTextAlternatives(ctx, texts, 2, x, 400, 40, 80));

  // The body runs again with allocations failing, so it works on a copy of the record, makes its
  // own filter and returns false as soon as a step fails.
  forEachFailingAllocation(engine, [&] {
    ProcessedInk ink;
    const Owned<InkFilter> filter = createInnerObject<InkFilter>(ctx, pattern.get(), nullptr);
    if (!filter || !copyProcessedInk(ctx, original, ink) || !filter->apply(ctx, ink)) return false;
    std::vector<i32> lines;
    for (const InkSegment& segment : ink.segments) lines.push_back(segment.lineIndex);
    EXPECT_EQ(lines, (std::vector{0, -1, 0, 1, 1}));
    expectNear(strokeOf(ink, 2), {{200, -200}, {280, 0}}, 0.01f);
    // The boxes end at 400 + 80 = 480. The height of 40 is half of 80, as the tall, higher scored
    // "A" expects; "a" would give 80.
    expectNear({{ink.lineMetrics[1].baseline, ink.lineMetrics[1].height}}, {{480, 40}}, 0.01f);
    // The third group's result has index 3 because the group before it holds two. The link must
    // point into the copy, not into the original record.
    EXPECT_EQ(ink.segments[2].resultLink, &ink.segmentResults[3]);
    EXPECT_EQ(ink.segments[1].resultLink, nullptr);
    return true;
  });
}

// ---- word gaps ----

TEST_F(InkFilterTest, LetterGapsAndWordGapsAreToldApart) {
  const auto addLine = [&](const std::vector<f32>& gaps, f32 height = 50, bool backwards = false) {
    Page page = {letter(0, -50, 0)};
    // Gaps are in units of the line height of 50, measured from the right edge of the last letter;
    // 20 is half the width of the next one.
    for (const f32 gap : gaps) page.push_back(letter(page.back()[1].x + gap * 50 + 20, -50, 0));
    if (backwards) std::ranges::reverse(page);
    addGroup(page, LineMetrics{0, height});
    recogniseEachStroke();
  };
  const std::vector<f32> gaps = {.1f, .3f, .2f, 1.2f, -.1f, .4f, .9f, .2f, .3f, 1.4f, .1f, .2f, 1.1f, .3f, .2f};
  ProcessedInk* ink = &start();
  addLine(gaps);
  apply<InkFilter590>();
  // With half the evidence the result lies midway between the default of 1.5 and the threshold
  // found.
  EXPECT_NEAR(ink->gapUnit, (1.5 + 0.84863) / 2, 1e-4) << "15 gaps count half";
  apply<InkFilter590>({.minGapCount = 15, .fullGapCount = 15});
  EXPECT_NEAR(ink->gapUnit, 0.84863, 1e-4) << "between 0.4 and 0.9";

  ink = &start();
  addGroup({letter(0, 0, 50)}, Level);  // nothing recognised
  apply<InkFilter667>();
  EXPECT_EQ(ink->gapUnit, 1.5f);
  addLine(gaps, 50, true);
  addLine({2});
  apply<InkFilter667>();
  EXPECT_NEAR(ink->gapUnit, (0.82443 + 1.35550) / 2, 1e-4);
  apply<InkFilter667>({.maxGapThreshold = 0.7f});
  EXPECT_EQ(ink->gapUnit, 0.7f);

  ink = &start();
  addLine({6});
  apply<InkFilter667>({.maxGapThreshold = 9});
  EXPECT_EQ(ink->gapUnit, 1.25f + 4) << "no gap counts as more than 4";

  std::vector<f32> gapUnits;
  for (const f32 end : {170.0f, 300.0f}) {
    ink = &start();
    // With end = 170 the second stroke lies within the span of the first. Either way 300 is the
    // rightmost ink before the third stroke, and the gap is 100.
    addGroup({{{0, 0}, {300, 50}}, {{160, 0}, {end, 50}}, {{400, 0}, {450, 50}}}, LineMetrics{0, 50});
    recogniseEachStroke();
    apply<InkFilter667>();
    gapUnits.push_back(ink->gapUnit);
  }
  EXPECT_EQ(gapUnits[0], gapUnits[1]) << "the gap begins at 300, not where the last character ends";

  std::vector<f32> close(20, 0.2f);
  std::fill_n(close.begin(), 2, 0.8f);
  ink = &start();
  addLine(close);
  apply<InkFilter667>();
  EXPECT_NEAR(ink->gapUnit, 0.71495, 1e-4) << "only smaller variances tell these apart";

  ink = &start();
  // Gaps are divided by the line height, so a height of 0 gives no usable gap and the default
  // stays.
  addLine(std::vector<f32>(25, 0), 0);
  for (const u32 type : {InkFilter590::typeId, InkFilter667::typeId}) {
    host::Object filter = engine.create(type);
    ASSERT_TRUE(filter.as<InkFilter>()->apply(ctx, *ink));
    EXPECT_EQ(ink->gapUnit, 1.5f) << "a line without height";
    ASSERT_TRUE(engine.set(filter, Option69Property, u8(1)));
    // The filter is applied through an object made from it, so the option has to carry over to
    // that object.
    ASSERT_TRUE(createInnerObject(ctx, filter.as<InkFilter>(), nullptr)->apply(ctx, *ink));
    EXPECT_EQ(ink->gapUnit, -1);
  }
}

TEST_F(InkFilterTest, TheThresholdLiesWhereBothDensitiesAreEqual) {
  // 1 exp(-x² / 2) = 2 / 2 exp(-(x - 3)² / 8) at x = 1 and x = -3.
  EXPECT_NEAR(equalDensityPoint(ctx, {{0, 1, 1}, {3, 4, 2}}), 1, 1e-9);
  // The two curves above also meet at -3, but only 1 lies between the means. Here the second curve
  // is higher everywhere, and the middle between the means 0 and 3 is used.
  EXPECT_NEAR(equalDensityPoint(ctx, {{0, 1, 1}, {3, 4, 1000}}), 1.5, 1e-9) << "they never meet";
}

// ---- segments and weights ----

TEST_F(InkFilterTest, LinesOfOneGroupAreJoinedAgain) {
  const Page page = writtenRow(2) + writtenRow(2, 0, 400) + writtenRow(2, 0, 800);
  ProcessedInk* ink = &start(usualParams(), chainOf(create<InkFilter614>(ctx)));
  group(InkGroupClass::Text), write(page);
  group(InkGroupClass::Line), write(writtenRow(2, 0, 1200));
  run();
  // The three rows of the text group become one segment, while the row written as a group of its
  // own stays apart.
  EXPECT_EQ(layoutOf(*ink), "0-5 / 6-7");
  EXPECT_EQ(ink->segments[0].groupClass, InkGroupClass::Text);

  ink = &start(usualParams(), chainOf(usualLineFilter(ctx), create<InkFilter614>(ctx)));
  write(page);
  run();
  // Once the line filter has run first, the rows have lines of their own and are no longer joined.
  EXPECT_EQ(layoutOf(*ink), "0-1 / 2-3 / 4-5");
}

TEST_F(InkFilterTest, StrokesWeighAsMuchAsTheyWereReadAsText) {
  given(writtenRow(5));
  recognise(0, {{a, 0.6f}, {Hidden, 0.2f}, {b, 0.2f}}).ranges[0].end.point = 9;
  recognise(0, {{a, 0.1f}, {Hidden, 0.1f}}).ranges[0] = {{0, 0, 15}, {0, 2, 4}};
  recognise(3, {{Hidden, 1}});
  EXPECT_EQ(processor->view().strokeWeight(ctx, 0), -1);
  apply<InkFilter672>();
  // Stroke 0 is read as text with 0.8 over half its points and with 0.1 of 0.2, or 0.5, over its
  // last quarter. Stroke 2 has only its first quarter covered. Stroke 3 was read as Hidden alone
  // and gets 0, stroke 4 has no result and gets 1, and there is no stroke 5.
  const f32 weights[] = {0.8f / 2 + 0.5f / 4, 0.5f, 0.5f / 4, 0, 1, -1};
  for (u32 stroke = 0; stroke < 6; stroke++)
    EXPECT_FLOAT_EQ(processor->view().strokeWeight(ctx, stroke), weights[stroke]);
}

}  // namespace
}  // namespace tavorine
