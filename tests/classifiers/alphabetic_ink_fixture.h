// The alphabetic ink classifier in a pipeline with the plain decoder, reading drawn letters.
#pragma once

#include <gtest/gtest.h>

#include "classifiers/alphabetic_ink/classifier.h"
#include "core/labels/text_services.h"
#include "core/task_runner.h"
#include "decoders/plain/decoder.h"
#include "engines/features/quick_feature_stage.h"
#include "results/store/label_store.h"
#include "support/small_ink_model.h"
#include "support/test_engine.h"
#include "tavorine/ink_input.h"

namespace tavorine {

// Runs the alphabetic ink classifier on drawn strokes and turns its answers into text or costs
// that a test can compare. The engine registers the types by id, with the abstract families listed
// ahead of the types that name them as parents. On it stands a small model trained for a short
// list of letters, and a reader that ties classifier, decoder and pipeline together. Strokes go in
// through the classifier's ink interface; the answer comes back either as the best reading after a
// pipeline run or as the cost of a single step put straight to the classifier. A listening decoder
// can take the plain one's place to record what the classifier reports.
struct InkEngine : TestEngine {
  static constexpr ExtendedTypeDescriptor family(u32 id) {
    return {4, 2, {KindAbstract, id, 3, -1, nullptr, nullptr, nullptr}, UsualFlags, 0};
  }
  InkEngine()
      : TestEngine{family(CharacterRecognizer::familyId),
                   family(NeuralNetwork::typeId),
                   family(WeightBlob::typeId),
                   describe<FixedPointMlp>(KindConcrete, NeuralNetwork::typeId),
                   describe<FloatMlp>(KindConcrete, NeuralNetwork::typeId),
                   describe<WeightMatrixSet>(KindConcrete, WeightBlob::typeId),
                   describe<FeatureStageA>(KindConcrete, 3),
                   describe<KeyedObjectTable>(KindConcrete, 4),
                   describe<ResourceBase>(KindAbstract, 4),
                   describe<ClassifierResource>(KindAbstract, TypeId::ResourceBase),
                   describe<ClassifierResource514>(KindConcrete, TypeId::ClassifierResource),
                   describe<LabelFilterResource>(KindConcrete, TypeId::ResourceBase),
                   describe<AlphabeticInkClassifier>(KindConcrete, CharacterRecognizer::familyId),
                   describe<LabelHelper627>(KindConcrete, 3),
                   describe<PlainDecoder>(KindConcrete, 3),
                   describe<TaskRunner>(KindConcrete, 3)} {}
};

/// From the segment that ends right before to the one at a position.
struct InkStep {
  i32 position = 1;
  u16 span = 0, previousSpan = 0;
  StepKind kind = StepKind::Join;
  Label label = 0;
  i8 shape = 0, previousShape = 0;
  LabelCategory category = LabelCategory::Plain, previousCategory = LabelCategory::Plain;
};

// A span counts the strokes a segment has beyond its first, so position 3 with span 1 covers
// strokes 2 and 3, and the segment before it ends at 3 - 1 - 1 = 1. The step keeps a pointer to
// `cost`, which must therefore outlive it.
inline PathStep pathStepOf(const InkStep& asked, Cost& cost) {
  PathStep step{};
  step.position = asked.position;
  step.previousPosition = asked.position - asked.span - 1;
  step.hypothesis = asked.span;
  step.span = asked.span;
  step.previousHypothesis = asked.previousSpan;
  step.currentClass = asked.shape;
  step.previousClass = asked.previousShape;
  step.column = u32(asked.category);
  step.row = u32(asked.previousCategory);
  step.kind = asked.kind;
  step.label = asked.label;
  step.cost = &cost;
  return step;
}

/// What belongs to one recognition, in the order in which it must end.
struct InkReader {
  // When a part cannot be made or attached, `isReady` stays false and the constructor returns
  // before the pipeline is given the classifier or the decoder.
  InkReader(TestEngine& engine, const host::Object& model) : ctx(engine.ctx) {
    classifier = create<AlphabeticInkClassifier>(ctx);
    decoder = create<PlainDecoder>(ctx);
    isReady = pipeline.init(ctx) && classifier && decoder &&
              classifier->attachClassifierResource(ctx, model.as<ClassifierResource>()) &&
              decoder->attachRecognizer(ctx, classifier.get());
    if (!isReady) return;
    pipeline->candidateCountA = pipeline->candidateCountB = pipeline->candidateCountC = 5;
    pipeline->attachPipelineRecognizer(classifier.get());
    pipeline->attachPipelineConsumer(decoder.get());
    pipeline->steppingSetting[StepOptions] = 0;
  }

  // x and y lie interleaved in the points, so both pointers advance by the size of a whole point.
  // An empty stroke may have no data; then null is passed instead of the address of a member of
  // nothing.
  bool write(const DrawnStroke& stroke) {
    const auto* input = interfaceOf<InkInput<f32>>(ctx, classifier.get(), InkInputFull);
    const host::Point<f32>* points = stroke.data();
    return input->addStroke(ctx, classifier.get(), points ? &points->x : nullptr, sizeof *points,
                            points ? &points->y : nullptr, sizeof *points, i32(stroke.size())) != 0;
  }
  // Stops at the first stroke that is refused; the strokes before it have been added by then. Ink
  // without strokes counts as written.
  bool write(const DrawnInk& ink) {
    return std::ranges::all_of(ink, [this](const DrawnStroke& stroke) { return write(stroke); });
  }
  bool run() { return pipeline->runPipeline(ctx, nullptr, nullptr); }

