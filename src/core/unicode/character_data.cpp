/*
 * Answers questions about single code points from sorted tables of ranges and runs. A lookup finds
 * the nearest row that starts at or before the code point, then checks that the row really reaches
 * it. Hangul syllables are worked out by arithmetic instead, both for their cluster class and for
 * their decomposition. Results that are texts point into static pools, except a syllable's parts,
 * which are written into the caller's structure.
 */
#include "core/unicode/character_data.h"

#include <iterator>

#include "core/unicode/character_tables.h"

namespace tavorine {

namespace {

constexpr i32 FirstSyllable = 0xAC00, LastSyllable = 0xD7A3;
constexpr i32 SyllablesPerVowel = 28, SyllablesPerLeading = 588;

bool isWithin(i32 codePoint, i32 first, i32 last) {
  return codePoint >= first && codePoint <= last;
}

template <size_t N>
i32 valueOf(const ValueRange (&ranges)[N], i32 codePoint) {
  const ValueRange* range = rowBefore(ranges, codePoint);
  // A code point in a gap between ranges, or before the first one, gets 0.
  return range && codePoint - range->first <= range->more ? range->value : 0;
}

template <size_t N>
i32 mappedBy(const CaseRun (&runs)[N], i32 codePoint) {
  const CaseRun* run = rowBefore(runs, codePoint);
  // A run may cover only every `step`th code point. One from 0x100 with step 2 and delta 1 maps
  // 0x102 to 0x103, but gives -1 for 0x101.
  if (!run || codePoint > run->last || (codePoint - run->first) % run->step != 0) return -1;
  return codePoint + run->delta;
}

}  // namespace

i32 combiningClassOf(i32 codePoint) {
  // -1 sets values outside the range apart from characters of class 0.
  if (!isWithin(codePoint, 0, 0x10FFFD)) return -1;
  return codePoint < CombiningClasses[0].first ? 0 : valueOf(CombiningClasses, codePoint);
}

i32 graphemeBreakOf(i32 codePoint) {
  if (isWithin(codePoint, 0x20, 0x7E)) return GraphemeBreakOther;
  if (codePoint == 0x0D) return GraphemeBreakCr;
  if (codePoint == 0x0A) return GraphemeBreakLf;
  if (isWithin(codePoint, 0x1100, 0x1112)) return GraphemeBreakL;
  if (isWithin(codePoint, 0x1161, 0x1175)) return GraphemeBreakV;
  if (isWithin(codePoint, 0x11A7, 0x11C2)) return GraphemeBreakT;
  if (isWithin(codePoint, FirstSyllable, LastSyllable)) {
    // Each block of 28 syllables begins with the one that has no trailing consonant.
    return (codePoint - FirstSyllable) % SyllablesPerVowel == 0 ? GraphemeBreakLv : GraphemeBreakLvt;
  }
  const i32 value = valueOf(GraphemeBreaks, codePoint);
  // 0 means that no range holds the code point.
  return value ? value : i32(GraphemeBreakOther);
}

i32 scriptOf(i32 codePoint) {
  return valueOf(Scripts, codePoint);
}

bool standardDecompositionOf(i32 codePoint, Decomposition* out) {
  // Also ensures that `rowBefore` has a row to find below, where its result is used without a null
  // test.
  if (codePoint < DecompositionRuns[0].first) return false;
  if (isWithin(codePoint, FirstSyllable, LastSyllable)) {
    // For U+D55C the index is 10588: leading 18, vowel 0 and trailing 4 give U+1112, U+1161,
    // U+11AB.
    const i32 syllable = codePoint - FirstSyllable, trailing = syllable % SyllablesPerVowel;
    out->syllable[0] = 0x1100 + syllable / SyllablesPerLeading;
    out->syllable[1] = 0x1161 + syllable % SyllablesPerLeading / SyllablesPerVowel;
    out->syllable[2] = 0x11A7 + trailing;
    out->tag = DecompositionCanonical;
    out->codePoints = out->syllable;
    // Without a trailing consonant the third place holds only the base value 0x11A7, and the
    // length leaves it out.
    out->length = trailing == 0 ? 2 : 3;
    return true;
  }
  const DecompositionRun* run = rowBefore(DecompositionRuns, codePoint);
  const i32 place = codePoint - run->first;
  if (place >= run->count) return false;
  out->tag = 1u << run->tagBit;
  // All entries of a run have the same length, so the third one of a run of pairs starts 4 places
  // after the run's offset.
  out->codePoints = DecompositionPool + run->offset + place * run->length;
  out->length = run->length;
  return true;
}

bool decompositionOf(i32 codePoint, Decomposition* out) {
  // These are refused before the lookup, so they stay as they are for callers of this function,
  // whereas `standardDecompositionOf` still looks them up.
  if (codePoint == 0x37E || codePoint == 0x387 || codePoint == 0xF907 || isWithin(codePoint, 0x2F800, 0x2FA1D)) {
    return false;
  }
  return standardDecompositionOf(codePoint, out);
}

i32 toUpperSimple(i32 codePoint) {
  return mappedBy(UppercaseRuns, codePoint);
}
i32 toLowerSimple(i32 codePoint) {
  return mappedBy(LowercaseRuns, codePoint);
}
i32 toTitleSimple(i32 codePoint) {
  return mappedBy(TitlecaseRuns, codePoint);
}

bool isSoftDotted(i32 codePoint) {
  // The table must be in ascending order for the binary search.
  return std::binary_search(std::begin(SoftDotted), std::end(SoftDotted), codePoint);
}

u32 specialCasingEntries(i32 codePoint, SpecialCasing* out, u32 room) {
  const SpecialCasingEntry* last = rowBefore(SpecialCasingTable, codePoint);
  if (!last || last->first != codePoint) return 0;
  // Rows of one character lie together and the search ends on the last, so stepping back to the
  // first yields them in table order.
  const SpecialCasingEntry* first = last;
  while (first != SpecialCasingTable && first[-1].first == codePoint) --first;
  const u32 count = u32(last - first) + 1;
  // With three rows and room for two, two are written and 3 is returned; a null `out` only counts.
  for (u32 i = 0; out && i < std::min(count, room); ++i) {
    const SpecialCasingEntry& entry = first[i];
    out[i] = {.lowercase = {SpecialCasingPool + entry.lowercaseOffset, entry.lowercaseLength},
              .uppercase = {SpecialCasingPool + entry.uppercaseOffset, entry.uppercaseLength},
              .titlecase = {SpecialCasingPool + entry.titlecaseOffset, entry.titlecaseLength},
              .language = entry.language,
              .condition = entry.condition};
  }
  return count;
}

}  // namespace tavorine
