// The tables, computed by the compiler with plain arithmetic alone: no maths library has a say in them.
#include "core/maths/fixed_maths.h"

namespace tavorine {

namespace {

/// e^(n / d). The series runs in whole numbers, so that between -2 and 2 the result is exact to the last bit.
constexpr f64 exponential(i32 n, u32 d) {
  const u32 size = n < 0 ? 0u - u32(n) : u32(n);
  if (size > 2 * d) {
    const f64 half = exponential(n, 2 * d);
    return half * half;
  }
  const u64 one = u64{1} << (n < 0 ? 63 : 61);
  u64 sum = one;
  for (u32 k = 30; k > 0; --k) {
    const u64 divisor = u64(d) * k;
    const u64 term = sum / divisor * size + sum % divisor * size / divisor;
    sum = n < 0 ? one - term : one + term;
  }
  return f64(sum) / f64(one);
}

/// ln x for x from 0 to 1.
constexpr f64 logarithm(f64 x) {
  if (x < 0.5) return logarithm(2 * x) + logarithm(0.5);
  const f64 ratio = (x - 1) / (x + 1);
  f64 sum = 0;
  for (i32 k = 41; k > 0; k -= 2) sum = sum * ratio * ratio + 1.0 / k;
  return 2 * ratio * sum;
}

constexpr FixedMathsTables makeTables() {
  FixedMathsTables tables{};

  for (i32 i = 0; i < FixedMathsTables::LastExp; ++i) {
    tables.exp[i] = i32(0.45789097 * exponential(22 * i, FixedMathsTables::LastExp));
  }
  tables.exp[FixedMathsTables::LastExp] = 1641499228;

  tables.log[0] = CostLowest;
  for (i32 k = 1; k <= FixedMathsTables::LastLog; ++k) {
    tables.log[k] = i32(CostUnit * logarithm(f64(k) / FixedMathsTables::LastLog));
  }

  for (i32 i = 0; i <= FixedMathsTables::LastTanh; ++i) {
    const f64 square = exponential(-2 * 3 * i, FixedMathsTables::LastTanh);
    tables.tanh[i] = i16(OneQ10 * (1 - square) / (1 + square));
  }

  for (i32 i = 0; i < FixedMathsTables::LastSigmoid; ++i) {
    tables.sigmoid[i] = i16(OneQ10 / (1 + exponential(-8 * i, FixedMathsTables::LastSigmoid)));
  }
  tables.sigmoid[FixedMathsTables::LastSigmoid] = OneQ10;

  u32 root = 0;
  for (u32 n = 0; n < FixedMathsTables::RootCount; ++n) {
    if (n > root * root + root) ++root;  // beyond the square of root + 1/2
    tables.root[n] = u8(root);
  }

  for (i32 i = 0; i <= 200; ++i) tables.fastExp[i] = exponential(i - 100, 50);
  tables.fastExp[201] = tables.fastExp[200];
  return tables;
}

}  // namespace

constinit const FixedMathsTables fixedMathsTables = makeTables();

}  // namespace tavorine
