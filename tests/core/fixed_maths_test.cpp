/*
 * Compares integer versions of exp, log, tanh, sigmoid and square root with the floating-point
 * formulas behind them, then pins the results at the edges of their tables. Inputs beyond a table,
 * shifts wider than the number and sums that overflow must all end in a defined value. The last
 * test covers fastExp, which works in f64 and hands part of its range to the host.
 */
#include "core/maths/fixed_maths.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace tavorine {
namespace {

constexpr i32 Highest = std::numeric_limits<i32>::max(), Lowest = std::numeric_limits<i32>::min();

TEST(FixedMaths, TablesFollowTheirFormulas) {
  // The cast cuts towards zero: for k = 1, 8192 * ln(1/2048) is about -62460.9, and the table
  // holds -62460.
  for (i32 k = 1; k <= 2048; ++k) ASSERT_EQ(fixedLogTable(k), i32(8192 * std::log(k / 2048.0))) << k;
  for (i32 i = 0; i < 48; ++i) ASSERT_EQ(fixedTanh(i, 0), i32(1024 * std::tanh(3.0 * i / 47))) << i;
  for (i32 i = 0; i < 127; ++i) ASSERT_EQ(fixedSigmoid(i, 0), i32(1024 / (1 + std::exp(-8.0 * i / 127)))) << i;
  for (i32 i = 0; i < 351; ++i) ASSERT_NEAR(fixedExp(i, 0, 0), 0.45789097 * std::exp(22.0 * i / 351), 1.0) << i;
  for (u32 n = 0; n < 16384; ++n) ASSERT_EQ(isqrt(n), u32(std::lround(std::sqrt(n)))) << n;
}

TEST(FixedMaths, Exponential) {
  const struct {
    i32 x;
    u32 shift;
    i32 bias, expected;
  } cases[] = {
      {12, 0, 0, 0},
      {13, 0, 0, 1},
      {100, 0, 0, 241},
      {150, 0, 50, 127323},
      {600, 1, 0, 67140273},
      {351, 0, 0, 1641499228},
      {352, 0, 0, 1641499228},
      {-1, 31, 0, 0},
      {5, 0, -6, 0},
      {Lowest, 0, -1, 0},
      {Highest, 0, Highest, 1641499228},
      {Highest, 40, 0, 0},
  };
  for (const auto& c : cases) EXPECT_EQ(fixedExp(c.x, c.shift, c.bias), c.expected) << c.x << " >> " << c.shift;
}

TEST(FixedMaths, NetworkOutputs) {
  const struct {
    i32 x;
    u32 shift;
    i32 tanh, sigmoid;
  } cases[] = {
      {0, 0, 0, 512},        {0, 99, 0, 512},          {1, 0, 65, 528},         {-1, 0, -65, 496},
      {-5000, 0, -1018, 0},  {1 << 20, 0, 1018, 1024}, {Lowest, 0, -1018, 0},   {Highest, 0, 1018, 1024},
      {Highest, 31, 0, 512}, {Highest, 32, 0, 512},    {47 << 8, 8, 1018, 973}, {-(47 << 8), 8, -1018, 51},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(fixedTanh(c.x, c.shift), c.tanh) << c.x << " >> " << c.shift;
    EXPECT_EQ(fixedSigmoid(c.x, c.shift), c.sigmoid) << c.x << " >> " << c.shift;
  }
}

// The table covers n / 32768 in steps of 16, with halves rounded down: 24 / 16 = 1.5 reads entry
// 1, and 25 reads entry 2. Small n lose too much that way, so 8 is looked up unscaled and 22713,
// which is 8192 * ln 16, is taken off.
TEST(FixedMaths, LogarithmStaysInItsTable) {
  const struct {
    i32 n, expected;
  } cases[] = {
      {Lowest, -0x4000000},
      {0, -0x4000000},
      {1, -85173},
      {8, fixedLogTable(8) - 22713},
      {16, fixedLogTable(1)},
      {24, fixedLogTable(1)},
      {25, fixedLogTable(2)},
      {16384, -5678},
      {32759, fixedLogTable(2047)},
      {32767, 0},
      {32768, 0},
      {32769, 0},
      {Highest, 0},
  };
  for (const auto& c : cases) EXPECT_EQ(fixedLog(c.n), c.expected) << c.n;
  EXPECT_EQ(fixedLogTable(-1), -0x4000000);
  EXPECT_EQ(fixedLogTable(Highest), 0);
}

TEST(FixedMaths, SquareRootOfAnyNumber) {
  EXPECT_EQ(isqrt(16384), 128u);
  EXPECT_EQ(isqrt(20000), 140u);
  // n is 64 bits wide so that the last step can pass UINT32_MAX; a u32 would wrap round and the
  // loop would not end.
  for (u64 n = 16384; n <= UINT32_MAX; n += n / 97) {
    ASSERT_NEAR(isqrt(u32(n)), std::sqrt(f64(n)), std::sqrt(f64(n)) / 32) << n;
  }
}

TEST(FixedMaths, FastExponentialLeavesTheRestToTheHost) {
  // No exponential is negative, so a result of -1 proves that the host was asked.
  const HostMath maths = {.hostExp = [](f64) { return -1.0; }};
  Context ctx{};
  ctx.maths = &maths;
  EXPECT_EQ(fastExp(ctx, 2.0), 7.38905609893065);
  EXPECT_EQ(fastExp(ctx, -2.0), 0.1353352832366127);
  for (f64 x = -2; x <= 2; x += 0.001) ASSERT_NEAR(fastExp(ctx, x) / std::exp(x), 1, 1e-4) << x;
  for (f64 x : {2.5, -2.0001, f64(INFINITY), f64(NAN)}) EXPECT_EQ(fastExp(ctx, x), -1) << x;
}

}  // namespace
}  // namespace tavorine
