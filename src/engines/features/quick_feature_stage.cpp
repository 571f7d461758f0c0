#include "engines/features/quick_feature_stage.h"

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

constinit const FeatureStage FeatureStageA::featureStage = {
    .computeFeatures = slot<&FeatureStageA::computeFeatures>,
    .featureCount = slot<&FeatureStageA::featureCount>,
    .copyFeatures = slot<&FeatureStageA::copyFeatures>,
    .bestDistance = slot<&FeatureStageA::bestDistance>,
    .distance = nullptr,
};
constinit const InterfaceEntry FeatureStageA::interfaces[] = {{FeatureStage::interfaceId, &featureStage}, {}};

namespace {

constexpr u16 PointLayout = 1;

/// Warping: each point of the ink goes with a template point at most `Band` places away, and the next point stays there
/// or moves on by up to four places. `MoveCosts` has the price of each.
constexpr i32 Band = 8;
constexpr u32 MoveCosts[] = {206, 112, 206, 295, 383};
constexpr i32 LongestMove = 4;
constexpr u32 Unreachable = 65535;

}  // namespace

bool FeatureStageA::init(Context& ctx) {
  static_assert(featureCountForFlags(PointLayout, PointCount, 16) == FeatureCount);
  return extractor_.initFeatureExtractor(ctx, 0, PointLayout, 0, 0, PointCount, 16, 8, 10);
}

bool FeatureStageA::computeFeatures(Context& ctx, const PointSequenceList* ink, u8* computed) {
  const i32 strokeCount = i32(ink->count());
  *computed = strokeCount < PointCount / 3;
  if (!*computed) return true;
  if (!extractor_.extractFeatures(ctx, extracted_, ink, 0, strokeCount, 0, 0, nullptr, nullptr)) return false;

  // The extractor writes feature by feature; there is one direction less than points, and two turns less.
  const i16 *const pens = extracted_ + 6, *const xs = pens + PointCount, *const ys = xs + PointCount;
  const i16 *const cosines = ys + PointCount, *const sines = cosines + PointCount - 1;
  const i16 *const turnCosines = sines + PointCount - 1, *const turnSines = turnCosines + PointCount - 2;
  i16* to = features_;
  for (i32 i = 0; i < PointCount; i++) {
    const i32 direction = std::min(i, PointCount - 2), turn = std::clamp(i - 1, 0, PointCount - 3);
    for (i32 value :
         {pens[i], xs[i], ys[i], cosines[direction], sines[direction], turnCosines[turn], turnSines[turn]}) {
      *to++ = i16(value == OneQ10 ? 127 : value >> 3);
    }
  }
  return true;
}

void FeatureStageA::copyFeatures(Context&, i16* to) {
  std::copy_n(features_, FeatureCount, to);
}

u32 FeatureStageA::distanceTo(const i16* example) const {
  // Cell j - i + Band of a row holds the cost of having led ink point i to template point j.
  struct Row {
    u32 cells[2 * Band + 1];
    Row() { std::fill(std::begin(cells), std::end(cells), Unreachable); }
  };
  Row previous;
  for (i32 j = 0; j < LongestMove; j++) {
    previous.cells[j + Band] =
        MoveCosts[j + 1] + rowDistance<FeaturesPerPoint>(features_, example + j * FeaturesPerPoint);
  }
  for (i32 i = 1; i < PointCount; i++) {
    Row row;
    const i32 first = std::max(i - Band, 0), last = std::min(i + Band, PointCount - 1);
    const i32 firstBefore = std::max(i - 1 - Band, 0), lastBefore = std::min(i - 1 + Band, PointCount - 1);
    for (i32 j = first; j <= last; j++) {
      u32 cost = Unreachable;
      for (i32 k = std::max(j - LongestMove, firstBefore); k <= std::min(j, lastBefore); k++) {
        cost = std::min(cost, previous.cells[k - (i - 1) + Band] + MoveCosts[j - k]);
      }
      const u32 sum =
          cost + rowDistance<FeaturesPerPoint>(features_ + i * FeaturesPerPoint, example + j * FeaturesPerPoint);
      row.cells[j - i + Band] = sum < Unreachable ? sum : cost;
    }
    previous = row;
  }
  // The last move leads past the template's end.
  u32 best = Unreachable;
  for (i32 j = PointCount - LongestMove; j < PointCount; j++) {
    const u32 cost = previous.cells[j - (PointCount - 1) + Band];
    if (cost != Unreachable) best = std::min(best, std::min(cost + MoveCosts[PointCount - j], Unreachable - 1));
  }
  return best;
}

i32 FeatureStageA::bestDistance(Context&, const KeyedEntry& entry) {
  u32 best = Unreachable;
  for (i32 i = 0; i < entry.vectorCount; i++) {
    best = std::min(best, distanceTo(reinterpret_cast<const i16*>(entry.vectors[i])));
  }
  return i32(best);
}

}  // namespace tavorine
