// The analyzer's rules, each against a case that is worked out here. The size of the writing is 100 throughout.
#include <ctime>
#include <map>
#include <random>

#include "engines/matching/stroke_resampler.h"
#include "families/candidate_model.h"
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
        // Takes 500 samples in the middles of equal parts, each weighing a 500th of the step's
        // length.
        for (f64 t = 0.001; t < 1; t += 0.002) {
          masses.push_back({pen[i - 1].x + t * dx, pen[i - 1].y + t * dy, std::hypot(dx, dy) / 500});
        }
      }
      // The end of a pen weighs 1 more, so a pen of a single point has weight too and the mean
      // never divides by zero.
      masses.push_back({pen.back().x, pen.back().y, 1});
    }
    const auto mean = [&](auto of) {
      f64 sum = 0, weight = 0;
      for (const auto [x, y, w] : masses) sum += w * of(x, y), weight += w;
      return sum / weight;
    };
    const f64 meanX = mean([](f64 x, f64) { return x; });
    meanY = mean([](f64, f64 y) { return y; });
    // The mean squared distance from the line through the middle at this angle.
    const auto across = [&](f64 angle) {
      const f64 cosine = std::cos(angle), sine = std::sin(angle);
      return mean([&](f64 x, f64 y) { return sq((y - meanY) * cosine - (x - meanX) * sine); });
    };
    // Compares both sides and moves to the better one. The steps add up to less than 1, so an axis
    // is found only within 1 radian of the horizontal; the tests therefore measure the lying form
    // of a page, also for columns.
    for (f64 step = 0.5; step > 1e-6; step /= 2) axis += across(axis + step) < across(axis - step) ? step : -step;
    thinness = across(axis);
  }
  f64 meanY = 0, axis = 0, thinness = 0;
};

/// A model to which all ink is equally like a character. It fails while that is negative.
template <u32 Id>
struct FixedLikeness final : CandidateModel {
  // The template argument makes two distinct types of this class, which can be registered side by
  // side.
  static constexpr u32 typeId = Id;
  bool init(Context&) { return true; }
  bool measure(Context&, const WideSequenceList*, u32, u32, f32*, f32* confidence) {
    *confidence = likeness;
    // The confidence is written even when the call then reports failure.
    return likeness >= 0;
  }
  static const Methods table;
  f32 likeness = 0;
};
template <u32 Id>
constinit const CandidateModel::Methods FixedLikeness<Id>::table = {.object = objectMethods<FixedLikeness>(),
                                                                    .scoreInkRange = slot<&FixedLikeness::measure>};
using PlainModel = FixedLikeness<TypeId::InkCandidateModel>;
using ModelOfStruckInk = FixedLikeness<TypeId::TerminalLabelCandidateModel>;

