// Questions about the ink between two vertices of a lattice: its box, and where in the input it came from.
//
// The nodes between them are found by a depth-first search along hypotheses of one node, which passes each of them at
// most once.
#pragma once

#include "families/processed_ink_view.h"
#include "lattice/lattice_graph.h"

namespace tavorine {

class PathQueries {
 public:
  PathQueries(LatticeGraph& graph, const ProcessedInkView& view) : graph_(graph), view_(view) {}

  /// When the graph has its positions.
  bool prepare(Context& ctx) { return path_.reserve(ctx, u32(graph_.positionCount())); }

  /// False: no path, or no box on it.
  bool boxBetween(i32 startKey, i32 endKey, Box& box);
  /// The unbroken ranges of input, in their order; none without a path or memory. A start beyond the end asks for the
  /// points on both sides of the gap; `beforeInk` tells which key to go by where no hypothesis has that start.
  void inkPointsBetween(Context&, i32 startKey, i32 endKey, bool beforeInk, CallerItemBuffer& out);
  bool nodeEndPoints(Context&, u32 node, CallerItemBuffer& out);

 private:
  struct Step {
    HypothesisAt place;
    u32 triedSuccessors;
  };
  struct InputRange {
    const SourcePosition *first, *last;
    const SourcePosition* lastInTable;  ///< `last` as the table of `first` has it
  };

  /// Leaves the path in `path_`.
  bool findPath(i32 startKey, i32 endKey);
  bool searchFrom(HypothesisAt, i32 endKey);
  const LatticeNode* nodeWithKey(i32 LatticeHypothesis::*which, i32 key) const;

  bool collectRanges(Context&, const LatticeNode&);
  void giveRanges(CallerItemBuffer& out);
  void givePointsAtGap(Context&, i32 startKey, i32 endKey, bool beforeInk, CallerItemBuffer& out) const;
  const SourcePosition* firstPointOf(Context&, const LatticeNode*) const;
  const SourcePosition* lastPointOf(Context&, const LatticeNode*) const;

  LatticeGraph& graph_;
  const ProcessedInkView& view_;
  u32 walk_ = 0;
  Array<Step> path_;
  Array<InputRange> ranges_;
};

}  // namespace tavorine
