// GermanTransliterationGraph: ß may be read as ss, and an umlaut as its vowel and an e, for one unit of cost. The first
// letter leads to the target of the stored arc with a note in its state that the second is still owed.
#pragma once

#include "graphs/graph_decorator.h"
#include "graphs/label_table.h"
#include "graphs/spelling/fan_out.h"

namespace tavorine {

/// The letters that this graph has another spelling for.
inline constexpr i32 GermanLetters[] = {U'ß', U'ä', U'ö', U'ü', U'Ä', U'Ö', U'Ü'};

class GermanTransliterationGraph final : public GraphDecorator {
 public:
  static constexpr u32 typeId = TypeId::GermanTransliterationGraph;
  using Arguments = void(LinguisticGraph* inner);

  bool bindRecognizer(Context&, CharacterRecognizer&, LabelPathTrie&);
  bool forEachLabel(Context&, VisitLabel, void* user);
  i32 expandStateArcs(Context&, ExpansionRequest&);
  void restrictLabels(Context& ctx, const u8* mask) { inner()->restrictLabels(ctx, widening_.widened(mask)); }

  static const Methods table;

 private:
  /// Each of those that owe a letter is followed by its twin for the last letter of a word.
  enum Transliteration : u8 {
    Ordinary = 0,
    OwesS = 1,
    OwesE = 3,
    OwesEAfterCapital = 5,
    AfterSmallE = 7,    ///< as in Ae: no capital follows
    AfterCapitalE = 8,  ///< as in AE: a capital follows
  };
  struct LabelEntry {
    bool isUpperCase = false;
    Transliteration owes = Ordinary;  ///< after `first`; Ordinary for all but the German letters
    Label first = LabelNone;
  };

  bool describeGermanLetters(Context&, const HostAlphabet&);
  i32 expandOwedLetter(Context&, const ExpansionRequest&, u32 transliteration);

  bool isBound_ = false;
  Label smallS_ = LabelNone, smallE_ = LabelNone, capitalE_ = LabelNone;
  LabelTable<LabelEntry> labels_;
  MaskWidening widening_;
  SlotRing<ExpansionSlot> slots_;
};

}  // namespace tavorine
