// A scripted ink, a hypothesis model and a position lattice, joined as a recognizer joins them.
//
//   LatticeScene scene;
//   scene.addLine({boxStroke(0, 0, 50, 100), boxStroke(80, 0, 130, 100)});
//   scene.model = scene.makeModel<HypothesisModel684>(parameters);
//   ASSERT_TRUE(scene.build());
#pragma once

#include "hypothesis_models/shared/class_model_holder.h"
#include "lattice/position_lattice.h"
#include "support/alphabets.h"
#include "support/scripted_ink_view.h"
#include "support/test_engine.h"

namespace tavorine {

/// The labels of the scene's alphabet.
enum SceneLabel : Label {
  SmallA,
  TallB,
  DigitOne,
  Hyphen,  ///< a joiner
  TypedLineBreak,
  TypedSpace,
  TypedNoBreakSpace,
  HebrewAlef,
  ArabicLam,   ///< tall
  ArabicAlef,  ///< descending, of the category Closing
  ArabicLamAlef,
  ArabicLamMadda,  ///< a ligature whose second letter the alphabet lacks
  FinalBeh,
  ArabicBeh,
  UnreadableInk,
  CapitalA,
  CapitalB,
  LowLine,  ///< a joiner without a shape
  SceneLabelCount
};
/// Its shapes: {bottom, height} are {0, 1}, {0, 2} and {0.5, 1.5}.
enum SceneShape : i8 { SmallShape, TallShape, DescendingShape };

/// Two points that span a box. No model cuts it.
inline ScriptedStroke boxStroke(f32 minX, f32 minY, f32 maxX, f32 maxY) {
  return {{minX, minY}, {maxX, maxY}};
}

inline bool buildSceneClasses(Context& ctx, CompactModel512& classes) {
  const u32 categories[] = {u32(LabelCategory::Plain), u32(LabelCategory::Joiner), u32(LabelCategory::Closing)};
  const u32 codes[] = {0, 1, 2};
  const ShapeBand bands[] = {{0, 1, 0}, {0, 2, 0}, {0.5f, 1.5f, 0}};
  const u8 reliable[] = {1, 1, 0};
  std::vector<i8> groups(SceneLabelCount + 3), shapes(SceneLabelCount + 3), secondShapes(SceneLabelCount + 3, -1);
  groups[Hyphen] = groups[LowLine] = 1;
  groups[ArabicAlef] = 2;
  shapes[TallB] = shapes[ArabicLam] = TallShape;
  shapes[ArabicAlef] = DescendingShape;
  shapes[LowLine] = -1;
  return classes.build(ctx, {categories, groups, shapes, secondShapes, codes, bands, reliable});
}

struct LatticeScene {
  static constexpr f32 Baseline = 100, LineHeight = 100;

  static constexpr ExtendedTypeDescriptor family(u32 id) {
    return {4, 2, {KindAbstract, id, 3, -1, nullptr, nullptr, nullptr}, UsualFlags, 0};
  }
  TestEngine engine{ScriptedInkView::descriptor(), family(TypeId::HypothesisModel), family(TypeId::HypothesisLattice),
                    describe<PositionLattice>(KindConcrete, TypeId::HypothesisLattice)};
  Context& ctx = engine.ctx;
  host::Object alphabet =
      makeAlphabet(engine, {"a", "b", "1", "-", "\n", " ", "\u00A0", "\u05D0", "\u0644", "\u0627", "\u0644\u0627",
                            "\u0644\u0622", "\uFE90", "\u0628", "\uFFFD", "A", "B", "_"});
  Owned<ScriptedInkView> ink = create<ScriptedInkView>(ctx);
  Owned<HypothesisModel> model;
  Owned<HypothesisLattice> lattice;  ///< when a test sets none, `attach` makes one from the parameters

  LatticeParameters latticeParameters{.spanClasses = 3, .directSeparatorCosts = 1, .delayedTolerance = 0.3f};
  ModelAttachment modelOptions{};  ///< its three option bytes
  u8 separatorMode = 1, noDelayedReach = 0;

