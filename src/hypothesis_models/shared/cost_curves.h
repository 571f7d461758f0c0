// The curves that turn a distance into a cost. Distances may be as large as floats get, for "nothing before it on this
// line": their costs saturate, and `addCost` keeps the sums from wrapping.
#pragma once

#include <algorithm>

#include "core/maths/numbers.h"

namespace tavorine {

/// ln(1 / (1 + e^-x)) for x from -4 to 4, to six digits.
extern const f32 logSigmoidTable[256];

/// ln of the sigmoid of slope * (x - centre): 0 above the table, and the argument itself below it.
inline f32 logSigmoidLookup(f32 centre, f32 slope, f32 x) {
  const f32 t = (x - centre) * slope;
  if (t > 4) return 0;
  if (t < -4) return t;
  return logSigmoidTable[truncateTo<i32>((f64(t) + 4) * 255 + 0.5) / 8];
}

/// Units of -ln p as a cost, rounded half away from zero.
inline Cost roundedCost(f32 units) {
  return roundTo<Cost>(f64(units) * CostUnit);
}

inline Cost costOfLogSigmoid(f32 value) {
  return roundedCost(-value);
}

/// Small where slope * (x - centre) is positive.
inline Cost sigmoidCost(f32 centre, f32 slope, f32 x) {
  return costOfLogSigmoid(logSigmoidLookup(centre, slope, x));
}

/// 0 where slope * (x - threshold) is negative, and growing evenly from there.
inline Cost hingeCost(f32 slope, f32 threshold, f32 x) {
  return roundedCost(std::max(0.0f, slope * (x - threshold)));
}

}  // namespace tavorine
