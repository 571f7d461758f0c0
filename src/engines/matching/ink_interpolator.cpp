/*
 * Describes ink as a few Q13 values per point and measures how far two such descriptions are
 * apart. Extraction resamples the ink, places it in a unit square, derives directions and turns
 * stroke by stroke, and applies the weights last. A warped comparison may first fit a scale and
 * shift, then finds the cheapest path within the band, may refit along it, and finally sums the
 * distances on it. The path is kept only in `steps_`, which `warp` fills and `walkPathBack` reads.
 * These buffers and the fitter belong to the matcher, so each warping overwrites the one before.
 */
#include "engines/matching/ink_interpolator.h"

#include "core/object/stored_form.h"
#include "engines/features/feature_stage.h"
#include "engines/matching/equal_steps.h"
#include "engines/plane.h"

namespace tavorine {
namespace {

using enum InkInterpolator::Value;
constexpr u32 FractionBits = 13;

/// Maps a box to the middle of the square from 0 to 1.0, keeping its proportions.
class UnitSquare {
 public:
  explicit UnitSquare(const Box& box) : corner_{box.minX, box.minY} {
    const f32 width = box.maxX - box.minX, height = box.maxY - box.minY;
    // The side is at least 1, so that a single dot does not divide by 0. A box 200 wide and 100
    // high has side 200 and a margin of 50 above, so its y values run from 2048 to 6144 and its x
    // values from 0 to 8192.
    side_ = std::max({width, height, 1.0f});
    margin_ = {std::max((height - width) / 2, 0.0f), std::max((width - height) / 2, 0.0f)};
  }
  i16 x(Point<f32> point) const { return scaled(point.x - corner_.x + margin_.x); }
  i16 y(Point<f32> point) const { return scaled(point.y - corner_.y + margin_.y); }

 private:
  i16 scaled(f32 distance) const { return roundTo<i16>(f64(distance * OneQ13 / side_)); }
  Point<f32> corner_, margin_;
  f32 side_;
};

/// Writes the values of a stroke's points. At its ends a point is its own neighbour.
void describeStroke(Context& ctx, std::span<const Point<f32>> stroke, const UnitSquare& square, i16* out) {
  const size_t count = stroke.size();
  const auto valuesOf = [&](size_t i) { return out + i * ValuesPerPoint; };
  const auto before = [&](size_t i) { return valuesOf(i == 0 ? i : i - 1); };
  const auto after = [&](size_t i) { return valuesOf(i + 1 == count ? i : i + 1); };
  // Three passes, since each reads what the one before wrote for both neighbours: directions need
  // all places, and turns need all directions.
  for (size_t i = 0; i < count; i++) {
    valuesOf(i)[PenDown] = i == 0 ? OneQ13 : -OneQ13;
    valuesOf(i)[X] = square.x(stroke[i]);
    valuesOf(i)[Y] = square.y(stroke[i]);
  }
  for (size_t i = 0; i < count; i++) {
    const PlaneVector way{f64(after(i)[X] - before(i)[X]), f64(after(i)[Y] - before(i)[Y])};
    const f64 length = way.length(ctx);
    // A way of (300, 400) has length 500 and gives (4915, 6554). Without length, as in a stroke of
    // one point, the direction stays (0, 0), and the turns next to it become 0 too.
    const PlaneVector direction = length == 0 ? way : way * OneQ13 / length;
    valuesOf(i)[DirectionCos] = roundTo<i16>(direction.x);
    valuesOf(i)[DirectionSin] = roundTo<i16>(direction.y);
  }
  for (size_t i = 0; i < count; i++) {
    const i16 *p = before(i), *n = after(i);
    // Dot and cross product of the directions before and after the point. The products have 26
    // fraction bits, and the shift returns them to 13. Straight ink gives about (8192, 0), a
    // quarter turn from (8192, 0) to (0, 8192) gives (0, 8192).
    valuesOf(i)[TurnCos] = i16((p[DirectionCos] * n[DirectionCos] + p[DirectionSin] * n[DirectionSin]) >> FractionBits);
    valuesOf(i)[TurnSin] = i16((n[DirectionSin] * p[DirectionCos] - p[DirectionSin] * n[DirectionCos]) >> FractionBits);
  }
}

// Divides the Q13 sum by the count and by 1.0 in one step: a sum of 16384 over 2 points is a mean
// of 1.0. Sums that reach the 32 bit limit count as no match.
f32 meanDistance(u64 sum, u32 pointCount) {
  return sum >= UINT32_MAX ? InkInterpolator::NoMatch : f32(sum) / f32(pointCount << FractionBits);
}

}  // namespace

/// Two descriptions, and the scale and shift that bring the first to the second.
struct InkInterpolator::Comparison {
  const i16 *a, *b;
  bool absolute, alignsByAllValues;
  f64 scale = 1;
  PlaneVector shift{0, 0};

