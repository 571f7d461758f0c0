// The two views over a chain of four typed letters, with a space before the third.
#include "lattice/lam_alef_lattice_view.h"
#include "lattice/lattice_range_view.h"
#include "stroke_scene.h"
#include "support/lam_alef_steps.h"
#include "support/stored_bytes.h"
#include "support/stored_form_sweep.h"

namespace tavorine {
namespace {

using Log = std::vector<std::string>;

// Five typed labels give four positions, as the space has no node. The member inner keeps the
// address of the plain lattice, because wrapObject puts the view in its place in lattice.
struct Chain : StrokeScene {
  explicit Chain(u32 viewId) {
    know<LamAlefLatticeView>(TypeId::HypothesisLattice);
    know<LatticeRangeView>(3);
    for (const Label label : {SmallA, SmallA, TypedSpace, SmallA, SmallA}) type(label);
    latticeParameters.spanClasses = 1;
    lattice = create<PositionLattice>(ctx, latticeParameters);
    inner = lattice.get();
    EXPECT_TRUE(viewId == TypeId::LatticeRangeView
                    ? wrapObject(ctx, lattice, viewId, LatticeRangeView::Parameters{inner, 0x103})
                    : wrapObject(ctx, lattice, viewId));
    EXPECT_TRUE(attach() && run());
  }
  // The lattice belongs to the base and would outlive spy, a member of this struct, to which the
  // inner lattice's method table may point. It therefore has to go first.
  ~Chain() { lattice.reset(); }

  /// The inner pre-check of spaces is logged, and is open only for a step from a b.
  void spyOnPrechecks() {
    spy.precheckStep2 = [](Context&, HypothesisLattice*, PathStep& step) -> i8 {
      SplitRecognizer::logStep(step);
      return step.previousLabel == TallB ? PrecheckOpen : PrecheckAccepted;
    };
    // The table in spy is a copy held by this object, so other lattices keep the real pre-check.
    inner->methodTable = &spy.object;
  }
  // The call returns how many of the 4 places are left, so the difference is the number of labels.
  // Hypothesis 1 at position 3 is taken to follow position 1, hypothesis 0 to follow position 2.
  i32 separatorCount(i32 position, u16 hypothesis) {
    Label labels[4];
    return 4 - lattice->separatorLabelsBefore(ctx, labels, 4, position - hypothesis - 1, 1, SmallA, position,
                                              hypothesis, SmallA, MarkerKind::WordBreak);
  }

