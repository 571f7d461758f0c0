// A word list: words are added, compiled into a packed graph, and then looked up by decoders or listed by the host's
// user. A lexicon that was stored by its makers may also know how common its words are and how they follow each other.
#pragma once

#include <optional>

#include "linguistic/lexicon/word_cost_model.h"
#include "linguistic/lexicon/word_list_compiler.h"
#include "linguistic/linguistic_resource.h"

namespace tavorine {

class LexiconWordIterator;

class LexiconResource final : public LinguisticResource {
 public:
  static constexpr u32 typeId = TypeId::Lexicon;
  static constexpr u32 formatVersion = 519;
  static constexpr u32 LexiconKind = 0xEADF;
  using Self = LexiconResource;

  u32 kindWord = LexiconKind;  ///< the public table lists the words of nothing else

  // ---- filling ----

  /// UTF-8. Not possible once the lexicon is compiled.
  bool addLexiconWord(Context&, std::string_view word, PackedGraph::WordValues = {});
  bool isLexiconCompiled(Context&) const { return !graph_.isEmpty(); }
  bool compileLexicon(Context&, Progress = nullptr, void* user = nullptr);
  /// Takes words again, in addition to those that it has.
  bool reopenLexicon(Context&);
  Owned<LexiconWordIterator> openLexiconWordIterator(Context&);

  bool getWordCount(Context&, u32*);
  bool getLongestWord(Context&, u32*);  ///< in labels

  // ---- as a graph: states are the packed graph's nodes ----

  const PackedGraph& graph() const { return graph_; }
  const WordCostModel& costModel() const { return costModel_; }
  WordCostModel& costModel() { return costModel_; }

  u32 stateCount(Context&, u32) const { return graph_.nodeCount(); }
  CostTable* createCostTable(Context&, ClassifierKind);
  bool costTableFlag(Context&, const CostTable* costs) const { return costs != nullptr; }
  bool hasWordAttributeA(Context&) const { return graph_.layout().hasLevels; }
  bool hasWordAttributeB(Context&) const { return graph_.layout().hasClasses; }
  bool hasClassTrigrams(Context&) const { return costModel_.detail() == WordCostModel::Trigrams; }
  Label stateLabel(Context&, u32 state) const { return state == 0 ? LabelNone : graph_.node(state).label; }
  bool stateIsFinal(Context&, u32 state) const { return graph_.node(state).isFinal; }
  bool isSuccessorInRange(Context&, u32 state, u32 other) const;
  i32 maxSuccessorCount(Context&, u8* consecutive) const;
  i32 expandState(Context&, ResourceExpansion*) const;
  u32 classCount(Context&) const { return costModel_.classCount(); }
  u32 stateAttributeB(Context&, const CostTable*, u32 state) const { return graph_.wordValues(state).wordClass; }
  Cost attributeACost(Context&, const CostTable*, u32 state) const;
  Cost wordCost(Context&, const CostTable*, u32 state) const;
  Cost wordCostAfterClass(Context&, const CostTable*, u8 previous, u32 state) const;
  Cost classPairCost(Context&, const CostTable*, u8 a, u8 b, u32 state) const;
  Cost wordCostAfterClasses(Context&, const CostTable*, u8 a, u8 b, u32 state) const;
  u32 optionByte(Context&) const { return optionByte_; }

  template <class Form>
  bool storedForm(Form&);
  u32 resourceMemorySize(Context&) const { return u32(sizeof *this) + graph_.memorySize() + costModel_.memorySize(); }

  struct Statics {
    using QuantizedCost = WordCostModel::QuantizedCost;
    using Quantize = QuantizedCost* (*)(Context&, Self*, ClassifierKind, Cost, QuantizedCost* out);
    i32 (*addLexiconWord)(Context&, Self*, const u8* text, u32 length, u8 level, u8 wordClass);
    Object* (*openLexiconWordIterator)(Context&, Self*);
    i32 (*isLexiconCompiled)(Context&, Self*);
    i32 (*compileLexicon)(Context&, Self*, Progress, void* user);
    i32 (*reopenLexicon)(Context&, Self*);
    i32 (*findClassTrigram)(Context&, Self*, u8 a, u8 b, u8 c, u8* level);
    Quantize quantizeAttributeACost, quantizeUnigramCost, quantizeBigramCost, quantizePairCost, quantizeTrigramCost;
  };
  static const Statics statics;
  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  /// All but the part that every linguistic resource has. Old streams also have a code unit for each label.
  template <class Form>
  bool storedContents(Form&, Array<u16>* labelCodes = nullptr);
  bool loadGraph(FormReader&, const PackedGraph::Header&, const PackedGraph::Layout&, bool nodeByNode,
                 Array<u16>* labelCodes);

  std::optional<WordListCompiler> compiler_;  ///< while words are added
  PackedGraph graph_;                         ///< empty until the words are compiled
  WordCostModel costModel_;
  u8 optionByte_ = 0;
};

}  // namespace tavorine
