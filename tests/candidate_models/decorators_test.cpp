// The two decorators around a candidate model that writes down what it is asked.
#include "candidate_models/candidate_fixture.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Log = std::vector<std::string>;
// Shared by every Witness and test here, so the fixture clears it before each test, and a test
// empties it with takeLog between its expectations.
Log asked;

// Writes one line: the word, then each number with a space before it, in the order of the
// arguments. The cast to i32 gives flags and enumerators a plain decimal form.
template <class... Numbers>
void note(std::string what, Numbers... numbers) {
  (what.append(1, ' ').append(std::to_string(i32(numbers))), ...);
  asked.push_back(what);
}
// Hands over what was asked since the last call and leaves an empty log, so each expectation sees
// only the calls made after the one before it.
Log takeLog() {
  return std::exchange(asked, {});
}

/// A label costs ten times its number, and 9 is impossible.
struct Witness final : CandidateModel {
  static constexpr u32 typeId = 0x9615;
  static const Methods table;
  bool init(Context&) { return true; }
};

// Adds to the cost instead of setting it, so that two steps made from one sum up: labels 1 and 2
// give 10 + 20 = 30. Label 9 is logged and priced before it is refused.
i32 priceStep(const char* what, PathStep& s) {
  note(what, s.previousPosition, s.previousHypothesis, s.previousLabel, s.previousClass, s.row, s.kind, s.position,
       s.hypothesis, s.label, s.currentClass, s.column);
  *s.cost += 10 * s.label;
  return s.label != 9;
}

// The answers carry their arguments in their digits: position 5, hypothesis 0 and rank 1 give the
// label 501, and a detail of kind 1 for label 2 there is 1502. A decorator that shifts the
// position or hypothesis thus shows in the result itself. stateWeight leaves its output unwritten,
// so tests look only at what it returns.
const CandidateModel::Methods Witness::table = {
    .object = objectMethods<Witness>(),
    .attach = always<1>,
    .reset = always<1>,
    .stateWeight = [](Context&, Self*, i32 p, u32 h, f32*) { return note("weight", p, h), 1; },
    .evaluatePosition = [](Context&, Self*, i32 p, u8 span, u8 reuse, LinguisticGraph* graph, HypothesisFilter,
                           void*) { return note("evaluate", p, span, reuse, graph != nullptr), 1; },
    .allowedLabels = [](Context&, Self*, i32 p, u32 h, u8*, i32) { note("allowed", p, h); },
    .addStepCost = [](Context&, Self*, PathStep& step) { return priceStep("step", step); },
    .addStepCostCapped = [](Context&, Self*, PathStep& step) { return priceStep("capped", step); },
    .candidateLabel = [](Context&, Self*, i32 p, u32 h, u16 rank) { return Label(100 * p + 10 * h + rank); },
    .candidateProbability = [](Context&, Self*, i32 p, u32 h, Label l) { return f32(100 * p + 10 * h + l); },
    .candidateDetail = [](Context&, Self*, i32 p, u32 h, Label l,
                          u8 k) { return f32(1000 * k + 100 * p + 10 * h + l); },
    .labelCost =
        [](Context&, Self*, const LabelCostQuery& q) {
          // Rank and rank limit are logged too, because the lam-alef decorator replaces both when
          // it asks for the letters.
          note("label", q.position, q.hypothesis, q.rank, q.label, q.classIndex, q.rankLimit);
          return 10 * q.label;
        },
    .firstCandidateDetail = [](Context&, Self*, i32 p, u32 h) { return f32(100 * p + 10 * h); },
    .classIndexLimit = always<77>,
};

