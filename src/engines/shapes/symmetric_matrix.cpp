/*
 * Inverts the Cholesky factor of a matrix and finds the eigenvalues and eigenvectors of a
 * symmetric one by Jacobi sweeps. The two functions share no state. During the sweeps the diagonal
 * lives in the system's values and the elements above it in a local copy of the matrix, so each
 * rotation has to update both and turn the vectors with them.
 */
#include "engines/shapes/symmetric_matrix.h"

#include <algorithm>
#include <cmath>

namespace tavorine {
namespace {

constexpr f64 LeastPivot = 1e-39;
constexpr u32 MostSweeps = 50;
constexpr u32 CoarseSweeps = 3;    ///< these rotate only the larger elements
constexpr u32 FirstTidySweep = 4;  ///< from here on, elements that no longer matter are set to 0

// True when even a hundred times the element is lost in rounding: 1 beside 1e20 is, 1e-10 beside 1
// is not.
bool isNegligible(f64 element, f64 beside) {
  return std::fabs(beside) + 100 * std::fabs(element) == std::fabs(beside);
}

f64 offDiagonalSum(const ConicMatrix& a) {
  f64 sum = 0;
  for (u32 p = 0; p < ConicTerms; p++) {
    for (u32 q = p + 1; q < ConicTerms; q++) sum += std::fabs(a[p][q]);
  }
  return sum;
}

/// Turns axes p and q, by the smaller of the possible angles, so that their common element becomes 0.
void rotate(Context& ctx, ConicMatrix& a, EigenSystem& system, u32 p, u32 q) {
  const f64 difference = system.values[q] - system.values[p];
  f64 tangent = a[p][q] / difference;
  // Beside a large difference the plain quotient is close enough, and squaring a huge theta could
  // overflow. Equal values give theta 0 and tangent 1, a turn of 45 degrees.
  if (!isNegligible(a[p][q], difference)) {
    const f64 theta = 0.5 * difference / a[p][q];
    tangent = (theta < 0 ? -1 : 1) / (std::fabs(theta) + ctx.maths->hostSqrt(1 + theta * theta));
  }
  const f64 cosine = 1 / ctx.maths->hostSqrt(1 + tangent * tangent), sine = tangent * cosine;
  const f64 halfTangent = sine / (1 + cosine);
  const auto turn = [&](f64& x, f64& y) {
    const f64 oldX = x;
    x -= sine * (y + oldX * halfTangent);
    y += sine * (oldX - y * halfTangent);
  };
  // Swaps the indices where needed, because only the upper triangle is kept up to date.
  const auto element = [&](u32 i, u32 j) -> f64& { return a[std::min(i, j)][std::max(i, j)]; };

  system.values[p] -= tangent * a[p][q];
  system.values[q] += tangent * a[p][q];
  a[p][q] = 0;
  for (u32 i = 0; i < ConicTerms; i++) {
    if (i != p && i != q) turn(element(i, p), element(i, q));
    turn(system.vectors[i][p], system.vectors[i][q]);
  }
}

}  // namespace

std::optional<ConicMatrix> inverseCholeskyFactor(Context& ctx, const ConicMatrix& matrix) {
  ConicMatrix lower{};
  for (u32 i = 0; i < ConicTerms; i++) {
    for (u32 j = i; j < ConicTerms; j++) {
      f64 rest = matrix[i][j];
      for (u32 k = i; k-- > 0;) rest -= lower[i][k] * lower[j][k];
      // Put as a negation so that NaN fails too.
      if (j == i && !(rest > 0)) return {};
      lower[j][i] = j == i ? ctx.maths->hostSqrt(rest) : rest / lower[i][i];
    }
    if (lower[i][i] < LeastPivot) return {};
  }
  ConicMatrix inverse{};
  for (u32 column = 0; column < ConicTerms; column++) {
    for (u32 i = column; i < ConicTerms; i++) {
      f64 rest = i == column ? 1 : 0;
      // Forward substitution; it starts at the column because everything above the diagonal is 0.
      for (u32 k = column; k < i; k++) rest -= lower[i][k] * inverse[k][column];
      inverse[i][column] = rest / lower[i][i];
    }
  }
  return inverse;
}

EigenSystem solveEigenproblem(Context& ctx, ConicMatrix a) {
  EigenSystem system{};
  for (u32 i = 0; i < ConicTerms; i++) {
    system.values[i] = a[i][i];
    system.vectors[i][i] = 1;
  }
  for (u32 sweep = 0; sweep < MostSweeps; sweep++) {
    const f64 sum = offDiagonalSum(a);
    if (sum == 0) break;
    // With a sum of 36, the early sweeps pass over elements up to 0.2.
    const f64 threshold = sweep < CoarseSweeps ? 0.2 * sum / (ConicTerms * ConicTerms) : 0;
    for (u32 p = 0; p < ConicTerms; p++) {
      for (u32 q = p + 1; q < ConicTerms; q++) {
        if (sweep >= FirstTidySweep && isNegligible(a[p][q], system.values[p]) &&
            isNegligible(a[p][q], system.values[q])) {
          a[p][q] = 0;
        } else if (std::fabs(a[p][q]) > threshold) {
          rotate(ctx, a, system, p, q);
        }
      }
    }
  }
  return system;
}

}  // namespace tavorine
