#include "classifiers/common/alphabetic_scores.h"

#include "core/maths/fixed_maths.h"

namespace tavorine {

namespace {

/// `inner` is the mean within a side, `alone` what a side with one network gives, `outer` the mean of both sides.
/// Where only the runs are missing, the grid goes with the picture.
template <class T, class Inner, class Alone, class Outer>
T combineGroups(const LabelNetworks& networks, const T (&values)[AlphabeticResource::GroupCount], Inner inner,
                Alone alone, Outer outer) {
  const auto [trajectory, raster, runs, shapes] = values;
  const bool hasTrajectory = networks.has(TrajectoryFeatures), hasRaster = networks.has(RasterFeatures);
  const bool hasRuns = networks.has(RunFeatures), hasShapes = networks.has(ShapeGridFeatures);
  if (networks.count() == 0) return 0;
  if (hasTrajectory && hasRaster && hasShapes && !hasRuns) return outer(inner(shapes, raster), alone(trajectory));
  const T ink = hasTrajectory && hasRaster ? inner(trajectory, raster) : alone(hasTrajectory ? trajectory : raster);
  if (!hasRuns && !hasShapes) return ink;
  const T parts = hasRuns && hasShapes ? inner(runs, shapes) : alone(hasRuns ? runs : shapes);
  return hasTrajectory || hasRaster ? outer(ink, parts) : parts;
}

}  // namespace

i32 meanScore(Context& ctx, const LabelNetworks& networks, Label networkClass, ZeroRule rule) {
  i32 values[AlphabeticResource::GroupCount] = {};
  for (const u32 group : networks.groups()) {
    values[group] = std::clamp(networks.score(ctx, group, networkClass), 0, OneQ15);
  }
  const auto inner = [=](i32 x, i32 y) {
    const i32 standIn = y >= rule.leastStandIn ? y >> 2 : x >= rule.leastStandIn ? x >> 2 : 0;
    return i32(isqrt(u32(x * y != 0 ? x * y : standIn)));
  };
  const auto alone = [=](i32 x) { return x != 0 ? x : rule.whenAlone; };
  return combineGroups(networks, values, inner, alone, [](i32 x, i32 y) { return i32(isqrt(u32(x * y))); });
}

f32 meanConfidence(Context& ctx, const LabelNetworks& networks,
                   const f32 (&calibrated)[AlphabeticResource::GroupCount]) {
  const auto mean = [&](f32 x, f32 y) { return f32(ctx.maths->hostSqrt(f64(x) * f64(y))); };
  const auto alone = [](f32 x) { return x; };
  return std::min(combineGroups(networks, calibrated, mean, alone, mean), 1.0f);
}

void writeStageConfidences(Context& ctx, const ScoreTable::Rows& rows, LabelNetworks& networks,
                           const AlphabeticResource& resource, const ClassifierLabels& labels, bool withRoundClass,
                           bool keepsNetworkValues) {
  if (!networks.hasStages() || networks.count() == 0) return;
  for (u32 rank = 0; rank < RankCount && rows.ranked[rank] != LabelNone; rank++) {
    const Label label = rows.ranked[rank], source = labels.classOf(label, withRoundClass);
    if (source >= resource.outputCount) {
      rows.makeCertain(rank);
      continue;
    }
    f32 calibrated[AlphabeticResource::GroupCount] = {};
    for (u32 column = 0; const u32 group : networks.groups()) {
      const f32 value = networks.stageScore(ctx, group, source);
      if (keepsNetworkValues) {
        rows.confidence(rank, column) = value;
      } else {
        calibrated[group] = logisticCalibrate(ctx, resource.calibration, label, column, value);
      }
      column++;
    }
    if (!keepsNetworkValues) rows.confidence(rank, 0) = meanConfidence(ctx, networks, calibrated);
  }
}

}  // namespace tavorine
