// How a result names the ink of a label: the position in the low 21 bits of a key, the hypothesis in the next 15.
#pragma once

#include "families/hypothesis_lattice.h"

namespace tavorine {

constexpr SegmentEntry segmentEntry(i32 position, i32 hypothesis) {
  return {.key = u64(u32(hypothesis) & 0x7fff) << 21 | (u32(position) & 0x1fffff)};
}

/// `packLabelKey` for a lattice whose hypotheses have one key each.
inline u32 packSingleKey(Context&, const void*, i32 position, i32 hypothesis, u8, SegmentEntry* out, u32 capacity) {
  if (capacity != 0) *out = segmentEntry(position, hypothesis);
  return 1;
}

}  // namespace tavorine
