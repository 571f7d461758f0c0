// Strokes that circle another are left out while ink is grouped. This puts them back.
#pragma once

#include "core/array.h"

namespace tavorine {

/// Lists the first stroke of each group, then the number of strokes. A stroke that was left out always begins a group,
/// a kept one when its mark is set; `keptMarks` has an entry for each kept stroke.
template <class IsKept>
bool listGroupStarts(Context& ctx, u32 strokeCount, std::span<const u8> keptMarks, IsKept isKept, Array<u32>& starts) {
  starts.clear();
  if (!starts.reserve(ctx, u64(strokeCount) + 1)) return false;
  for (u32 stroke = 0, kept = 0; stroke < strokeCount; stroke++) {
    if (!isKept(stroke) || keptMarks[kept++]) starts.appendReserved(stroke);
  }
  starts.appendReserved(strokeCount);
  return true;
}

}  // namespace tavorine
