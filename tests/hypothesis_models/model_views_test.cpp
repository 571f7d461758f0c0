// The two views of a hypothesis model, over one that tells what it is asked.
#include <gtest/gtest.h>

#include "hypothesis_models/views/lam_alef_model_view.h"
#include "hypothesis_models/views/special_label_model_view.h"
#include "hypothesis_models/whole_stroke_model.h"
#include "model_tables.h"
#include "support/lam_alef_steps.h"

namespace tavorine {
namespace {

using Log = std::vector<std::string>;

// Makes a 684 and wraps it, after which the owner holds the view and the 684 is its inner model.
// If either step fails, the result is null.
template <class View>
Owned<HypothesisModel> makeView(LatticeScene& scene) {
  scene.know<View>();
  Owned<HypothesisModel> model = scene.makeModel<HypothesisModel684>({.gapSlope = 4, .joinCostCap = 99});
  return model && wrapObject(scene.ctx, model, View::typeId) ? std::move(model) : Owned<HypothesisModel>();
}

/// Four groups. The inner model's steps are logged and cost 10, those of its geometry 1000.
template <class View>
struct Viewed : LatticeScene {
  Viewed() {
    for (int i = 0; i < 4; i++) addLine({boxStroke(0, 0, 9, 9), boxStroke(20, 0, 29, 9)});
    model = makeView<View>(*this);
    // Both lambdas are without captures, as the table holds plain function pointers; the log is
    // therefore reached through a static function. The flag raised for lam shows whether a view
    // passes labelsOutside on.
    spy.addStepCost = [](Context&, HypothesisModel*, PathStep& step) -> i32 {
      SplitRecognizer::logStep(step);
      step.labelsOutside |= step.label == ArabicLam;
      return addToStep(step, 10);
    };
    spy.addStepGeometryCost = [](Context&, HypothesisModel*, PathStep& step) -> i32 { return addToStep(step, 1000); };
    // The spy is a copy of the real table with two entries exchanged, so the other methods work as
    // usual. It is put in place before attach and run.
    static_cast<View*>(model.get())->inner()->methodTable = &spy.object;
    EXPECT_TRUE(attach() && run());
  }
  // The model sits in the base class, which is destroyed after the members. Without this reset it
  // would be released through a method table that no longer exists.
  ~Viewed() { model.reset(); }

