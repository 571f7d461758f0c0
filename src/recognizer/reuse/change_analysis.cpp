/*
 * Compares the lattice of a new run with that of the last one and settles how much of the old
 * reading can be used again. matchWorkspaces comes first: it pairs nodes by their ink and writes
 * the pairs into the nodeMatch of both workspaces. markChangedWords reads these pairs, sorts the
 * words of the last result into changed and unchanged ones, and notes how far the unchanged ones
 * have moved. Both also clear excluded flags in the previous candidates, and so widen what a
 * matched node offers. Each step builds on the results of the one before, so their order matters.
 */
#include "recognizer/reuse/change_analysis.h"

#include <algorithm>
#include <cmath>

namespace tavorine {

namespace {

// ---- nodes ----

/// A node that has grown or shrunk by more than this share, as seen from its line, is read again.
constexpr f32 SizeTolerance = 0.05f;

bool sameInk(std::span<const ResultItem> a, std::span<const ResultItem> b) {
  return std::ranges::equal(a, b, [](auto& x, auto& y) { return x.start == y.start && x.end == y.end; });
}

// Only a key for finding likely partners: the sum wraps at 32 bits and leaves out end.group, so
// different ink can share a hash. pairIfSame compares the ink itself before it pairs anything.
u32 hashOfInk(std::span<const ResultItem> ink) {
  u32 hash = 0;
  for (const auto& [start, end] : ink) {
    for (const u16 number : {start.group, start.input, start.point, end.input, end.point}) hash = hash * 8191 + number;
  }
  return hash;
}

struct NodeMatcher {
  DecoderWorkspace &current, &previous;

  i32 commonPositions() const { return std::min(current.positionCount(), previous.positionCount()); }

  // Writes both directions at once. Later steps change only the side of `current`, so after them
  // the two tables need not mirror each other.
  bool pairIfSame(u32 newNode, u32 oldNode) {
    if (!sameInk(current.inkOf(newNode), previous.inkOf(oldNode))) return false;
    current.nodeMatch[newNode] = oldNode;
    previous.nodeMatch[oldNode] = newNode;
    return true;
  }

  // Most ink stays where it was, so the same position and hypothesis index are tried first. What
  // is paired here no longer counts as free in pairMoved.
  void pairInPlace() {
    for (i32 position = 0; position < commonPositions(); position++) {
      for (const SnapshotHypothesis& each : current.hypothesesAt(position)) {
        const u32 old = previous.nodeOf(position, each.index);
        if (each.node != NoNode && old != NoNode && current.matchOf(each.node) == NoNode) pairIfSame(each.node, old);
      }
    }
  }

  /// Each node that is left takes the first free one with its ink. These are found through a sorted list of hashes.
  bool pairMoved(Context& ctx) {
    const auto isFree = [](const DecoderWorkspace& in, u32 node) {
      return in.nodes[node].refCount > 0 && in.matchOf(node) == NoNode;
    };
    // The hash fills the upper 32 bits and the node number the lower, so one sort groups equal
    // hashes and orders them by node. With hash 5 and node 3 the entry is 5 * 2^32 + 3, and a
    // search for 5 * 2^32 lands on the first node with that hash.
    Array<u64> free;  // hash, then node
    for (u32 node = 0; node < previous.nodes.count(); node++) {
      if (isFree(previous, node) && !free.append(ctx, u64(hashOfInk(previous.inkOf(node))) << 32 | node)) return false;
    }
    std::sort(free.begin(), free.end());
    for (u32 node = 0; node < current.nodes.count(); node++) {
      if (!isFree(current, node)) continue;
      const u64 hash = hashOfInk(current.inkOf(node));
      for (auto* at = std::lower_bound(free.begin(), free.end(), hash << 32); at != free.end() && *at >> 32 == hash;
           at++) {
        // The list is not shortened as nodes are taken, so whether the old node is still free must
        // be asked again here.
        if (isFree(previous, u32(*at)) && pairIfSame(node, u32(*at))) break;
      }
    }
    return true;
  }

  /// The search may take either of two neighbours with the same ink, so both must offer the label that was read.
  void shareWithTwin(u32 node, u32 twin) {
    if (twin == NoNode || !sameInk(current.inkOf(node), current.inkOf(twin))) return;
    // A twin without a partner borrows the node's. Two new nodes then share one old node, whose
    // own entry in previous.nodeMatch still names the first of them.
    if (current.matchOf(twin) == NoNode) {
      current.nodeMatch[twin] = current.matchOf(node);
      return;
    }
    const NodeCandidates &own = previous.candidates[current.matchOf(node)],
                         &other = previous.candidates[current.matchOf(twin)];
    const CandidateItem* read = own.offered(0) ? own.offered(0) : other.offered(0);
    if (!read) return;
    for (CandidateItem* item : {own.find(read->label), other.find(read->label)}) {
      if (item) item->excluded = false;
    }
  }

