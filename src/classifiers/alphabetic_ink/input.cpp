// What the host hands over: ink, and the resource that says how to read it.
#include "classifiers/alphabetic_ink/classifier.h"

namespace tavorine {

// ---- ink ----

bool AlphabeticInkClassifier::resetClassifierInput(Context& ctx, i32 keep) {
  resetDecoder(ctx, keep);
  forgetPositions();
  // Positions are forgotten either way; `keep` decides whether the storage of strokes, segments
  // and scores is given up too.
  if (keep) {
    ink_.clear();
  } else {
    ink_.release();
    strokes_.release();
    segments_.release();
    scores_.release();
  }
  return true;
}

void AlphabeticInkClassifier::forgetPositions() {
  scores_.forget();
  // No segment has span -1, so the guide costs count as missing until they are worked out again.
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
  return ink_.addStroke(ctx, {xs, xStride, ys, yStride, count});
}

bool AlphabeticInkClassifier::closeInputGroup(Context& ctx, u32 kind) {
  // Earlier answers may rest on the groups as they were. The scores stay, and their position count
  // goes along with the new group.
  answers_.forget();
  return ink_.closeGroup(ctx, kind, scores_.positionCount());
}

bool AlphabeticInkClassifier::getInkVerticalExtent(Context&, i32* top, i32* bottom) {
  findVerticalExtent(ink_.strokes(), top, bottom);
  return true;
}

// ---- resource ----

bool AlphabeticInkClassifier::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  // Attaching the same resource again keeps the model and all scores.
  if (resource == resource_) return true;
  if (!bindResource(ctx, resource, ClassifierResource514::typeId, AlphabeticBars)) return false;
  // Dropped only after the new resource is bound; the scores came from the old model and must go
  // with it.
  model_.reset();
  forgetPositions();
  return true;
}

}  // namespace tavorine