/// What the best cut of a row costs: every group and every range of marks is priced from nothing. The writing runs
/// along x, and each stroke's middle weighs 1.
f64 costOfBestCut(const std::vector<StrokeRecord>& row, const GroupRules& rules) {
  // A gap is free from 1.9 sizes on. One of a single size costs 0.9² = 0.81, before the factors
  // applied at the end.
  const auto lack = [&](f64 gap) { return sq(std::min(gap / rules.scale - 1.9, 0.0)); };
  // The group is in order of writing. Strokes before `firstMark` are struck, those up to
  // `lastMark` strike them, and those after it are corrections.
  const auto costOf = [&](std::vector<StrokeRecord> group, size_t firstMark, size_t lastMark, f64 endBefore,
                          f64 startAfter) {
    std::map<f64, f64> reach;  // what it covers, by start
    f64 cost = 0, y = 0, correctionY = 0, left = 1e9, right = -1e9, correctionLeft = 1e9;
    // Runs backwards so that the reach of all marks is known before the first struck stroke is
    // priced.
    for (size_t i = group.size(); i-- > 0;) {
      const Box& box = group[i].box;
      // A mark as wide as the size has a margin of 100 at a reach of 1, so it covers 13 more on
      // the left and 12 more on the right.
      const f64 width = box.maxX - box.minX, margin = (width + 3 * rules.scale) / 4 * rules.reach;
      if (i > lastMark) {
        correctionY += group[i].moments.sumY, correctionLeft = std::min<f64>(correctionLeft, box.minX);
        continue;
      }
      // The mean height of the struck strokes and their marks together, without the corrections.
      y += group[i].moments.sumY / f64(lastMark + 1);
      left = std::min<f64>(left, box.minX), right = std::max<f64>(right, box.maxX);
      if (i >= firstMark) {
        // A mark pays for itself when it scores below 1: 0.5 gives -0.5.
        cost += group[i].score - 1;
        f64& end = reach[box.minX - 0.13 * margin];
        // Two marks may start at the same place; the farther end counts.
        end = std::max(end, box.maxX + 0.12 * margin);
        continue;
      }
      f64 covered = 0, from = box.minX;
      for (const auto& [start, end] : reach) {
        // `from` moves past what has been counted, so ink under two overlapping marks counts once.
        covered += std::max(0.0, std::min<f64>(end, box.maxX) - std::max(start, from));
        from = std::max(from, end);
      }
      // Ranges from +0.025 for a stroke not covered at all to -0.025 for one wholly covered.
      cost += (0.5 - covered / width) * 0.05;
    }
    // Free while the other middle lies at least 0.6 sizes above that of the struck ink, and
    // growing with the square from there.
    const auto tooLow = [&](f64 other) { return sq(std::max((other - y) / rules.scale + 0.6, 0.0) * 0.33); };
    if (const f64 corrections = f64(group.size() - 1 - lastMark); corrections > 0) {
      // Each correction pays for its own height in full. Their common height and the distance
      // between the left edges are divided by the tolerance below.
      for (size_t i = lastMark + 1; i < group.size(); i++) cost += tooLow(group[i].moments.sumY);
      cost += (tooLow(correctionY / corrections) * corrections +
               sq((left - correctionLeft) * 0.052 / rules.scale) * f64(group.size())) /
              rules.correctionTolerance;
    }
    // Narrow gaps weigh more the wider the group is.
    return cost +
           (lack(left - endBefore) + lack(startAfter - right)) * (right - left) / rules.scale * 0.007 * rules.reach;
  };
  // `best[n]` is the least cost of the first n strokes, so each longer row builds on finished
  // shorter ones.
  std::vector<f64> best = {0};
  for (size_t end = 1; end <= row.size(); end++) {
    best.push_back(1e9);
    for (size_t start = 0; start < end; start++) {
      std::vector<StrokeRecord> group(row.begin() + start, row.begin() + end);
      // The row is in order of place, but what is a mark or a correction depends on the order of
      // writing.
      std::ranges::sort(group, {}, &StrokeRecord::orderKey);
      // A group without marks costs nothing, so marks are taken only when they bring the cost
      // below 0.
      f64 endBefore = -1e9, startAfter = 1e9, least = 0;
      // The farthest right end may belong to any earlier stroke, since a wide one can reach past
      // its followers.
      for (size_t i = 0; i < start; i++) endBefore = std::max<f64>(endBefore, row[i].box.maxX);
      for (size_t i = end; i < row.size(); i++) startAfter = std::min<f64>(startAfter, row[i].box.minX);
      const bool holdsMark = std::ranges::any_of(group, [](const StrokeRecord& record) { return record.score < 1; });
      // Stroke 0 cannot be the last mark, as nothing would be left before it to strike.
      for (size_t lastMark = holdsMark ? group.size() : 0; lastMark-- > 1;) {
        // The marks grow towards the beginning until a stroke costs more than 2. A score that is
        // not a number fails this comparison too, so such a stroke is no mark.
        for (size_t first = lastMark + 1; first-- > 0 && group[first].score <= 2;) {
          least = std::min(least, costOf(group, first, lastMark, endBefore, startAfter));
        }
        // A stroke that scores below 1 is not tried as a correction, so the search for the last
        // mark ends here.
        if (group[lastMark].score < 1) break;
      }
      best[end] = std::min(best[end], best[start] + least);
    }
  }
  return best.back();
}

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
                                            describe<PlainModel>(KindConcrete, 3),
                                            describe<ModelOfStruckInk>(KindConcrete, 3),
                                            describe<ResultList>(KindConcrete, 4),
                                            describe<StrokeInfo>(KindConcrete, 4)};
    // Both likeness models are registered as well, under the ids that their template arguments
    // give.
    EXPECT_TRUE(engine.registerTypes(types));
  }

  /// Of the last stroke, with all selected from `firstSelected` on.
  f64 costOf(u32 type, const Page& page, f32 outsideValue = -1, bool horizontal = true, u32 firstSelected = 0) {
    // `start` comes before `write`, and the reference is then used to read what was written.
    const WideSequenceList& ink = start().ink;
    write(page);
    const auto detector = newObject<StrokeDetector>(ctx, type);
    detector->setParameters(ctx, settings.values);
    for (u32 i = 0; i < page.size(); i++) {
      EXPECT_TRUE(detector->appendStroke(ctx, &ink, i));
      // Tests pass either -1 or 0.5 here. With 0.5 the expected costs have other divisors and one
      // more term, which holds 0.5² = 0.25.
      detector->setStrokeValue(ctx, i, outsideValue);
    }
    detector->selectStrokes(ctx, firstSelected, ink.count() - 1, horizontal);
    // Also sets `kind`, which tests check after the call.
    return detector->scoreStroke(ctx, ink.count() - 1, &kind, 100);
  }
  // Swaps the coordinates, so a row becomes a column and left and right become top and bottom.
  static Page upright(const Page& page) {
    return moved(page, [](Point<f32> p) { return Point<f32>{p.y, p.x}; });
  }

  /// Both calls of a run, on the ink as it is. Gives the kinds of the records, none when it fails.
  std::vector<i32> analyze(ProcessedInk& ink, CandidateModel* model = nullptr) {
    ink.sizeEstimate = 100;
    const auto analysis = create<AnalysisEngine>(ctx, settings);
    if (model) {
      // The engine is connected to the processor first, because the model is attached to the
      // processor's view.
      analysis->link().connect(*processor);
      EXPECT_TRUE(processor->view().attachModel(ctx, model, nullptr));
    }
    if (!analysis->apply(ctx, ink) || !analysis->apply(ctx, ink)) return {};
    expectConsistent(ink);
    std::vector<i32> kinds;
    const auto list = analysis->createResultList(ctx);
    for (const AnalysisResult& record : list->records()) kinds.push_back(record.kind);
    return kinds;
  }

  /// The number of text lines that the analyzer's assembler finds. `asWithout`: at the cost of the plain one.
  u32 countTextLines(const Page& page, GuideLines guides = {}, bool asWithout = false) {
    ProcessedInk& ink = start();
    write(page);
    // Both estimates are set, so that the size does not depend on the ink.
    ink.sizeEstimate = ink.sizeEstimateHigh = 100;
    const auto analysis = create<AnalysisEngine>(ctx, settings);
    ParamGraph682* wrapped = processor->secondSegmenter(ctx);
    // The analyzer's assembler is built around the plain one and given the engine.
    const auto own =
        newObjectFromBlock<ParamGraph682>(ctx, StrokeInfo::typeId, StrokeInfo::Parameters{wrapped, analysis.get()});
    const auto assemble = [&](ParamGraph682& assembler) {
      // The two assemblers take the same strokes one after the other, so each run begins with a
      // reset.
      assembler.reset(ctx);
      for (u32 i = 0; i < page.size(); i++) EXPECT_TRUE(assembler.addStroke(ctx, &ink.ink, i));
      EXPECT_TRUE(assembler.assembleLines(ctx, ink, guides.count, guides.origin, guides.spacing));
      // Without any text line the cost is given as -1.
      return assembler.firstTextLine(ctx) ? assembler.firstTextLine(ctx)->cost : -1;
    };
    const f64 cost = assemble(*own);
    if (asWithout) {
      EXPECT_NEAR(cost, assemble(*wrapped), 1e-6);
    }
    return own->textLineCount(ctx);
  }

  // Detectors and engines are given these during `costOf` and `analyze`, so a test has to change
  // them before the call.
  AnalysisSettings settings;
  i32 kind = -1;
  // Each bar is 100 long and runs from y 0 to 80, with its end weighing 1 more. That puts the
  // middle at (100 * 40 + 80) / 101 = 40.4, the 4080 / 101 of the tests below.
  const Page writing = {bar(20, 0, 60, 80), bar(120, 0, 60, 80)};
  const Pen bentLine = {{0, 60}, {100, 50}, {200, 60}};
};

