/*
 * Gives the arcs of one resource in the labels of a recognizer. `bindRecognizer` prepares the cost
 * table, cache buffers, label maps and joiner arc, each step resting on earlier ones. An expansion
 * then has two stages: `fetchState` reads a state's arcs into a cache entry, and `mapArcs`
 * translates and filters them for one position, so that a continued request can be served from the
 * entry. While unbound, `stateCount_` is 0 and `recognizer_` null, which turns expansions and
 * scores away before they use the tables. The resource is borrowed, but its cost table is given
 * back in `unbindRecognizer`.
 */
#include "graphs/label_mapped_graph.h"

#include <algorithm>

#include "families/decorator.h"
#include "families/resource_name.h"
#include "graphs/label_path_trie.h"
#include "graphs/label_table.h"

namespace tavorine {

namespace {

/// A resource that is seen through another alphabet gives reserved labels itself.
Label translated(const Array<Label>& map, Label label) {
  // With a map of 100 entries, label 40 gives `map[40]`, while label 100 gives `LabelNone` unless
  // it is a reserved one.
  if (label < map.count()) return map[label];
  return label >= FirstReservedLabel && label <= LabelSilent ? label : LabelNone;
}

}  // namespace

bool LabelMappedGraph::init(Context& ctx, const Parameters& block) {
  resource_ = block.resource;
  return resource_ ? true : ctx.fail(ErrorInvalidArgument);
}

// ---- binding ----

bool LabelMappedGraph::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  // Gives back the cost table of an earlier binding, which would be lost when the new one is
  // stored.
  unbindRecognizer(ctx);
  const HostAlphabet* alphabet = alphabetOf(ctx, recognizer);
  if (!alphabet) return false;
  const HostAlphabet* symbols = resource_->resourceAlphabet(ctx);
  const u32 stateCount = resource_->stateCount(ctx);
  if (!symbols || stateCount == 0) return ctx.fail(ErrorNotReady, resource_);

  // The order matters: `findJoinerArc` expands the start state and needs the cost table, the sized
  // buffers and the base map, and `labelMap_` starts as a copy of that map, with nothing masked.
  // Whichever step fails, unbinding frees what the others made.
  if (!createScoreTables(ctx, recognizer.getClassifierResource(ctx)->getResourceKind(ctx)) || !sizeCache(ctx) ||
      !translateSymbols(ctx, *symbols, *alphabet, foldDiacritics_ != 0, baseLabelMap_) ||
      !labelMap_.assign(ctx, baseLabelMap_) || !createRootNodes(ctx, trie) ||
      !findJoinerArc(ctx, labelOfCodePoint(ctx, *alphabet, ZeroWidthJoiner))) {
    unbindRecognizer(ctx);
    return false;
  }
  classMembers_.lookUp(ctx, *alphabet);
  describeGroup(ctx);
  alphabetSize_ = alphabet->labelCount(ctx);
  // Set only now that nothing can fail any more: a nonzero count opens the expansions and scores
  // to callers.
  stateCount_ = stateCount;
  recognizer_ = &recognizer;
  return true;
}

void LabelMappedGraph::unbindRecognizer(Context& ctx) {
  recognizer_ = nullptr;
  stateCount_ = 0;
  baseLabelMap_.release();
  labelMap_.release();
  // Forgets the cached states along with their buffers, so nothing fetched with the old cost table
  // can be served after the next binding.
  for (ExpansionCacheEntry& entry : cache_) entry = {};
  if (scoreTables_) resource_->freeCostTable(ctx, std::exchange(scoreTables_, nullptr));
}

/// No table is an answer only for a plain list of words; anything else would lose its weights unnoticed.
bool LabelMappedGraph::createScoreTables(Context& ctx, ClassifierKind kind) {
  scoreTables_ = resource_->createCostTable(ctx, kind);
  // When null is accepted, later calls hand the resource a null table.
  return scoreTables_ || !(resource_->isAutomaton(ctx) || resource_->hasWordAttributeA(ctx) ||
                           resource_->hasWordAttributeB(ctx) || resource_->hasClassTrigrams(ctx));
}

