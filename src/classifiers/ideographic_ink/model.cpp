// The networks and tables of the ideographic ink classifier, made from its resource when they are first needed.
#include "classifiers/ideographic_ink/classifier.h"

namespace tavorine {

bool IdeographicInkClassifier::setRecognizerFlags(Context&, u32 flags) {
  // The flags go into the model's init, so a model made with others is dropped and built again at
  // the next need. Equal flags cost nothing.
  if (flags != flags_) model_.reset();
  flags_ = flags;
  return true;
}

// The classes belong to the resource, not to the model, yet they are handed out only once the
// model could be built.
const ClassModel* IdeographicInkClassifier::getLabelClasses(Context& ctx) {
  return buildIdeographicModel(ctx) ? &resource().compactModel : nullptr;
}

bool IdeographicInkClassifier::prepareRecognition(Context& ctx) {
  return buildIdeographicModel(ctx) && prepareLabels(ctx, TypeId::ThoroughFeatureStage);
}

bool IdeographicInkClassifier::buildIdeographicModel(Context& ctx) {
  if (model_) return true;
  if (!resource_) return ctx.fail(ErrorInvalidOperation, this);
  if (!requireResource(ctx)) return false;
  // The model is made in place and the parts follow in order; the first failure skips the rest.
  if (model_.emplace().init(ctx, resource(), flags_) && found_.init(ctx, labels_.count()) && measureClasses(ctx)) {
    return true;
  }
  // A filled model_ counts as ready above, so a half-made one must not stay, or the next call
  // would report success.
  model_.reset();
  return false;
}

bool IdeographicInkClassifier::measureClasses(Context& ctx) {
  const Array<ShapeBand>& bands = resource().compactModel.shapeBands;
  // Adding a half before truncating rounds to the nearest: 0.3 gives 76.8, then 77.3, and ends as
  // 77.
  const auto in256ths = [](f32 value) { return truncateTo<i32>(0.5 + f64(Fine * value)); };
  // Reserving comes before clearing, so a failure here leaves the former table whole. The order of
  // the bands is kept because a shape is an index into it.
  if (!positionClasses_.reserve(ctx, bands.count())) return false;
  positionClasses_.clear();
  for (const auto& [top, height, width] : bands) {
    positionClasses_.appendReserved({in256ths(top), in256ths(height), in256ths(width)});
  }
  return true;
}

// ---- for training tools ----

WeightBlob* IdeographicInkClassifier::getResourceParameter(Context& ctx, u32 group, u32 source) {
  return resource_ ? resource_->methods().subModelBlobA(ctx, resource_, group, source) : nullptr;
}

// Does not build the model: the answer is null until something else has done so.
NeuralNetwork* IdeographicInkClassifier::getRecognizerParameter(Context&, u32, u32 source) {
  return model_ ? model_->networks().network(source) : nullptr;
}

NeuralNetwork* IdeographicInkClassifier::getRecognizerParameterWide(Context&, u32, u32 source) {
  return model_ ? model_->clusterNetworks().network(source) : nullptr;
}

bool IdeographicInkClassifier::computeInkFeatures(Context& ctx, const PointSequenceList* ink, u8, i32 source, i16, i16,
                                                  u8* computed) {
  *computed = resource_ && i64(ink->count()) < resource_->strokeLimit();
  // Ink that is not computed is no failure: the call succeeds with computed at 0. With a limit of
  // 30 strokes, 29 are computed and 30 are not.
  return !*computed || (buildIdeographicModel(ctx) && model_->loadNetworks(ctx, *ink, source));
}

}  // namespace tavorine
