// A feature classifier with networks of fixed outputs, asked through its tables as a decoder asks it.
#pragma once

#include "classifiers/alphabetic_ink_fixture.h"
#include "classifiers/alphabetic_mixed/classifier.h"
#include "classifiers/ideographic_ink/classifier.h"
#include "classifiers/ideographic_mixed/classifier.h"
#include "core/maths/fixed_maths.h"
#include "engines/features/thorough_feature_stage.h"
#include "support/fixed_output_model.h"

namespace tavorine {

/// Of a share in Q15.
inline Cost costOfShare(i32 share) {
  // A full share, 32768, costs 0, and smaller shares cost more: about 8192 * ln 2 = 5678 for
  // 16384.
  return -fixedLog(share);
}

// Holds one classifier at a time, attached to one pipeline. A test calls use for a resource, adds
// strokes, calls run, and then asks for costs and rankings. The questions go to the classifier as
// it stands, so ink added after a run counts only once it has run again.
struct FixedOutputs : testing::Test {
  using Model = FixedOutputModel;
  using Question = bool (CharacterRecognizer::*)(Context&, PathStep&);

  // The types are registered first because employ and engine.create make objects by type number.
  FixedOutputs() {
    const ExtendedTypeDescriptor types[] = {
        describe<PackedWeightBlob>(KindConcrete, WeightBlob::typeId),
        describe<FeatureStageB>(KindConcrete, 3),
        describe<ClassifierResource513>(KindConcrete, TypeId::ClassifierResource),
        describe<ClassifierResource516>(KindConcrete, TypeId::ClassifierResource),
        describe<ClassifierResource517>(KindConcrete, TypeId::ClassifierResource),
        describe<IdeographicInkClassifier>(KindConcrete, CharacterRecognizer::familyId),
        describe<AlphabeticMixedClassifier>(KindConcrete, CharacterRecognizer::familyId),
        describe<IdeographicMixedClassifier>(KindConcrete, CharacterRecognizer::familyId)};
    EXPECT_TRUE(engine.registerTypes(types) && pipeline.init(ctx));
    pipeline->attachPipelineConsumer(&listener);
    pipeline->steppingSetting[StepOptions] = 0;
  }
  // The classifier is a later member than the pipeline and would be destroyed first, while the
  // pipeline still pointed at it. Dismissing detaches it beforehand.
  ~FixedOutputs() override { dismiss(); }

  // ---- a classifier ----

  void dismiss() {
    // Detaching comes before the reset, as the pipeline was given a bare pointer.
    pipeline->attachPipelineRecognizer(nullptr);
    classifier.reset();
  }
  /// A new one, of the type that the resource names.
  bool employ(const host::Object& resource) {
    dismiss();
    // Three resource types are matched by name, and whatever else arrives gets the ideographic
    // mixed classifier.
    const u32 type = resource.typeId() == TypeId::AlphabeticInkResource     ? TypeId::AlphabeticInkClassifier
                     : resource.typeId() == TypeId::IdeographicInkResource  ? TypeId::IdeographicInkClassifier
                     : resource.typeId() == TypeId::AlphabeticMixedResource ? TypeId::AlphabeticMixedClassifier
                                                                            : TypeId::IdeographicMixedClassifier;
    classifier = newObject<CharacterRecognizer>(ctx, type);
    if (!classifier) return false;
    pipeline->attachPipelineRecognizer(classifier.get());
    // When attaching fails, the classifier stays in place until the next dismiss.
    return classifier->attachClassifierResource(ctx, resource.as<ClassifierResource>());
  }
  template <class Resource>
  Resource& use(const Model& description) {
    // The old classifier goes before its resource is replaced in model.
    dismiss();
    model = description.make<Resource>(engine);
    EXPECT_TRUE(employ(model));
    // The reference is good as long as model holds this resource. Tests change tuning fields
    // through it after the classifier has been attached.
    return *model.as<Resource>();
  }

  // ---- input ----

  const InkInput<f32>& input() { return *interfaceOf<InkInput<f32>>(ctx, classifier.get(), InkInputFull); }
  bool clear() { return input().resetInput(ctx, classifier.get(), 1); }
  bool guide(f32 baseline, f32 height) { return input().setGuideByKind(ctx, classifier.get(), 1, baseline, 0, height); }
  bool close(u32 kind) { return classifier->methods().closeInputGroup(ctx, classifier.get(), kind); }
  bool type(std::string_view text) {
    return input().addTypedText(ctx, classifier.get(), text.data(), u32(text.size()));
  }
  bool draw(const DrawnStroke& stroke) {
    // An empty vector may have no data, so member addresses are formed only when there is a
    // pointer. The empty stroke then reaches the classifier as null with a count of 0.
    const host::Point<f32>* points = stroke.data();
    return input().addStroke(ctx, classifier.get(), points ? &points->x : nullptr, sizeof *points,
                             points ? &points->y : nullptr, sizeof *points, i32(stroke.size()));
  }
  /// From one corner to the other.
  bool drawBox(const Box& box = {0, 0, 49, 99}) { return draw({{box.minX, box.minY}, {box.maxX, box.maxY}}); }

  // ---- runs ----

