// What the host hands over to a mixed classifier, and all of a step that does not depend on the script.
#include <cmath>

#include "classifiers/common/step_costs.h"
#include "classifiers/mixed/classifier.h"
#include "core/labels/text_services.h"

namespace tavorine {

// ---- input ----

bool MixedClassifier::resetClassifierInput(Context& ctx, i32 keep) {
  // With keep at 0 the strokes, items, scores and places also give their memory back; otherwise it
  // stays for the next ink.
  resetDecoder(ctx, keep);
  forgetPositions();
  input_.clear(keep != 0);
  if (!keep) {
    scores_.release();
    places_.release();
  }
  return true;
}

// Drops results and not input, so the next step reads the same ink again from position 0.
void MixedClassifier::forgetPositions() {
  positionCount_ = 0;
  hasGuideCosts_ = false;
  scores_.forget();
}

bool MixedClassifier::setGuideByGap(Context&, f32, f32 top, f32, f32 gap) {
  input_.setGuideByGap(top, gap);
  return true;
}

bool MixedClassifier::setGuideByKind(Context& ctx, u32 kind, f32 baseline, f32, f32 height) {
  return input_.setGuideByKind(ctx, kind, baseline, height);
}

bool MixedClassifier::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count) {
  // Without a resource the limit is 0, so no stroke is accepted.
  if (!input_.addStroke(ctx, {xs, xStride, ys, yStride, count}, resource_ ? resource_->strokeLimit() : 0)) return false;
  // The last segment has changed, and its scores no longer hold. With 3 of 3 read, a stroke added
  // to the third brings the count back to 2; if it opened a fourth, the count stays at 3.
  positionCount_ = std::min(positionCount_, input_.segmentCount() - 1);
  return true;
}

bool MixedClassifier::addTypedText(Context& ctx, const void* text, u32 length) {
  if (!ctx.isReadable(text, length)) return ctx.fail(ErrorBadBuffer, text);
  return requireResource(ctx) && input_.addText(ctx, {static_cast<const char*>(text), length}, alphabet());
}

bool MixedClassifier::getInkVerticalExtent(Context&, i32* top, i32* bottom) {
  findVerticalExtent(input_.strokes(), top, bottom);
  return true;
}

bool MixedClassifier::bindResource(Context& ctx, ClassifierResource* resource) {
  if (!FeatureRecognizer::bindResource(ctx, resource, script_->resourceTypeId, script_->bars)) return false;
  shapes_ = resource ? resource->getEmbeddedModel(ctx) : nullptr;
  // What was read with the former resource does not hold for the new one, so all input is read
  // again.
  forgetPositions();
  return true;
}

// ---- steps ----

void MixedClassifier::configureStepping(Context&) {
  pipeline->segmentSpan = 1;
  pipeline->settleLag = wantedStepSize();
  pipeline->wordSpan = 0;
}

i32 MixedClassifier::progressScale(u32 networkCount) const {
  return keepsNetworkValues() ? i32(networkCount) : stepsFor(input_.segmentCount(), stepSize());
}

/// The step goes from `positionCount_`, which may fall, to `end`.
bool MixedClassifier::beginStep(Context& ctx, u32 networkCount, bool hasProbabilities, i32 limit, i32 offset,
                                i32& end) {
  const ScoreTable::Layout layout = {.window = stepSize() == 1 ? 2 : stepSize(),
                                     .labelCount = labels_.count(),
                                     .columnCount = keepsNetworkValues() ? networkCount : 1,
                                     .hasProbabilities = hasProbabilities};
  // Has to come before start is worked out, since forgetting sets positionCount_ to 0.
  if (scores_.arrange(layout)) forgetPositions();

  // A first character was judged by its guide for as long as it was alone: the decoder must read it again. The step
  // must get beyond it all the same, which is what a window of two is for.
  const i32 available = input_.completeCount();
  const i32 start = positionCount_ == 1 && input_.segment(0).guide.isGiven ? 0 : positionCount_;
  end = stepEnd(start, available, limit);
  // If a step from 0 would end at 1, where reading already stands, its end is counted from there
  // instead. With two characters and a step of one, the step then covers both 0 and 1.
  if (end == positionCount_) end = stepEnd(positionCount_, available, limit);
  if (start >= end) return true;

  announceStep(ctx, start, end, offset);
  // Falls before the allocations below, so that after a failure the positions to be read again do
  // not count as read.
  positionCount_ = start;
  if (start == 0) hasGuideCosts_ = false;
  // The guide costs have no defined content after this; hasGuideCosts_ keeps them out of use until
  // scoreAgainstGuide has filled them.
  return labels_.markUsable(ctx, pipeline->consumer) && guideCosts_.resizeForOverwrite(ctx, labels_.count()) &&
         places_.resize(ctx, u32(std::max(end, scores_.positionCount()))) && scores_.open(ctx, end);
}

