/*
 * Joins several graphs by renumbering their states and classes. `bindRecognizer` binds the
 * members, then `layOutRanges` sorts them by size and gives each its offsets. A call for one state
 * then goes down and back: `partOf` picks the member from the group bits of the state word,
 * `PartRange::local` subtracts the offsets, the member answers, and states or classes in its
 * answer are shifted back. The start state differs: `expandStart` walks through the members and
 * keeps its place between calls. `members_` owns the graphs in the order of adding, while
 * `ranges_` points to them in group order.
 */
#include "graphs/graph_union.h"

#include <algorithm>

namespace tavorine {

// ---- members ----

bool GraphUnion::addMember(Context& ctx, Owned<LinguisticGraph>& graph) {
  if (!graph) return ctx.fail(ErrorInvalidArgument);
  const u32 count = members_.count();
  if (count == MostMembers) return ctx.fail(ErrorCapacityExhausted, count);
  // Both arrays get their room before the graph is moved, so a failure leaves it with the caller.
  // The range appended here also provides the capacity that `insertReserved` in `layOutRanges`
  // counts on.
  if (!members_.reserve(ctx, count + 1) || !ranges_.append(ctx, {.member = graph.get()})) return false;
  members_.appendReserved(std::move(graph));
  return true;
}

Owned<LinguisticGraph> GraphUnion::removeMember(Context&, u32 index) {
  if (index >= members_.count()) return {};
  Owned<LinguisticGraph> graph = std::move(members_[index]);
  members_.remove(index);
  // Groups are sorted by size, so `index` does not tell the place in `ranges_`; the pointer finds
  // it.
  ranges_.remove(u32(std::ranges::find(ranges_, graph.get(), &PartRange::member) - ranges_.begin()));
  return graph;
}

// ---- binding ----

bool GraphUnion::bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
  // The place kept in the start arcs means nothing once the groups are laid out anew.
  startProgress_.abandon();
  for (const auto& member : members_) {
    if (!member->bindRecognizer(ctx, recognizer, trie)) return false;
  }
  if (!layOutRanges(ctx)) return false;
  // Comes after the members are bound, since binding can write the shares anew, as
  // `LabelMappedGraph::describeGroup` does.
  limitMinShares(ctx);
  return true;
}

/// Members of equal size keep the order of adding.
bool GraphUnion::layOutRanges(Context& ctx) {
  ranges_.clear();
  for (u32 i = 0; i < members_.count(); i++) {
    LinguisticGraph& member = *members_[i];
    // Until the second loop has run, `stateEnd` and `classEnd` hold the member's own counts, not
    // ends.
    const PartRange range = {&member, 0, member.stateIdLimit(ctx, i), 0, member.classCount(ctx)};
    u32 place = 0;
    while (place < i && ranges_[place].stateEnd >= range.stateEnd) place++;
    ranges_.insertReserved(place, range);
  }

  constexpr u32 MostStates = 0xFFFFFF00;  // the last ids are those of the graphs above
  u32 states = 0;
  u16 classes = 0;
  // Counts become ends here. With 300 states and 5 classes, then 10 states and 2 classes, the
  // state ranges are [0, 300) and [300, 310), the class ranges [0, 5) and [5, 7).
  for (PartRange& range : ranges_) {
    // Comparing with the room that is left, instead of adding first, keeps the sum from wrapping
    // around.
    if (range.stateEnd > MostStates - states) return ctx.fail(ErrorCapacityExhausted, range.stateEnd);
    range.firstState = states;
    range.firstClass = classes;
    states = range.stateEnd += states;
    classes = range.classEnd = u16(range.classEnd + classes);
  }
  return true;
}

/// The members cannot be promised more than the whole beam.
void GraphUnion::limitMinShares(Context& ctx) {
  f32 sum = 0;
  for (const auto& member : members_) sum += member->searchGroup(ctx, 0)->minShare;
  // Shares of 0.75 and 0.5 add up to 1.25 and become 0.6 and 0.4; a sum of at most 1 is left as it
  // is.
  if (sum <= 1) return;
  for (const auto& member : members_) member->searchGroup(ctx, 0)->minShare /= sum;
}

void GraphUnion::unbindRecognizer(Context& ctx) {
  for (const auto& member : members_) member->unbindRecognizer(ctx);
}

// ---- questions to all ----

LabeledResource* GraphUnion::groupResource(Context& ctx, u32 group) {
  // A member counts as one group here, so it is asked for its own group 0.
  return group < ranges_.count() ? ranges_[group].member->groupResource(ctx, 0) : nullptr;
}

SearchGroup* GraphUnion::searchGroup(Context& ctx, u32 group) {
  return group < ranges_.count() ? ranges_[group].member->searchGroup(ctx, 0) : nullptr;
}

