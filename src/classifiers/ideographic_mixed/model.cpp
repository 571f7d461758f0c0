// The networks of the ideographic mixed classifier, made from its resource when they are first needed.
#include "classifiers/ideographic_mixed/classifier.h"

namespace tavorine {

constinit const MixedClassifier::Script IdeographicMixedClassifier::script = {
    .resourceTypeId = ClassifierResource516::typeId,
    .bars = IdeographicBars,
    .placeWeight = 0.33,
    .sizeWeight = 0.66,
    .knowsDotsByShape = true,
    .spellsRequiredBreaks = true,
};

// The model is made from the resource, so a new one drops it and the next call that needs it
// builds again. Attaching the same resource keeps it.
bool IdeographicMixedClassifier::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  if (resource == resource_) return true;
  if (!bindResource(ctx, resource)) return false;
  model_.reset();
  return true;
}

// The flags go into the model when it is built, so a model made with other flags cannot stay.
bool IdeographicMixedClassifier::setRecognizerFlags(Context&, u32 flags) {
  if (flags != flags_) model_.reset();
  flags_ = flags;
  return true;
}

const ClassModel* IdeographicMixedClassifier::getLabelClasses(Context& ctx) {
  return buildModel(ctx) ? &resource().compactModel : nullptr;
}

bool IdeographicMixedClassifier::prepareRecognition(Context& ctx) {
  return buildModel(ctx) && prepareLabels(ctx, TypeId::ThoroughFeatureStage);
}

bool IdeographicMixedClassifier::buildModel(Context& ctx) {
  if (model_) return true;
  if (!requireResource(ctx)) return false;
  // Settled before the model is built and then kept with it, so that scoring asks for output
  // stages in the same way until the model is dropped. Without a pipeline it is false.
  usesStages_ = pipeline && (pipeline->flags & RecognitionPipeline::LogisticOutput);
  if (model_.emplace().init(ctx, resource(), flags_, resource().stages()) && found_.init(ctx, labels_.count())) {
    return true;
  }
  // `emplace` has already filled `model_`, so a failed start must empty it, or the next call would
  // take the unfinished model for a ready one.
  model_.reset();
  return false;
}

// ---- for training tools ----

WeightBlob* IdeographicMixedClassifier::getResourceParameter(Context& ctx, u32 group, u32 source) {
  return resource_ ? resource_->methods().subModelBlobA(ctx, resource_, group, source) : nullptr;
}

// Does not build the model: the answer is null until another call has done so, and the network
// goes when the model is reset.
NeuralNetwork* IdeographicMixedClassifier::getRecognizerParameter(Context&, u32, u32 source) {
  return model_ ? model_->networks().network(source) : nullptr;
}

NeuralNetwork* IdeographicMixedClassifier::getRecognizerParameterWide(Context&, u32, u32 source) {
  return model_ ? model_->clusterNetworks().network(source) : nullptr;
}

// Too many strokes, or no resource, is a success with `computed` at 0. With a limit of 40, ink of
// 39 strokes is computed and ink of 40 is not.
bool IdeographicMixedClassifier::computeInkFeatures(Context& ctx, const PointSequenceList* ink, u8, i32 source, i16,
                                                    i16, u8* computed) {
  *computed = resource_ && i64(ink->count()) < resource_->strokeLimit();
  return !*computed || (buildModel(ctx) && model_->loadNetworks(ctx, *ink, source));
}

}  // namespace tavorine
