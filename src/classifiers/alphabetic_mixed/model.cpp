// The networks of the alphabetic mixed classifier, made from its resource when they are first needed.
#include "classifiers/alphabetic_mixed/classifier.h"

namespace tavorine {

constinit const MixedClassifier::Script AlphabeticMixedClassifier::script = {
    .resourceTypeId = ClassifierResource513::typeId,
    .bars = AlphabeticBars,
    .placeWeight = 2,
    .sizeWeight = 1,
    .knowsDotsByShape = false,
    .spellsRequiredBreaks = false,
};

// Attaching the same resource again keeps the model. Another one drops it, since its networks and
// features were made from the resource before; buildModel makes the next one when it is needed.
bool AlphabeticMixedClassifier::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  if (resource == resource_) return true;
  if (!bindResource(ctx, resource)) return false;
  model_.reset();
  return true;
}

// The flags go into features.init, so a model made under other flags cannot stay. The comparison
// has to come before the assignment, or a change would go unnoticed.
bool AlphabeticMixedClassifier::setRecognizerFlags(Context&, u32 flags) {
  if (flags != flags_) model_.reset();
  flags_ = flags;
  return true;
}

const ClassModel* AlphabeticMixedClassifier::getLabelClasses(Context& ctx) {
  return buildModel(ctx) ? &resource().compactModel : nullptr;
}

bool AlphabeticMixedClassifier::prepareRecognition(Context& ctx) {
  return buildModel(ctx) && prepareLabels(ctx, TypeId::QuickFeatureStage);
}

/// A network's tag tells whether it learnt from features as the extractor makes them today.
static bool knowsPresentFeatures(const ClassifierResource513& resource, const SegmentFeatures& features) {
  if (!features.usesExtractor()) return true;
  const u32 group = features.has(TrajectoryFeatures) ? TrajectoryFeatures : RasterFeatures;
  if (!resource.networksA[group]) return false;
  const u16 tag = resource.networksA[group]->shape().networkTag;
  // The top four bits choose how the rest is read. Tag 0xA004 has 10 there, so its low four bits
  // count and 4 passes; tag 0x0001 has 0 there and passes because it is odd.
  const bool countsVersions = tag >> 12 > 9;
  return countsVersions ? (tag & 0xF) > 3 : (tag & 1) != 0;
}

// Either model_ is empty or every part of it is ready, so other methods need only test whether it
// is there. The features come first because the tag check and the networks both read them.
bool AlphabeticMixedClassifier::buildModel(Context& ctx) {
  if (model_) return true;
  if (!requireResource(ctx)) return false;
  auto& [features, networks, probabilities] = model_.emplace();
  const bool isBuilt = features.init(ctx, resource(), flags_) &&
                       (knowsPresentFeatures(resource(), features) || ctx.fail(ErrorNotReady, resource_)) &&
                       networks.init(ctx, features, resource().networksA, resource().stages()) &&
                       probabilities.of.resizeForOverwrite(ctx, labels_.count());
  // A half-built model must not stay, or the next call would return true at once and use it.
  if (!isBuilt) model_.reset();
  return isBuilt;
}

// ---- for training tools ----

WeightBlob* AlphabeticMixedClassifier::getResourceParameter(Context& ctx, u32 group, u32 source) {
  return resource_ ? resource_->methods().getModelAt(ctx, resource_, group, source) : nullptr;
}

// Gives null until something else has built the model; it does not build one itself.
NeuralNetwork* AlphabeticMixedClassifier::getRecognizerParameter(Context&, u32, u32 source) {
  return model_ ? model_->networks.network(source) : nullptr;
}

bool AlphabeticMixedClassifier::computeInkFeatures(Context& ctx, const PointSequenceList* ink, u8, i32 source, i16, i16,
                                                   u8* computed) {
  *computed = resource_ && i64(ink->count()) < resource_->strokeLimit();
  // No resource, or as many strokes as the limit or more, is no failure: the call succeeds with
  // `computed` at 0.
  if (!*computed) return true;
  if (!buildModel(ctx) || !model_->features.measure(ctx, *ink, source)) return false;
  model_->networks.feed(ctx, model_->features, source);
  return true;
}

}  // namespace tavorine
