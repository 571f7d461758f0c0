#include "results/store/word_positions.h"

#include <algorithm>
#include <tuple>

namespace tavorine {

constinit const LabelHelper632::Statics LabelHelper632::statics = {
    .clearWordPositions = slot<&LabelHelper632::clearWordPositions>,
    .unused = {},
    .wordPositionFor = slot<&LabelHelper632::wordPositionFor>,
};

void LabelHelper632::clearWordPositions(Context&) {
  nodes_.clear();
}

WordPositionNode* LabelHelper632::wordPositionFor(Context& ctx, i32 first, i32 last) {
  const auto place = [](const WordPositionNode* node) { return std::tuple(node->range.last, node->range.first); };
  const auto nodes = nodes_.all();
  const auto found = std::ranges::lower_bound(nodes, std::tuple(last, first), {}, place);
  if (found != nodes.end() && place(*found) == std::tuple(last, first)) return *found;
  return nodes_.insert(ctx, u32(found - nodes.begin()), first, last);
}

}  // namespace tavorine
