// GrammarGraph: hides the arcs that no ink stands for. A grammar spells spaces, line breaks and silent steps with
// reserved labels; this graph walks through chains of them and gives the letters behind, with the cost of the whole
// chain and with its strongest separator as their end kind. The same walk under other rules finds where a word can end.
//
// The walk is depth first, through at most seven hidden arcs in a row and never round a cycle. Where n kinds of hidden
// arcs may follow each other in any order, there are still up to n to the 7th paths, so a state has a limit.
#pragma once

#include "graphs/graph_decorator.h"
#include "graphs/level_stack.h"

namespace tavorine {

/// An inner arc as a filter sees it. The filter may change its path and its kind.
struct ArcFilterRecord {
  LabelPathTrie* pathTrie;
  LabelPathNode** pathRef;
  Label label;
  u32 positionA, positionB;
  u8* kindRef;
  u8 emit;  ///< a filter of `expandStateArcs` sets it to have the arc given
};

/// Decides in place of the graph's own rules. Not 0: the walk goes on behind the arc.
using ArcFilterFunction = u32 (*)(Context&, ArcFilterRecord*, void* user);

/// The separator that a label is, if any. A word break is none.
constexpr EndKind endKindOfLabel(Label label) {
  if (label >= LabelBreakF0007 && label <= LabelLineBreak) return EndKind::LineBreak;
  return label == LabelSpace ? EndKind::Space : label == LabelNoBreakSpace ? EndKind::NoBreakSpace : EndKind::None;
}

class GrammarGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::GrammarGraph;

  /// What stands between two words when the grammar names nothing; from the next binding on. LabelNone: a space, or a
  /// word break for ideographs.
  void setGrammarLabel(Context&, Label label) { grammarLabel_ = label; }
  // Null brings back the graph's own rules.
  void setStateArcFilter(Context&, ArcFilterFunction function, void* user) { filters_[States] = {function, user}; }
  void setWordEndArcFilter(Context&, ArcFilterFunction function, void* user) { filters_[WordEnds] = {function, user}; }
  void setAlternateArcFilter(Context&, ArcFilterFunction function, void* user) {
    filters_[Alternates] = {function, user};
  }
  /// Whether ink can stand for it.
  bool isRealLabel(Label label) const { return label < labelCount_ || isClassLabel(label); }
  /// Whether its arcs are given as they are, and never walked through.
  bool isShown(Label label) const { return isRealLabel(label) && label != joinerLabel_; }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  i32 expandStateArcs(Context&, ExpansionRequest&);
  /// The hidden arcs, and joiners, that lead to an accepting state.
  i32 expandWordEndArcs(Context&, ExpansionRequest&);
  /// Those that are no separators themselves, and lead to an accepting state or to a separator.
  i32 expandAlternateArcs(Context&, ExpansionRequest&);

  struct Statics {
    using SetFilter = void (*)(Context&, GrammarGraph*, ArcFilterFunction, void* user);
    void (*setGrammarLabel)(Context&, GrammarGraph*, Label);
    SetFilter setStateArcFilter, setWordEndArcFilter, setAlternateArcFilter;
  };
  static const Statics statics;
  static const Methods table;

 private:
  enum Walk { States, WordEnds, Alternates };
  struct ArcFilter {
    ArcFilterFunction function = nullptr;
    void* user = nullptr;
  };
  struct ExpansionSet {
    ExpansionProgress progress;
    LevelStack<8> levels;
    u32 chainCount = 0;  ///< of two hidden arcs or more
    u32 arcCount = 0;    ///< that were met behind such chains

    bool isBehindChain() const { return levels.depth() > 2; }
  };

  template <Walk>
  i32 expand(Context&, ExpansionRequest&, ExpansionSet&);
  template <Walk>
  Next nextArc(Context&, const ExpansionRequest&, ExpansionSet&, GraphArc& out);
  template <Walk>
  bool countChain(Context&, ExpansionSet&);
  template <Walk>
  bool meetArc(Context&, const ExpansionRequest&, WalkLevel&);
  template <Walk>
  bool leaveArc(const WalkLevel&, bool separatorBehind, GraphArc& out) const;
  bool followsHiddenArc(Context&, Walk, const ExpansionRequest&, GraphArc&);
  bool prefixSeparator(Context&, const ExpansionRequest&, GraphArc&);

  Label grammarLabel_ = LabelNone;
  ArcFilter filters_[3];

  CharacterRecognizer* recognizer_ = nullptr;
  u32 labelCount_ = 0;
  Label joinerLabel_ = LabelNone;
  LabelPathNode* separatorNodes_[4] = {};  ///< by EndKind; the first is that of the grammar label
  LabelPathNode* wordBreakNode_ = nullptr;

  SlotRing<ExpansionSet> stateSets_;
  ExpansionSet wordEndSet_, alternateSet_;
};

}  // namespace tavorine
