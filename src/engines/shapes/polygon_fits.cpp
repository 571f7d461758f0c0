#include "engines/shapes/polygon_fits.h"

#include <array>
#include <optional>

namespace tavorine {
namespace {

constexpr f64 RightAngleSlack = 0.21;
constexpr f64 DiagonalSlack = 0.2;        ///< a diagonal this near to an axis: the figure stands on a corner
constexpr f64 SquareSidesSquared = 0.49;  ///< the short side over the long one, from where it is nearly a square
constexpr f64 FarReach = 2, GreatestLengthRatio = 10;

/// Side k leads from corner k to corner k + 1.
template <size_t N>
struct Polygon {
  std::array<PlaneVector, N> corners;
  LineSection side(size_t k) const { return {corners[k % N], corners[(k + 1) % N]}; }
};
using Quadrilateral = Polygon<4>;
using Sides = std::array<Moments, 4>;

/// The corners where the lines of the sides meet. None when two neighbours are parallel.
template <size_t N>
std::optional<Polygon<N>> polygonOf(const std::array<NormalLine, N>& sides) {
  Polygon<N> polygon;
  for (size_t k = 0; k < N; k++) {
    if (!sides[(k + N - 1) % N].meets(sides[k], polygon.corners[k])) return {};
  }
  return polygon;
}

/// The same from the principal lines of pieces. None too when a side has no length.
template <size_t N>
std::optional<Polygon<N>> polygonOf(Context& ctx, const ShapePieces& pieces, const std::array<u32, N>& slots) {
  Polygon<N> polygon;
  for (size_t k = 0; k < N; k++) {
    if (!pieces.intersectPrincipalLines(ctx, slots[(k + N - 1) % N], slots[k], polygon.corners[k])) return {};
  }
  for (size_t k = 0; k < N; k++) {
    if (polygon.side(k).from == polygon.side(k).to) return {};
  }
  return polygon;
}

f64 cosineBetween(Context& ctx, const LineSection& a, const LineSection& b) {
  return a.way().dot(b.way()) / (a.way().length(ctx) * b.way().length(ctx));
}

// ---- quadrilaterals ----

/// The slots of the four pieces once around, ending with 0. Opposite to piece 0 is the one to which the way leads most
/// nearly through the centre.
std::array<u32, 4> slotsAround(const ShapePieces& pieces, PlaneVector centre) {
  const auto miss = [&](u32 slot) {
    return LineSection{centroidOf(pieces.moments(0)), centroidOf(pieces.moments(slot))}.squaredDistanceTo(centre);
  };
  u32 first = 1, opposite = 2, second = 3;
  if (miss(first) < miss(opposite)) std::swap(first, opposite);
  if (miss(second) < miss(opposite)) std::swap(second, opposite);
  return {first, opposite, second, 0};
}

/// Each side with its two corners as points of weight 1.
Sides withCorners(Sides sides, const Quadrilateral& figure) {
  for (size_t k = 0; k < sides.size(); k++) {
    for (const auto [x, y] : {figure.side(k).from, figure.side(k).to}) {
      sides[k] = joinedMoments(sides[k], {1, x, y, x * x, y * y, x * y});
    }
  }
  return sides;
}

/// Second moments about the centroid, added up over sides that are to have one direction.
struct Spread {
  f64 xxMinusYY = 0, xy = 0;

