#include "graphs/grammar_graph.h"

#include "graphs/label_path_trie.h"
#include "graphs/label_table.h"

namespace tavorine {

bool GrammarGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet || !inner()->bindRecognizer(ctx, recognizer, trie)) return false;
  recognizer_ = &recognizer;
  labelCount_ = alphabet->labelCount(ctx);
  joinerLabel_ = labelOfCodePoint(ctx, *alphabet, ZeroWidthJoiner);
  stateSets_.abandonAll();
  wordEndSet_.progress.abandon();
  alternateSet_.progress.abandon();

  const ClassifierIndex index = recognizer.getClassifierResource(ctx)->classifierIndex(ctx);
  const bool isIdeographic = index == ClassifierIndex::IdeographicMixed || index == ClassifierIndex::IdeographicInk;
  const Label betweenWords = grammarLabel_ != LabelNone ? grammarLabel_ : isIdeographic ? LabelWordBreak : LabelSpace;
  const Label separators[] = {betweenWords, LabelLineBreak, LabelSpace, LabelNoBreakSpace};
  for (u32 kind = 0; kind < std::size(separators); kind++) {
    // A grammar label that the alphabet does not have leaves no mark.
    separatorNodes_[kind] = trie.cacheCellForLabel(ctx, nullptr, separators[kind]);
    if (!separatorNodes_[kind] && trie.outOfMemory) return false;
  }
  wordBreakNode_ = trie.cacheCellForLabel(ctx, nullptr, LabelWordBreak);
  return wordBreakNode_ != nullptr;
}

// ---- the rules ----

/// The graph's own rule for a joiner or an arc with a reserved label. The paths of word ends leave separators and
/// joiners out: the next word brings its own.
bool GrammarGraph::followsHiddenArc(Context& ctx, Walk walk, const ExpansionRequest& request, GraphArc& arc) {
  // No line breaks before the first ink, and none after the last.
  if (walk == States && (arc.label == LabelLineBreak || arc.label == LabelBreakF0007)) {
    if (request.positionA == request.positionB) return false;
  } else if (walk == WordEnds && (arc.label == LabelLineBreak || arc.label == LabelBreakF0006)) {
    if (i32(request.positionA) == recognizer_->getPositionCount(ctx) - 1) return false;
  }
  const EndKind separator = endKindOfLabel(arc.label);
  arc.setEndKind(strongerOf(arc.endKind(), separator));
  if (arc.label == LabelEncloseBegin) arc.kind |= BeginsEnclosure;
  if (walk != States && (separator != EndKind::None || arc.label == joinerLabel_)) arc.path = arc.path->parent;
  return true;
}

/// On coming to the level's arc: sets whether it may be given, and tells whether the walk goes on behind it.
template <GrammarGraph::Walk walk>
bool GrammarGraph::meetArc(Context& ctx, const ExpansionRequest& request, WalkLevel& level) {
  GraphArc& arc = level.arc;
  const bool isJoiner = arc.label == joinerLabel_;
  const bool endsAlternate = walk == Alternates && arc.label >= LabelLineBreak && arc.label <= LabelSpace;
  level.endSeen |= endsAlternate;
  level.offered = false;
  if (walk == States && isJoiner) return false;

  arc.kind = level.kind;
  bool follows, emits;
  if (const ArcFilter& filter = filters_[walk]; filter.function) {
    ArcFilterRecord record = {request.pathTrie, &arc.path, arc.label, request.positionA, request.positionB, &arc.kind};
    follows = filter.function(ctx, &record, filter.user) != 0;
    emits = record.emit != 0;
  } else {
    emits = isShown(arc.label);
    follows = !emits && followsHiddenArc(ctx, walk, request, arc);
  }
  level.offered = walk == States ? emits : follows && !endsAlternate;
  return follows;
}

/// After all that lies behind the level's arc: whether it is given, and as what.
template <GrammarGraph::Walk walk>
bool GrammarGraph::leaveArc(const WalkLevel& level, bool separatorBehind, GraphArc& out) const {
  if (!level.offered || (walk != States && !level.arc.state().has(Accepting) && !separatorBehind)) return false;
  out = level.wholePath();
  if (walk != States) {
    out.targetWord &= ~(Accepting | JoinerRestart);
    out.targetWord |= out.label == joinerLabel_ ? JoinerRestart : Accepting;
  }
  if (walk == WordEnds) {
    out.targetWord = (out.targetWord & ~LabelAccepted) | (level.arcs.state().stateWord & LabelAccepted);
  }
  return true;
}

