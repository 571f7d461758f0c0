// The cells of a grid, each a list in the order of insertion. All lists share one array, so that a grid costs two
// allocations however many cells it has, and none when it is used again.
#pragma once

#include "core/array.h"

namespace tavorine {

template <class Item>
class CellLists {
 public:
  /// So many empty cells.
  bool reset(Context& ctx, u64 cellCount) {
    clear();
    return cells_.assign(ctx, cellCount, {None, None});
  }
  void clear() {
    cells_.clear();
    links_.clear();
  }
  u32 cellCount() const { return cells_.count(); }

  bool append(Context& ctx, u32 cell, Item item) {
    const u32 link = links_.count();
    if (!links_.append(ctx, {item, None})) return false;
    Cell& list = cells_[cell];
    (list.last == None ? list.first : links_[list.last].next) = link;
    list.last = link;
    return true;
  }

  template <class Visit>
  void forEach(u32 cell, Visit visit) const {
    for (u32 link = cells_[cell].first; link != None; link = links_[link].next) visit(links_[link].item);
  }

 private:
  static constexpr u32 None = UINT32_MAX;
  struct Cell {
    u32 first, last;
  };
  struct Link {
    Item item;
    u32 next;
  };
  Array<Cell> cells_;
  Array<Link> links_;
};

}  // namespace tavorine
