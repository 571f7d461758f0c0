/*
 * Turns an automaton whose arcs carry the symbols into a graph whose nodes carry them, and checks
 * such a graph after it has been loaded. Building collects the pairs of state and entering label,
 * numbers them by their sorted place, and then gives each node a copy of its state's arcs. Nodes
 * and arcs lie in two flat arrays, in which a node's arcs end where those of the next node begin.
 */
#include "linguistic/automata/compiled_grammar.h"

#include <algorithm>

#include "linguistic/automata/mutable_automaton.h"

namespace tavorine {

// ---- building ----

bool AutomatonTask572::init(Context& ctx, u8 notOwned, u32 nodeCount, u32 arcCount, u32 labelCount) {
  labelCount_ = labelCount;
  if (notOwned) return true;
  if (!nodes_.resize(ctx, u64(nodeCount) + 1) || !arcs_.resize(ctx, arcCount)) return false;
  nodes_.last().firstArc = arcCount;
  return true;
}

bool AutomatonTask572::build(Context& ctx, const MutableAutomaton& automaton, u32 labelCount) {
  // A loop over many symbols needs an arc for each two of them.
  constexpr u64 MaxCompactArcs = 1 << 24;
  struct Entry {
    i32 state;
    u32 label;
    auto operator<=>(const Entry&) const = default;
  };
  const SortedArcSet& arcs = automaton.arcs;
  Array<Entry, GrowExactly> entries;
  Array<u32, GrowExactly> nodeOfArc, firstArcs;
  if (!entries.reserve(ctx, u64(arcs.count()) + 1) || !nodeOfArc.reserve(ctx, arcs.count()) ||
      !automaton.listFirstArcs(ctx, firstArcs)) {
    return false;
  }
  // The start stays out of the sorting and so keeps place 0. Arcs that lead back to its state get
  // nodes of their own, from 1 upwards.
  entries.appendReserved({automaton.startState, NoLabel});
  for (const ArcTriple& arc : arcs) entries.appendReserved({arc.to, arc.label});
  Entry* first = entries.begin() + 1;
  std::sort(first, entries.end());
  entries.truncate(u32(std::unique(first, entries.end()) - entries.begin()));
  for (const ArcTriple& arc : arcs) {
    nodeOfArc.appendReserved(u32(std::lower_bound(first, entries.end(), Entry{arc.to, arc.label}) - entries.begin()));
  }

  if (!init(ctx, false, entries.count(), 0, labelCount)) return false;
  CompactNode* next = nodes_.begin();
  u64 arcCount = 0;
  const auto addNode = [&](u32 label, bool isFinal) {
    *next++ = {u32(arcCount), Label(label), i8(label >> ArcTriple::LevelShift), isFinal};
  };
  for (const Entry& entry : entries) {
    addNode(entry.label, automaton.finals.contains(entry.state));
    // A state's arcs are counted once for each label that enters it. One state with 5000 loops
    // gives 5001 nodes of 5000 arcs, about 25 million, which is over the limit.
    arcCount += firstArcs[size_t(entry.state) + 1] - firstArcs[size_t(entry.state)];
    if (arcCount > MaxCompactArcs) return ctx.fail(ErrorSyntaxTooComplex, arcs.count());
  }
  // The closing node only marks where the last real node's arcs end.
  addNode(NoLabel, false);
  if (!arcs_.reserve(ctx, arcCount)) return false;
  // The order must be that of the counting loop, or the firstArc values would point at other
  // nodes' arcs.
  for (const Entry& entry : entries) {
    const u32 from = firstArcs[size_t(entry.state)], end = firstArcs[size_t(entry.state) + 1];
    arcs_.appendAllReserved(nodeOfArc.all().subspan(from, end - from));
  }
  measureOutDegree();
  return true;
}

void AutomatonTask572::measureOutDegree() {
  maxOutDegree_ = 0;
  for (u32 i = 0; i < nodeCount(); i++) maxOutDegree_ = std::max(maxOutDegree_, u32(arcsOf(i).size()));
}

// ---- stored form ----

/// Before version 262 the start and the end were not stored as nodes.
bool AutomatonTask572::readOldNodes(FormReader& form, u32 arcCount) {
  nodes_[0] = {0, LabelNone, -128, 0};
  nodes_.last() = {arcCount, LabelNone, -128, 0};
  if (!form.number(nodes_[0].isFinal)) return false;
  for (u32 i = 1; i < nodeCount(); i++) {
    CompactNode& node = nodes_[i];
    if (!form.numberAs<u8>(node.label) || !form.number(node.level) || !form.number(node.isFinal) ||
        !form.number(node.firstArc)) {
      return false;
    }
    // One byte holds 255 where no symbol leads to the node.
    if (node.label == 255) node.label = LabelNone;
  }
  return true;
}

bool AutomatonTask572::finishLoading(Context& ctx, bool complete) {
  const auto isSound = [&] {
    // Together with the rising order tested below, these two ends keep every arcsOf() range inside
    // the array.
    if (nodes_[0].firstArc != 0 || nodes_.last().firstArc != arcs_.count()) return false;
    for (u32 i = 0; i < nodeCount(); i++) {
      const bool isLabelSound = i == 0 || nodes_[i].label < labelCount_ || nodes_[i].label == LabelNone;
      if (nodes_[i].firstArc > nodes_[i + 1].firstArc || !isLabelSound) return false;
      nodes_[i].isFinal = nodes_[i].isFinal != 0;
    }
    return std::ranges::all_of(arcs_, [&](u32 target) { return target > 0 && target < nodeCount(); });
  };
  // The order matters: after a load that broke off there may be no nodes to look at.
  if (complete && isSound()) {
    nodes_[0].label = LabelNone;
    // The degree is counted afresh, so the number read from the stream does not matter.
    measureOutDegree();
    return true;
  }
  renew(*this);
  return complete ? ctx.fail(ErrorBadFormat) : false;
}

// ---- tables ----

constinit const InterfaceEntry AutomatonTask572::interfaces[] = {
    {Persistable::interfaceId, &persistable<AutomatonTask572>}, {}};
constinit const PropertyRecord AutomatonTask572::properties[] = {
    property<&AutomatonTask572::getMemoryFootprint, nullptr>(MemoryFootprintProperty), {}};

}  // namespace tavorine
