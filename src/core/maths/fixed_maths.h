// Integer maths for the inner loops of networks and costs: look-ups in tables, no floating point, so that every
// processor computes the same. Q10 values have 1024 for 1.0, Q15 probabilities 32768, costs 8192 for one unit of ln.
#pragma once

#include <algorithm>

#include "core/maths/numbers.h"
#include "tavorine/context.h"

namespace tavorine {

struct FixedMathsTables {
  static constexpr i32 LastExp = 351, LastTanh = 47, LastSigmoid = 127, LastLog = 2048;
  static constexpr u32 RootCount = 16384;

  i32 exp[LastExp + 1];
  i32 log[LastLog + 1];  ///< costs of k / 2048, negated
  i16 tanh[LastTanh + 1];
  i16 sigmoid[LastSigmoid + 1];
  u8 root[RootCount];
  f64 fastExp[202];  ///< e^x for x from -2 to 2 in steps of 1 / 50; the last one twice
};
extern const FixedMathsTables fixedMathsTables;

namespace fixed_maths {

/// `value` when x is not negative, else its negation. Signs of sums are random, which branches would pay for.
inline i32 withSignOf(i32 x, i32 value) {
  const i32 sign = x >> 31;
  return i32((u32(value) ^ u32(sign)) - u32(sign));
}

/// The table row for a distance from 0.
inline u32 rowOf(i32 x, u32 shift, i32 last) {
  return std::min(shiftRight(u32(withSignOf(x, x)), shift), u32(last));
}

}  // namespace fixed_maths

/// Grows by e for every 16 rows; a row is 2^shift wide, and `bias` moves the first one to 0.
inline i32 fixedExp(i32 x, u32 shift, i32 bias) {
  const i64 sum = i64(x) + bias;
  if (sum < 0) return 0;
  return fixedMathsTables.exp[std::min(shiftRight(u32(sum), shift), u32(FixedMathsTables::LastExp))];
}

/// Q10.
inline i32 fixedTanh(i32 x, u32 shift) {
  return fixed_maths::withSignOf(x, fixedMathsTables.tanh[fixed_maths::rowOf(x, shift, FixedMathsTables::LastTanh)]);
}

/// Q10.
inline i32 fixedSigmoid(i32 x, u32 shift) {
  const i32 value = fixedMathsTables.sigmoid[fixed_maths::rowOf(x, shift, FixedMathsTables::LastSigmoid)];
  return x < 0 ? OneQ10 - value : value;
}

/// 8192 ln(k / 2048).
inline i32 fixedLogTable(i32 k) {
  return fixedMathsTables.log[std::clamp(k, 0, FixedMathsTables::LastLog)];
}

/// 8192 ln(n / 32768): the negated cost of a Q15 probability, 0 for whatever is above 1.0.
inline i32 fixedLog(i32 n) {
  constexpr u32 sixteenth = 22713;  // 8192 ln 16
  if (n <= 0) return CostLowest;
  // By a mask: among a network's outputs small and large ones come in no order that a branch could predict.
  const u32 value = u32(std::min(n, OneQ15)), isSmall = 0 - u32(value < 16);
  return fixedMathsTables.log[(value & isSmall) | ((value + 7) / 16 & ~isSmall)] - i32(sixteenth & isSmall);
}

/// The square root, exact to 7 bits.
inline u32 isqrt(u32 n) {
  if (n < FixedMathsTables::RootCount) return fixedMathsTables.root[n];
  const u32 halves = std::max(2u, (u32(std::bit_width(n)) - 13) / 2);
  return u32(fixedMathsTables.root[n >> 2 * halves]) << halves;
}

/// e^x from the table between -2 and 2, else from the host.
inline f64 fastExp(Context& ctx, f64 x) {
  if (!(x >= -2 && x <= 2)) return ctx.maths->hostExp(x);
  const f64 place = 100 + 50 * x;
  const i32 row = i32(place);
  const f64 part = place - row;
  return part * fixedMathsTables.fastExp[row + 1] + (1 - part) * fixedMathsTables.fastExp[row];
}

}  // namespace tavorine
