// Conversions and sums that give the same answer on every processor: float to integer saturates, NaN becomes 0, costs
// never overflow, and a shift by the width or more has a meaning.
#pragma once

#include <bit>
#include <limits>
#include <type_traits>

#include "tavorine/types.h"

namespace tavorine {

static_assert(std::endian::native == std::endian::little, "stored forms are copied as they lie in memory");

/// Towards zero.
template <class Integer>
constexpr Integer truncateTo(f64 value) {
  using Limits = std::numeric_limits<Integer>;
  if (!(value == value)) return 0;
  if (value <= f64(Limits::min())) return Limits::min();
  if (value >= f64(Limits::max())) return Limits::max();
  return Integer(value);
}

/// Half away from zero.
template <class Integer>
constexpr Integer roundTo(f64 value) {
  return truncateTo<Integer>(value < 0 ? value - 0.5 : value + 0.5);
}

/// Clips a value of a wider integer type.
template <class Integer>
constexpr Integer clampTo(i64 value) {
  using Limits = std::numeric_limits<Integer>;
  return value < i64(Limits::min()) ? Limits::min() : value > i64(Limits::max()) ? Limits::max() : Integer(value);
}

template <class Unsigned>
constexpr Unsigned shiftLeft(Unsigned value, u32 by) {
  return by >= sizeof(Unsigned) * 8 ? 0 : Unsigned(value << by);
}

template <class Integer>
constexpr Integer shiftRight(Integer value, u32 by) {
  constexpr u32 last = sizeof(Integer) * 8 - 1;
  if (by > last) return std::is_signed_v<Integer> ? Integer(value >> last) : Integer(0);
  return Integer(value >> by);
}

constexpr u32 roundUpTo(u32 value, u32 multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

// ---- costs ----

inline constexpr Cost CostUnit = 8192;             ///< one unit of -ln p
inline constexpr Cost CostImpossible = 0x4000000;  ///< also the end mark of cost-ordered lists
inline constexpr Cost CostLowest = -0x4000000;     ///< below every cost; the fixed-point logarithm of 0
inline constexpr Cost CostFloor = 85173;           ///< the cost of probability 1 / 32768
inline constexpr Cost CostCap = 122880;            ///< 15 units
inline constexpr i32 OneQ10 = 1024, OneQ13 = 8192, OneQ15 = 32768;

/// A value in units of -ln p as a cost, kept among those that there are.
constexpr Cost toCost(f64 units) {
  const Cost cost = truncateTo<Cost>(units * CostUnit);
  return cost > CostImpossible ? CostImpossible : cost < CostLowest ? CostLowest : cost;
}

/// The sum stops at "impossible". What a whole text costs can be more and is summed in 64 bits.
constexpr void addCost(Cost& sum, Cost more) {
  const i64 total = i64(sum) + more;
  sum = total > CostImpossible ? CostImpossible : total < CostLowest ? CostLowest : Cost(total);
}

}  // namespace tavorine
