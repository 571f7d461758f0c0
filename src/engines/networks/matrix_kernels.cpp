/*
 * Multiplies fixed-point layer values by weight rows and turns the sums into tanh values, in
 * portable loops and in loops for AVX2 or NEON. The row sums in vector form are templates written
 * once over a few helpers that each processor defines for itself: loading a granule, adding its
 * products, totalling the lanes. The resulting functions are gathered in constant tables, and
 * `selectMatrixKernels` picks one of these at run time, so that callers go through function
 * pointers and need no processor checks of their own.
 */
#include "engines/networks/matrix_kernels.h"

#include <utility>

#include "core/maths/fixed_maths.h"

#if defined(__x86_64__)
#include <immintrin.h>
#elif defined(__ARM_NEON)
#include <arm_neon.h>
#include <sys/auxv.h>
#ifndef HWCAP_NEON
// Stands in where the system header does not define the bit that `selectMatrixKernels` tests.
#define HWCAP_NEON (1 << 12)
#endif
#endif

namespace tavorine {

namespace {

template <class Weight>
i32 sumRowGeneric(const i16* input, const Weight* row, u32 length) {
  // Unsigned, because the total may wrap and signed overflow would be undefined. A single product
  // fits an i32: at most 32768 * 32768 = 2^30.
  u32 sum = 0;
  for (u32 i = 0; i < (length & ~(MatrixKernels::granule - 1)); i++) sum += u32(i32(input[i]) * row[i]);
  return i32(sum);
}

template <class Weight>
void sumRowsGeneric(const i16* input, const Weight* rows, u32 length, UnitList units, i32* sums) {
  // Units count from 1 but rows from 0: with a length of 32, unit 3 begins at weight 64.
  units.forEach([=](size_t unit) { sums[unit] = sumRowGeneric(input, rows + (unit - 1) * length, length); });
}

void tanhGeneric(const i32* sums, u32 count, u32 shift, i16* values) {
  for (u32 i = 0; i < count; i++) values[i] = i16(fixedTanh(sums[i], shift));
}

#if defined(__x86_64__)

#define VECTOR_CODE [[gnu::target("avx2")]]
using Granule = __m256i;
using Sums = u32 __attribute__((vector_size(32)));

/// Loads the next values and goes on behind them.
VECTOR_CODE inline Granule takeGranule(const i16*& from) {
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(std::exchange(from, from + MatrixKernels::granule)));
}

VECTOR_CODE inline Granule takeGranule(const i8*& from) {
  const i8* const values = std::exchange(from, from + MatrixKernels::granule);
  // Widens the bytes with their signs, so that both weight types share `addProducts`.
  return _mm256_cvtepi8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(values)));
}

VECTOR_CODE inline Sums addProducts(Sums sums, Granule inputs, Granule weights) {
  // Each 32-bit lane gets the sum of two neighbouring products. Lanes are unsigned, so they wrap
  // just as the generic sum does.
  return sums + Sums(_mm256_madd_epi16(inputs, weights));
}

/// The total of each argument's lanes.
VECTOR_CODE inline __m128i addLanes(Sums a, Sums b, Sums c, Sums d) {
  // The horizontal adds stay within each 128-bit half, so each half ends up with partial totals in
  // the order a, b, c, d. Adding the two halves completes them.
  const __m256i halves =
      _mm256_hadd_epi32(_mm256_hadd_epi32(__m256i(a), __m256i(b)), _mm256_hadd_epi32(__m256i(c), __m256i(d)));
  return _mm_add_epi32(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1));
}

// The lane is a template argument because the instruction takes it as a constant.
template <int Lane>
VECTOR_CODE inline i32 laneOf(__m128i totals) {
  return _mm_extract_epi32(totals, Lane);
}

inline void prefetch(const void*) {}  // these processors see by themselves that rows follow each other

#elif defined(__ARM_NEON)

#define VECTOR_CODE
struct Granule {
  int16x8_t low, high;
};
using Sums = int32x4_t;

