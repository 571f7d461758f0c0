// The analyzer's rules, each against a case that is worked out here. The size of the writing is 100 throughout.
#include "engines/matching/stroke_resampler.h"
#include "ink/analysis/detectors/crossing_detector.h"
#include "ink/analysis/detectors/crossings.h"
#include "ink/analysis/detectors/double_strike_detector.h"
#include "ink/analysis/detectors/lone_mark_detector.h"
#include "ink/analysis/detectors/scribble_detector.h"
#include "ink/analysis/detectors/strike_detector.h"
#include "ink/analysis/guide_cuts.h"
#include "ink/analysis/ink_editing.h"
#include "ink/analysis/marked_line_assembler.h"
#include "ink/ink_fixture.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

constexpr f64 sq(f64 value) {
  return value * value;
}

/// By small steps along the ink and by trying directions, without the closed forms.
struct Measured {
  explicit Measured(const Page& page) {
    std::vector<std::array<f64, 3>> masses;
    for (const Pen& pen : page) {
      for (size_t i = 1; i < pen.size(); i++) {
        const f64 dx = pen[i].x - pen[i - 1].x, dy = pen[i].y - pen[i - 1].y;
        for (f64 t = 0.001; t < 1; t += 0.002) {
          masses.push_back({pen[i - 1].x + t * dx, pen[i - 1].y + t * dy, std::hypot(dx, dy) / 500});
        }
      }
      masses.push_back({pen.back().x, pen.back().y, 1});
    }
    const auto mean = [&](auto of) {
      f64 sum = 0, weight = 0;
      for (const auto [x, y, w] : masses) sum += w * of(x, y), weight += w;
      return sum / weight;
    };
    const f64 meanX = mean([](f64 x, f64) { return x; });
    meanY = mean([](f64, f64 y) { return y; });
    const auto across = [&](f64 angle) {
      const f64 cosine = std::cos(angle), sine = std::sin(angle);
      return mean([&](f64 x, f64 y) { return sq((y - meanY) * cosine - (x - meanX) * sine); });
    };
    for (f64 step = 0.5; step > 1e-6; step /= 2) axis += across(axis + step) < across(axis - step) ? step : -step;
    thinness = across(axis);
  }
  f64 meanY = 0, axis = 0, thinness = 0;
};

class AnalysisTest : public InkTest {
 protected:
  AnalysisTest() {
    constexpr i32 Detector = TypeId::StrokeDetector;
    const ExtendedTypeDescriptor types[] = {describe<StrokeDetector>(KindAbstract, 3),
                                            describe<DetectorList>(KindConcrete, Detector),
                                            describe<PairDetector602>(KindConcrete, Detector),
                                            describe<Detector603>(KindConcrete, Detector),
                                            describe<Detector604>(KindConcrete, Detector),
                                            describe<Detector606>(KindConcrete, Detector),
                                            describe<CrossingDetector>(KindConcrete, Detector),
                                            describe<StrokeClassifier>(KindConcrete, 3),
                                            describe<AnalysisEngine>(KindConcrete, Filter),
                                            describe<StrokeResampler>(KindConcrete, Filter),
                                            describe<ResultList>(KindConcrete, 4),
                                            describe<StrokeInfo>(KindConcrete, 4)};
    EXPECT_TRUE(engine.registerTypes(types));
  }

  /// Of the last stroke, with all selected.
  f64 costOf(u32 type, const Page& page, f32 outsideValue = -1, bool horizontal = true) {
    const WideSequenceList& ink = start().ink;
    write(page);
    const auto detector = newObject<StrokeDetector>(ctx, type);
    detector->setParameters(ctx, settings.values);
    for (u32 i = 0; i < page.size(); i++) {
      EXPECT_TRUE(detector->appendStroke(ctx, &ink, i));
      detector->setStrokeValue(ctx, i, outsideValue);
    }
    detector->selectStrokes(ctx, 0, ink.count() - 1, horizontal);
    return detector->scoreStroke(ctx, ink.count() - 1, &kind, 100);
  }
  static Page upright(const Page& page) {
    return moved(page, [](Point<f32> p) { return Point<f32>{p.y, p.x}; });
  }

  /// Both calls of a run, on the ink as it is. Gives the kinds of the records.
  std::vector<i32> analyze(ProcessedInk& ink) {
    ink.sizeEstimate = 100;
    const auto analysis = create<AnalysisEngine>(ctx, settings);
    EXPECT_TRUE(analysis->apply(ctx, ink) && analysis->apply(ctx, ink));
    expectConsistent(ink);
    std::vector<i32> kinds;
    const auto list = analysis->createResultList(ctx);
    for (const AnalysisResult& record : list->records()) kinds.push_back(record.kind);
    return kinds;
  }

