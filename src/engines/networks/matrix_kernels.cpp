#include "engines/networks/matrix_kernels.h"

#if defined(__x86_64__)
#include <immintrin.h>
#elif defined(__ARM_NEON)
#include <arm_neon.h>
#include <sys/auxv.h>
#ifndef HWCAP_NEON
#define HWCAP_NEON (1 << 12)
#endif
#endif

namespace tavorine {

namespace {

template <class Weight>
i32 dotGeneric(const i16* input, const Weight* weights, u32 count) {
  u32 sum = 0;
  for (u32 i = 0; i < (count & ~(MatrixKernels::granule - 1)); i++) sum += u32(i32(input[i]) * weights[i]);
  return i32(sum);
}

template <class Weight, i32 (*dot)(const i16*, const Weight*, u32)>
constexpr MatrixKernels::For<Weight> rowByRow = {
    .sumRow = dot, .sumRows = [](const i16* input, const Weight* rows, u32 length, UnitList units, i32* sums) {
      units.forEach([=](size_t unit) { sums[unit] = dot(input, rows + (unit - 1) * length, length); });
    }};

#if defined(__x86_64__)

using Lanes = u32 __attribute__((vector_size(32)));

[[gnu::target("avx2")]] inline __m256i loadGranule(const i16* values) {
  return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(values));
}

[[gnu::target("avx2")]] inline __m256i loadGranule(const i8* values) {
  return _mm256_cvtepi8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(values)));
}

template <class Weight>
[[gnu::target("avx2")]] inline Lanes addProducts(Lanes sums, __m256i inputs, const Weight* weights) {
  return sums + Lanes(_mm256_madd_epi16(inputs, loadGranule(weights)));
}

/// The total of each argument's lanes.
[[gnu::target("avx2")]] inline __m128i addLanes(Lanes a, Lanes b, Lanes c, Lanes d) {
  const __m256i halves =
      _mm256_hadd_epi32(_mm256_hadd_epi32(__m256i(a), __m256i(b)), _mm256_hadd_epi32(__m256i(c), __m256i(d)));
  return _mm_add_epi32(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1));
}

template <class Weight>
[[gnu::target("avx2")]] i32 dotAvx2(const i16* input, const Weight* weights, u32 count) {
  Lanes sums{};
  for (size_t i = 0; i < count; i += MatrixKernels::granule)
    sums = addProducts(sums, loadGranule(input + i), weights + i);
  return _mm_cvtsi128_si32(addLanes(sums, sums, sums, sums));
}

/// Four rows at a time share the loading of the inputs and the adding up of the lanes.
template <class Weight>
[[gnu::target("avx2")]] void sumRowsAvx2(const i16* input, const Weight* rows, u32 length, UnitList units, i32* sums) {
  const auto rowOf = [=](u32 unit) { return rows + size_t(unit - 1) * length; };
  u32 done = 0;
  for (; done + 4 <= units.count; done += 4) {
    const u32 a = units[done], b = units[done + 1], c = units[done + 2], d = units[done + 3];
    Lanes sumsA{}, sumsB{}, sumsC{}, sumsD{};
    for (size_t i = 0; i < length; i += MatrixKernels::granule) {
      const __m256i inputs = loadGranule(input + i);
      sumsA = addProducts(sumsA, inputs, rowOf(a) + i);
      sumsB = addProducts(sumsB, inputs, rowOf(b) + i);
      sumsC = addProducts(sumsC, inputs, rowOf(c) + i);
      sumsD = addProducts(sumsD, inputs, rowOf(d) + i);
    }
    const __m128i totals = addLanes(sumsA, sumsB, sumsC, sumsD);
    sums[a] = _mm_extract_epi32(totals, 0);
    sums[b] = _mm_extract_epi32(totals, 1);
    sums[c] = _mm_extract_epi32(totals, 2);
    sums[d] = _mm_extract_epi32(totals, 3);
  }
  for (; done < units.count; done++) sums[units[done]] = dotAvx2(input, rowOf(units[done]), length);
}

constexpr MatrixKernels avx2Kernels = {{&dotAvx2<i16>, &sumRowsAvx2<i16>}, {&dotAvx2<i8>, &sumRowsAvx2<i8>}};

#elif defined(__ARM_NEON)

inline int32x4_t addProducts(int32x4_t sums, int16x8_t a, int16x8_t b) {
  sums = vmlal_s16(sums, vget_low_s16(a), vget_low_s16(b));
  return vmlal_s16(sums, vget_high_s16(a), vget_high_s16(b));
}

inline i32 addLanes(int32x4_t sums) {
  const int64x2_t pairs = vpaddlq_s32(sums);
  return i32(vgetq_lane_s64(pairs, 0) + vgetq_lane_s64(pairs, 1));
}

inline i32 dotI16I16Neon(const i16* input, const i16* weights, u32 count) {
  __builtin_prefetch(weights + count);
  int32x4_t sums = vdupq_n_s32(0);
  for (u32 i = 0; i < count; i += 8) sums = addProducts(sums, vld1q_s16(input + i), vld1q_s16(weights + i));
  return addLanes(sums);
}

inline i32 dotI16I8Neon(const i16* input, const i8* weights, u32 count) {
  __builtin_prefetch(weights + count);
  int32x4_t sums = vdupq_n_s32(0);
  for (u32 i = 0; i < count; i += 16) {
    const int8x16_t row = vld1q_s8(weights + i);
    sums = addProducts(sums, vld1q_s16(input + i), vmovl_s8(vget_low_s8(row)));
    sums = addProducts(sums, vld1q_s16(input + i + 8), vmovl_s8(vget_high_s8(row)));
  }
  return addLanes(sums);
}

constexpr MatrixKernels neonKernels = {rowByRow<i16, dotI16I16Neon>, rowByRow<i8, dotI16I8Neon>};

#endif

}  // namespace

constinit const MatrixKernels genericKernels = {rowByRow<i16, dotGeneric<i16>>, rowByRow<i8, dotGeneric<i8>>};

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
