/*
 * Gives a text to labels that no alphabet holds, by way of a code point, and sends the labels that
 * an alphabet does hold to that alphabet.
 */
#include "results/store/reserved_label_text.h"

namespace tavorine {

i32 codePointOfReservedLabel(Label label) {
  switch (label) {
    case LabelNoBreakSpace:
      return 0xA0;
    case LabelSpace:
      return ' ';
    case LabelLineBreak:
      return '\n';
    case LabelEncloseBegin:
      return EncloseBegin;
  }
  constexpr i32 firstPrivate = 0xF0010;  // the labels run the other way
  // The difference turns the falling labels into rising code points: LabelPrivate0 gives 0xF0010,
  // and a label two below it, if still in the range, gives 0xF0012. Whatever lies outside the
  // range gets -1, ordinary alphabet labels included.
  return label <= LabelPrivate0 && label >= LabelPrivate8 ? firstPrivate + (LabelPrivate0 - label) : -1;
}

bool appendLabelText(Context& ctx, const HostAlphabet& alphabet, Label label, TextBuffer& text) {
  // The alphabet's count decides who answers, so a label below it never reaches the reserved
  // table, whatever its value.
  if (label < alphabet.labelCount(ctx)) return alphabet.textOfLabel(ctx, label, text);
  const i32 codePoint = codePointOfReservedLabel(label);
  // The -1 has to be replaced before it is emitted, as it is a mark and not a code point.
  return emitCodePoint(ctx, text, codePoint < 0 ? '\n' : codePoint);
}

}  // namespace tavorine
