// The open levels of a depth-first walk through an inner graph. The walk is kept here and not in calls, so that it can
// stop at any arc when the caller's buffer is full. Which arcs are followed and which are given is the walker's affair.
#pragma once

#include <algorithm>

#include "core/maths/numbers.h"
#include "graphs/resumable.h"

namespace tavorine {

/// Of several separators the strongest counts: a line break, then a space, then a no-break space.
constexpr EndKind strongerOf(EndKind a, EndKind b) {
  return a == EndKind::None ? b : b == EndKind::None ? a : std::min(a, b);
}

/// One state on the walk's path.
struct WalkLevel {
  Cost cost;     ///< of the path that leads here
  u8 kind;       ///< that path's, as in an arc
  bool endSeen;  ///< the walker's: a separator leaves this state
  bool offered;  ///< the walker's: `arc` is to be given once what lies behind it has been
  GraphArc arc;  ///< the walker's copy of the arc that it has come to
  ArcReader arcs;

  /// `arc` with the cost of the whole path.
  GraphArc wholePath() const {
    GraphArc whole = arc;
    addCost(whole.cost, cost);
    return whole;
  }
};

enum class SelfLoops { Refused, FollowedOnce };

template <u32 Depth>
class LevelStack {
 public:
  void start(const ExpansionRequest& request) {
    depth_ = 0;
    open(request, request.state, request.pathParent, 0, 0);
  }
  /// The number of open levels: 0 when the walk is over.
  u32 depth() const { return depth_; }
  WalkLevel& top() { return levels_[depth_ - 1]; }

  /// Goes on to the target of the top level's `arc`. False: too deep, or the path has been there. Of arcs that lead to
  /// the same state one after the other, only the first finds arcs there.
  bool descend(const ExpansionRequest& request, SelfLoops selfLoops) {
    if (depth_ == Depth) return false;
    const GraphArc arc = top().wholePath();
    const u32 compared = selfLoops == SelfLoops::Refused ? depth_ : depth_ - 1;
    for (u32 i = 0; i < compared; i++) {
      if (levels_[i].arcs.state() == arc.state()) return false;
    }
    if (depth_ < used_ && levels_[depth_].arcs.state() == arc.state()) {
      depth_++;
    } else {
      open(request, arc.state(), arc.path, arc.cost, arc.kind);
    }
    return true;
  }
  /// Closes the top level. False: it was the last.
  bool ascend() { return --depth_ > 0; }

 private:
  void open(const ExpansionRequest& request, GraphState state, LabelPathNode* path, Cost cost, u8 kind) {
    WalkLevel& level = levels_[depth_];
    level.arcs.open(request, state, path);
    level.cost = cost;
    level.kind = kind;
    level.endSeen = false;
    used_ = ++depth_;
  }

  u32 depth_ = 0;
  u32 used_ = 0;  ///< levels that belong to this path, with those that were closed last
  WalkLevel levels_[Depth];
};

}  // namespace tavorine