bool LabelMappedGraph::sizeCache(Context& ctx) {
  // The resource also reports here whether the targets of a state are consecutive. Then one target
  // is enough: with 40 arcs at most, an entry holds 40 labels but 1 target, and arc 7 leads to
  // `targets[0] + 7`. At least one slot is kept even if no state has successors.
  const u32 mostArcs = u32(std::max(resource_->maxSuccessorCount(ctx, &consecutiveTargets_), 1));
  const u32 mostTargets = consecutiveTargets_ ? 1 : mostArcs;
  return std::ranges::all_of(cache_, [&](ExpansionCacheEntry& entry) {
    return entry.targets.resize(ctx, mostTargets) && entry.costs.resize(ctx, mostTargets) &&
           entry.resourceLabels.resize(ctx, mostArcs) && entry.mapped.reserve(ctx, mostArcs);
  });
}

// Asks the trie for a cell without a parent for each label that an arc can carry, as the first
// label of a path needs one. The silent label is left out because `expandStateArcs` gives it no
// path there.
bool LabelMappedGraph::createRootNodes(Context& ctx, LabelPathTrie& trie) {
  return std::ranges::all_of(baseLabelMap_, [&](Label label) {
    return label == LabelNone || label == LabelSilent || trie.cacheCellForLabel(ctx, nullptr, label);
  });
}

void LabelMappedGraph::describeGroup(Context& ctx) {
  constexpr f32 WholeBeam = 65536;
  const SearchGroupKind kind =
      ctx.isInstanceOf(resource_, TypeId::Lexicon) ? SearchGroupKind::Lexicon : groupKindOfName(nameOf(*resource_));
  // Plain assignment drops the flags of the previous binding before the others are added.
  group_.flags = u32(kind) << GroupKindShift;
  if (resource_->isAutomaton(ctx)) group_.flags |= GroupIsAutomaton;
  if (resource_->costTableFlag(ctx, scoreTables_)) group_.flags |= GroupLowersCosts;
  if (resource_->hasWordAttributeA(ctx)) group_.flags |= GroupHasWordLevels;
  if (resource_->hasWordAttributeB(ctx)) group_.flags |= GroupHasWordClasses;
  if (resource_->hasClassTrigrams(ctx)) group_.flags |= GroupHasClassTrigrams;
  if (resource_->optionByte(ctx) & 1) group_.flags |= GroupStartsAnywhere;
  // A scale of 16384 is a quarter of the beam, 65536 the whole. Written afresh at each binding, so
  // the scaling by `GraphUnion::limitMinShares` does not add up over several bindings.
  group_.minShare = f32(resource_->unitScaleA(ctx)) / WholeBeam;
  group_.maxShare = f32(resource_->unitScaleB(ctx)) / WholeBeam;
}

bool LabelMappedGraph::findJoinerArc(Context& ctx, Label joiner) {
  // Any slot would do, as no search uses the cache yet. The entry stays unmapped, so the first
  // request for it runs `mapArcs` with the joiner index already known.
  ExpansionCacheEntry& start = *cache_.begin();
  if (!fetchState(ctx, start, StartStateId)) return false;
  joinerArcIndex_ = NoArc;
  // Without the test for `LabelNone`, a recognizer that has no joiner would match the first arc
  // whose symbol it lacks, since that translates to `LabelNone` too.
  for (u32 arc = 0; joiner != LabelNone && arc < start.arcCount; arc++) {
    if (translated(baseLabelMap_, start.resourceLabels[arc]) != joiner) continue;
    joinerArcIndex_ = arc;
    joinerRestartState_ = {targetOf(start, arc), WordInitial | JoinerRestart | AtWordStart};
    break;
  }
  return true;
}

// ---- labels ----

bool LabelMappedGraph::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  // Unbound, the labels are the resource's own. Bound, they are the recognizer's, with `LabelNone`
  // for a symbol it lacks; the base map is used, so masked labels are visited as well.
  if (!recognizer_) return resource_->forEachLabel(ctx, visit, user);
  struct Translating {
    const Array<Label>& map;
    VisitLabel visit;
    void* user;
  } translating = {baseLabelMap_, visit, user};
  const VisitLabel visitTranslated = [](Context& context, Label label, void* data) {
    const Translating& outer = *static_cast<Translating*>(data);
    return outer.visit(context, translated(outer.map, label), outer.user);
  };
  return resource_->forEachLabel(ctx, visitTranslated, &translating);
}

void LabelMappedGraph::restrictLabels(Context&, const u8* mask) {
  // Starts from the base map each time, so a new mask replaces the last one instead of narrowing
  // it. With `mask[5]` 0 and `mask[9]` 1, entries 5 and 9 become `LabelNone` and 9. Labels from
  // `alphabetSize_` on, such as reserved ones, are kept without reading the mask.
  std::ranges::transform(baseLabelMap_, labelMap_.begin(),
                         [&](Label label) { return label < alphabetSize_ && !mask[label] ? LabelNone : label; });
}