  AnalysisSettings settings;
  i32 kind = -1;
  const Page writing = {bar(20, 0, 60, 80), bar(120, 0, 60, 80)};
  const Pen bentLine = {{0, 60}, {100, 50}, {200, 60}};
};

TEST_F(AnalysisTest, CountsCrossingsAndATouchOnlyOnStepsToTheRight) {
  const Pen right = {{0, 0}, {10, 0}}, left = {{10, 0}, {0, 0}}, through = {{5, -5}, {5, 0}, {5, 5}};
  EXPECT_EQ(countCrossings(through, right), 1u);
  EXPECT_EQ(countCrossings(right, through), 1u);
  EXPECT_EQ(countCrossings(through, left), 0u);
  EXPECT_EQ(countCrossings(right, left), 0u);
  EXPECT_EQ(countCrossings(Pen{{5, 0}, {5, 5}}, right), 0u);
  EXPECT_EQ(countCrossings(Pen{{2, -1}, {4, 1}, {6, -1}}, left), 2u);
}

TEST_F(AnalysisTest, StrikeCost) {
  const Measured line({bentLine});
  const f64 thickness = line.thinness / sq(300), uncovered = 40.0 / 300;
  const f64 off = (4080.0 / 101 - line.meanY) / 100 + 0.1;
  const f64 free = thickness / 0.003025 + 0.49 / 4 + 2.25 / 4 + sq(uncovered) / 0.64 + sq(off) / 0.9025;
  const Page page = writing + Page{bentLine};
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, page), free, 1e-5);
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, page, 0.5f),
              thickness / 0.0004 + 0.2025 / 4 + 0.4225 / 4 + sq(uncovered) + sq(off) / 0.36 + 0.25 / 1.44, 1e-5);
  // Neither an earlier line nor a stroke with less than 30 % in the band is writing under it.
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, Page{bar(-30, 20, 260, 0), bar(240, 0, 80, 80)} + page), free, 1e-5);
  EXPECT_GT(costOf(TypeId::StrikeDetector, Page{bar(230, 0, 80, 80)} + page), free + 0.1);

  settings.values[StrikeParameter] = 2, settings.values[MarksParameter] = 3, settings.values[MarkedGroupParameter] = 4;
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, page), free / 24, 1e-5);
  settings.values[MarksParameter] = 0;
  EXPECT_EQ(costOf(TypeId::StrikeDetector, page), 1000);
  EXPECT_EQ(kind, StrikeKind);
}

TEST_F(AnalysisTest, DoubleStrikeCost) {
  const Pen second = bar(0, 20, 200, 20);
  const Page page = writing + Page{bentLine, second};
  const Measured one({bentLine}), other({second});
  const f64 middle = Measured(page).meanY + 3.5, off = (sq(middle - one.meanY) + sq(middle - other.meanY)) / 1e4;
  const f64 thickness = one.thinness / 1e4, angle = sq(std::atan(0.1) - one.axis);
  const f64 free = thickness / 0.0225 + 0.25 * 0.5 + 0.16 * 0.5 + 1 / 3.24 + off / 0.5625 + angle / 9;
  EXPECT_NEAR(costOf(TypeId::DoubleStrikeDetector, page), free, 1e-5);
  EXPECT_NEAR(costOf(TypeId::DoubleStrikeDetector, upright(page), -1, false), free, 1e-5);
  EXPECT_NEAR(costOf(TypeId::DoubleStrikeDetector, page, 0.5f),
              thickness / 0.027225 + 0.1024 * 0.5 + 0.25 * 0.5 + 1 / 22.09 + off / 0.2025 + 0.25 / 2.56 + angle / 0.49,
              1e-5);
  EXPECT_EQ(kind, DoubleStrikeKind);
}

TEST_F(AnalysisTest, CrossCost) {
  const Pen falling = {{0, 0}, {100, 30}, {200, 80}}, rising = {{200, 0}, {10, 80}};
  const Page page = writing + Page{falling, rising};
  const Measured one({falling}), other({rising});
  const f64 middle = Measured(page).meanY, off = (sq(middle - one.meanY) + sq(middle - other.meanY)) / 1e4;
  const f64 thickness = one.thinness / 1e4, corners = 100.0 / 46400, small = 1e4 / 46400 + 1e4 / 42500;
  const f64 free = thickness / 0.0324 + 0.0676 * 0.5 + corners / 1.21 + 0.2704 * small + 0.04 / 3.24 + off / 9;
  EXPECT_NEAR(costOf(TypeId::CrossingDetector, page), free, 1e-6);
  EXPECT_NEAR(costOf(TypeId::CrossingDetector, upright(writing + Page{rising, falling}), -1, false), free, 1e-6);
  EXPECT_NEAR(
      costOf(TypeId::CrossingDetector, page, 0.5f),
      thickness / 0.0036 + 0.0004 * 0.5 + corners / 0.49 + 0.1156 * small + 0.04 / 4.41 + off / 0.36 + 0.25 / 1.96,
      1e-5);
  const Pen twice = {{200, 0}, {100, 70}, {40, 0}};
  EXPECT_NEAR(costOf(TypeId::CrossingDetector, writing + Page{falling, twice}), 7.93e5, 1e3);
  EXPECT_EQ(kind, CrossKind);
}

