// What the host hands over: ink, guides, and the resource that says how to read them.
#include "classifiers/segment/classifier.h"
#include "tavorine/ink_input.h"

namespace tavorine {

// ---- ink ----

bool SegmentClassifier::resetClassifierInput(Context& ctx, i32 keep) {
  // `keep` concerns the storage, not the ink: both ways drop the strokes and the guide. With it
  // the containers are emptied for reuse and the call cannot fail; without it they are released
  // and `loops_` is set up anew, which can fail.
  resetDecoder(ctx, keep);
  forgetPositions();
  guide_ = {};
  if (keep) {
    clearWideSequenceList(ink_);
    tracker_.clear();
    loops_->resetShapeDescriptorSet();
    return true;
  }
  ink_ = {};
  tracker_ = {};
  breaks_.release();
  lines_ = {};
  segments_.release();
  scores_.release();
  return loops_.init(ctx);
}

// Drops what was derived from the ink but leaves the strokes themselves alone.
void SegmentClassifier::forgetPositions() {
  lines_.clear();
  scores_.forget();
  highestCount_ = 0;
}

bool SegmentClassifier::selectNormalizerPreset(Context&, u32 bits) {
  presetBits_ = bits;
  return true;
}

// The first coordinate is not used, since a guide only places lines vertically.
bool SegmentClassifier::setGuideByGap(Context&, f32, f32 top, f32 width, f32 gap) {
  guide_.setByGap(top, width, gap);
  return true;
}

bool SegmentClassifier::setGuideByKind(Context&, u32 lineCount, f32 baseline, f32 spacing, f32 height) {
  guide_.setByLines(lineCount, baseline, spacing, height);
  return true;
}

/// Ink and tracker number the strokes alike: both get it, or none.
bool SegmentClassifier::takeStroke(Context& ctx, const HostStroke& stroke) {
  // The tracker's room is reserved before the ink grows, because tracking cannot fail after that.
  // If the append fails, nothing but spare room is left behind.
  if (!tracker_.reserveStroke(ctx) || !appendHostStroke(ctx, ink_, stroke)) return false;
  tracker_.trackStroke(ctx, ink_.sequence(ink_.count() - 1));
  return true;
}

bool SegmentClassifier::getInkVerticalExtent(Context&, i32* top, i32* bottom) {
  const Box box = boundsOfPointsF32(ink_.points);
  *top = truncateTo<i32>(f64(box.minY));
  *bottom = truncateTo<i32>(f64(box.maxY));
  return true;
}

// ---- resource ----

bool SegmentClassifier::attachClassifierResource(Context& ctx, ClassifierResource* resource) {
  // Attaching the same resource again keeps the model that was built from it. For another one the
  // model is released only once the binding has succeeded.
  if (resource == resource_) return true;
  if (!bindResource(ctx, resource, SegmentClassifierResource::typeId, AlphabeticBars)) return false;
  releaseModel();
  return true;
}

// ---- tables ----

namespace {

// Takes further arguments after the height and drops them, so one function fits both guide slots.
// The cast requires that `self` is a `SegmentClassifier`.
template <class C, class... Ignored>
i32 setLines(Context& ctx, Object* self, u32 count, C baseline, C spacing, C height, Ignored...) {
  return static_cast<SegmentClassifier*>(self)->setGuideByKind(ctx, count, f32(baseline), f32(spacing), f32(height));
}

template <template <class> class Form, class Coordinate>
constexpr Form<Coordinate> ruledInput = [] {
  using Self = SegmentClassifier;
  using C = Coordinate;
  Form<C> table{};
  table.resetInput = slot<&Self::resetClassifierInput>;
  // The slot is set just where the form has one, which lets one template serve both forms.
  if constexpr (requires { table.setInputValue; }) table.setInputValue = slot<&Self::selectNormalizerPreset>;
  table.setGuideByGap = [](Context& ctx, Object* self, C x, C top, C width, C gap) -> i32 {
    return static_cast<Self*>(self)->setGuideByGap(ctx, f32(x), f32(top), f32(width), f32(gap));
  };
  table.setGuideByKind = &setLines<C>;
  table.setGuideRecord = &setLines<C, C, C>;
  // Guide values are converted to f32 one by one, but a stroke comes as a whole, so each
  // coordinate type needs its own entry.
  if constexpr (std::is_same_v<C, i32>) {
    table.addStroke = slot<&Self::addStrokeI32>;
  } else {
    table.addStroke = slot<&Self::addStroke>;
  }
  return table;
}();

}  // namespace

// Several identifiers share one table. The empty entry closes the list, so new ones go before it.
constinit const InterfaceEntry SegmentClassifier::interfaces[] = {
    {InkInputFull, &ruledInput<InkInput, f32>},
    {InkInputFullToo, &ruledInput<InkInput, f32>},
    {InkInputFullThree, &ruledInput<InkInput, f32>},
    {InkInputShortToo, &ruledInput<ShortInkInput, f32>},
    {InkInputShort, &ruledInput<ShortInkInput, f32>},
    {InkInputShortI32, &ruledInput<ShortInkInput, i32>},
    {},
};

}  // namespace tavorine
