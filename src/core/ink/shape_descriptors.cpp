/*
 * Collects strokes as float ink and gives a score to those that form a roundish loop around
 * another stroke. Strokes are added first and then described together, and a later round handles
 * only what came after the strokes already described. For each new stroke, running lengths and
 * turn counts go into two shared scratch arrays, which the search for the best loop then reads. So
 * measuring must come directly before searching, stroke by stroke.
 */
#include "core/ink/shape_descriptors.h"

#include <cmath>

#include "core/ink/geometry.h"

namespace tavorine {

constinit const LightClassRecord ShapeDescriptorSet::record = lightRecord<ShapeDescriptorSet>(LightObject::record);

template <class List>
static bool addSequences(Context& ctx, WideSequenceList& ink, const List& source, u32 first) {
  if (first >= source.count()) return true;
  // Only the source's sequences from `first` on count: with ends 3, 5, 9 and first = 1 that is 9 -
  // 3 = 6 points.
  const u64 points = u64(ink.points.count()) + source.points.count() - source.startOf(first);
  if (!reserveWideSequenceList(ctx, ink, points, u64(ink.count()) + source.count() - first)) return false;
  bool added = true;
  for (u32 i = first; i < source.count(); i++) {
    added = added && openWideSequence(ctx, ink);
    for (const auto& point : source.sequence(i)) added = added && appendWidePointF32(ctx, ink, point.x, point.y);
  }
  return added;
}

bool ShapeDescriptorSet::addPointSequencesToShapeSet(Context& ctx, const PointSequenceList& source) {
  // The source is expected to begin with the strokes described already; they are skipped by index,
  // not compared.
  return addSequences(ctx, ink_, source, describedSequenceCount());
}
bool ShapeDescriptorSet::addWideSequencesToShapeSet(Context& ctx, const WideSequenceList& source) {
  return addSequences(ctx, ink_, source, describedSequenceCount());
}

void ShapeDescriptorSet::resetShapeDescriptorSet() {
  clearWideSequenceList(ink_);
  descriptors_.clear();
}

static f64 distance(Context& ctx, Point<f32> a, Point<f32> b) {
  const f64 dx = f64(b.x) - f64(a.x), dy = f64(b.y) - f64(a.y);
  return ctx.maths->hostSqrt(dx * dx + dy * dy);
}

// Summed over the edges of a closed polygon, this gives twice its area, with a sign that depends
// on the direction.
static f64 cross(Point<f32> a, Point<f32> b) {
  return f64(a.x) * f64(b.y) - f64(b.x) * f64(a.y);
}

bool ShapeDescriptorSet::computeShapeDescriptors(Context& ctx) {
  const u32 described = describedSequenceCount();
  size_t longest = 0;
  for (u32 i = described; i < ink_.count(); i++) longest = std::max(longest, ink_.sequence(i).size());
  // The scratch arrays fit the longest new stroke and serve them all. The descriptors grow last,
  // so a failure before that leaves their count alone.
  if (!lengths_.resizeForOverwrite(ctx, longest) || !extrema_.resizeForOverwrite(ctx, longest) ||
      !descriptors_.resize(ctx, ink_.count())) {
    return false;
  }
  previousCount_ = described;
  for (u32 i = described; i < ink_.count(); i++) {
    const std::span<const Point<f32>> stroke = ink_.sequence(i);
    // measureStroke and bestLoop take size() - 1, which would wrap for an empty stroke.
    if (stroke.empty()) continue;
    measureStroke(ctx, stroke);
    const Loop loop = bestLoop(ctx, stroke);
    // Area over squared perimeter is 1 / (4 pi) for a circle, about 0.0796, so a closed circle
    // comes out near 1 and a square near 0.785.
    if (loop.score > 0 && surroundsOtherStroke(loop, i)) descriptors_[i] = f32(loop.score * 12.566);
  }
  return true;
}

namespace {

/// Counts where one coordinate turns back; wobbles near the last such place do not count.
class TurnCounter {
 public:
  explicit TurnCounter(f32 tolerance) : tolerance_(tolerance) {}
  bool turnsAt(f32 value, f32 next) {
    // A standstill keeps the direction, so 0, 5, 5, 2 still turns at 5.
    if (next == value) return false;
    const int direction = next > value ? 1 : -1;
    // Before the first movement direction_ is 0, which matches neither sign, so that movement is
    // no turn.
    const bool turned = direction == -direction_;
    direction_ = direction;
    if (!turned || (counted_ && std::abs(value - last_) <= tolerance_)) return false;
    counted_ = true;
    last_ = value;
    return true;
  }

