/*
 * Prices a stroke as a speck by its width, its height and its distance to the nearest other
 * stroke, all relative to the scale. The distances are kept up to date as strokes are appended, so
 * a score reads a single entry, but it is final only when all strokes are in.
 */
#include "ink/analysis/detectors/lone_mark_detector.h"

#include "ink/lines/line_spread.h"
#include "ink/measures/stroke_measures.h"

namespace tavorine {

namespace {

constexpr f64 FarAway = std::numeric_limits<f64>::max();
/// In scales. At each of these one term alone costs 1.
constexpr f64 Widest = 0.104, Highest = 0.08, Nearest = 0.047;

Point<f32> middleOf(const Box& box) {
  return {(box.minX + box.maxX) * 0.5f, (box.minY + box.maxY) * 0.5f};
}

/// The squared distance.
f64 pointToPolyline(Point<f32> point, StrokePoints line) {
  f64 least = FarAway;
  for (size_t i = 0; i < line.size(); i++) {
    // The first round measures to the first point itself, so a stroke of one point still has a
    // distance.
    const Point<f32> from = line[i == 0 ? 0 : i - 1], to = line[i];
    least = std::min(least, pointSegmentDistanceSq(point.x, point.y, from.x, from.y, to.x, to.y));
  }
  return least;
}

}  // namespace

constinit const StrokeDetector::Methods PairDetector602::table = detectorMethods<PairDetector602>();

bool PairDetector602::appendStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
  if (!isActive()) return true;
  // Room is made before earlier entries are changed, so a failure leaves them as they were.
  if (!entries_.reserve(ctx, u64(entries_.count()) + 1)) return false;
  const StrokePoints points = ink->sequence(stroke);
  ExtentEntry added = {stroke, boundsOfPointsF32(points), FarAway};
  // The distance runs from the middle of one box to the path of the other stroke and differs by
  // direction, so both entries are updated.
  for (ExtentEntry& earlier : entries_) {
    earlier.nearest = std::min(earlier.nearest, pointToPolyline(middleOf(earlier.box), points));
    added.nearest = std::min(added.nearest, pointToPolyline(middleOf(added.box), ink->sequence(earlier.stroke)));
  }
  entries_.appendReserved(added);
  return true;
}

f64 PairDetector602::scoreStroke(Context&, u32 position, i32* kind, f64 scale) {
  if (kind) *kind = LoneMarkKind;
  if (!isActive()) return UnlikeAMark;
  const ExtentEntry& entry = entries_[position];
  const f64 width = squared(entry.box.maxX - entry.box.minX) / squared(scale);
  const f64 height = squared(entry.box.maxY - entry.box.minY) / squared(scale);
  // A middle that lies on another stroke has the distance 0. It counts as 1000 and costs about 2.2
  // by itself at a weight of 1.
  const f64 nearness = entry.nearest > 0 ? squared(scale) / entry.nearest : UnlikeAMark;
  // At a scale of 100 and a weight of 1, a stroke 5 wide and 4 high whose middle is 20 from the
  // nearest other costs about 0.23 + 0.25 + 0.06 = 0.54.
  return (height * (1 / squared(Highest)) + width * (1 / squared(Widest)) + nearness * squared(Nearest)) / weight;
}

}  // namespace tavorine
