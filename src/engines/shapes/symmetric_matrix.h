// The linear algebra of the ellipse fit, for matrices of six by six.
#pragma once

#include <array>
#include <optional>

#include "tavorine/context.h"

namespace tavorine {

inline constexpr u32 ConicTerms = 6;
using ConicVector = std::array<f64, ConicTerms>;
using ConicMatrix = std::array<ConicVector, ConicTerms>;  ///< row by row

/// The inverse of the lower triangle L for which L times its transpose is the matrix. Only the matrix's upper triangle
/// is read. None unless the matrix is positive definite.
std::optional<ConicMatrix> inverseCholeskyFactor(Context&, const ConicMatrix&);

struct EigenSystem {
  ConicVector values;
  ConicMatrix vectors;  ///< in its columns
};
/// By cyclic Jacobi rotations. Only the upper triangle is read. The values are not sorted, and the signs of the vectors
/// are those that the rotations leave.
EigenSystem solveEigenproblem(Context&, ConicMatrix);

}  // namespace tavorine
