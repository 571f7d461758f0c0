// What the lexical decoder walks: one graph per resource, joined and decorated. Labels are those of the recognizer's
// alphabet, reserved labels included.
#pragma once

#include "families/labeled_resource.h"

namespace tavorine {

class LabelPathTrie;
struct LabelPathNode;

/// `stateWord`, from the low byte up: group, flags, two substates.
struct GraphState {
  u32 id;
  u32 stateWord;
  friend bool operator==(const GraphState&, const GraphState&) = default;
};

struct GraphArc {
  u32 target, targetWord;
  LabelPathNode* path;  ///< the label's node under the request's pathParent
  Cost cost;
  Label label;
  u8 tag;   ///< copied from the request
  u8 kind;  ///< bits 0 and 1 EndKind; bit 2: an enclosure begins
  u32 reserved;
};
static_assert(sizeof(void*) != 4 || sizeof(GraphArc) == 24);

struct ExpansionRequest {
  GraphState state;
  LabelPathTrie* pathTrie;
  LabelPathNode* pathParent;
  u32 tag;
  u32 positionA, positionB;  ///< what caches are keyed on
  u32 reservedA;
  GraphArc* arcs;
  i32 skip;  ///< arcs of this state already given
  i32 capacity;
  void* cacheOwner;
  void* cacheEntry;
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

/// One per resource; owned by the graph, its costs written by the decoder.
struct SearchGroup {
  u32 flags;  ///< bits 0 to 5 answers of the resource, 6 to 8 SearchGroupKind
  f32 minShare, maxShare;
  Cost bestScore, worstScore;
  i32 count;
  Cost threshold, floorThreshold, capThreshold;
};

struct LinguisticGraph : Object {
  using VisitLabel = LabeledResource::VisitLabel;

  struct Methods {
    using Self = LinguisticGraph;
    ObjectMethods object;
    i32 (*bindRecognizer)(Context&, Self*, CharacterRecognizer*, LabelPathTrie*);  // 2
    void (*unbindRecognizer)(Context&, Self*);                                     // 3
    u32 (*groupCount)(Context&, Self*);                                            // 4
    LabeledResource* (*groupResource)(Context&, Self*, u32 group);                 // 5
    SearchGroup* (*searchGroup)(Context&, Self*, u32 group);                       // 6
    i32 (*forEachLabel)(Context&, Self*, VisitLabel, void* user);                  // 7
    u32 (*stateIdLimit)(Context&, Self*, u32 member);                              // 8
    i32 (*groupOfState)(Context&, Self*, GraphState);                              // 9
    i32 (*expandStateArcs)(Context&, Self*, ExpansionRequest*);                    // 10
    i32 (*expandWordEndArcs)(Context&, Self*, ExpansionRequest*);                  // 11
    i32 (*expandAlternateArcs)(Context&, Self*, ExpansionRequest*);                // 12
    GraphState (*nextWordState)(Context&, Self*, const WordEndRecord*);            // 13
    i32 (*expandLabelClass)(Context&, Self*, ClassRequest*);                       // 14
    i32 (*isFinalPosition)(Context&, Self*, i32 position);                         // 15
    u32 (*classCount)(Context&, Self*);                                            // 16
    i32 (*groupOfClass)(Context&, Self*, u16);                                     // 17
    u32 (*classOfState)(Context&, Self*, GraphState, Label);                       // 18
    i32 (*stateBaseScore)(Context&, Self*, GraphState);                            // 19
    i32 (*stateScore)(Context&, Self*, GraphState);                                // 20
    i32 (*classScore)(Context&, Self*, u16 cls, u32 ignored, GraphState);          // 21
    i32 (*classPairBaseScore)(Context&, Self*, u16 a, u16 b, GraphState);          // 22
    i32 (*classPairScore)(Context&, Self*, u16 previous, u16 cls, GraphState);     // 23
    i32 (*stateExtraScore)(Context&, Self*, GraphState);                           // 24
    void (*restrictLabels)(Context&, Self*, const u8* mask);                       // 25
  };

  static constexpr u32 familyId = TypeId::LinguisticGraph;

  const Methods& methods() const { return methodsOf(*this); }

  /// N + 3 bytes, not 0 = may be given from now on; changes only together with the position.
  void restrictLabels(Context& ctx, const u8* mask) { methods().restrictLabels(ctx, this, mask); }
};
static_assert(offsetof(LinguisticGraph::Methods, restrictLabels) == 25 * sizeof(void*));

}  // namespace tavorine
