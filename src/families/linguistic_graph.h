// What the lexical decoder walks: one graph per resource, joined and decorated. Labels are those of the recognizer's
// alphabet, reserved labels included.
#pragma once

#include "families/labeled_resource.h"

namespace tavorine {

class LabelPathTrie;
struct LabelPathNode;

/// Some bits of a state word, read and written as a number.
template <u32 Shift, u32 Width>
struct StateBits {
  static constexpr u32 mask = ((1u << Width) - 1) << Shift;
  static constexpr u32 of(u32 word) { return (word & mask) >> Shift; }
  static constexpr void set(u32& word, u32 value) { word = (word & ~mask) | (value << Shift & mask); }
};

// A state word, from the low byte up: the search group, flags, and two bytes in which decorators keep states of their
// own.
using GroupBits = StateBits<0, 8>;
enum StateFlag : u32 {
  WordInitial = 0x0100,    ///< reached by the first arc of a word
  Accepting = 0x0200,      ///< a word may end here
  JoinerRestart = 0x0400,  ///< the next word goes on after a zero-width joiner
  AtWordStart = 0x0800,
  AfterJoiner = 0x1000,
  LabelAccepted = 0x8000,  ///< the decoder's: ink without a label may follow
};
using SeparatorKindBits = StateBits<13, 2>;  ///< the EndKind through which the state was reached
using TransliterationBits = StateBits<19, 4>;
using CasePatternBits = StateBits<24, 5>;
using JoiningBits = StateBits<29, 3>;

inline constexpr u32 StartStateId = 0, NoStateId = 0xFFFFFFFF;

struct GraphState {
  u32 id;
  u32 stateWord;
  friend bool operator==(const GraphState&, const GraphState&) = default;

  constexpr bool has(StateFlag flag) const { return (stateWord & flag) != 0; }
  constexpr i32 group() const { return i8(GroupBits::of(stateWord)); }
  constexpr EndKind separatorKind() const { return EndKind(SeparatorKindBits::of(stateWord)); }
  /// "No state" has no arcs in any graph, whatever was written into its word. It shares its id with one state between
  /// words, whose word says nothing but that.
  constexpr bool isNone() const {
    return id == NoStateId && (stateWord & ~(SeparatorKindBits::mask | LabelAccepted)) != AtWordStart;
  }
};
inline constexpr GraphState NoState = {NoStateId, 0xFFFFFFFF};

/// Bits of an arc's kind.
inline constexpr u8 EndKindMask = 0x3, BeginsEnclosure = 0x4;

struct GraphArc {
  u32 target, targetWord;
  LabelPathNode* path;  ///< the label's node under the request's pathParent
  Cost cost;
  Label label;
  u8 tag;   ///< copied from the request
  u8 kind;  ///< the EndKind of the separators that it crosses, and BeginsEnclosure
  u32 reserved;

  constexpr GraphState state() const { return {target, targetWord}; }
  constexpr EndKind endKind() const { return EndKind(kind & EndKindMask); }
  constexpr void setEndKind(EndKind end) { kind = u8((kind & ~EndKindMask) | u8(end)); }
};
static_assert(sizeof(void*) != 4 || sizeof(GraphArc) == 24);

/// What the arc buffers of decoders and graphs hold.
inline constexpr i32 ArcBufferSize = 128;

/// Asks for the arcs of a state, a buffer at a time: see `forEachArc`.
struct ExpansionRequest {
  GraphState state;
  LabelPathTrie* pathTrie;
  LabelPathNode* pathParent;
  u32 tag;
  u32 positionA, positionB;  ///< what caches are keyed on
  u32 ignoresMask;           ///< not 0: also the arcs that `restrictLabels` has ruled out
  GraphArc* arcs;
  i32 skip;  ///< arcs of this state already given
  i32 capacity;
  /// The graphs' own: which of them served this last, and at which of its places. A number and no pointer, so that
  /// nothing is harmed when that graph is gone.
  const void* cacheOwner;
  u32 cacheEntry;
  u32 reservedB;
};
static_assert(sizeof(void*) != 4 || sizeof(ExpansionRequest) == 56);

struct ClassArc {
  GraphState state;
  LabelPathNode* path;
  Label label;
  u16 extra;
};

struct ClassRequest {
  GraphState state;
  Label classLabel;
  LabelPathTrie* pathTrie;
  LabelPathNode* pathParent;
  i32 position;
  u16 segment;  ///< the hypothesis there
  ClassArc* arcs;
  i32 skip;
  i32 capacity;
};
static_assert(sizeof(void*) != 4 || sizeof(ClassRequest) == 40);

struct WordEndRecord {
  GraphState state;
  i32 position;
  u32 wordClass;
  u8 endKind;
  u8 unused[3];
  u32 reserved;
};
static_assert(sizeof(WordEndRecord) == 24);

/// What a search group's resource is and has.
enum SearchGroupFlag : u32 {
  GroupIsAutomaton = 0x01,
  GroupLowersCosts = 0x02,  ///< its cost table can lower a path's cost
  GroupHasWordLevels = 0x04,
  GroupHasWordClasses = 0x08,
  GroupHasClassTrigrams = 0x10,
  GroupStartsAnywhere = 0x20,  ///< its words may start at every position, and need more room in the beam
};
inline constexpr u32 GroupKindShift = 6;

/// One per resource; owned by the graph, its costs written by the decoder.
struct SearchGroup {
  u32 flags;  ///< SearchGroupFlag, and above them the kind
  f32 minShare, maxShare;
  Cost bestScore, worstScore;
  i32 count;
  Cost threshold, floorThreshold, capThreshold;

