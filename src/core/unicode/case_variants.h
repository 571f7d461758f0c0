// The other cases of one written character, which may be several code points: a letter with its accents, or a ligature.
// Alphabets relate their labels by them.
#pragma once

#include "core/unicode/case_mapping.h"
#include "core/unicode/composition.h"

namespace tavorine {

enum class CaseVariant { Lower, Upper, UpperWithoutAccents };

/// Whether the text has cases at all.
bool isCasedText(std::span<const i32> text);

/// The room that `caseVariantOf` needs for each code point of its text.
inline constexpr u32 MaxVariantLength = MaxCaseLength * (1 + MaxDecomposedLength);

/// The composed text in another case; empty when it is not one written character, as for the capitals of a sharp s.
/// `flags` are of `CaseFlag`; the result lies in `out`.
std::span<const i32> caseVariantOf(std::span<const i32> text, CaseVariant variant, u32 flags, i32* out);

}  // namespace tavorine
