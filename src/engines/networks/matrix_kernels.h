// The inner loops of fixed-point networks: sums of products between a layer's values and the rows of a weight matrix,
// where they spend most of their time, and what a hidden layer makes of the sums. Each kind of processor has its own
// version; all give the same numbers, because 32-bit sums wrap.
#pragma once

#include "engines/networks/unit_list.h"

namespace tavorine {

struct MatrixKernels {
  /// The length of a row is a multiple of this; nothing needs to be aligned.
  static constexpr u32 granule = 16;

  template <class Weight>
  struct For {
    i32 (*sumRow)(const i16* input, const Weight* row, u32 length);
    /// Stores `sums[unit]` for the listed units and leaves the others alone. The rows begin with that of unit 1.
    void (*sumRows)(const i16* input, const Weight* rows, u32 length, UnitList, i32* sums);
  };
  For<i16> words;
  For<i8> bytes;
  /// `fixedTanh` of each sum.
  void (*tanh)(const i32* sums, u32 count, u32 shift, i16* values);
};

extern const MatrixKernels genericKernels;

/// The fastest ones for this processor.
const MatrixKernels& selectMatrixKernels();

}  // namespace tavorine