// Stops at the first member that returns false. A label that two members share is visited for
// both.
bool GraphUnion::forEachLabel(Context& ctx, VisitLabel visit, void* user) {
  return std::ranges::all_of(members_, [&](const auto& member) { return member->forEachLabel(ctx, visit, user); });
}

bool GraphUnion::isFinalPosition(Context& ctx, i32 position) {
  return std::ranges::any_of(ranges_, [&](PartRange& range) { return range.member->isFinalPosition(ctx, position); });
}

// Ends never fall from one group to the next, so the first end above `cls` closes its range. With
// ends 5 and 7, class 4 is in group 0 and class 5 in group 1; class 7 gives 2, the number of
// groups.
i32 GraphUnion::groupOfClass(Context&, u16 cls) {
  return i32(std::ranges::find_if(ranges_, [&](PartRange& range) { return range.classEnd > cls; }) - ranges_.begin());
}

void GraphUnion::restrictLabels(Context& ctx, const u8* mask) {
  for (const PartRange& range : ranges_) range.member->restrictLabels(ctx, mask);
}

// ---- arcs ----

void GraphUnion::claimArcs(GraphArc* arcs, i32 count, u32 group) const {
  // A negative count, the sign of failure, never enters the loop, so callers may pass on the
  // result of an expansion unchecked.
  for (i32 i = 0; i < count; i++) {
    arcs[i].target += ranges_[group].firstState;
    GroupBits::set(arcs[i].targetWord, group);
  }
}

template <Expansion expand>
i32 GraphUnion::expandInPart(Context& ctx, ExpansionRequest& request) {
  const GraphState state = request.state;
  const PartRange* part = partOf(state);
  if (!part) return 0;
  // The member works on the caller's own request, so the state is put back afterwards, on failure
  // too. At offset 300, state 305 is the member's state 5, and its arc to 6 comes back as one to
  // 306.
  request.state = part->local(state);
  const i32 count = (part->member->*expand)(ctx, request);
  request.state = state;
  claimArcs(request.arcs, count, GroupBits::of(state.stateWord));
  return count;
}

i32 GraphUnion::expandStateArcs(Context& ctx, ExpansionRequest& request) {
  if (request.state.id == StartStateId) return expandStart(ctx, request);
  return expandInPart<&LinguisticGraph::expandStateArcs>(ctx, request);
}

/// The start arcs of one member from its own arc number `skip` on.
i32 GraphUnion::expandStartOfGroup(Context& ctx, ExpansionRequest& request, u32 group, i32 skip) {
  // Swapped in here and back below, so that the caller finds its own `skip` again.
  std::swap(request.skip, skip);
  const i32 count = ranges_[group].member->expandStateArcs(ctx, request);
  request.skip = skip;
  claimArcs(request.arcs, count, group);
  return count;
}

/// Member after member. When another request came between, the arcs of those that are done are counted again.
i32 GraphUnion::expandStart(Context& ctx, ExpansionRequest& request) {
  // Take members with 3 and 2 start arcs and ample capacity. Skip 0 gives 3 arcs and sets
  // `produced` to 3. Skip 3 gets nothing more from group 0, moves `startBase_` to 3 and gives the
  // 2 arcs of group 1. Skip 5 finds both used up and returns 0.
  if (!startProgress_.continues(request)) {
    startGroup_ = 0;
    startBase_ = 0;
  }
  i32& produced = startProgress_.produced;
  while (startGroup_ < ranges_.count()) {
    const i32 count = expandStartOfGroup(ctx, request, startGroup_, request.skip - startBase_);
    if (count < 0) return startProgress_.abandon();
    if (count > 0) {
      produced = request.skip + count;
      return count;
    }
    // Runs only while `produced` lags behind `skip`. Counting from 0 with skip 4, a first member
    // of 3 arcs gives nothing, is counted up to 3, and the next one begins at its own arc 4 - 3 =
    // 1. The recount overwrites the request's arcs, which hold no result at this point.
    for (i32 passed = 1; passed > 0 && produced < request.skip; produced += passed) {
      passed = expandStartOfGroup(ctx, request, startGroup_, produced - startBase_);
      if (passed < 0) return startProgress_.abandon();
    }
    startGroup_++;
    startBase_ = produced;
  }
  return 0;
}

GraphState GraphUnion::nextWordState(Context& ctx, const WordEndRecord& end) {
  const PartRange* part = partOf(end.state);
  if (!part) return NoState;
  WordEndRecord local = end;
  local.state = part->local(end.state);
  GraphState next = part->member->nextWordState(ctx, local);
  GroupBits::set(next.stateWord, GroupBits::of(end.state.stateWord));
  // The start state keeps its id, so the next word may come from any member, although the state
  // word still names the group just left.
  if (next.id != StartStateId && next.id != NoStateId) next.id += part->firstState;
  return next;
}