  /// The best reading.
  std::string text() {
    Owned<LabelHelper627> store = create<LabelHelper627>(ctx);
    // A nonzero answer from `buildResult` counts as failure. That case and a result without
    // candidates both give "?", so a comparison with the expected text fails visibly.
    if (!store || !decoder->buildResult(ctx, store.get(), 1, 0) || store->candidates.empty()) return "?";
    std::string text;
    const HostAlphabet& alphabet = *classifier->getClassifierResource(ctx)->labelSet;
    for (const WordSegment& segment : store->candidates[0].segments) {
      for (PackedLabelKey key : segment.word().keys) {
        // A segment holds packed keys, not labels: the key tree of the same store leads from the
        // key to its entry, and the entry to the label.
        const Label label = codeOfResultItem(ctx, *store->keyTree.labelEntryOfKey(ctx, key), *store);
        OwnedText letter(ctx);
        // Spaces are handled before the alphabet is asked. Another label for which the alphabet
        // has no text is left out of the reading.
        if (label == LabelSpace) {
          text += " ";
        } else if (alphabet.textOfLabel(ctx, label, letter)) {
          text += std::string_view(letter);
        }
      }
    }
    return text;
  }

  /// What the classifier adds for a step, `CostImpossible` when it refuses.
  Cost costOf(const InkStep& asked, bool (AlphabeticInkClassifier::*question)(Context&, PathStep*)) {
    // The classifier adds to the cost it finds, so starting from 0 leaves just its own share. The
    // expectation ties its two answers together: refusing a step and reaching `CostImpossible`
    // must go hand in hand.
    Cost cost = 0;
    PathStep step = pathStepOf(asked, cost);
    const bool isPossible = ((*classifier).*question)(ctx, &step);
    EXPECT_EQ(isPossible, cost < CostImpossible);
    return cost;
  }
  Cost boundaryCost(const InkStep& step) {
    // Join and Gap steps are put to `checkBoundary`, the remaining kinds, such as Space and
    // LineBreak, to `addBoundaryCost`.
    const bool isBreak = step.kind != StepKind::Join && step.kind != StepKind::Gap;
    return costOf(step, isBreak ? &AlphabeticInkClassifier::addBoundaryCost : &AlphabeticInkClassifier::checkBoundary);
  }
  Cost contextCost(const InkStep& step) { return costOf(step, &AlphabeticInkClassifier::addContextCost); }

  // Members end in reverse order: the decoder first, then the classifier it is attached to, and
  // the pipeline that was given both after them.
  Context& ctx;
  LightPart<RecognitionPipeline> pipeline;
  Owned<AlphabeticInkClassifier> classifier;
  Owned<PlainDecoder> decoder;
  bool isReady = false;
};

// The index in this list is the label, so "o" is 4 and "x" is 9. Tests write these numbers
// directly; a changed order changes their meaning.
inline const std::vector<std::string> letters = {"c", "i", "l", "n", "o", "s", "t", "u", "v", "x", "z", "-"};

/// Keeps what a classifier tells its decoder, and decodes nothing.
struct Listener final : RecognitionDecoder {
  static const Methods table;
  Listener() : RecognitionDecoder{} { methodTable = &table.object; }

  std::vector<std::array<i32, 3>> ranges;
  u32 resets = 0;
  std::vector<Label> useful;  ///< empty: no opinion
};
// Defined after the struct because the functions use members of `Listener`. Their casts hold
// because the constructor of `Listener` is what installs this table.
inline constinit const RecognitionDecoder::Methods Listener::table = {
    .reset = [](Context&, RecognitionDecoder* self, i32) { static_cast<Listener*>(self)->resets++; },
    .setPositionCount =
        [](Context&, RecognitionDecoder* self, i32 count, i32 end, i32 firstStored) {
          static_cast<Listener*>(self)->ranges.push_back({count, end, firstStored});
        },
    .labelMask = [](Context&, RecognitionDecoder* self, u8* mask) -> i32 {
      // With an empty list the mask stays untouched and 0 is returned. Otherwise the listed labels
      // are set to 1, and the remaining entries keep what the caller put there.
      const auto& useful = static_cast<Listener*>(self)->useful;
      for (const Label label : useful) mask[label] = 1;
      return !useful.empty();
    },
};

struct AlphabeticInk : testing::Test {
  void SetUp() override { ASSERT_TRUE(model) << std::hex << engine.lastError(); }

  // The order matters: context, model and resource are each initialized from a member above them,
  // and the engine, being first, ends last.
  InkEngine engine;
  Context& ctx = engine.ctx;
  host::Object model = makeSmallInkModel(engine, letters);
  ClassifierResource514& resource = *model.as<ClassifierResource514>();
};

}  // namespace tavorine
