/*
 * Makes one number per label from the outputs of four possible networks, as Q15 integers for
 * scores and as floats for confidences. Both take the same path through `combineGroups`, which
 * picks the order of the means from the networks that are present, while its callers supply the
 * arithmetic. Scores are worked out for a batch of classes at a time in a buffer on the stack.
 * Confidences come after the ranking, since they are written only for ranked labels.
 */
#include "classifiers/common/alphabetic_scores.h"

#include "core/maths/fixed_maths.h"

namespace tavorine {

namespace {

/// `inner` is the mean within a side, `alone` what a side with one network gives, `outer` the mean of both sides.
/// Where only the runs are missing, the grid goes with the picture.
template <class T, class Inner, class Alone, class Outer>
T combineGroups(const LabelNetworks& networks, const T (&values)[AlphabeticResource::GroupCount], Inner inner,
                Alone alone, Outer outer) {
  // Entries are bound by position, so the numbers of the groups must keep this order.
  const auto [trajectory, raster, runs, shapes] = values;
  const bool hasTrajectory = networks.has(TrajectoryFeatures), hasRaster = networks.has(RasterFeatures);
  const bool hasRuns = networks.has(RunFeatures), hasShapes = networks.has(ShapeGridFeatures);
  // For the integer rows this is a null pointer, for confidences 0.
  if (networks.count() == 0) return {};
  if (hasTrajectory && hasRaster && hasShapes && !hasRuns) return outer(inner(shapes, raster), alone(trajectory));
  const T ink = hasTrajectory && hasRaster ? inner(trajectory, raster) : alone(hasTrajectory ? trajectory : raster);
  if (!hasRuns && !hasShapes) return ink;
  const T parts = hasRuns && hasShapes ? inner(runs, shapes) : alone(hasRuns ? runs : shapes);
  return hasTrajectory || hasRaster ? outer(ink, parts) : parts;
}

constexpr size_t ClassesAtOnce = 64;

/// A row of values for each group; a mean takes the place of its first row.
void meanScoresOfFew(Context& ctx, const LabelNetworks& networks, std::span<const Label> classes, ZeroRule rule,
                     i32* scores) {
  const size_t count = classes.size();
  i32 room[AlphabeticResource::GroupCount][ClassesAtOnce];
  i32* const rows[] = {room[0], room[1], room[2], room[3]};
  for (u32 group = 0; group < std::size(rows); group++) {
    if (!networks.has(group)) {
      // Without any network the caller reads the first row, so absent groups need real zeros.
      std::fill_n(rows[group], count, 0);
      continue;
    }
    for (size_t i = 0; i < count; i++) rows[group][i] = std::clamp(networks.score(ctx, group, classes[i]), 0, OneQ15);
  }
  const auto roots = [=](i32* row) {
    // The product of two Q15 values is in Q30, and its root is in Q15 again: 16384 and 4096 give
    // 67108864, then 8192. The clamp on the scores keeps products within an `i32`.
    for (size_t i = 0; i < count; i++) row[i] = i32(isqrt(u32(row[i])));
    return row;
  };
  const auto inner = [=](i32* xs, const i32* ys) {
    for (size_t i = 0; i < count; i++) {
      const i32 x = xs[i], y = ys[i];
      const i32 standIn = y >= rule.leastStandIn ? y >> 2 : x >= rule.leastStandIn ? x >> 2 : 0;
      xs[i] = x * y != 0 ? x * y : standIn;
    }
    return roots(xs);
  };
  const auto alone = [=](i32* xs) {
    std::replace(xs, xs + count, 0, rule.whenAlone);
    return xs;
  };
  const auto outer = [=](i32* xs, const i32* ys) {
    for (size_t i = 0; i < count; i++) xs[i] *= ys[i];
    return roots(xs);
  };
  // Means are written over the rows, and the pointer that comes back is one of them.
  const i32* means = combineGroups(networks, rows, inner, alone, outer);
  std::copy_n(means ? means : rows[0], count, scores);  // without networks all rows are 0
}

}  // namespace

void meanScores(Context& ctx, const LabelNetworks& networks, std::span<const Label> classes, ZeroRule rule,
                i32* scores) {
  // 150 classes go in batches of 64, 64 and 22; `scores` needs room for all of them.
  for (size_t first = 0; first < classes.size(); first += ClassesAtOnce) {
    const size_t count = std::min(classes.size() - first, ClassesAtOnce);
    meanScoresOfFew(ctx, networks, classes.subspan(first, count), rule, scores + first);
  }
}

f32 meanConfidence(Context& ctx, const LabelNetworks& networks,
                   const f32 (&calibrated)[AlphabeticResource::GroupCount]) {
  // Multiplying as `f64` keeps the product of two tiny floats from vanishing before the root.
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
    // Columns count the networks that are present, while `calibrated` goes by group. With only the
    // second and fourth groups, columns 0 and 1 are used, but entries 1 and 3 are filled.
    for (u32 column = 0; const u32 group : networks.groups()) {
      const f32 value = networks.stageScore(ctx, group, source);
      if (keepsNetworkValues) {
        rows.confidence(rank, column) = value;
      } else {
        // The network was asked for the shared class, but calibration goes by the label itself, so
        // labels of one class can still differ.
        calibrated[group] = logisticCalibrate(ctx, resource.calibration, label, column, value);
      }
      column++;
    }
    if (!keepsNetworkValues) rows.confidence(rank, 0) = meanConfidence(ctx, networks, calibrated);
  }
}

}  // namespace tavorine