  constexpr SearchGroupKind kind() const { return SearchGroupKind(flags >> GroupKindShift & 7); }
};

struct LinguisticGraph : Object {
  using VisitLabel = LabeledResource::VisitLabel;

  struct Methods {
    using Self = LinguisticGraph;
    ObjectMethods object;
    i32 (*bindRecognizer)(Context&, Self*, CharacterRecognizer&, LabelPathTrie&);  // 2
    void (*unbindRecognizer)(Context&, Self*);                                     // 3
    u32 (*groupCount)(Context&, Self*);                                            // 4
    LabeledResource* (*groupResource)(Context&, Self*, u32 group);                 // 5
    SearchGroup* (*searchGroup)(Context&, Self*, u32 group);                       // 6
    i32 (*forEachLabel)(Context&, Self*, VisitLabel, void* user);                  // 7
    u32 (*stateIdLimit)(Context&, Self*, u32 member);                              // 8
    i32 (*groupOfState)(Context&, Self*, GraphState);                              // 9
    i32 (*expandStateArcs)(Context&, Self*, ExpansionRequest&);                    // 10
    i32 (*expandWordEndArcs)(Context&, Self*, ExpansionRequest&);                  // 11
    i32 (*expandAlternateArcs)(Context&, Self*, ExpansionRequest&);                // 12
    GraphState (*nextWordState)(Context&, Self*, const WordEndRecord&);            // 13
    i32 (*expandLabelClass)(Context&, Self*, ClassRequest&);                       // 14
    i32 (*isFinalPosition)(Context&, Self*, i32 position);                         // 15
    u32 (*classCount)(Context&, Self*);                                            // 16
    i32 (*groupOfClass)(Context&, Self*, u16);                                     // 17
    u32 (*classOfState)(Context&, Self*, GraphState, Label);                       // 18
    i32 (*stateBaseScore)(Context&, Self*, GraphState);                            // 19
    i32 (*stateScore)(Context&, Self*, GraphState);                                // 20
    i32 (*classScore)(Context&, Self*, u16 cls, u32 unused, GraphState);           // 21
    i32 (*classPairBaseScore)(Context&, Self*, u16 a, u16 b, GraphState);          // 22
    i32 (*classPairScore)(Context&, Self*, u16 previous, u16 cls, GraphState);     // 23
    i32 (*stateExtraScore)(Context&, Self*, GraphState);                           // 24
    void (*restrictLabels)(Context&, Self*, const u8* mask);                       // 25
  };

  static constexpr u32 familyId = TypeId::LinguisticGraph;

  const Methods& methods() const { return methodsOf(*this); }

  /// Comes before anything else, and replaces an earlier binding. The trie is the one of all later requests.
  bool bindRecognizer(Context& ctx, CharacterRecognizer& recognizer, LabelPathTrie& trie) {
    return methods().bindRecognizer(ctx, this, recognizer, trie) != 0;
  }
  void unbindRecognizer(Context& ctx) { methods().unbindRecognizer(ctx, this); }