  void shareWithTwins() {
    for (u32 node = 0; node < current.nodes.count(); node++) {
      if (current.matchOf(node) == NoNode) continue;
      // Looks at three neighbours of the node's first hypothesis: the index before it at the same
      // position, and the same index and the one before at the position before. As matches are
      // filled in during the loop, a twin with a higher number can pass its match on in turn.
      const SnapshotHypothesis& place = current.hypotheses[u32(current.nodes[node].firstHypothesis)];
      for (const i32 position : {place.position - 1, place.position}) {
        if (place.index > 0) shareWithTwin(node, current.nodeOf(position, place.index - 1u));
        if (position != place.position) shareWithTwin(node, current.nodeOf(position, place.index));
      }
    }
  }

  // Runs after the twins so that borrowed matches are measured too. The tolerance is a share of
  // the new size: at a width of 100 now, 96 before is kept and 94 is dropped. Only the side of
  // `current` is cleared, so hasLostInk does not take a resized node for lost ink.
  void dropResized() {
    const auto differs = [](f32 now, f32 before) { return std::fabs(now - before) > SizeTolerance * now; };
    for (u32 node = 0; node < current.nodes.count(); node++) {
      if (current.matchOf(node) == NoNode) continue;
      const NodeBox &now = current.nodes[node].box, &before = previous.nodes[current.matchOf(node)].box;
      if (differs(now.width, before.width) || differs(now.height, before.height)) current.nodeMatch[node] = NoNode;
    }
  }

  // Stops at the first position where the number of hypotheses differs or one of them has another
  // partner. An old hypothesis without a node never counts as unchanged.
  i32 countUnchangedPositions() const {
    const auto matches = [&](const SnapshotHypothesis& now, const SnapshotHypothesis& before) {
      return before.node != NoNode && current.matchOf(now.node) == before.node;
    };
    i32 count = 0;
    while (count < commonPositions() &&
           std::ranges::equal(current.hypothesesAt(count), previous.hypothesesAt(count), matches)) {
      count++;
    }
    return count;
  }
};

// ---- words ----

enum class WordChange : u8 { None, Changed, BeforeChanged, AfterChanged };

/// A node with more hypotheses tells nothing about where its word lies.
constexpr u32 MostPlacesOfANode = 10;

struct WordChecker {
  DecoderWorkspace &current, &previous;
  std::span<WordSpan> words;
  std::span<WordChange> wordChanged;

  /// For each word with positions that is unchanged so far.
  template <class Visit>
  void forEachUnchangedWord(const Visit& visit) {
    for (u32 i = 1; i < words.size(); i++) {
      WordSpan& word = words[i];
      if (wordChanged[i] == WordChange::None && word.start != -1 && word.start <= word.end) visit(word, wordChanged[i]);
    }
  }

  /// New ink counts for the last word before it.
  void markNewInk() {
    // Ink before the first node that was read counts for word 1. A node that names two words does
    // not move the mark, since it cannot tell which of them the new ink belongs to.
    u32 word = 1;
    for (i32 position = 0; position < current.positionCount(); position++) {
      bool hasNewInk = false;
      for (const SnapshotHypothesis& each : current.hypothesesAt(position)) {
        const NodeCandidates* known = current.lookupCandidates(position, each.index);
        hasNewInk |= !known;
        if (known && known->wordRefs[0] != 0 && known->wordRefs[1] == 0) word = u32(known->wordRefs[0]);
      }
      // Decided after all hypotheses of the position have been seen, so a known node at this very
      // position still determines the word.
      if (hasNewInk && word < words.size()) wordChanged[word] = WordChange::Changed;
    }
  }

  // Every hypothesis in the word's range must have a partner, not only those the result went
  // through. The words that pass have valid positions and matched nodes, on which isInOrder and
  // keep rely.
  bool hasLostInk(const WordSpan& word) const {
    return word.start < 0 || word.end >= previous.positionCount() ||
           std::ranges::any_of(previous.hypothesesAt(word.start, word.end),
                               [&](auto& each) { return previous.matchOf(each.node) == NoNode; });
  }

  // Example: a changed word reaches back to position 8 and the margin is 2. A word that ends at 7
  // is opened, as 7 + 2 is not below 8; one that ends at 3 stays closed.
  void propagateChanges(std::span<const i32> reach, i32 margin) {
    const auto reachOf = [&](const WordSpan& word) {
      i32 first = word.end;
      for (i32 at = std::max(word.start, 0); at <= word.end && u32(at) < reach.size(); at++) {
        first = std::min(first, reach[u32(at)]);
      }
      return first;
    };
    const auto endsNear = [&](u32 word, i32 position) {
      return words[word].end != -1 && words[word].end + margin >= position;
    };
    for (u32 word = 1; word < words.size(); word++) {
      if (wordChanged[word] == WordChange::None || words[word].start == -1) continue;
      const i32 first = reachOf(words[word]);
      // The outer loop has already passed the words marked here, so they open no others in their
      // turn.
      for (u32 earlier = 1; earlier < word; earlier++) {
        if (wordChanged[earlier] == WordChange::None && endsNear(earlier, first)) {
          wordChanged[earlier] = WordChange::BeforeChanged;
        }
      }
    }
    for (u32 word = 1; word < words.size(); word++) {
      if (wordChanged[word] != WordChange::None || words[word].start == -1) continue;
      const i32 first = reachOf(words[word]);
      for (u32 earlier = 1; earlier < word; earlier++) {
        // Only words that have changed themselves count here, not those opened because of a
        // neighbour. Otherwise one change could spread through the whole text.
        if (wordChanged[earlier] == WordChange::Changed && endsNear(earlier, first)) {
          wordChanged[word] = WordChange::AfterChanged;
        }
      }
    }
  }

