/*
 * Builds the nodes that the lookup in the header finds missing, and copies paths. The children of
 * a node lie in pages of neighbouring keys, reached through a table of its own; both are made when
 * a key in them is first asked for. `reset` sizes the two pools for an alphabet, so it comes
 * before any path is asked for, and it ends the life of all nodes given before.
 */
#include "graphs/label_path_trie.h"

#include <algorithm>
#include <bit>

namespace tavorine {

namespace {

constexpr u32 VirtualLabels = 3;
/// Pages of large alphabets are larger, so that their tables stay short.
constexpr u32 SmallestPageShift = 3, LargestPageShift = 8;

bool initPool(Context& ctx, Part<HostItemPool>& pool, size_t itemBytes) {
  constexpr size_t BlockBytes = 4096;  // a single character needs little, and pays for all of it
  return pool.init(ctx, u32(itemBytes), u32(std::max(BlockBytes / itemBytes, size_t{1})));
}

}  // namespace

bool LabelPathTrie::reset(Context& ctx, u32 labelCount) {
  release();
  keyCount_ = labelCount + VirtualLabels + ReservedCount;
  // With 1000 keys, 1000 >> 8 is 3, which is two bits wide, so the shift is 5: pages of 32 nodes
  // and tables of 32 entries.
  pageShift_ = std::min(SmallestPageShift + u32(std::bit_width(keyCount_ >> 8)), LargestPageShift);
  const u32 pageCount = (keyCount_ + pageSize() - 1) >> pageShift_;
  return initPool(ctx, tablePool_, pageCount * sizeof(LabelPathNode*)) &&
         initPool(ctx, pagePool_, pageSize() * sizeof(LabelPathNode));
}

void LabelPathTrie::release() {
  roots_ = nullptr;
  keyCount_ = 0;
  outOfMemory = false;
  tablePool_.reset();
  pagePool_.reset();
}

bool LabelPathTrie::copyPathUnder(Context& ctx, LabelPathNode* base, LabelPathNode*& path) {
  if (!base || !path) {
    if (base) path = base;
    return true;
  }
  // The recursion climbs to the empty path, which becomes `base`, and enters the labels again on
  // its way back: x-y under a-b gives a-b-x-y.
  LabelPathNode* before = path->parent;
  if (!copyPathUnder(ctx, base, before)) return false;
  path = cacheCellForLabel(ctx, before, path->label);
  return path != nullptr;
}

LabelPathNode* LabelPathTrie::addPage(Context& ctx, LabelPathNode* node, LabelPathNode**& pages, u32 key) {
  const HostItemPool::Statics& pools = statics<HostItemPool>(ctx);
  if (!pages) pages = static_cast<LabelPathNode**>(pools.take(ctx, tablePool_.get()));
  auto* page = pages ? static_cast<LabelPathNode*>(pools.take(ctx, pagePool_.get())) : nullptr;
  if (!page) {
    outOfMemory = true;
    return nullptr;
  }
  const u32 firstKey = key & ~(pageSize() - 1);
  for (u32 i = 0; i < pageSize(); i++) {
    // Keys begin with the reserved labels, which are the last ones as 16-bit numbers.
    page[i] = {.parent = node, .children = nullptr, .label = Label(firstKey + i - ReservedCount)};
  }
  // Set last: from now on the lookup finds the page without coming here.
  pages[key >> pageShift_] = page;
  return page + (key & (pageSize() - 1));
}

}  // namespace tavorine
