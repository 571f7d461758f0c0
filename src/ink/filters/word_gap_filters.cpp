/*
 * Both filters gather the gaps between neighbouring characters, line by line, through a
 * `GapReader`, fit a mixture of narrow and wide gaps to them, and blend the threshold found with a
 * simpler guess. The first filter pools all lines and guesses its default. The second guesses from
 * the mean and deviation of all gaps, but fits the mixture just to lines with many. A `gapUnit` of
 * -1 marks a threshold left unknown on request.
 */
#include "ink/filters/word_gap_filters.h"

#include "core/hoare_sort.h"
#include "tavorine/properties.h"

namespace tavorine {

namespace {

constexpr f64 Settled = 1e-6;
constexpr f32 WidestGap = 4;

/// Where a character begins and ends.
struct Stretch {
  f32 minX, maxX;
};

class GapReader {
 public:
  enum class Order { AsRecognised, LeftToRight };
  GapReader(Order order, f32 narrowestGap) : order_(order), narrowestGap_(narrowestGap) {}

  /// Appends the gap between each character of a line and the right end of those before it.
  bool append(Context& ctx, ProcessedInk& ink, const InkSegment& line, Array<f32>& gaps) {
    const std::span<const SegmentResult> results = resultsOf(ink, line);
    if (results.size() < 2) return true;
    characters_.clear();
    if (!characters_.reserve(ctx, results.size()) || !gaps.reserve(ctx, gaps.count() + results.size())) return false;
    for (const SegmentResult& result : results) characters_.appendReserved({result.minX, result.maxX});
    if (order_ == Order::LeftToRight) hoareSort(characters_.all(), [](Stretch s) { return (s.minX + s.maxX) / 2; });

    const f32 height = ink.lineMetrics[u32(line.lineIndex)].height;
    f32 rightEnd = characters_[0].maxX;
    for (const Stretch& character : characters_.all().subspan(1)) {
      // At a height of 20, a right end of 50 and a next character at 62 give 0.6. An overlap would
      // be negative and is raised to the narrowest gap.
      gaps.appendReserved(std::clamp((character.minX - rightEnd) / height, narrowestGap_, WidestGap));
      // A wide character may reach past those after it, so the furthest right end counts, not the
      // latest.
      rightEnd = std::max(rightEnd, character.maxX);
    }
    return true;
  }

