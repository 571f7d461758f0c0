// Extent, centre, spread and counted traits of a set of resampled points: a run, a grid cell or the whole ink.
#pragma once

#include <algorithm>

#include "core/ink/box.h"
#include "engines/features/point_traits.h"
#include "engines/features/q10.h"

namespace tavorine {

struct PointStatistics {
  i32 count = 0;
  i32 minX = 0, minY = 0, maxX = 0, maxY = 0, meanX = 0, meanY = 0;
  i32 varianceX = 0, varianceY = 0, covariance = 0;  ///< Q10 shares of the sum of both variances
  i32 traits[PointTraitCount] = {};                  ///< points that have each; see `countOf`
  i32 countOf(PointTrait trait) const { return traits[std::countr_zero(u32(trait))]; }
};

/// The points from `first` up to, not including, `last`.
struct IndexRange {
  struct Iterator {
    u32 index;
    u32 operator*() const { return index; }
    Iterator& operator++() {
      index++;
      return *this;
    }
    bool operator==(const Iterator&) const = default;
  };
  u32 first, last;
  Iterator begin() const { return {first}; }
  Iterator end() const { return {last}; }
  size_t size() const { return last - first; }
};

/// `indices` is an `IndexRange` or a list of point indices.
template <class Indices>
PointStatistics measurePoints(const Point<i16>* points, const u16* traits, const Indices& indices) {
  PointStatistics result;
  result.count = i32(indices.size());
  if (result.count == 0) return result;
  result.minX = result.minY = INT16_MAX;
  u32 sumX = 0, sumY = 0;  // 15-bit coordinates: room for 131072 points
  for (const u32 i : indices) {
    const auto [x, y] = points[i];
    sumX += u32(x);
    sumY += u32(y);
    result.minX = std::min<i32>(result.minX, x);
    result.maxX = std::max<i32>(result.maxX, x);
    result.minY = std::min<i32>(result.minY, y);
    result.maxY = std::max<i32>(result.maxY, y);
    for (u32 t = 0; t < PointTraitCount; t++) result.traits[t] += traits[i] >> t & 1;
  }
  result.meanX = i32(sumX / u32(result.count));
  result.meanY = i32(sumY / u32(result.count));

  // The sums are halved whenever they grow beyond what Q10 shares can be taken of.
  constexpr i32 most = (1 << 21) - 1;
  i32 halvings = 0, xx = 0, yy = 0, xy = 0;
  for (const u32 i : indices) {
    const i32 dx = points[i].x - result.meanX, dy = points[i].y - result.meanY;
    xx += dx * dx >> halvings;
    yy += dy * dy >> halvings;
    xy += dx * dy >> halvings;
    while (xx > most || yy > most) {
      xx >>= 1;
      yy >>= 1;
      xy >>= 1;
      halvings++;
    }
  }
  if (const i32 total = xx + yy; total > 0) {
    result.varianceX = ratioQ10(xx, total);
    result.varianceY = ratioQ10(yy, total);
    result.covariance = ratioQ10(xy, total);
  }
  return result;
}

}  // namespace tavorine
