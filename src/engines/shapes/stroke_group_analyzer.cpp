/*
 * Turns ink into one vector of shape values for all subsets of its groups. A successful setup
 * fixes the number of records and so the length of the vector; computeGroupGeometry then resamples
 * the ink, forms the groups, orders them and fills the records, and writeGroupFeatures reads them.
 * The fitter borrows its paths from the groups, which must therefore stay unchanged until the last
 * subset is fitted.
 */
#include "engines/shapes/stroke_group_analyzer.h"

#include <numeric>

#include "engines/features/even_resampling.h"
#include "engines/features/q10.h"

namespace tavorine {
namespace {

/// A value of the vector, and the range that becomes -1.0 to 1.0.
struct GroupFeature {
  u32 bit;
  f32 SubsetRecord::*value;
  f32 low, high;

  i16 of(const SubsetRecord& record) const {
    const f32 raw = record.*value;
    if (raw < low) return -OneQ10;
    if (raw > high) return OneQ10;
    // With a range from 0 to 2, a raw 0.5 becomes 0.5 * 2048 / 2 - 1024 = -512, which is -0.5 in
    // Q10.
    return truncateTo<i16>(f64((raw - low) * OneQ10 * 2 / (high - low) - OneQ10));
  }
};

/// In the order of the vector.
constexpr GroupFeature GroupFeatures[] = {
    {0x00000001, &SubsetRecord::centroidX, 0, 1},
    {0x00000002, &SubsetRecord::centroidY, 0, 1},
    {0x00002000, &SubsetRecord::boxWidth, 0, 1},
    {0x00004000, &SubsetRecord::boxHeight, 0, 1},
    {0x00000004, &SubsetRecord::lineQuality, 0, 1},
    {0x00000008, &SubsetRecord::lineOrientation, -1, 1},
    {0x00000010, &SubsetRecord::lineLength, 0, 1},
    {0x00000020, &SubsetRecord::triangleQuality, 0, 1},
    {0x00200000, &SubsetRecord::quadParallelMin, 0, 1},
    {0x00400000, &SubsetRecord::quadParallelProduct, 0, 1},
    {0x00800000, &SubsetRecord::rectangleSquareness, 0, 1},
    {0x00008000, &SubsetRecord::rectangleAspect, 0, 1},
    {0x01000000, &SubsetRecord::ellipseQuality, 0, 1},
    {0x02000000, &SubsetRecord::ellipseCenterX, 0, 1},
    {0x04000000, &SubsetRecord::ellipseCenterY, 0, 1},
    {0x08000000, &SubsetRecord::ellipseAxisRatio, 0, 1},
    {0x10000000, &SubsetRecord::ellipseOrientation, 0, 1},
    {0x40000000, &SubsetRecord::arcBulgeX, -1, 1},
    {0x80000000, &SubsetRecord::arcBulgeY, -1, 1},
    {0x20000000, &SubsetRecord::arcExtent, 0, 1},
    {0x00010000, &SubsetRecord::twoLineQuality, 0, 1},
    {0x00020000, &SubsetRecord::twoLineCosine, -1, 1},
    {0x00040000, &SubsetRecord::firstLineReach, 0, 2},
    {0x00080000, &SubsetRecord::secondLineReach, 0, 2},
    {0x00000040, &SubsetRecord::twoLineOrientation, -1, 1},
    {0x00100000, &SubsetRecord::twoLineLengthRatio, -10, 10},
};

/// Steps to the next subset of the same size among `count` things, in lexicographic order. False after the last.
bool nextSubset(std::span<u8> positions, u32 count) {
  for (size_t i = positions.size(); i-- > 0;) {
    // Finds the last position that can still rise with room for those behind it. Among 5 things,
    // {0, 3, 4} has its last two at their limits, so the 0 rises and the rest follow on: {1, 2,
    // 3}.
    if (positions[i] + positions.size() - i < count) {
      std::iota(positions.begin() + ptrdiff_t(i), positions.end(), u8(positions[i] + 1));
      return true;
    }
  }
  return false;
}

}  // namespace

constinit const LightClassRecord StrokeGroupAnalyzer::record = lightRecord<StrokeGroupAnalyzer>(LightObject::record);

bool StrokeGroupAnalyzer::setupStrokeGroupAnalyzer(Context& ctx, u16 flags, u32 groupFeatureMask, i32 targetPointCount,
                                                   i16 groupCount, i16 maxSubsetSize) {
  // Cleared before the checks, so that refused settings leave no mode on, and computeGroupGeometry
  // then fits nothing.
  flags_ = 0;
  records_.clear();
  if ((flags & AnyMode) == 0) return true;
  if (maxSubsetSize < 1 || maxSubsetSize > groupCount || groupCount > i32(MostGroups) || targetPointCount < 1) {
    return false;
  }
  const u32 subsetCount = (1u << groupCount) - 1;
  // The length is later returned as an i16. Four groups have 15 subsets, which with 10 selected
  // bits make 151 values; 15 groups have 32767, so even one bit is too much.
  if (subsetCount * u32(std::popcount(groupFeatureMask)) + 1 > INT16_MAX || !records_.resize(ctx, subsetCount)) {
    return false;
  }
  flags_ = flags;
  groupFeatureMask_ = groupFeatureMask;
  groupCount_ = u32(groupCount);
  targetPointCount_ = targetPointCount;
  randomState_ = 0;
  return true;
}

i16 StrokeGroupAnalyzer::groupFeatureCount() const {
  return i16(records_.count() * u32(std::popcount(groupFeatureMask_)) + 1);
}

bool StrokeGroupAnalyzer::computeGroupGeometry(Context& ctx, const PointSequenceList* ink, i32 first, i32 end) {
  resetStrokeGroupAnalyzer();
  // An empty range passes whatever its bounds are. The cast of `end` is reached only once it is
  // known to be positive.
  if (!ink || (first < end && (first < 0 || u32(end) > ink->count()))) return false;
  if ((flags_ & (StrokeOrder | RandomOrder)) == 0) return true;

  EvenScale scale;
  if (!resampleEvenly(ctx, *ink, first, end, targetPointCount_, resampledInk_, scale)) return false;
  const BoxI16 box = boundsOfPointsI16(resampledInk_.points);
  // A dot at the origin has maxima of 0. The floor of 1 keeps the diagonal, and with it the
  // tolerance for cutting paths, above zero.
  const PlaneVector extent{f64(std::max<i16>(box.maxX, 1)), f64(std::max<i16>(box.maxY, 1))};
  if (!groups_.form(ctx, resampledInk_, groupCount_) ||
      !fitter_.setPaths(ctx, groups_.groups(), {extent.x, extent.y, extent.length(ctx)})) {
    return false;
  }
  orderGroups();
  fitSubsets(ctx);
  return true;
}

/// The random order comes from a linear congruential generator that runs on from one ink to the next.
void StrokeGroupAnalyzer::orderGroups() {
  if (flags_ & StrokeOrder) return std::iota(groupOrder_, groupOrder_ + groupCount_, u8(0));
  for (u32 placed = 0, count = 0; count < groupCount_;) {
    randomState_ = randomState_ * 214013 + 2531011;
    // Scales a draw of 15 bits to a group index below groupCount_. After setup with 4 groups, the
    // draws 38, 7719 and 21238 give 0, 0 again and 2; the repeat is thrown away by the test on
    // `placed`.
    const u32 group = groupCount_ * ((randomState_ & 0x7FFFFFFF) >> 16) >> 15;
    if (placed >> group & 1) continue;
    placed |= 1u << group;
    groupOrder_[count++] = u8(group);
  }
}

void StrokeGroupAnalyzer::fitSubsets(Context& ctx) {
  u8 positions[MostGroups], subset[MostGroups];
  u32 done = 0;
  for (u32 size = 1; size <= groupCount_; size++) {
    std::iota(positions, positions + size, u8(0));
    do {
      // Positions count within groupOrder_ and are not group numbers: with the order {2, 0, 1},
      // positions {0, 2} choose groups 2 and 1.
      for (u32 i = 0; i < size; i++) subset[i] = groupOrder_[positions[i]];
      records_[done++] = fitter_.fitShapes(ctx, {subset, size});
    } while (nextSubset({positions, size}, groupCount_));
  }
}

void StrokeGroupAnalyzer::writeGroupFeatures(const i16* lows, const i16* highs, i16* out) const {
  if (!out) return;
  const i32 count = groupFeatureCount();
  i16* next = out;
  *next++ = OneQ10;
  for (const SubsetRecord& subset : records_) {
    for (const GroupFeature& feature : GroupFeatures) {
      if (groupFeatureMask_ & feature.bit) *next++ = feature.of(subset);
    }
  }
  // The length counts every bit of the mask, but only bits in the table write a value. With one
  // group and the mask 0x81, the vector is the constant, centroidX and one zero for 0x80.
  std::fill(next, out + count, i16(0));
  if (!lows || !highs) return;
  // Starts at 1 to spare the constant. `lows` and `highs` are indexed like `out`, so they need as
  // many entries, and the zeros at the end are stretched too.
  for (i32 i = 1; i < count; i++) out[i] = clampTo<i16>(stretchQ10(out[i], lows[i], highs[i]));
}

}  // namespace tavorine