TEST_F(AnalysisTest, CountsCrossingsAndATouchOnlyOnStepsToTheRight) {
  const Pen right = {{0, 0}, {10, 0}}, left = {{10, 0}, {0, 0}}, through = {{5, -5}, {5, 0}, {5, 5}};
  // Two steps of `through` share the point on the line, yet they count as one crossing.
  EXPECT_EQ(countCrossings(through, right), 1u);
  EXPECT_EQ(countCrossings(right, through), 1u);
  EXPECT_EQ(countCrossings(through, left), 0u);
  EXPECT_EQ(countCrossings(right, left), 0u);
  // A stroke that merely begins on the other does not cross it.
  EXPECT_EQ(countCrossings(Pen{{5, 0}, {5, 5}}, right), 0u);
  // These two steps pass through the line between their ends, at x 3 and 5, so the direction of
  // the other stroke does not matter.
  EXPECT_EQ(countCrossings(Pen{{2, -1}, {4, 1}, {6, -1}}, left), 2u);
}

TEST_F(AnalysisTest, StrikeCost) {
  const Measured line({bentLine});
  // The line is 200 long, plus one size of 100. The writing spans 20 to 180, which leaves 40 of
  // the line over nothing.
  const f64 thickness = line.thinness / sq(300), uncovered = 40.0 / 300;
  const f64 off = (4080.0 / 101 - line.meanY) / 100 + 0.1;
  const f64 free = thickness / 0.003025 + 0.49 / 4 + 2.25 / 4 + sq(uncovered) / 0.64 + sq(off) / 0.9025;
  const Page page = writing + Page{bentLine};
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, page), free, 1e-5);
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, page, 0.5f),
              thickness / 0.0004 + 0.2025 / 4 + 0.4225 / 4 + sq(uncovered) + sq(off) / 0.36 + 0.25 / 1.44, 1e-5);
  // Neither an earlier line nor a stroke with less than 30 % in the band is writing under it.
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, Page{bar(-30, 20, 260, 0), bar(240, 0, 80, 80)} + page), free, 1e-5);
  // Ten further left, the same bar has enough of its width in the band to count as writing, and
  // the cost rises.
  EXPECT_GT(costOf(TypeId::StrikeDetector, Page{bar(230, 0, 80, 80)} + page), free + 0.1);
  // Only selected strokes count.
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, Page{bar(0, 0, 100, 200)} + page, -1, true, 1), free, 1e-5);
  // In a column the aspect, here 20, stands for the length.
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, upright(page), -1, false),
              free + (line.thinness / sq(120) - thickness) / 0.003025 + 2.25 * (sq(100 / 20) - 0.25), 1e-4);

  settings.values[StrikeParameter] = 2, settings.values[MarksParameter] = 3, settings.values[MarkedGroupParameter] = 4;
  // The cost is divided by the product of the three parameters, 2 * 3 * 4 = 24.
  EXPECT_NEAR(costOf(TypeId::StrikeDetector, page), free / 24, 1e-5);
  settings.values[MarksParameter] = 0;
  // With a parameter of 0 the cost is 1000, far above what a mark may cost, but the kind is still
  // set.
  EXPECT_EQ(costOf(TypeId::StrikeDetector, page), 1000);
  EXPECT_EQ(kind, StrikeKind);
}

