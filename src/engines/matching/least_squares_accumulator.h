// `LeastSquaresAccumulator` collects pairs of points and finds the one scale and the shift that bring the first points
// nearest to the second ones, in the sense of least squares.
#pragma once

#include "core/object/class_kit.h"

namespace tavorine {

class LeastSquaresAccumulator final : public Object {
 public:
  static constexpr u32 typeId = TypeId::LeastSquaresAccumulator;
  bool init(Context&) { return true; }

  void resetSums(Context&) { sums_ = {}; }
  void addPointPair(Context&, f32 x, f32 y, f32 targetX, f32 targetY);
  /// The scale is 1 when all first points are the same. Fails without a pair.
  bool solveScaleOffset(Context&, f64* scale, f64* offsetX, f64* offsetY) const;

  struct Methods {
    ObjectMethods object;
    void (*resetSums)(Context&, Object*);
    void (*addPointPair)(Context&, Object*, f32 x, f32 y, f32 targetX, f32 targetY);
    i32 (*solveScaleOffset)(Context&, Object*, f64* scale, f64* offsetX, f64* offsetY);
  };
  static const Methods table;

 private:
  struct Sums {
    f64 n, x, y, targetX, targetY, xx, yy, xTargetX, yTargetY;
  };
  Sums sums_{};
};

}  // namespace tavorine
