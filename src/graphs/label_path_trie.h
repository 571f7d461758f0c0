// Where decoders and graphs keep the label strings that they build: each string once, as a path in a trie. A path is
// known by the node it ends at, so that two strings are equal exactly when their nodes are the same.
#pragma once

#include "core/object/held.h"
#include "families/labels.h"

namespace tavorine {

struct LabelPathNode {
  LabelPathNode* parent;     ///< null for a path of one label
  LabelPathNode** children;  ///< pages of nodes, null until a child is asked for
  Label label;               ///< the last one of the path
};

class LabelPathTrie {
 public:
  /// Forgets all paths and gets ready for the labels of an alphabet, its three virtual labels and the reserved ones.
  bool reset(Context&, u32 labelCount);
  /// Forgets all paths and frees their memory.
  void release();

  /// The path `node` + label; a null node stands for the empty path. Null: no memory, or no such label.
  LabelPathNode* cacheCellForLabel(Context& ctx, LabelPathNode* node, Label label) {
    const u32 key = label >= FirstReservedLabel ? label - FirstReservedLabel : label + ReservedCount;
    if (key >= keyCount_) return nullptr;
    LabelPathNode**& pages = node ? node->children : roots_;
    if (pages) {
      if (LabelPathNode* page = pages[key >> pageShift_]) return page + (key & (pageSize() - 1));
    }
    return addPage(ctx, node, pages, key);
  }

  /// Replaces a path by `base` followed by its labels. False: no memory.
  bool copyPathUnder(Context&, LabelPathNode* base, LabelPathNode*& path);

  /// Set when there was no memory. A search clears it first and looks at it once per position, not after every path.
  bool outOfMemory = false;

 private:
  static constexpr u32 ReservedCount = 0x10000 - FirstReservedLabel;

  u32 pageSize() const { return 1u << pageShift_; }
  LabelPathNode* addPage(Context&, LabelPathNode* node, LabelPathNode**& pages, u32 key);

  LabelPathNode** roots_ = nullptr;
  u32 keyCount_ = 0;
  u32 pageShift_ = 0;
  Part<HostItemPool> tablePool_, pagePool_;
};

}  // namespace tavorine
