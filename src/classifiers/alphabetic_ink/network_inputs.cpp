/*
 * Sets up the features of segments and stroke pairs from one resource, and turns two strokes into
 * the vector that the pair network reads.
 */
#include "classifiers/alphabetic_ink/network_inputs.h"

namespace tavorine {

bool NetworkInputs::init(Context& ctx, const ClassifierResource514& resource, u32 options) {
  pairLength_ = u32(countMaskBitsPlusOne(resource.maskedFeatureSet));
  return features_.init(ctx, resource, options, resource.maskedFeatureSet);
}

bool NetworkInputs::readPair(Context& ctx, const Stroke& a, const Stroke& b) {
  StrokeExtent both = a.extent;
  both += b.extent;
  // Both strokes are fitted by their joint extent, which keeps their relative place and size.
  const StrokeFitter fitter(both, features_.fitSettings());
  clearPointSequenceList(fitted_);
  for (const Stroke* stroke : {&a, &b}) {
    if (!fitter.fitOutline(ctx, stroke->points, stroke->extent, fitted_)) return false;
  }
  features_.extractor().measureStrokePair(pairVector_, &fitted_, 0, 1);
  return true;
}

}  // namespace tavorine
