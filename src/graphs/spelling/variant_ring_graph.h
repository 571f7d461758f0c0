// StateCacheGraph659: every letter may also be read as the others of its ring, the same letter with other accents or
// none. The low bits of a state's id tell how far round the ring the last letter was.
#pragma once

#include "graphs/resumable.h"
#include "graphs/spelling/split_state_graph.h"

namespace tavorine {

class StateCacheGraph659 final : public SplitStateGraph {
 public:
  static constexpr u32 typeId = TypeId::VariantRingGraph;

  /// Also tells the resource's graph to read letters that the recognizer lacks without their accents.
  bool init(Context&, LinguisticGraph* inner);
  bool init(Context& ctx, const Parameters& block) { return init(ctx, block.inner); }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  void unbindRecognizer(Context&);
  bool forEachLabel(Context&, VisitLabel, void* user);
  i32 expandStateArcs(Context&, ExpansionRequest&);

  static const Methods table;

 private:
  /// A ring may be longer than a buffer, so this stops and goes on in the middle of one.
  struct RingSlot {
    ExpansionProgress progress;
    const GraphArc* arc;  ///< the inner arc whose ring is being given; null between two
    Label member;         ///< the last one given
    u32 ringPosition;
    ArcReader source;
  };

  Next nextArc(Context&, const ExpansionRequest&, RingSlot&, GraphArc& out);

  LabelTable<Label> nextInRing_;
  SlotRing<RingSlot> slots_;
};

}  // namespace tavorine