TEST_F(AnalysisTest, ScribbleCost) {
  const Pen scribble = {{0, 10}, {200, 20}, {0, 30}, {200, 40}, {200, 70}};
  const f64 path = 3 * std::hypot(200, 10) + 30, zigzag = 30 / path;
  const f64 off = (4080.0 / 101 - Measured({scribble}).meanY) / 100;
  EXPECT_NEAR(costOf(TypeId::ScribbleDetector, writing + Page{scribble}),
              1.96e4 / sq(path) + 11.56 / 36 + 0.0064 / 4 + 0.04 / 3.0625 + sq(off) / 0.2025 + zigzag, 1e-6);
  EXPECT_NEAR(costOf(TypeId::ScribbleDetector, writing + Page{scribble}, 0.5f),
              8.41e4 / sq(path) + 3.24 / 36 + 0.04 / 7.84 + sq(off) * 0.0625 + zigzag / 0.8 + 0.25 / 3.61, 1e-6);
  EXPECT_EQ(kind, ScribbleKind);
}

TEST_F(AnalysisTest, SpecksArePricedAndTakenAway) {
  const Page page = {bar(0, 0), bar(18, 48, 4, 4)};
  EXPECT_EQ(costOf(TypeId::LoneMarkDetector, page), 1000);
  settings.values[LoneMarkParameter] = 2;
  EXPECT_NEAR(costOf(TypeId::LoneMarkDetector, page), (0.25 + sq(4 / 10.4) + sq(4.7 / 20)) / 2, 1e-9);
  EXPECT_NEAR(costOf(TypeId::LoneMarkDetector, {bar(0, 0), Pen{{0, 50}}}), 2.209 / 2, 1e-9);

  ProcessedInk& ink = start();
  for (const Pen& pen : page + Page{bar(100, 0)}) group(InkGroupClass::Word), write({pen});
  EXPECT_EQ(analyze(ink), (std::vector<i32>{LoneMarkKind, HorizontalBlockKind, PlainGroupKind}));
  EXPECT_EQ(layoutOf(ink), "0-0 | | 1-1");
  EXPECT_EQ(startPositionOf(ink, 1, 0).group, 2);
}

TEST_F(AnalysisTest, PlanPaysForCoverNeighboursAndCorrections) {
  const auto record = [](f32 left, f32 right, f64 y, i64 key, f64 score = 1000) {
    return StrokeRecord{score, StrikeKind, {left, 0, right, 100}, {1, 0, y}, key, 0, InkGroupClass::Line, 0};
  };
  const StrokeRecord word = record(0, 100, 50, 1), mark = record(0, 100, 50, 2, 0.5);
  const auto expectPlan = [&](std::vector<StrokeRecord> row, f64 cost, u32 start, f64 tolerance = 1) {
    GroupPlan plan;
    ASSERT_TRUE(plan.make(ctx, row, {tolerance, 1, 100, true}));
    EXPECT_NEAR(plan.groupEndingAt(row.size() - 1).cost, cost, 1e-9);
    EXPECT_EQ(plan.groupEndingAt(row.size() - 1).start, start);
  };
  expectPlan({word, mark}, -0.5 - 0.025, 0);
  expectPlan({record(-50, 150, 50, 1), mark}, -0.5 + (0.5 - 125.0 / 200) * 0.05, 0);
  expectPlan({word, mark, record(200, 300, 50, 0)}, -0.525 + 0.81 * 0.007, 2);
  expectPlan({record(-200, -100, 50, 0), word, mark}, -0.525 + 0.81 * 0.007, 1);
  const StrokeRecord above = record(20, 100, 0, 3);
  expectPlan({word, above, mark}, -0.525 + sq(0.1 * 0.33) * (1 + 0.5) + sq(0.2 * 0.052) * 3 / 2, 0, 2);
  expectPlan({word, record(0, 100, 50, 2, NAN)}, 0, 0);
}

