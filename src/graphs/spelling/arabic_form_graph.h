// ArabicFormGraph: words are stored in plain letters, and recognizers read a letter's isolated, initial, medial and
// final forms as labels of their own. Each letter becomes the forms that can stand at its place. A small automaton,
// whose state travels in the arcs, knows how the letter before it joins.
#pragma once

#include "graphs/graph_decorator.h"
#include "graphs/label_table.h"
#include "graphs/spelling/fan_out.h"

namespace tavorine {

class ArabicFormGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::ArabicFormGraph;
  using Arguments = void(LinguisticGraph* inner);

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  void unbindRecognizer(Context&);
  bool forEachLabel(Context&, VisitLabel, void* user);
  i32 expandStateArcs(Context&, ExpansionRequest&);
  i32 expandLabelClass(Context&, ClassRequest&);
  void restrictLabels(Context& ctx, const u8* mask) { inner()->restrictLabels(ctx, widening_.widened(mask)); }

  static const Methods table;

 private:
  enum class Kind : u8 { DualJoining, RightJoining, Hamza, Doubling, NotJoining, Transparent };
  struct LabelEntry {
    Kind ofArc;
    Kind ofCandidate;  ///< what a class label is resolved into is judged a little differently
    Label forms[4];
  };

  bool describeLabel(Context&, const HostAlphabet&, Label, LabelEntry&);
  bool visitForms(Context&, Label, VisitLabel, void* user);
  bool visitLamAlefParts(Context&, Label, VisitLabel, void* user);
  template <class Arc, class Writer>
  void addForms(const Arc&, Kind, u32 joining, Writer&);

  const HostAlphabet* alphabet_ = nullptr;
  Label hamzaLabel_ = LabelNone, shaddaLabel_ = LabelNone;
  LabelTable<LabelEntry> labels_;
  MaskWidening widening_;
  SlotRing<ExpansionSlot> slots_;
  ClassSlot classSlot_;
};

}  // namespace tavorine
