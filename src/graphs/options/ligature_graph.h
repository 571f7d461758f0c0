// LigatureGraph: for a recognizer that reads some sequences of two or three letters as one label. Where the inner graph
// spells such a sequence there is one more arc, over all of it and with the sum of its costs. GraphOption669 is the
// list of these sequences that a classifier resource brings.
#pragma once

#include "core/object/stored_form.h"
#include "families/graph_option.h"
#include "graphs/graph_decorator.h"
#include "graphs/label_table.h"
#include "graphs/resumable.h"

namespace tavorine {

struct LigatureRecord {
  Label first, second;
  Label third;  ///< LabelNone in a sequence of two
  Label replacement;
};
static_assert(sizeof(LigatureRecord) == 8);

struct LigatureList {
  LigatureRecord* records;
  u32 count, capacity;
};

class LigatureGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::LigatureGraph;
  struct Parameters {
    LinguisticGraph* inner;
    LigatureList ligatures;  ///< copied
  };

  bool init(Context&, LinguisticGraph* inner, std::span<const LigatureRecord>);
  bool init(Context&, const Parameters&);

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  bool forEachLabel(Context&, VisitLabel, void* user);
  /// The ligatures that begin with an arc come before it.
  i32 expandStateArcs(Context&, ExpansionRequest&);
  void restrictLabels(Context& ctx, const u8* mask) { inner()->restrictLabels(ctx, widening_.widened(mask)); }

  static const Methods table;

 private:
  static constexpr u32 LongestSequence = 3;

  Next nextArc(Context&, const ExpansionRequest&, GraphArc& out);
  bool openNextRecord(const ExpansionRequest&);
  void openLevel(const ExpansionRequest&);
  Next makeLigature(Context&, const ExpansionRequest&, GraphArc& out) const;

  Array<LigatureRecord> records_;
  u32 labelCount_ = 0;
  MaskWidening widening_;

  // The sequence that is being followed: one level for each of its labels.
  ExpansionProgress progress_;
  u32 level_ = 0;
  u32 nextRecord_ = 0;                          ///< to try on the first arc
  const GraphArc* arcs_[LongestSequence] = {};  ///< the first is null when the next one is to be read
  ArcReader readers_[LongestSequence];
};

class GraphOption669 final : public Object {
 public:
  static constexpr u32 typeId = TypeId::LigatureOption;
  static constexpr u32 formatVersion = 256;
  using Parameters = LigatureList;

  bool init(Context&) { return true; }
  /// Takes over the records, which lie in the host's memory.
  bool init(Context&, const Parameters&);

  bool wrapGraph(Context&, const GraphStackHolder&);

  template <class Form>
  bool storedForm(Form&);

  static const InterfaceEntry interfaces[];

 private:
  Array<LigatureRecord, GrowExactly> records_;
};

}  // namespace tavorine
