// GrammarCursorGraph: for a recognizer that reads the gaps between words as labels of their own. It lies directly on
// the grammar graph, shows that graph's separators as arcs with the gap labels, and takes over the step from one word
// to the next: the states between words are its own, and their arcs are listed once, when it is bound.
#pragma once

#include "core/array.h"
#include "graphs/grammar_graph.h"

namespace tavorine {

struct ClassModel;
struct HypothesisLattice;

class GrammarCursorGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::GrammarCursorGraph;

  /// Over a GrammarGraph only.
  bool init(Context&, LinguisticGraph* inner);
  bool init(Context& ctx, const Parameters& block) { return init(ctx, block.inner); }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  i32 expandStateArcs(Context&, ExpansionRequest&);
  i32 expandWordEndArcs(Context&, ExpansionRequest&);
  i32 expandAlternateArcs(Context&, ExpansionRequest&);
  GraphState nextWordState(Context&, const WordEndRecord&);

  static const Methods table;

 private:
  /// The states between words. The first seven follow a word without a separator, by the category of its last label.
  enum List : u32 { LastCategory = 6, AfterLineBreak, AfterSpace, InNewLine, InNewWord, ListCount };
  static constexpr u32 stateIdOf(u32 list) { return ~list; }
  /// ListCount or more for the states of the grammar.
  static constexpr u32 listOf(GraphState state) { return ~state.id; }

  /// What the grammar graph is to do with separators.
  enum class Separators { Listed, Shown, NotCrossed, Soft };
  template <Separators>
  static u32 filterArc(Context&, ArcFilterRecord*, void* self);
  template <Separators>
  i32 expandGrammar(Context&, ExpansionRequest&);

  template <Separators, class Visit>
  bool forEachStartArc(Context&, LabelPathTrie&, LabelPathNode* pathParent, Visit);
  bool listArc(Context&, u32 list, const GraphArc&);
  bool listGap(Context&, u32 list, EndKind, LabelPathNode* path);
  bool listFirstLetter(Context&, const ClassModel&, bool gapIsSpace, const GraphArc&);
  GraphArc asGap(GraphArc, EndKind, EndKind label) const;

  i32 expandList(Context&, const ExpansionRequest&, u32 list);
  bool isSoftBreak(Context&, const ExpansionRequest&) const;
  GrammarGraph& grammar() const { return *static_cast<GrammarGraph*>(inner()); }

  HypothesisLattice* lattice_ = nullptr;
  Label gapLabels_[4] = {LabelNone, LabelNone, LabelNone, LabelNone};  ///< by EndKind
  Array<GraphArc> boundaryLists_[ListCount];
};

}  // namespace tavorine