i32 GraphUnion::expandLabelClass(Context& ctx, ClassRequest& request) {
  const GraphState state = request.state;
  const PartRange* part = partOf(state);
  if (!part) return 0;
  ClassRequest local = request;
  local.state = part->local(state);
  const i32 count = part->member->expandLabelClass(ctx, local);
  for (i32 i = 0; i < count; i++) {
    // The difference is the member's offset, or 0 for the start state, which `local` does not
    // shift.
    request.arcs[i].state.id += state.id - local.state.id;
    GroupBits::set(request.arcs[i].state.stateWord, GroupBits::of(state.stateWord));
  }
  return count;
}

// ---- scores ----

u16 GraphUnion::classOfState(Context& ctx, GraphState state, Label label) {
  const PartRange* part = partOf(state);
  return part ? u16(part->member->classOfState(ctx, part->local(state), label) + part->firstClass) : 0;
}

template <auto Score>
i32 GraphUnion::stateScoreInPart(Context& ctx, GraphState state) {
  const PartRange* part = partOf(state);
  return part ? (part->member->*Score)(ctx, part->local(state)) : 0;
}

// The state alone chooses the member. `cls` must belong to the same group, because that group's
// `firstClass` is subtracted from it.
i32 GraphUnion::classScore(Context& ctx, u16 cls, u32 unused, GraphState state) {
  const PartRange* part = partOf(state);
  return part ? part->member->classScore(ctx, part->local(cls), unused, part->local(state)) : 0;
}

template <auto Score>
i32 GraphUnion::pairScoreInPart(Context& ctx, u16 a, u16 b, GraphState state) {
  const PartRange* part = partOf(state);
  return part ? (part->member->*Score)(ctx, part->local(a), part->local(b), part->local(state)) : 0;
}

// Only `expandStateArcs` merges the members at the start state; word-end and alternate arcs come
// from the one member that the group bits name.
constinit const LinguisticGraph::Methods GraphUnion::table = {
    .object = objectMethods<GraphUnion>(),
    .bindRecognizer = slot<&GraphUnion::bindRecognizer>,
    .unbindRecognizer = slot<&GraphUnion::unbindRecognizer>,
    .groupCount = slot<&GraphUnion::groupCount>,
    .groupResource = slot<&GraphUnion::groupResource>,
    .searchGroup = slot<&GraphUnion::searchGroup>,
    .forEachLabel = slot<&GraphUnion::forEachLabel>,
    .stateIdLimit = slot<&GraphUnion::stateIdLimit>,
    .groupOfState = slot<&GraphUnion::groupOfState>,
    .expandStateArcs = slot<&GraphUnion::expandStateArcs>,
    .expandWordEndArcs = slot<&GraphUnion::expandInPart<&LinguisticGraph::expandWordEndArcs>>,
    .expandAlternateArcs = slot<&GraphUnion::expandInPart<&LinguisticGraph::expandAlternateArcs>>,
    .nextWordState = slot<&GraphUnion::nextWordState>,
    .expandLabelClass = slot<&GraphUnion::expandLabelClass>,
    .isFinalPosition = slot<&GraphUnion::isFinalPosition>,
    .classCount = slot<&GraphUnion::classCount>,
    .groupOfClass = slot<&GraphUnion::groupOfClass>,
    .classOfState = slot<&GraphUnion::classOfState>,
    .stateBaseScore = slot<&GraphUnion::stateScoreInPart<&LinguisticGraph::stateBaseScore>>,
    .stateScore = slot<&GraphUnion::stateScoreInPart<&LinguisticGraph::stateScore>>,
    .classScore = slot<&GraphUnion::classScore>,
    .classPairBaseScore = slot<&GraphUnion::pairScoreInPart<&LinguisticGraph::classPairBaseScore>>,
    .classPairScore = slot<&GraphUnion::pairScoreInPart<&LinguisticGraph::classPairScore>>,
    .stateExtraScore = slot<&GraphUnion::stateScoreInPart<&LinguisticGraph::stateExtraScore>>,
    .restrictLabels = slot<&GraphUnion::restrictLabels>,
};

constinit const GraphUnion::Statics GraphUnion::statics = {
    .addMember = [](Context& ctx, GraphUnion* self, LinguisticGraph* graph) -> i32 {
      Owned<LinguisticGraph> member(ctx, graph);
      const bool added = self->addMember(ctx, member);
      // After a failure `member` still holds the graph; letting go keeps its destructor from
      // releasing what the caller still owns.
      static_cast<void>(member.give());
      return added;
    },
    .removeMember = slot<&GraphUnion::removeMember>,
    .memberAt = slot<&GraphUnion::memberAt>,
};

}  // namespace tavorine
