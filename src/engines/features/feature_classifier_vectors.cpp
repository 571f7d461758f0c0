// How measured ink becomes vectors. Networks were trained on exactly these numbers: formulas, rounding and order are
// part of their stored form.
#include <bit>

#include "engines/features/feature_classifier.h"
#include "engines/features/point_statistics.h"
#include "engines/features/q10.h"

namespace tavorine {

class FeatureClassifier::VectorWriter {
 public:
  VectorWriter(i16* out, bool saturates) : next_(out), saturates_(saturates) {}
  // 40000 becomes 32767 if the writer saturates, else -25536.
  i16 narrow(i32 value) const { return saturates_ ? clampTo<i16>(value) : i16(value); }
  /// The values whose bits are set.
  void put(u32 bits, const i32* values) {
    // Goes from the lowest set bit to the highest, so bits 1 and 3 write `values[1]`, then
    // `values[3]`. The array must reach as far as the highest set bit.
    for (; bits != 0; bits &= bits - 1) *next_++ = narrow(values[std::countr_zero(bits)]);
  }
  void putConstant() { *next_++ = OneQ10; }

 private:
  i16* next_;
  const bool saturates_;
};

namespace {

/// What runs and grid cells have in common, by bit.
void fillCommonFeatures(const PointStatistics& part, i32* features) {
  // None gives -1024, one gives 1024 and two already 3072. Bits 0 to 3 and 19 are left to the
  // caller, since runs and cells fill them differently.
  const auto count = [&](PointTrait trait) { return part.countOf(trait) * 2048 - 1024; };
  features[4] = count(StrokeStart);
  features[5] = count(StrokeEnd);
  features[6] = 2 * part.varianceX - 1024;
  features[7] = 2 * part.varianceY - 1024;
  features[8] = 2 * part.covariance;
  features[9] = count(XMaximum);
  features[10] = count(XMinimum);
  features[11] = count(YMinimum);
  features[12] = count(YMaximum);
  features[17] = count(OwnCrossing);
  features[18] = count(OtherCrossing);
}

/// A share of which a part of the ink is expected to have 1 / parts, or (for 2048) twice that.
i32 shareFeature(i32 share, i32 whole, i32 parts) {
  // With 4 parts of 1024 the divisor is 256: a share of 256 gives 1024 and one of 128 gives 0. The
  // lower limit of 1 matters once there are more parts than `whole`.
  return share * 2048 / std::max(whole / parts, 1) - 1024;
}

}  // namespace

void FeatureClassifier::writeRuns(VectorWriter& vector) const {
  const CellGrid& runs = runs_.grids[0];
  // Added to the extent of each part that has points, as `measureInk` widens the whole ink for
  // shifts from 0 up.
  const i32 unit = tightExtents_ || scale_.shift < 0 ? 0 : 1 << scale_.shift;
  u32 begin = 0;
  for (const u32 end : runs.ends) {
    const PointStatistics run =
        measurePoints(ink_.points.data(), traits_.data(), IndexRange{std::exchange(begin, end), end});
    const i32 more = run.count == 0 ? 0 : unit;
    i32 features[20] = {
        2 * ratioQ10(run.meanX, width_) - 1024,
        2 * ratioQ10(run.meanY, height_) - 1024,
        2 * ratioQ10(run.maxX - run.minX + more, width_) - 1024,
        2 * ratioQ10(run.maxY - run.minY + more, height_) - 1024,
    };
    fillCommonFeatures(run, features);
    // Measured against all points of the ink, not those of the run. Among 16 runs, one with a
    // sixteenth of all points inside loops has 64, which gives 64 * 2048 / 128 - 1024 = 0.
    const i32 inside = run.count == 0 ? 0 : ratioQ10(run.countOf(InsideLoop), i32(ink_.points.count()));
    features[19] = shareFeature(inside, 2048, runs.columns);
    vector.put(runs_.featureBits, features);
  }
}

void FeatureClassifier::writeShapes(VectorWriter& vector) const {
  const i32 unit = tightExtents_ || scale_.shift < 0 ? 0 : 1 << scale_.shift;
  for (const CellGrid& grid : shapes_.grids) {
    const i32 sides = grid.rows + grid.columns;
    for (u32 i = 0; i < grid.ends.count(); i++) {
      const std::span<const u32> points = grid.cell(i);
      const PointStatistics cell = measurePoints(ink_.points.data(), traits_.data(), points);
      // Stay 0 for an empty cell, whose share, place and loop features thus become -1024.
      i32 more = 0, share = 0, inside = 0, place = 0;
      if (cell.count != 0) {
        const i32 pointCount = i32(ink_.points.count());
        more = unit;
        share = ratioQ10(cell.count, pointCount);
        inside = ratioQ10(cell.countOf(InsideLoop), pointCount);
        i64 sum = 0;
        for (const u32 point : points) sum += arcLengths_[point];
        // The mean position of the cell's points along the path, from 0 at its start to 1024 at
        // its end. Ink without length has no such position and keeps 0.
        if (length_ != 0) place = ratioQ10(sum / cell.count, length_);
      }
      i32 features[20] = {
          shareFeature(ratioQ10(cell.maxX - cell.minX + more, width_), 1024, grid.columns),
          shareFeature(ratioQ10(cell.maxY - cell.minY + more, height_), 1024, grid.rows),
          shareFeature(share, 2048, sides),
          2 * place - 1024,
      };
      fillCommonFeatures(cell, features);
      features[19] = shareFeature(inside, 2048, sides);
      vector.put(shapes_.featureBits, features);
    }
  }
}

void FeatureClassifier::writeDirections(VectorWriter& vector) const {
  enum { E, NE, N, NW, W, SW, S, SE };
  for (const CellGrid& grid : directions_.grids) {
    // The path length at which a direction reaches 1024. With a length of 1200 and a grid of 3 by
    // 3 it is 100, so 50 units to the east give 0.
    const i32 unit = length_ / ((grid.rows + grid.columns) * 2);
    for (u32 i = 0; i < grid.ends.count(); i++) {
      // Each segment is split between the straight and the diagonal direction beside it.
      i64 lengths[8] = {};
      for (const u32 point : grid.cell(i)) {
        // The next point belongs to another stroke or does not exist. Other segments count wholly
        // for the cell in which they begin.
        if (traits_[point] & StrokeEnd) continue;
        const i32 dx = ink_.points[point + 1].x - ink_.points[point].x;
        const i32 dy = ink_.points[point].y - ink_.points[point + 1].y;  // north is up
        const i32 a = dx < 0 ? -dx : dx, b = dy < 0 ? -dy : dy;
        // A step of 30 to the east and 10 to the north adds 20 to E and 10 * 1448 >> 10 = 14 to
        // NE. Ties and steps along an axis add 0 to the direction they do not need.
        lengths[a > b ? (dx > 0 ? E : W) : (dy > 0 ? N : S)] += a > b ? a - b : b - a;
        lengths[dy > 0 ? (dx > 0 ? NE : NW) : (dx > 0 ? SE : SW)] += std::min(a, b) * 1448 >> 10;  // sqrt(2)
      }
      i32 features[12] = {};
      // A path too short for the grid leaves all features at 0, not at -1024.
      if (unit != 0) {
        const auto feature = [&](i64 length) { return ratioQ10(2 * length, unit) - 1024; };
        for (u32 d = 0; d < 8; d++) features[d] = feature(lengths[d]);
        // Opposite directions together. Few models have these, and each takes a division.
        for (u32 d = 0; d < 4 && directions_.featureBits >> 8 != 0; d++)
          features[8 + d] = feature(lengths[d] + lengths[d + 4]);
      }
      vector.put(directions_.featureBits, features);
    }
  }
}

void FeatureClassifier::extract(const Group& group, void (FeatureClassifier::*writeParts)(VectorWriter&) const,
                                const FeatureRanges* usual, const i16* lows, const i16* highs, i16* out) const {
  if (!out || lengthOf(group) == 0) return;
  VectorWriter vector(out, variant_ == 2);
  vector.putConstant();
  if (globalOn()) vector.put(globalFeatureBits_, globalFeatures_);
  (this->*writeParts)(vector);

  // Where the guide features begin. The built-in ranges are chosen by this length alone: 1 + 17 +
  // 16 * 16 = 274.
  const u32 end = group.vectorLength - guideFeatureCount();
  if (usual && end == FeatureRanges::Count) {
    if (!lows) lows = usual->lows;
    if (!highs) highs = usual->highs;
  }
  if (lows && highs) {
    // Without features of the whole ink their places are passed over all the same.
    for (u32 i = globalOn() ? 1 : 1 + u32(std::popcount(globalFeatureBits_)); i < end; i++) {
      // Reads back what was already narrowed to 16 bits, so a value that wrapped is stretched in
      // its wrapped form.
      out[i] = vector.narrow(stretchQ10(out[i], lows[i], highs[i]));
    }
  }
  // Written only after the stretching, which therefore never touches them; the writer still stands
  // at `end`.
  if (guideOn()) vector.put(guideFeatureBits_, guideFeatures_);
}

void FeatureClassifier::extractFeatureVectorA(const i16* lows, const i16* highs, i16* out) const {
  extract(directions_, &FeatureClassifier::writeDirections, nullptr, lows, highs, out);
}
void FeatureClassifier::extractFeatureVectorB(const i16* lows, const i16* highs, i16* out) const {
  extract(shapes_, &FeatureClassifier::writeShapes, &usualShapeRanges, lows, highs, out);
}
void FeatureClassifier::extractFeatureVectorC(const i16* lows, const i16* highs, i16* out) const {
  extract(runs_, &FeatureClassifier::writeRuns, &usualRunRanges, lows, highs, out);
}

}  // namespace tavorine
