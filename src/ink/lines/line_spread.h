// How far the ink of a line spreads across it, from its moments. All variances are in squared units of length.
#pragma once

#include <optional>

#include "core/ink/geometry.h"

namespace tavorine {

/// The same moments with x along the line.
inline Moments alongX(const Moments& m, bool horizontal) {
  return horizontal ? m : Moments{m.n, m.sumY, m.sumX, m.sumYY, m.sumXX, m.sumXY};
}

/// The variance of y; 0 without ink.
inline f64 levelSpread(const Moments& m, f64 unit) {
  return m.n > 0 ? (m.n * m.sumYY - m.sumY * m.sumY) / (unit * unit * m.n * m.n) : 0;
}

/// The variance about the line of least squares. A short line cannot show its slope, so below `fitLength` units of ink
/// the level spread takes its place by degrees. Nothing when no line can be fitted, or none is wanted.
inline std::optional<f64> fittedSpread(const Moments& m, f64 inkLength, f64 fitLength, f64 unit) {
  const f64 determinant = m.n * m.sumXX - m.sumX * m.sumX;
  if (!(fitLength > 0 && determinant > 0)) return std::nullopt;
  const f64 slope = (m.n * m.sumXY - m.sumX * m.sumY) / determinant, offset = (m.sumY - m.sumX * slope) / m.n;
  const f64 residual = (m.sumYY + m.sumXX * slope * slope + m.n * offset * offset - 2 * slope * m.sumXY -
                        2 * offset * m.sumY + 2 * slope * offset * m.sumX) /
                       (unit * unit * m.n);
  const f64 trust = inkLength / unit > fitLength ? 1 : inkLength / unit / fitLength;
  return residual * trust + levelSpread(m, unit) * (1 - trust);
}

/// Lines that are too thick cost, and up to a limit so do those that are too thin, like a row of dots.
template <class Weights>
f64 spreadCost(const Weights& weights, f64 spread) {
  if (!(spread > 0)) return weights.spreadCap;
  return std::min(f64(weights.spreadNumerator) / spread, f64(weights.spreadCap)) + spread * f64(weights.spreadWeight);
}

constexpr f64 squared(f64 value) {
  return value * value;
}

}  // namespace tavorine