i32 LabelMappedGraph::expandLabelClass(Context& ctx, ClassRequest& request) {
  constexpr i32 MostMembers = 3;
  if (!recognizer_) return -1;
  if (!isClassLabel(request.classLabel)) return 0;
  // `skip` counts the arcs given, the cursor the ranks looked at. The cursor lives in the graph,
  // so a continued request must follow its predecessor with no other class expansion in between.
  if (request.skip <= 0) classCursor_ = 0;
  // Three members at most over all calls. If ranks 1, 3, 4 and 5 belong to the class and the
  // capacity is 2, skip 0 gives ranks 1 and 3, skip 2 has a quota of 1 and gives rank 4, and skip
  // 3 gives nothing.
  const i32 quota = std::min(MostMembers - std::max(request.skip, 0), request.capacity);
  i32 written = 0;
  for (; written < quota && classCursor_ < LabelNone; classCursor_++) {
    const Label label = recognizer_->getRankedLabel(ctx, request.position, request.segment, classCursor_);
    if (label == LabelNone) break;
    if (!classMembers_.belongs(ctx, label, request.classLabel)) continue;
    if (LabelPathNode* path = request.pathTrie->cacheCellForLabel(ctx, request.pathParent, label)) {
      request.arcs[written++] = {.state = request.state, .path = path, .label = label};
    } else if (request.pathTrie->outOfMemory) {
      return -1;
    }
  }
  return written;
}

// ---- arcs ----

bool LabelMappedGraph::fetchState(Context& ctx, ExpansionCacheEntry& entry, u32 state) {
  ResourceExpansion expansion = {.state = state,
                                 .targets = entry.targets.data(),
                                 .labels = entry.resourceLabels.data(),
                                 .costTable = scoreTables_,
                                 .costs = entry.costs.data(),
                                 .consecutive = &consecutiveTargets_};
  const i32 count = resource_->expandState(ctx, expansion);
  // A failed fetch leaves no state in the entry, so the next request asks the resource again
  // instead of taking the half-filled buffers for a hit.
  entry.state = count < 0 ? NoStateId : state;
  entry.arcCount = u32(std::max(count, 0));
  entry.isMapped = false;
  return count >= 0;
}

void LabelMappedGraph::mapArcs(Context& ctx, ExpansionCacheEntry& entry) {
  const bool isStart = entry.state == StartStateId;
  const Array<Label>& map = entry.ignoresMask ? baseLabelMap_ : labelMap_;
  entry.mapped.clear();
  for (u32 arc = 0; arc < entry.arcCount; arc++) {
    const Label label = translated(map, entry.resourceLabels[arc]);
    // The joiner is recognized by its index among the resource's arcs, which is why `arc` counts
    // the dropped arcs too.
    if (label == LabelNone || (isStart && arc == joinerArcIndex_)) continue;
    // Resources with consecutive targets have no costs per arc: the buffer has a single slot then,
    // and the cost is 0.
    MappedArc mapped = {targetOf(entry, arc), consecutiveTargets_ ? 0 : entry.costs[arc], label, 0};
    if (isStart) mapped.flags |= WordInitial;
    if (resource_->stateIsFinal(ctx, mapped.target)) mapped.flags |= Accepting;
    // Cannot run out of room, as `sizeCache` reserved space for the largest number of successors.
    entry.mapped.appendReserved(mapped);
  }
  entry.isMapped = true;
}

i32 LabelMappedGraph::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  // Unbound, `stateCount_` is 0, so each id ends here with -1; bound, an unknown state merely has
  // no arcs.
  if (request.state.id >= stateCount_) return recognizer_ ? 0 : -1;
  ExpansionCacheEntry& entry = cache_.slotFor(request);
  if (entry.state != request.state.id && !fetchState(ctx, entry, request.state.id)) return -1;
  // The fetched arcs hold for any position, but their translation only for the one it was made
  // for. A change of position or of `ignoresMask` therefore maps again without asking the
  // resource.
  if (!entry.isMapped || entry.positionA != request.positionA || entry.positionB != request.positionB ||
      entry.ignoresMask != (request.ignoresMask != 0)) {
    entry.ignoresMask = request.ignoresMask != 0;
    entry.positionA = request.positionA;
    entry.positionB = request.positionB;
    mapArcs(ctx, entry);
  }

  i32 written = 0;
  // `skip` counts mapped arcs, not those of the resource. With 5 mapped arcs and a capacity of 2,
  // skips 0, 2, 4 and 5 give 2, 2, 1 and 0 arcs.
  for (u32 i = u32(request.skip); i < entry.mapped.count() && written < request.capacity; i++) {
    const MappedArc& arc = entry.mapped[i];
    LabelPathNode* path = nullptr;
    // A silent arc at the root has no label to record, so its path stays null; below a parent it
    // gets a cell like the others.
    if (request.pathParent || arc.label != LabelSilent) {
      path = request.pathTrie->cacheCellForLabel(ctx, request.pathParent, arc.label);
      if (!path) return -1;
    }
    request.arcs[written++] = {arc.target, arc.flags, path, arc.cost, arc.label, u8(request.tag), 0, 0};
  }
  return written;
}