  bool prepare() {
    // Configured before each preparation, so a test can change the stepping settings between two
    // runs.
    classifier->configureStepping(ctx);
    return classifier->prepareRecognition(ctx);
  }
  /// -1 when it fails, else whether everything is read.
  i32 step(i32 limit = -1, i32 offset = 0) {
    // Neither 0 nor 1, so a classifier that leaves the flag unset is noticed: step returns 7, the
    // loop in run ends, and run reports false.
    u8 done = 7;
    return classifier->classifyInk(ctx, limit, offset, &done) ? done : -1;
  }
  bool run() {
    i32 done = prepare() ? 0 : -1;
    // Stops after 100 steps, so a classifier that never finishes makes the test fail instead of
    // hang.
    for (u32 steps = 0; done == 0 && steps < 100; steps++) done = step();
    return done == 1;
  }

  // ---- questions ----

  /// What the classifier adds for a step, `CostImpossible` when it refuses.
  Cost ask(Question question, const InkStep& asked) {
    // Starts at 0, so the result is what this one question added. It can be negative, where a step
    // earns a reward.
    Cost cost = 0;
    PathStep step = pathStepOf(asked, cost);
    const bool isPossible = ((*classifier).*question)(ctx, step);
    EXPECT_EQ(isPossible, cost < CostImpossible);
    return cost;
  }
  Cost costOf(Label label, i32 position = 0, u16 span = 0) {
    // Selecting here lets tests ask for segments in whatever order they like.
    classifier->selectSegment(ctx, position, span, 0, nullptr);
    return ask(&CharacterRecognizer::checkSegmentLabel, {.position = position, .span = span, .label = label});
  }
  /// Of all labels.
  std::vector<Cost> costsAt(i32 position = 0, u16 span = 0) {
    std::vector<Cost> costs;
    // Ends at the labels that the resource lists. Virtual labels beyond them have to be asked for
    // singly with costOf.
    const u32 count = classifier->getClassifierResource(ctx)->labelCount(ctx);
    for (Label label = 0; label < count; label++) costs.push_back(costOf(label, position, span));
    return costs;
  }
  std::vector<Label> rankingAt(i32 position = 0, u16 span = 0) {
    std::vector<Label> ranked;
    // The number of labels found so far is the next rank. Pruned labels have none, so the list may
    // be shorter than the label count.
    for (Label label; (label = classifier->getRankedLabel(ctx, position, span, u16(ranked.size()))) != LabelNone;) {
      ranked.push_back(label);
    }
    return ranked;
  }
  f32 probabilityOf(Label label, i32 position = 0) { return classifier->getLabelProbability(ctx, position, 0, label); }
  // Takes a label, although the method's name speaks of ranks.
  f32 confidenceOf(Label label, i32 position = 0) { return classifier->getRankedLabelScore(ctx, position, 0, label); }

  /// Gives each text one example: the stroke's own features, each moved by so much. Answers with the distances.
  template <class Stage>
  std::vector<i32> teach(FeatureResource& resource, const DrawnStroke& stroke,
                         const std::vector<std::pair<std::string, i16>>& examples) {
    PointSequenceList ink;
    EXPECT_TRUE(openPointSequence(ctx, ink));
    // Fractions are cut off here, so teach with whole coordinates if the same stroke is to be
    // drawn later.
    for (const auto [x, y] : stroke) EXPECT_TRUE(appendSequencePoint(ctx, ink, i16(x), i16(y)));
    Owned<Stage> stage = create<Stage>(ctx);
    u8 isMeasured;
    EXPECT_TRUE(stage->computeFeatures(ctx, &ink, &isMeasured));

    const KeyedObjectTable::Parameters parameters = {1, Stage::FeatureCount, 0};
    host::Object object = engine.create(KeyedObjectTable::typeId, &parameters, sizeof parameters);
    KeyedObjectTable& table = *object.as<KeyedObjectTable>();
    std::vector<i32> distances;
    for (const auto& [text, shift] : examples) {
      i16 features[Stage::FeatureCount];
      stage->copyFeatures(ctx, features);
      // The same shift goes to all features, so a shift of 0 gives an example as the stroke itself
      // was measured.
      for (i16& feature : features) feature = i16(feature + shift);
      EXPECT_TRUE(table.addKeyVector(ctx, text, reinterpret_cast<const u16*>(features)));
      // Measured against the entry just added, so the distances keep the order of the examples.
      distances.push_back(stage->bestDistance(ctx, table.entries().back()));
    }
    // Attached last, when the table holds all its examples.
    resource.attachedObject = Used<SharedObject>(ctx, &table);
    return distances;
  }

  /// Label 0 is the best, the 201st has 80 and the last one 64.
  static Model manyLabels() {
    Model many;
    for (u32 label = 0; label < 202; label++) many.labels.push_back("l" + std::to_string(label));
    // Label 0 is overwritten two lines down and takes the rest: 32768 - 198 * 128 - 240 = 7184,
    // where 240 is 96 + 80 + 64. The shares so add up to exactly 32768.
    many.outputs[0].assign(199, 128);
    many.outputs[0].insert(many.outputs[0].end(), {96, 80, 64});
    many.outputs[0][0] = 32768 - 198 * 128 - 240;
    return many;
  }

  // Declared first and so destroyed last: the context reference below and the objects after it
  // depend on it.
  InkEngine engine;
  Context& ctx = engine.ctx;
  host::Object model;
  // Stands before the pipeline, which is given its address, and so outlives it.
  Listener listener;
  LightPart<RecognitionPipeline> pipeline;
  Owned<CharacterRecognizer> classifier;
};

}  // namespace tavorine
