/*
 * Finds the labels that need special treatment, by the alphabet's own designations or by their
 * text, and tells which network class judges a label. Whatever the alphabet lacks becomes
 * LabelNone, the one value that users have to test for.
 */
#include "candidate_models/ink/special_labels.h"

#include <algorithm>

#include "core/labels/text_services.h"

namespace tavorine {

SpecialLabels::SpecialLabels(Context& ctx, const HostAlphabet& alphabet, u16 classIndexLimit)
    : labelCount(alphabet.labelCount(ctx)) {
  // A designation at or beyond the label count means that there is none.
  const auto designated = [&](Label label) { return label < labelCount ? label : LabelNone; };
  junkClass = designated(alphabet.reservedLabel1);
  dashClass = designated(alphabet.dashClass);
  roundClass = designated(alphabet.roundClass);
  gapClass = designated(alphabet.reservedLabel2);
  lineBreak = designated(alphabet.lineBreakLabel);
  space = designated(alphabet.spaceLabel);
  noBreakSpace = designated(alphabet.markLabel);

  // The entries refer to the members themselves, so the loop below fills the object through them.
  const struct {
    Label& label;
    const char* text;
  } texts[] = {
      {hyphen, "-"},
      {lowLine, "_"},
      {prolongedSound, "\u30FC"},
      {ideographOne, "\u4E00"},
      {barDrawnLeft, "\U000F0002"},
      {barDrawnRight, "\U000F0003"},
      {encloseBegin, "\U000F0000"},
      {enclosingSymbol, "\U000F0001"},
      {ringLetters[0], "o"},
      {ringLetters[1], "O"},
      {ringLetters[2], "0"},
      {apostrophe, "'"},
      {quotationMark, "\""},
      {dots[0], "."},
      {dots[1], "\xB0"},  // not the degree sign in UTF-8: stored models have never had the size rule on that
      {dots[2], "\u2022"},
      {dots[3], "\u3002"},
      {commas[0], ","},
      {commas[1], "\u3001"},
      {inkSymbol4, "\U000F0004"},
      {unreadable, "\uFFFD"},
      {zeroWidthJoiner, "\u200D"},
      {gapLineBreak, "\U000F0009"},
      {gapSpace, "\U000F000A"},
      {gapNoBreakSpace, "\U000F000B"},
  };
  for (const auto& [label, text] : texts) label = labelOfUtf8(ctx, alphabet, text);
  // Copied only now because the loop has just set them; this puts both under the size rule for
  // commas.
  commas[2] = apostrophe;
  commas[3] = quotationMark;
  // Below the limit the networks have an output for it, so its cost must not be derived from the
  // bar class.
  if (prolongedSound < classIndexLimit) prolongedSound = LabelNone;
}

Label SpecialLabels::classOf(Label label) const {
  // Without a round class this gives LabelNone, whereas a bar without a dash class stays itself.
  if (label == enclosingSymbol) return roundClass;
  return dashClass != LabelNone && std::ranges::count(bars(), label) != 0 ? dashClass : label;
}

}  // namespace tavorine