class DecoratorTest : public testing::Test {
 protected:
  // The log outlives a test, so it is emptied here. Witness has to be registered before the
  // derived fixtures create one.
  DecoratorTest() {
    EXPECT_TRUE(engine.registerType(describe<Witness>(KindConcrete, TypeId::CandidateModel)));
    asked.clear();
  }
  // Runs one step from a cost of 0 with no effective bound, and leaves the resulting cost in the
  // member for the test to read. The step is taken by value, so the caller's stays as it was.
  bool addStep(CandidateModel& model, PathStep step, bool capped = false) {
    cost = 0;
    step.cost = &cost;
    step.bound = CostImpossible;
    // The model gets the step by reference and may rewrite it to ask its inner model. This copy
    // shows that it puts the fields back before it returns, whether the step was possible or not.
    const PathStep before = step;
    const bool possible = capped ? model.addStepCostCapped(ctx, step) : model.addStepCost(ctx, step);
    const auto fieldsOf = [](const PathStep& s) {
      return std::tuple(s.position, s.previousPosition, s.hypothesis, s.previousHypothesis, s.currentClass,
                        s.previousClass, s.column, s.row, s.kind, s.label, s.previousLabel);
    };
    EXPECT_EQ(fieldsOf(step), fieldsOf(before));
    return possible;
  }

  CandidateEngine engine;
  // Refers into the engine, which therefore has to be declared first.
  Context& ctx = engine.ctx;
  LinguisticGraph graph{};
  Cost cost = 0;
};

// ---- lam-alef ----

const std::string Lam = "\u0644", Alef = "\u0627", HamzaAlef = "\u0623", MaddaAlef = "\u0622";

/// Lam has shape 11 and category 1, alef 12 and 2; the alef with madda has no class.
struct ArabicRecognizer : CharacterRecognizer {
  ClassModel classes;
  Methods table{};
  explicit ArabicRecognizer(Context& ctx) {
    methodTable = &table.object;
    // The first array is indexed by label and gives a slot, the other two are indexed by slot.
    // Lam, label 1, leads to slot 1 and so to shape 11 and category 1; label 5, the alef with
    // madda, has slot -1 and thus no class.
    EXPECT_TRUE(classes.labelSlots[0].assign(ctx, std::array<i8, 7>{0, 1, 2, 0, 0, -1, 0}) &&
                classes.slotShape.assign(ctx, std::array<u8, 3>{10, 11, 12}) &&
                classes.slotGroupValue.assign(ctx, std::array<u32, 3>{0, 1, 2}));
    table.getLabelClasses = [](Context&, CharacterRecognizer* self) -> const ClassModel* {
      return &static_cast<ArabicRecognizer*>(self)->classes;
    };
    // Fails for position 99 alone, which lets a test break the first half of a split step: a
    // ligature at position 100 has its lam at 99.
    table.selectSegment = [](Context&, CharacterRecognizer*, i32 p, i32 span, u8 costsOnly, LinguisticGraph*) -> i32 {
      note("select", p, span, costsOnly);
      return p != 99;
    };
  }
};

class LamAlefTest : public DecoratorTest {
 protected:
  // Numbered in the order of the entries given to the bench below, so both lists must change
  // together. WithoutAlef lacks its second letter in the alphabet; WithoutClass has both letters,
  // but its alef has no class.
  enum : Label { X, LamLabel, AlefLabel, Ligature, WithoutAlef, MaddaLabel, WithoutClass };
  LamAlefTest() {
    // Wrapping puts the decorator into model, with the Witness inside, so later calls through
    // model reach the decorator first.
    EXPECT_TRUE(wrapObject(ctx, model, TypeId::SpecialLabelCandidateModel) && model->attach(ctx, b.attachment));
  }
  Bench b{engine,
          {{"x", 0.125},
           {Lam, 0.5},
           {Alef, 0.25},
           {Lam + Alef, 0},
           {Lam + HamzaAlef, 0},
           {MaddaAlef, 0.0625},
           {Lam + MaddaAlef, 0}}};
  ArabicRecognizer recognizer{ctx};
  Owned<CandidateModel> model = create<Witness>(ctx);
};