  HypothesisModel::Methods spy = HypothesisModel684::table;
  SplitRecognizer recognizer{*this};
};

// Hypothesis 1 covers two nodes. When it is priced, the view asks for lam on node 2 and alef on
// node 3, so 10 + 10 = 20. When it stands before the step, its alef alone is named as the previous
// label, which leaves one question and a cost of 10.
TEST(LamAlefModelView, PricesTheLettersOfALigature) {
  const struct {
    u16 previousHypothesis, hypothesis;
    Log asked;
    Cost cost;
  } cases[] = {
      {0, 0, {"2/0 other 0 0 then 3/0 other 0 0"}, 10},
      {1, 0, {"2/0 alef 2 2 then 3/0 other 0 0"}, 10},
      {0, 1, {"select 2/0", "1/0 other 0 0 then 2/0 lam 1 0", "select 3/0", "2/0 lam 1 0 joins 3/0 alef 2 2"}, 20},
      {1, 1, {"select 2/0", "1/0 alef 2 2 then 2/0 lam 1 0", "select 3/0", "2/0 lam 1 0 joins 3/0 alef 2 2"}, 20},
  };
  for (const auto& one : cases) {
    Viewed<LamAlefModelView> scene;
    PathStep step = scene.recognizer.stepBetween(one.previousHypothesis, one.hypothesis), before = step;
    EXPECT_TRUE(scene.model->addStepCostPlain(scene.ctx, step));
    EXPECT_EQ(*step.cost, one.cost);
    EXPECT_EQ(scene.recognizer.log, one.asked);
    EXPECT_EQ(step.labelsOutside, one.hypothesis);

    // Pricing must leave the step as it was, as far as the log shows it.
    scene.recognizer.log.clear();
    SplitRecognizer::logStep(step);
    SplitRecognizer::logStep(before);
    EXPECT_EQ(scene.recognizer.log[0], scene.recognizer.log[1]);
  }
}

TEST(LamAlefModelView, RefusesWhatCannotBeSplit) {
  Viewed<LamAlefModelView> scene;
  const auto geometryOf = [&](Label label) {
    // The recognizer's steps share this sum, so it starts from 0 for each question.
    scene.recognizer.cost = 0;
    PathStep step = scene.recognizer.stepBetween(0, 1);
    step.label = label;
    const bool possible = scene.model->addStepGeometryCost(scene.ctx, step);
    return CostAnswer{*step.cost, possible};
  };
  EXPECT_EQ(geometryOf(ArabicLamAlef), CostAnswer{2000});
  for (const Label label : {Label(SmallA), Label(ArabicLamMadda), LabelNone}) EXPECT_EQ(geometryOf(label), Refused);
  // The second letter is refused after the first was priced, so the 1000 of the first stays in the
  // sum.
  scene.recognizer.refusedPosition = 3;
  EXPECT_EQ(geometryOf(ArabicLamAlef), (CostAnswer{1000, false}));
  // An alef without a slot is noticed before either letter is priced, which is why the cost stays
  // 0.
  scene.recognizer.classes.labelSlots[0][ArabicAlef] = -1;
  EXPECT_EQ(geometryOf(ArabicLamAlef), Refused);
}

TEST(SpecialLabelModelView, LetsSomeStepsPass) {
  Viewed<SpecialLabelModelView> scene;
  EXPECT_EQ(scene.positionCount(), 4);  // its groups stay whole
  const auto costOf = [&](i32 position, Label previousLabel, Label label) {
    scene.recognizer.cost = 0;
    PathStep step = scene.recognizer.stepBetween(0, 0);
    step.position = position;
    step.previousLabel = previousLabel;
    step.label = label;
    // Spacing adds 10 and geometry 1000, so the sum tells which of the two the view let pass.
    EXPECT_TRUE(scene.model->addStepCostPlain(scene.ctx, step) && scene.model->addStepGeometryCost(scene.ctx, step));
    return *step.cost;
  };
  // Before the steps are prepared the last position is charged like the others; afterwards it is
  // free.
  EXPECT_EQ(costOf(3, SmallA, SmallA), 1010);
  ASSERT_TRUE(scene.prepareAll());
  EXPECT_EQ(costOf(3, SmallA, SmallA), 0);
  EXPECT_EQ(costOf(2, SmallA, SmallA), 1010);
  EXPECT_EQ(costOf(2, UnreadableInk, SmallA), 10);
  EXPECT_EQ(costOf(2, SmallA, UnreadableInk), 10);

  host::Object withGaps = makeAlphabet(scene.engine, {"a", "\U000F0009", "\U000F000A", "\U000F000B"});
  ASSERT_TRUE(
      scene.model->attach(scene.ctx, {withGaps.as<HostAlphabet>(), 0, 0, 0, scene.ink.get(), scene.lattice.get()}));
  // These labels follow "a", which has label 0. Entering a gap is free; leaving it drops the step
  // cost and keeps the geometry.
  for (const Label gap : {1, 2, 3}) {
    EXPECT_EQ(costOf(2, 0, gap), 0);
    EXPECT_EQ(costOf(2, gap, 0), 1000);
  }
}

TEST(ModelViews, AnInnerModelWithoutRecordsAddsNothing) {
  const DrawInk typedThenInk = [](LatticeScene& scene) {
    scene.ink->addItem(scene.ctx, {{SmallA, 1}}, {0, 0, 50, 100}, scene.ink->addLine(100, 100));
    scene.ink->addGroup(scene.ctx, {boxStroke(250, 0, 300, 100)}, 0);
    scene.addLine({boxStroke(0, 0, 9, 9)});
  };
  const DrawInk mergingGroups = [](LatticeScene& scene) {
    for (int i = 0; i < 2; i++) scene.addLine({boxStroke(0, 0, 9, 9)});
    scene.latticeParameters.mergeAcrossGroups = 1;
  };
  checkCosts(
      {{"lam-alef", makeView<LamAlefModelView>, typedThenInk, stepCost({.costBefore = 5}), {5}},
       {"special labels", makeView<SpecialLabelModelView>, typedThenInk, stepCost({.costBefore = 5}), {5}},
       {"no pieces, no merged node", makeView<LamAlefModelView>, mergingGroups, costOfHypothesis(1, 1), Refused}});
}

TEST(ModelViews, StoredForms) {
  checkStoredForm(makeView<LamAlefModelView>);
  checkStoredForm(makeView<SpecialLabelModelView>);

  // A lattice is stored where the inner model belongs. The view's own type is known to the scene,
  // so the refusal is due to what it wraps.
  LatticeScene scene;
  scene.know<LamAlefModelView>();
  host::Object lattice = scene.engine.create(TypeId::PositionLattice);
  EXPECT_FALSE(
      scene.engine.load(StoredBytes(TypeId::LamAlefModelView, 256).addAll(*scene.engine.save(lattice)).bytes()));
}

}  // namespace
}  // namespace tavorine
