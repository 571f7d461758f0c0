// `InkFilter590` and `InkFilter667`: find how wide a gap between recognised characters must be to part two words, and
// keep it as the record's `gapUnit`. The threshold comes from a mixture of narrow and wide gaps (gap_mixture.h); the
// fewer gaps there are, the more it leans towards a simpler guess. Lengths are in line heights.
#pragma once

#include "ink/filters/filter_kit.h"
#include "ink/filters/gap_mixture.h"

namespace tavorine {

struct WordGapSettings {
  f32 narrowGapMean = 0.15f, narrowGapVariance = 0.1f, narrowGapWeight = 0.8f;
  f32 wideGapMean = 1.5f, wideGapVariance = 0.1f, wideGapWeight = 0.2f;
  u8 minGapCount = 10, fullGapCount = 20;  ///< from so many gaps to so many the mixture takes over
  f32 defaultGapThreshold = 1.5f;

  GapMixture prior() const {
    return {{narrowGapMean, narrowGapVariance, narrowGapWeight}, {wideGapMean, wideGapVariance, wideGapWeight}};
  }

  static constexpr u32 formatVersion = 257;
  template <class Form>
  bool storedForm(Form& form, u32 countsSince = 257) {
    const WordGapSettings usual;
    return storedNumbers(form, narrowGapMean, narrowGapVariance, narrowGapWeight, wideGapMean, wideGapVariance,
                         wideGapWeight) &&
           storedSince(form, countsSince, minGapCount, usual.minGapCount) &&
           storedSince(form, countsSince, fullGapCount, usual.fullGapCount) &&
           storedSince(form, countsSince, defaultGapThreshold, usual.defaultGapThreshold);
  }
};

struct RefinedWordGapSettings {
  WordGapSettings gaps;
  /// The simpler guess is the mean gap plus the offset, less so many deviations.
  f32 fallbackOffset = 1.25f, fallbackDeviationFactor = 0.8f;
  f32 maxGapThreshold = 3.5f;

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    return gaps.storedForm(form, 0) && storedNumbers(form, fallbackOffset, fallbackDeviationFactor, maxGapThreshold);
  }
};

/// Both can be told to leave the threshold unknown.
template <class Self, class Settings>
class WordGapFilter : public PlainFilter<Self, Settings> {
 public:
  using PlainFilter<Self, Settings>::init;
  bool init(Context& ctx, const Self& source) {
    skipGapEstimate_ = source.skipGapEstimate_;
    return init(ctx, source.settings());
  }
  bool setSkipGapEstimate(Context&, const u8* value) {
    skipGapEstimate_ = flagOf(value);
    return true;
  }

 protected:
  bool skipGapEstimate_ = false;
};

/// Takes the characters of all lines in the order in which they were recognised.
class InkFilter590 final : public WordGapFilter<InkFilter590, WordGapSettings> {
 public:
  static constexpr u32 typeId = TypeId::WordGapFilter;

  bool apply(Context&, ProcessedInk&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];
};
static_assert(sizeof(InkFilter590::Parameters) == 32);

/// Takes them from left to right, fits the mixture to long lines only, and narrows it until it tells the gaps apart.
class InkFilter667 final : public WordGapFilter<InkFilter667, RefinedWordGapSettings> {
 public:
  static constexpr u32 typeId = TypeId::RefinedWordGapFilter;

  bool apply(Context&, ProcessedInk&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];
};
static_assert(sizeof(InkFilter667::Parameters) == 44);

}  // namespace tavorine
