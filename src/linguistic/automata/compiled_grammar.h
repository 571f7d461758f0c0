// A compiled grammar: a graph in which each node is a symbol and says what may follow it. Node 0 is the start.
#pragma once

#include "core/object/stored_form.h"

namespace tavorine {

class MutableAutomaton;

struct CompactNode {
  u32 firstArc;
  Label label;  ///< of the symbol that leads here; `LabelNone` for the start and where no symbol does
  i8 level;     ///< how much that symbol is wanted: below 0 more, above 0 less
  u8 isFinal;
};
static_assert(sizeof(CompactNode) == 8);

class AutomatonTask572 final : public Object {
 public:
  static constexpr u32 typeId = TypeId::CompiledGrammar;
  static constexpr u32 formatVersion = 265;
  using Arguments = void(u8 notOwned, u32 nodeCount, u32 arcCount, u32 labelCount);

  bool init(Context&) { return true; }
  /// With blank nodes and arcs; `notOwned` makes none.
  bool init(Context&, u8 notOwned, u32 nodeCount, u32 arcCount, u32 labelCount);
  /// Makes a node of each pair of a state and a label with which it is entered.
  bool build(Context&, const MutableAutomaton&, u32 labelCount);

  /// All labels are below it.
  u32 labelCount() const { return labelCount_; }
  u32 nodeCount() const { return nodes_.empty() ? 0 : nodes_.count() - 1; }
  const CompactNode& node(u32 i) const { return nodes_[i]; }
  std::span<const u32> arcsOf(u32 node) const {
    return std::span<const u32>(arcs_).subspan(nodes_[node].firstArc,
                                               nodes_[node + 1].firstArc - nodes_[node].firstArc);
  }
  u32 maxOutDegree() const { return maxOutDegree_; }
  /// The code unit of each label; only streams of before version 265 have them.
  std::span<const u16> labelCodes() const { return labelCodes_; }
  u32 memorySize() const {
    return u32(sizeof *this) + labelCodes_.memorySize() + nodes_.memorySize() + arcs_.memorySize();
  }

  template <class Form>
  bool storedForm(Form& form);
  /// Checks everything that its users rely on.
  bool finishLoading(Context&, bool complete);

  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  static constexpr u32 NoLabel = 0x80FFFF;  ///< `LabelNone` with the lowest level
  static constexpr u32 MaxNarrowLabels = 254, OldNodeSize = 7;

  bool getMemoryFootprint(Context&, u32* bytes) { return *bytes = memorySize(), true; }
  template <class Form>
  bool storedNode(Form& form, CompactNode& node);
  bool readOldNodes(FormReader&, u32 arcCount);
  void measureOutDegree();

  u32 labelCount_ = 0;
  u32 maxOutDegree_ = 0;
  Array<CompactNode, GrowExactly> nodes_;  ///< one more than there are, for the end of the last one's arcs
  Array<u32, GrowExactly> arcs_;           ///< the nodes that they lead to
  Array<u16, GrowExactly> labelCodes_;
};

// ---- stored form ----

template <class Form>
bool AutomatonTask572::storedNode(Form& form, CompactNode& node) {
  if (labelCount_ > MaxNarrowLabels) return form.values(std::span(&node, 1));
  struct NarrowNode {
    u32 firstArc;
    u8 label;
    i8 level;
    u8 isFinal, unused;
  } narrow = {node.firstArc, u8(node.label), node.level, node.isFinal, 0};
  if (!form.values(std::span(&narrow, 1))) return false;
  if constexpr (Form::reading) {
    node = {narrow.firstArc, narrow.label == 255 ? LabelNone : Label(narrow.label), narrow.level, narrow.isFinal};
  }
  return true;
}

template <class Form>
bool AutomatonTask572::storedForm(Form& form) {
  if (!Form::reading && nodes_.empty()) return form.ctx.fail(ErrorNotReady, this);
  u32 nodes = nodeCount(), arcs = arcs_.count();
  if (!(form.version < 264 ? form.template numberAs<u8>(labelCount_) : form.template numberAs<u16>(labelCount_)) ||
      !form.number(nodes) || !form.number(arcs)) {
    return false;
  }
  if constexpr (Form::reading) {
    if (nodes == 0 || !form.canHold(nodes, OldNodeSize)) return form.ctx.fail(ErrorBadFormat, nodes);
    if (!nodes_.resizeForOverwrite(form.ctx, u64(nodes) + 1)) return false;
    labelCodes_.clear();
    if (form.version < 265 && !((form.version < 262 || form.align(2)) && form.array(labelCodes_, labelCount_))) {
      return false;
    }
    if (form.version < 262 && !readOldNodes(form, arcs)) return false;
  }
  if (form.version >= 262) {
    if (!form.align(4)) return false;
    for (CompactNode& node : nodes_) {
      if (!storedNode(form, node)) return false;
    }
  }
  return form.number(maxOutDegree_) && form.array(arcs_, arcs);
}

}  // namespace tavorine
