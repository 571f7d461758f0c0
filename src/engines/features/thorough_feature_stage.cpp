/*
 * Turns ink into 100 rows of seven numbers and compares such rows by dynamic time warping.
 * computeFeatures has resample spread points evenly along the strokes, scales them to a square,
 * and derives the direction and turn at each point into features_. copyFeatures and bestDistance
 * read features_, so they need a computeFeatures that succeeded before them. distance works only
 * on the two rows of numbers it is given.
 */
#include "engines/features/thorough_feature_stage.h"

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

constinit const FeatureStage FeatureStageB::featureStage = {
    .computeFeatures = slot<&FeatureStageB::computeFeatures>,
    .featureCount = slot<&FeatureStageB::featureCount>,
    .copyFeatures = slot<&FeatureStageB::copyFeatures>,
    .bestDistance = slot<&FeatureStageB::bestDistance>,
    .distance = slot<&FeatureStageB::distance>,
};
constinit const InterfaceEntry FeatureStageB::interfaces[] = {{FeatureStage::interfaceId, &featureStage}, {}};

namespace {

constexpr i32 Band = 20;  ///< how far warping may shift a point
// Marks pairs outside the band. Each pair inside it has at least one neighbour that was reached,
// so this value is not carried into a path.
constexpr u32 Unreachable = 0x80000000;

f32 lengthBetween(Context& ctx, Point<i16> a, Point<i16> b) {
  const f64 dx = b.x - a.x, dy = b.y - a.y;
  return f32(ctx.maths->hostSqrt(dx * dx + dy * dy));
}

}  // namespace

/// Points of equal distance along all strokes; the way between strokes does not count.
bool FeatureStageB::resample(Context& ctx, const PointSequenceList& ink) {
  clearWideSequenceList(resampled_);
  f32 total = 0;
  for (u32 s = 0; s < ink.count(); s++) {
    const auto stroke = ink.sequence(s);
    for (size_t i = 1; i < stroke.size(); i++) total += lengthBetween(ctx, stroke[i - 1], stroke[i]);
  }
  // 100 points have 99 gaps between them: a total length of 990 gives a step of 10. Ink made only
  // of dots gives 0.
  const f32 step = total / (PointCount - 1);

  f32 walked = 0;  // since the last point
  Point<i16> last{};
  bool strokeIsOpen = false;
  const auto place = [&](f32 x, f32 y) {
    // A stroke is opened only when a point falls on it, so a stroke shorter than the remaining
    // step leaves no empty sequence behind.
    if (!strokeIsOpen && !openWideSequence(ctx, resampled_)) return false;
    strokeIsOpen = true;
    return appendWidePointF32(ctx, resampled_, x, y);
  };
  for (u32 s = 0; s < ink.count(); s++) {
    const auto stroke = ink.sequence(s);
    if (stroke.empty()) continue;
    strokeIsOpen = false;
    // Only the first stroke with points is sure to give its own first point. Later strokes carry
    // on with the distance in `walked`, except that for step 0 each stroke becomes a single dot.
    if ((step == 0 || resampled_.count() == 0) && !place(stroke[0].x, stroke[0].y)) return false;
    last = stroke.back();
    if (step == 0) continue;
    for (size_t i = 1; i < stroke.size(); i++) {
      const Point<i16> a = stroke[i - 1], b = stroke[i];
      const f32 length = lengthBetween(ctx, a, b);
      if (walked + length < step) {
        // Rounding can leave `walked` at a full step. A segment of no length then places its end
        // here, as the branch below would divide by 0.
        walked += length;
      } else if (length == 0) {
        if (!place(b.x, b.y)) return false;
        walked = 0;
      } else {
        // t is where on the segment the next point falls. With step 10, walked 4 and length 20,
        // points go to t = 0.3 and 0.8, and walked ends at 4 for the next segment.
        f32 t = (step - walked) / length;
        walked += length;
        do {
          if (!place((1 - t) * a.x + t * b.x, (1 - t) * a.y + t * b.y)) return false;
          walked -= step;
          t += step / length;
        } while (t < 1);
      }
    }
  }
  // Rounding may leave the walk just short of its last step. A rest of more than half a step
  // therefore gets the very last point, and a smaller one counts as already reached.
  return step == 0 || walked / step <= 0.5f || place(last.x, last.y);
}

