// How the position lattice is built, and the object itself.
#include <ctime>
#include <iterator>
#include <sstream>

#include "core/object/making.h"
#include "hypothesis_models/stroke_geometry_model.h"
#include "stroke_scene.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Paths = std::multiset<std::string>;

// Collects each step as {from position, from, to position, to}, once through the successor lists
// and once through the predecessor lists. Multisets are used so that a step listed twice on one
// side shows up too.
void expectListsMirrorEachOther(StrokeScene& scene) {
  Context& ctx = scene.ctx;
  HypothesisLattice& lattice = *scene.lattice;
  std::multiset<std::array<i32, 4>> forward, backward;
  const auto addSuccessors = [&](i32 position, u16 from) {
    // Near the end of the ink a span can reach past the last position. successorCount must give 0
    // there, or forward would hold steps that backward cannot have.
    for (u8 span = 0; span < lattice.spanClassesAt(ctx, -1); span++) {
      for (u16 i = 0; i < lattice.successorCount(ctx, position, from, span); i++) {
        forward.insert({position, from, position + 1 + span, lattice.successorAt(ctx, position, from, span, i)});
      }
    }
  };
  addSuccessors(StartPosition, StartHypothesis);
  for (i32 position = 0; position < scene.positionCount(); position++) {
    for (u16 to = 0; to < lattice.hypothesisCount(ctx, position); to++) {
      addSuccessors(position, to);
      // Span 0 is one stroke, so a hypothesis at position 3 with span 1 covers 2 and 3 and follows
      // position 1. One that begins the ink gives -1, which has to equal StartPosition.
      const i32 before = position - 1 - lattice.spanOf(ctx, position, to);
      for (u16 i = 0; i < lattice.predecessorCount(ctx, position, to); i++) {
        backward.insert({before, lattice.predecessorAt(ctx, position, to, i), position, to});
      }
    }
  }
  EXPECT_EQ(forward, backward);
}

std::string sortedStrokes(std::string path) {
  std::erase_if(path, [](char c) { return c == ' ' || c == '*'; });
  std::ranges::sort(path);
  return path;
}

ScriptedStroke dotAt(f32 x) {
  return boxStroke(x, -30, x + 1, -29);
}

// The dots are added after the letters, as if written last, so the first dot has the stroke number
// letterCount: 3 behind three letters.
void writeWithDots(StrokeScene& scene, u32 letterCount, const std::vector<f32>& dots, u8 reach) {
  std::vector<ScriptedStroke> strokes = StrokeScene::letters(letterCount);
  for (f32 x : dots) strokes.push_back(dotAt(x));
  scene.addLine(strokes);
  scene.latticeParameters.reorderDelayed = 1;
  scene.latticeParameters.delayedReach = reach;
}

TEST(LatticeBuilding, PathsAreTheCompositionsOfTheNodes) {
  // Each entry from the fourth on is the sum of the three before it, as the last node takes 1, 2
  // or 3 strokes. Nine classes do not limit 8 strokes, which leaves 2^(count - 1) ways: for 4
  // strokes the three settings give 1, 7 and 8 paths.
  const size_t withSpansUpTo3[] = {1, 2, 4, 7, 13, 24, 44, 81};
  for (u32 count = 1; count <= 8; count++) {
    for (const u8 spanClasses : {1, 3, 9}) {
      StrokeScene scene;
      scene.addLine(StrokeScene::letters(count));
      scene.latticeParameters.spanClasses = spanClasses;
      ASSERT_TRUE(scene.build());
      const Paths paths = scene.paths();
      EXPECT_EQ(paths.size(), spanClasses == 1 ? 1 : spanClasses == 3 ? withSpansUpTo3[count - 1] : 1u << (count - 1));
      EXPECT_EQ(std::set(paths.begin(), paths.end()).size(), paths.size());
      for (std::string path : paths) {
        std::erase(path, ' ');
        EXPECT_EQ(path, std::string("01234567", count));
      }
      expectListsMirrorEachOther(scene);
    }
  }
}

