// GraphUnion: several graphs side by side as one. Its start state offers the first arcs of all members; every other
// state belongs to one of them. Each member is a search group and has a range of state ids and of word classes.
#pragma once

#include "core/array.h"
#include "core/object/class_kit.h"
#include "graphs/resumable.h"

namespace tavorine {

class GraphUnion final : public LinguisticGraph {
 public:
  static constexpr u32 typeId = TypeId::GraphUnion;
  static constexpr u32 MostMembers = 128;  ///< groups travel in a signed byte

  bool init(Context&) { return true; }

  // Members are counted in the order of adding. After a change the union must be bound again.

  /// Takes the graph over, except on failure.
  bool addMember(Context&, Owned<LinguisticGraph>& graph);
  /// Empty, or null, beyond the last member.
  Owned<LinguisticGraph> removeMember(Context&, u32 index);
  LinguisticGraph* memberAt(Context&, u32 index) { return index < members_.count() ? members_[index].get() : nullptr; }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  void unbindRecognizer(Context&);
  u32 groupCount(Context&) { return ranges_.count(); }
  /// Null beyond the last group.
  LabeledResource* groupResource(Context&, u32 group);
  SearchGroup* searchGroup(Context&, u32 group);
  bool forEachLabel(Context&, VisitLabel, void* user);
  u32 stateIdLimit(Context&, u32) { return ranges_.empty() ? 0 : ranges_.last().stateEnd; }
  i32 groupOfState(Context&, GraphState state) { return state.group(); }
  i32 expandStateArcs(Context&, ExpansionRequest&);
  GraphState nextWordState(Context&, const WordEndRecord&);
  i32 expandLabelClass(Context&, ClassRequest&);
  bool isFinalPosition(Context&, i32 position);
  u16 classCount(Context&) { return ranges_.empty() ? 0 : ranges_.last().classEnd; }
  i32 groupOfClass(Context&, u16 cls);
  u16 classOfState(Context&, GraphState, Label);
  i32 classScore(Context&, u16 cls, u32 unused, GraphState);
  void restrictLabels(Context&, const u8* mask);

  struct Statics {
    i32 (*addMember)(Context&, GraphUnion*, LinguisticGraph*);
    LinguisticGraph* (*removeMember)(Context&, GraphUnion*, u32 index);
    LinguisticGraph* (*memberAt)(Context&, GraphUnion*, u32 index);
  };
  static const Statics statics;
  static const Methods table;

 private:
  struct PartRange {
    LinguisticGraph* member;
    u32 firstState, stateEnd;
    u16 firstClass, classEnd;

    GraphState local(GraphState state) const {
      if (state.id != StartStateId && state.id != NoStateId) state.id -= firstState;
      return state;
    }
    u16 local(u16 cls) const { return u16(cls - firstClass); }
  };

  const PartRange* partOf(GraphState state) const {
    const u32 group = GroupBits::of(state.stateWord);
    return group < ranges_.count() ? &ranges_[group] : nullptr;
  }
  bool layOutRanges(Context&);
  void limitMinShares(Context&);

  template <Expansion>
  i32 expandInPart(Context&, ExpansionRequest&);
  i32 expandStart(Context&, ExpansionRequest&);
  i32 expandStartOfGroup(Context&, ExpansionRequest&, u32 group, i32 skip);
  void claimArcs(GraphArc* arcs, i32 count, u32 group) const;
  template <auto Score>
  i32 stateScoreInPart(Context&, GraphState);
  template <auto Score>
  i32 pairScoreInPart(Context&, u16 a, u16 b, GraphState);

  Array<Owned<LinguisticGraph>> members_;
  Array<PartRange> ranges_;  ///< by group: the largest member first

  /// How far the start state has been given: up to this group, whose arcs begin at `startBase_`.
  ExpansionProgress startProgress_;
  u32 startGroup_ = 0;
  i32 startBase_ = 0;
};

}  // namespace tavorine
