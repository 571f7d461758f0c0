/*
 * Copies a lattice into flat arrays that outlive it, answers what an earlier snapshot knows about
 * the ink of a hypothesis, and marks the candidates that a committed result has read as something
 * else. Capture takes the hypotheses first, because they count the references of each node; ink
 * and box then follow for the nodes that have at least one. A lookup goes from position to node,
 * and through nodeMatch to a node of matchedWorkspace, so both of these must have been set
 * together.
 */
#include "recognizer/reuse/workspace.h"

#include <algorithm>

namespace tavorine {

namespace {

// Turns corners into origin and size, then divides by the line height with y taken from the
// baseline. On a line with baseline 100 and height 50, a box from y 60 to 110 gets y -0.8 and
// height 1. Without line metrics the box keeps the units of the lattice.
NodeBox normalisedBox(Context& ctx, HypothesisLattice& lattice, ProcessedInkView ink, u32 node) {
  u8 noBox = 1;
  Box corners{};
  lattice.nodeBox(ctx, node, &noBox, &corners);
  NodeBox box;
  if (!noBox) box = {corners.minX, corners.minY, corners.maxX - corners.minX, corners.maxY - corners.minY};

  const u32 segment = lattice.nodeGroup(ctx, node);
  const i32 lineIndex = segment < ink.segmentCount(ctx) ? ink.segment(ctx, segment)->lineIndex : -1;
  const LineMetrics* line = lineIndex == -1 ? nullptr : ink.lineMetrics(ctx, u32(lineIndex));
  if (!line) return box;
  const f32 unit = line->height;
  return {box.x / unit, (box.y - line->baseline) / unit, box.width / unit, box.height / unit};
}

}  // namespace

CandidateItem* NodeCandidates::find(Label label) const {
  const auto found = std::ranges::find(items, label, &CandidateItem::label);
  return found == items.end() ? nullptr : &*found;
}

const CandidateItem* NodeCandidates::offered(u32 rank) const {
  for (const CandidateItem& item : items) {
    // The rank counts down only on items that are not excluded, since the left side is tested
    // first. Of A, B (excluded) and C, rank 1 gives C.
    if (!item.excluded && rank-- == 0) return &item;
  }
  return nullptr;
}

// ---- the lattice ----

void DecoderWorkspace::resetWorkspace() {
  positionStarts.clear();
  hypotheses.clear();
  nodes.clear();
  inkItemPool.clear();
  candidates.clear();
  candidatePool.clear();
  // Goes together with matchedWorkspace: with no matches left, matchOf answers NoNode and
  // lookupCandidates does not reach the null pointer.
  nodeMatch.clear();
  matchedWorkspace = nullptr;
  unchangedPositions = -1;
}

bool DecoderWorkspace::captureLattice(Context& ctx, HypothesisLattice& lattice, ProcessedInkView ink) {
  if (!captureHypotheses(ctx, lattice)) return false;
  inkItemPool.clear();
  for (u32 node = 0; node < nodes.count(); node++) {
    // A node without hypotheses keeps an ink count of 0, so inkOf gives an empty span for it.
    if (nodes[node].refCount == 0) continue;
    if (!captureInk(ctx, lattice, node)) return false;
    nodes[node].box = normalisedBox(ctx, lattice, ink, node);
  }
  return true;
}

bool DecoderWorkspace::captureHypotheses(Context& ctx, HypothesisLattice& lattice) {
  const i32 positions = i32(lattice.positionCount(ctx));
  hypotheses.clear();
  if (!positionStarts.assign(ctx, u64(positions) + 1, 0) || !nodes.assign(ctx, lattice.nodeCount(ctx), {}))
    return false;
  for (i32 position = 0; position < positions; position++) {
    const u16 count = lattice.hypothesisCount(ctx, position);
    // Room for the whole position is made here, because appendReserved below counts on it.
    if (!hypotheses.reserve(ctx, u64(hypotheses.count()) + count)) return false;
    for (u16 index = 0; index < count; index++) {
      SnapshotHypothesis made = {position, index, lattice.nodeOf(ctx, position, index), -1};
      if (made.node != NoNode) {
        // Puts the hypothesis at the head of its node's chain. If 4 and then 9 stand on a node,
        // firstHypothesis is 9, 9 leads to 4, and 4 ends with -1.
        made.nextOfNode = std::exchange(nodes[made.node].firstHypothesis, i32(hypotheses.count()));
        nodes[made.node].refCount++;
      }
      hypotheses.appendReserved(made);
    }
    // The end of one position is the start of the next: counts of 2, 0 and 3 give 0, 2, 2, 5.
    positionStarts[u32(position) + 1] = hypotheses.count();
  }
  return true;
}

/// The lattice writes into the pool's spare room. It is asked a second time only when that was too small.
bool DecoderWorkspace::captureInk(Context& ctx, HypothesisLattice& lattice, u32 node) {
  const u32 first = inkItemPool.count();
  CallerItemBuffer room = {nullptr, 1};
  do {
    if (!inkItemPool.reserve(ctx, u64(first) + room.count)) return false;
    // Taken anew on each pass, since reserving may have moved the pool. The count goes in as the
    // room there is and comes back as the number of items.
    room = {inkItemPool.end(), inkItemPool.capacity() - first};
    if (!lattice.nodeEndPoints(ctx, node, &room)) return false;
  } while (room.count > inkItemPool.capacity() - first);
  inkItemPool.resizeForOverwriteReserved(first + room.count);
  nodes[node].firstInkItem = first;
  nodes[node].inkItemCount = room.count;
  return true;
}

u32 DecoderWorkspace::nodeOf(i32 position, u32 hypothesis) const {
  if (position < 0 || position >= positionCount()) return NoNode;
  const std::span<const SnapshotHypothesis> there = hypothesesAt(position);
  return hypothesis < there.size() ? there[hypothesis].node : NoNode;
}

// ---- candidates ----

const NodeCandidates* DecoderWorkspace::lookupCandidates(i32 position, u32 hypothesis) const {
  const u32 match = matchOf(nodeOf(position, hypothesis));
  return match == NoNode ? nullptr : &matchedWorkspace->candidates[match];
}

void DecoderWorkspace::recordCommittedLabel(i32 position, u32 hypothesis, i32 word, bool passedBy, Label label) {
  const u32 node = nodeOf(position, hypothesis);
  if (node == NoNode) return;
  NodeCandidates& known = candidates[node];
  // Keeps up to three different words. The words 3, 5, 3, 7, 8 leave 3, 5 and 8, as the last place
  // is overwritten. A first place of 0 marks a node without words, so a word number must not be 0.
  auto& [first, second, third] = known.wordRefs;
  const bool isFresh = first == 0;
  if (isFresh) {
    first = word;
  } else if (first != word) {
    (second == 0 || second == word ? second : third) = word;
  }

  if (label == separatorLabel) known.extraClosed = false;
  for (CandidateItem& item : known.items) {
    const bool fits =
        label == LabelNone || item.label == label || (label == labelSoftHyphen && item.label == labelHyphen);
    // The first word sets the mark; later ones can only lift it. If the first reads a, then o is
    // excluded; if a second reads o, both are offered. A later word that passes the node by
    // changes nothing.
    item.excluded = (passedBy || !fits) && (isFresh || item.excluded);
  }
}

void DecoderWorkspace::clearExclusions() {
  // The wordRefs stay, so a node that has a word is still not fresh and later words exclude
  // nothing there.
  for (CandidateItem& item : candidatePool) item.excluded = false;
}

}  // namespace tavorine