TEST_F(LamAlefTest, SplitsStepsIntoThoseOfTheLetters) {
  // A step from position 3 whose classes, 20 and 21, differ from the letters' shapes, 11 and 12,
  // so the log tells a replaced class from one passed on.
  const auto step = [&](u16 previousHypothesis, Label previous, u16 hypothesis, Label label, i32 position = 5) {
    return PathStep{.position = position,
                    .previousPosition = 3,
                    .hypothesis = hypothesis,
                    .previousHypothesis = previousHypothesis,
                    .currentClass = 21,
                    .previousClass = 20,
                    .column = 5,
                    .row = 4,
                    .kind = StepKind::Space,
                    .recognizer = &recognizer,
                    .label = label,
                    .previousLabel = previous,
                    .costsOnly = 1};
  };
  // In the log: position, hypothesis, label, shape and category before; the kind; the same five of the new label.
  EXPECT_TRUE(addStep(*model, step(0, X, 2, Ligature)));
  // At hypothesis 2 even a ligature is passed on unchanged; only hypothesis 1 stands for the split
  // form.
  EXPECT_EQ(takeLog(), Log{"step 3 0 0 20 4 2 5 2 3 21 5"});
  EXPECT_TRUE(addStep(*model, step(1, Ligature, 0, X), true));
  // When a ligature is left, its alef becomes the previous label: hypothesis 1 turns into 0, label
  // 3 into 2, and class and category into 12 and 2. The rest, and the choice of the capped method,
  // stay.
  EXPECT_EQ(takeLog(), Log{"capped 3 0 2 12 2 2 5 0 0 21 5"});
  EXPECT_TRUE(addStep(*model, step(0, X, 1, Ligature)));
  // Entering a ligature takes two steps. The lam goes to position 4 and keeps the predecessor and
  // the kind of the whole step; the alef goes to position 5 with the lam before it and kind 0.
  // Each letter's segment is selected before its step is priced.
  EXPECT_EQ(takeLog(),
            (Log{"select 4 0 1", "step 3 0 0 20 4 2 4 0 1 11 1", "select 5 0 1", "step 3 0 1 11 1 0 5 0 2 12 2"}));
  EXPECT_EQ(cost, 30);

  // The lam's segment at position 99 cannot be selected, so the inner model gets no step at all.
  EXPECT_FALSE(addStep(*model, step(0, X, 1, Ligature, 100)));
  EXPECT_EQ(takeLog(), Log{"select 99 0 1"});
  // Labels that do not split into two letters with classes are refused both on entering and on
  // leaving hypothesis 1. The empty log afterwards shows that this is decided before any segment
  // is selected.
  for (const Label label : {Label(X), Label(WithoutAlef), Label(WithoutClass), LabelNone}) {
    EXPECT_FALSE(addStep(*model, step(0, X, 1, label)) || addStep(*model, step(1, label, 0, X))) << label;
  }
  EXPECT_EQ(takeLog(), Log{});

  // One ligature after another.
  EXPECT_TRUE(addStep(*model, step(1, Ligature, 1, Ligature)));
  // Both rules at once: the alef of the first ligature precedes the lam of the second.
  EXPECT_EQ(takeLog(),
            (Log{"select 4 0 1", "step 3 0 2 12 2 2 4 0 1 11 1", "select 5 0 1", "step 3 0 1 11 1 0 5 0 2 12 2"}));
}

