/*
 * Finds nodes that lie behind the front of the writing and later puts them back among the others
 * by their position. `isDelayed` compares each node with the front left by earlier calls, so nodes
 * must be passed in order. `putAside` collects nodes, and `insertInto` first chooses a place for
 * each, then inserts them from the back.
 */
#include "lattice/delayed_strokes.h"

#include <cmath>

namespace tavorine {
namespace {

/// A node's extent along the direction of writing: right to left, x is mirrored.
struct Extent {
  // A box from 10 to 30 gives -30 to -10 when mirrored, so `begin` is below `end` either way and
  // later code needs no case for the direction.
  f32 begin, end;
  Extent(const Box& box, bool rightToLeft)
      : begin(rightToLeft ? -box.maxX : box.minX), end(rightToLeft ? -box.minX : box.maxX) {}

  /// A little towards the end. The first weight is one step below 0.4.
  f32 centre() const { return 0.39999998f * begin + 0.6f * end; }
};

// For a gap from 10 to 20, x = 15 gives 0 and x = 23 gives 3. Nodes that overlap, say from 20 back
// to 10, leave no gap, and the distance is to the middle, 15.
f32 distanceToGap(f32 x, f32 gapBegin, f32 gapEnd) {
  if (gapBegin >= gapEnd) return std::abs(x - (gapBegin + gapEnd) / 2);
  if (gapBegin < x && x < gapEnd) return 0;
  return std::abs(x - (x < gapBegin ? gapBegin : gapEnd));
}

}  // namespace

bool DelayedStrokes::isDelayed(const LatticeNode& node, const Box& extent) {
  // Compared before the front moves, so a node is not measured against itself. With `maxRun_` 100
  // and `tolerance_` 5, a left-to-right node ending at 90 lies behind, one ending at 96 does not.
  const bool liesBehind = node.flags ? minRun_ + tolerance_ < extent.minX : extent.maxX < maxRun_ - tolerance_;
  minRun_ = std::min(minRun_, node.box.minX);
  maxRun_ = node.flags ? -FLT_MAX : std::max(maxRun_, node.box.maxX);
  // The exchange stands first so that it always runs; behind `liesBehind` it could be skipped and
  // the flag stay set.
  return !std::exchange(isFirst_, false) && liesBehind;
}

bool DelayedStrokes::putAside(Context& ctx, LatticeNode node) {
  node.delayed = true;
  return waiting_.append(ctx, {node, 0});
}

bool DelayedStrokes::insertInto(Context& ctx, Array<LatticeNode>& nodes, u32 first) {
  const u32 end = nodes.count();
  // Needs at least one node from `first` on if any are waiting, as `preferredPlace` reads the
  // first and last of them.
  for (Waiting& waiting : waiting_) waiting.place = first + preferredPlace(waiting.node, nodes.all().subspan(first));

  // From the back, so that the places of the others stay true.
  while (!waiting_.empty()) {
    const u32 next = nextToInsert();
    Waiting waiting = waiting_[next];
    waiting_.remove(next);
    // With place 6, `reach_` 2 and `end` 7 the node goes to 7, and its displacement of -1 leads
    // back to the preferred place.
    const u32 at = std::min(waiting.place + reach_, end);
    waiting.node.displacement = i8(waiting.place - at);
    if (!nodes.insert(ctx, at, waiting.node)) return false;
    // The separators of the former first node stay at the first place.
    if (at == first) std::swap(nodes[at].separators, nodes[at + 1].separators);
  }
  return true;
}

// The nearest of the gaps between nodes of its own direction; the first of equally near ones.
u32 DelayedStrokes::preferredPlace(const LatticeNode& delayed, std::span<const LatticeNode> others) const {
  const auto extentOf = [&](const LatticeNode& node) { return Extent(node.box, delayed.flags != 0); };
  const auto runsAlike = [&](u32 i) { return others[i].flags == delayed.flags; };
  const f32 centre = extentOf(delayed).centre() - bias_;
  const u32 count = u32(others.size());

  // Stays at the end if no gap qualifies.
  u32 best = count;
  f32 bestDistance = FLT_MAX;
  const auto offer = [&](u32 place, f32 distance) {
    if (distance < bestDistance) {
      best = place;
      bestDistance = distance;
    }
  };
  // Before the first node the gap is open: a centre of 40 before a begin of 50 costs 0. The same
  // holds behind the last node.
  if (runsAlike(0)) offer(0, std::max(0.0f, centre - extentOf(others[0]).begin));
  for (u32 i = 1; i < count; i++) {
    if (runsAlike(i - 1) && runsAlike(i)) {
      offer(i, distanceToGap(centre, extentOf(others[i - 1]).end, extentOf(others[i]).begin));
    }
  }
  if (runsAlike(count - 1)) offer(count, std::max(0.0f, extentOf(others.back()).end - centre));
  return best;
}

u32 DelayedStrokes::nextToInsert() const {
  u32 best = 0;
  for (u32 i = 1; i < waiting_.count(); i++) {
    const Waiting &one = waiting_[i], &other = waiting_[best];
    const bool rightToLeft = one.node.flags != 0;
    // Of two nodes for one place the further goes in first; the other is then inserted in front of
    // it, which leaves them in the order of writing.
    const bool liesFurther = Extent(one.node.box, rightToLeft).centre() > Extent(other.node.box, rightToLeft).centre();
    if (one.place > other.place || (one.place == other.place && liesFurther)) best = i;
  }
  return best;
}

}  // namespace tavorine