TEST_F(AnalysisTest, TagsFarApartGiveTheOrderOfWriting) {
  ProcessedInk& ink = start();
  group(InkGroupClass::Line);
  ASSERT_TRUE(addStroke(ctx, *processor, bentLine, INT32_MAX));
  ASSERT_TRUE(addStroke(ctx, *processor, bar(0, 20, 200, 0), 5));
  write(writing + Page{bar(900, 0), bar(-900, 0)});
  EXPECT_EQ(analyze(ink), (std::vector<i32>{HorizontalBlockKind, PlainGroupKind, MarkedGroupKind, MarksKind,
                                            MarkedStrokesKind, DoubleStrikeKind, DoubleStrikeKind, PlainGroupKind}));
  EXPECT_EQ(inputOrderOf(ink), (Order{5, 4}));
  ASSERT_EQ(layoutOf(ink), "0-0 1-1");
  EXPECT_EQ(ink.segments[0].groupMark, 1);
}

TEST_F(AnalysisTest, StruckCharacterIsFoundThroughItsStrokesAndStays) {
  ProcessedInk& ink = start();
  group(InkGroupClass::Character), write({bar(-300, 0)});
  group(InkGroupClass::Character), write(writing + Page{bentLine});
  ASSERT_TRUE(ink.segments.insert(ctx, 1, insertedSegment(SegmentKind::Break)));
  AnalysisResults records;
  const std::pair<i32, std::vector<i32>> found[] = {
      {MarkedGroupKind, {1, 2, 3}}, {MarksKind, {3}}, {MarkedStrokesKind, {1, 2}}, {ScribbleKind, {3}}};
  for (const auto& [what, numbers] : found) {
    Array<i32> strokes;
    ASSERT_TRUE(strokes.assign(ctx, numbers) && appendStrokeResult(ctx, records, ink, what, strokes, 0.75));
  }
  flagStruckCharacters(ink, records.all());
  EXPECT_TRUE(ink.segments[2].kindAndFlags & InkSegment::StruckOut);
  EXPECT_EQ(ink.segments[2].analysisFlags, 4);
  EXPECT_EQ(ink.segments[2].confidence, 6144);
  ASSERT_TRUE(dropStruckStrokes(ctx, ink, records));
  EXPECT_EQ(inputOrderOf(ink), (Order{2, 0, 1}));
}

TEST_F(AnalysisTest, CutsAStrokeWhoseOverhangCostsMoreThanTheFee) {
  for (const auto& [reach, cuts] : {std::pair(139.f, 0u), {141.f, 1u}}) {  // the fee is 0.4²
    ProcessedInk& ink = start();
    for (const auto& [x, width] : {std::pair(0.f, 100.f), {100.f, 100.f}, {200.f, 0.f}}) {
      group(InkGroupClass::Character);
      ASSERT_TRUE(processor->setGuideByGap(ctx, x, 0, width, 100));
      write({x == 0 ? Pen{{10, 0}, {20, 50}, {reach - 1, 0}, {reach, 50}} : bar(150, 0)});
    }
    AnalysisResults records;
    ASSERT_TRUE(findGuideCuts(ctx, ink, 1, records));
    ASSERT_EQ(records.count(), cuts);
    for (const AnalysisResult& cut : records) {
      EXPECT_EQ(cut.items[0].start.point, 1);
      EXPECT_EQ(cut.items[0].end.point, 2);
    }
  }
}

TEST_F(AnalysisTest, FlagsACharacterThatWasGoneOverAgain) {
  ProcessedInk& ink = start();
  group(InkGroupClass::Character), write({bar(0, 0)});
  group(InkGroupClass::Character), write({bar(200, 0), bar(201, 0)});
  EXPECT_EQ(analyze(ink), (std::vector<i32>{HorizontalBlockKind, PlainGroupKind, RetracedKind}));
  EXPECT_FALSE(ink.segments[0].kindAndFlags & InkSegment::Retraced);
  EXPECT_TRUE(ink.segments[1].kindAndFlags & InkSegment::Retraced);
  EXPECT_GT(ink.segments[1].confidence, OneQ13 / 2);
}

TEST_F(AnalysisTest, EngineStoresItsParameters) {
  settings.values[LoneMarkParameter] = 4;
  host::Object stored = engine.create(TypeId::AnalysisEngine, &settings, sizeof settings);
  EXPECT_EQ(engine.load(engine.save(stored).value()).as<AnalysisEngine>()->getAnalysisParameter(ctx, 31), 1);
  sweepStoredForm(engine, stored);
}

}  // namespace
}  // namespace tavorine
