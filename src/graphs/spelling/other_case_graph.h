// StateCacheGraph657: every letter may also be read in its other case, whatever the letters around it are.
#pragma once

#include "graphs/spelling/fan_out.h"
#include "graphs/spelling/split_state_graph.h"

namespace tavorine {

class StateCacheGraph657 final : public SplitStateGraph {
 public:
  static constexpr u32 typeId = TypeId::OtherCaseGraph;

  StateCacheGraph657() { ownBits_ = 3; }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  bool forEachLabel(Context&, VisitLabel, void* user);
  i32 expandStateArcs(Context&, ExpansionRequest&);

  static const Methods table;

 private:
  /// The low bits of a state's id.
  enum : u32 { StartsWord = 1, ModeMask = 3, ByVariant = 4 };

  template <class Visit>
  static bool forEachCase(Context&, const HostAlphabet&, Label, Visit);

  Label hyphenLabel_ = LabelNone;
  LabelTable<Label> otherCase_;
  SlotRing<ExpansionSlot> slots_;
};

}  // namespace tavorine
