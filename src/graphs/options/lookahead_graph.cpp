/*
 * Gives, besides the arcs of a state, those that are reached by passing over letters. One
 * depth-first walk, `nextPath`, serves all three expansions: state arcs take the paths themselves,
 * while word ends and alternates open a second reader where each path ends. Every expansion has
 * its own walk and progress, so that they can be interrupted independently. The position count is
 * refreshed by `expandStateArcs` alone, and the other methods rely on it, so that one has to run
 * first.
 */
#include "graphs/options/lookahead_graph.h"

#include "families/recognition_pipeline.h"
#include "graphs/label_path_trie.h"
#include "graphs/label_table.h"

namespace tavorine {

bool LookaheadGraph::init(Context& ctx, LinguisticGraph* inner, u8 depthLimit) {
  // `LevelStack` has room for MostDepth levels, so a larger limit could not be walked.
  depthLimit_ = std::min(depthLimit, MostDepth);
  return GraphDecorator::init(ctx, inner);
}

bool LookaheadGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie)) return false;
  recognizer_ = &recognizer;
  // LabelNone when the alphabet has no such label; the last position then offers nothing.
  endLabel_ = labelOfCodePoint(ctx, *alphabet, EndOfText);
  // Walks that were interrupted hold readers and paths of the former binding and must start anew.
  stateSet_.progress.abandon();
  wordEndSet_.progress.abandon();
  alternateSet_.progress.abandon();
  return true;
}

/// Walks on until all that lies behind the top level's arc is done. That arc has its depth as its tag.
Next LookaheadGraph::nextPath(Context& ctx, const ExpansionRequest& request, LookaheadSet& set, u32 firstDepth,
                              SelfLoops selfLoops) {
  auto& levels = set.levels;
  while (levels.depth() > 0) {
    WalkLevel& level = levels.top();
    const GraphArc* arc = level.arcs.next(ctx, *inner());
    // When a level ends, the arc that led into it is due: `ascend` makes its level the top again,
    // where its copy has waited. So on Next::Arc the caller finds the path in `levels.top()` in
    // either case.
    if (!arc) return level.arcs.failed() ? Next::Failure : levels.ascend() ? Next::Arc : Next::End;
    const u32 depth = firstDepth + levels.depth() - 1;
    level.arc = *arc;
    level.arc.tag = u8(depth);
    // A separator on a letter that is passed over must not get lost: after a space, an arc without
    // a separator still counts as ending with a space.
    level.arc.setEndKind(strongerOf(EndKind(level.kind & EndKindMask), arc->endKind()));
    level.arc.kind |= level.kind & BeginsEnclosure;
    // With a limit of 3 and a walk that starts at depth 0, the path a-b-c gives c with tag 2, then
    // b with tag 1, then a with tag 0. An arc that cannot be followed, because its state is on the
    // path already, is still given itself.
    if (depth + 1 >= depthLimit_ || !levels.descend(request, selfLoops)) return Next::Arc;
  }
  return Next::End;
}

// ---- letters ----

i32 LookaheadGraph::expandEndOfText(Context& ctx, const ExpansionRequest& request) {
  // There is one arc at most, so a request that skips any has had it. Text can end only where a
  // word could start.
  if (!request.state.has(AtWordStart) || request.skip != 0 || request.capacity <= 0 || endLabel_ == LabelNone) return 0;
  LabelPathNode* path = request.pathTrie->cacheCellForLabel(ctx, request.pathParent, endLabel_);
  if (!path) return -1;
  request.arcs[0] = {
      .target = StartStateId, .targetWord = Accepting, .path = path, .label = endLabel_, .tag = u8(request.tag)};
  return 1;
}

i32 LookaheadGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  if (!recognizer_) return -1;
  // Must come before the first `isFinalPosition`, which compares with this count.
  availablePositions_ = recognizer_->getPositionCount(ctx);
  if (request.state.isNone()) return 0;
  if (isFinalPosition(ctx, i32(request.positionA))) return expandEndOfText(ctx, request);
  const u8 passedOver = u8(request.tag);
  // Letters passed over before count against the limit: with a limit of 3 and a tag of 2, only the
  // state's direct arcs are given.
  if (passedOver >= depthLimit_) return 0;

  if (!stateSet_.progress.continues(request)) stateSet_.levels.start(request);
  return deliverArcs(request, stateSet_.progress, [&](GraphArc& out) {
    // Following a loop back to the same state would add nothing here but the same arcs at a higher
    // price, so it is refused.
    const Next next = nextPath(ctx, request, stateSet_, passedOver, SelfLoops::Refused);
    if (next == Next::Arc) out = stateSet_.levels.top().wholePath();
    return next;
  });
}

// ---- word ends ----