/// Begins the path of a word's first arc with what parts it from the word before.
bool GrammarGraph::prefixSeparator(Context& ctx, const ExpansionRequest& request, GraphArc& arc) {
  LabelPathNode* base = wordBreakNode_;
  if (request.state.id == StartStateId) {
    const EndKind kind = strongerOf(request.state.separatorKind(), arc.endKind());
    base = separatorNodes_[u8(kind)];
    arc.setEndKind(base && base->label == LabelSpace ? EndKind::Space : kind);
  } else if (request.state.has(JoinerRestart)) {
    return true;
  }
  return request.pathTrie->copyPathUnder(ctx, base, arc.path);
}

// ---- the walk ----

/// Whether the walk may go on behind one more chain of hidden arcs. Chains of one do not count: a state has only so
/// many. Time goes into the arcs behind the chains, but a lexicon with many first characters has as many behind a few
/// chains. So it takes both: when any of five kinds may follow any other, a word of letters meets up to 970 chains and
/// 55,000 arcs and takes seconds; seven optional parts of four words, with `( |%|$)?` between them, have 1,089 chains,
/// but only 14,000 arcs. Where words end, each chain may be an end of its own, so there the chains alone count.
template <GrammarGraph::Walk walk>
bool GrammarGraph::countChain(Context& ctx, ExpansionSet& set) {
  constexpr u32 MostChains = walk == States ? 512 : 8192;  // where loops are followed once, a chain becomes up to 16
  constexpr u32 MostArcs = walk == States ? 32768 : 0;
  if (!set.isBehindChain() || ++set.chainCount <= MostChains || set.arcCount <= MostArcs) return true;
  const GraphState state = set.levels.top().arcs.state();
  return ctx.fail(ErrorSyntaxTooComplex, inner()->groupResource(ctx, u32(state.group())));
}

template <GrammarGraph::Walk walk>
Next GrammarGraph::nextArc(Context& ctx, const ExpansionRequest& request, ExpansionSet& set, GraphArc& out) {
  constexpr SelfLoops selfLoops = walk == States ? SelfLoops::Refused : SelfLoops::FollowedOnce;
  auto& levels = set.levels;
  while (levels.depth() > 0) {
    WalkLevel& level = levels.top();
    if (const GraphArc* arc = level.arcs.next(ctx, *inner())) {
      level.arc = *arc;
      set.arcCount += set.isBehindChain();
      if (meetArc<walk>(ctx, request, level) && levels.descend(request, selfLoops)) {
        if (!countChain<walk>(ctx, set)) return Next::Failure;
        continue;
      }
      if (leaveArc<walk>(level, false, out)) return Next::Arc;
    } else if (level.arcs.failed()) {
      return Next::Failure;
    } else if (levels.ascend() && leaveArc<walk>(levels.top(), level.endSeen, out)) {
      return Next::Arc;
    }
  }
  return Next::End;
}

template <GrammarGraph::Walk walk>
i32 GrammarGraph::expand(Context& ctx, ExpansionRequest& request, ExpansionSet& set) {
  if (!set.progress.continues(request)) {
    set.levels.start(request);
    set.chainCount = set.arcCount = 0;
  }
  return deliverArcs(request, set.progress, [&](GraphArc& out) { return nextArc<walk>(ctx, request, set, out); });
}

i32 GrammarGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  const i32 count = expand<States>(ctx, request, stateSets_.slotFor(request));
  const bool followsWord = request.state.has(AtWordStart) && i32(request.positionA) > i32(request.positionB);
  for (i32 i = 0; followsWord && i < count; i++) {
    if (!prefixSeparator(ctx, request, request.arcs[i])) return -1;
  }
  return count;
}

i32 GrammarGraph::expandWordEndArcs(Context& ctx, ExpansionRequest& request) {
  return expand<WordEnds>(ctx, request, wordEndSet_);
}

i32 GrammarGraph::expandAlternateArcs(Context& ctx, ExpansionRequest& request) {
  return expand<Alternates>(ctx, request, alternateSet_);
}

constinit const LinguisticGraph::Methods GrammarGraph::table = [] {
  auto methods = decoratorMethods<GrammarGraph>();
  methods.bindRecognizer = slot<&GrammarGraph::bindRecognizer>;
  methods.expandStateArcs = slot<&GrammarGraph::expandStateArcs>;
  methods.expandWordEndArcs = slot<&GrammarGraph::expandWordEndArcs>;
  methods.expandAlternateArcs = slot<&GrammarGraph::expandAlternateArcs>;
  methods.isFinalPosition = always<0>;
  return methods;
}();

constinit const GrammarGraph::Statics GrammarGraph::statics = {
    .setGrammarLabel = slot<&GrammarGraph::setGrammarLabel>,
    .setStateArcFilter = slot<&GrammarGraph::setStateArcFilter>,
    .setWordEndArcFilter = slot<&GrammarGraph::setWordEndArcFilter>,
    .setAlternateArcFilter = slot<&GrammarGraph::setAlternateArcFilter>,
};

}  // namespace tavorine