TEST_F(LamAlefTest, AnswersForALigatureByItsLetters) {
  // A product over the two letters, each asked at hypothesis 0: lam at position 4 gives 401, alef
  // at position 5 gives 502.
  EXPECT_EQ(model->candidateProbability(ctx, 5, 1, Ligature), 401 * 502);
  EXPECT_EQ(model->candidateDetail(ctx, 5, 1, Ligature, 1), 1401 * 1502);
  // A label that does not split has probability and detail 0; both terms are non-negative, so the
  // sum tests them together.
  EXPECT_EQ(model->candidateProbability(ctx, 5, 1, WithoutAlef) + model->candidateDetail(ctx, 5, 1, X, 0), 0);
  EXPECT_EQ(model->candidateProbability(ctx, 5, 2, Ligature), 523);
  EXPECT_EQ(model->firstCandidateDetail(ctx, 5, 0), 500);
  // Passed on, this would be 520. Instead the first details of positions 4 and 5 are multiplied.
  EXPECT_EQ(model->firstCandidateDetail(ctx, 5, 2), 400 * 500);
  EXPECT_EQ(model->candidateLabel(ctx, 5, 0, 1), 501);
  EXPECT_EQ(model->candidateLabel(ctx, 5, 1, 1), LabelNone);
  // Each letter is asked for by label: rank 7 becomes 65535, the rank limit 1 becomes 0, and class
  // 3 gives way to the letter's own shape. The costs 10 and 20 add up.
  EXPECT_EQ(model->labelCost(ctx, {&recognizer, 5, 1, 7, Ligature, 3, 1}), 30);
  EXPECT_EQ(takeLog(), (Log{"label 4 0 65535 1 11 0", "label 5 0 65535 2 12 0"}));
  EXPECT_EQ(model->labelCost(ctx, {&recognizer, 5, 1, 7, X, 3, 1}), CostImpossible);

  f32 weight;
  std::array<u8, 3> mask{};
  model->allowedLabels(ctx, 5, 1, mask.data(), 2);
  // All labels within the given count of 2 are let through; the third byte, beyond it, stays
  // untouched.
  EXPECT_EQ(mask, (std::array<u8, 3>{1, 1, 0}));
  EXPECT_TRUE(!model->stateWeight(ctx, 5, 1, &weight) && model->setOptionA(ctx, 1) && !model->workMask(ctx));
  EXPECT_TRUE(model->evaluatePosition(ctx, 5, 1, 0, &graph, nullptr, nullptr) &&
              model->evaluatePosition(ctx, 5, 0, 1, &graph, nullptr, nullptr));
  // Only the evaluation with span 0 reaches the inner model, and without the graph: the last
  // number is 0 although both calls passed one.
  EXPECT_EQ(takeLog(), Log{"evaluate 5 0 1 0"});
  EXPECT_EQ(model->classIndexLimit(ctx), 77);
}

TEST_F(LamAlefTest, FilterLetsTheLettersOfAllowedLigaturesThrough) {
  // Lam + Alef is not filtered out, so its two letters must still get costs. The alef with madda
  // belongs to no ligature that is left and drops out.
  for (const std::string& text : {Lam, Alef, MaddaAlef, Lam + MaddaAlef}) b.filterOut(text);
  b.addInk(Tick);
  Owned<CandidateModel> pattern = create<InkCandidateModel>(ctx, std::move(b.parameters));
  ASSERT_TRUE(wrapObject(ctx, pattern, TypeId::SpecialLabelCandidateModel));
  ASSERT_TRUE(b.attachCopyOf(pattern.get()) && b.runTo());
  EXPECT_EQ(b.costs(), (Costs{{"x", Eighth}, {Lam, Half}, {Alef, Quarter}}));
  const TextCursor lam = wholeTextCursor(utf8Text(ctx, Lam));
  // The filter itself still refuses the lam, so the letters were let through by the decorator and
  // not by a changed filter.
  EXPECT_FALSE(b.filter->isTextAllowed(ctx, &lam));
  // Without a filter the alef with madda comes back as the fourth label. The ligatures have a
  // share of 0 and get no cost of their own.
  ASSERT_TRUE(b.model->setLabelFilter(ctx, nullptr) && b.model->reset(ctx) && b.runTo());
  EXPECT_EQ(b.costs().size(), 4u);
  b.model.reset();
  // Every round drops its model after the result is known, so the next one starts without
  // leftovers of a failed attachment.
  forEachFailingAllocation(engine, [&] {
    const bool done = b.attachCopyOf(pattern.get()) && b.runTo();
    b.model.reset();
    return done;
  });
}

// ---- terminal label ----

