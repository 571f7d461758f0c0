// The ranges that features of real handwriting take. Stretching them to the same width lets networks learn faster.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

/// For vectors of the usual layout: the constant, 17 features of the whole ink, 16 parts of 16 features each. A range
/// reaches two standard deviations to both sides of the mean; `tools/measure_feature_ranges` measured those from
/// `FirstMeasured` on. Networks are trained with these numbers: new numbers need new networks.
struct FeatureRanges {
  static constexpr u32 Count = 274, FirstMeasured = 19;
  i16 lows[Count], highs[Count];
};
extern const FeatureRanges usualRunRanges, usualShapeRanges;

}  // namespace tavorine