GraphState LabelMappedGraph::nextWordState(Context&, const WordEndRecord& end) {
  // A state marked `JoinerRestart` goes on behind the joiner arc that `mapArcs` withholds from the
  // start state; other words lead back to the start.
  return end.state.has(JoinerRestart) ? joinerRestartState_ : GraphState{StartStateId, AtWordStart};
}

// ---- scores ----

u16 LabelMappedGraph::classOfState(Context& ctx, GraphState state, Label) {
  return state.id < stateCount_ ? resource_->stateAttributeB(ctx, scoreTables_, state.id) : 0;
}

template <auto Score>
i32 LabelMappedGraph::scoreOfState(Context& ctx, GraphState state) {
  return state.id < stateCount_ ? (resource_->*Score)(ctx, scoreTables_, state.id) : 0;
}

i32 LabelMappedGraph::classScore(Context& ctx, u16 cls, u32, GraphState state) {
  // The narrowing to a byte expects the resource's own class number; `GraphUnion` has already
  // subtracted its offset.
  return state.id < stateCount_ ? resource_->wordCostAfterClass(ctx, scoreTables_, u8(cls), state.id) : 0;
}

template <auto Score>
i32 LabelMappedGraph::scoreOfPair(Context& ctx, u16 a, u16 b, GraphState state) {
  return state.id < stateCount_ ? (resource_->*Score)(ctx, scoreTables_, u8(a), u8(b), state.id) : 0;
}

// Answers as a single group with number 0. Word-end and alternate arcs are refused with -1, not
// reported as an empty expansion.
constinit const LinguisticGraph::Methods LabelMappedGraph::table = {
    .object = objectMethods<LabelMappedGraph>(),
    .bindRecognizer = slot<&LabelMappedGraph::bindRecognizer>,
    .unbindRecognizer = slot<&LabelMappedGraph::unbindRecognizer>,
    .groupCount = always<1>,
    .groupResource = slot<&LabelMappedGraph::groupResource>,
    .searchGroup = slot<&LabelMappedGraph::searchGroup>,
    .forEachLabel = slot<&LabelMappedGraph::forEachLabel>,
    .stateIdLimit = slot<&LabelMappedGraph::stateIdLimit>,
    .groupOfState = always<0>,
    .expandStateArcs = slot<&LabelMappedGraph::expandStateArcs>,
    .expandWordEndArcs = always<-1>,
    .expandAlternateArcs = always<-1>,
    .nextWordState = slot<&LabelMappedGraph::nextWordState>,
    .expandLabelClass = slot<&LabelMappedGraph::expandLabelClass>,
    .isFinalPosition = always<0>,
    .classCount = slot<&LabelMappedGraph::classCount>,
    .groupOfClass = always<0>,
    .classOfState = slot<&LabelMappedGraph::classOfState>,
    .stateBaseScore = slot<&LabelMappedGraph::scoreOfState<&LabeledResource::attributeACost>>,
    .stateScore = slot<&LabelMappedGraph::scoreOfState<&LabeledResource::wordCost>>,
    .classScore = slot<&LabelMappedGraph::classScore>,
    .classPairBaseScore = slot<&LabelMappedGraph::scoreOfPair<&LabeledResource::classPairCost>>,
    .classPairScore = slot<&LabelMappedGraph::scoreOfPair<&LabeledResource::wordCostAfterClasses>>,
    .stateExtraScore = slot<&LabelMappedGraph::scoreOfState<&LabeledResource::finalCost>>,
    .restrictLabels = slot<&LabelMappedGraph::restrictLabels>,
};

// The empty record closes the list.
constinit const PropertyRecord LabelMappedGraph::properties[] = {
    property<&LabelMappedGraph::getFoldDiacritics, &LabelMappedGraph::setFoldDiacritics>(FoldDiacriticsProperty), {}};

}  // namespace tavorine