/// Five positions and the hidden final one; hypothesis h has span h.
struct RangeLattice : HypothesisLattice {
  u32 shownCount = 5;
  // Positions 3 and 4 are left without a mark on purpose; for them the lattice reports nothing and
  // writes nothing.
  std::map<i32, std::pair<InkMark, f32>> marks = {
      {0, {InkMark::StruckOut, 0.625f}}, {1, {InkMark::Retraced, 1}}, {2, {InkMark::StruckOut, 0.9f}}};
  Methods table{};
  RangeLattice() {
    methodTable = &table.object;
    table.positionCount = [](Context&, Self* self) { return static_cast<RangeLattice*>(self)->shownCount; };
    table.spanOf = [](Context&, Self*, i32, u32 h) { return u8(h); };
    table.groupLabelKind = [](Context&, Self* self, i32 p, i32, InkMark* mark, f32* weight) -> i32 {
      const auto& all = static_cast<RangeLattice*>(self)->marks;
      if (all.contains(p)) std::tie(*mark, *weight) = all.at(p);
      return all.contains(p);
    };
    // Writes the positions from p - h to p as keys, as many as fit, but returns the full h + 1.
    // The mask cuts positions before the start to 21 bits: with p = 1 and h = 3 the first key is
    // -2, stored as 0x1FFFFE.
    table.packLabelKey = [](Context&, Self*, i32 p, i32 h, u8, SegmentEntry* out, u32 capacity) {
      for (i32 k = 0; k <= h && u32(k) < capacity; k++) out[k] = {.key = u32(p - h + k) & 0x1FFFFF};
      return u32(h + 1);
    };
  }
};

class TerminalLabelTest : public DecoratorTest {
 protected:
  static constexpr Label End = 1;
  // In units of 8192 these are 15, 20, 20 and 10. Covered is what a skipped letter costs when it
  // accounts for a left-out position, Extra when none remains for it, and Plain the price of
  // leaving out unmarked ink.
  static constexpr Cost Covered = 122880, Extra = 163840, Plain = 163840, HalfStruck = 81920;
  TerminalLabelTest() {
    b.attachment.lattice = &lattice;
    EXPECT_TRUE(wrapObject(ctx, model, TypeId::TerminalLabelCandidateModel,
                           TerminalLabelCandidateModel::Parameters{model.get(), 2, 6}) &&
                model->attach(ctx, b.attachment));
  }
  // Span 0 comes first, since that is the evaluation the decorator passes to the inner model; the
  // longer span then builds on it.
  void evaluate(i32 position, u8 span) {
    EXPECT_TRUE(model->evaluatePosition(ctx, position, 0, 0, &graph, nullptr, nullptr) &&
                model->evaluatePosition(ctx, position, span, 0, &graph, nullptr, nullptr));
  }
  // Costs for 0 to 5 skipped letters. Six must be refused with an impossible cost, which is
  // checked and then removed. The label is left at its default, which adds nothing to the price.
  std::vector<Cost> skipCosts(i32 position, u8 span) {
    evaluate(position, span);
    std::vector<Cost> costs;
    for (u8 skipped = 0; skipped <= 6; skipped++) {
      EXPECT_EQ(addStep(*model, {.position = position, .span = span, .skipCount = skipped}), skipped < 6);
      costs.push_back(cost);
    }
    EXPECT_EQ(costs.back(), CostImpossible);
    costs.pop_back();
    return costs;
  }

  Bench b{engine, {{"x", 0.5}, {"\x03", 0}}};
  RangeLattice lattice;
  Owned<CandidateModel> model = create<Witness>(ctx);
};

TEST_F(TerminalLabelTest, PricesSkippedLettersAndLeftOutInk) {
  EXPECT_EQ(skipCosts(3, 0), (std::vector{0, Extra, 2 * Extra, 3 * Extra, 4 * Extra, 5 * Extra}));
  // Positions 0 to 2 cost half, all and nothing.
  EXPECT_EQ(skipCosts(3, 3), (std::vector{HalfStruck + Plain, Covered + HalfStruck, 2 * Covered, 3 * Covered,
                                          3 * Covered + Extra, 3 * Covered + 2 * Extra}));
  // The one position left out is 3, which has no mark and costs the full price.
  EXPECT_EQ(skipCosts(4, 1)[0], Plain);
  EXPECT_EQ(skipCosts(1, 2)[1], Covered) << "reaches before the start";

  // New ink, and a window of more than twenty positions.
  lattice.marks.clear();
  lattice.shownCount = 50;
  // The marks were already read for the old ink, so the model is reset before it is asked about
  // the new.
  ASSERT_TRUE(model->reset(ctx));
  EXPECT_EQ(skipCosts(3, 3)[0], 3 * Plain);
  EXPECT_EQ(skipCosts(40, 30)[2], 28 * Plain + 2 * Covered);
}

