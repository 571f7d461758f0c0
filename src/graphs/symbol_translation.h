// What a resource's symbols and its name mean to a recognizer.
#pragma once

#include <string_view>

#include "core/array.h"
#include "families/labels.h"
#include "tavorine/host_types.h"

namespace tavorine {

/// For each label of `symbols` the reserved label that it names, or the label of `alphabet` with the same text, or
/// LabelNone. With `foldDiacritics` a letter that the alphabet lacks is tried again without its accents.
bool translateSymbols(Context&, const HostAlphabet& symbols, const HostAlphabet& alphabet, bool foldDiacritics,
                      Array<Label>& labels);

/// What kind of search group a resource that is no lexicon makes.
SearchGroupKind groupKindOfName(std::string_view name);

/// Which labels of an alphabet the class labels stand for.
class LabelClassMembers {
 public:
  void lookUp(Context&, const HostAlphabet&);
  bool belongs(Context&, Label label, Label classLabel) const;

 private:
  /// Characters whose labels are in a row as they are; empty where the alphabet has them otherwise.
  struct Run {
    Label first = 0, count = 0;
    bool has(Label label) const { return Label(label - first) < count; }
  };
  static Run runOf(Context&, const HostAlphabet&, char first, char last);
  bool isOwnVariant(Context&, Label, u32 variant) const;

  static constexpr i32 NoText[] = {EnclosingSymbol, GapLineBreak, GapSpace,   GapNoBreakSpace, BarDrawnLeft,
                                   BarDrawnRight,   InkSymbol4,   InkSymbol8, Unreadable};

  const HostAlphabet* alphabet_ = nullptr;
  Label noText_[std::size(NoText)] = {};
  Run digits_, lower_, upper_;
};

}  // namespace tavorine