  // One search group for each resource; they are not numbered in the order of adding.
  u32 groupCount(Context& ctx) { return methods().groupCount(ctx, this); }
  LabeledResource* groupResource(Context& ctx, u32 group) { return methods().groupResource(ctx, this, group); }
  SearchGroup* searchGroup(Context& ctx, u32 group) { return methods().searchGroup(ctx, this, group); }
  /// Every label that the graph can give, some more than once, and LabelNone among them. Stops at a 0 from `visit`.
  bool forEachLabel(Context& ctx, VisitLabel visit, void* user) {
    return methods().forEachLabel(ctx, this, visit, user) != 0;
  }
  u32 stateIdLimit(Context& ctx, u32 member = 0) { return methods().stateIdLimit(ctx, this, member); }
  i32 groupOfState(Context& ctx, GraphState state) { return methods().groupOfState(ctx, this, state); }

  // The number of arcs written; 0: no more; -1: failure, or a graph that has no such arcs at all.
  i32 expandStateArcs(Context& ctx, ExpansionRequest& request) { return methods().expandStateArcs(ctx, this, request); }
  /// The ways in which a word can end from here without more ink.
  i32 expandWordEndArcs(Context& ctx, ExpansionRequest& request) {
    return methods().expandWordEndArcs(ctx, this, request);
  }
  i32 expandAlternateArcs(Context& ctx, ExpansionRequest& request) {
    return methods().expandAlternateArcs(ctx, this, request);
  }
  /// Where the next word begins.
  GraphState nextWordState(Context& ctx, const WordEndRecord& end) { return methods().nextWordState(ctx, this, end); }
  /// The recognizer's candidates that belong to a class label; counted like arcs.
  i32 expandLabelClass(Context& ctx, ClassRequest& request) { return methods().expandLabelClass(ctx, this, request); }
  bool isFinalPosition(Context& ctx, i32 position) { return methods().isFinalPosition(ctx, this, position) != 0; }

  // Classes of words, and what the word that ends at a state gains: the decoder subtracts the scores.
  u16 classCount(Context& ctx) { return u16(methods().classCount(ctx, this)); }
  i32 groupOfClass(Context& ctx, u16 cls) { return methods().groupOfClass(ctx, this, cls); }
  u16 classOfState(Context& ctx, GraphState state, Label label) {
    return u16(methods().classOfState(ctx, this, state, label));
  }
  i32 stateBaseScore(Context& ctx, GraphState state) { return methods().stateBaseScore(ctx, this, state); }
  i32 stateScore(Context& ctx, GraphState state) { return methods().stateScore(ctx, this, state); }
  i32 classScore(Context& ctx, u16 cls, u32 unused, GraphState state) {
    return methods().classScore(ctx, this, cls, unused, state);
  }
  i32 classPairBaseScore(Context& ctx, u16 a, u16 b, GraphState state) {
    return methods().classPairBaseScore(ctx, this, a, b, state);
  }
  i32 classPairScore(Context& ctx, u16 previous, u16 cls, GraphState state) {
    return methods().classPairScore(ctx, this, previous, cls, state);
  }
  i32 stateExtraScore(Context& ctx, GraphState state) { return methods().stateExtraScore(ctx, this, state); }

  /// N + 3 bytes, not 0 = may be given from now on; changes only together with the position.
  void restrictLabels(Context& ctx, const u8* mask) { methods().restrictLabels(ctx, this, mask); }
};
static_assert(offsetof(LinguisticGraph::Methods, restrictLabels) == 25 * sizeof(void*));

/// One of the three expansions of a state.
using Expansion = i32 (LinguisticGraph::*)(Context&, ExpansionRequest&);

/// Calls `visit(const GraphArc&)` for every arc of the request's state, until it gives false. False: that, or the
/// expansion failed.
template <Expansion expand = &LinguisticGraph::expandStateArcs, class Visit>
bool forEachArc(Context& ctx, LinguisticGraph& graph, ExpansionRequest& request, Visit&& visit) {
  for (request.skip = 0;;) {
    const i32 count = (graph.*expand)(ctx, request);
    if (count <= 0) return count == 0;
    for (i32 i = 0; i < count; i++) {
      if (!visit(request.arcs[i])) return false;
    }
    request.skip += count;
  }
}

}  // namespace tavorine
