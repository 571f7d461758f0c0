#include "classifiers/alphabetic_ink/stroke_bonds.h"

namespace tavorine {

namespace {

/// The product, rounded.
constexpr i32 bothOf(i32 a, i32 b) {
  const i32 product = a * b;
  return (product >> 15) + (product >> 14 & 1);
}

}  // namespace

bool StrokeBonds::resize(Context& ctx, i32 strokeCount, i32 spanCount) {
  if (!bonds_.resizeForOverwrite(ctx, u64(strokeCount) * u64(spanCount))) return false;
  spanCount_ = spanCount;
  return true;
}

void StrokeBonds::findLikelihoods(i32 last, std::span<i32> likelihoods) const {
  i32 bridges[LongestSpan];  // the surest bond over each cut, the last cut first
  likelihoods[0] = split(last);
  for (i32 span = 1; span < i32(likelihoods.size()); span++) {
    // The first stroke is new to the run: it brings a cut behind itself, and bonds that may bridge the others.
    const i32 first = last - span;
    i32& newCut = bridges[span - 1];
    newCut = 0;
    for (i32 stroke = first + 1; stroke <= last; stroke++) {
      const i32 bond = joined(first, stroke);
      newCut = std::max(newCut, bond);
      i32& cutBefore = bridges[last - stroke];
      cutBefore = std::max(cutBefore, bond);
    }
    i32 likelihood = newCut;
    for (i32 cut = span - 2; cut >= 0; cut--) likelihood = bothOf(likelihood, bridges[cut]);
    likelihoods[size_t(span)] = bothOf(likelihood, split(first));
  }
}

}  // namespace tavorine