TEST_F(AnalysisTest, DoubleStrikeCost) {
  const Pen second = bar(0, 20, 200, 20);
  const Page page = writing + Page{bentLine, second};
  const Measured one({bentLine}), other({second});
  // Here the middle is that of the whole page, the two lines included, and not of the writing
  // alone as for a single line.
  const f64 middle = Measured(page).meanY + 3.5, off = (sq(middle - one.meanY) + sq(middle - other.meanY)) / 1e4;
  // The second line is straight and adds no thickness. It falls 20 over 200, hence the slope of
  // 0.1.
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
  // The squared diagonals are 200² + 80² = 46400 and 190² + 80² = 42500. The left ends of the two
  // strokes are 10 apart, which gives the 100 in `corners`.
  const f64 thickness = one.thinness / 1e4, corners = 100.0 / 46400, small = 1e4 / 46400 + 1e4 / 42500;
  const f64 free = thickness / 0.0324 + 0.0676 * 0.5 + corners / 1.21 + 0.2704 * small + 0.04 / 3.24 + off / 9;
  EXPECT_NEAR(costOf(TypeId::CrossingDetector, page), free, 1e-6);
  // Swapping the coordinates also swaps which stroke falls towards which side, so the two are
  // written in the other order.
  EXPECT_NEAR(costOf(TypeId::CrossingDetector, upright(writing + Page{rising, falling}), -1, false), free, 1e-6);
  EXPECT_NEAR(
      costOf(TypeId::CrossingDetector, page, 0.5f),
      thickness / 0.0036 + 0.0004 * 0.5 + corners / 0.49 + 0.1156 * small + 0.04 / 4.41 + off / 0.36 + 0.25 / 1.96,
      1e-5);
  // At x 40 and 200 this stroke lies above the falling one and at 100 below it, so they meet
  // twice. That makes it about as good as impossible as a cross.
  const Pen twice = {{200, 0}, {100, 70}, {40, 0}};
  EXPECT_NEAR(costOf(TypeId::CrossingDetector, writing + Page{falling, twice}), 7.93e5, 1e3);
  EXPECT_EQ(kind, CrossKind);
}

TEST_F(AnalysisTest, ScribbleCost) {
  const Pen scribble = {{0, 10}, {200, 20}, {0, 30}, {200, 40}, {200, 70}};
  // Three long passes and 30 straight down at the end. That last part runs back along none of the
  // passes and is what `zigzag` measures.
  const f64 path = 3 * std::hypot(200, 10) + 30, zigzag = 30 / path;
  const f64 off = (4080.0 / 101 - Measured({scribble}).meanY) / 100;
  const f64 free = 1.96e4 / sq(path) + 11.56 / 36 + 0.0064 / 4 + 0.04 / 3.0625 + sq(off) / 0.2025 + zigzag;
  EXPECT_NEAR(costOf(TypeId::ScribbleDetector, writing + Page{scribble}), free, 1e-6);
  // Upright, its way back lies seven bins from its way there, not eight.
  EXPECT_NEAR(costOf(TypeId::ScribbleDetector, upright(writing + Page{scribble}), -1, false),
              free + std::hypot(200, 10) / path, 1e-6);
  EXPECT_NEAR(costOf(TypeId::ScribbleDetector, writing + Page{scribble}, 0.5f),
              8.41e4 / sq(path) + 3.24 / 36 + 0.04 / 7.84 + sq(off) * 0.0625 + zigzag / 0.8 + 0.25 / 3.61, 1e-6);
  EXPECT_EQ(kind, ScribbleKind);
}

TEST_F(AnalysisTest, OfEqualCostsTheFirstDetectorNamesTheKind) {
  settings.values[MarksParameter] = 0;
  // No stroke has been added. With marks switched off the detectors tie at 1000, and the first in
  // the list keeps the kind.
  EXPECT_EQ(create<AnalysisEngine>(ctx, settings)->detectors().scoreStroke(ctx, 0, &kind, 100), 1000);
  EXPECT_EQ(kind, StrikeKind);
}

TEST_F(AnalysisTest, SpecksArePricedAndTakenAway) {
  const Page page = {bar(0, 0), bar(18, 48, 4, 4)};
  // Specks are not looked for unless their parameter is set.
  EXPECT_EQ(costOf(TypeId::LoneMarkDetector, page), 1000);
  settings.values[LoneMarkParameter] = 2;
  EXPECT_NEAR(costOf(TypeId::LoneMarkDetector, page), (0.25 + sq(4 / 10.4) + sq(4.7 / 20)) / 2, 1e-9);
  EXPECT_NEAR(costOf(TypeId::LoneMarkDetector, {bar(0, 0), Pen{{0, 50}}}), 2.209 / 2, 1e-9);

  ProcessedInk& ink = start();
  for (const Pen& pen : page + Page{bar(100, 0)}) group(InkGroupClass::Word), write({pen});
  EXPECT_EQ(analyze(ink), (std::vector<i32>{LoneMarkKind, HorizontalBlockKind, PlainGroupKind}));
  // The speck's group is gone, but the breaks on both sides of it stay.
  EXPECT_EQ(layoutOf(ink), "0-0 | | 1-1");
  EXPECT_EQ(startPositionOf(ink, 1, 0).group, 2);

  // Its record must not be renumbered with what is struck afterwards: its stroke is gone by then.
  ProcessedInk& struck = start();
  write(writing + Page{bentLine, bar(900, 48, 4, 4)});
  EXPECT_EQ(analyze(struck), (std::vector<i32>{LoneMarkKind, HorizontalBlockKind, MarkedGroupKind, MarksKind,
                                               MarkedStrokesKind, StrikeKind}));
}

