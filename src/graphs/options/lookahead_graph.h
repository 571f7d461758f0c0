// LookaheadGraph: lets a word lack letters in the ink. A state gives the last arcs of all paths up to a length, each
// with the cost of its path and, as its tag, the number of letters passed over; the recognizer prices those. The last
// position has no ink: all that it offers is the end of the text. GraphOption647 is how a classifier resource asks for
// this graph.
//
// The walk is depth first: what lies behind an arc comes before it.
#pragma once

#include "core/object/stored_form.h"
#include "families/graph_option.h"
#include "graphs/graph_decorator.h"
#include "graphs/level_stack.h"

namespace tavorine {

class LookaheadGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::LookaheadGraph;
  static constexpr u8 MostDepth = 6;
  struct Parameters {
    LinguisticGraph* inner;
    u8 depthLimit;  ///< arcs in a path; more than MostDepth counts as that
  };

  bool init(Context&, LinguisticGraph* inner, u8 depthLimit);
  bool init(Context& ctx, const Parameters& block) { return init(ctx, block.inner, block.depthLimit); }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  /// The request's tag tells how many letters have been passed over already.
  i32 expandStateArcs(Context&, ExpansionRequest&);
  // The inner graph's arcs of that kind: first those behind letters that are passed over, then the state's own.
  i32 expandWordEndArcs(Context&, ExpansionRequest&);
  i32 expandAlternateArcs(Context&, ExpansionRequest&);
  GraphState nextWordState(Context&, const WordEndRecord&);
  /// By the count that the last `expandStateArcs` found.
  bool isFinalPosition(Context&, i32 position) const { return position == availablePositions_ - 1; }

  static const Methods table;

 private:
  struct LookaheadSet {
    ExpansionProgress progress;
    LevelStack<MostDepth> levels;
  };
  struct AlternativeSet : LookaheadSet {
    enum Phase { Walking, BehindPath, OwnArcs } phase;
    ArcReader alternatives;
  };

  Next nextPath(Context&, const ExpansionRequest&, LookaheadSet&, u32 firstDepth, SelfLoops);
  i32 expandEndOfText(Context&, const ExpansionRequest&);
  Next nextBehindPath(Context&, const ExpansionRequest&, AlternativeSet&, Expansion, GraphArc& out);
  i32 expandAlternatives(Context&, const ExpansionRequest&, AlternativeSet&, Expansion);

  u32 depthLimit_ = 0;
  CharacterRecognizer* recognizer_ = nullptr;
  Label endLabel_ = LabelNone;
  i32 availablePositions_ = -1;
  LookaheadSet stateSet_;
  AlternativeSet wordEndSet_, alternateSet_;
};

class GraphOption647 final : public Object {
 public:
  static constexpr u32 typeId = TypeId::LookaheadOption;
  static constexpr u32 formatVersion = 256;
  struct Parameters {
    u8 maxDepth;
  };

  bool init(Context&) { return true; }
  bool init(Context&, const Parameters& block) { return maxDepth_ = block.maxDepth, true; }

  /// The pipeline's tolerance decides the depth; without any there is no lookahead.
  bool wrapGraph(Context&, const GraphStackHolder&);

  template <class Form>
  bool storedForm(Form& form) {
    return form.number(maxDepth_);
  }

  static const InterfaceEntry interfaces[];

 private:
  u8 maxDepth_ = 0;
};

}  // namespace tavorine