 private:
  Order order_;
  f32 narrowestGap_;
  Array<Stretch> characters_;
};

f64 finiteOr(f64 value, f64 otherwise) {
  return std::isfinite(value) ? value : otherwise;
}

/// Refines the mixture until its threshold stays.
f64 settledThreshold(Context& ctx, const GapMixture& prior, std::span<const f32> gaps) {
  GapMixture mixture = prior;
  // This start is finite, so the loop is entered, yet so large that the first difference can't
  // pass for settled.
  f64 threshold = std::numeric_limits<f64>::max();
  for (u32 step = 0; step < MostMixtureSteps && std::isfinite(threshold); step++) {
    refineMixture(ctx, mixture, prior, gaps);
    const f64 before = std::exchange(threshold, equalDensityPoint(ctx, mixture));
    if (std::abs(threshold - before) < Settled) break;
  }
  return threshold;
}

/// Refines the mixture until its means stay, and again with half the variances until the threshold lies between them.
f64 separatingThreshold(Context& ctx, const GapMixture& given, std::span<const f32> gaps) {
  constexpr u32 MostPasses = 5;
  f64 narrow = -1, wide = -1, threshold = 0;
  // Each pass starts afresh from the given mixture, with variances divided by 1, 2, 4, 8 and 16.
  // If no pass separates the means, the last threshold is returned all the same.
  for (u32 pass = 0; pass < MostPasses; pass++) {
    GapMixture mixture = given, prior = given;
    mixture.narrow.variance /= f32(1 << pass);
    mixture.wide.variance /= f32(1 << pass);
    for (u32 step = 0; step < MostMixtureSteps; step++) {
      refineMixture(ctx, mixture, prior, gaps);
      // The prior's means follow the mixture's, so the next step is no longer tied to the given
      // ones. The prior's variances stay as given in all passes.
      const f64 narrowBefore = std::exchange(narrow, prior.narrow.mean = mixture.narrow.mean);
      const f64 wideBefore = std::exchange(wide, prior.wide.mean = mixture.wide.mean);
      if (std::abs(narrow - narrowBefore) < Settled && std::abs(wide - wideBefore) < Settled) break;
    }
    threshold = equalDensityPoint(ctx, mixture);
    if (std::abs(narrow - wide) > Settled && narrow < threshold && threshold < wide) break;
  }
  return threshold;
}

// Needs at least one gap, as it divides by their number. Gaps of 0 and 1 have mean 0.5 and
// deviation 0.5, so the default settings give 1.25 - 0.8 * 0.5 + 0.5 = 1.35.
f64 fallbackThreshold(const RefinedWordGapSettings& settings, std::span<const f32> gaps) {
  f64 mean = 0, squares = 0;
  for (const f64 gap : gaps) mean += gap;
  mean /= f64(gaps.size());
  for (const f64 gap : gaps) squares += (gap - mean) * (gap - mean);
  return f64(settings.fallbackOffset) - f64(settings.fallbackDeviationFactor) * std::sqrt(squares / f64(gaps.size())) +
         mean;
}

/// Between the simpler guess and the mixture's threshold, by the number of gaps that the mixture has seen.
f32 blendThresholds(const WordGapSettings& settings, i64 gapCount, f64 guess, f64 estimate) {
  const f32 trust = evidenceRamp(gapCount, settings.minGapCount, settings.fullGapCount);
  const f64 usual = settings.defaultGapThreshold;
  // Values that aren't finite are replaced before weighting, since even a weight of 0 times
  // infinity is not a number. At a trust of 0.5, a guess of 1.5 and an estimate of 0.9 give 1.2.
  return (1 - trust) * f32(finiteOr(guess, usual)) + trust * f32(finiteOr(estimate, usual));
}

}  // namespace

bool InkFilter590::apply(Context& ctx, ProcessedInk& ink) {
  if (skipGapEstimate_) {
    ink.gapUnit = -1;
    return true;
  }
  constexpr f32 NarrowestGap = 0.15f;
  GapReader reader(GapReader::Order::AsRecognised, NarrowestGap);
  Array<f32> gaps;
  for (const InkSegment& segment : ink.segments) {
    if (isLined(segment) && !reader.append(ctx, ink, segment, gaps)) return false;
  }
  ink.gapUnit = blendThresholds(settings_, characterGapCount(ink), settings_.defaultGapThreshold,
                                settledThreshold(ctx, settings_.prior(), gaps.all()));
  return true;
}

bool InkFilter667::apply(Context& ctx, ProcessedInk& ink) {
  if (ink.processingDisabled) return true;
  if (skipGapEstimate_) {
    ink.gapUnit = -1;
    return true;
  }
  const WordGapSettings& basic = settings_.gaps;
  GapReader reader(GapReader::Order::LeftToRight, 0);
  Array<f32> gaps, gapsOfLongLines;
  for (const InkSegment& segment : ink.segments) {
    const u32 before = gaps.count();
    if (isLined(segment) && !reader.append(ctx, ink, segment, gaps)) return false;
    // Taken after `append`, which may move the array. For a segment without a line it is empty.
    const std::span<const f32> added = gaps.all().subspan(before);
    // With the default minimum of 10, a line needs 11 gaps, so 12 characters, to reach the
    // mixture.
    if (added.size() > basic.minGapCount && !gapsOfLongLines.appendAll(ctx, added)) return false;
  }
  if (gaps.empty()) {
    ink.gapUnit = basic.defaultGapThreshold;
    return true;
  }
  const f32 threshold = blendThresholds(basic, gapsOfLongLines.count(), fallbackThreshold(settings_, gaps.all()),
                                        separatingThreshold(ctx, basic.prior(), gapsOfLongLines.all()));
  ink.gapUnit = std::min(threshold, settings_.maxGapThreshold);
  return true;
}

constinit const InkFilter590::Methods InkFilter590::table = filterMethods<InkFilter590>();
constinit const InterfaceEntry InkFilter590::interfaces[] = {storable<InkFilter590>, {}};
constinit const PropertyRecord InkFilter590::properties[] = {
    property<nullptr, &InkFilter590::setSkipGapEstimate>(Option69Property), {}};

constinit const InkFilter667::Methods InkFilter667::table = filterMethods<InkFilter667>();
constinit const InterfaceEntry InkFilter667::interfaces[] = {storable<InkFilter667>, {}};
constinit const PropertyRecord InkFilter667::properties[] = {
    property<nullptr, &InkFilter667::setSkipGapEstimate>(Option69Property), {}};

}  // namespace tavorine
