// Where the stroke-geometry model cuts drawn shapes. They are 100 high: parts are at least 7 long, and a leftward run
// is long from 30 on, a wavy one from 50.
#include "hypothesis_models/cutters/stroke_cuts.h"

#include <gtest/gtest.h>

#include <cfloat>
#include <ctime>

#include "support/scripted_ink_view.h"
#include "support/test_engine.h"

namespace tavorine {
namespace {

using enum CutKind;
// Times the height of 100, the third to fifth values give the lengths 7, 30 and 50 named above.
// The first is the slope limit, which the row with a slope of 0.4 meets exactly; the last is the
// one raised to 0.9 in the row on too little bulge.
constexpr StrokeCutParameters Usual{0.4f, 1, 0.07f, 0.3f, 0.5f, 0.05f};

struct Cut {
  CutKind kind;
  u32 position;
  Point<f32> point;
  // Points are compared without tolerance, so a shape needs cut points that f32 arithmetic hits
  // exactly.
  bool operator==(const Cut&) const = default;
};
void PrintTo(const Cut& cut, std::ostream* out) {
  *out << "kind " << u32(cut.kind) << " at " << cut.position << " (" << cut.point.x << ", " << cut.point.y << ")";
}

struct Shape {
  const char* name;
  ScriptedStroke stroke;
  std::vector<Cut> cuts;  ///< but that at the start
  StrokeCutParameters parameters = Usual;
};

struct Cutting {
  // Declared first because the context and the ink below are made from it; it is also destroyed
  // last.
  TestEngine engine{ScriptedInkView::descriptor()};
  Context& ctx = engine.ctx;
  Owned<ScriptedInkView> ink = create<ScriptedInkView>(ctx);
  StrokeCutter cutter;

