// Where in the input a part of a result comes from, as recognizers tell it and a host's user reads it.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

/// A place in the input: group number - 1 (0 without groups), input within it, point within that.
struct SourcePosition {
  u16 group, input, point;
  friend bool operator==(const SourcePosition&, const SourcePosition&) = default;
};

/// An unbroken range of input; both ends belong to it.
struct ResultItem {
  SourcePosition start, end;
};
static_assert(sizeof(ResultItem) == 12);

/// In: the room there is; out: the number of items that exist. Ask with no room first.
struct CallerItemBuffer {
  ResultItem* items;
  u32 count;
};

}  // namespace tavorine
