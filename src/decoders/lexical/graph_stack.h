// The graphs that the lexical search walks, from the bottom: one for each resource under its own decorators, their
// union, the grammar graph, and what the recognizer's resource calls for on top. The search sees only the top.
#pragma once

#include "core/array.h"
#include "decoders/lexical/arc_memory.h"
#include "families/linguistic_graph.h"
#include "graphs/label_path_trie.h"

namespace tavorine {

struct ClassifierResource;
class GrammarGraph;
class GraphUnion;
class RecognitionPipeline;

class GraphStack {
 public:
  // ---- resources, in the order of adding ----

  /// `classifier` is the recognizer's resource, or null.
  bool add(Context&, LabeledResource&, const ClassifierResource* classifier, const RecognitionPipeline&);
  void remove(Context&, i32 index);
  i32 resourceCount(Context& ctx) { return top_ ? i32(top_->groupCount(ctx)) : 0; }
  LabeledResource* resourceAt(Context&, i32 index);
  /// Search groups have an order of their own.
  LabeledResource* resourceOfGroup(Context&, i32 group);

  // ---- binding ----

  /// Gets ready for a search. States and paths from before mean nothing afterwards.
  bool bind(Context&, CharacterRecognizer&, ClassifierResource&, RecognitionPipeline&, bool wordsArePartedBySpaces);
  /// Also lets go of all paths.
  void unbind(Context&);
  /// Gives back the memory that is kept from search to search.
  void release() { memory_.release(); }
  /// The graphs stay as they are, but must be bound again before the next search.
  void markOutdated() { isCurrent_ = false; }
  bool isCurrent() const { return isCurrent_; }

  // ---- what a search asks ----

  LinguisticGraph& top() { return *top_; }
  LabelPathTrie paths;
  /// As they were at the last binding: a result may be asked for when their resources are gone.
  std::span<const SearchGroup> groups() const { return groups_; }
  const SearchGroup& group(u32 index) const { return groups_[index]; }
  /// The flags of all groups together.
  u32 groupFlags() const { return groupFlags_; }

  /// Calls `visit` for every arc of a state, as `forEachArc` does. It must not expand another state meanwhile.
  template <Expansion expand = &LinguisticGraph::expandStateArcs, class Visit>
  bool forEachArcOf(Context& ctx, GraphState state, u8 skipCount, i32 position, i32 span, Visit&& visit) {
    return forEachArc<expand>(ctx, *top_, requestFor(state, skipCount, position, span), visit);
  }
  /// All those for a segment after the first, and much faster, but there may be arcs among them that the recognizer's
  /// mask rules out. They hold until the next call. False: failed.
  bool findArcs(Context& ctx, GraphState state, u8 skipCount, i32 position, i32 span, std::span<const GraphArc>& arcs) {
    return memory_.find(state, arcs) || learnArcs(ctx, state, skipCount, position, span, arcs);
  }
  /// False: no word has separators or silent steps in it, and so words end only in accepting states.
  bool mayHideArcs() const { return mayHideArcs_; }
  /// The labels that an arc with a class label stands for on one hypothesis. False: failed.
  bool resolveClass(Context&, const GraphArc&, i32 position, u16 hypothesis, std::span<const ClassArc>& found);
  /// Sets the byte of each label that the graphs can give, and clears the others.
  bool markLabels(Context&, std::span<u8> mask);

 private:
  bool makeBottom(Context&);
  void changed(Context&);
  bool findHiddenLabel(Context&);

  ExpansionRequest& requestFor(GraphState state, u8 skipCount, i32 position, i32 span) {
    request_.state = state;
    request_.tag = skipCount;
    request_.positionA = u32(position);
    request_.positionB = u32(span);
    request_.ignoresMask = 0;
    return request_;
  }
  bool learnArcs(Context&, GraphState, u8 skipCount, i32 position, i32 span, std::span<const GraphArc>& arcs);

  Owned<LinguisticGraph> top_;
  GraphUnion* union_ = nullptr;
  GrammarGraph* grammar_ = nullptr;
  bool isCurrent_ = false;
  Array<SearchGroup> groups_;
  u32 groupFlags_ = 0;
  /// Without decorators on top no letters are skipped, and a state has the same arcs wherever it follows ink.
  bool isPlain_ = false;
  bool mayHideArcs_ = true;

  ArcMemory memory_;
  ExpansionRequest request_ = {};
  GraphArc arcs_[ArcBufferSize];
  ClassArc classArcs_[ArcBufferSize];
};

}  // namespace tavorine