TEST(LatticeBuilding, MergedHypotheses) {
  StrokeScene scene;
  scene.addLine(StrokeScene::letters(3));
  scene.addLine(StrokeScene::letters(1));
  ASSERT_TRUE(scene.build());
  Context& ctx = scene.ctx;
  HypothesisLattice& lattice = *scene.lattice;
  // Span 1 at position 2 covers strokes 1 and 2. The keys hold the stroke above the low five bits,
  // so they are 32 for the start and 2 * 32 + 3 = 67 for the end.
  const u16 both = scene.hypothesisOfSpan(2, 1);
  EXPECT_EQ(lattice.startKeyOf(ctx, 2, both), 1 << 5);
  EXPECT_EQ(lattice.endKeyOf(ctx, 2, both), 2 << 5 | 3);
  EXPECT_EQ(lattice.positionOfKey(ctx, 2 << 5 | 3), 2);
  EXPECT_EQ(lattice.positionOfKey(ctx, 0x7fffffe0), -1);
  u8 noBox;
  Box box;
  lattice.nodeBox(ctx, lattice.nodeOf(ctx, 2, both), &noBox, &box);
  EXPECT_EQ(box, (Box{100, 0, 280, 100}));
  // Position 2 can end nodes of one, two or three strokes. Position 3 begins the second line, and
  // without mergeAcrossGroups no node reaches back over that border.
  EXPECT_EQ(lattice.spanLimitAt(ctx, 2), 3);
  EXPECT_EQ(lattice.spanLimitAt(ctx, 3), 1);
  EXPECT_EQ(lattice.spanClassesAt(ctx, 1), 2);

  // The reference named lattice is dead from here on, so the lines below go through scene.lattice.
  scene.lattice.reset();
  scene.latticeParameters.mergeAcrossGroups = 1;
  scene.type(SmallA);
  ASSERT_TRUE(scene.build());
  const u32 across = scene.lattice->nodeOf(ctx, 3, scene.hypothesisOfSpan(3, 2));
  EXPECT_EQ(scene.lattice->nodeGroup(ctx, across), 0);
  EXPECT_EQ(scene.lattice->nodeSecondGroup(ctx, across), 1);
  EXPECT_EQ(scene.lattice->hypothesisCount(ctx, 4), 1);
}

TEST(LatticeBuilding, ADotIsMovedBackToItsLetter) {
  // The letters span 0 to 80, 100 to 180 and 200 to 280, and a dot is 1 wide. The dot at 39.5 is
  // placed by 39.5 + 0.6 = 40.1, just past the middle at 40. Those at 250 and 230 begin 30 and 50
  // before the last letter's end. A star marks two strokes that changed places: stroke 3 belongs
  // between 0 and 1, and is also tried on the far side of each.
  const struct {
    const char* name;
    std::vector<f32> dots;
    u8 reach;
    f32 bias;
    Paths paths;
  } cases[] = {
      {"after the letter", {60}, 0, 0, {"0 3 1 2"}},
      {"before it, when it lies nearer there", {30}, 0, 0, {"3 0 1 2"}},
      {"its centre is 0.6 of the way along, here just past the letter's middle", {39.5f}, 0, 0, {"0 3 1 2"}},
      {"before it, when the bias says so", {60}, 0, 0.3f, {"3 0 1 2"}},
      {"within the tolerance it is not delayed", {250}, 1, 0, {"0 1 2 3"}},
      {"beyond it it is", {230}, 0, 0, {"0 1 3 2"}},
      {"two in one gap go by their centres", {95, 85}, 0, 0, {"0 4 3 1 2"}},
      {"tried on both sides too", {60}, 1, 0, {"0 3 1 2", "0 1* 3* 2", "3* 0* 1 2"}},
  };
  for (const auto& one : cases) {
    StrokeScene scene;
    writeWithDots(scene, 3, one.dots, one.reach);
    scene.latticeParameters.delayedBias = one.bias;
    ASSERT_TRUE(scene.build());
    // The argument 1 leaves out nodes of several strokes, which would otherwise add paths of their
    // own.
    EXPECT_EQ(scene.paths(1), one.paths) << one.name;
  }
}

