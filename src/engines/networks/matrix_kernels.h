// Sums of products between a layer's values and the rows of a weight matrix: where networks spend most of their time.
// Each kind of processor has its own version; all give the same sums, because 32-bit sums wrap.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

struct MatrixKernels {
  /// Stores the sum of each row that `selected` names (null: every row) and leaves the others alone. The stride is a
  /// multiple of the granule; nothing needs to be aligned.
  template <class Weight>
  using SumRows = void (*)(const i16* input, const Weight* rows, u32 stride, u32 count, const u8* selected, i32* sums);

  static constexpr u32 granule = 16;

  SumRows<i16> sumRowsI16;
  SumRows<i8> sumRowsI8;
};

extern const MatrixKernels genericKernels;

/// The fastest ones for this processor.
const MatrixKernels& selectMatrixKernels();

}  // namespace tavorine