TEST_F(AnalysisTest, PlanPaysForCoverNeighboursAndCorrections) {
  // The middle weighs 1 and lies at `y`, and `key` gives the order of writing. The usual score of
  // 1000 keeps a stroke from being a mark.
  const auto record = [](f32 left, f32 right, f64 y, i64 key, f64 score = 1000) {
    return StrokeRecord{score, StrikeKind, {left, 0, right, 100}, {1, 0, y}, key, 0, InkGroupClass::Line, 0};
  };
  const StrokeRecord word = record(0, 100, 50, 1), mark = record(0, 100, 50, 2, 0.5);
  // Rows must come in order of their left edges. The cost is that of the whole row up to its last
  // stroke, while the start is that of the last group alone.
  const auto expectPlan = [&](std::vector<StrokeRecord> row, f64 cost, u32 start, f64 tolerance = 1) {
    GroupPlan plan;
    ASSERT_TRUE(plan.make(ctx, row, {tolerance, 1, 100, true}));
    EXPECT_NEAR(plan.groupEndingAt(row.size() - 1).cost, cost, 1e-9);
    EXPECT_EQ(plan.groupEndingAt(row.size() - 1).start, start);
  };
  // The mark brings 0.5 - 1 = -0.5, and the word it covers completely another -0.025.
  expectPlan({word, mark}, -0.5 - 0.025, 0);
  // The mark from 0 to 100 reaches from -13 to 112, which is 125 of the word's 200. In the next
  // row the word ends at 100, so 113 of 150 are covered.
  expectPlan({record(-50, 150, 50, 1), mark}, -0.5 + (0.5 - 125.0 / 200) * 0.05, 0);
  expectPlan({record(-50, 100, 50, 1), mark}, -0.5 + (0.5 - 113.0 / 150) * 0.05, 0);
  // The neighbour is one size away, which costs 0.9² * 0.007 for a group as wide as the size.
  expectPlan({word, mark, record(200, 300, 50, 0)}, -0.525 + 0.81 * 0.007, 2);
  expectPlan({record(-200, -100, 50, 0), word, mark}, -0.525 + 0.81 * 0.007, 1);
  const StrokeRecord above = record(20, 100, 0, 3);
  // The correction's middle is 50 above, 0.1 sizes short of the free 0.6. It pays that once in
  // full and once halved by the tolerance of 2, and its left edge is 0.2 sizes off, times 3
  // strokes.
  expectPlan({word, above, mark}, -0.525 + sq(0.1 * 0.33) * (1 + 0.5) + sq(0.2 * 0.052) * 3 / 2, 0, 2);
  expectPlan({word, record(0, 100, 50, 2, NAN)}, 0, 0);
  expectPlan({word, record(900, 1000, 50, 2, 0.99)}, 0, 0);  // of equal costs the longer group

  // A word is not cut. Its marks reach across a stroke that costs up to 2, and none is left for a correction.
  for (const auto& [between, cost] : {std::pair(2.0, -3 + 1 - 0.025), {2.01, -1 - 4 * 0.025}}) {
    std::vector<StrokeRecord> row;
    // With 2.0 the marks are strokes 1 to 4, at -1 - 1 + 1 - 1. With 2.01 only the last is a mark,
    // and the four before it are struck for -0.025 each.
    for (const f64 score : {1000.0, 0.0, 0.0, between, 0.0}) {
      row.push_back(record(0, 100, 50, i64(row.size()), score));
      row.back().groupClass = InkGroupClass::Word;
    }
    expectPlan(row, cost, 0);
  }
}