 private:
  f32 tolerance_;
  int direction_ = 0;
  bool counted_ = false;
  f32 last_ = 0;
};

}  // namespace

void ShapeDescriptorSet::measureStroke(Context& ctx, std::span<const Point<f32>> stroke) {
  const size_t last = stroke.size() - 1;
  lengths_[0] = 0;
  for (size_t k = 1; k <= last; k++) lengths_[k] = lengths_[k - 1] + f32(distance(ctx, stroke[k - 1], stroke[k]));

  const f32 tolerance = 0.01f * lengths_[last];
  TurnCounter x(tolerance), y(tolerance);
  // Both ends of the stroke count as extrema. Heights 0, 5, 0 with x rising give the running
  // counts 1, 2, 3.
  extrema_[0] = 1;
  for (size_t k = 1; k <= last; k++) {
    // Whether point k - 1 is a turn shows only once point k is known. A turn in x and one in y
    // count separately.
    extrema_[k - 1] += x.turnsAt(stroke[k - 1].x, stroke[k].x);
    extrema_[k - 1] += y.turnsAt(stroke[k - 1].y, stroke[k].y);
    extrema_[k] = extrema_[k - 1];
  }
  extrema_[last]++;
}

/// Tries every pair of points that nearly meet, with little of the stroke left outside them. That takes the square of
/// their number, but only for a stroke that may be round: a scribble runs to and fro too often or is too long.
ShapeDescriptorSet::Loop ShapeDescriptorSet::bestLoop(Context& ctx, std::span<const Point<f32>> stroke) const {
  // A polygon of length L has an area of at most L (width + height) / 4, and three quarters of the stroke are in it. So
  // beyond 23 times width + height it is never round enough.
  constexpr f32 MostLength = 25;
  constexpr i32 MostExtrema = 10;
  Loop best;
  const f32 total = lengths_[stroke.size() - 1];
  const Box box = boundsOfPointsF32(stroke);
  if (total > MostLength * ((box.maxX - box.minX) + (box.maxY - box.minY))) return best;
  const f32 outsideLimit = 0.25f * total;
  // Comparing squares spares a root for most pairs; the gap may be up to about 0.316 of the
  // length.
  const f64 gapSqLimit = 0.1 * f64(total) * f64(total);
  size_t starts = stroke.size();  // the loop begins at one of so many first points
  // As j falls, the part after it grows, so the first j beyond the limit ends the search and
  // `starts` only ever shrinks. A stroke of length 0 stops here at once.
  for (size_t j = stroke.size() - 1; j > 0; j--) {
    const f32 after = total - lengths_[j];
    if (!(after < outsideLimit)) break;
    while (starts > 0 && !(lengths_[starts - 1] + after < outsideLimit)) starts--;
    if (starts == 0) break;
    const i32 leastExtrema = extrema_[j] - MostExtrema;
    // The counts never fall along the stroke, so the last allowed start has the highest; if that
    // is too low, no start fits this j.
    if (extrema_[starts - 1] < leastExtrema) continue;
    const Point<f32> lastCorner = stroke[j - 1];
    f64 doubleArea = 0;  // from corner i to the last one, still open
    for (size_t i = j; i-- > 0 && extrema_[i] >= leastExtrema;) {
      if (i + 1 < j) doubleArea += cross(stroke[i], stroke[i + 1]);
      // Such a corner is too late to start a loop, but its edge is already in the area.
      if (i >= starts) continue;
      const f64 outside = lengths_[i] + after;
      const f64 dx = f64(stroke[j].x) - f64(stroke[i].x), dy = f64(stroke[j].y) - f64(stroke[i].y);
      const f64 gapSq = dx * dx + dy * dy;
      if (!(gapSq < gapSqLimit)) continue;
      const f64 gap = ctx.maths->hostSqrt(gapSq);
      // With 10 outside, a gap of 5 and a loop of length 90 this is 20 / 95, about 0.21.
      const f64 openness = (outside + 2 * gap) / (f64(lengths_[j] - lengths_[i]) + gap);
      if (!(openness < 0.5)) continue;
      const f64 perimeter = f64(lengths_[j - 1] - lengths_[i]) + distance(ctx, lastCorner, stroke[i]);
      const f64 area = 0.5 * std::abs(doubleArea + cross(lastCorner, stroke[i]));
      // The polygon leaves out point j and closes from j - 1 to i. A single corner gives 0 / 0, a
      // NaN that fails the next test.
      const f64 roundness = area / (perimeter * perimeter);
      const f64 score = roundness * (1 - openness);
      if (roundness > 0.0159 && score > best.score) best = {score, stroke.subspan(i, j - i)};
    }
  }
  return best;
}

static bool isInside(std::span<const Point<f32>> polygon, Point<f32> point) {
  int winding = 0;
  // Starting from the last corner includes the closing edge; the polygon must not be empty.
  Point<f32> a = polygon.back();
  for (const Point<f32> b : polygon) {
    // The upper end is excluded, so a corner at the point's height is not counted twice.
    const bool rises = a.y <= point.y && point.y < b.y, falls = b.y <= point.y && point.y < a.y;
    if (rises || falls) {
      const f64 side =
          (f64(b.x) - f64(a.x)) * (f64(point.y) - f64(a.y)) - (f64(point.x) - f64(a.x)) * (f64(b.y) - f64(a.y));
      // Both cases count only edges at greater x than the point, with opposite signs for opposite
      // directions.
      if (rises && side > 0) winding++;
      if (falls && side < 0) winding--;
    }
    a = b;
  }
  return winding != 0;
}

/// Whether more than half of another stroke lies inside the loop.
bool ShapeDescriptorSet::surroundsOtherStroke(const Loop& loop, u32 stroke) const {
  const Box box = boundsOfPointsF32(loop.polygon);
  for (u32 i = 0; i < ink_.count(); i++) {
    if (i == stroke) continue;
    const std::span<const Point<f32>> other = ink_.sequence(i);
    size_t inside = 0;
    // The cheap box test spares most far points the walk around the polygon.
    for (const Point<f32> point : other) inside += outcode(box, point) == 0 && isInside(loop.polygon, point);
    // Two of four points are not enough, three are. An empty stroke never qualifies, as 0 > 0
    // fails.
    if (inside * 2 > other.size()) return true;
  }
  return false;
}

}  // namespace tavorine
