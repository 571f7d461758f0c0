#include "engines/networks/matrix_kernels.h"

#ifdef __ARM_NEON
#include <arm_neon.h>
#include <sys/auxv.h>
#ifndef HWCAP_NEON
#define HWCAP_NEON (1 << 12)
#endif
#endif

namespace tavorine {

namespace {

/// The compiler turns this into vector code for whatever processor the caller is compiled for.
template <class Weight>
[[gnu::always_inline]] inline i32 dotGeneric(const i16* input, const Weight* weights, u32 count) {
  u32 sum = 0;
  for (u32 i = 0; i < (count & ~(MatrixKernels::granule - 1)); i++) sum += u32(i32(input[i]) * weights[i]);
  return i32(sum);
}

template <class Weight, i32 (*dot)(const i16*, const Weight*, u32)>
[[gnu::always_inline]] inline void sumRows(const i16* input, const Weight* rows, u32 stride, u32 count,
                                           const u8* selected, i32* sums) {
  for (u32 row = 0; row < count; row++, rows += stride) {
    if (!selected || selected[row]) sums[row] = dot(input, rows, stride);
  }
}

template <class Weight>
void sumRowsGeneric(const i16* input, const Weight* rows, u32 stride, u32 count, const u8* selected, i32* sums) {
  sumRows<Weight, dotGeneric<Weight>>(input, rows, stride, count, selected, sums);
}

#if defined(__x86_64__)

template <class Weight>
[[gnu::target("avx2")]] void sumRowsAvx2(const i16* input, const Weight* rows, u32 stride, u32 count,
                                         const u8* selected, i32* sums) {
  sumRows<Weight, dotGeneric<Weight>>(input, rows, stride, count, selected, sums);
}

constexpr MatrixKernels avx2Kernels = {&sumRowsAvx2<i16>, &sumRowsAvx2<i8>};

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

constexpr MatrixKernels neonKernels = {&sumRows<i16, dotI16I16Neon>, &sumRows<i8, dotI16I8Neon>};

#endif

}  // namespace

constinit const MatrixKernels genericKernels = {&sumRowsGeneric<i16>, &sumRowsGeneric<i8>};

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
