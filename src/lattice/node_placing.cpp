// The second stage: each node is a hypothesis at its own position. A delayed node also gets copies at the positions
// before, and the nodes that a copy jumps over get "bridges" one position later. With nodes A B C and a dot:
//
//   position   0      1      2      3
//              A ---- B ---- C ---- dot
//              |      `----- dot -- C
//              `----- dot -- B -----'
#include <algorithm>

#include "lattice/lattice_builder.h"

namespace tavorine {
namespace {

class NodePlacer {
 public:
  NodePlacer(Context& context, LatticeGraph& graph, u8 reach) : ctx(context), graph_(graph), lookBack_(2 * reach) {}

  bool place(i32 position) {
    if (!nodeOf(position).delayed) return addAfterPaths(position, {.node = u32(position)});
    return addCopies(position) && addBridges(position);
  }

 private:
  const LatticeNode& nodeOf(i32 position) const { return graph_.nodes[u32(position)]; }
  HypothesisAt lastAt(i32 position) const { return {position, u32(graph_.at(position).size()) - 1}; }
  bool endsWithDelayed(i32 position) const { return graph_.nodeOf(lastAt(position)).delayed; }
  bool mayPass(i32 delayed, i32 other) const {
    return nodeOf(other).isInk() && nodeOf(other).group == nodeOf(delayed).group;
  }

  bool addAfterPaths(i32 position, const LatticeHypothesis&);
  bool addCopies(i32 own);
  bool addBridges(i32 own);

  Context& ctx;
  LatticeGraph& graph_;
  const i32 lookBack_;
};

// The paths that it continues end in the last two hypotheses of the position before.
bool NodePlacer::addAfterPaths(i32 position, const LatticeHypothesis& hypothesis) {
  if (!graph_.add(ctx, position, hypothesis)) return false;
  if (position == 0) return graph_.link(ctx, StartHypothesis, lastAt(0));
  const u16 last = u16(lastAt(position - 1).index);
  const bool onlyLast = last == 0 || (graph_.node(hypothesis.node).delayed && endsWithDelayed(position - 1));
  return graph_.link(ctx, last, lastAt(position)) && (onlyLast || graph_.link(ctx, u16(last - 1), lastAt(position)));
}

bool NodePlacer::addCopies(i32 own) {
  const i32 preferred = own + nodeOf(own).displacement;
  for (i32 position = own; !endsWithDelayed(position); position--) {
    if (!addAfterPaths(position, {.node = u32(own), .alternative = position != preferred})) return false;
    if (position == own - lookBack_ || position == 0 || !mayPass(own, position - 1)) break;
  }
  return true;
}

bool NodePlacer::addBridges(i32 own) {
  for (i32 position = own; position > std::max(own - lookBack_, 0); position--) {
    const HypothesisAt copy = lastAt(position - 1);
    if (!mayPass(own, position - 1) || graph_.hypothesis(copy).node != u32(own)) continue;
    const u32 passed = graph_.hypothesis({copy.position, copy.index - 1}).node;
    if (!graph_.add(ctx, position, {.node = passed}) || !graph_.link(ctx, u16(copy.index), lastAt(position)) ||
        (position != own && !graph_.link(ctx, u16(lastAt(position).index), lastAt(position + 1)))) {
      return false;
    }
  }
  return true;
}

/// What leads only to alternatives, or is reached only from them, is one too.
void spreadAlternatives(LatticeGraph& graph, i32 position) {
  const auto allAlternative = [&](i32 at, std::span<const u16> indices) {
    return std::ranges::all_of(indices, [&](u16 index) { return graph.hypothesis({at, index}).alternative; });
  };
  const std::span<LatticeHypothesis> hypotheses = graph.at(position);
  for (u32 i = 0; i < hypotheses.size(); i++) {
    if ((position + 1 < graph.positionCount() && allAlternative(position + 1, graph.successors({position, i}, 0))) ||
        (position > 0 && allAlternative(position - 1, graph.predecessors({position, i})))) {
      hypotheses[i].alternative = true;
    }
  }
}

void giveKeys(std::span<LatticeHypothesis> hypotheses, i32 position) {
  const u32 count = u32(hypotheses.size());
  for (u32 i = 0; i < count; i++) {
    hypotheses[i].startKey = vertexKey(position, i, false);
    hypotheses[i].endKey = vertexKey(position, count + i, true);
  }
}

}  // namespace

bool placeNodes(Context& ctx, const LatticeParameters& parameters, LatticeGraph& graph) {
  if (!graph.makePositions(ctx, parameters.spanClasses)) return false;
  NodePlacer placer(ctx, graph, parameters.delayedReach);
  for (i32 position = 0; position < graph.positionCount(); position++) {
    if (!placer.place(position)) return false;
  }
  for (i32 position = 0; position < graph.positionCount(); position++) {
    spreadAlternatives(graph, position);
    giveKeys(graph.at(position), position);
  }
  return true;
}

}  // namespace tavorine