TEST(LatticeBuilding, DelayedStrokesInOtherCircumstances) {
  // The change is made between writing and building, so it can alter ink and parameters. Without
  // one, this scene gives the three paths of the last case above.
  const auto pathsWhen = [](const std::function<void(StrokeScene&)>& change) {
    StrokeScene scene;
    writeWithDots(scene, 3, {60}, 1);
    change(scene);
    // An ASSERT would return without a value, which a lambda with a result does not allow.
    EXPECT_TRUE(scene.build());
    return scene.paths(1);
  };
  EXPECT_EQ(pathsWhen([](StrokeScene& scene) { scene.noDelayedReach = 1; }), Paths{"0 3 1 2"});
  EXPECT_EQ(pathsWhen([](StrokeScene& scene) { scene.latticeParameters.reorderDelayed = 0; }), Paths{"0 1 2 3"});
  EXPECT_EQ(pathsWhen([](StrokeScene& scene) {
              scene.ink->segments[0].lineIndex = -1;
              scene.latticeParameters.spanClasses = 1;
            }),
            Paths{"0 1 2 3"});
  const Paths mirrored = pathsWhen([](StrokeScene& scene) {
    for (Point<f32>& point : scene.ink->ink.points) point.x = -point.x;
    scene.ink->strokeFlags = {1, 1, 1, 1};
  });
  EXPECT_EQ(mirrored, pathsWhen([](StrokeScene&) {}));
}

TEST(LatticeBuilding, ALetterAndItsDotAreOneNodeInEitherOrder) {
  StrokeScene scene;
  writeWithDots(scene, 3, {60}, 1);
  scene.latticeParameters.spanClasses = 2;
  ASSERT_TRUE(scene.build());
  // The orders 0 3 1 2, 0 1 3 2 and 3 0 1 2 have the neighbours 03, 13, 12, then 01, 13, 23, then
  // 03, 01, 12. A pair counts once in either order, which makes five beside the four single
  // strokes.
  EXPECT_EQ(scene.lattice->nodeCount(scene.ctx), 4u + 5);  // 01, 03, 13, 12, 23
  const Paths paths = scene.paths();
  EXPECT_EQ(paths.count("03 1 2"), 1u);  // the second order leads to nothing new
  EXPECT_EQ(paths.count("03 12"), 1u);
  EXPECT_EQ(paths.count("01* 23*"), 1u);
}

TEST(LatticeBuilding, SeparatorsStayWithTheFirstPosition) {
  StrokeScene scene;
  scene.ink->addBreak(SegmentKind::SoftBreak);
  // This dot lies before the first letter's middle and takes position 0 from it. The mark of the
  // break must stay there and not follow stroke 0 to position 1.
  writeWithDots(scene, 2, {0}, 0);
  ASSERT_TRUE(scene.build());
  EXPECT_EQ(scene.paths(1), Paths{"2 0 1"});
  EXPECT_TRUE(scene.lattice->separatorMarkAt(scene.ctx, 0));
  EXPECT_FALSE(scene.lattice->separatorMarkAt(scene.ctx, 1));
}

TEST(LatticeBuilding, PiecesOfAStrokeAreNotDelayedAndJoinAgain) {
  StrokeScene scene;
  scene.model = scene.makeModel<StrokeGeometryModel>({.cuts = {0.4f, 1, 0.07f}, .wideCostLimit = CostImpossible});
  // The second stroke begins far behind the first one's end, but gets beyond it.
  scene.addLine({boxStroke(0, 0, 300, 100), {{0, 0}, {50, 100}, {100, 0}, {320, 100}}});
  scene.latticeParameters.reorderDelayed = 1;
  ASSERT_TRUE(scene.build());
  // The second stroke turns at its points 1 and 2, which cuts it into three pieces. None of them
  // is moved, though reordering is on.
  EXPECT_EQ(scene.paths(1), Paths{"0 1 1 1"});
  // Span 1 joins the last two pieces to one run from point 1 to the end of the four points. Span 2
  // holds all three, and so starts where the stroke does.
  EXPECT_EQ(scene.piecesOf(3, scene.hypothesisOfSpan(3, 1)), (std::vector<Piece>{{1, 1, 4}}));
  EXPECT_TRUE(scene.lattice->startsAtStrokeStart(scene.ctx, 3, scene.hypothesisOfSpan(3, 2)));
  EXPECT_FALSE(scene.lattice->startsAtStrokeStart(scene.ctx, 3, 0));
}

TEST(LatticeBuilding, AVeryLongScribbleIsBuiltSoon) {
  StrokeScene scene;
  scene.model = scene.makeModel<StrokeGeometryModel>({.cuts = {0.4f, 1, 0.07f}, .wideCostLimit = CostImpossible});
  constexpr u32 count = 20000;
  ScriptedStroke scribble;
  for (u32 i = 0; i <= count; i++) scribble.push_back({f32(20 * i), i % 2 ? 100.0f : 0.0f});
  scene.addLine({scribble});
  scene.latticeParameters.spanClasses = 9;
  // Processor time is measured, not time on the wall. The division drops fractions, so the test
  // fails from 10 full seconds on.
  const std::clock_t start = std::clock();
  ASSERT_TRUE(scene.build());
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 10) << "each node was compared with each";
  // Each position ends 9 nodes except the first eight, which lack 8 + 7 + ... + 1 = 36 together.
  EXPECT_EQ(scene.lattice->nodeCount(scene.ctx), 9 * count - 36);
}

