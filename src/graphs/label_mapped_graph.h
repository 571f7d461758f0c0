// LabelMappedGraph: one lexicon, grammar or class sequence as a graph in the labels of a recognizer. Arcs whose symbol
// the recognizer lacks, or may not give just now, are not there.
#pragma once

#include "core/object/class_kit.h"
#include "graphs/resumable.h"
#include "graphs/symbol_translation.h"

namespace tavorine {

/// u8, default 0, from the next binding on. Not 0: a letter that the recognizer lacks counts without its accents.
inline constexpr u32 FoldDiacriticsProperty = 0;

class LabelMappedGraph final : public LinguisticGraph {
 public:
  static constexpr u32 typeId = TypeId::LabelMappedGraph;
  struct Parameters {
    LabeledResource* resource;  ///< outlives the graph
  };

  bool init(Context&, const Parameters&);
  void destroy(Context& ctx) { unbindRecognizer(ctx); }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  void unbindRecognizer(Context&);
  LabeledResource* groupResource(Context&, u32) { return resource_; }
  SearchGroup* searchGroup(Context&, u32) { return &group_; }
  bool forEachLabel(Context&, VisitLabel, void* user);
  u32 stateIdLimit(Context& ctx, u32) { return resource_->stateCount(ctx); }
  i32 expandStateArcs(Context&, ExpansionRequest&);
  GraphState nextWordState(Context&, const WordEndRecord&);
  i32 expandLabelClass(Context&, ClassRequest&);
  void restrictLabels(Context&, const u8* mask);

  // A state that the resource does not have is of class 0 and gains nothing.
  u16 classCount(Context& ctx) { return resource_->classCount(ctx); }
  u16 classOfState(Context&, GraphState, Label);
  i32 classScore(Context&, u16 cls, u32, GraphState);

  bool getFoldDiacritics(Context&, u8* value) { return *value = foldDiacritics_, true; }
  bool setFoldDiacritics(Context&, const u8* value) { return foldDiacritics_ = value ? *value : 0, true; }

  static const Methods table;
  static const PropertyRecord properties[];

 private:
  /// An arc of the resource that may be given.
  struct MappedArc {
    u32 target;
    Cost cost;
    Label label;
    u16 flags;
  };
  /// The state that a request expanded last, as the resource has it and as it may be given at one position.
  struct ExpansionCacheEntry {
    u32 state = NoStateId;
    u32 arcCount = 0;
    Array<u32> targets;
    Array<Label> resourceLabels;
    Array<Cost> costs;
    bool isMapped = false, ignoresMask = false;
    u32 positionA = 0, positionB = 0;
    Array<MappedArc> mapped;
  };
  static constexpr u32 NoArc = 0xFFFFFFFF;

  bool createScoreTables(Context&, ClassifierKind);
  bool sizeCache(Context&);
  bool createRootNodes(Context&, LabelPathTrie&);
  void describeGroup(Context&);
  bool findJoinerArc(Context&, Label joiner);

  bool fetchState(Context&, ExpansionCacheEntry&, u32 state);
  void mapArcs(Context&, ExpansionCacheEntry&);
  u32 targetOf(const ExpansionCacheEntry& entry, u32 arc) const {
    return consecutiveTargets_ ? entry.targets[0] + arc : entry.targets[arc];
  }
  template <auto Score>
  i32 scoreOfState(Context&, GraphState);
  template <auto Score>
  i32 scoreOfPair(Context&, u16 a, u16 b, GraphState);

  LabeledResource* resource_ = nullptr;
  u8 foldDiacritics_ = 0;
  SearchGroup group_ = {};

  // While bound.
  CharacterRecognizer* recognizer_ = nullptr;
  CostTable* scoreTables_ = nullptr;
  u32 stateCount_ = 0;
  u32 alphabetSize_ = 0;
  Array<Label> baseLabelMap_, labelMap_;  ///< by the resource's label; the second without what is masked
  LabelClassMembers classMembers_;
  u16 classCursor_ = 0;  ///< the rank of the next candidate to look at

  /// A start arc with a zero-width joiner leads to what may follow a joiner, such as Korean endings. Words do not start
  /// with it.
  u32 joinerArcIndex_ = NoArc;
  GraphState joinerRestartState_ = {NoStateId, 0};

  u8 consecutiveTargets_ = 0;
  SlotRing<ExpansionCacheEntry> cache_;
};

}  // namespace tavorine