TEST_F(AnalysisTest, PlanIsTheCheapestOfAllAlsoForManyStrokes) {
  // A fixed seed gives the same rows in every run.
  std::minstd_rand random(1);
  const auto below = [&](u32 end) { return random() / 7 % end; };
  GroupPlan plan;
  u32 marked = 0;
  for (u32 round = 0; round < 500; round++) {
    std::vector<StrokeRecord> row(2 + below(7));
    for (StrokeRecord& record : row) {
      const f32 x = f32(below(600)), width = f32(1 + below(round % 2 ? 90 : 400)), y = f32(below(3)) * 80;
      // A third of the strokes can be no mark. The others score 0 to 2.25 in quarters, so the
      // limits 1 and 2 are hit exactly.
      record = {below(3) ? 0.25 * below(10) : 1000, StrikeKind, {x, y, x + width, y + 50}, {1, x, y},
                i64(&record - row.data()),          0,          InkGroupClass::Line,       0};
    }
    // The keys were given before this sort, so the order of writing is independent of the place in
    // the row.
    std::ranges::sort(row, {}, [](const StrokeRecord& record) { return record.box.minX; });
    const GroupRules rules = {0.5 + below(4), 0.5 + below(4), 100, true};
    ASSERT_TRUE(plan.make(ctx, row, rules));
    const PlannedGroup& last = plan.groupEndingAt(u32(row.size()) - 1);
    ASSERT_NEAR(last.cost, costOfBestCut(row, rules), 1e-9) << round;
    marked += last.hasMarks();
  }
  // Makes sure that enough of the rows end in a group with marks; without them both sides would
  // agree on 0.
  EXPECT_GT(marked, 100u);

  // 1500 words, each struck through. To price every group takes a quarter of a minute.
  std::vector<StrokeRecord> words;
  for (i64 i = 0; i < 3000; i++) {
    // The gaps of 300 are wider than 1.9 sizes and cost nothing, so each word brings exactly
    // -0.525.
    const f32 x = f32(i / 2) * 400;
    words.push_back({i % 2 ? 0.5 : 1000, StrikeKind, {x, 0, x + 100, 100}, {1, x, 50}, i, 0, InkGroupClass::Line, 0});
  }
  const std::clock_t start = std::clock();
  ASSERT_TRUE(plan.make(ctx, words, {1, 1, 100, true}));
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
  EXPECT_NEAR(plan.groupEndingAt(2999).cost, -0.525 * 1500, 1e-6);
}

TEST_F(AnalysisTest, BlocksBeginWithLinesAndAfterBreaks) {
  using enum InkGroupClass;
  ProcessedInk& ink = start();
  for (const InkGroupClass each : {Word, Word, Line, Word, Word}) group(each), write({bar(0, 0)});
  ink.segments.last().horizontal = 0;
  // Goes in front of the last segment. The blocks are then the first two words, the line with the
  // word after it, and the vertical word.
  ASSERT_TRUE(ink.segments.insert(ctx, ink.segments.count() - 1, insertedSegment(SegmentKind::SoftBreak)));
  EXPECT_EQ(analyze(ink), (std::vector<i32>{HorizontalBlockKind, PlainGroupKind, HorizontalBlockKind, PlainGroupKind,
                                            VerticalBlockKind, PlainGroupKind}));
}

TEST_F(AnalysisTest, ANeighbourIsStruckTooWhenThatCostsLessThanItsGap) {
  // Inside the group it costs 0.025; the gap of 120 costs 0.00686 times the parameter. Far above, its place is before.
  for (const auto& [neighbour, reach, left] :
       {std::tuple(bar(320, 0), 3.6f, 1u), {bar(320, 0), 3.7f, 0u}, {bar(600, -5000), 1.f, 0u}}) {
    // The gap lacks 0.7 sizes beside a group 2 sizes wide: 0.49 * 2 * 0.007 = 0.00686. Times 3.6
    // that is 0.0247, less than 0.025, and times 3.7 it is 0.0254.
    settings.values[MarkedStrokesParameter] = reach;
    ProcessedInk& ink = start();
    // The neighbour is written first, since a mark strikes only what was there before it.
    group(InkGroupClass::Line), write(Page{neighbour} + writing + Page{bentLine});
    EXPECT_FALSE(analyze(ink).empty());
    EXPECT_EQ(ink.strokeCount(), left);
  }
}

TEST_F(AnalysisTest, ACorrectionTakesThePlaceOfTheStruckWord) {
  for (const u32 tolerance : {1u, 0u}) {
    settings.values[CorrectionParameter] = f32(tolerance);
    ProcessedInk& ink = start();
    group(InkGroupClass::Word), write(writing + Page{bentLine, bar(20, -150, 60, 80)});
    // A parameter of 0 rules out corrections. The word is not cut either, so the bar after the
    // line leaves no group with marks.
    EXPECT_EQ(analyze(ink).back(), tolerance ? CorrectionKind : PlainGroupKind);
    EXPECT_EQ(inputOrderOf(ink), (tolerance ? Order{3} : Order{0, 1, 2, 3}));
    EXPECT_EQ(ink.segments[0].groupMark, tolerance);
  }
}

TEST_F(AnalysisTest, AGroupAtTheEndOfASegmentIsSetApart) {
  ProcessedInk& ink = start();
  processor->setGuideRecord(ctx, 1, 100, 0, 100, 0, 0);
  write(writtenRow(4));
  AnalysisResults records;
  Array<i32> strokes;
  // The record is made by hand, so this tests the splitting without the search for marks.
  ASSERT_TRUE(strokes.assign(ctx, std::array{2, 3}) &&
              appendStrokeResult(ctx, records, ink, PlainGroupKind, strokes, 0.5) && splitAtGroups(ctx, ink, records));
  ASSERT_EQ(layoutOf(ink), "0-1 2-3");
  EXPECT_EQ(ink.segments[0].groupMark, 0);
  EXPECT_EQ(ink.segments[1].groupMark, 1);
  EXPECT_EQ(ink.segments[0].lineIndex, 0);
  EXPECT_EQ(ink.segments[1].lineIndex, -1) << "it has left the ruled line";
}

