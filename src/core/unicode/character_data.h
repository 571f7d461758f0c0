// What is known about single characters: combining class, grapheme break, script, decomposition and case, all of
// Unicode 4.1.0. Host and component share these functions, so that both always judge a text alike; they take no memory
// and accept any number as a code point.
#pragma once

#include <span>

#include "tavorine/types.h"

namespace tavorine {

/// The canonical combining class, 0 for what does not combine; -1 beyond the last code point.
i32 combiningClassOf(i32 codePoint);

enum GraphemeBreak : i32 {
  GraphemeBreakCr = 1,
  GraphemeBreakLf = 2,
  GraphemeBreakControl = 4,
  GraphemeBreakExtend = 8,
  GraphemeBreakL = 16,  ///< Hangul: leading consonant, vowel, trailing consonant and the syllables made of them
  GraphemeBreakV = 32,
  GraphemeBreakT = 64,
  GraphemeBreakLv = 128,
  GraphemeBreakLvt = 256,
  GraphemeBreakOther = 512,
};
i32 graphemeBreakOf(i32 codePoint);

/// The scripts that rules ask for. The others follow the alphabet from Arabic to Yi (60).
enum Script : i32 {
  ScriptCommon = 0,
  ScriptInherited = 1,
  ScriptArabic = 2,
  ScriptDevanagari = 15,
  ScriptGujarati = 21,
  ScriptLatin = 33,
  ScriptTamil = 53,
};
/// Common for whatever belongs to no script.
i32 scriptOf(i32 codePoint);

/// How a character differs from what it decomposes into.
enum DecompositionTag : u32 {
  DecompositionCanonical = 1,
  DecompositionFont = 2,
  DecompositionNoBreak = 4,
  DecompositionInitial = 8,
  DecompositionMedial = 16,
  DecompositionFinal = 32,
  DecompositionIsolated = 64,
  DecompositionCircle = 128,
  DecompositionSuper = 256,
  DecompositionSub = 512,
  DecompositionVertical = 1024,
  DecompositionWide = 2048,
  DecompositionNarrow = 4096,
  DecompositionSmall = 8192,
  DecompositionSquare = 16384,
  DecompositionFraction = 32768,
  DecompositionCompat = 65536,
};
struct Decomposition {
  Decomposition() = default;
  Decomposition(const Decomposition&) = delete;  // a syllable's code points lie in the record itself
  Decomposition& operator=(const Decomposition&) = delete;

  std::span<const i32> mapping() const { return {codePoints, length}; }

  u32 tag = 0;
  const i32* codePoints = nullptr;
  u32 length = 0;
  i32 syllable[3] = {};
};
/// One step of decomposition. Four kinds of character stand for themselves although they have a canonical mapping: the
/// Greek question mark and middle dot, U+F907 and the supplementary compatibility ideographs.
bool decompositionOf(i32 codePoint, Decomposition* out);
/// The same without these exceptions, as canonical forms need it.
bool standardDecompositionOf(i32 codePoint, Decomposition* out);

/// The simple mappings, -1 when there is none. Titlecase only where it is neither the character nor its uppercase.
i32 toUpperSimple(i32 codePoint);
i32 toLowerSimple(i32 codePoint);
i32 toTitleSimple(i32 codePoint);

/// Whether the letter's own dot gives way to an accent.
bool isSoftDotted(i32 codePoint);

/// When a special mapping applies.
enum CasingCondition : i32 {
  CasingGreekWithoutAccent = 1,
  CasingFinalSigma = 2,
  CasingAfterSoftDotted = 4,
  CasingMoreAbove = 8,
  CasingAfterI = 16,
  CasingNotBeforeDot = 32,
};
/// A mapping that takes several code points or depends on the language or on the text around.
struct SpecialCasing {
  std::span<const i32> lowercase, uppercase, titlecase;
  i32 language;   ///< 0 any, 1 Lithuanian, 2 Turkish, 3 Azeri
  i32 condition;  ///< 0 or a `CasingCondition`
};
inline constexpr u32 MaxSpecialCasings = 4;
/// How many special mappings the character has. Up to `room` of them are written to `out`, which may be null.
u32 specialCasingEntries(i32 codePoint, SpecialCasing* out, u32 room);

}  // namespace tavorine