void MixedClassifier::scoreTyped(Context& ctx, const InputSegment& segment, const ScoreTable::Rows& rows) const {
  const Label label = labelOfUtf8(ctx, alphabet(), input_.textOf(segment));
  // A character that the present alphabet or the consumer has no use for leaves the rows as they
  // came.
  if (!labels_.isUsable(label)) return;
  rows.costs[label] = 0;
  if (!rows.probabilities.empty()) rows.probabilities[label] = 1;
  rows.ranked[0] = label;
  rows.makeCertain(0);
}

void MixedClassifier::measureInk(i32 position, const Box& box) {
  const WritingGuide& guide = input_.segment(position).guide;
  // Sizes count both edges, so a single point is 1 wide and 1 high. The height must not be 0,
  // because misfit divides by a line height derived from it.
  places_[u32(position)] = {.centreX = (box.minX + box.maxX) / 2,
                            .centreY = (box.minY + box.maxY) / 2 - (guide.isGiven ? guide.baseline : 0),
                            .width = box.maxX - box.minX + 1,
                            .height = box.maxY - box.minY + 1};
  if (input_.completeCount() == 1 && guide.isGiven && guide.height > 0) scoreAgainstGuide(guide, box);
}

/// A character without neighbours has only its size and place on the guide to tell "o" from "O".
void MixedClassifier::scoreAgainstGuide(const WritingGuide& guide, const Box& box) {
  constexpr f32 SizeWeight = 3;
  // In parts of the guide's height, with y growing downwards. For baseline 100, height 40 and ink
  // from 80 to 100, centre is -0.25 and height 0.5. A shape with bottom 0 and height 0.5 fits with
  // misfit 0; one of height 1 gets 0.25 + 3 * 0.5 = 1.75.
  const f32 centre = ((box.minY + box.maxY) / 2 - guide.baseline) / guide.height;
  const f32 height = (box.maxY - box.minY) / guide.height, width = (box.maxX - box.minX) / guide.height;
  const auto misfitOf = [&](i8 shape) {
    const ShapeBand& band = shapes_->shapeBands[u32(shape)];
    return std::abs(centre - (band.bottom - band.height / 2)) + SizeWeight * std::abs(height - band.height);
  };
  for (Label label = 0; label < labels_.count(); label++) {
    const i8 primary = shapes_->labelPrimaryShape[label], secondary = shapes_->labelSecondaryShape[label];
    // Labels without a primary shape keep this value, so the guide rules them out for a lone
    // character.
    guideCosts_[label] = CostImpossible;
    if (primary < 0) continue;
    f32 misfit = misfitOf(primary);
    const bool isDot = script_->knowsDotsByShape ? shapes_->shapeCodes[u32(primary)] == DotShape
                                                 : label == labels_[SpecialLabel::FullStop];
    // A dot should be as wide as it is high, hence the band's height as the measure for the width.
    if (isDot) misfit += SizeWeight * std::abs(width - shapes_->shapeBands[u32(primary)].height);
    if (secondary >= 0) misfit = std::min(misfit, misfitOf(secondary));
    guideCosts_[label] = toCost(misfit);
  }
  hasGuideCosts_ = true;
}

}  // namespace tavorine
