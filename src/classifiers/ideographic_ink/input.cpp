// What the host hands over: ink, and the resource that says how to read it.
#include "classifiers/common/ink_interfaces.h"
#include "classifiers/ideographic_ink/classifier.h"

namespace tavorine {

// ---- ink ----

bool IdeographicInkClassifier::resetClassifierInput(Context& ctx, i32 keep) {
  resetDecoder(ctx, keep);
  rewindSegmentTables();
  // The ink goes either way; keep decides whether its lists are merely cleared or released.
  if (keep) {
    ink_.clear();
  } else {
    ink_.release();
  }
  return true;
}

// Scores are kept by position, and a position is a unit, so neither table means anything without
// the other. The ink itself stays and can be read anew.
void IdeographicInkClassifier::rewindSegmentTables() {
  scores_.forget();
  units_.forget();
}

// Only top and gap matter to the guide; the horizontal extent is ignored.
bool IdeographicInkClassifier::setGuideByGap(Context&, f32, f32 top, f32, f32 gap) {
  ink_.setGuideByGap(top, gap);
  return true;
}

bool IdeographicInkClassifier::setGuideByKind(Context& ctx, u32 kind, f32 baseline, f32, f32 height) {
  return ink_.setGuideByKind(ctx, kind, baseline, height);
}

bool IdeographicInkClassifier::addStroke(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride,
                                         i32 count) {
  return ink_.addStroke(ctx, {xs, xStride, ys, yStride, count});
}

// Whole numbers beyond 2^24 may be rounded on the way to f32: 16777217 becomes 16777216.
bool IdeographicInkClassifier::setGuideByGapI32(Context& ctx, i32 x, i32 top, i32 width, i32 gap) {
  return setGuideByGap(ctx, f32(x), f32(top), f32(width), f32(gap));
}

bool IdeographicInkClassifier::setGuideByKindI32(Context& ctx, u32 kind, i32 baseline, i32 third, i32 height) {
  return setGuideByKind(ctx, kind, f32(baseline), f32(third), f32(height));
}

// Unlike the guides, the points are not converted here; the last field, true, marks the arrays as
// integers.
bool IdeographicInkClassifier::addStrokeI32(Context& ctx, const void* xs, i32 xStride, const void* ys, i32 yStride,
                                            i32 count) {
  return ink_.addStroke(ctx, {xs, xStride, ys, yStride, count, true});
}

bool IdeographicInkClassifier::closeInputGroup(Context& ctx, u32 kind) {
  // The number of positions lets closeGroup refuse a break when units were already read but no
  // group exists.
  return ink_.closeGroup(ctx, kind, scores_.positionCount());
}

bool IdeographicInkClassifier::getInkVerticalExtent(Context&, i32* top, i32* bottom) {
  findVerticalExtent(ink_.strokes(), top, bottom);
  return true;
}

// ---- resource ----

bool IdeographicInkClassifier::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  // Attaching the same resource again keeps the model and all that was read so far.
  if (resource == resource_) return true;
  if (!bindResource(ctx, resource, ClassifierResource517::typeId, IdeographicBars)) return false;
  // The model was made from the former resource. buildIdeographicModel makes the next one on
  // demand.
  model_.reset();
  rewindSegmentTables();
  // Null detaches the resource and leaves nothing to set up. Otherwise the units take their split
  // factor from the resource just bound, so bindResource has to come first.
  return !resource || units_.init(ctx, this->resource().tuning.splitFactor);
}

bool IdeographicInkClassifier::isLabelAllowed(Context& ctx, Label label) {
  // Labels from count() on are the virtual ones. They are turned down here once a filter is set;
  // without one, isAllowed decides about them as well.
  return (label < labels_.count() || !labels_.allowed().filter()) && labels_.isAllowed(ctx, label);
}

// ---- interfaces ----

namespace {

constexpr ShortInkInput<i32> integerInput = [] {
  ShortInkInput<i32> table{};
  table.resetInput = slot<&IdeographicInkClassifier::resetClassifierInput>;
  table.setGuideByGap = slot<&IdeographicInkClassifier::setGuideByGapI32>;
  table.setGuideByKind = slot<&IdeographicInkClassifier::setGuideByKindI32>;
  table.addStroke = slot<&IdeographicInkClassifier::addStrokeI32>;
  return table;
}();

}  // namespace

// Keys of the same layout share one table, and only the integer key needs slots of its own. The
// empty entry stays last.
constinit const InterfaceEntry IdeographicInkClassifier::interfaces[] = {
    {InkInputFull, &inkInput<IdeographicInkClassifier, InkInput<f32>>},
    {InkInputFullToo, &inkInput<IdeographicInkClassifier, InkInput<f32>>},
    {InkInputFullThree, &inkInput<IdeographicInkClassifier, InkInput<f32>>},
    {InkInputShortToo, &inkInput<IdeographicInkClassifier, ShortInkInput<f32>>},
    {InkInputShort, &inkInput<IdeographicInkClassifier, ShortInkInput<f32>>},
    {InkInputShortI32, &integerInput},
    {},
};

}  // namespace tavorine