TEST_F(AnalysisTest, TheModelSaysWhetherALineBelongsToItsCharacter) {
  // Switched off so that no record of retracing joins the expected ones.
  settings.values[RetracedParameter] = 0;
  const Page page = writing + Page{bentLine};
  const auto analyzeWith = [&](auto model, f32 likeness) {
    ProcessedInk& ink = start();
    group(InkGroupClass::Character), write(page);
    model->likeness = likeness;
    return analyze(ink, model.get());
  };
  const std::vector<i32> struck = {HorizontalBlockKind, MarkedGroupKind, MarksKind, MarkedStrokesKind, StrikeKind};
  // At a likeness of 1 the line counts as part of the character, so nothing is struck.
  EXPECT_EQ(analyzeWith(create<PlainModel>(ctx), 1), (std::vector<i32>{HorizontalBlockKind, PlainGroupKind}));
  // An empty list means that the run failed, here because the model did.
  EXPECT_EQ(analyzeWith(create<PlainModel>(ctx), -1), std::vector<i32>());
  EXPECT_EQ(analyzeWith(create<PlainModel>(ctx), 0.5f), struck);
  // With this model the struck character is removed with all its strokes.
  EXPECT_EQ(layoutOf(processor->record()), "");
  write({bar(0, 0)});
  EXPECT_EQ(inputOrderOf(processor->record()), Order{3}) << "not the place of a dropped stroke";

  // Computed before the next run, because `costOf` starts new ink. The likeness of 0.5 is the
  // value to pass for the strokes.
  const f64 cost = costOf(TypeId::StrikeDetector, page, 0.5f);
  EXPECT_EQ(analyzeWith(create<ModelOfStruckInk>(ctx), 0.5f), struck);
  ASSERT_EQ(layoutOf(processor->record()), "0-2");
  const InkSegment& segment = processor->record().segments[0];
  EXPECT_EQ(segment.kindAndFlags & 0xE0, InkSegment::StruckOut | InkSegment::ByAnalyzer);
  // The confidence halves with each 1 of cost, in units of 1 / 8192.
  EXPECT_EQ(segment.confidence, std::lround(8192 * std::pow(0.5, cost)));
}

TEST_F(AnalysisTest, WritingByAMarkStaysInItsLineAtNoCost) {
  // The middle of the mark lies at 55. Writing is by it while its own lies less than 170 above.
  const auto linesWith = [&](f32 x, f32 middle) {
    // The middle of the writing, 40.4, is moved to `middle`. From 55, the middle of the mark, -114
    // is 169 away and -116 is 171.
    const Page word = writing + Page{bentLine}, later = moved(writing + writing, [&](Point<f32> p) {
                                                  return Point<f32>{p.x + x, p.y - 40.4f + middle};
                                                });
    return countTextLines(word + later);
  };
  EXPECT_EQ(linesWith(0, -114), 1u);
  EXPECT_EQ(linesWith(0, -116), 2u);
  // Moved by 181 the writing begins at 201, just past the end of the line at 200, and is no longer
  // by the mark.
  EXPECT_EQ(linesWith(181, -114), 2u);
  settings.values[CorrectionParameter] = 0;
  EXPECT_EQ(linesWith(0, -114), 2u);
}

TEST_F(AnalysisTest, LinesKeepToGuidesAndTo160Strokes) {
  const Page rows = writtenRow(3) + writtenRow(3, 0, 300) + writtenRow(3, 500, 0) + writtenRow(3, 0, 440);
  EXPECT_EQ(countTextLines(rows, {}, true), 3u);
  // The guides lie at 0 and 370. The rows at 300 and 440 are both 70 from the second and share it.
  EXPECT_EQ(countTextLines(rows, {2, 0, 370}, true), 2u);

  // The first line is written in two halves.
  settings.values[CorrectionParameter] = 0;
  const auto halves = [](u32 second) { return writtenRow(80) + writtenRow(3, 0, 900) + writtenRow(second, 12800); };
  EXPECT_EQ(countTextLines(halves(80)), 2u);
  // The first line would have 161 strokes, so its second half becomes a line of its own.
  EXPECT_EQ(countTextLines(halves(81)), 3u);
  // With one guide there is no further line for the surplus stroke. The call still succeeds but
  // gives no line.
  EXPECT_EQ(countTextLines(halves(81), {1, 0, 150}), 0u);
}

TEST_F(AnalysisTest, TagsFarApartGiveTheOrderOfWriting) {
  ProcessedInk& ink = start();
  group(InkGroupClass::Line);
  // The two lines are added before the writing and still come out as its marks, so their place in
  // the ink does not decide the order of writing.
  ASSERT_TRUE(addStroke(ctx, *processor, bentLine, INT32_MAX));
  ASSERT_TRUE(addStroke(ctx, *processor, bar(0, 20, 200, 0), 5));
  write(writing + Page{bar(900, 0), bar(-900, 0)});
  EXPECT_EQ(analyze(ink), (std::vector<i32>{HorizontalBlockKind, PlainGroupKind, MarkedGroupKind, MarksKind,
                                            MarkedStrokesKind, DoubleStrikeKind, DoubleStrikeKind, PlainGroupKind}));
  // The strokes left are the two outer bars, in order from left to right.
  EXPECT_EQ(inputOrderOf(ink), (Order{5, 4}));
  ASSERT_EQ(layoutOf(ink), "0-0 1-1");
  EXPECT_EQ(ink.segments[0].groupMark, 1);
}

