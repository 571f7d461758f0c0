/*
 * Fits an ellipse to the points of some paths and returns its centre, half axes and direction. The
 * points are normalised and summed into a scatter matrix, whose inverse Cholesky factor turns the
 * constraint into an ordinary symmetric eigenproblem. The eigenvector chosen by its negative value
 * is taken back through the factor and the normalisation to a conic in ink coordinates, from which
 * `ellipseOf` reads the geometry.
 */
#include "engines/shapes/ellipse_fit.h"

#include "engines/shapes/symmetric_matrix.h"

namespace tavorine {
namespace {

/// The coefficients of a conic, in the order of `ConicVector`.
enum Term : u32 { XX, XY, YY, X, Y, Constant };

constexpr f64 LeastEigenvalue = 1e-8;
constexpr f64 EigenvalueUnit = -100;

/// Brings the points to about -1 to 1, so that the sums of their fourth powers keep their precision.
struct Normalisation {
  PlaneVector mean, half;
  PlaneVector operator()(Point<i16> point) const {
    const PlaneVector off = PlaneVector::of(point) - mean;
    // A half extent of 0 means that all points share this coordinate, and 0 stands in for 0 / 0.
    // Since offsets are taken from the mean and not from the middle of the box, values can pass 1:
    // for 0, 0, 0 and 10 the mean is 2.5, the half extent 5, and the last point comes to 1.5.
    return {half.x == 0 ? 0 : off.x / half.x, half.y == 0 ? 0 : off.y / half.y};
  }
};

Normalisation normalisationOf(PointRuns runs, size_t pointCount) {
  PlaneVector sum{0, 0};
  for (const PointRun run : runs) {
    for (const Point<i16> point : run) sum = sum + PlaneVector::of(point);
  }
  const BoxI16 box = boundsOfRuns(runs);
  return {sum / f64(pointCount), {(box.maxX - box.minX) / 2.0, (box.maxY - box.minY) / 2.0}};
}

/// Its upper triangle.
ConicMatrix scatterMatrix(PointRuns runs, const Normalisation& normalised) {
  ConicMatrix scatter{};
  for (const PointRun run : runs) {
    for (const Point<i16> point : run) {
      const auto [x, y] = normalised(point);
      const ConicVector terms = {x * x, x * y, y * y, x, y, 1};
      for (u32 i = 0; i < ConicTerms; i++) {
        for (u32 j = i; j < ConicTerms; j++) scatter[i][j] += terms[i] * terms[j];
      }
    }
  }
  return scatter;
}

/// The constraint b^2 - 4ac between the rows of the inverse factor.
ConicMatrix constraintMatrix(const ConicMatrix& inverse) {
  ConicMatrix constraint{};
  for (u32 i = 0; i < ConicTerms; i++) {
    for (u32 j = i; j < ConicTerms; j++) {
      const ConicVector &a = inverse[i], &b = inverse[j];
      // The -4ac is split evenly between the two mixed products to keep the matrix symmetric; for
      // a equal to b the sum is b^2 - 4ac of that row. As with the scatter matrix, the upper
      // triangle is enough.
      constraint[i][j] = -2 * a[XX] * b[YY] + a[XY] * b[XY] - 2 * a[YY] * b[XX];
    }
  }
  return constraint;
}

/// One eigenvector as a conic, of length 1.
ConicVector conicOf(Context& ctx, const ConicMatrix& inverse, const EigenSystem& system, u32 column) {
  ConicVector conic{};
  f64 squares = 0;
  for (u32 i = 0; i < ConicTerms; i++) {
    // Multiplies by the transposed factor, which undoes the change of variables. The factor is
    // lower triangular, so its entries with `k` below `i` are 0 and are left out.
    for (u32 k = i; k < ConicTerms; k++) conic[i] += inverse[k][i] * system.vectors[k][column];
    squares += conic[i] * conic[i];
  }
  const f64 length = ctx.maths->hostSqrt(squares);
  for (f64& term : conic) term /= length;
  return conic;
}

ConicVector inInkCoordinates(const ConicVector& q, const Normalisation& normalisation) {
  const auto [mx, my] = normalisation.mean;
  const auto [sx, sy] = normalisation.half;
  // Puts (x - mx) / sx and (y - my) / sy into the conic and multiplies all of it by sx^2 * sy^2,
  // so that nothing is divided. The common factor does not move the curve.
  const f64 xx = q[XX] * sy * sy, xy = q[XY] * sx * sy, yy = q[YY] * sx * sx;
  const f64 x = q[X] * sx * sy * sy, y = q[Y] * sx * sx * sy, constant = q[Constant] * sx * sx * sy * sy;
  return {xx,
          xy,
          yy,
          -2 * xx * mx - xy * my + x,
          -2 * yy * my - xy * mx + y,
          xx * mx * mx + xy * mx * my + yy * my * my - x * mx - y * my + constant};
}

/// Turns the conic onto its axes u and v, and reads the centre and the half axes there.
Ellipse ellipseOf(Context& ctx, const ConicVector& c, f64 error) {
  // Half this angle is the turn at which the mixed term vanishes. With XX = YY = XY = 1 it is 45
  // degrees, and the squares get the factors 1.5 and 0.5.
  const PlaneVector axis = PlaneVector::atAngle(0.5 * ctx.maths->hostAtan2(c[XY], c[XX] - c[YY]));
  const auto [cos, sin] = axis;
  const f64 uu = c[XX] * cos * cos + c[YY] * sin * sin + c[XY] * cos * sin;
  const f64 vv = c[XX] * sin * sin + c[YY] * cos * cos - c[XY] * cos * sin;
  const f64 u = (c[X] * cos + c[Y] * sin) / (-2 * uu), v = (c[Y] * cos - c[X] * sin) / (-2 * vv);
  // With the centre moved to the origin the conic reads uu * u^2 + vv * v^2 + atCentre = 0. For
  // u^2 + 4v^2 - 2u - 3 the centre is at u = 1, `atCentre` is -4, and the half axes are 2 and 1.
  const f64 atCentre = c[Constant] - uu * u * u - vv * v * v;
  const f64 alongU = ctx.maths->hostSqrt(std::fabs(atCentre / uu));
  const f64 alongV = ctx.maths->hostSqrt(std::fabs(atCentre / vv));
  return {{cos * u - sin * v, cos * v + sin * u}, std::max(alongU, alongV), std::min(alongU, alongV), axis, error};
}

}  // namespace

std::optional<Ellipse> fitEllipseDirect(Context& ctx, PointRuns runs) {
  size_t pointCount = 0;
  for (const PointRun run : runs) pointCount += run.size();
  if (pointCount < ConicTerms) return {};
  const Normalisation normalisation = normalisationOf(runs, pointCount);
  const std::optional<ConicMatrix> inverse = inverseCholeskyFactor(ctx, scatterMatrix(runs, normalisation));
  if (!inverse) return {};

  // But for rounding, one eigenvalue is negative, and that is the ellipse's.
  const EigenSystem system = solveEigenproblem(ctx, constraintMatrix(*inverse));
  // Goes down from the last column to the first value that is clearly negative. The negated
  // comparison passes over NaN too, and column 0 is what remains when no other column qualifies.
  u32 chosen = ConicTerms - 1;
  while (chosen > 0 && !(system.values[chosen] < -LeastEigenvalue)) chosen--;
  const ConicVector conic = inInkCoordinates(conicOf(ctx, *inverse, system, chosen), normalisation);
  // An eigenvalue of -30 gives 0.3, and one of -250 would give 2.5 and is cut to 1.
  return ellipseOf(ctx, conic, std::min(system.values[chosen] / EigenvalueUnit, 1.0));
}

}  // namespace tavorine