bool FeatureStageB::computeFeatures(Context& ctx, const PointSequenceList* ink, u8* computed) {
  *computed = 1;
  if (!resample(ctx, *ink)) return false;

  // The ink becomes a square of 3 * 8192 units; the shorter side is centred.
  const Box box = boundsOfPointsF32(resampled_.points);
  const f32 width = box.maxX - box.minX, height = box.maxY - box.minY, side = std::max(width, height);
  // For a width of 100 and a height of 50, shiftY is 25. Then x runs from 0 to 24576 and y from
  // 6144 to 18432, which all fits into 16 bits.
  const f32 shiftX = width < height ? (height - width) / 2 : 0, shiftY = width > height ? (width - height) / 2 : 0;
  const auto onSquare = [&](f32 distance) {
    return side == 0 ? 0 : roundTo<i32>(3 * 8192 * f64(distance) / f64(side));
  };

  // The turn at a point depends on neighbours of its neighbours.
  struct Row {
    bool isFirst, isLast;  ///< of its stroke
    i32 x, y, cosine, sine;
  } rows[PointCount + 2];
  // Two rows more than are written out: the turn at row 99 needs the direction at row 100, which
  // needs the position of row 101.
  i32 count = 0;
  for (u32 s = 0; s < resampled_.count(); s++) {
    const auto stroke = std::as_const(resampled_).sequence(s);
    for (size_t i = 0; i < stroke.size() && count < PointCount + 2; i++) {
      rows[count++] = {i == 0,
                       i + 1 == stroke.size(),
                       onSquare(stroke[i].x - box.minX + shiftX),
                       onSquare(stroke[i].y - box.minY + shiftY),
                       0,
                       0};
    }
  }
  // Neighbours never cross into another stroke. At an end the point stands in for its missing
  // neighbour, so the direction there comes from one side only.
  const auto before = [&](i32 i) -> const Row& { return rows[rows[i].isFirst ? i : i - 1]; };
  const auto after = [&](i32 i) -> const Row& { return rows[rows[i].isLast ? i : i + 1]; };
  for (i32 i = 0; i < std::min(count, PointCount + 1); i++) {
    const f64 dx = after(i).x - before(i).x, dy = after(i).y - before(i).y;
    const f64 length = ctx.maths->hostSqrt(dx * dx + dy * dy);
    // A dot, or a point whose neighbours coincide, keeps cosine and sine 0 and so has no
    // direction.
    if (length == 0) continue;
    rows[i].cosine = roundTo<i32>(8192 * dx / length);
    rows[i].sine = roundTo<i32>(8192 * dy / length);
  }

  i16* to = features_;
  for (i32 i = 0; i < std::min(count, PointCount); i++) {
    const Row &row = rows[i], &a = before(i), &b = after(i);
    // The cosine and sine of the angle from the direction before to the direction after; 8192
    // stands for 1, and the shift takes the product back to that unit. From (8192, 0) to (0, 8192)
    // the turn is cosine 0, sine 8192.
    const i32 turnCosine = (a.cosine * b.cosine + a.sine * b.sine) >> 13;
    const i32 turnSine = (a.cosine * b.sine - a.sine * b.cosine) >> 13;
    for (i32 value : {row.isFirst ? 12288 : -12288, row.x, row.y, row.cosine, row.sine, turnCosine, turnSine}) {
      *to++ = i16(value);
    }
  }
  // Short ink stands still on its last point.
  i16 rest[FeaturesPerPoint] = {};
  // Only the stroke mark, x and y are repeated; direction and turn stay 0. Without any points all
  // rows are 0.
  if (count > 0) std::copy_n(to - FeaturesPerPoint, 3, rest);
  while (to != std::end(features_)) to = std::copy_n(rest, FeaturesPerPoint, to);
  return true;
}

void FeatureStageB::copyFeatures(Context&, i16* to) {
  std::copy_n(features_, FeatureCount, to);
}

i32 FeatureStageB::distance(Context&, const i16* a, const i16* b) {
  const auto between = [&](i32 i, i32 j) {
    return rowDistance<FeaturesPerPoint>(a + i * FeaturesPerPoint, b + j * FeaturesPerPoint);
  };
  // Two rows are enough, since a pair is reached only from the row before or from its left
  // neighbour.
  u32 rows[2][PointCount];  // the cheapest way to each pair of points, one row for each point of a
  u32 *previous = rows[0], *row = rows[1];
  std::fill_n(previous, PointCount, Unreachable);
  previous[0] = between(0, 0);
  for (i32 j = 1; j < Band; j++) previous[j] = previous[j - 1] + between(0, j);
  for (i32 i = 1; i < PointCount; i++) {
    std::fill_n(row, PointCount, Unreachable);
    if (i < Band) row[0] = previous[0] + between(i, 0);
    // For i = 50 this covers j from 30 to 69. Column 0 has no left neighbour and is set above,
    // while i is still below Band.
    for (i32 j = std::max(i - Band, 1); j < std::min(i + Band, PointCount); j++) {
      row[j] = between(i, j) + std::min({previous[j], row[j - 1], previous[j - 1]});
    }
    std::swap(previous, row);
  }
  // The path runs through 100 to 199 pairs, but its sum is divided by 100 in each case, so detours
  // cost more.
  return i32(previous[PointCount - 1] / PointCount);
}

i32 FeatureStageB::bestDistance(Context& ctx, const KeyedEntry& entry) {
  u32 best = Unreachable;
  for (i32 i = 0; i < entry.vectorCount; i++) {
    best = std::min(best, u32(distance(ctx, features_, reinterpret_cast<const i16*>(entry.vectors[i]))));
  }
  return i32(best);
}

}  // namespace tavorine