  void addGroup(const std::vector<ScriptedStroke>& strokes) { ink->addGroup(ctx, strokes, ink->addLine(100, 100)); }
  bool cut(u32 group, const StrokeCutParameters& parameters = Usual) {
    return cutter.buildStrokeCuts(ctx, ProcessedInkView::of(ctx, ink.get()), group, parameters);
  }
};

void checkShapes(bool rightToLeft, const std::vector<Shape>& shapes) {
  for (const Shape& shape : shapes) {
    // A new one for each shape keeps its stroke in group 0, and points added for one shape cannot
    // shift the positions of the next.
    Cutting cutting;
    cutting.addGroup({shape.stroke});
    cutting.ink->strokeFlags = {rightToLeft};
    ASSERT_TRUE(cutting.cut(0, shape.parameters));
    std::vector<Cut> found;
    // The first cut is the start of the stroke, which even the dot has. Positions count the points
    // that cutting has added, so they are looked up in the ink afterwards.
    for (const StrokeCut& cut : cutting.cutter.cuts().subspan(1)) {
      found.push_back({cut.kind, cut.position, cutting.ink->ink.points[cut.position]});
    }
    EXPECT_EQ(found, shape.cuts) << shape.name;
  }
}

TEST(StrokeCuts, FromLeftToRight) {
  // The difference between these two points overflows f32.
  ScriptedStroke farthest = {{-FLT_MAX, -FLT_MAX}, {FLT_MAX, FLT_MAX}};
  farthest.resize(70);
  // In "a run" the run spans x 10 to 90. Its middle, 50, lies on the step from (30, 100) to (90,
  // 88), at 100 - 20 * 0.2 = 96, and the added point becomes number 3. The two long steps of the l
  // meet at (30, 40), which is added on both passes, as 1 and 4.
  checkShapes(
      false,
      {
          {"a dot", {{5, 5}}, {}},
          {"a run", {{0, 0}, {10, 100}, {30, 100}, {90, 88}, {100, 0}}, {{RightwardRun, 3, {50, 96}}}},
          {"a run that ends the stroke", {{0, 0}, {10, 100}, {90, 100}}, {}},
          {"a slope of 0.4 is no run", {{0, 0}, {10, 100}, {60, 80}, {70, 0}}, {{BottomCusp, 1, {10, 100}}}},
          {"cusps", {{0, 0}, {20, 100}, {40, 0}, {60, 100}}, {{BottomCusp, 1, {20, 100}}, {TopCusp, 2, {40, 0}}}},
          {"cusps on the way back", {{60, 0}, {40, 100}, {20, 0}, {0, 100}}, {}},
          {"hooks at both ends", {{0, 94}, {1, 100}, {20, 0}, {21, 6}}, {}},
          {"between the largest numbers", farthest, {{BottomCusp, 1, {FLT_MAX, FLT_MAX}}}},
          {"the loop of an l",
           {{0, 100}, {50, 0}, {10, 0}, {60, 100}, {70, 50}},
           {{Crossing, 1, {30, 40}}, {Crossing, 4, {30, 40}}, {BottomCusp, 5, {60, 100}}}},
          {"a run into a loop", {{0, 50}, {100, 50}, {100, 0}, {60, 0}, {60, 100}}, {{RightwardRun, 1, {30, 50}}}},
          {"a run out of a loop",
           {{40, 100}, {40, 0}, {0, 0}, {0, 50}, {100, 50}, {110, 0}},
           {{Crossing, 1, {40, 50}}, {RightwardRun, 5, {70, 50}}}},
          {"a loop with four reversals",
           {{0, 100}, {50, 0}, {45, -9}, {40, 0}, {35, -9}, {30, 0}, {10, 0}, {60, 100}},
           {{Crossing, 1, {30, 40}}}},
          {"and with five",
           {{0, 100}, {50, 0}, {45, -9}, {40, 0}, {35, -9}, {30, 0}, {25, -9}, {10, 0}, {60, 100}},
           {}},
      });
}

TEST(StrokeCuts, FromRightToLeft) {
  // The last step is the leftward run. The row without it expects the inflection to be gone as
  // well.
  const ScriptedStroke wave = {{50, 0}, {70, 30}, {50, 60}, {70, 90}, {30, 100}};
  // A run of 20 gets one cut and one of 40 also its two ends, but a wavy 40 is below 50. Between
  // the two valleys the crest adds a point without a cut, which makes the second valley number 8
  // instead of 7.
  checkShapes(
      true,
      {
          {"a valley", {{100, 0}, {95, 100}, {75, 100}, {70, 0}}, {{ValleyRun, 2, {85, 100}}}},
          {"a long one",
           {{100, 0}, {95, 100}, {55, 100}, {50, 0}},
           {{RunEnd, 1, {95, 100}}, {ValleyRun, 2, {75, 100}}, {RunEnd, 3, {55, 100}}}},
          {"a wavy one as long",
           {{100, 0}, {95, 98}, {85, 100}, {75, 98}, {65, 100}, {55, 98}, {50, 0}},
           {{ValleyRun, 3, {75, 98}}}},
          {"rising", {{100, 100}, {95, 50}, {75, 50}, {70, 0}}, {{RisingRun, 2, {85, 50}}}},
          {"falling", {{100, 0}, {95, 50}, {75, 50}, {70, 100}}, {{FallingRun, 2, {85, 50}}}},
          {"a long crest has no end cuts", {{100, 100}, {95, 0}, {15, 0}, {10, 100}}, {{LongCrestRun, 2, {55, 0}}}},
          {"a short crest", {{100, 100}, {95, 0}, {91, 0}, {86, 100}}, {{ShortCrestRun, 2, {93, 0}}}},
          {"between valleys it leaves only its point",
           {{100, 0}, {95, 100}, {75, 100}, {74, 50}, {70, 50}, {69, 100}, {49, 100}, {44, 0}},
           {{ValleyRun, 2, {85, 100}}, {ValleyRun, 8, {59, 100}}}},
          {"only bottom cusps", {{100, 0}, {80, 100}, {60, 0}, {40, 100}}, {{BottomCusp, 1, {80, 100}}}},
          {"an inflection before a run", wave, {{Inflection, 2, {50, 60}}}},
          {"without a run", {wave.begin(), wave.end() - 1}, {}},
          {"with too little bulge", wave, {}, {0.4f, 1, 0.07f, 0.3f, 0.5f, 0.9f}},
          {"steeply into a loop, and a run out of it",
           {{50, 0}, {50, 100}, {90, 100}, {90, 50}, {0, 50}, {-5, 0}},
           {{Crossing, 1, {50, 50}}, {RunEnd, 5, {50, 50}}, {ValleyRun, 6, {25, 50}}, {RunEnd, 7, {0, 50}}}},
          {"a loop that turns upward twice",
           {{50, 0}, {50, 100}, {60, 90}, {70, 100}, {80, 90}, {90, 50}, {0, 50}},
           {}},
      });
}

TEST(StrokeCuts, AVeryLongStrokeIsCutSoonAndAtItsCrossing) {
  // In steps of 1: to the right, up, back, down through its own beginning, and to and fro below it for a long time. The
  // first run ends at 30.5.
  ScriptedStroke stroke = {{0, 0}};
  // Goes on from the last point, so the stroke must already hold one.
  const auto walk = [&](u32 count, f32 dx, f32 dy) {
    while (count--) stroke.push_back({stroke.back().x + dx, stroke.back().y + dy});
  };
  // The half step puts the way down at x 30.5, between two points of the first run. The run ends
  // at that crossing, so its middle is 15.25.
  walk(50, 1, 0), walk(1, 0.5f, -0.5f), walk(20, 0, -1), walk(20, -1, 0), walk(80, 0, 1);
  // These are 400 000 steps, or about 80 thousand million pairs. The slight drift keeps one pass
  // from lying on the one before.
  for (u32 i = 0; i < 200; i++) walk(2000, i % 2 ? -1 : 1, 0.0001f);
  Cutting cutting;
  cutting.addGroup({stroke});
  const std::clock_t start = std::clock();
  ASSERT_TRUE(cutting.cut(0));
  // This is processor time in whole seconds, so waiting for other programs does not count.
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 5) << "each step was compared with each";
  ASSERT_GE(cutting.cutter.cuts().size(), 2u);
  EXPECT_EQ(cutting.ink->ink.points[cutting.cutter.cuts()[1].position], (Point<f32>{15.25f, 0}));
}

TEST(StrokeCuts, StepsWithoutLengthAreNotComparedWithOthers) {
  TestEngine engine;
  StepBoxes steps;
  ASSERT_TRUE(steps.build(engine.ctx, std::vector<Point<f32>>{{0, 0}, {9, 9}, {9, 9}, {9, 9}, {0, 9}, {0, 9}}));
  std::vector<u32> compared;
  // Returning false lets the search go on. Steps 1, 2 and 4 join equal points, which leaves 0 and
  // 3.
  steps.find({0, 0, 9, 9}, 0, [&](u32 step) { return compared.push_back(step), false; });
  EXPECT_EQ(compared, (std::vector<u32>{0, 3}));
}

TEST(StrokeCuts, StrokesBehindTheWritingStayWhole) {
  const auto v = [](f32 right) { return ScriptedStroke{{right - 40, 0}, {right - 20, 100}, {right, 0}}; };
  // Gives the number of each stroke that has a cut besides its start. A v has one, at its bottom.
  const auto cutStrokes = [](const std::vector<ScriptedStroke>& strokes, const std::vector<u8>& flags) {
    Cutting cutting;
    cutting.addGroup(strokes);
    cutting.ink->strokeFlags = flags;
    EXPECT_TRUE(cutting.cut(0));
    std::vector<u32> found;
    for (const StrokeCut& cut : cutting.cutter.cuts()) {
      if (cut.kind != StrokeStart) found.push_back(cut.stroke);
    }
    return found;
  };
  const auto backV = [&](f32 left) { return ScriptedStroke{{left + 40, 0}, {left + 20, 100}, {left, 0}}; };
  // The limit is 30 behind the farthest end: 200 - 169 = 31 stays whole, 200 - 171 = 29 is cut.
  EXPECT_EQ(cutStrokes({v(200), v(169), v(171)}, {0, 0, 0}), (std::vector<u32>{0, 2}));
  EXPECT_EQ(cutStrokes({backV(0), backV(31), backV(29)}, {1, 1, 1}), (std::vector<u32>{0, 2}));
  // The last v ends 400 behind the first and is still cut, because a stroke of the other direction
  // lies between them.
  EXPECT_EQ(cutStrokes({v(500), backV(0), v(100)}, {0, 1, 0}), (std::vector<u32>{0, 1, 2}));
}

TEST(StrokeCuts, NewPointsStandForTheirNearerNeighbour) {
  const ScriptedStroke even = {{0, 0}, {10, 100}, {90, 100}, {100, 0}};
  const ScriptedStroke uneven = {{200, 0}, {210, 100}, {260, 100}, {290, 100}, {300, 0}};
  Cutting cutting;
  for (const ScriptedStroke& stroke : {even, uneven, even}) cutting.addGroup({stroke});
  cutting.ink->segments[2].lineIndex = -1;
  ASSERT_TRUE(cutting.cut(0) && cutting.cut(1));
  // Both pieces hold the cut point 2: the first covers points 0 to 2, the second 2 to 5.
  EXPECT_EQ(cutting.cutter.pieceAt(cutting.ink->ink, 0), (Piece{1, 0, 3}));
  EXPECT_EQ(cutting.cutter.pieceAt(cutting.ink->ink, 1), (Piece{1, 2, 6}));
  // This group has no line, so cutting fails and its points stay as they were.
  EXPECT_FALSE(cutting.cut(2));
  // In the even stroke the new point at 50 is as far from 10 as from 90 and takes the earlier, 1.
  // In the uneven one it lies at 250, nearer to 260 than to 210, and takes the later, 6.
  EXPECT_EQ(cutting.ink->origins, (std::vector<u32>{0, 1, 1, 2, 3, 4, 5, 6, 6, 7, 8, 9, 10, 11, 12}));
}

}  // namespace
}  // namespace tavorine