// Pruning must take away exactly the paths through a hypothesis with a wide gap.
TEST(LatticeBuilding, RandomDotsAndPruning) {
  for (u32 seed = 0; seed < 60; seed++) {
    SCOPED_TRACE(seed);
    // The standard fixes the output of mt19937, so a failing seed gives the same dots again
    // anywhere.
    std::mt19937 random(seed);
    std::vector<f32> dots(1 + seed % 2);
    for (f32& x : dots) x = f32(random() % 440);
    StrokeScene whole, pruned(0.5f);
    for (StrokeScene* scene : {&whole, &pruned}) {
      writeWithDots(*scene, 5, dots, u8(seed % 3));
      ASSERT_TRUE(scene->build());
      expectListsMirrorEachOther(*scene);
    }
    // Starts with the strokes of each node in the whole lattice and loses those found in the
    // pruned one, so what is left was pruned. Hypothesis numbers would not do, as they can shift
    // when one is taken out.
    std::set<std::string> dropped;
    for (i32 position = 0; position < whole.positionCount(); position++) {
      for (u16 i = 0; i < whole.lattice->hypothesisCount(whole.ctx, position); i++) {
        dropped.insert(whole.strokesOf(position, i));
      }
    }
    for (i32 position = 0; position < pruned.positionCount(); position++) {
      for (u16 i = 0; i < pruned.lattice->hypothesisCount(pruned.ctx, position); i++) {
        EXPECT_FALSE(pruned.model->exceedsCostLimit(pruned.ctx, position, i));
        dropped.erase(pruned.strokesOf(position, i));
      }
    }
    Paths expected;
    for (const std::string& path : whole.paths()) {
      EXPECT_EQ(sortedStrokes(path), std::string("0123456", 5 + dots.size())) << path;
      std::istringstream words(path);
      // A word loses its star before the lookup, since dropped is keyed by strokes alone. Without
      // a star, find gives npos and substr takes the whole word.
      if (std::none_of(std::istream_iterator<std::string>(words), {},
                       [&](const std::string& word) { return dropped.contains(word.substr(0, word.find('*'))); })) {
        expected.insert(path);
      }
    }
    EXPECT_EQ(pruned.paths(), expected);
  }
}

TEST(LatticeBuilding, ItemsAndSeparatorNodes) {
  StrokeScene scene;
  Context& ctx = scene.ctx;
  scene.ink->spaceItem = scene.ink->addList(ctx, {{SmallA, 1}, {TallB, 1}});
  scene.type(TypedSpace);  // before the first node
  scene.type(SmallA, 1, {1, 2, 11, 22});
  scene.ink->itemFlags.back() = 1;
  scene.type(TypedLineBreak);  // has no item
  scene.addLine(StrokeScene::letters(2), InkGroupClass::Character).kindAndFlags = InkSegment::Retraced;
  scene.ink->segments.back().confidence = 2048;
  scene.ink->addBreak(SegmentKind::GroupSeparator);
  scene.ink->addItem(ctx, {{TypedSpace, 0.5f}, {Hyphen, 0.5f}});
  ASSERT_TRUE(scene.build());
  HypothesisLattice& lattice = *scene.lattice;

  std::vector<std::array<u32, 4>> nodes;
  for (u32 node = 0; node < lattice.nodeCount(ctx); node++) {
    u8 noBox;
    Box box;
    lattice.nodeBox(ctx, node, &noBox, &box);
    const bool isInk = lattice.nodeKind(ctx, node) == NodeKind::Ink;
    nodes.push_back({lattice.nodeGroup(ctx, node), isInk ? 99 : lattice.nodeItem(ctx, node),
                     lattice.nodeFlags(ctx, node), noBox ? 0 : u32(box.maxX)});
  }
  // Groups 0 and 2, the first space and the line break, give no node. The two letters of group 3
  // make a single one, up to x = 180, with 99 in place of an item.
  EXPECT_EQ(nodes, (std::vector<std::array<u32, 4>>{{1, 2, 1, 11}, {3, 99, 0, 180}, {4, 0, 0, 0}, {5, 4, 0, 0}}));

  InkMark mark;
  f32 weight;
  EXPECT_TRUE(lattice.groupLabelKind(ctx, 1, 0, &mark, &weight));
  EXPECT_EQ(std::pair(mark, weight), std::pair(InkMark::Retraced, 0.25f));
  EXPECT_FALSE(lattice.groupLabelKind(ctx, 0, 0, &mark, &weight));
}

