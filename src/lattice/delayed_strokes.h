// Dots, bars and accents are often written after the letters that follow theirs. Such a node is known by lying well
// behind the ink written so far, and is put back among the others by its centre.
#pragma once

#include <cfloat>

#include "lattice/lattice_graph.h"

namespace tavorine {

/// For the nodes of one group, in the order of writing. Lengths are in the ink's units.
class DelayedStrokes {
 public:
  DelayedStrokes(f32 tolerance, f32 bias, u8 reach) : tolerance_(tolerance), bias_(bias), reach_(reach) {}

  /// `extent` is the node's box, or that of its whole stroke when it is one piece. The first node is never delayed.
  bool isDelayed(const LatticeNode&, const Box& extent);
  bool putAside(Context&, LatticeNode);
  /// Among the group's other nodes, which are those from `first` on: `reach` places after the best one, so that the
  /// places on both sides of that can be tried by moving it back.
  bool insertInto(Context&, Array<LatticeNode>& nodes, u32 first);

 private:
  struct Waiting {
    LatticeNode node;
    u32 place;
  };
  u32 preferredPlace(const LatticeNode& delayed, std::span<const LatticeNode> others) const;
  u32 nextToInsert() const;

  const f32 tolerance_, bias_;
  const u8 reach_;
  bool isFirst_ = true;
  f32 minRun_ = FLT_MAX, maxRun_ = -FLT_MAX;
  Array<Waiting> waiting_;
};

}  // namespace tavorine