/// Loads the next values and goes on behind them.
inline Granule takeGranule(const i16*& from) {
  const int16x8_t low = vld1q_s16(from);
  from += 8;
  const int16x8_t high = vld1q_s16(from);
  from += 8;
  return {low, high};
}

inline Granule takeGranule(const i8*& from) {
  const int8x16_t all = vld1q_s8(from);
  from += 16;
  return {vmovl_s8(vget_low_s8(all)), vmovl_s8(vget_high_s8(all))};
}

inline Sums addProducts(Sums sums, Granule inputs, Granule weights) {
  // Each step widens four products to 32 bits, so a granule adds four products to every lane.
  sums = vmlal_s16(sums, vget_low_s16(inputs.low), vget_low_s16(weights.low));
  sums = vmlal_s16(sums, vget_high_s16(inputs.low), vget_high_s16(weights.low));
  sums = vmlal_s16(sums, vget_low_s16(inputs.high), vget_low_s16(weights.high));
  return vmlal_s16(sums, vget_high_s16(inputs.high), vget_high_s16(weights.high));
}

/// The total of each argument's lanes.
inline int32x4_t addLanes(Sums a, Sums b, Sums c, Sums d) {
  const auto halves = [](Sums sums) { return vadd_s32(vget_low_s32(sums), vget_high_s32(sums)); };
  return vcombine_s32(vpadd_s32(halves(a), halves(b)), vpadd_s32(halves(c), halves(d)));
}

template <int Lane>
inline i32 laneOf(int32x4_t totals) {
  return vgetq_lane_s32(totals, Lane);
}

inline void prefetch(const void* row) {
  __builtin_prefetch(row);
}

#endif

#if defined(VECTOR_CODE)

// The loop ends only when `row` meets `end` exactly, so the length must be a multiple of 16; any
// other would run past the row.
template <class Weight>
VECTOR_CODE i32 sumRowByGranules(const i16* input, const Weight* row, u32 length) {
  const Weight* const end = row + length;
  prefetch(end);
  Sums sums{};
  while (row != end) sums = addProducts(sums, takeGranule(input), takeGranule(row));
  // One row needs one total, so the same sums fill all four places and lane 0 is read.
  return laneOf<0>(addLanes(sums, sums, sums, sums));
}

/// Four rows at a time share the loading of the inputs and the adding up of the lanes.
template <class Weight>
VECTOR_CODE void sumRowsByGranules(const i16* input, const Weight* rows, u32 length, UnitList units, i32* sums) {
  const auto rowOf = [=](u32 unit) { return rows + size_t(unit - 1) * length; };
  u32 done = 0;
  // Ten units make two rounds of four, and the last two go through `sumRowByGranules` one by one.
  for (; done + 4 <= units.count; done += 4) {
    const u32 a = units[done], b = units[done + 1], c = units[done + 2], d = units[done + 3];
    const Weight *rowA = rowOf(a), *rowB = rowOf(b), *rowC = rowOf(c), *rowD = rowOf(d), *const end = rowD + length;
    // Four rows on is where the next round reads if the units are consecutive. For a list with
    // gaps the hint may miss, which costs time but changes no result.
    for (const Weight* const row : {rowA, rowB, rowC, rowD}) prefetch(row + size_t(length) * 4);
    const i16* from = input;
    Sums sumsA{}, sumsB{}, sumsC{}, sumsD{};
    // `takeGranule` advances all four row pointers in step, so testing one of them is enough.
    while (rowD != end) {
      const Granule inputs = takeGranule(from);
      sumsA = addProducts(sumsA, inputs, takeGranule(rowA));
      sumsB = addProducts(sumsB, inputs, takeGranule(rowB));
      sumsC = addProducts(sumsC, inputs, takeGranule(rowC));
      sumsD = addProducts(sumsD, inputs, takeGranule(rowD));
    }
    const auto totals = addLanes(sumsA, sumsB, sumsC, sumsD);
    sums[a] = laneOf<0>(totals);
    sums[b] = laneOf<1>(totals);
    sums[c] = laneOf<2>(totals);
    sums[d] = laneOf<3>(totals);
  }
  for (; done < units.count; done++) sums[units[done]] = sumRowByGranules(input, rowOf(units[done]), length);
}

