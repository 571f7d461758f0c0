#include "linguistic/lexicon/word_cursor.h"

namespace tavorine {

bool WordCursor::init(Context& ctx, const PackedGraph& graph) {
  if (!path_.resizeForOverwrite(ctx, graph.longestWord())) return false;
  graph_ = &graph;
  length_ = 0;
  next();
  return true;
}

void WordCursor::next() {
  u32 node = length_ > 0 ? path_[length_ - 1] : 0;
  // No word leads through a node without a label.
  const auto isBlind = [&] { return node != 0 && graph_->node(node).label == LabelNone; };
  do {
    const u32 firstChild = graph_->firstChild(node), end = graph_->firstChild(node + 1);
    if (firstChild < end && !isBlind()) {
      path_[length_++] = node = end - 1;
      continue;
    }
    // The next node to the left, here or above.
    for (; length_ > 0; length_--) {
      const u32 parent = length_ > 1 ? path_[length_ - 2] : 0;
      if (path_[length_ - 1] > graph_->firstChild(parent)) break;
    }
    if (length_ == 0) return;
    node = --path_[length_ - 1];
  } while (!graph_->node(node).isFinal || isBlind());
}

}  // namespace tavorine
