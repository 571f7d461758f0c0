// The direct least-squares fit of an ellipse: the conic that comes nearest to all points under the constraint
// 4ac - b^2 = 1, which only ellipses meet. It is a generalised eigenproblem of six unknowns, made an ordinary one with
// a Cholesky factor and solved by Jacobi rotations.
#pragma once

#include <optional>

#include "engines/plane.h"
#include "engines/shapes/subset_record.h"

namespace tavorine {

struct Ellipse {
  PlaneVector centre;
  f64 major, minor;  ///< half axes
  /// Of length 1, along the conic's first axis. That is mostly the major one, and `at` takes it so in any case.
  PlaneVector axis;
  /// The eigenvalue, scaled and cut off at 1. Despite its name it grows as the fit gets better.
  f64 error;

  /// The point for the cosine and sine of a parameter.
  PlaneVector at(PlaneVector turn) const {
    const f64 along = major * turn.x, across = minor * turn.y;
    return {centre.x + axis.x * along - axis.y * across, centre.y + axis.y * along + axis.x * across};
  }
  PlaneVector at(f64 parameter) const { return at(PlaneVector::atAngle(parameter)); }
};

/// None for fewer than six points, and for points that leave the conic open.
std::optional<Ellipse> fitEllipseDirect(Context&, PointRuns);

}  // namespace tavorine
