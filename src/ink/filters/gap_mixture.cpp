/*
 * Separates narrow gaps from wide ones by a mixture of two distributions. `refineMixture` moves
 * the means and weights by one step and leaves the variances alone, so it can be repeated on its
 * own result. `equalDensityPoint` then turns the mixture into the gap at which both densities are
 * equal.
 */
#include "ink/filters/gap_mixture.h"

#include <cmath>
#include <numbers>

namespace tavorine {

namespace {

/// Not divided by the width of the distribution.
f64 weightedGaussian(Context& ctx, const GapComponent& component, f64 x) {
  const f64 distance = x - f64(component.mean);
  return f64(component.weight) * ctx.maths->hostExp(-0.5 * distance * distance / f64(component.variance));
}

f64 peakDensity(const GapComponent& component) {
  return f64(component.weight) / std::sqrt(2 * std::numbers::pi * f64(component.variance));
}

/// What one component accounts for.
struct Share {
  // The prior is one observation, split by its weights. With weights 0.75 and 0.25 and a narrow
  // mean of 0.2, a single, wholly narrow gap of 0.4 gives mean 0.55 / 1.75, about 0.31, and weight
  // 1.75 / 2.
  Share(const GapComponent& prior, f64 priorWeights)
      : count(f64(prior.weight) / priorWeights), sum(f64(prior.mean) * count) {}
  void add(f64 gap, f64 part) {
    count += part;
    sum += gap * part;
  }
  void update(GapComponent& component, f64 total) const {
    component.mean = f32(sum / count);
    component.weight = f32(count / total);
  }
  f64 count, sum;
};

}  // namespace

void refineMixture(Context& ctx, GapMixture& mixture, const GapMixture& prior, std::span<const f32> gaps) {
  f64 total = f64(prior.narrow.weight) + f64(prior.wide.weight);
  Share narrow(prior.narrow, total), wide(prior.wide, total);
  for (const f64 gap : gaps) {
    const f64 ifNarrow = weightedGaussian(ctx, mixture.narrow, gap), ifWide = weightedGaussian(ctx, mixture.wide, gap);
    // For a gap so far from both means that both exponentials are 0, the shares would be 0 / 0.
    if (ifNarrow + ifWide == 0) continue;
    narrow.add(gap, ifNarrow / (ifNarrow + ifWide));
    wide.add(gap, ifWide / (ifNarrow + ifWide));
    total++;
  }
  narrow.update(mixture.narrow, total);
  wide.update(mixture.wide, total);
}

// The logarithms of the two densities differ by a x² + 2 b x + c.
f64 equalDensityPoint(Context& ctx, const GapMixture& mixture) {
  const f64 narrow = mixture.narrow.mean, wide = mixture.wide.mean;
  const f64 p = -0.5 / f64(mixture.narrow.variance), q = -0.5 / f64(mixture.wide.variance);
  const f64 a = p - q, b = q * wide - p * narrow;
  const f64 c = p * narrow * narrow - q * wide * wide +
                ctx.maths->hostLog(peakDensity(mixture.narrow) / peakDensity(mixture.wide));
  // With equal variances there is one crossing: equal weights and means 0.2 and 1 put it at 0.6.
  if (a == 0) return -c / (2 * b);
  const f64 discriminant = b * b - a * c;
  if (discriminant < 0) return (narrow + wide) / 2;
  const f64 first = (std::sqrt(discriminant) - b) / a, second = (-b - std::sqrt(discriminant)) / a;
  // Of two crossings, the one nearer the narrow mean is taken.
  return weightedGaussian(ctx, mixture.narrow, first) < weightedGaussian(ctx, mixture.narrow, second) ? second : first;
}

}  // namespace tavorine
