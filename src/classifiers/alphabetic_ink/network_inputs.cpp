#include "classifiers/alphabetic_ink/network_inputs.h"

namespace tavorine {

bool NetworkInputs::init(Context& ctx, const ClassifierResource514& resource, u32 options) {
  fit_ = {.alwaysCentre = resource.scaleMode != 0, .alwaysScale = resource.hasScale != 0, .side = resource.scale};
  pairLength_ = u32(countMaskBitsPlusOne(resource.maskedFeatureSet));
  return features_.init(ctx, resource, options, resource.maskedFeatureSet);
}

bool NetworkInputs::readSegment(Context& ctx, const WideSequenceList& ink, u32 first, u32 end,
                                const StrokeExtent& extent) {
  const StrokeFitter fitter(extent, fit_);
  clearPointSequenceList(fitted_);
  for (u32 stroke = first; stroke < end; stroke++) {
    if (!fitter.fit(ctx, ink.sequence(stroke), fitted_)) return false;
  }
  return features_.measure(ctx, fitted_);
}

/// Of a stroke only its ends and its box matter, so it is enough to fit these.
bool NetworkInputs::readPair(Context& ctx, const Stroke& a, const Stroke& b) {
  StrokeExtent both = a.extent;
  both += b.extent;
  const StrokeFitter fitter(both, fit_);
  clearPointSequenceList(fitted_);
  for (const Stroke* stroke : {&a, &b}) {
    std::span<const Point<f32>> points = stroke->points;
    Point<f32> outline[4];
    if (!points.empty()) {
      const Box& box = stroke->extent.box;
      outline[0] = points.front();
      outline[1] = {box.minX, box.minY};
      outline[2] = {box.maxX, box.maxY};
      outline[3] = points.back();
      points = outline;
    }
    if (!fitter.fit(ctx, points, fitted_)) return false;
  }
  features_.extractor().measureStrokePair(pairVector_, &fitted_, 0, 1);
  return true;
}

}  // namespace tavorine
