// The sizes of everything that a lexical search keeps. They are fixed when it starts.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

struct StoreShape {
  i32 beamWidth = 0;     ///< hypotheses within words, of a position
  i32 wordEndWidth = 0;  ///< word ends of a position
  u32 textCount = 0;     ///< alternatives of a hypothesis from the start of the input, itself among them: at least one
  u32 wordCount = 0;     ///< the same from the start of its word; none, or at least two
  i32 lookBack = 0;      ///< work on a position reads no further back than this
  i32 ringSize = 0;      ///< positions that are kept

  friend bool operator==(const StoreShape&, const StoreShape&) = default;
};

}  // namespace tavorine
