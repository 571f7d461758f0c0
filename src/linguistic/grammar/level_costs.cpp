#include "linguistic/grammar/level_costs.h"

#include <algorithm>

namespace tavorine {

namespace {

/// A cost is -(offset + slope x), where x runs from `MostWelcome` at level -127 to `LeastWelcome` at level 127 and
/// costs nothing at level 0.
constexpr f64 MostWelcome = -3, LeastWelcome = -17;
constexpr f64 LowestLevelCost = -19;  // level -128 has a cost of its own
struct Line {
  f64 offset, slope;
};
constexpr Line lines[ClassifierKindCount] = {{4, 0.4}, {2, 0.2}, {1.5, 0.15}};

}  // namespace

bool LevelCosts::fill(ClassifierKind kind, f64 weight) {
  const u32 place = placeOfKind(kind);
  if (place >= ClassifierKindCount) return false;
  const Line line = lines[place];
  const f64 free = -line.offset / line.slope;
  const auto costAt = [&](f64 x) { return toCost(-(weight * line.offset + weight * line.slope * x)); };
  costs[0] = toCost(LowestLevelCost);
  for (i32 level = -127; level < 0; level++) {
    const f64 t = (level + 127) / 127.0;
    costs[128 + level] = costAt((1 - t) * MostWelcome + t * free);
  }
  costs[128] = 0;
  for (i32 level = 1; level <= 127; level++) {
    const f64 t = level / 127.0;
    costs[128 + level] = costAt((1 - t) * free + t * LeastWelcome);
  }
  return true;
}

i8 levelOfCost(Cost cost) {
  const auto [offset, slope] = lines[placeOfKind(ClassifierKind::Mixed)];
  const f64 x = (f64(cost) / CostUnit - offset) / slope;
  const f64 share = (x - MostWelcome) / (LeastWelcome - MostWelcome);
  return i8(127 - roundTo<i32>(254 * std::clamp(share, 0.0, 1.0)));
}

}  // namespace tavorine