/// For each path the alternatives of its end. A path that completes a word is a word end itself.
Next LookaheadGraph::nextBehindPath(Context& ctx, const ExpansionRequest& request, AlternativeSet& set,
                                    Expansion expansion, GraphArc& out) {
  for (;;) {
    if (set.phase == AlternativeSet::Walking) {
      // Starts at 1, since the alternatives behind a path of one arc have already passed over one
      // letter. A loop may be followed once, as a doubled letter needs it.
      const Next next = nextPath(ctx, request, set, 1, SelfLoops::FollowedOnce);
      if (next != Next::Arc) return next;
      // From here until the alternatives run out the walk stands still, so its top level keeps
      // describing the path they belong to.
      set.alternatives.open(request, set.levels.top().arc.state(), set.levels.top().arc.path);
      set.phase = AlternativeSet::BehindPath;
    }
    const GraphArc path = set.levels.top().wholePath();
    if (const GraphArc* alternative = set.alternatives.next(ctx, *inner(), expansion)) {
      out = *alternative;
      // The tag counts the letters of the path, and the cost is the sum of both: a path of 5 and
      // an alternative of 2 give 7.
      out.tag = path.tag;
      addCost(out.cost, path.cost);
      return Next::Arc;
    }
    if (set.alternatives.failed()) return Next::Failure;
    // Set before the path itself is given, so that the next call walks on and does not give it
    // again.
    set.phase = AlternativeSet::Walking;
    if (expansion == &LinguisticGraph::expandWordEndArcs && path.state().has(Accepting)) {
      out = path;
      return Next::Arc;
    }
  }
}

i32 LookaheadGraph::expandAlternatives(Context& ctx, const ExpansionRequest& request, AlternativeSet& set,
                                       Expansion expansion) {
  if (depthLimit_ == 0 || isFinalPosition(ctx, i32(request.positionA))) return 0;
  if (!set.progress.continues(request)) {
    set.levels.start(request);
    set.phase = AlternativeSet::Walking;
  }
  if (set.phase != AlternativeSet::OwnArcs) {
    const auto behindPath = [&](GraphArc& out) { return nextBehindPath(ctx, request, set, expansion, out); };
    // Arcs that were delivered end the call, even if the walk is over. The next one then gets 0
    // here and goes on to the state's own arcs; changing the phase keeps later calls from walking
    // again.
    if (const i32 count = deliverArcs(request, set.progress, behindPath)) return count;
    set.phase = AlternativeSet::OwnArcs;
    set.alternatives.open(request);
  }
  const i32 count = deliverArcs(request, set.progress, [&](GraphArc& out) {
    const GraphArc* arc = set.alternatives.next(ctx, *inner(), expansion);
    if (!arc) return set.alternatives.failed() ? Next::Failure : Next::End;
    out = *arc;
    // Nothing is passed over before the state's own arcs.
    out.tag = 0;
    return Next::Arc;
  });
  // An inner graph that has no such arcs at all says so as if it had failed.
  return count < 0 && !request.pathTrie->outOfMemory ? 0 : count;
}

i32 LookaheadGraph::expandWordEndArcs(Context& ctx, ExpansionRequest& request) {
  return expandAlternatives(ctx, request, wordEndSet_, &LinguisticGraph::expandWordEndArcs);
}

i32 LookaheadGraph::expandAlternateArcs(Context& ctx, ExpansionRequest& request) {
  return expandAlternatives(ctx, request, alternateSet_, &LinguisticGraph::expandAlternateArcs);
}

GraphState LookaheadGraph::nextWordState(Context& ctx, const WordEndRecord& end) {
  // The final position has no ink, so no further word can begin there.
  return isFinalPosition(ctx, end.position) ? NoState : inner()->nextWordState(ctx, end);
}

// These slots replace the ones that `decoratorMethods` has filled in.
constinit const LinguisticGraph::Methods LookaheadGraph::table = [] {
  auto methods = decoratorMethods<LookaheadGraph>();
  methods.bindRecognizer = slot<&LookaheadGraph::bindRecognizer>;
  methods.expandStateArcs = slot<&LookaheadGraph::expandStateArcs>;
  methods.expandWordEndArcs = slot<&LookaheadGraph::expandWordEndArcs>;
  methods.expandAlternateArcs = slot<&LookaheadGraph::expandAlternateArcs>;
  methods.nextWordState = slot<&LookaheadGraph::nextWordState>;
  methods.isFinalPosition = slot<&LookaheadGraph::isFinalPosition>;
  return methods;
}();

// ---- the option ----

bool GraphOption647::wrapGraph(Context& ctx, const GraphStackHolder& holder) {
  constexpr u32 TolerancePerLetter = 50;
  const u8 tolerance = holder.pipeline->tolerance50;
  if (tolerance == 0 || !holder.topGraph) return true;
  // A tolerance of 49 gives depth 1, where no letter is passed over, 50 gives 2 and 120 gives 3.
  // The largest u8, 255, gives 6, which is just MostDepth. The option's own `maxDepth_` can only
  // lower this.
  const u8 depth = u8(tolerance / TolerancePerLetter + 1);
  return wrapIn<LookaheadGraph>(ctx, *holder.topGraph, std::min(depth, maxDepth_)) != nullptr;
}

static constexpr GraphFactoryOption lookaheadFactory = {.wrapGraph = slot<&GraphOption647::wrapGraph>};
constinit const InterfaceEntry GraphOption647::interfaces[] = {
    {Persistable::interfaceId, &persistable<GraphOption647>}, {GraphFactoryOption::interfaceId, &lookaheadFactory}, {}};

}  // namespace tavorine
