// The labels that the ink candidate model has rules of their own for. What an alphabet lacks is `LabelNone`.
#pragma once

#include "families/labels.h"
#include "tavorine/host_types.h"

namespace tavorine {

struct SpecialLabels {
  SpecialLabels() = default;
  /// Bars that the networks know themselves, those below `classIndexLimit`, may need no rule.
  SpecialLabels(Context&, const HostAlphabet&, u16 classIndexLimit);

  // A table of costs has an entry for each label, then three more.
  u32 labelCount = 0;
  u32 gapEntry() const { return labelCount; }
  u32 apostropheEntry() const { return labelCount + 1; }
  u32 quotationMarkEntry() const { return labelCount + 2; }
  u32 entryCount() const { return labelCount + 3; }

  // ---- classes of the networks that have no text ----
  Label junkClass = LabelNone;   ///< no character at all
  Label dashClass = LabelNone;   ///< any level bar
  Label roundClass = LabelNone;  ///< a ring
  Label gapClass = LabelNone;    ///< ink between letters

  // ---- level bars: the networks see them all as `dashClass` ----
  Label hyphen = LabelNone, lowLine = LabelNone, prolongedSound = LabelNone, ideographOne = LabelNone;
  Label barDrawnLeft = LabelNone, barDrawnRight = LabelNone;
  std::array<Label, 6> bars() const {
    return {hyphen, lowLine, prolongedSound, ideographOne, barDrawnLeft, barDrawnRight};
  }

  Label enclosingSymbol = LabelNone, encloseBegin = LabelNone;
  Label ringLetters[3] = {LabelNone, LabelNone, LabelNone};  ///< o, O and 0

  Label apostrophe = LabelNone, quotationMark = LabelNone;
  Label dots[4] = {LabelNone, LabelNone, LabelNone, LabelNone};
  Label commas[4] = {LabelNone, LabelNone, LabelNone, LabelNone};  ///< and the two quotes

  Label inkSymbol4 = LabelNone, unreadable = LabelNone, zeroWidthJoiner = LabelNone;
  Label lineBreak = LabelNone, space = LabelNone, noBreakSpace = LabelNone;
  Label gapLineBreak = LabelNone, gapSpace = LabelNone, gapNoBreakSpace = LabelNone;

  bool isSeparator(Label label) const { return label == lineBreak || label == space || label == noBreakSpace; }
  bool isNamedGap(Label label) const { return label == gapLineBreak || label == gapSpace || label == gapNoBreakSpace; }

  /// The class of the networks that speaks for a label.
  Label classOf(Label label) const;
};

}  // namespace tavorine
