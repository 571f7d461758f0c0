// The networks and tables of the classifier, made from its resource when they are first needed.
#include "classifiers/alphabetic_ink/classifier.h"

namespace tavorine {

// The inputs are set up with these flags, so a change drops the model and the next buildModel()
// makes it anew; equal flags keep it.
bool AlphabeticInkClassifier::setRecognizerFlags(Context&, u32 flags) {
  if (flags != flags_) model_.reset();
  flags_ = flags;
  return true;
}

const ClassModel* AlphabeticInkClassifier::getLabelClasses(Context& ctx) {
  return buildModel(ctx) ? &resource().compactModel : nullptr;
}

bool AlphabeticInkClassifier::prepareRecognition(Context& ctx) {
  return buildModel(ctx) && prepareLabels(ctx, TypeId::QuickFeatureStage);
}

bool AlphabeticInkClassifier::buildModel(Context& ctx) {
  if (model_) return true;
  if (!requireResource(ctx)) return false;
  // The model is filled in place, so a failure must drop it, or the test above would take a
  // half-filled one for ready. The next call then starts afresh.
  if (fillModel(ctx, model_.emplace())) return true;
  model_.reset();
  return false;
}

/// Networks with a low tag learnt from pictures that the feature extractor does not draw any more.
static bool knowPictures(const ClassifierResource514& resource, const SegmentFeatures& features) {
  if (!features.has(RasterFeatures)) return true;
  const u32 group = features.has(TrajectoryFeatures) ? TrajectoryFeatures : RasterFeatures;
  const WeightBlob* network = resource.networksA[group].get();
  // Only the low four bits count: a tag of 0x13 fails and 0x14 passes. A missing network fails
  // too.
  return network && (network->shape().networkTag & 0xF) > 3;
}

bool AlphabeticInkClassifier::fillModel(Context& ctx, Model& model) const {
  const ClassifierResource514& resource = this->resource();
  if (!model.inputs.init(ctx, resource, flags_)) return false;
  if (!knowPictures(resource, model.inputs.features())) return ctx.fail(ErrorNotReady, &resource);
  if (!model.networks.init(ctx, model.inputs.features(), resource.networksA, resource.stages())) return false;
  // Without both of these there is no pair network, and scorePosition() takes OneQ15 as the
  // likelihood of a run.
  if (resource.maskedFeatureSet && resource.maskedNetwork) {
    model.pairNetwork = resource.maskedNetwork->createNetwork(ctx);
    if (!model.pairNetwork) return false;
  }

  const CompactModel512& shapes = resource.compactModel;
  const u32 shapeCount = u32(shapes.shapeCount);
  const auto in64ths = [](f32 value) {
    constexpr i32 Most = 1 << 24;  // nothing that is written comes near
    // The added half rounds positive sizes to the nearest: 0.28 gives 17.92 and then 18.
    return std::clamp(truncateTo<i32>(f64(64 * value) + 0.5), -Most, Most);
  };
  // One entry more than there are shapes, for labels without a shape.
  if (!model.references.reserve(ctx, shapeCount + 1)) return false;
  for (u32 shape = 0; shape < shapeCount; shape++) {
    const ShapeBand& band = shapes.shapeBands[shape];
    const Reference reference = {.height = in64ths(band.height),
                                 .offset = in64ths(band.bottom),
                                 .code = shapes.shapeCodes[shape],
                                 .isReliable = shapes.sizeReliable[shape] != 0,
                                 .isShape = true};
    // A shape without a positive height still takes up an entry, so that an index stays the number
    // of the shape.
    model.references.appendReserved(reference.height > 0 ? reference : Reference());
  }
  model.references.appendReserved({});

  const u32 labelCount = labels_.count();
  const LabelShapes none = {model.noShape(), model.noShape()};
  // Scoring appends to `outputs` and `listed` without asking for memory, so both get their room
  // here.
  if (!model.shapesOf.assign(ctx, labelCount, none) || !model.outputs.reserve(ctx, labelCount) ||
      !model.outputScores.resizeForOverwrite(ctx, labelCount) || !model.scores.listed.reserve(ctx, labelCount) ||
      !model.scores.of.resizeForOverwrite(ctx, labelCount)) {
    return false;
  }
  // Labels beyond the table and entries below 0 keep noShape(): a primary of 3 with a secondary of
  // -1 leaves {3, noShape()}.
  for (u32 label = 0; label < std::min(labelCount, shapes.labelPrimaryShape.count()); label++) {
    const i8 primary = shapes.labelPrimaryShape[label], secondary = shapes.labelSecondaryShape[label];
    if (primary >= 0) model.shapesOf[label].primary = u8(primary);
    if (secondary >= 0) model.shapesOf[label].secondary = u8(secondary);
  }
  return true;
}

}  // namespace tavorine