TEST_F(TerminalLabelTest, APlainSearchSkipsNothing) {
  evaluate(3, 0);
  // With span -1 a plain search may pass the skipped letter. A span of 1, or a skipped letter at
  // the default span, is refused with an impossible cost.
  EXPECT_TRUE(addStep(*model, {.position = 3, .span = -1, .skipCount = 1, .costsOnly = 1}));
  EXPECT_FALSE(addStep(*model, {.position = 3, .span = 1, .costsOnly = 1}));
  EXPECT_FALSE(addStep(*model, {.position = 3, .skipCount = 1, .costsOnly = 1}));
  EXPECT_EQ(cost, CostImpossible);
  // The capped method does accept the skipped letter and charges it: Extra plus 20 for label 2.
  EXPECT_TRUE(addStep(*model, {.position = 3, .label = 2, .skipCount = 1, .costsOnly = 1}, true));
  EXPECT_EQ(cost, Extra + 20);
  EXPECT_FALSE(addStep(*model, {.position = 3, .label = 9}));
  // A longer hypothesis is impossible under a rank limit; without one the inner model's 20 comes
  // back.
  EXPECT_EQ(model->labelCost(ctx, {.position = 3, .hypothesis = 1, .label = 2, .rankLimit = 1}), CostImpossible);
  EXPECT_EQ(model->labelCost(ctx, {.position = 3, .hypothesis = 1, .label = 2}), 20);
}

TEST_F(TerminalLabelTest, OnlyTheEndOfTextStandsOnTheFinalPosition) {
  // The final position 5 is once hidden and once counted among six; the answers must be the same.
  for (const u8 hideEnd : {1, 0}) {
    lattice.shownCount = 6 - hideEnd;
    model->setEndOption(ctx, &hideEnd);
    evaluate(4, 2);
    f32 weight;
    EXPECT_TRUE(model->stateWeight(ctx, 4, 2, &weight));
    model->allowedLabels(ctx, 4, 2, nullptr, 0);
    // The weight is asked for at hypothesis 0 whatever the span, while the allowed labels keep
    // hypothesis 2.
    EXPECT_EQ(takeLog(), (Log{"evaluate 4 0 0 1", "weight 4 0", "allowed 4 2"}));
    // All four go to hypothesis 0. Passed on with hypothesis 2, each term would be 20 higher.
    EXPECT_EQ(model->candidateLabel(ctx, 4, 2, 1) + model->candidateProbability(ctx, 4, 2, 1) +
                  model->candidateDetail(ctx, 4, 2, 1, 1) + model->firstCandidateDetail(ctx, 4, 2),
              401 + 401 + 1401 + 400);

    evaluate(5, 1);
    std::array<u8, 3> mask = {0, 0, 1};
    model->allowedLabels(ctx, 5, 0, mask.data(), 3);
    // Only the bit of the end label is set; what the mask held before is kept.
    EXPECT_EQ(mask, (std::array<u8, 3>{0, 1, 1}));
    EXPECT_TRUE(addStep(*model, {.position = 5, .label = End}) && cost == Plain);
    // The step counts as possible although its cost is not, so here the result alone does not tell
    // whether a label fits.
    EXPECT_TRUE(addStep(*model, {.position = 5, .label = 0}, true) && cost == CostImpossible);
    EXPECT_EQ(model->labelCost(ctx, {.position = 5, .label = End}), 0);
    EXPECT_EQ(model->labelCost(ctx, {.position = 5, .label = 0}), CostImpossible);
    EXPECT_EQ(model->candidateLabel(ctx, 5, 0, 0), LabelNone);
    EXPECT_FALSE(model->stateWeight(ctx, 5, 0, &weight) || model->candidateProbability(ctx, 5, 0, End) != 0 ||
                 model->candidateDetail(ctx, 5, 0, End, 0) != 0 || model->firstCandidateDetail(ctx, 5, 0) != 0);
    // Nothing about the final position reached the inner model.
    EXPECT_EQ(takeLog(), Log{});
  }
}