template <class Weight>
constexpr MatrixKernels::For<Weight> byGranules = {&sumRowByGranules<Weight>, &sumRowsByGranules<Weight>};

#endif

#if defined(__x86_64__)

/// Eight at a time: the table's 48 rows fit into three registers, two of them in each lane. A row's lane is looked up
/// in all three, and the right one taken.
VECTOR_CODE void tanhAvx2(const i32* sums, u32 count, u32 shift, i16* values) {
  // The three loads below cover exactly 3 * 16 = 48 table entries; a table of another size would
  // need other code.
  static_assert(FixedMathsTables::LastTanh == 47);
  const i16* table = fixedMathsTables.tanh;
  const __m256i first = takeGranule(table), second = takeGranule(table), third = takeGranule(table);
  const __m256i last = _mm256_set1_epi32(FixedMathsTables::LastTanh), one = _mm256_set1_epi32(1);
  u32 done = 0;
  for (; done + 8 <= count; done += 8) {
    const __m256i sum = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(sums + done));
    // The smallest i32 has no positive counterpart and stays 0x80000000. The logical shift and the
    // unsigned minimum treat it as large, so it gets the last row.
    const __m256i row = _mm256_min_epu32(_mm256_srl_epi32(_mm256_abs_epi32(sum), _mm_cvtsi32_si128(i32(shift))), last);
    const __m256i lane = _mm256_srli_epi32(row, 1);
    // The permutation uses only the low three bits of the lane. With shift 8, a sum of -5000 gives
    // row 19 and lane 9, which is lane 1 of `second`; row 19 is odd, so its value is in the upper
    // 16 bits.
    __m256i pair = _mm256_permutevar8x32_epi32(first, lane);
    pair = _mm256_blendv_epi8(pair, _mm256_permutevar8x32_epi32(second, lane),
                              _mm256_cmpgt_epi32(lane, _mm256_set1_epi32(7)));
    pair = _mm256_blendv_epi8(pair, _mm256_permutevar8x32_epi32(third, lane),
                              _mm256_cmpgt_epi32(lane, _mm256_set1_epi32(15)));
    const __m256i odd = _mm256_slli_epi32(_mm256_and_si256(row, one), 4);
    const __m256i size = _mm256_and_si256(_mm256_srlv_epi32(pair, odd), _mm256_set1_epi32(0xFFFF));
    // Gives the value the sign of the sum, and 0 where the sum is 0.
    const __m256i value = _mm256_sign_epi32(size, sum);
    // Packing the two halves as 128-bit registers keeps the eight values in order; a 256-bit pack
    // would interleave them.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(values + done),
                     _mm_packs_epi32(_mm256_castsi256_si128(value), _mm256_extracti128_si256(value, 1)));
  }
  tanhGeneric(sums + done, count - done, shift, values + done);
}

constexpr MatrixKernels avx2Kernels = {byGranules<i16>, byGranules<i8>, &tanhAvx2};

#elif defined(__ARM_NEON)

// Only the row sums have NEON versions here; tanh uses the generic loop.
constexpr MatrixKernels neonKernels = {byGranules<i16>, byGranules<i8>, &tanhGeneric};

#endif

}  // namespace

// Initialised at compile time, so it can be used even while other static objects are being
// constructed.
constinit const MatrixKernels genericKernels = {
    {&sumRowGeneric<i16>, &sumRowsGeneric<i16>}, {&sumRowGeneric<i8>, &sumRowsGeneric<i8>}, &tanhGeneric};

const MatrixKernels& selectMatrixKernels() {
#if defined(__x86_64__)
  __builtin_cpu_init();
  if (__builtin_cpu_supports("avx2")) return avx2Kernels;
#elif defined(__ARM_NEON)
  if (getauxval(AT_HWCAP) & HWCAP_NEON) return neonKernels;
#endif
  return genericKernels;
}

}  // namespace tavorine