  HypothesisLattice* inner;
  HypothesisLattice::Methods spy = PositionLattice::table;
};

TEST(LamAlefLatticeView, OffersPairsOfNodes) {
  Chain chain(TypeId::LamAlefLatticeView);
  Context& ctx = chain.ctx;
  HypothesisLattice& view = *chain.lattice;
  EXPECT_EQ(view.positionCount(ctx), 4u);
  EXPECT_EQ(view.hypothesisCount(ctx, 0), 1);
  EXPECT_EQ(view.spanLimitAt(ctx, 3), 2);
  EXPECT_EQ(view.successorAt(ctx, 0, 0, 1, 0), 1);
  EXPECT_EQ(view.predecessorAt(ctx, 1, 1, 0), StartHypothesis);
  EXPECT_EQ(view.nodeOf(ctx, 3, 0), 3u);
  // Hypothesis 1 at position 3 is the pair of letters 2 and 3. It has no node of its own, but its
  // keys run from the start of letter 2 to the end of letter 3, 64 to 99. The space stands before
  // letter 2, so the pair has it in front and letter 3 alone does not.
  EXPECT_EQ(view.nodeOf(ctx, 3, 1), NoNode);
  EXPECT_EQ(view.startKeyOf(ctx, 3, 1), 2 << 5);
  EXPECT_EQ(view.endKeyOf(ctx, 3, 1), 3 << 5 | 3);
  EXPECT_EQ(chain.separatorCount(3, 1), 1);
  EXPECT_EQ(chain.separatorCount(3, 0), 0);
  EXPECT_TRUE(chain.prepareAll());  // a model may ask about the node that there is not
  EXPECT_EQ(chain.model->hypothesisCost(ctx, 3, 1, 0), 0);
}

TEST(LamAlefLatticeView, ChecksTheLettersOfALigature) {
  // A pair before the step is asked about as its alef, and one with another label is refused
  // unasked. A new pair takes two inner steps, lam and then alef, and both must be accepted: after
  // TallB the first is only open, so the answer is a refusal and the second is not asked.
  const struct {
    u16 previousHypothesis, hypothesis;
    Label previousLabel;
    Log asked;
    i8 answer;
  } cases[] = {
      {0, 0, TallB, {"2/0 other 0 0 then 3/0 other 0 0"}, PrecheckOpen},
      {1, 0, ArabicLamAlef, {"2/0 alef 2 2 then 3/0 other 0 0"}, PrecheckAccepted},
      {1, 0, SmallA, {}, PrecheckRefused},
      {0, 1, TallB, {"select 2/0", "1/0 other 0 0 then 2/0 lam 1 0"}, PrecheckRefused},
      {1,
       1,
       ArabicLamAlef,
       {"select 2/0", "1/0 alef 2 2 then 2/0 lam 1 0", "select 3/0", "2/0 lam 1 0 then 3/0 alef 2 2"},
       PrecheckAccepted},
  };
  for (const auto& one : cases) {
    Chain chain(TypeId::LamAlefLatticeView);
    chain.spyOnPrechecks();
    SplitRecognizer recognizer(chain);
    PathStep step = recognizer.stepBetween(one.previousHypothesis, one.hypothesis);
    step.previousLabel = one.previousLabel;
    EXPECT_EQ(chain.lattice->precheckStep(chain.ctx, step), one.answer);
    EXPECT_EQ(recognizer.log, one.asked);
  }
}

TEST(LatticeRangeView, OffersRunsAndAnEnd) {
  Chain chain(TypeId::LatticeRangeView);
  Context& ctx = chain.ctx;
  HypothesisLattice& view = *chain.lattice;
  EXPECT_EQ(view.positionCount(ctx), 4u);
  const u8 show = 0;
  view.setEndOption(ctx, &show);
  // An option of 0 adds the end, as position 4 behind the four letters.
  EXPECT_EQ(view.positionCount(ctx), 5u);
  EXPECT_EQ(view.hypothesisCount(ctx, 1), 2);
  EXPECT_EQ(view.hypothesisCount(ctx, 4), 3);
  EXPECT_EQ(view.spanClassesAt(ctx, -1), 3);
  // Hypothesis 2 at position 3 is still letter 3 alone; the number tells how many letters the step
  // skips.
  EXPECT_EQ(view.nodeOf(ctx, 3, 2), 3u);
  EXPECT_EQ(view.startKeyOf(ctx, 3, 2), 3 << 5);
  EXPECT_EQ(chain.separatorCount(3, 1), 1);
  EXPECT_EQ(chain.separatorCount(3, 2), 0);

  // The end has no ink, and may be asked about like any position.
  InkMark mark;
  f32 weight;
  EXPECT_EQ(view.nodeOf(ctx, 4, 0), NoNode);
  EXPECT_EQ(view.endKeyOf(ctx, 4, 0), -1);
  EXPECT_FALSE(view.groupLabelKind(ctx, 4, 0, &mark, &weight));
  EXPECT_FALSE(view.separatorMarkAt(ctx, 4));
  EXPECT_EQ(chain.separatorCount(4, 0), 0);
  view.setHypothesisMark(ctx, 1, 4, 2, SmallA);

  SegmentEntry entries[3] = {};
  // Three entries are needed but only two fit: the result tells the need, and the third entry
  // stays 0.
  EXPECT_EQ(view.packLabelKey(ctx, 100, 2, 0, entries, 2), 3u);
  EXPECT_EQ((std::array{entries[0].key, entries[1].key, entries[2].key}), (std::array<u64, 3>{98, 99, 0}));

  chain.spyOnPrechecks();
  SplitRecognizer recognizer(chain);
  PathStep step = recognizer.stepBetween(1, 1);
  view.precheckStep(ctx, step);
  EXPECT_EQ(recognizer.log, Log{"1/0 other 0 0 then 3/0 other 0 0"});
  // The inner lattice was asked with 0 for both hypotheses, so the view must put the step's own
  // numbers, 1 and 1, back afterwards.
  EXPECT_EQ(step.hypothesis + step.previousHypothesis, 2);

  EXPECT_EQ(createInnerObject(ctx, &view, nullptr)->hypothesisCount(ctx, 7), 3);
  view.clear(ctx);
  EXPECT_EQ(view.positionCount(ctx), 0u);
}

TEST(LatticeViews, StoredForms) {
  Chain chain(TypeId::LatticeRangeView);
  ASSERT_TRUE(wrapObject(chain.ctx, chain.lattice, TypeId::LamAlefLatticeView));
  host::Object both = chain.engine.adopt(chain.lattice.give());
  sweepStoredForm(chain.engine, both);

  // The bytes of a model are put where a view expects its inner lattice, and loading must fail for
  // both views.
  host::Object model = chain.engine.adopt(chain.model.give());
  for (const u32 view : {TypeId::LamAlefLatticeView, TypeId::LatticeRangeView}) {
    EXPECT_FALSE(chain.engine.load(StoredBytes(view, 256).addAll(*chain.engine.save(model)).bytes()));
  }
}

}  // namespace
}  // namespace tavorine
