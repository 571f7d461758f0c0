/*
 * Answers questions about case by way of text: a label becomes code points, the case mapping works
 * on these, and each result is written as UTF-8 and looked up in the alphabet. Hidden labels count
 * as having no case, and their text is not fetched.
 */
#include "core/labels/label_case.h"

#include <algorithm>

#include "core/labels/text_services.h"
#include "core/unicode/case_variants.h"

namespace tavorine {

i32 labelHasCasedCharacter(Context& ctx, const HostAlphabet& alphabet, Label label) {
  if (alphabet.isHiddenLabel(ctx, label)) return 0;
  Array<i32> text;
  if (!codePointsOfLabel(ctx, alphabet, label, text)) return -1;
  return isCasedText(text);
}

i32 symbolSetHasCasedLabel(Context& ctx, const HostAlphabet& alphabet) {
  const u32 count = alphabet.labelCount(ctx);
  for (u32 label = 0; label < count; ++label) {
    // An answer of -1 ends the search too, as it is not 0.
    if (const i32 answer = labelHasCasedCharacter(ctx, alphabet, Label(label))) return answer;
  }
  return 0;
}

bool caseVariantOfLabel(Context& ctx, const HostAlphabet& alphabet, Label label, u32 flags,
                        HostAlphabet::CaseTriple& variants) {
  variants.fill(LabelNone);
  if (alphabet.isHiddenLabel(ctx, label)) return true;
  Array<i32> text, room;
  if (!codePointsOfLabel(ctx, alphabet, label, text)) return false;
  if (!isCasedText(text)) return true;
  if (!room.resizeForOverwrite(ctx, u64(text.count()) * MaxVariantLength)) return false;

  HostAlphabet::CaseTriple found;
  for (CaseVariant variant : {CaseVariant::Lower, CaseVariant::Upper, CaseVariant::UpperWithoutAccents}) {
    OwnedText bytes(ctx);
    for (i32 codePoint : caseVariantOf(text, variant, flags, room.data())) {
      if (!emitCodePoint(ctx, bytes, codePoint)) return false;
    }
    found[size_t(variant)] = labelOfUtf8(ctx, alphabet, bytes);
  }
  // Handed over only when all three are found, so a failure midway leaves `LabelNone` in each
  // place.
  variants = found;
  return true;
}

i32 caseVariantOfLabelEntry(Context& ctx, const HostAlphabet* alphabet, Label label, u32 flags, Label variants[3]) {
  HostAlphabet::CaseTriple found;
  const bool done = caseVariantOfLabel(ctx, *alphabet, label, flags, found);
  // Copying after a failure is fine, because the call fills the triple with `LabelNone` before
  // anything can fail.
  std::copy(found.begin(), found.end(), variants);
  return done;
}

}  // namespace tavorine
