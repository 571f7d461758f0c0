// TransitionTableGraph: a word may be read as it is stored, with a capital first letter, or all in capitals, with or
// without their accents. A small automaton, whose state travels in the arcs, keeps the letters of a word to one of
// these patterns.
//
// With a class model the pattern, or the punctuation that a word is, also becomes part of the word's class, and costs
// are added for how such classes follow each other.
#pragma once

#include "graphs/graph_decorator.h"
#include "graphs/label_table.h"
#include "graphs/spelling/fan_out.h"

namespace tavorine {

/// How nine classes of words follow each other: six patterns of case, two of punctuation, and the word without letters.
struct PatternClassModel {
  static constexpr u32 ClassCount = 9;
  f32 classOffsets[ClassifierKindCount], classScales[ClassifierKindCount];
  f32 classBigram[ClassCount * ClassCount], classTrigram[ClassCount * ClassCount * ClassCount];
};

struct TransitionTableParams {
  LinguisticGraph* inner;
  u8 classModelEnabled;
  PatternClassModel classModel;
};
static_assert(sizeof(void*) != 4 || sizeof(TransitionTableParams) == 3272);

class TransitionTableGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::TransitionTableGraph;
  using Parameters = TransitionTableParams;
  using Arguments = void(LinguisticGraph* inner);

  bool init(Context&, LinguisticGraph* inner, const PatternClassModel* = nullptr);
  bool init(Context& ctx, const Parameters& block) {
    return init(ctx, block.inner, block.classModelEnabled ? &block.classModel : nullptr);
  }

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  void unbindRecognizer(Context&);
  bool forEachLabel(Context&, VisitLabel, void* user);
  i32 expandStateArcs(Context&, ExpansionRequest&);
  GraphState nextWordState(Context&, const WordEndRecord&);
  i32 expandLabelClass(Context&, ClassRequest&);
  u16 classCount(Context& ctx) { return u16(inner()->classCount(ctx) << classShift()); }
  u16 classOfState(Context&, GraphState, Label);
  i32 classScore(Context&, u16 cls, u32 unused, GraphState);
  i32 classPairBaseScore(Context&, u16 a, u16 b, GraphState);
  i32 classPairScore(Context&, u16 previous, u16 cls, GraphState);
  void restrictLabels(Context& ctx, const u8* mask) { inner()->restrictLabels(ctx, widening_.widened(mask)); }

  static const Methods table;

 private:
  enum class Kind : u8 {
    Caseless,       ///< also the class labels
    Small,          ///< with one capital
    SmallAccented,  ///< with a capital that keeps the accent and one that loses it
    Capital,
    CapitalAccented,
    Break,
    Hyphen,  ///< or no-break space
  };
  struct Letter {
    Kind kind = Kind::Caseless;
    Label capital = LabelNone, plainCapital = LabelNone;
  };
  struct LabelEntry {
    Letter atStart, inWord;
    u8 punctuationClass = 0;
  };

  static Letter letterOf(Label, const HostAlphabet::CaseTriple&);
  static bool describeLabel(Context&, const HostAlphabet&, Label, Label hyphen, LabelEntry&);
  bool buildTables(Context&, const HostAlphabet&);

  u32 patternOf(GraphState) const;
  template <class Request>
  i32 expand(Context&, const Request&, FanOut<Request>&);

  /// The low bits of a word's class are this graph's.
  u32 classShift() const { return classModelEnabled_ ? 4 : 0; }
  u32 ownClassOf(u16 cls) const { return cls & 15u; }
  Cost classCost(f32 value) const;

  bool classModelEnabled_ = false;
  PatternClassModel classModel_ = {};

  const HostAlphabet* alphabet_ = nullptr;
  f32 activeOffset_ = 0, activeScale_ = 0;
  LabelTable<LabelEntry> labels_;
  MaskWidening widening_;
  SlotRing<ExpansionSlot> slots_;
  ClassSlot classSlot_;
};

}  // namespace tavorine