TEST(PositionLattice, RefusesWhatItCannotWorkWith) {
  StrokeScene scene;
  ASSERT_TRUE(scene.build());  // no ink is fine
  EXPECT_EQ(scene.lattice->successorCount(scene.ctx, StartPosition, 7, 0), 0);
  EXPECT_FALSE(
      scene.lattice->attach(scene.ctx, {.inkProcessor = scene.alphabet.get(), .hypothesisModel = scene.model.get()}));
  EXPECT_FALSE(scene.lattice->attach(scene.ctx, {.inkProcessor = scene.ink.get()}));
  EXPECT_FALSE(scene.run());

  scene.addLine(StrokeScene::letters(2));
  // Created without parameters, the lattice can be attached but not run.
  scene.lattice = create<PositionLattice>(scene.ctx);
  EXPECT_TRUE(scene.attach());
  EXPECT_FALSE(scene.run());
}

TEST(PositionLattice, StoredFormOfEveryVersion) {
  StrokeScene scene;
  writeWithDots(scene, 3, {60}, 1);
  const auto stored = [&](const LatticeParameters& parameters) {
    host::Object lattice = scene.engine.create(TypeId::PositionLattice, &parameters, sizeof parameters);
    return scene.engine.save(lattice);
  };
  for (const u16 version : {258, 259, 263, 264, 265}) {
    // 0.3 is the tolerance expected from forms before version 264, which do not store one.
    LatticeParameters p{.spanClasses = 3, .directSeparatorCosts = 1, .delayedTolerance = 0.3f};
    p.stepCosts[1][2] = 5;
    p.markStepCosts[3][4] = 6;
    StoredBytes bytes(TypeId::PositionLattice, version);
    bytes.add(u8(3), u8(1)).addAll(p.stepCosts).addAll(p.markStepCosts);
    // Each assignment sets the expected value and writes it at once, so p gets a new value only
    // where that version stores the field.
    if (version >= 259) bytes.add(p.reorderDelayed = 1).add(p.delayedReach = 2);
    if (version >= 264) bytes.add(p.delayedTolerance = 0.5f).add(p.delayedBias = 0.25f);
    if (version >= 265) bytes.add(p.mergeAcrossGroups = 4);
    host::Object loaded = scene.engine.load(bytes.bytes());
    EXPECT_EQ(scene.engine.save(loaded), stored(p)) << version;
    if (version < 265) continue;

    const auto use = [&](host::Object& pattern) {
      scene.lattice = createInnerObject(scene.ctx, pattern.as<HypothesisLattice>(), nullptr);
      scene.model = scene.makeModel<HypothesisModel684>({});
      // The build may fail here without failing the test; only a lattice that was built must have
      // matching lists.
      if (scene.build()) expectListsMirrorEachOther(scene);
      scene.lattice.reset();
      scene.model.reset();
    };
    sweepStoredForm(scene.engine, loaded, use);
  }
}

TEST(PositionLattice, DumpMarksTheAlternatives) {
  StrokeScene scene;
  writeWithDots(scene, 3, {60}, 1);
  scene.latticeParameters.spanClasses = 1;
  ASSERT_TRUE(scene.build());
  char text[200] = {};
  std::FILE* stream = fmemopen(text, sizeof text, "w");
  // The alternatives are 3* at position 0, and 1* and 0* at position 1, where h_1_1 is the plain
  // stroke 3 and gets no mark. Position 2 lies outside the range 0 to 1.
  EXPECT_TRUE(static_cast<PositionLattice*>(scene.lattice.get())->dumpLatticeDot(stream, 0, 1));
  // Closing flushes the text into the array, so it must come before the comparison.
  std::fclose(stream);
  EXPECT_STREQ(text, "  h_0_1 [shape=doublecircle];\n  h_1_0 [shape=doublecircle];\n  h_1_2 [shape=doublecircle];\n");
}

}  // namespace
}  // namespace tavorine
