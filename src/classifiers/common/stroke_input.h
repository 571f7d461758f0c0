// Strokes as classifiers take them from a host, and what they tell about all of them.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

/// The points of a stroke where the host has them. Strides are in bytes.
struct HostStroke {
  const void* xs;
  i32 xStride;
  const void* ys;
  i32 yStride;
  i32 count;
  bool hasIntegers = false;  ///< i32 in place of f32
};

/// It must have a point. A coordinate that cannot come from a tablet repeats the one before it. On failure the ink
/// stays as it was.
bool appendHostStroke(Context&, WideSequenceList& ink, const HostStroke&);

/// In whole numbers; 0 and 0 without ink.
void findVerticalExtent(const WideSequenceList& ink, i32* top, i32* bottom);

}  // namespace tavorine
