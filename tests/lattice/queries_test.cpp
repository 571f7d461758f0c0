// What a built lattice says about steps, separators and the ink between vertices.
#include "families/recognition_pipeline.h"
#include "hypothesis_models/stroke_geometry_model.h"
#include "stroke_scene.h"

namespace tavorine {
namespace {

using enum InkGroupClass;
using Write = std::function<void(StrokeScene&)>;

// The lambda copies its arguments because it runs later, when build hands it a scene.
Write inkOf(InkGroupClass code, u32 letters = 1) {
  return [=](StrokeScene& scene) { scene.addLine(StrokeScene::letters(letters), code); };
}
// The probability is passed on as it is, so cases can go out of range: a space of 3 has to answer
// like a sure one, and one of -3 has to rule the space out and leave the join free.
Write typed(Label label, f32 probability = 1) {
  return [=](StrokeScene& scene) { scene.type(label, probability); };
}
// Although box is a reference, [=] copies the Box itself, so a temporary argument may be gone by
// the time the writer runs. The cases use line -1 for an item whose line is not known.
Write boxed(const Box& box = {0, 0, 9, 9}, i32 line = -1) {
  return [=](StrokeScene& scene) { scene.type(SmallA, 1, box, line); };
}
Write breakOf(SegmentKind kind) {
  return [=](StrokeScene& scene) { scene.ink->addBreak(kind); };
}
// A writer keeps nothing of the scene it wrote to, so these two can be shared by all cases and
// stand more than once in one list.
const Write letter = typed(SmallA), softBreak = breakOf(SegmentKind::SoftBreak);
// A setting may stand in an input list like a piece of ink. With this one the step cost of 30000
// between two boxes comes out as 8192, and a refused join, as between two groups, becomes one for
// 8192.
const Write capped = [](StrokeScene& scene) { scene.latticeParameters.directSeparatorCosts = 0; };

// Writers run in list order, which fixes the order of the input. Those that reach into the ink by
// index, such as leftward and vertical below, therefore come after the items they change. The
// lattice is built last and so sees all settings, wherever they stood in the list.
bool build(StrokeScene& scene, const std::vector<Write>& input) {
  for (const Write& write : input) write(scene);
  return scene.build();
}

// ---- pre-checks ----

TEST(StepPrechecks, AllKindsOverAllInputs) {
  // For join, line break, space, no-break space and gap: "no", "open", "item" (open), or the cost of a yes; then "j"
  // for a word that goes on across a line, "o" for words that part without a space.
  const struct {
    const char* name;
    std::vector<Write> input;
    const char* answers;
    // Row 1 and column 2 point at the cells filled with 30000 and 20000 below. A case with its own
    // step replaces this one as a whole: {.row = 3} takes its column from SceneStep, not the 2
    // from here, and so meets the cell [3][0].
    SceneStep step = {.row = 1, .column = 2};
  } cases[] = {
      {"free ink", {inkOf(None, 2)}, "open open open open open"},
      {"a line", {inkOf(Line, 2)}, "open no open open open"},
      {"a word", {inkOf(Word, 2)}, "open no no no open"},
      {"two groups", {inkOf(Word), inkOf(Character)}, "no open 0 0 no"},
      {"two groups, capped", {inkOf(Word), inkOf(Word), capped}, "8192 open 0 0 no"},
      {"two boxes of ink", {inkOf(Character), inkOf(Character)}, "0 no 30000 30000 no"},
      {"capped", {inkOf(Character), inkOf(Character), capped}, "0 no 8192 8192 no"},
      {"a forbidding cell", {letter, letter}, "0 0 no no no", {.row = 2, .column = 1}},
      {"a cell just below that", {letter, letter}, "0 0 67108863 67108863 no", {.row = 3}},
      {"a category without a cell", {letter, letter, capped}, "0 0 no no no", {.column = 6}},
      {"without case", {letter, letter, capped}, "0 0 0o 0 no", {.previousLabel = DigitOne, .label = Hyphen}},
      {"items in boxes", {boxed(), boxed()}, "item item item+40960 item+40960 no"},
      {"on two lines", {boxed(), boxed({0, 0, 9, 9}, 0)}, "0 0 70960 70960 no"},
      {"ink and an item on its line", {inkOf(Line), boxed({0, 0, 9, 9}, 0)}, "item item item item no"},
      {"on another", {inkOf(Line), boxed()}, "0 0 30000 30000 no"},
      {"a line break", {letter, breakOf(SegmentKind::Break), letter}, "no 0 0 0 no"},
      {"capped", {letter, typed(TypedLineBreak), letter, capped}, "no 0 0 0 no", {.label = DigitOne}},
      {"without case",
       {letter, typed(TypedLineBreak), letter, capped},
       "8192j 0 0 0 no",
       {.previousLabel = Hyphen, .label = DigitOne}},
      {"a sure space", {letter, breakOf(SegmentKind::GroupSeparator), letter}, "no no 0 0 no"},
      {"capped", {letter, typed(TypedSpace), letter, capped}, "8192 no 0 0 no"},
      {"a space of 0.25", {letter, typed(TypedSpace, 0.25f), letter}, "2357 no 11357 11357 no"},
      {"one below 0", {letter, typed(TypedSpace, -3), letter}, "0 no no no no"},
      {"one above 1", {letter, typed(TypedSpace, 3), letter}, "no no 0 0 no"},
      {"a no-break space", {letter, typed(TypedNoBreakSpace, 0.25f), letter}, "2357 no no 11357 no"},
      {"a sure one, which cannot be joined", {letter, typed(TypedNoBreakSpace), letter}, "no no 40960 0 no"},
      {"capped", {letter, typed(TypedNoBreakSpace), letter, capped}, "8192 no no 0 no"},
      {"a soft break", {letter, softBreak, letter, capped}, "0 0 20000 20000 no"},
      {"in a pattern", {letter, typed(TypedSpace), letter}, "0 0 0 0 no", {.groupKind = SearchGroupKind::Pattern}},
      {"the start counts as the first node", {inkOf(Line), inkOf(Line)}, "open no open open open", {.position = 0}},
  };
  // The expected costs follow from the probabilities at 8192 per natural logarithm. Joining across
  // a space of 0.25 costs -ln(0.75) * 8192 = 2357, and taking the space costs -ln(0.25) * 8192 =
  // 11357. Costs also add up: 70960 for two boxes on different lines is the cell's 30000 plus
  // 40960.
  for (const auto& one : cases) {
    StrokeScene scene;
    LatticeParameters& p = scene.latticeParameters;
    // The costs go in before build, and each case has a scene of its own, so no setting of one
    // case reaches the next.
    p.stepCosts[1][2] = 30000;
    p.stepCosts[2][1] = CostImpossible;
    // This is the largest cost that still counts as possible. The check has to accept it as
    // 67108863, while the cell above, one higher, has to refuse.
    p.stepCosts[3][0] = CostImpossible - 1;
    // A soft break between the letters has to take its cost from this table, 20000 and not 30000.
    p.markStepCosts[1][2] = 20000;
    ASSERT_TRUE(build(scene, one.input));
    std::string answers;
    // The words in answers stand in the numeric order of StepKind, so renumbering that enum would
    // shift them all.
    for (u32 kind = 0; kind < 5; kind++) {
      Cost cost;
      // The step is made anew for each kind, because the check leaves its findings in
      // lineBreakJoined and labelsOutside, which are read below.
      PathStep step = one.step.in(scene, cost);
      step.kind = StepKind(kind);
      const i8 answer = scene.lattice->precheckStep(scene.ctx, step);
      // Refusal and an impossible cost have to go together: a refusal must set the cost too, and
      // an answer that lets the step through must not carry it.
      EXPECT_EQ(answer == PrecheckRefused, cost == CostImpossible) << one.name;
      answers += ' ';
      answers += answer == PrecheckRefused    ? "no"
                 : answer == PrecheckAccepted ? std::to_string(cost)
                 : answer == PrecheckOpen     ? "open"
                                              : "item";
      // An open answer can already carry a cost, which is shown after a plus: "item+40960" is a
      // step still to be judged that has 40960 charged to it.
      if (answer != PrecheckRefused && answer != PrecheckAccepted && cost != 0)
        answers.append("+").append(std::to_string(cost));
      // The flags serve as repeat counts, so 0 adds nothing and 1 adds the letter once.
      answers += std::string(step.lineBreakJoined, 'j') + std::string(step.labelsOutside, 'o');
    }
    EXPECT_EQ(answers.substr(1), one.answers) << one.name;
  }
}

TEST(StepPrechecks, PatternsGoOnAcrossLinesWhenTheSettingSaysSo) {
  StrokeScene scene;
  ASSERT_TRUE(build(scene, {letter, typed(TypedLineBreak), letter}));
  // Only its setting is read.
  alignas(RecognitionPipeline) u8 pipeline[sizeof(RecognitionPipeline)] = {};
  CharacterRecognizer recognizer{.pipeline = reinterpret_cast<RecognitionPipeline*>(pipeline)};
  // The step has to be accepted under both settings, so the setting shows in lineBreakJoined
  // alone.
  for (const u8 setting : {0, 1}) {
    recognizer.pipeline->option67 = setting;
    Cost cost;
    PathStep step = SceneStep{.groupKind = SearchGroupKind::Pattern}.in(scene, cost);
    step.recognizer = &recognizer;
    EXPECT_EQ(scene.lattice->precheckStep0(scene.ctx, step), PrecheckAccepted);
    EXPECT_EQ(step.lineBreakJoined, setting);
  }
}

// ---- separators ----

TEST(SeparatorLabels, GivenAndFound) {
  const Write asSpaces = [](StrokeScene& scene) { scene.separatorMode = 0; };
  const Write leftward = [](StrokeScene& scene) { scene.ink->itemFlags[0] = 1; };
  const Write vertical = [](StrokeScene& scene) { scene.ink->segments[1].horizontal = 0; };
  const Write space = typed(TypedSpace), lineBreak = typed(TypedLineBreak), first = boxed({100, 100, 200, 200});
  // Two strokes of one group, each 50 wide and 100 high, gap apart. A gap of 200 is thus 2 heights
  // and one of 350 is 3.5. With -200 the second stroke runs from -150 to -100, wholly to the left
  // of the first.
  const auto apart = [](f32 gap, InkGroupClass code = Line, i32 line = 0) -> Write {
    return [=](StrokeScene& scene) {
      scene.addLine({boxStroke(0, 0, 50, 100), boxStroke(50 + gap, 0, 100 + gap, 100)}, code).lineIndex = line;
    };
  };
  // For the three kinds of marker; "_" is a space, "~" a no-break space, "/" a line break.
  const struct {
    const char* name;
    std::vector<Write> input;
    // Three lists parted by bars, for no-break space, space and word break in turn. An empty list
    // means that no separator is offered.
    const char* written;
    Label previousLabel = SmallA, label = SmallA;
  } cases[] = {
      {"nothing given", {letter, letter}, "~|_|"},
      {"given ones come backwards", {letter, space, typed(TypedNoBreakSpace), letter}, "~_|~_|~_"},
      {"for what the alphabet lacks", {letter, typed(LabelNone), letter}, "_|_|_"},
      {"for what has no chance", {letter, typed(SmallA, 0), letter}, "_|_|_"},
      {"only four fit", {letter, space, space, space, space, space, space, letter}, "____|____|____"},
      {"line breaks push out the rest", {letter, space, lineBreak, softBreak, letter}, "//|//|/"},
      {"so does a soft one", {letter, space, softBreak, letter}, "/|/|_"},
      {"all as spaces", {letter, space, lineBreak, softBreak, letter, asSpaces}, "___|___|__"},
      {"a box to the right", {first, boxed({200, 900, 300, 999})}, "~|_|"},
      {"wholly to the left", {first, boxed({0, 100, 99, 200})}, "~|/|/"},
      {"not when breaks are spaces", {first, boxed({0, 100, 99, 200}), asSpaces}, "~|_|"},
      {"nor on a known line", {first, boxed({0, 100, 99, 200}, 0)}, "~|_|"},
      {"more than a fifth of the lower one below", {first, boxed({150, 211, 250, 261})}, "~|/|/"},
      {"less", {first, boxed({150, 209, 250, 259})}, "~|_|"},
      {"leftward, to the left", {first, boxed({0, 100, 99, 200}), leftward}, "~|_|"},
      {"leftward, to the right", {first, boxed({201, 100, 300, 200}), leftward}, "~|/|/"},
      {"downward, above", {first, boxed({100, 0, 200, 99}), vertical}, "~|/|/"},
      {"downward, in the next column", {first, boxed({39, 150, 89, 250}), vertical}, "~|/|/"},
      {"downward, in the column before", {first, boxed({300, 150, 400, 250}), vertical}, "~|_|"},
      {"free ink without lines", {apart(-200, None, -1)}, "~|/|/"},
      {"ink that was given as a line", {apart(-200, Line, -1)}, "~|_|"},
      {"a hyphen joins up to 2 heights", {apart(200)}, "~||", SmallA, Hyphen},
      {"one without a shape too", {apart(200)}, "~||", SmallA, LowLine},
      {"not further", {apart(201)}, "~|_|", Hyphen, SmallA},
      {"but a digit up to 3.5", {apart(350)}, "~||", Hyphen, DigitOne},
      {"not further", {apart(351)}, "~|_|", DigitOne, Hyphen},
      {"nor across groups", {inkOf(Line), inkOf(Line)}, "~|_|", Hyphen, Hyphen},
  };
  // The limit of a fifth is met from both sides. The first box ends at 200 and the lower ones are
  // 50 high, so the limit is 10: a top at 211 leaves 11 and breaks the line, one at 209 leaves 9
  // and does not. In vertical writing the box from 39 to 89 is 50 wide and lies 11 to the left of
  // 100, which makes it the next column.
  for (const auto& one : cases) {
    StrokeScene scene;
    ASSERT_TRUE(build(scene, one.input));
    std::string written;
    for (const MarkerKind kind : {MarkerKind::NoBreakSpace, MarkerKind::Space, MarkerKind::WordBreak}) {
      Label labels[4];
      written += "|";
      // The labels fill the array from its end, and the result is the index of the first one. A
      // result of 4 means none, so the loop is skipped. This is also why given separators come out
      // in reverse order.
      for (i32 i = scene.lattice->separatorLabelsBefore(scene.ctx, labels, 4, 0, 0, one.previousLabel, 1, 0, one.label,
                                                        kind);
           i < 4; i++) {
        written += labels[i] == LabelSpace          ? "_"
                   : labels[i] == LabelLineBreak    ? "/"
                   : labels[i] == LabelNoBreakSpace ? "~"
                                                    : "?";
      }
    }
    EXPECT_EQ(written.substr(1), one.written) << one.name;
  }
}

// ---- paths ----

/// Ranges as "input.point-input.point".
std::string rangesOf(const std::function<void(CallerItemBuffer*)>& ask) {
  // The query is asked twice: a buffer without room yields the count, then one of that size takes
  // the ranges.
  CallerItemBuffer counted{nullptr, 0};
  ask(&counted);
  std::vector<ResultItem> items(counted.count);
  CallerItemBuffer buffer{items.data(), counted.count};
  ask(&buffer);
  // The second call must report as many ranges as the first, or the buffer was made to the wrong
  // size.
  EXPECT_EQ(buffer.count, counted.count);
  const auto text = [](SourcePosition at) { return std::to_string(at.input) + "." + std::to_string(at.point); };
  std::string ranges;
  for (const ResultItem& item : items) {
    ranges.append(ranges.empty() ? "" : " ").append(text(item.start)).append("-").append(text(item.end));
  }
  return ranges;
}

TEST(PathQueries, InkBetweenVertices) {
  StrokeScene scene;
  Context& ctx = scene.ctx;
  scene.model = scene.makeModel<StrokeGeometryModel>({.cuts = {0.4f, 1, 0.07f}, .wideCostLimit = CostImpossible});
  // With delayed strokes reordered, the dot, written last, may also be read right after the v.
  scene.latticeParameters.reorderDelayed = scene.latticeParameters.delayedReach = 1;
  // Positions: the halves of a v, then a letter and the v's dot in either order, a letter, a separator, a typed item.
  scene.addLine({{{0, 0}, {40, 100}, {80, 0}},
                 boxStroke(100, 0, 180, 100),
                 boxStroke(200, 0, 280, 100),
                 boxStroke(85, -30, 86, -29)});
  scene.type(TypedSpace);
  scene.type(SmallA);
  scene.ink->spaceItem = scene.ink->addList(ctx, {{SmallA, 1}, {TallB, 1}});
  ASSERT_TRUE(scene.build());
  HypothesisLattice& lattice = *scene.lattice;
  // Hypothesis 0 is the default, which at position 2 is the letter, while 1 is the dot.
  const auto start = [&](i32 position, u32 hypothesis = 0) { return lattice.startKeyOf(ctx, position, hypothesis); };
  const auto end = [&](i32 position, u32 hypothesis = 0) { return lattice.endKeyOf(ctx, position, hypothesis); };
  const auto between = [&](i32 startKey, i32 endKey, u8 beforeInk = 0) {
    return rangesOf([&](CallerItemBuffer* out) { lattice.inkPointsBetween(ctx, startKey, endKey, beforeInk, out); });
  };
  const auto ofNode = [&](u32 node) {
    return rangesOf([&](CallerItemBuffer* out) { EXPECT_TRUE(lattice.nodeEndPoints(ctx, node, out)); });
  };
  // The expectations below rest on this order of hypotheses at position 2: stroke 1, the letter,
  // comes first and stroke 3, the dot, second. If it changed, they would all ask about the wrong
  // ink.
  ASSERT_EQ(scene.strokesOf(2, 0) + scene.strokesOf(2, 1), "13");

  EXPECT_EQ(between(start(0), end(0)), "0.0-0.1");
  // Strokes 0 and 1 follow each other in the input, so they merge into one range. With the dot,
  // below, the path jumps from input 0 to 3 and needs two.
  EXPECT_EQ(between(start(0), end(2)), "0.0-1.1");
  EXPECT_EQ(between(start(0), end(2, 1)), "0.0-0.2 3.0-3.1");
  // The four strokes are inputs 0 to 3, the typed space is 4 and the typed letter 5. The space
  // adds no range of its own.
  EXPECT_EQ(between(start(1), end(6)), "0.1-3.1 5.0-5.0");
  EXPECT_EQ(between(start(2), end(3, 1)), "");  // the letter does not follow itself
  EXPECT_EQ(between(start(0) + 30, end(2)), "");
  // This hypothesis spans both halves, so its ink is the whole v, points 0 to 2.
  EXPECT_EQ(ofNode(lattice.nodeOf(ctx, 1, scene.hypothesisOfSpan(1, 1))), "0.0-0.2");
  EXPECT_EQ(ofNode(5) + "|" + ofNode(6), "|5.0-5.0");

  // Gaps.
  EXPECT_EQ(between(start(2), end(1)), "0.2-1.0");
  // The dot is not the next input after the v, so the gap cannot be one range. It is given as two
  // single points, the end of the one stroke and the start of the other.
  EXPECT_EQ(between(start(2, 1), end(1)), "0.2-0.2 3.0-3.0");
  EXPECT_EQ(between(start(0), -1), "0.0-0.0 0.0-0.0");
  EXPECT_EQ(between(end(4), start(2)), "2.1-2.1 2.1-2.1");
  EXPECT_EQ(between(end(4), start(2), 1), "1.0-1.0 1.0-1.0");
  EXPECT_EQ(between(start(2), start(1)), "");

  Box box;
  // The second half of the v covers 40 to 80 across and 0 to 100 down, and the dot reaches from
  // 85, -30 to 86, -29. Together they make 40, -30, 86, 100.
  EXPECT_TRUE(lattice.boxBetween(ctx, start(1), end(2, 1), &box));
  EXPECT_EQ(box, (Box{40, -30, 86, 100}));
  // The separator and the typed letter have no box, so there is nothing to enclose.
  EXPECT_FALSE(lattice.boxBetween(ctx, start(5), end(6), &box));
}

TEST(PathQueries, AFailingSearchDoesNotTryEveryPath) {
  StrokeScene scene;
  std::vector<ScriptedStroke> strokes = StrokeScene::letters(200);
  // This adds 48 dots, for letters 1, 5 and so on up to 189, each just to the right of its letter.
  // As a dot can be read in more than one order, the number of paths multiplies with each of them.
  for (u32 i = 1; i < 190; i += 4) strokes.push_back(boxStroke(f32(100 * i + 85), -9, f32(100 * i + 86), -8));
  scene.addLine(strokes);
  scene.latticeParameters.reorderDelayed = scene.latticeParameters.delayedReach = 1;
  ASSERT_TRUE(scene.build());
  Box box;
  const i32 lastKey = scene.lattice->endKeyOf(scene.ctx, scene.positionCount() - 1, 0);
  EXPECT_TRUE(scene.lattice->boxBetween(scene.ctx, 0, lastKey, &box));
  // No path ends at this key. A search that tried all paths before giving up would not fail here
  // but practically never return.
  EXPECT_FALSE(scene.lattice->boxBetween(scene.ctx, 0, lastKey + 2, &box));
}

TEST(PositionLattice, MarksAndKeys) {
  StrokeScene scene;
  ASSERT_TRUE(build(scene, {inkOf(Line, 3)}));
  scene.lattice->setHypothesisMark(scene.ctx, 4, 1, 1, TallB);
  using Visits = std::vector<std::array<i32, 5>>;
  Visits visits;
  // The lambda captures nothing and finds the list through the user pointer, which
  // forEachHypothesis hands back.
  const HypothesisVisitor note = [](Context&, void* user, i32 position, u16 hypothesis, i32 word, u8 unmarked,
                                    Label label) {
    static_cast<Visits*>(user)->push_back({position, hypothesis, word, unmarked, label});
  };
  scene.lattice->forEachHypothesis(scene.ctx, 9, 0, 1, note, &visits);
  // The word is the 9 passed in above. The marked hypothesis is the one reported with unmarked 0
  // and with the label of its mark.
  EXPECT_EQ(visits, (Visits{{0, 0, 9, 1, 0}, {1, 0, 9, 1, 0}, {1, 1, 9, 0, TallB}}));

  SegmentEntry entry{.key = 7};
  // With 0 as the last argument the call still returns 1 but must leave the key at 7.
  EXPECT_EQ(scene.lattice->packLabelKey(scene.ctx, 5, 0x4001, 0, &entry, 0), 1u);
  EXPECT_EQ(entry.key, 7u);
  scene.lattice->packLabelKey(scene.ctx, 5, 0x4001, 0, &entry, 1);
  // The 5 sits in the low bits and 0x4001 is shifted up by 21: its bit 0 becomes 0x200000 and its
  // bit 14 becomes 0x800000000.
  EXPECT_EQ(entry.key, 0x800200005u);
}

}  // namespace
}  // namespace tavorine
