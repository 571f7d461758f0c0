// The stretches of input that a part of a result stands on: fetched from the recognizer, handed to whoever asks.
#pragma once

#include <algorithm>

#include "core/array.h"
#include "families/search_records.h"

namespace tavorine {

using ResultItems = Array<ResultItem, GrowExactly>;

/// Fills `items` from an operation that takes a `CallerItemBuffer*`, asking for the number first:
///   fetchItems(ctx, node.items, [&](CallerItemBuffer* out) { recognizer.getInputRange(ctx, first, last, 0, out); })
template <class Ask>
bool fetchItems(Context& ctx, ResultItems& items, const Ask& ask) {
  CallerItemBuffer buffer{};
  ask(&buffer);
  if (!items.assign(ctx, buffer.count, ResultItem{})) return false;
  if (buffer.count == 0) return true;
  buffer.items = items.data();
  ask(&buffer);
  items.truncate(std::min(buffer.count, items.count()));
  return true;
}

/// Copies as many items as there is room for, and tells how many there are.
inline void copyItems(const ResultItems& items, CallerItemBuffer& out) {
  if (out.items) std::copy_n(items.data(), std::min(out.count, items.count()), out.items);
  out.count = items.count();
}

}  // namespace tavorine