TEST_F(AnalysisTest, StruckCharacterIsFoundThroughItsStrokesAndStays) {
  ProcessedInk& ink = start();
  group(InkGroupClass::Character), write({bar(-300, 0)});
  group(InkGroupClass::Character), write(writing + Page{bentLine});
  // The break moves the struck character from segment 1 to 2, while its strokes keep the numbers 1
  // to 3. Segment and stroke numbers must not be mixed up.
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
  // 0.75 * 8192.
  EXPECT_EQ(ink.segments[2].confidence, 6144);
  ASSERT_TRUE(dropStruckStrokes(ctx, ink, records));
  EXPECT_EQ(inputOrderOf(ink), (Order{2, 0, 1}));
}

TEST_F(AnalysisTest, CutsAStrokeWhoseOverhangCostsMoreThanTheFee) {
  // The fee is 0.4² for a parameter of 1, and 0.2426² for 2.
  for (const auto& [parameter, reach, cuts] :
       {std::tuple(1.f, 139.f, 0u), {1.f, 141.f, 1u}, {2.f, 124.f, 0u}, {2.f, 125.f, 1u}}) {
    ProcessedInk& ink = start();
    for (const auto& [x, width] : {std::pair(0.f, 100.f), {100.f, 100.f}, {200.f, 0.f}}) {
      group(InkGroupClass::Character);
      ASSERT_TRUE(processor->setGuideByGap(ctx, x, 0, width, 100));
      // The first cell ends at 100, so the stroke hangs over by `reach` - 100. For a parameter of
      // 1 that is 0.39² < 0.16 < 0.41², for 2 it is 0.24² < 0.2426² < 0.25².
      write({x == 0 ? Pen{{10, 0}, {20, 50}, {reach - 1, 0}, {reach, 50}} : bar(150, 0)});
    }
    AnalysisResults records;
    ASSERT_TRUE(findGuideCuts(ctx, ink, parameter, records));
    ASSERT_EQ(records.count(), cuts);
    for (const AnalysisResult& cut : records) {
      // The cut lies on the step from point 1 to 2, the one that leaves the cell.
      EXPECT_EQ(cut.items[0].start.point, 1);
      EXPECT_EQ(cut.items[0].end.point, 2);
    }
  }
}

TEST_F(AnalysisTest, FlagsACharacterThatWasGoneOverAgain) {
  ProcessedInk& ink = start();
  group(InkGroupClass::Character), write({bar(0, 0)});
  // Two strokes a distance of 1 apart pass for one gone over again; the single bar in the other
  // group does not.
  group(InkGroupClass::Character), write({bar(200, 0), bar(201, 0)});
  EXPECT_EQ(analyze(ink), (std::vector<i32>{HorizontalBlockKind, PlainGroupKind, RetracedKind}));
  EXPECT_FALSE(ink.segments[0].kindAndFlags & InkSegment::Retraced);
  EXPECT_TRUE(ink.segments[1].kindAndFlags & InkSegment::Retraced);
  EXPECT_GT(ink.segments[1].confidence, OneQ13 / 2);
}

TEST_F(AnalysisTest, RetracingIsPricedByScriptAndModel) {
  const auto model = create<PlainModel>(ctx);
  model->likeness = 0.8f;
  settings.values[RetracedParameter] = 2;
  // The flag of the script decides which radius and which share for the same stroke the analyzer
  // must use.
  for (const auto& [ideographic, radius, sameStroke] : {std::tuple(u8(0), 0.15f, 0.4f), {u8(1), 0.08f, 0.25f}}) {
    InkProcessorParams params = plainParams();
    params.ideographicFlag = ideographic;
    ProcessedInk& ink = start(params);
    group(InkGroupClass::Character), write({Pen{{0, 0}, {0, 100}, {3, 0}}, bar(-4, 60, 0, 40)});
    const auto resampler =
        create<StrokeResampler>(ctx, StrokeResampler::Parameters{100, radius, 0.3f, sameStroke, 0.5f, 0.88f, 2, 0, 1});
    // Measured on the same ink before `analyze` runs, so that both see the strokes unchanged.
    ASSERT_TRUE(resampler->resampleAllStrokes(ctx, &ink.ink));
    // The first part is divided by the parameter of 2; the second comes from the model's likeness
    // of 0.8.
    const f64 cost = -std::log2(resampler->retraceAverage(ctx)) / (2 * 3.32) + sq(0.8 / 1.72);
    EXPECT_EQ(analyze(ink, model.get()).back(), RetracedKind);
    EXPECT_EQ(ink.segments[0].confidence, std::lround(8192 * std::pow(0.5, cost)));
  }
}

TEST_F(AnalysisTest, EngineStoresItsParameters) {
  settings.values[LoneMarkParameter] = 4;
  host::Object stored = engine.create(TypeId::AnalysisEngine, &settings, sizeof settings);
  // Saving and loading must keep what parameter 31 reads, and so must an engine made from the
  // first one, as the next line checks.
  EXPECT_EQ(engine.load(engine.save(stored).value()).as<AnalysisEngine>()->getAnalysisParameter(ctx, 31), 1);
  EXPECT_EQ(create<AnalysisEngine>(ctx, *stored.as<AnalysisEngine>())->getAnalysisParameter(ctx, 31), 1);
  sweepStoredForm(engine, stored);
}

}  // namespace
}  // namespace tavorine