  /// A quarter turn changes the sign of both.
  void add(const Moments& m, bool turned = false) {
    const f64 sign = turned ? -1 : 1;
    xxMinusYY += sign * ((m.sumXX - m.sumX * m.sumX / m.n) - (m.sumYY - m.sumY * m.sumY / m.n));
    xy += sign * (m.sumXY - m.sumX * m.sumY / m.n);
  }
  PlaneVector direction(Context& ctx) const {
    return PlaneVector::atAngle(0.5 * ctx.maths->hostAtan2(2 * xy, xxMinusYY));
  }
};

/// The figure whose even sides have one direction and whose odd sides have the other.
std::optional<Quadrilateral> withDirections(const Sides& sides, PlaneVector even, PlaneVector odd) {
  std::array<NormalLine, 4> lines;
  for (size_t k = 0; k < lines.size(); k++) lines[k] = lineThroughCentroid(sides[k], k % 2 ? odd : even);
  return polygonOf(lines);
}

Quadrilateral fitParallelogram(Context& ctx, const Sides& pieces, const Quadrilateral& figure) {
  const Sides sides = withCorners(pieces, figure);
  Spread spreads[2];
  for (size_t k = 0; k < sides.size(); k++) spreads[k % 2].add(sides[k]);
  return withDirections(sides, spreads[0].direction(ctx), spreads[1].direction(ctx)).value_or(figure);
}

Quadrilateral fitRectangle(Context& ctx, const Sides& pieces, const Quadrilateral& figure) {
  const Sides sides = withCorners(pieces, figure);
  Spread spread;
  for (size_t k = 0; k < sides.size(); k++) spread.add(sides[k], k % 2 != 0);
  const PlaneVector even = spread.direction(ctx);
  return withDirections(sides, even, {-even.y, even.x}).value_or(figure);
}

/// A square that stands on a corner is meant as a diamond.
bool isRectangle(Context& ctx, const Quadrilateral& parallelogram) {
  const PlaneVector a = parallelogram.side(0).way(), b = parallelogram.side(1).way();
  const f64 corner = ctx.maths->hostAtan2(a.y * b.x - a.x * b.y, a.dot(b));
  if (std::fabs(std::fabs(corner) - PlaneVector::QuarterTurn) > RightAngleSlack) return false;

  const f64 diagonal = std::fabs((parallelogram.corners[2] - parallelogram.corners[0]).angle(ctx));
  const f64 offAxis =
      std::min({diagonal, std::fabs(diagonal - PlaneVector::QuarterTurn), PlaneVector::HalfTurn - diagonal});
  const auto [shorter, longer] = std::minmax({a.squaredLength(), parallelogram.side(3).way().squaredLength()});
  return !(offAxis < DiagonalSlack && shorter > SquareSidesSquared * longer);
}

}  // namespace

void fitQuadrilateral(Context& ctx, const ShapePieces& pieces, PlaneVector centre, SubsetRecord& record) {
  const std::array<u32, 4> slots = slotsAround(pieces, centre);
  const std::optional<Quadrilateral> figure = polygonOf(ctx, pieces, slots);
  if (!figure) return;
  const auto alignment = [&](size_t k, size_t other) {
    return std::fabs(cosineBetween(ctx, figure->side(k), figure->side(other)));
  };
  const f64 even = alignment(0, 2), odd = alignment(1, 3);
  record.quadParallelMin = recorded(std::min(even, odd));
  record.quadParallelProduct = recorded(even * odd);

  Sides sides;
  for (size_t k = 0; k < sides.size(); k++) sides[k] = pieces.moments(slots[k]);
  const Quadrilateral parallelogram = fitParallelogram(ctx, sides, *figure);
  if (!isRectangle(ctx, parallelogram)) return;
  const Quadrilateral rectangle = fitRectangle(ctx, sides, parallelogram);
  const f64 skew = std::max({alignment(0, 1), alignment(1, 2), alignment(2, 3), alignment(3, 0)});
  const auto [shorter, longer] =
      std::minmax({rectangle.side(0).way().length(ctx), rectangle.side(1).way().length(ctx)});
  record.rectangleSquareness = recorded(std::max(1 - skew, 0.0));
  record.rectangleAspect = recorded(shorter / longer);
}

void fitTriangle(Context& ctx, ShapePieces& pieces, LineFitter& lines, SubsetRecord& record) {
  const std::optional<Polygon<3>> triangle = polygonOf<3>(ctx, pieces, {0, 1, 2});
  if (!triangle) return;
  f64 error = 0;
  for (u32 k = 0; k < 3; k++) {
    error += lines.segmentFitError(ctx, triangle->side(k), pieces.pointsOf(k), pieces.moments(k)) / 3;
  }
  record.triangleQuality = recorded(reciprocalOnePlus(error));
}

void fitLinePair(Context& ctx, ShapePieces& pieces, LineFitter& lines, SubsetRecord& record) {
  LineFitter::Fit first = lines.fitSection(ctx, pieces.pointsOf(1), pieces.moments(1));
  LineFitter::Fit second = lines.fitSection(ctx, pieces.pointsOf(0), pieces.moments(0));
  if (!(first.angle <= second.angle)) std::swap(first, second);
  record.twoLineQuality = recorded(reciprocalOnePlus(0.5 * first.error + 0.5 * second.error));
  record.twoLineOrientation = recorded(std::cos(2 * first.angle));
  record.twoLineCosine = recorded(cosineBetween(ctx, first.section, second.section));

  const f64 a = first.section.way().squaredLength(), b = second.section.way().squaredLength();
  record.twoLineLengthRatio = recorded(std::clamp(a > b ? a / b : -b / a, -GreatestLengthRatio, GreatestLengthRatio));

  // 0: the lines cross in the middle of the section; 1: they meet at its end.
  PlaneVector crossing;
  if (!pieces.intersectPrincipalLines(ctx, 0, 1, crossing)) return;
  const auto reach = [&](const LineSection& section) {
    const f64 distance = (crossing - (section.from + section.to) / 2).length(ctx);
    return recorded(std::min(distance / (section.way().length(ctx) / 2), FarReach));
  };
  record.firstLineReach = reach(first.section);
  record.secondLineReach = reach(second.section);
}

}  // namespace tavorine
