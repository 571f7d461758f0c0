// Canonical forms of texts, so that a letter is found however it was written: accents apart or on their letter. The
// texts are arrays of code points; the caller provides the room, which no function here ever passes.
#pragma once

#include <span>

#include "core/unicode/character_data.h"

namespace tavorine {

/// The most code points that one becomes when it is taken apart.
inline constexpr u32 MaxDecomposedLength = 4;

/// Takes letters and accents apart and puts the accents into canonical order. `out` has room for `MaxDecomposedLength`
/// code points for each of `text`; the result is the part of it that was used.
std::span<i32> decomposeText(std::span<const i32> text, i32* out);
/// The composed form of any text; `out` as for `decomposeText`.
std::span<i32> composeText(std::span<const i32> text, i32* out);
/// The composed form without the accents above, below and beside the letters; `out` as for `decomposeText`.
std::span<i32> composeWithoutAccents(std::span<const i32> text, i32* out);

/// The character that shows `letter` in one position of its word, -1 when there is none. A letter has several code
/// points when it is a ligature.
i32 presentationFormOf(std::span<const i32> letter, DecompositionTag form);

}  // namespace tavorine