  // Only the place is moved; directions and turns are compared as they were stored.
  PlaneVector movedA(u32 i) const { return placeOf(a, i) * scale + shift; }
  PlaneVector placeB(u32 j) const { return placeOf(b, j); }
  u32 alignmentDistance(u32 i, u32 j) const { return distance(i, j, alignsByAllValues); }

  /// The sum wraps around at 32 bits.
  u32 distance(u32 i, u32 j, bool allValues) const {
    const auto term = [&](i32 difference) {
      const u32 size = difference < 0 ? 0 - u32(difference) : u32(difference);
      return absolute ? size : size * size;
    };
    const PlaneVector off = movedA(i) - placeB(j);
    u32 sum = term(roundTo<i32>(off.x)) + term(roundTo<i32>(off.y));
    if (allValues) {
      for (const Value k : {PenDown, DirectionCos, DirectionSin, TurnCos, TurnSin}) {
        sum += term(a[i * ValuesPerPoint + k] - b[j * ValuesPerPoint + k]);
      }
    }
    // Squares of Q13 values have 26 fraction bits, so they are shifted back: a difference of 4096,
    // or 0.5, gives 2048, or 0.25. Plain differences are in Q13 already.
    return absolute ? sum : sum >> FractionBits;
  }

  void addPair(Context& ctx, LeastSquaresAccumulator& fitter, u32 i, u32 j) const {
    const PlaneVector from = movedA(i), to = placeB(j);
    fitter.addPointPair(ctx, f32(from.x), f32(from.y), f32(to.x), f32(to.y));
  }
  /// Adds what the fitter finds to the present scale and shift.
  bool compose(Context& ctx, const LeastSquaresAccumulator& fitter) {
    f64 factor;
    PlaneVector offset;
    if (!fitter.solveScaleOffset(ctx, &factor, &offset.x, &offset.y)) return false;
    // The new fit was made on points already moved, so it is applied after the old one. Scale 2
    // and shift 10, followed by factor 3 and offset 1, become scale 6 and shift 31.
    scale *= factor;
    shift = offset + shift * factor;
    return true;
  }