  /// Registers the class on first use.
  template <class T>
  void know(i32 parent = TypeId::HypothesisModel) {
    if (!ctx.classOf(T::typeId)) engine.registerType(describe<T>(KindConcrete, parent));
  }
  /// With the scene's class model.
  template <class Model>
  Owned<Model> makeModel(typename Model::Parameters parameters) {
    know<Model>();
    ClassModelHolder<CompactModel512> holder;
    CompactModel512* classes = holder.make(ctx, SceneLabelCount);
    if (!classes || !buildSceneClasses(ctx, *classes)) return {};
    parameters.classModelInputs = SceneLabelCount;
    parameters.classModel = classes;
    Owned<Model> made = create<Model>(ctx, parameters);
    if (made) static_cast<void>(holder.give());
    return made;
  }

  /// One group on a new line.
  InkSegment& addLine(const std::vector<ScriptedStroke>& strokes, InkGroupClass code = InkGroupClass::Line) {
    return ink->addGroup(ctx, strokes, ink->addLine(Baseline, LineHeight), code);
  }

  bool attach() {
    if (!lattice) lattice = create<PositionLattice>(ctx, latticeParameters);
    ModelAttachment forModel = modelOptions;
    forModel.labelSource = alphabet.as<HostAlphabet>();
    forModel.inkObject = ink.get();
    forModel.lattice = lattice.get();
    return model && lattice && model->attach(ctx, forModel) &&
           lattice->attach(ctx, {forModel.labelSource, separatorMode, noDelayedReach, ink.get(), model.get(), nullptr});
  }
  bool run() { return interfaceOf<SingleRunInterface>(ctx, lattice.get())->run(ctx, lattice.get(), nullptr, nullptr); }
  /// As a decoder does on its way through the lattice.
  bool prepareAll() {
    if (!model->resetStepCosts(ctx)) return false;
    for (i32 position = 0; position < positionCount(); position++) {
      for (u8 span = 0; span < lattice->spanLimitAt(ctx, position); span++) {
        if (!model->preparePosition(ctx, position, span)) return false;
      }
    }
    return true;
  }
  bool build() { return attach() && run() && prepareAll(); }

  i32 positionCount() { return i32(lattice->positionCount(ctx)); }
  /// The first hypothesis of that span; StartHypothesis when there is none.
  u16 hypothesisOfSpan(i32 position, u8 span) {
    for (u16 hypothesis = 0; position >= 0 && hypothesis < lattice->hypothesisCount(ctx, position); hypothesis++) {
      if (lattice->spanOf(ctx, position, hypothesis) == span) return hypothesis;
    }
    return StartHypothesis;
  }
  std::vector<Piece> piecesOf(i32 position, u32 hypothesis) {
    const std::span<const Piece> pieces = lattice->nodePieces(ctx, lattice->nodeOf(ctx, position, hypothesis));
    return {pieces.begin(), pieces.end()};
  }
};

/// A step as a test writes it down: from a hypothesis of one node to the one of that span.
struct SceneStep {
  StepKind kind = StepKind::Join;
  i32 position = 1;
  u8 span = 0;
  /// Positions between the previous label and this one. For Enclose: how many the enclosed run has beyond its first.
  i32 skipped = 0;
  Label previousLabel = SmallA, label = SmallA;
  i8 previousShape = SmallShape, shape = SmallShape;
  u32 row = 0, column = 0;
  SearchGroupKind groupKind = SearchGroupKind::Ordinary;
  Cost costBefore = 0;

  /// Sets the cost and makes the step add to it.
  PathStep in(LatticeScene& scene, Cost& cost) const {
    cost = costBefore;
    const i32 before = position - span - 1, previous = before - skipped;
    return {
        .position = position,
        .previousPosition = kind == StepKind::Enclose ? scene.lattice->startKeyOf(scene.ctx, previous, 0) : previous,
        .previousStartPosition = before,
        .hypothesis = scene.hypothesisOfSpan(position, span),
        .previousHypothesis = scene.hypothesisOfSpan(previous, 0),
        .previousStartHypothesis = scene.hypothesisOfSpan(before, 0),
        .currentClass = shape,
        .previousClass = previousShape,
        .column = column,
        .row = row,
        .kind = kind,
        .span = span,
        .label = label,
        .previousLabel = previousLabel,
        .cost = &cost,
        .bound = CostImpossible,
        .groupKind = groupKind};
  }
};

}  // namespace tavorine
