// How large the writing is and how coarse the tablet. Where the run before found nearly the same, its value stays, so
// that ink which has not changed is not read differently because a stroke was added.
#include "core/maths/numbers.h"
#include "ink/processor/run_steps.h"

namespace tavorine {

namespace {

constexpr f32 SmallChange = 0.1f;
constexpr f64 LeastSizeInMillimetres = 2;

// The limit is a tenth of the new value: 100 gives way to an earlier 109 but not to 111. As the
// earlier value may itself have been kept, slow drift adds up until it passes the limit. A new
// value of 0 always stays.
template <class Number>
void keepWhenNear(Number& value, Number before) {
  if (std::abs(before - value) < Number(SmallChange) * std::abs(value)) value = before;
}

void sortAscending(std::span<f32> values) {
  std::sort(values.begin(), values.end(), [](f32 a, f32 b) { return sortsBefore(a, b); });
}

// `values` must not be empty, or the clamp would have no valid range.
f32 nearestElement(std::span<const f32> values, i64 index) {
  return values[size_t(std::clamp<i64>(index, 0, i64(values.size()) - 1))];
}

// Sorts the caller's samples in place. The margin shrinks as evidence grows: with `sizeInkScale`
// 30, ten samples and two strokes with an alternative list give 10 + 10 + 10 = 30, so the margin
// is half of `sizeMargin`.
void estimateFromSamples(ProcessedInk& ink, const InkProcessorParams& params, std::span<f32> samples) {
  sortAscending(samples);
  const f32 count = f32(samples.size());
  f32 evidence = count;
  for (const i32 list : ink.strokeAlternatives) {
    if (list >= 0) evidence = std::trunc(evidence + params.sizeInkScale / 3);
  }
  const f32 margin = params.sizeMargin / (evidence / params.sizeInkScale + 1);
  const f32 lean = std::min(margin, 1.0f);
  const f32 highQuantile = params.sizeQuantileLow * (1 - lean) + params.sizeQuantileHigh * lean;
  ink.sizeEstimate = nearestElement(samples, roundTo<i32>((count - 1) * params.sizeQuantileLow));
  // The index can reach `count`, one past the last sample; `nearestElement` brings it back.
  ink.sizeEstimateHigh = f64(nearestElement(samples, roundTo<i32>(count * highQuantile))) * (f64(margin) + 1);
}

}  // namespace

void measureGridSteps(ProcessedInk& ink) {
  GridSteps steps;
  for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) {
    const StrokePoints points = ink.ink.sequence(stroke);
    if (ink.isWritten(stroke) && points.size() >= 2) steps.add(points);
  }
  ink.axisStepRatio = steps.axisStepRatio();
  ink.cornerRatio = steps.cornerRatio();
  if (ink.previous) keepWhenNear(ink.axisStepRatio, ink.previous->axisStepRatio);
}

void estimateSize(ProcessedInk& ink, const InkProcessorParams& params, std::span<f32> samples) {
  // The resolution counts units per inch: at 254 the least size is 20 units.
  const f64 least = LeastSizeInMillimetres * f64(ink.resolution) / MillimetresPerInch;
  if (samples.empty()) {
    ink.sizeEstimate = ink.sizeEstimateHigh = least == 0 ? 1 : least;
  } else {
    estimateFromSamples(ink, params, samples);
    if (least > 0 && least > ink.sizeEstimate) {
      // The high estimate goes first because it needs the old `sizeEstimate` for the ratio: with a
      // least size of 20, estimates of 10 and 15 become 20 and 30.
      ink.sizeEstimateHigh = least * (ink.sizeEstimateHigh / ink.sizeEstimate);
      ink.sizeEstimate = least;
    }
  }
  if (ink.previous) keepWhenNear(ink.sizeEstimate, ink.previous->sizeEstimate);
}

bool estimateTypicalSize(Context& ctx, ProcessedInk& ink, f32 quantile) {
  if (ink.strokeCount() == 0) return true;
  Array<f32> widths, heights;
  if (!widths.reserve(ctx, ink.strokeCount()) || !heights.reserve(ctx, ink.strokeCount())) return false;
  // A stroke round other strokes is larger than the writing.
  const bool allEnclose = std::ranges::find(ink.shapeValues, 0.0f) == ink.shapeValues.end();
  for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) {
    // If every stroke encloses others, all are measured; skipping them would leave nothing to
    // choose from.
    if (!allEnclose && ink.shapeValues[stroke] != 0) continue;
    const Box box = boundsOfPointsF32(ink.ink.sequence(stroke));
    // A dot has no extent and counts as 1.
    widths.appendReserved(std::max(box.maxX - box.minX, 1.0f));
    heights.appendReserved(std::max(box.maxY - box.minY, 1.0f));
  }
  sortAscending(widths.all());
  sortAscending(heights.all());
  // Counts down from the largest: ten strokes and a quantile of 0.4 give 9 - 2 = 7, the third
  // largest.
  const i64 index = i64(widths.count()) - 1 - truncateTo<i32>((f32(widths.count()) * quantile + 1) * 0.5f);
  ink.typicalSize = std::trunc((nearestElement(widths.all(), index) + nearestElement(heights.all(), index)) * 0.5f);
  return true;
}

}  // namespace tavorine
