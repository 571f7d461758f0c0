// The networks and tables of the classifier, made from its resource when they are first needed.
#include "classifiers/segment/classifier.h"

namespace tavorine {

// The networks are initialised with these flags, so a change throws the model away, and buildModel
// makes it again with the new ones. Setting the same flags again keeps the model and all that was
// found with it.
bool SegmentClassifier::setRecognizerFlags(Context&, u32 flags) {
  if (flags != flags_) releaseModel();
  flags_ = flags;
  return true;
}

const ClassModel* SegmentClassifier::getLabelClasses(Context& ctx) {
  return buildModel(ctx) ? &resource().compactModel : nullptr;
}

// The model must be there before the allowed labels are brought up to date and the normalizer is
// set.
bool SegmentClassifier::prepareRecognition(Context& ctx) {
  constexpr u32 AsksForOtherPreset = 2, OtherPreset = 1, UsualPreset = 5;
  if (!buildModel(ctx) || !labels_.allowed().update(ctx, alphabet())) return false;
  // These bits outweigh the pipeline's level. Only the bit 2 counts: 6 gives preset 1, while 4
  // gives preset 5.
  if (presetBits_) {
    presetNormalizer(*presetBits_ & AsksForOtherPreset ? OtherPreset : UsualPreset, normalizer_);
  } else {
    presetNormalizer(pipeline ? pipeline->level : UsualPreset, normalizer_);
  }
  return true;
}

// The model is filled in place, so it already exists while it is incomplete. A failure must take
// it away again, or the test at the top would hand out a half-filled model on the next call.
bool SegmentClassifier::buildModel(Context& ctx) {
  if (model_) return true;
  if (!resource_) return ctx.fail(ErrorInvalidOperation, this);
  if (!requireResource(ctx)) return false;
  if (fillModel(ctx, model_.emplace())) return true;
  model_.reset();
  return false;
}

bool SegmentClassifier::fillModel(Context& ctx, Model& model) const {
  const SegmentClassifierResource& resource = this->resource();
  // A network's class number serves as a label and as an index into the scores, which are sized by
  // the label count.
  if (resource.outputCount > labels_.count()) return ctx.fail(ErrorBadFormat, resource.outputCount);
  model.curves.init(ctx, resource);
  // The order matters: the networks check their input counts against the class count of the gaps,
  // so the gaps must be ready first. The first failure ends the chain.
  return model.gaps.init(ctx, resource) && model.networks.init(ctx, resource, flags_, model.gaps.classCount()) &&
         model.scores.resize(ctx, labels_.count() + 1) && model.listed.reserve(ctx, resource.outputCount);
}

/// What it has found goes with it; the ink stays, and the next run reads all of it.
void SegmentClassifier::releaseModel() {
  model_.reset();
  forgetPositions();
}

// ---- for training tools ----

WeightBlob* SegmentClassifier::getResourceParameter(Context&, u32, u32 source) {
  return resource_ && source < AlphabeticResource::GroupCount ? resource().networksA[source].get() : nullptr;
}

NeuralNetwork* SegmentClassifier::getRecognizerParameter(Context&, u32, u32 source) {
  return model_ ? model_->networks.networks().network(source) : nullptr;
}

bool SegmentClassifier::classifyStrokeRange(Context& ctx, i32 position, i32 span, f32* strokes) {
  // A negative position is refused too, since every span that is not negative exceeds it.
  if (position >= trace().positionCount() || span < 0 || span > position) {
    return ctx.fail(ErrorIndexOutOfRange, u32(position));
  }
  // A span counts the positions before the last one: position 5 with span 2 covers positions 3 to
  // 5.
  const i32 first = position - span;
  *strokes = f32(trace().strokeCountOf(first, position));
  // The gap context is worked out before the load, which hands it to the networks as input.
  model_->gaps.gapContext(ctx, trace(), first, position, lines_.lineOf(position).items);
  return model_->networks.load(ctx, trace(), first, position, model_->gaps.context());
}

}  // namespace tavorine