  /// The new node of the first hypothesis at an old position that still offers a label. Null: there is none.
  const SnapshotNode* readNodeAt(i32 position) const {
    for (const SnapshotHypothesis& each : previous.hypothesesAt(position)) {
      const u32 match = previous.matchOf(each.node);
      if (match != NoNode && previous.candidates[each.node].offered(0)) return &current.nodes[match];
    }
    return nullptr;
  }

  i32 firstPositionOf(const SnapshotNode& node) const {
    const SnapshotHypothesis* each = &current.hypotheses[u32(node.firstHypothesis)];
    while (each->nextOfNode != -1) each = &current.hypotheses[u32(each->nextOfNode)];
    return each->position;
  }

  bool isInOrder(const WordSpan& word) const {
    i32 last = -1;
    for (i32 position = word.start; position <= word.end; position++) {
      const SnapshotNode* node = readNodeAt(position);
      if (!node) continue;
      if (node->refCount > MostPlacesOfANode) return false;
      const i32 now = firstPositionOf(*node);
      // A node with a single place must find as many hypotheses there as it had at its old
      // position. Another number means that the cuts around it have changed.
      if (node->refCount == 1) {
        if (previous.hypothesesAt(position).size() != current.hypothesesAt(now).size()) return false;
        last = now;
      } else {
        if (std::min(now, word.end) <= last) return false;
        last = std::min(now, word.end);
      }
    }
    return true;
  }

  // Needs the final state of all words. A node that touches even one open word offers everything
  // again, and a reference beyond the word list counts as open.
  void reopenChangedNodes() {
    const auto isOpen = [&](i32 word) {
      return word != 0 && (u32(word) >= words.size() || wordChanged[u32(word)] != WordChange::None);
    };
    for (const u32 match : current.nodeMatch) {
      if (match == NoNode || std::ranges::none_of(previous.candidates[match].wordRefs, isOpen)) continue;
      for (CandidateItem& item : previous.candidates[match].items) item.excluded = false;
    }
  }

  /// By its first node that has only one place.
  void keep(WordSpan& word) const {
    // A word whose nodes all have several places gives no certain shift, so it stays unkept
    // although nothing in it has changed. Otherwise the shift is new position less old: from 6 to
    // 9 gives 3.
    for (const SnapshotHypothesis& each : previous.hypothesesAt(word.start, word.end)) {
      const SnapshotNode& node = current.nodes[previous.matchOf(each.node)];
      if (node.refCount != 1) continue;
      word.kept = true;
      word.shift = firstPositionOf(node) - each.position;
      return;
    }
  }
};

}  // namespace

bool matchWorkspaces(Context& ctx, DecoderWorkspace& current, DecoderWorkspace& previous) {
  current.matchedWorkspace = &previous;
  if (!current.nodeMatch.assign(ctx, current.nodes.count(), NoNode) ||
      !previous.nodeMatch.assign(ctx, previous.nodes.count(), NoNode)) {
    return false;
  }
  NodeMatcher matcher{current, previous};
  matcher.pairInPlace();
  if (!matcher.pairMoved(ctx)) return false;
  matcher.shareWithTwins();
  matcher.dropResized();
  current.unchangedPositions = matcher.countUnchangedPositions();
  return true;
}

bool markChangedWords(Context& ctx, DecoderWorkspace& current, DecoderWorkspace& previous, std::span<WordSpan> words,
                      const std::span<const i32>* reach, i32 margin) {
  Array<WordChange> wordChanged;
  // Without `reach` every word starts as changed. The checks below then find nothing to visit, and
  // reopenChangedNodes opens the matched nodes of all words.
  if (!wordChanged.assign(ctx, words.size(), reach ? WordChange::None : WordChange::Changed)) return false;
  for (WordSpan& word : words) word.kept = false;

  WordChecker checker{current, previous, words, wordChanged};
  checker.markNewInk();
  checker.forEachUnchangedWord([&](WordSpan& word, WordChange& change) {
    if (checker.hasLostInk(word)) change = WordChange::Changed;
  });
  if (reach) checker.propagateChanges(*reach, margin);
  checker.forEachUnchangedWord([&](WordSpan& word, WordChange& change) {
    if (!checker.isInOrder(word)) change = WordChange::Changed;
  });
  checker.reopenChangedNodes();
  checker.forEachUnchangedWord([&](WordSpan& word, WordChange&) { checker.keep(word); });
  return true;
}

}  // namespace tavorine
