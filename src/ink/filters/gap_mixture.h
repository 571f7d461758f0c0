// The gaps between characters as a mixture of two normal distributions: narrow ones within words and wide ones between
// them. Means and weights are fitted by expectation maximisation; the variances are given. Lengths are in line heights.
#pragma once

#include <span>

#include "tavorine/context.h"

namespace tavorine {

struct GapComponent {
  f32 mean, variance, weight;
};

struct GapMixture {
  GapComponent narrow, wide;
};

/// A fit that has not settled by then never will.
inline constexpr u32 MostMixtureSteps = 100;

/// One step. The means and weights of `prior` count as one more observation.
void refineMixture(Context&, GapMixture&, const GapMixture& prior, std::span<const f32> gaps);

/// The gap that is as likely to be narrow as wide. It is not finite for a mixture that cannot tell them apart.
f64 equalDensityPoint(Context&, const GapMixture&);

}  // namespace tavorine
