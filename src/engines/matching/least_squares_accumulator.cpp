/*
 * Keeps nine running sums instead of the pairs themselves, so memory stays constant and solving
 * changes nothing: more pairs can be added afterwards. Sums must be reset before an unrelated fit.
 */
#include "engines/matching/least_squares_accumulator.h"

namespace tavorine {

constinit const LeastSquaresAccumulator::Methods LeastSquaresAccumulator::table = {
    .object = objectMethods<LeastSquaresAccumulator>(),
    .resetSums = slot<&LeastSquaresAccumulator::resetSums>,
    .addPointPair = slot<&LeastSquaresAccumulator::addPointPair>,
    .solveScaleOffset = slot<&LeastSquaresAccumulator::solveScaleOffset>,
};

void LeastSquaresAccumulator::addPointPair(Context&, f32 x, f32 y, f32 targetX, f32 targetY) {
  sums_.n += 1;
  sums_.x += f64(x);
  sums_.y += f64(y);
  sums_.targetX += f64(targetX);
  sums_.targetY += f64(targetY);
  sums_.xx += f64(x) * f64(x);
  sums_.yy += f64(y) * f64(y);
  sums_.xTargetX += f64(x) * f64(targetX);
  sums_.yTargetY += f64(y) * f64(targetY);
}

bool LeastSquaresAccumulator::solveScaleOffset(Context&, f64* scale, f64* offsetX, f64* offsetY) const {
  const Sums& s = sums_;
  // For (0, 0) and (2, 0) with targets (1, 0) and (5, 0), the spread is 2 * 4 - 4 = 4 and the
  // scale (2 * 10 - 2 * 6) / 4 = 2, which leaves an x offset of 1.
  const f64 spread = s.n * (s.xx + s.yy) - s.x * s.x - s.y * s.y;
  *scale = spread == 0 ? 1 : (s.n * (s.xTargetX + s.yTargetY) - s.x * s.targetX - s.y * s.targetY) / spread;
  if (s.n == 0) return false;
  *offsetX = (s.targetX - *scale * s.x) / s.n;
  *offsetY = (s.targetY - *scale * s.y) / s.n;
  return true;
}

}  // namespace tavorine