 private:
  static PlaneVector placeOf(const i16* values, u32 i) {
    return {f64(values[i * ValuesPerPoint + X]), f64(values[i * ValuesPerPoint + Y])};
  }
};

// ---- life ----

bool InkInterpolator::init(Context& ctx) {
  fitter_ = create<LeastSquaresAccumulator>(ctx);
  return bool(fitter_);
}

bool InkInterpolator::init(Context& ctx, const Parameters& block) {
  settings_ = block;
  return init(ctx) && prepare(ctx, ErrorBadInitArguments);
}

bool InkInterpolator::prepare(Context& ctx, u32 errorCode) {
  const u32 count = settings_.pointCount;
  // With 7 values a point, 9362 points are the most that pass. The buffers are sized here once, so
  // `warp` can run without allocating or failing.
  if (count < 2 || matcherValueCount(ctx) > UINT16_MAX) return ctx.fail(errorCode, count);
  return costs_.resizeForOverwrite(ctx, 2 * count) && steps_.resizeForOverwrite(ctx, count * stepsPerRow());
}

template <class Form>
bool InkInterpolator::storedForm(Form& form) {
  if (!Form::reading && settings_.pointCount == 0) return form.ctx.fail(ErrorNotReady, this);
  return form.number(settings_.pointCount) && form.number(settings_.bandWidth) && form.number(settings_.fitPasses) &&
         form.number(settings_.absolute) && form.number(settings_.featureSet) &&
         form.values(std::span(settings_.weights));
}

bool InkInterpolator::finishLoading(Context& ctx, bool complete) {
  if (complete && prepare(ctx, ErrorBadFormat)) return true;
  // Cleared settings make the matcher refuse work: without points there is nothing to extract, and
  // a feature set of 0 gives `NoMatch`.
  settings_ = {};
  return false;
}

constinit const InkInterpolator::Methods InkInterpolator::table = {
    .object = objectMethods<InkInterpolator>(),
    .matcherExtraSize = slot<&InkInterpolator::matcherExtraSize>,
    .matcherValueCount = slot<&InkInterpolator::matcherValueCount>,
    .extractMatchFeatures = slot<&InkInterpolator::extractMatchFeatures>,
    .warpedDistance = slot<&InkInterpolator::warpedDistance>,
    .pointwiseDistance = slot<&InkInterpolator::pointwiseDistance>,
};
constinit const InterfaceEntry InkInterpolator::interfaces[] = {
    {Persistable::interfaceId, &persistable<InkInterpolator>}, {}};

// ---- describing ink ----

bool InkInterpolator::extractMatchFeatures(Context& ctx, const PointSequenceList* ink, i16* out) {
  const u32 count = settings_.pointCount;
  if (count == 0) return ctx.fail(ErrorNotReady, this);
  if (!ink || ink->points.empty()) return ctx.fail(ErrorInvalidArgument, ink);
  if (!walkInEqualSteps(ctx, *ink, 0, ink->count(), count, KeptStarts::FirstStroke, resampled_)) return false;

  // One square for the whole ink, not one for each stroke, keeps the strokes' places relative to
  // each other.
  const UnitSquare square(boundsOfPointsF32(resampled_.points));
  u32 done = 0;
  for (u32 i = 0; i < resampled_.count() && done < count; i++) {
    const auto stroke = resampled_.sequence(i);
    const u32 taken = std::min(u32(stroke.size()), count - done);
    describeStroke(ctx, stroke.first(taken), square, out + done * ValuesPerPoint);
    done += taken;
  }
  // If the strokes gave too few points, the last one is repeated up to the fixed length. This
  // reads one point back, so at least one must have been described.
  for (u32 i = done * ValuesPerPoint; i < count * ValuesPerPoint; i++) out[i] = out[i - ValuesPerPoint];
  // Weighted only now, because directions and turns are derived from the unweighted values.
  for (u32 i = 0; i < count * ValuesPerPoint; i++) {
    out[i] = roundTo<i16>(f64(f32(out[i]) * settings_.weights[i % ValuesPerPoint]));
  }
  return true;
}

// ---- comparing ----

f32 InkInterpolator::pointwiseDistance(Context&, const i16* a, const i16* b) const {
  if (settings_.pointCount == 0) return NoMatch;
  u64 sum = 0;
  for (u32 i = 0; i < settings_.pointCount; i++) {
    sum += rowDistance<ValuesPerPoint>(a + i * ValuesPerPoint, b + i * ValuesPerPoint);
  }
  return meanDistance(sum, settings_.pointCount);
}

u32 InkInterpolator::stepsPerRow() const {
  return std::min<u32>(2u * settings_.bandWidth, settings_.pointCount);
}

/// The cells of a row's band are neighbours, so that each has a place of its own.
InkInterpolator::Step& InkInterpolator::stepAt(u32 i, u32 j) {
  // With 32 points and a band width of 4, a row has 8 places, and row 10 keeps its columns 6 to 13
  // at 80 to 87.
  return steps_[i * stepsPerRow() + j - (i > settings_.bandWidth ? i - settings_.bandWidth : 0)];
}

/// Finds the cheapest path to each cell of the band. In row i that reaches from i - width to before i + width, but the
/// first column ends one row earlier.
void InkInterpolator::warp(const Comparison& comparison) {
  constexpr u64 outside = UINT64_MAX;
  const u32 count = settings_.pointCount, width = settings_.bandWidth;
  // Cells outside the band must never look cheap. The band moves right, so the cell above its
  // right edge is still unwritten and holds this fill. On the left, the reused row has old costs,
  // which is why the cell before `first` is reset in each row.
  std::fill(costs_.begin(), costs_.end(), outside);
  u64 *row = costs_.data(), *above = row + count;
  for (u32 i = 0; i < count; i++, std::swap(row, above)) {
    const u32 first = i < width ? 0 : std::max(i - width, 1u), end = std::min(i + width, count);
    if (first > 0) row[first - 1] = outside;
    for (u32 j = first; j < end; j++) {
      u64 best = i == 0 && j == 0 ? 0 : above[j];
      Step step = Step::FromAbove;
      // Strict comparisons settle ties: above wins over left, and both win over the diagonal. In
      // row 0 only the left cell can be cheaper than `outside`, so the walk back cannot leave the
      // table.
      if (j > 0 && row[j - 1] < best) {
        best = row[j - 1];
        step = Step::FromLeft;
      }
      if (j > 0 && above[j - 1] < best) {
        best = above[j - 1];
        step = Step::Diagonal;
      }
      row[j] = best + comparison.alignmentDistance(i, j);
      stepAt(i, j) = step;
    }
  }
}

/// Calls `visit(i, j)` from the last cell of the path to the one after the first.
template <class Visit>
void InkInterpolator::walkPathBack(Visit visit) {
  // The cell (0, 0) ends the walk without a visit, so a caller that needs it must add it itself. A
  // diagonal step lowers both indices.
  for (u32 i = settings_.pointCount - 1u, j = i; i != 0 || j != 0;) {
    visit(i, j);
    const Step step = stepAt(i, j);
    if (step != Step::FromLeft) i--;
    if (step != Step::FromAbove) j--;
  }
}

/// Fits along the path and warps again, for as long as that makes the path cheaper.
bool InkInterpolator::refit(Context& ctx, Comparison& comparison) {
  u64 best = UINT32_MAX;
  for (u32 pass = 1; pass < settings_.fitPasses; pass++) {
    u64 cost = 0;
    fitter_->resetSums(ctx);
    walkPathBack([&](u32 i, u32 j) {
      comparison.addPair(ctx, *fitter_, i, j);
      cost += comparison.alignmentDistance(i, j);
    });
    // Stopping before `compose` leaves the path and the transformation that it was found with
    // together. With `fitPasses` at 3, at most two fits along the path follow the one from point
    // to point.
    if (cost >= best) break;
    if (!comparison.compose(ctx, *fitter_)) return false;
    best = cost;
    warp(comparison);
  }
  return true;
}

f32 InkInterpolator::warpedDistance(Context& ctx, const i16* a, const i16* b) {
  if (settings_.featureSet != PlaceOnly && settings_.featureSet != AllValues) return NoMatch;
  if (settings_.bandWidth == 0) return pointwiseDistance(ctx, a, b);

  Comparison comparison{a, b, settings_.absolute != 0, settings_.featureSet == AllValues};
  if (settings_.fitPasses > 0) {
    fitter_->resetSums(ctx);
    for (u32 i = 0; i < settings_.pointCount; i++) comparison.addPair(ctx, *fitter_, i, i);
    if (!comparison.compose(ctx, *fitter_)) return NoMatch;
  }
  warp(comparison);
  if (!refit(ctx, comparison)) return NoMatch;

  // The path may have been sought by place alone, but its distance counts all values. The first
  // cell is added here because the walk leaves it out. The sum is divided by the number of points,
  // not of cells, so detours make it larger.
  u64 sum = comparison.distance(0, 0, true);
  walkPathBack([&](u32 i, u32 j) { sum += comparison.distance(i, j, true); });
  return meanDistance(sum, settings_.pointCount);
}

}  // namespace tavorine
