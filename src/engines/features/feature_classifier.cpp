/*
 * Sets up a feature classifier once from its settings, and clears it between inks. The setup
 * checks the settings, gives each group of features its grids and the length of its vector, and
 * reserves the working buffers. variant_ is set last, so a value other than 0 means that
 * everything before it succeeded. A reset keeps the settings and grid shapes.
 */
#include "engines/features/feature_classifier.h"

namespace tavorine {

constinit const LightClassRecord FeatureClassifier::record = lightRecord<FeatureClassifier>(LightObject::record);

bool FeatureClassifier::initFeatureClassifier(Context& ctx, const FeatureClassifierSettings& settings) {
  // A second call succeeds without looking at its settings. After a failure variant_ is still 0,
  // so the setup can be tried again.
  if (variant_ != 0) return true;
  if (settings.variant != 1 && settings.variant != 2) return ctx.fail(ErrorInvalidArgument, settings.variant);
  if (settings.targetPointCount < 1 || settings.targetPointCount > INT16_MAX) {
    return ctx.fail(ErrorInvalidArgument, settings.targetPointCount);
  }

  // Only these bits stand for a feature.
  featureMask_ = settings.featureMask;
  globalFeatureBits_ = settings.globalFeatureBits & 0x1E1FFF;
  guideFeatureBits_ = settings.guideFeatureBits & 0x1FF;
  tightExtents_ = settings.tightExtents;
  targetPointCount_ = settings.targetPointCount;
  const i16 one = 1;
  // Runs are treated as a single grid of runCount columns and one row, so that the three groups
  // share one setup. A group is on when at least one of its bits is in the mask.
  if (!initGroup(ctx, runs_, featureMask_ & 0x000F, settings.runFeatureBits & 0xE1FFF, 1, &settings.runCount, &one) ||
      !initGroup(ctx, shapes_, featureMask_ & 0x3000, settings.shapeFeatureBits & 0xE1FFF, settings.shapeGridCount,
                 settings.shapeGridColumns, settings.shapeGridRows) ||
      !initGroup(ctx, directions_, featureMask_ & 0xC000, settings.directionFeatureBits & 0xFFF,
                 settings.directionGridCount, settings.directionGridColumns, settings.directionGridRows)) {
    return false;
  }

  // A tenth more than the target, 110 for 100, since resampling meets the target only roughly.
  const u32 usualCount = u32(targetPointCount_ + targetPointCount_ / 10);
  if (!arcLengths_.reserve(ctx, usualCount) || !traits_.reserve(ctx, usualCount) ||
      !crossings_.init(ctx, settings.crossingCellSteps, usualCount)) {
    return false;
  }
  variant_ = settings.variant;
  return true;
}

bool FeatureClassifier::initGroup(Context& ctx, Group& group, bool on, u32 featureBits, i32 gridCount,
                                  const i16* columns, const i16* rows) {
  group = {};
  if (!on) return true;
  if (gridCount < 0) return ctx.fail(ErrorInvalidArgument, gridCount);
  if (!group.grids.resize(ctx, u32(gridCount))) return false;
  u64 cellCount = 0;
  for (i32 i = 0; i < gridCount; i++) {
    if (columns[i] < 1 || rows[i] < 1) return ctx.fail(ErrorInvalidArgument, i);
    cellCount += u32(columns[i] * rows[i]);
    if (cellCount > INT16_MAX) return ctx.fail(ErrorInvalidArgument, i);
    CellGrid& grid = group.grids[i];
    grid.columns = columns[i];
    grid.rows = rows[i];
    if (!grid.ends.assign(ctx, u32(columns[i] * rows[i]), 0)) return false;
    // bounds_ serves all grids, so it needs room for the largest sum of columns and rows, not for
    // all together.
    if (!bounds_.reserve(ctx, u32(columns[i] + rows[i]))) return false;
  }
  group.featureBits = featureBits;
  // Each cell holds one value per feature bit. Grids of 3 x 3 and 2 x 2 with 12 bits give 13 * 12
  // = 156, to which the values that do not depend on cells are added.
  const u64 length = 1 + globalFeatureCount() + guideFeatureCount() + cellCount * u32(std::popcount(featureBits));
  if (length > INT16_MAX) return ctx.fail(ErrorInvalidArgument, uintptr_t(length));
  group.vectorLength = u32(length);
  return true;
}

void FeatureClassifier::resetFeatureClassifier() {
  clearPointSequenceList(ink_);
  for (Group* group : {&runs_, &shapes_, &directions_}) {
    for (CellGrid& grid : group->grids) std::fill(grid.ends.begin(), grid.ends.end(), 0);
  }
}

f32 FeatureClassifier::featureClassifierComplexity(Context& ctx) const {
  if (variant_ == 0) return 0;
  // A logistic curve around 40 turning points: 40 give 0.5, 60 about 0.88 and 20 about 0.12.
  return f32(1 / (1 + ctx.maths->hostExp(-0.1 * (turningPoints_ - 40))));
}

}  // namespace tavorine
