/*
 * Draws ink into a scene, has a hypothesis model cut and price it, and compares the answers with
 * expected ones. The ink comes first, then the model is made from the scene, then the lattice is
 * built, and the questions about costs come last because they read that lattice. Cutting is tried
 * on random scribbles from fixed seeds, and again with one allocation of the run failing at a
 * time. Stored forms are compared as bytes, so two models count as equal when they save alike.
 */
#include "model_tables.h"

#include <gtest/gtest.h>

#include <random>

#include "core/object/making.h"
#include "support/stored_form_sweep.h"

namespace tavorine {

void PrintTo(const CostAnswer& answer, std::ostream* out) {
  *out << answer.cost << (answer.possible ? "" : ", not possible") << (answer.labelsOutside ? ", labels outside" : "");
}

// The boxes are captured by value, so the function can outlive the list it was made from. The gap
// unit belongs to the whole ink: where two such functions draw into one scene, the later unit
// stays.
DrawInk boxesOnLine(const std::vector<Box>& boxes, f32 gapUnit) {
  return [=](LatticeScene& scene) {
    std::vector<ScriptedStroke> strokes;
    for (const Box& box : boxes) strokes.push_back(boxStroke(box.minX, box.minY, box.maxX, box.maxY));
    scene.addLine(strokes);
    scene.ink->gapUnit = gapUnit;
  };
}

DrawInk twoBoxesApart(f32 gap, f32 gapUnit) {
  // The left box ends at x = 50 and the line is 100 high, so a gap of 0.5 puts the right box at
  // 100 to 150.
  return boxesOnLine({{0, 0, 50, 100}, {50 + 100 * gap, 0, 100 + 100 * gap, 100}}, gapUnit);
}

// ---- costs ----

namespace {

CostQuestion askStep(const SceneStep& written, bool (HypothesisModel::*operation)(Context&, PathStep&)) {
  return [=](LatticeScene& scene) {
    // The step adds to this local, so it is read after the call, also when the operation refuses:
    // what was added before a refusal is part of the answer.
    Cost cost;
    PathStep step = written.in(scene, cost);
    const bool possible = (scene.model.get()->*operation)(scene.ctx, step);
    return CostAnswer{cost, possible, step.labelsOutside != 0};
  };
}

}  // namespace

CostQuestion stepCost(const SceneStep& step) {
  return askStep(step, &HypothesisModel::addStepCost);
}
CostQuestion plainStepCost(const SceneStep& step) {
  return askStep(step, &HypothesisModel::addStepCostPlain);
}
CostQuestion geometryCost(const SceneStep& step) {
  return askStep(step, &HypothesisModel::addStepGeometryCost);
}

CostQuestion costOfHypothesis(i32 position, u8 span, u8 shape) {
  return [=](LatticeScene& scene) {
    const u16 hypothesis = scene.hypothesisOfSpan(position, span);
    if (hypothesis == StartHypothesis) return Refused;
    const Cost cost = scene.model->hypothesisCost(scene.ctx, position, hypothesis, shape);
    std::vector<Cost> all(scene.model->classCount(scene.ctx));
    EXPECT_TRUE(scene.model->hypothesisCosts(scene.ctx, all.data(), position, hypothesis));
    EXPECT_EQ(all.at(shape), cost);
    // This call gives no separate yes or no, so a cost of CostImpossible or more counts as not
    // possible.
    return CostAnswer{cost, cost < CostImpossible};
  };
}

void checkCosts(const std::vector<CostRow>& rows) {
  for (const CostRow& row : rows) {
    SCOPED_TRACE(row.rule);
    LatticeScene scene;
    row.ink(scene);
    scene.model = row.model(scene);
    // A scene that cannot be built ends the table, since the assertion returns from the function.
    // A wrong cost is reported and the next row still runs.
    ASSERT_TRUE(scene.build());
    EXPECT_EQ(row.question(scene), row.expected);
  }
}

// ---- cutting ----

namespace {

/// Loops and jitter that drift to one side, on a coarse grid so that steps repeat, stand upright and retrace.
ScriptedStroke scribble(std::mt19937& random, f32 startX, i32 drift) {
  ScriptedStroke stroke;
  i32 x = i32(startX), y = 50, dx = 0, dy = 0;
  for (u32 count = 1 + random() % 40; count > 0; count--) {
    stroke.push_back({f32(x), f32(y)});
    // Half the last move plus at most 10 keeps dx within 19 either way, so a step in x is at most
    // (19 + 7) / 4 * 4 = 24. The last term of dy pulls y back towards 50.
    dx = dx / 2 + i32(random() % 21) - 10;
    dy = dy / 2 + i32(random() % 41) - 20 + (50 - y) / 8;
    x += (dx + drift) / 4 * 4;
    y += dy / 4 * 4;
  }
  return stroke;
}

void drawScribbles(LatticeScene& scene, u32 seed) {
  std::mt19937 random(seed);
  for (u32 group = 0; group < 2; group++) {
    std::vector<ScriptedStroke> strokes;
    std::vector<u8> flags;
    for (u32 count = 1 + random() % 3; count > 0; count--) {
      // Scenes with an even seed have no flagged stroke; with an odd one about three in four are
      // flagged. The flag is drawn before its stroke because it decides the side to which the
      // stroke drifts.
      flags.push_back(seed % 2 && random() % 4);
      strokes.push_back(scribble(random, f32(random() % 300), flags.back() ? -7 : 7));
    }
    // The flags form one array for the strokes of the whole ink, so this group's part begins at
    // its first stroke.
    const u32 first = scene.addLine(strokes).firstStroke;
    std::ranges::copy(flags, scene.ink->strokeFlags.begin() + first);
  }
  scene.latticeParameters.reorderDelayed = scene.latticeParameters.delayedReach = 1;
}

/// The segments: the nodes that have a position of their own.
std::vector<Piece> allPieces(LatticeScene& scene) {
  std::vector<Piece> pieces;
  for (i32 node = 0; node < scene.positionCount(); node++) {
    for (const Piece& piece : scene.lattice->nodePieces(scene.ctx, node)) pieces.push_back(piece);
  }
  return pieces;
}

void expectPiecesCoverInk(LatticeScene& scene) {
  const WideSequenceList& ink = scene.ink->ink;
  // A mark for each point and not a count, since two pieces may share the point at which a stroke
  // was cut.
  std::vector<bool> covered(ink.points.count());
  for (const Piece& piece : allPieces(scene)) {
    // Both bounds are asserted before the fill, which could otherwise mark points of the next
    // stroke or write past the end.
    ASSERT_LT(piece.first, piece.end);
    ASSERT_LE(piece.end, ink.sequence(piece.stroke).size());
    std::fill_n(covered.begin() + ink.startOf(piece.stroke) + piece.first, piece.end - piece.first, true);
  }
  EXPECT_EQ(std::ranges::count(covered, false), 0);
}

/// A new point lies on a step, so it is no further from its origin than the longest step is long.
void expectInkLeadsBack(const ScriptedInkView& ink, const std::vector<Point<f32>>& old) {
  constexpr f32 longestStep = 70;
  ASSERT_EQ(ink.origins.size(), ink.ink.points.count());
  // A new point that equals its origin marks that old point as kept. Two equal old points need a
  // copy each, as the mark goes by index and not by place.
  std::vector<bool> kept(old.size());
  for (u32 i = 0; i < ink.origins.size(); i++) {
    const Point<f32> point = ink.ink.points[i], origin = old.at(ink.origins[i]);
    EXPECT_LE(std::hypot(point.x - origin.x, point.y - origin.y), longestStep);
    if (point == origin) kept[ink.origins[i]] = true;
  }
  EXPECT_EQ(std::ranges::count(kept, false), 0);
}

void checkFailingRuns(const MakeModel& makeModel) {
  // Round n lets the nth allocation of the run fail. The loop ends once a run makes fewer than n:
  // with 12 allocations, round 13 finds 12 < 13, so nothing failed and the run must have
  // succeeded.
  for (u64 failing = 1;; failing++) {
    LatticeScene scene;
    drawScribbles(scene, 1);
    scene.model = makeModel(scene);
    // Attached before the count is taken, so that the failure falls into the run itself.
    ASSERT_TRUE(scene.attach());
    const u64 before = scene.engine.allocationCount();
    scene.engine.failAllocation(failing);
    const bool built = scene.run();
    scene.engine.failAllocation(0);
    if (scene.engine.allocationCount() - before < failing) {
      EXPECT_TRUE(built);
      return;
    }
    ASSERT_FALSE(built) << failing;
    EXPECT_EQ(scene.positionCount(), 0);
    EXPECT_EQ(scene.lattice->nodeCount(scene.ctx), 0u);
    ASSERT_TRUE(scene.run()) << failing;
    expectPiecesCoverInk(scene);
  }
}

}  // namespace

void checkCutting(const MakeModel& makeModel) {
  for (u32 seed = 0; seed < 60; seed++) {
    SCOPED_TRACE(seed);
    LatticeScene scene;
    drawScribbles(scene, seed);
    // Copied before the build, since the build may replace the points of the ink.
    const std::vector<Point<f32>> old(scene.ink->ink.points.begin(), scene.ink->ink.points.end());
    scene.model = makeModel(scene);
    ASSERT_TRUE(scene.build());
    expectPiecesCoverInk(scene);
    expectInkLeadsBack(*scene.ink, old);
  }
  checkFailingRuns(makeModel);

  LatticeScene scene;
  scene.ink->addGroup(scene.ctx, {boxStroke(0, 0, 50, 100)}, -1);
  scene.model = makeModel(scene);
  ASSERT_TRUE(scene.attach());
  EXPECT_TRUE(scene.run() || scene.engine.lastError() == ErrorNotReady);
}

// ---- stored forms ----

namespace {

std::vector<u8> storedBytes(LatticeScene& scene, Owned<HypothesisModel> model) {
  host::Object object = scene.engine.adopt(model.give());
  return scene.engine.save(object).value_or(std::vector<u8>());
}

void useModel(LatticeScene& scene, host::Object& loaded) {
  scene.model = createInnerObject(scene.ctx, loaded.as<HypothesisModel>(), nullptr);
  // A damaged form may load and still fail to build, which is no error here. Two positions are
  // needed, as hypothesis costs are asked at position 1.
  if (scene.build() && scene.positionCount() > 1) {
    for (const StepKind kind : {StepKind::Join, StepKind::Space, StepKind::Gap, StepKind::Enclose}) {
      stepCost({.kind = kind})(scene);
      geometryCost({.kind = kind})(scene);
    }
    std::vector<Cost> costs(scene.model->classCount(scene.ctx));
    scene.model->hypothesisCosts(scene.ctx, costs.data(), 1, 0);
  }
  // The scene serves the next loaded object too, so nothing of this one may stay. The lattice goes
  // first, while the model still exists.
  scene.lattice.reset();
  scene.model.reset();
}

}  // namespace

void checkStoredForm(const MakeModel& makeModel) {
  LatticeScene scene;
  twoBoxesApart(0.5f)(scene);
  host::Object object = scene.engine.adopt(makeModel(scene).give());
  ASSERT_TRUE(object);
  EXPECT_EQ(storedBytes(scene, createInnerObject(scene.ctx, object.as<HypothesisModel>(), nullptr)),
            scene.engine.save(object));
  useModel(scene, object);
  sweepStoredForm(scene.engine, object, [&](host::Object& loaded) { useModel(scene, loaded); });
}

StoredBytes& addSceneClasses(StoredBytes& bytes) {
  TestEngine engine;
  CompactModel512 classes;
  EXPECT_TRUE(buildSceneClasses(engine.ctx, classes));
  bytes.add(u8(classes.groupValues.count())).align(4).addAll(classes.groupValues).addAll(classes.labelGroup);
  bytes.add(classes.shapeCount).align(4).addAll(classes.shapeCodes);
  bytes.addAll(classes.labelPrimaryShape).addAll(classes.labelSecondaryShape);
  // Band and reliability alternate shape by shape, unlike the arrays before them.
  for (i32 shape = 0; shape < classes.shapeCount; shape++)
    bytes.add(classes.shapeBands[shape], classes.sizeReliable[shape]);
  for (const Array<i8>& slots : classes.labelSlots) bytes.addAll(slots);
  return bytes;
}

void checkLoadsAs(const StoredBytes& written, const MakeModel& makeExpected) {
  LatticeScene scene;
  Context& ctx = scene.ctx;
  const std::vector<u8> expected = storedBytes(scene, makeExpected(scene)), bytes = written.bytes();
  struct {
    u16 tag, version;
    u32 size, typeId, zero;
  } header;
  const Owned<StreamReader> reader(ctx, statics<StreamReader>(ctx).openMemory(ctx, bytes.data(), bytes.size()));
  ASSERT_TRUE(reader->stream->transfer(ctx, &header, sizeof header, 1));
  SCOPED_TRACE(header.version);

  Owned<HypothesisModel> model = newObject<HypothesisModel>(ctx, header.typeId);
  // The source has to be set before the body is read, because a body without a label count of its
  // own depends on it. That is why the header is read by hand instead of calling load.
  model->setLabelSource(ctx, scene.alphabet.as<HostAlphabet>());
  ASSERT_TRUE(FormReader(ctx, reader.get(), header.version).body(*model, header.version));
  EXPECT_EQ(reader->stream->bytesLeft(ctx), 0u);
  EXPECT_EQ(storedBytes(scene, std::move(model)), expected);
}

}  // namespace tavorine