TEST_F(TerminalLabelTest, FlagsTheInkThatALabelLeavesOut) {
  evaluate(4, 0);
  // Gives the flags of the entries as digits, from the earliest position to the letter's own. The
  // returned count must be span + 1 even if the entries do not fit.
  const auto flags = [&](i32 position, i32 span, u8 skipped, u32 capacity = 8) {
    std::vector<SegmentEntry> entries(capacity);
    EXPECT_EQ(model->packLabelKey(ctx, position, span, skipped, entries.data(), capacity), u32(span + 1));
    std::string all;
    for (u32 i = 0; i < std::min<u32>(span + 1, capacity); i++) all += char('0' + entries[i].flags);
    return all;
  };
  // An odd digit means that the ink is left out; struck-out ink then has 3, retraced ink 5 and
  // unmarked ink 1. The letter's own position 4 has 0.
  EXPECT_EQ(flags(4, 4, 0), "35310");
  EXPECT_EQ(flags(4, 4, 1), "35300") << "of equal costs the earlier is left out";
  // Three letters take positions 1, 3 and 0, the dearest. Taken ink loses its flags, except that
  // retraced ink keeps the 4.
  EXPECT_EQ(flags(4, 4, 3), "04300");
  EXPECT_EQ(flags(4, 4, 9), "04000");
  EXPECT_EQ(flags(4, 4, 0, 3), "350");
  EXPECT_EQ(flags(4, 4, 0, 0), "");
  // A span that reaches before the start flags no ink as left out, but the retraced ink at the
  // letter's own position 1 still shows its 4.
  EXPECT_EQ(flags(1, 3, 0), "0004");
}

TEST_F(DecoratorTest, StoresItsInnerModelAndRefusesOtherObjects) {
  Bench b(engine, {{"x", 0.5}});
  b.addInk(Tick);
  b.lattice.table.groupLabelKind = ignored;
  Owned<CandidateModel> pattern = create<InkCandidateModel>(ctx, std::move(b.parameters));
  // Two layers, the terminal decorator around the lam-alef one, so that copying and storing have
  // to follow the chain down to the ink model.
  ASSERT_TRUE(wrapObject(ctx, pattern, TypeId::SpecialLabelCandidateModel) &&
              wrapObject(ctx, pattern, TypeId::TerminalLabelCandidateModel,
                         TerminalLabelCandidateModel::Parameters{pattern.get(), 1, 1}));
  // Drops the attached copy before it returns, as it is called many times over the same bench.
  const auto use = [&](CandidateModel* model) {
    const bool done = b.attachCopyOf(model) && b.runTo() && b.stepCost("x") == Half;
    b.model.reset();
    return done;
  };
  ASSERT_TRUE(use(pattern.get()));
  forEachFailingAllocation(engine, [&] { return use(pattern.get()); });
  // The engine takes the model over from pattern, which must not be used from here on.
  host::Object object = engine.adopt(pattern.give());
  // What use returns is ignored: a loaded object may fail to attach or run, but it has to survive
  // the attempt.
  sweepStoredForm(engine, object, [&](host::Object& loaded) { use(loaded.as<CandidateModel>()); });

  for (const u32 typeId : {TypeId::SpecialLabelCandidateModel, TypeId::TerminalLabelCandidateModel}) {
    // The stored bytes hold an alphabet where the inner model belongs.
    EXPECT_FALSE(engine.load(StoredBytes(typeId, 256).addAll(*engine.save(b.alphabet)).bytes()));
    EXPECT_FALSE(engine.create(typeId, &b, 3));
    // Created without parameters the decorator exists but has no inner model, and this shows only
    // when it is attached.
    EXPECT_FALSE(engine.create(typeId).as<CandidateModel>()->attach(ctx, b.attachment));
  }
}

}  // namespace
}  // namespace tavorine
