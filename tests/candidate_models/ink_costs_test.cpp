// From outputs of networks to costs and candidates. The networks ignore the ink, so every number follows from a rule.
#include "candidate_models/candidate_fixture.h"

namespace tavorine {
namespace {

using Texts = std::vector<std::string>;

// InitialBeh is the initial presentation form of Beh, so the two are forms of one letter, which
// the rules about forms depend on.
const std::string Enclosing = "\U000F0001", BarLeft = "\U000F0002", BarRight = "\U000F0003", Symbol4 = "\U000F0004",
                  NamedLineBreak = "\U000F0009", NamedSpace = "\U000F000A", NamedNoBreak = "\U000F000B",
                  NoCharacter = "\uFFFD", Beh = "\u0628", InitialBeh = "\uFE91";
const std::vector<Share> Abcd = {{"a", 0.5}, {"b", 0.25}, {"c", 0.125}, {"d", 0.0625}};
// A cost is -8192 times the logarithm of the share, so every halving adds about 5678: 0.5 costs
// 5678, 0.25 costs 11357.
const Costs AllOfAbcd = {{"a", Half}, {"b", Quarter}, {"c", Eighth}, {"d", Sixteenth}};
// Three strokes make a weight of 3 when the weight exponent is 1, which the tests use to tell
// weighted costs from plain ones.
const Strokes ThreeStrokes = {Tick[0], {{40, 60}, {40, 90}}, {{50, 60}, {50, 90}}};

// Its outputs are for the first two labels and the rest, so it fits benches in which two labels
// have an output. Costs are averaged by weight: with 1 and 3, a label at 0.5 here and 0.25 there
// costs (5678 + 3 * 11357) / 4, about 9936.
void addSecondNetwork(Bench& b, u8 weightKind = SubModel::FixedWeight, f32 weight = 1) {
  b.source(DirectionGridSource) = {
      .blobB = constantBlob(b.ctx, {0.25, 0.125, 0.625}), .weightKind = weightKind, .weightValue = weight};
}

// Costs at or above the limit go, the counts are ranks in the list sorted by cost. A count beyond
// the end of the list has no effect, which is why 65535 switches one off.
void prune(Bench& b, Cost limit, u16 minCount, u16 maxCount) {
  b.parameters.pruneCostLimit = limit;
  b.parameters.pruneMinCount = minCount;
  b.parameters.pruneMaxCount = maxCount;
}

// The factors for the special labels; a factor of 0.5 adds 5678 to a cost. The final 2 is an
// exponent instead: a roundness of 0.5 becomes 0.25.
void setPriors(Bench& b) {
  std::ranges::copy(std::array{0.5f, 0.25f, 0.125f, 0.5f, 0.5f, 2.0f}, b.parameters.specialLabelPriors);
}

// The limits come to 12.5 and 25 units. Ink is too large only if both its width and its height
// exceed the limit.
void limitSizes(Bench& b, const Strokes& ink) {
  b.parameters.sizeRulesOn = 1;
  b.parameters.dotSizeLimit = 0.25f;  // of 50
  b.parameters.commaSizeLimit = 0.5f;
  b.addInk(ink);
}

/// One label in each set; the class network likes d best, then c, and has seen nothing of a.
void addClassNetwork(Bench& b, u16 heapSize) {
  for (const char* text : {"a", "b", "c", "d"}) EXPECT_TRUE(b.parameters.labelSets.append(b.ctx, {b.labels({text})}));
  b.source().blobA = constantBlob(b.ctx, {0, 0.125, 0.25, 0.625});
  b.attachment.classHeapSize = heapSize;
}

// One row of the table below. The expected costs are the complete result, so a label that is not
// listed must have no cost. arrange is a plain function pointer, so its lambdas capture nothing.
struct Rule {
  const char* name;
  std::vector<Share> shares;
  void (*arrange)(Bench&);  ///< may add the ink; the last position is looked at
  Costs expected;
};

const std::vector<Share> Bars = {{"<dash>", 0.25}, {"-"}, {"_"}, {"\u30FC"}, {"\u4E00"}, {BarLeft}, {BarRight}};
const std::vector<Share> Marks = {{".", 0.25}, {"\u2022", 0.125}, {"\u00B0", 0.125}, {",", 0.25}, {"'", 0.125}};
// The apostrophe entry is no share of the bench but is expected at the cost of the apostrophe.
const Costs Commas = {{"\u00B0", Eighth}, {",", Quarter}, {"'", Eighth}, {"apostrophe entry", Eighth}};

const Rule Rules[] = {
    // ---- reading the networks out ----
    {"one network", Abcd, [](Bench&) {}, AllOfAbcd},
    {"labels without an output, and the unreadable one",
     {{"a", 0.5}, {NoCharacter, 0.25}, {"b"}},
     [](Bench&) {},
     {{"a", Half}}},
    {"an output of 0 costs the floor",
     {{"a", 0.5}, {"b", 0}},
     [](Bench& b) { b.attachment.noPruning = 1; },
     {{"a", Half}, {"b", 85173}}},
    {"two networks: the mean",
     {{"a", 0.5}, {"b", 0.25}},
     [](Bench& b) { addSecondNetwork(b); },
     {{"a", 8517}, {"b", 14195}}},
    {"weights 1 and 3",
     {{"a", 0.5}, {"b", 0.25}},
     [](Bench& b) { addSecondNetwork(b, SubModel::FixedWeight, 3); },
     {{"a", 9936}, {"b", 15614}}},
    {"an unknown kind of weight is 1",
     {{"a", 0.5}, {"b", 0.25}},
     [](Bench& b) { addSecondNetwork(b, 7, 3); },
     {{"a", 8517}, {"b", 14195}}},
    {"without a resampler weight A is 0",
     {{"a", 0.5}, {"b", 0.25}},
     [](Bench& b) { addSecondNetwork(b, SubModel::ResamplerWeightA); },
     {{"a", Half}, {"b", Quarter}}},
    {"no weight at all", Abcd, [](Bench& b) { b.source().weightValue = 0; }, {}},
    {"the upper case follows the lower",
     {{"a", 0.5}, {"A", 0.03125}, {"b", 0.25}, {"B", 0.03125}},
     [](Bench& b) {
       // A follows a at 1 * 8192 more, which is cheaper than its own 28391. B keeps its 28391,
       // although b plus 8192 would be 19549. The weight of 2 changes nothing, because a lone
       // network's weight cancels out in the mean.
       b.parameters.pairAdjustOn = 1;
       b.parameters.pairCostFirst = 2;
       b.parameters.pairCostSecond = 1;
       b.source().weightValue = 2;
     },
     {{"a", Half}, {"A", Half + 8192}, {"b", Quarter}, {"B", ThirtySecond}}},
    {"the lower case follows the upper, though junk is likelier",
     {{"a", 0.03125}, {"A", 0.25}},
     [](Bench& b) {
       // In this direction the distance is 2 * 8192: a falls from 28391 to 11357 + 16384 = 27741.
       b.parameters.pairAdjustOn = 1;
       b.parameters.pairCostFirst = 2;
       b.parameters.pairCostSecond = 1;
     },
     {{"a", Quarter + 16384}, {"A", Quarter}}},

    // ---- masks ----
    {"filter", Abcd, [](Bench& b) { b.filterOut("b"); }, {{"a", Half}, {"c", Eighth}, {"d", Sixteenth}}},
    {"decoder and filter",
     Abcd,
     [](Bench& b) {
       // A label has to pass both masks, so of b and c only c is left.
       b.letDecoderUse({"b", "c"});
       b.filterOut("b");
     },
     {{"c", Eighth}}},
    {"the softmax over what is allowed, and junk",
     {{"a", 0.5}, {"b", 0.25}, {"c", 0.125}},
     [](Bench& b) {
       // The sum is over b, c and junk, 0.25 + 0.125 + 0.125 = 0.5, so b has a half and c a
       // quarter. a takes no part in it.
       b.parameters.noRasterNet = 1;
       b.letDecoderUse({"b", "c"});
     },
     {{"b", Half}, {"c", Quarter}}},
    {"a letter brings its forms",
     {{Beh, 0.25}, {InitialBeh, 0.5}, {"\u062A", 0.125}},
     [](Bench& b) { b.letDecoderUse({Beh}); },
     {{Beh, Quarter}, {InitialBeh, Half}}},
    {"the best label set and one more",
     Abcd,
     [](Bench& b) { addClassNetwork(b, 1); },
     {{"c", Eighth}, {"d", Sixteenth}}},
    {"no set that nothing speaks for",
     Abcd,
     [](Bench& b) { addClassNetwork(b, 3); },
     {{"b", Quarter}, {"c", Eighth}, {"d", Sixteenth}}},
    {"the alphabet's ranges always count",
     Abcd,
     [](Bench& b) {
       // With a heap of 0 only the set of d would be left; the range from a to a adds a although
       // the class network gives it nothing.
       addClassNetwork(b, 0);
       b.attachment.labelSource->labelRangeB[0] = b.attachment.labelSource->labelRangeB[1] = b.label("a");
     },
     {{"a", Half}, {"d", Sixteenth}}},
    {"few labels are not narrowed: 5 classes * 2 / 4 sets",
     Abcd,
     [](Bench& b) {
       // The class network would not choose a. One allowed label is so few that the narrowing is
       // left out and a survives.
       addClassNetwork(b, 2);
       b.letDecoderUse({"a"});
     },
     {{"a", Half}}},
    {"preselection switched off", Abcd,
     [](Bench& b) {
       // The heap of 0 would leave d alone if the class network were still consulted.
       addClassNetwork(b, 0);
       b.attachment.noClassPreselection = 1;
     },
     AllOfAbcd},

    // ---- special labels ----
    {"bars below the base line, drawn 30 to the right and 10 back",
     Bars,
     [](Bench& b) {
       // The stroke goes 30 to the right and 10 to the left, so the directions have shares of 3/4
       // and 1/4. Twice the share is the factor: 1.5 for the right bar, a saving of 3322, and 0.5
       // for the left one.
       setPriors(b);
       b.addInk({{{0, 110}, {30, 110}, {20, 110}}});
     },
     {{"-", Quarter},
      {"_", Quarter + 5678},
      {"\u30FC", Quarter + 11357},
      {"\u4E00", Quarter + 17035},
      {BarLeft, Quarter + 5678},
      {BarRight, Quarter - 3322}}},
    {"bars above the base line, drawn to the right only",
     Bars,
     [](Bench& b) {
       // Above the line the factor of the underscore is turned round, doubling its share instead
       // of halving it. With no movement to the left the left bar has a factor of 0 and is missing
       // from the result.
       setPriors(b);
       b.letDecoderUse({"_", BarLeft, BarRight});
       b.addInk({{{0, 90}, {30, 90}}});
     },
     {{"_", Quarter - 5678}, {BarRight, Quarter - 5678}}},
    {"bars without a line, upright",
     Bars,
     [](Bench& b) {
       // An upright stroke has no direction sideways, so both bars keep the plain share of the
       // dash class.
       setPriors(b);
       b.letDecoderUse({"_", BarLeft, BarRight});
       b.addInk({{{0, -90}, {0, -10}}}, 0, -1);
     },
     {{"_", Quarter + 5678}, {BarLeft, Quarter}, {BarRight, Quarter}}},
    {"a prolonged sound mark with an output keeps it",
     {{"<dash>", 0.25}, {"\u30FC", 0.5}, {"\u4E00", 0.125}},
     [](Bench&) {},
     {{"\u30FC", Half}, {"\u4E00", Quarter}}},
    {"all rings together may enclose",
     {{"<round>", 0.25}, {"o", 0.125}, {"O", 0.0625}, {"0", 0.0625}, {Enclosing}},
     [](Bench&) {},
     {{"o", Eighth}, {"O", Sixteenth}, {"0", Sixteenth}, {Enclosing, 5678}}},
    {"without that class the roundness of a whole stroke",
     {{Enclosing}},
     [](Bench& b) {
       // Roundness 0.5 to the power of 2 is 0.25, which costs 11357.
       setPriors(b);
       b.view->shapeDescriptors = {0.5f};
     },
     {{Enclosing, 11357}}},
    {"but not of a part of one",
     {{Enclosing}},
     [](Bench& b) {
       // The added node comes last and is the one looked at. It takes only part of the stroke, so
       // the roundness is not used.
       b.view->shapeDescriptors = {0.5f};
       b.addInk(Tick);
       b.addNode({{{0, 0, 2}}});
     },
     {}},
    {"the gap",
     {{"<gap>", 1}, {"a", 0.25}},
     [](Bench& b) { b.parameters.endCostOffset = 1.5f; },
     {{"a", Quarter}, {"gap entry", Half + 12288}}},
    {"the gap switched off", {{"<gap>", 1}, {"a", 0.25}}, [](Bench& b) { b.noGapLabel = 1; }, {{"a", Quarter}}},
    {"a gap dearer than the floor",
     {{"<gap>", 1}, {"a", 0.25}},
     [](Bench& b) {
       // 10 * 8192 on top of the gap's 5678 makes 87598, above the floor of 85173. The pruning
       // limit is lifted so that it cannot be what removes the gap.
       b.parameters.pruneCostLimit = CostImpossible;
       b.parameters.endCostOffset = 10;
     },
     {{"a", Quarter}}},
    {"too large for a dot", Marks,
     [](Bench& b) {
       // 13 and 25 both exceed 12.5, so the dots go; 25 does not exceed the comma limit of 25, so
       // the commas stay.
       limitSizes(b, {{{0, 0}, {13, 25}}});
     },
     Commas},
    {"too large for a comma",
     Marks,
     [](Bench& b) {
       // 26 exceeds both limits in both directions, which leaves only the ring.
       limitSizes(b, {{{0, 0}, {26, 26}}});
     },
     {{"\u00B0", Eighth}}},
    {"large one way only",
     {{".", 0.25}, {"\"", 0.125}},
     [](Bench& b) {
       // The height of 90 is far too large, but the width of 12 stays below 12.5, and one
       // direction within the limit is enough.
       limitSizes(b, {{{0, 0}, {12, 90}}});
     },
     {{".", Quarter}, {"\"", Eighth}, {"quote entry", Eighth}}},
    {"alike labels get half of their best; a is not allowed",
     {{"a", 0.25}, {"b", 0.5}, {"c", 0.125}, {"d", 0.0625}},
     [](Bench& b) {
       // The index cuts the items into the groups a, d and b, c. c gets the mean of 0.5 and its
       // own 0.125, that is 0.3125, which costs 9528. d would gain from a in the same way, but a
       // is filtered out.
       b.filterOut("a");
       b.parameters.segmentTableItems = b.labels({"a", "d", "b", "c"});
       EXPECT_TRUE(b.parameters.segmentTableIndex.assign(b.ctx, std::array<u16, 3>{0, 2, 4}));
       b.parameters.segmentBlend = 0.5f;
     },
     {{"b", Half}, {"c", 9528}, {"d", Sixteenth}}},
    {"named gaps cost what their symbols do, whatever the decoder says",
     {{"a", 0.5}, {BarRight, 0.25}, {Symbol4, 0.125}, {NamedLineBreak}, {NamedSpace}, {NamedNoBreak}},
     [](Bench& b) {
       // The decoder asks only for a, yet the two symbols keep their costs and pass them on: the
       // line break takes that of the fourth symbol, the space and the no-break entry that of the
       // right bar.
       b.parameters.markLabelsOn = 1;
       b.letDecoderUse({"a"});
     },
     {{"a", Half},
      {BarRight, Quarter},
      {Symbol4, Eighth},
      {NamedLineBreak, Eighth},
      {NamedSpace, Quarter},
      {NamedNoBreak, Quarter}}},

    // ---- pruning ----
    {"the limit itself goes", Abcd, [](Bench& b) { prune(b, Eighth, 65535, 65535); }, {{"a", Half}, {"b", Quarter}}},
    {"at most one", Abcd, [](Bench& b) { prune(b, Eighth, 65535, 1); }, {{"a", Half}}},
    {"at most three, and the limit", Abcd, [](Bench& b) { prune(b, Quarter, 65535, 3); }, {{"a", Half}}},
    {"at least two", Abcd, [](Bench& b) { prune(b, 0, 2, 65535); }, {{"a", Half}, {"b", Quarter}}},
    {"one to two", Abcd, [](Bench& b) { prune(b, CostFloor, 1, 2); }, {{"a", Half}, {"b", Quarter}}},
    {"one to three, and the limit", Abcd, [](Bench& b) { prune(b, Eighth, 1, 3); }, {{"a", Half}, {"b", Quarter}}},
    {"equal ranks limit nothing", Abcd, [](Bench& b) { prune(b, CostFloor, 2, 2); }, AllOfAbcd},
    {"ranks beyond the list are not used; the cheapest stays as the last resort",
     {{"a", 0.25}, {"b", 0.5}},
     [](Bench& b) { prune(b, 0, 4, 4); },
     {{"b", Half + 3 * 85173}}},
    {"what would be impossible then is no last resort",
     {{Enclosing}},
     [](Bench& b) {
       // A last resort is charged three floors on top. This exponent puts the enclosing label one
       // floor below impossible, so the addition would reach the limit and no label is left.
       b.parameters.specialLabelPriors[InkCandidateParameters::RoundnessExponent] = f32(CostImpossible - 85173) / Half;
       b.view->shapeDescriptors = {0.5f};
     },
     {}},

    {"where ink may be unreadable no label is a last resort",
     {{"a", 0}, {NoCharacter}},
     [](Bench& b) { b.gapThreshold = 10; },
     {{NoCharacter, 85173}}},

    // ---- weight ----
    {"three strokes, three times",
     {{"a", 0.5}},
     [](Bench& b) {
       // Three strokes to the power of 1 multiply the cost by 3.
       b.parameters.weightExponent = 1;
       b.addInk(ThreeStrokes);
     },
     {{"a", 3 * Half}}},
    {"the root of three positions",
     {{"a", 0.5}},
     [](Bench& b) {
       // Span 2 covers three positions, and these are counted in place of strokes: 5678 times the
       // root of 3 is 9834.
       b.parameters.weightExponent = 0.5f;
       b.parameters.weightFromSpan = 1;
       b.addInk(Tick, 2);
     },
     {{"a", 9834}}},
    {"flat weights",
     {{"a", 0.5}},
     [](Bench& b) {
       // The same exponent and ink as above, but the weight stays 1.
       b.parameters.weightExponent = 1;
       b.attachment.flatWeights = 1;
       b.addInk(ThreeStrokes);
     },
     {{"a", Half}}},

    // ---- other nodes ----
    {"typed: one below the rounded cost; what is no probability is mended",
     {{"a", 0.1}, {"b", 0.1}, {"c", 0.1}, {"d", 0.1}, {"e", 0.1}, {" "}},
     [](Bench& b) {
       // 0.5 costs 5678 - 1, while the cost of a 1 stays at 0 and does not become -1. The 7 is
       // treated as 1; the negative value and the NaN give no cost, and labels outside the
       // alphabet are passed over.
       b.addTyped({{0, 0.5f}, {1, 1}, {2, 7}, {3, -1}, {4, NAN}, {6, 1}, {900, 1}, {LabelNone, 1}});
     },
     {{"a", 5677}, {"b", 0}, {"c", 0}}},
    {"a typed letter in all its forms",
     {{Beh, 0.25}, {InitialBeh, 0.5}},
     [](Bench& b) {
       // The value typed for the letter goes to its initial form too, and neither network share is
       // used.
       b.addTyped({{0, 0.5f}});
     },
     {{Beh, 5677}, {InitialBeh, 5677}}},
    {"no networks", Abcd, [](Bench& b) { b.source().blobB.reset(); }, {}},
};

class InkCostsTest : public testing::Test {
 protected:
  CandidateEngine engine;
  Context& ctx = engine.ctx;
};

// A fresh bench for each row keeps the settings of one rule from reaching the next.
TEST_F(InkCostsTest, FollowEachRule) {
  for (const Rule& rule : Rules) {
    SCOPED_TRACE(rule.name);
    Bench b(engine, rule.shares);
    rule.arrange(b);
    // Ink is added only if the row brought none, because some rules depend on a particular stroke,
    // span or typed item.
    if (b.lattice.nodes.empty()) b.addInk(Tick);
    const i32 last = i32(b.lattice.positions.size()) - 1;
    ASSERT_TRUE(b.attach() && b.runTo(last));
    EXPECT_EQ(b.costs(last), rule.expected);
    // The candidate list has to be empty exactly when there are no costs, which the cost
    // comparison alone would not show.
    EXPECT_EQ(b.candidates(last).empty(), rule.expected.empty());
  }
}

TEST_F(InkCostsTest, StepsAddShapeCostsAndKeepThresholds) {
  Bench b(engine, {{"a", 0.5}, {"b", 0.25}, {"c", 0}, {Enclosing}, {"<round>", 0.125}});
  b.parameters.weightExponent = 1;
  // Placed around the two costs on purpose: one below the cost of a, just at the cost of a, and
  // just at the cost of b.
  std::ranges::copy(std::array{3 * Half - 1, 3 * Half, 3 * Quarter}, b.parameters.costThresholds);
  b.addInk(ThreeStrokes);
  ASSERT_TRUE(b.attach() && b.runTo());
  // Class 1 adds a shape cost of 100, which is not multiplied by the weight. Class -1 adds none.
  EXPECT_EQ(b.stepCost("a", 0, {.currentClass = 1}), 3 * Half + 100);
  EXPECT_EQ(b.stepCost("a", 0, {.currentClass = -1}), 3 * Half);
  // The enclosing label takes its cost from the round class, 3 * 17035, and gets no shape cost
  // even with a class.
  EXPECT_EQ(b.stepCost(Enclosing, 0, {.currentClass = 1}), 3 * Eighth);
  EXPECT_EQ(b.stepCost("no label at all"), CostImpossible);
  // An output of 0 still has a price in the capped method: three times the floor of 85173, plus
  // the shape cost.
  EXPECT_EQ(b.stepCost("c", 0, {.currentClass = 1}, true), 255519 + 100);
  EXPECT_EQ(b.stepCost("b", 0, {.groupKind = SearchGroupKind::OutOfLexiconLower}, true), 3 * Quarter);
  std::string possible;
  // Two characters for each group kind. Kinds 1 to 3 use the three thresholds: the first stops
  // both labels, the second lets a through since a cost equal to the threshold is allowed, the
  // third lets both through. Kinds 0 and 4 have none.
  for (u32 kind = 0; kind <= 4; kind++) {
    for (const char* text : {"a", "b"}) {
      possible += b.stepCost(text, 0, {.groupKind = SearchGroupKind(kind)}) < CostImpossible ? text : "-";
    }
  }
  EXPECT_EQ(possible, "ab--a-abab");
}

TEST_F(InkCostsTest, ListsAtMost150CandidatesAndNormalisesTwenty) {
  std::vector<Share> shares = {{"first", 0.25}, {"<gap>", 1}};
  // All of these cost the same, so the order of the list among them can only come from the labels.
  for (i32 i = 0; i < 160; i++) shares.push_back({std::to_string(1000 + i), 1.0 / 256});
  Bench b(engine, shares);
  b.parameters.weightExponent = 1;
  b.addInk(ThreeStrokes);
  ASSERT_TRUE(b.attach() && b.runTo());
  const Texts listed = b.candidates();
  ASSERT_EQ(listed.size(), 150u);
  // The cheapest comes first, then equals in label order. With one place taken by the first label
  // the last is 1148, and the gap is not listed.
  EXPECT_EQ(listed[0] + listed[1] + listed[149], "first10001148");
  // Only the first twenty share the probability: 64 parts for the first and 1 for each of 19
  // others. The weight of 3 does not sharpen it. From rank 20 on, probability and detail are both
  // 0.
  EXPECT_NEAR(b.probability("first"), 64.0 / (64 + 19), 1e-3);
  EXPECT_NEAR(b.probability(listed[19]), 1.0 / (64 + 19), 1e-4);
  EXPECT_EQ(b.probability(listed[20]), 0);
  EXPECT_GT(b.detail(listed[19]), 0);
  EXPECT_EQ(b.detail(listed[20]), 0);

  // Class 1 brings a shape cost of 100, taken off again here. It is added to an impossible cost as
  // well, so the subtraction gives exactly CostImpossible in those cases.
  const auto cost = [&](u16 rank, const std::string& text, u8 rankLimit) {
    return b.model->labelCost(ctx, {.rank = rank, .label = b.label(text), .classIndex = 1, .rankLimit = rankLimit}) -
           100;
  };
  constexpr Cost Rare = 45426;  // 8192 ln 256
  // With a rank the label comes from the list and the one passed in is ignored: rank 0 gives the
  // cost of the first candidate although 1000 is named.
  EXPECT_EQ(cost(0, "1000", 1), 3 * Quarter);
  EXPECT_EQ(cost(19, "first", 1), 3 * Rare);
  // A rank limit of 1 stops after the twenty normalised candidates; with 0 the whole list of 150
  // counts.
  EXPECT_EQ(cost(20, "first", 1), CostImpossible);
  EXPECT_EQ(cost(20, "first", 0), 3 * Rare);
  EXPECT_EQ(cost(150, "first", 0), CostImpossible);
  // Rank 65535 means a search by label. The same limits hold, so a label at rank 20 fails under a
  // rank limit and one outside the list fails in any case.
  EXPECT_EQ(cost(65535, listed[19], 1), 3 * Rare);
  EXPECT_EQ(cost(65535, listed[20], 1), CostImpossible);
  EXPECT_EQ(cost(65535, "1159", 0), CostImpossible);
  // The gap has its cost without being in the list.
  EXPECT_EQ(cost(65535, "gap entry", 1), 3 * Half);
}

TEST_F(InkCostsTest, LeavesQuoteEntriesAndNamedGapsOutOfTheList) {
  for (const u8 markLabelsOn : {0, 1}) {
    Bench b(engine, {{"'", 0.25}, {BarRight, 0.125}, {NamedSpace, 0.125}});
    b.parameters.markLabelsOn = markLabelsOn;
    b.addInk(Tick);
    ASSERT_TRUE(b.attach() && b.runTo());
    // The apostrophe entry is in neither list. The named space is left out only while mark labels
    // are on.
    EXPECT_EQ(b.candidates(), markLabelsOn ? (Texts{"'", BarRight}) : (Texts{"'", BarRight, NamedSpace}));
    // The left-out space also leaves the sum: 0.25 / 0.375 is 2/3, with it in the sum 0.25 / 0.5
    // is a half.
    EXPECT_NEAR(b.probability("'"), markLabelsOn ? 2.0 / 3 : 0.5, 1e-3);
    EXPECT_NEAR(b.probability(NamedSpace), markLabelsOn ? 0 : 0.125, 1e-3);
  }
}

TEST_F(InkCostsTest, RanksWantedLabelsApartFromAllowedOnes) {
  // The same shares come once from a fixed-point network and once from a float one, which differ
  // in what they can still say about labels outside the wanted set.
  for (const bool fixed : {true, false}) {
    Bench b(engine, {{"a", 0.5}, {"b", 0.25}, {"c", 0.125}, {"d", 0}});
    b.source().blobB = constantBlob(ctx, b.outputs, fixed);
    b.parameters.noRasterNet = 1;
    b.attachment.noCandidateTrim = 1;
    b.letDecoderUse({"b", "c"});
    b.filterOut("c");
    b.addInk(Tick);
    ASSERT_TRUE(b.attach() && b.runTo());
    // Against junk b has 2 to 1; with a they are 4 to 2 to 1. Float networks have only the first of these answers.
    ASSERT_EQ(b.costs().size(), 1u);
    // b with 0.25 against junk with 0.125 has 2/3, which costs 8192 ln 1.5 = 3322.
    EXPECT_NEAR(b.stepCost("b"), 3322, 300);
    // a is allowed by the filter but not wanted by the decoder, so it may be listed yet has no
    // cost. c is the reverse, wanted but filtered out, and appears in neither.
    EXPECT_EQ(b.candidates(), fixed ? (Texts{"a", "b"}) : Texts{"b"});
    EXPECT_NEAR(b.detail("b"), fixed ? 2.0 / 7 : 2.0 / 3, 0.02);
  }
}

f64 logistic(f64 x) {
  return 1 / (1 + std::exp(-x));
}

TEST_F(InkCostsTest, DetailsAreRawOrCalibrated) {
  // Gives the details of one label for two networks and for a number that belongs to none. The
  // arrangement runs last, so it can override the second network and the settings made before it.
  const auto detailsWith = [&](const std::function<void(Bench&)>& arrange, const std::string& text = "b") {
    Bench b(engine, {{"a", 0.5}, {"b", 0.25}, {Enclosing}});
    addSecondNetwork(b);
    b.view->shapeDescriptors = {0.75f};
    b.addInk(Tick);
    b.parameters.calibrationColumns = 2;
    arrange(b);
    EXPECT_TRUE(b.attach() && b.runTo());
    // The detail of the first candidate is that of network 0, whichever label leads.
    EXPECT_EQ(b.model->firstCandidateDetail(ctx, 0, 0), b.detail(b.candidates().at(0)));
    return std::array{b.detail(text, 0), b.detail(text, 1), b.detail(text, 200)};
  };
  const auto raw = detailsWith([](Bench& b) { b.attachment.noCandidateTrim = 1; });
  // Uncalibrated, each network reports its own share for b, and an unknown number gives 0.
  EXPECT_NEAR(raw[0], 0.25, 1e-6);
  EXPECT_NEAR(raw[1], 0.125, 1e-6);
  EXPECT_EQ(raw[2], 0);
  // The enclosing label answers with the roundness of the ink, the same for both networks.
  EXPECT_EQ(detailsWith([](Bench&) {}, Enclosing), (std::array{0.75f, 0.75f, 0.0f}));
  // The cell for label 1 in the second network gives 8 * (0.125 - 0.5) = -3. The first network
  // keeps the default slope of 0.575 and no offset, and the two logistic values are averaged.
  const auto pairs = [](Bench& b) {
    b.parameters.calibrationKind = 1;
    EXPECT_TRUE(b.parameters.pairCalibration.create(b.ctx, 2, 2));
    b.parameters.pairCalibration.setCell(1, 1, {.offset = 0.5f, .slope = 8});
  };
  EXPECT_NEAR(detailsWith(pairs)[0], (logistic(0.575 * 0.25) + logistic(-3)) / 2, 1e-6);
  // Here the cell for label 1 in the first network gives 8 * 0.25 = 2, and the logistic values are
  // added and reduced by 1 in place of a mean.
  const auto weights = [](Bench& b) {
    b.parameters.calibrationKind = 2;
    EXPECT_TRUE(b.parameters.weightCalibration.create(b.ctx, 2, 2));
    b.parameters.weightCalibration.setCell(1, 0, {.slope = 8});
  };
  EXPECT_NEAR(detailsWith(weights)[0], logistic(2) + logistic(0.575 * 0.125) - 1, 1e-6);

  // Whatever the networks say, the last resort resembles nothing.
  for (const u8 isRaw : {0, 1}) {
    // A limit of 0 prunes every label, and the enclosing one is filtered out, so a is left only as
    // the last resort. Its details are 0 in spite of its share of 0.5.
    const auto lastResort = [&](Bench& b) {
      prune(b, 0, 65535, 65535);
      b.filterOut(Enclosing);
      b.attachment.noCandidateTrim = isRaw;
    };
    EXPECT_EQ(detailsWith(lastResort, "a"), (std::array{0.0f, 0.0f, 0.0f}));
  }

  // Beside class networks it is the output's sum, here 8 + ln share, on a fixed curve.
  const auto logScores = [](Bench& b) {
    b.source(DirectionGridSource) = {.blobA = constantBlob(b.ctx, {})};
    b.source().blobB = constantBlob(b.ctx, b.outputs, true);
  };
  EXPECT_NEAR(detailsWith(logScores)[0], logistic(0.575 * (8 + std::log(0.25) - 13.9)), 1e-3);

  // Secondary networks speak alone. This one gives its weight on the hidden layer's constant: ln 20.
  for (const u8 asFloat : {0, 1}) {
    // The output sum is 8 plus the logarithm of the given value, so the factor exp(-8) cancels the
    // 8 and leaves ln 20 for b. The random primary network must not show in the result.
    const auto secondary = [&](Bench& b) {
      b.source().blobB = randomBlob(ctx, {.inputCount = 1, .hiddenCount = 2, .outputCount = 4});
      b.source().blobC = constantBlob(ctx, {1, 20 * std::exp(-8), 1}, true);
      b.attachment.floatNetworks = asFloat;
    };
    EXPECT_NEAR(detailsWith(secondary)[0], logistic(0.575 * std::log(20)), 1e-3);
  }
}

TEST_F(InkCostsTest, BarsTakeTheDetailOfTheirClassIfThereIsOne) {
  // With a dash class the hyphen reports the 0.5 of the class instead of its own 0.25; without one
  // its own output counts.
  for (const char* other : {"<dash>", "x"}) {
    Bench b(engine, {{other, 0.5}, {"-", 0.25}});
    b.attachment.noCandidateTrim = 1;
    b.addInk(Tick);
    ASSERT_TRUE(b.attach() && b.runTo());
    EXPECT_NEAR(b.detail("-"), other[0] == 'x' ? 0.25 : 0.5, 1e-6);
  }
}

TEST_F(InkCostsTest, DropsUnsureCandidates) {
  // Details are logistic(0.575 share): 0.571, 0.536, 0.518, 0.509; times the odds: 0.571, 0.268, 0.129, 0.064.
  const struct {
    u8 setting;
    bool knowsUnreadable, trims;
    Costs expected;
  } cases[] = {
      {255, true, true, AllOfAbcd},
      {25, true, true, {{"a", Half}, {"b", Quarter}, {"c", Eighth}}},  // 0.2756, squared 0.076
      {10, true, true, {{"a", Half}, {"b", Quarter}}},                 // 0.449, squared 0.202
      {5, true, true, {{"a", Half}}},                                  // 0.558
      {4, true, true, {{NoCharacter, 85173}}},                         // 0.586
      {4, false, true, AllOfAbcd},
      {4, true, false, AllOfAbcd},
  };
  for (const auto& [setting, knowsUnreadable, trims, expected] : cases) {
    SCOPED_TRACE(i32(setting));
    std::vector<Share> shares = Abcd;
    // Without an unreadable label nothing could take the place of the dropped ones, so then even
    // the strictest setting drops none.
    if (knowsUnreadable) shares.push_back({NoCharacter});
    Bench b(engine, shares);
    b.gapThreshold = setting;
    b.attachment.noCandidateTrim = !trims;
    b.addInk(Tick);
    ASSERT_TRUE(b.attach() && b.runTo());
    EXPECT_EQ(b.costs(), expected);
    EXPECT_EQ(b.candidates().size(), expected.size());
    if (!expected.contains(NoCharacter)) continue;
    // The unreadable label gets what the best label lacks, 1 - 0.571. As the only candidate it has
    // the whole probability.
    EXPECT_NEAR(b.detail(NoCharacter), 1 - logistic(0.575 * 0.5), 1e-6);
    EXPECT_EQ(b.probability(NoCharacter), 1);
  }
}

TEST_F(InkCostsTest, TypedItemsAndRecognisedGroupsBringTheirOwnValues) {
  Bench b(engine, {{"a", 0.5}, {"b", 0.25}, {"c", 0.125}, {NoCharacter}});
  b.parameters.weightExponent = 1;
  b.parameters.pruneCostLimit = CostImpossible;
  b.letDecoderUse({"a", "c"});
  b.addTyped({{0, 0.2f}, {1, 0.6f}});
  // LabelNone ends the record, so the entry for c behind it, with its cost of 5, is not reached.
  // The segment keeps a pointer to the record, which must therefore exist while positions are
  // evaluated.
  SegmentResult record = {.labels = {1, 0, LabelNone, 2}, .scores = {{0, 0.75f}, {0, 0.5f}}, .costs = {10, 20, 0, 5}};
  b.addInk(Tick, 1);
  b.view->segments.back().resultLink = &record;
  ASSERT_TRUE(b.attach() && b.runTo(1));

  // b is listed although the decoder does not ask for it, but it gets no cost. The cost of a is
  // that of 0.2, 13185 when rounded, less one.
  EXPECT_EQ(b.candidates(0), (Texts{"b", "a"}));
  EXPECT_EQ(b.costs(0), (Costs{{"a", 13184}}));
  // Typed items get no shape cost, even with a class.
  EXPECT_EQ(b.stepCost("a", 0, {.currentClass = 1}), 13184);
  // The typed values are normalised against each other, 0.6 / 0.8, while the detail is the typed
  // value itself.
  EXPECT_NEAR(b.probability("b"), 0.75, 1e-3);
  EXPECT_EQ(b.detail("b", 1), 0.6f);

  // What the record lacks costs the floor for two positions, and is weighted like the rest.
  EXPECT_EQ(b.costs(1), (Costs{{"a", 40}, {"c", 4 * 85173}, {"<junk>", 4 * 85173}}));
  // Unlike a typed item, a recognised group does get the shape cost of 100.
  EXPECT_EQ(b.stepCost("a", 1, {.currentClass = 1}), 140);
  EXPECT_EQ(b.candidates(1).at(0), "b");
  EXPECT_EQ(b.detail("a", 1, 1), 0.5f);
  // The unreadable label answers with 1 - 0.75, the rest of the leading entry's score.
  EXPECT_EQ(b.detail(NoCharacter, 0, 1), 0.25f);
}

TEST_F(InkCostsTest, EvaluatesANodeOnceWhileItsTableIsHeld) {
  for (const u8 keepStaleCosts : {0, 1}) {
    Bench b(engine, Abcd);
    b.attachment.keepStaleCosts = keepStaleCosts;
    b.addInk(Tick);
    b.addTyped({{3, 1}});
    b.addInk(Tick, 1);
    // A second hypothesis for node 0, and a span of two positions for the last node. Positions 0
    // and 1 can thus compete for tables or leave each other alone.
    b.lattice.positions[0].push_back({0});
    b.lattice.positions[1].push_back({2, 1});
    ASSERT_TRUE(b.attach() && b.evaluate(0) && b.evaluate(0));
    // The second evaluation finds the node done, so the shapes are computed once. Both hypotheses
    // read the same table.
    EXPECT_EQ(b.shapes.callCount, 1u);
    EXPECT_EQ(b.stepCost("a", 0, {.hypothesis = 1}), Half);

    // Another span takes a table of its own; the same span takes this one over. The list stays.
    ASSERT_TRUE(b.evaluate(1, 1));
    EXPECT_EQ(b.costs(0), AllOfAbcd);
    ASSERT_TRUE(b.evaluate(1));
    EXPECT_EQ(b.shapes.callCount, 3u);
    // Position 1 with span 0 took the table of node 0. Its costs are gone unless stale ones are
    // kept, while the candidate list has storage of its own.
    EXPECT_EQ(b.costs(0), keepStaleCosts ? AllOfAbcd : Costs{});
    EXPECT_EQ(b.candidates(0), (Texts{"a", "b", "c", "d"}));
    // With reuse on, the costs lost to position 1 are computed once more in the first round, and
    // the second round finds them. Where stale costs were kept no call is needed at all.
    for (u32 round = 0; round < 2; round++) {
      ASSERT_TRUE(b.evaluate(0, 0, 1));
      EXPECT_EQ(b.shapes.callCount, keepStaleCosts ? 3u : 4u);
      EXPECT_EQ(b.costs(0), AllOfAbcd);
    }

    // Clears costs and lists whatever the setting, and even the capped method has no floor to fall
    // back on.
    ASSERT_TRUE(b.model->reset(ctx));
    EXPECT_TRUE(b.costs(0).empty() && b.candidates(0).empty());
    EXPECT_EQ(b.stepCost("a", 0, {}, true), CostImpossible);

    // A state that could not be filled is not taken for good.
    b.shapes.works = false;
    // The second call asks for reuse and must fail as well; otherwise the half-filled state of the
    // first would pass for a finished one.
    EXPECT_FALSE(b.evaluate(0) || b.evaluate(0, 0, 1));
    EXPECT_TRUE(b.costs(0).empty());
    b.shapes.works = true;
    // Once the shapes work again the node is evaluated anew even though reuse is asked for.
    ASSERT_TRUE(b.model->setLabelFilter(ctx, nullptr) && b.evaluate(0, 0, 1));
    EXPECT_EQ(b.costs(0), AllOfAbcd);
  }
}

TEST_F(InkCostsTest, TellsAGraphWhichLabelsMayFollow) {
  Bench b(engine, {{"a", 0.5}, {"b", 0}, {"c", 0}, {" "}, {"\u200D"}, {"\U000F0000"}, {"x"}});
  b.addInk(Tick);
  b.addTyped({{2, 1}});
  b.lattice.positions[0].push_back({1});
  // Static because the method is a plain function pointer and its lambda can capture nothing.
  static std::string told;
  LinguisticGraph::Methods methods{};
  methods.restrictLabels = [](Context&, LinguisticGraph*, const u8* mask) {
    told.clear();
    for (u32 label = 0; label < 8; label++) told += char('0' + mask[label]);
  };
  LinguisticGraph graph{{&methods.object}};
  ASSERT_TRUE(b.attach() && b.evaluate(0, 0, 0, &graph));
  // The mask is joined over all nodes of the position: a comes from the ink, c from the typed
  // item. b has an output of 0 and stays out. Labels 4 to 6 are let through without any output,
  // the space at 3 is not.
  EXPECT_EQ(told, "10101110");
  ASSERT_TRUE(b.evaluate(1, 0, 0, &graph));
  // Position 1 has only the typed item, so a drops out and labels 4 to 6 stay.
  EXPECT_EQ(told, "00101110");
}

TEST_F(InkCostsTest, JudgesInkAsAWhole) {
  // Judges strokes 0 to 2 without any lattice; both results start at -1, so a value that was not
  // written would show.
  const auto judge = [&](const std::function<void(Bench&)>& arrange) {
    Bench b(engine, {{"a", 0.125}, {"b", 0.5}});
    addSecondNetwork(b);
    b.addInk(ThreeStrokes);
    // Leaves only the source of the labels, before the arrangement, so that a case can still set
    // options of its own.
    b.attachment = {.labelSource = b.attachment.labelSource};
    arrange(b);
    std::pair<f32, f32> verdict = {-1, -1};
    EXPECT_TRUE(b.attach() && b.model->scoreInkRange(ctx, &b.view->ink, 0, 2, &verdict.first, &verdict.second));
    // There is no stroke 3, so the longer range has to fail. The exception is a score of 0.5,
    // which is given without regard to the range.
    EXPECT_FALSE(b.model->scoreInkRange(ctx, &b.view->ink, 0, 3, &verdict.first, &verdict.second) &&
                 verdict.first != 0.5f);
    return verdict;
  };
  const auto [score, confidence] = judge([](Bench&) {});
  // The score is the best label's geometric mean over both networks: b has 0.5 and 0.125, which
  // gives 0.25, against about 0.177 for a.
  EXPECT_NEAR(score, std::sqrt(0.5 * 0.125), 1e-4);
  // The confidence is the mean of the calibrated details of that same label.
  EXPECT_NEAR(confidence, (logistic(0.575 * 0.5) + logistic(0.575 * 0.125)) / 2, 1e-6);
  // With b filtered out the next best label, a, supplies the score.
  EXPECT_NEAR(judge([](Bench& b) { b.filterOut("b"); }).first, std::sqrt(0.125 * 0.25), 1e-4);
  // Without trimming there is no calibrated detail, so the confidence is 0 while the score stays.
  EXPECT_EQ(judge([](Bench& b) { b.attachment.noCandidateTrim = 1; }), std::pair(score, 0.0f));
  // No label is left to judge by, and both values are 0 although the call succeeds.
  EXPECT_EQ(judge([](Bench& b) { b.letDecoderUse({"<junk>"}); }), std::pair(0.0f, 0.0f));
  EXPECT_EQ(judge([](Bench& b) { b.group().classifierFlags |= 0x0100; }), std::pair(0.5f, 0.5f));
  EXPECT_EQ(judge([](Bench& b) { b.source(StageSource).appendRaster = 1; }), std::pair(0.5f, 0.5f));
  const auto tooManyStrokes = [](Bench& b) {
    b.group().extractorFlags = 1;
    std::ranges::copy(std::array<i16, 4>{11, 4, 4, 10}, b.group().extractorParams);
  };
  // Ink the extractor does not take counts as a verdict of 0 for both values, not as a failed
  // call.
  EXPECT_EQ(judge(tooManyStrokes), std::pair(0.0f, 0.0f));
}

}  // namespace
}  // namespace tavorine
