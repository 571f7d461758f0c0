// What the host hands over: ink, the resource that says how to read it, and a filter of labels.
#include "classifiers/alphabetic_ink/classifier.h"
#include "core/labels/text_services.h"

namespace tavorine {

// ---- ink ----

bool AlphabeticInkClassifier::resetClassifierInput(Context& ctx, i32 keep) {
  if (pipeline && pipeline->consumer) pipeline->consumer->reset(ctx, keep);
  forgetPositions();
  if (keep) {
    ink_.clear();
  } else {
    ink_.release();
    strokes_.release();
    segments_.release();
    confidences_.release();
    costs_.release();
    probabilities_.release();
  }
  return true;
}

void AlphabeticInkClassifier::forgetPositions() {
  positionCount_ = 0;
  selected_ = NothingSelected;
  guideCosts_.span = -1;
  answers_.forget();
}

bool AlphabeticInkClassifier::setGuideByGap(Context&, f32, f32 top, f32, f32 gap) {
  ink_.setGuideByGap(top, gap);
  return true;
}

bool AlphabeticInkClassifier::setGuideByKind(Context& ctx, u32 kind, f32 baseline, f32, f32 height) {
  return ink_.setGuideByKind(ctx, kind, baseline, height);
}

bool AlphabeticInkClassifier::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride,
                                        i32 count) {
  return ink_.addStroke(ctx, xs, xStride, ys, yStride, count);
}

bool AlphabeticInkClassifier::closeInputGroup(Context& ctx, u32 kind) {
  answers_.forget();
  return ink_.closeGroup(ctx, kind, positionCount_);
}

bool AlphabeticInkClassifier::getInkVerticalExtent(Context&, i32* top, i32* bottom) {
  const Box box = boundsOfPointsF32(ink_.strokes().points);
  *top = roundTo<i32>(box.minY);
  *bottom = roundTo<i32>(box.maxY);
  return true;
}

// ---- resource and label filter ----

bool AlphabeticInkClassifier::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  if (resource == resource_) return true;
  if (resource && resource->methodTable->getClass(ctx, resource) != ctx.classOf(ClassifierResource514::typeId)) {
    return ctx.fail(ErrorInvalidOperation, resource);
  }
  allowed_.forget();
  model_.reset();
  templates_ = {};
  forgetPositions();
  resource_ = static_cast<ClassifierResource514*>(resource);
  special_ = {};
  if (!resource || !resource->labelSet) return true;

  // In the order of `SpecialLabel`.
  constexpr std::string_view texts[] = {"'",          "\"", "-", "_", "\U000F0002", "\U000F0003",
                                        "\U000F0001", ".",  "o", "O", "0"};
  static_assert(std::size(texts) == SpecialLabelCount);
  for (u32 i = 0; i < SpecialLabelCount; i++) special_.labels[i] = labelOfUtf8(ctx, alphabet(), texts[i]);
  return true;
}

bool AlphabeticInkClassifier::setLabelFilter(Context&, LabelFilterResource* filter) {
  allowed_.setFilter(filter);
  return true;
}

bool AlphabeticInkClassifier::isLabelAllowed(Context& ctx, Label label) {
  return resource_ && resource_->labelSet &&
         allowed_.isLabelAllowed(ctx, alphabet(), label, special_[Apostrophe], special_[Quote]);
}

}  // namespace tavorine
