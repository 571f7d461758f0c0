/*
 * Maps a text code point by code point, composes the outcome and accepts it only if it is still
 * one written character. Both steps share the caller's buffer, the mapped text at its back and the
 * composed one at its front. An empty span is the answer for anything else, including empty input.
 */
#include "core/unicode/case_variants.h"

#include <algorithm>

#include "core/unicode/grapheme.h"

namespace tavorine {

namespace {

bool isOneCharacter(std::span<const i32> text) {
  for (size_t i = 1; i < text.size(); ++i) {
    // Looks at up to two code points before the current one; -1 stands for none.
    if (!joinsGraphemeCluster(i > 1 ? text[i - 2] : -1, text[i - 1], text[i])) return false;
  }
  return !text.empty() && text[0] >= 0;  // an undecodable beginning may still take accents
}

}  // namespace

bool isCasedText(std::span<const i32> text) {
  return std::ranges::any_of(text, isCased);
}

std::span<const i32> caseVariantOf(std::span<const i32> text, CaseVariant variant, u32 flags, i32* out) {
  // The mapped text stands behind the room for its composed form.
  i32* const mapped = out + text.size() * MaxCaseLength * MaxDecomposedLength;
  i32* end = mapped;
  for (i32 codePoint : text) {
    const CaseMapping mapping = chooseCaseMapping(codePoint, flags);
    const CaseText& wanted = variant == CaseVariant::Lower ? mapping.lower : mapping.upper;
    end = std::copy_n(wanted.codePoints, wanted.length, end);
  }
  const std::span<const i32> composed = variant == CaseVariant::UpperWithoutAccents
                                            ? composeWithoutAccents({mapped, end}, out)
                                            : composeText({mapped, end}, out);
  // A sharp s ends here in capitals: the second S does not join the first.
  return isOneCharacter(composed) ? composed : std::span<const i32>();
}

}  // namespace tavorine
