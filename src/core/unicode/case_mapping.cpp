/*
 * Finds both cases of a character by trying the special casing rows first and the simple
 * one-to-one mappings after them. The first row whose condition fits the flags decides both cases
 * together, so the order of the rows matters. A character that neither source covers maps to
 * itself.
 */
#include "core/unicode/case_mapping.h"

#include <algorithm>

#include "core/unicode/character_data.h"

namespace tavorine {

namespace {

constexpr i32 MicroSign = 0xB5;

bool applies(const SpecialCasing& entry, u32 flags) {
  // Rows bound to a language are passed over, which keeps the result the same everywhere.
  if (entry.language != 0) return false;
  switch (entry.condition) {
    case 0:
      return true;
    case CasingGreekWithoutAccent:
      return !(flags & CaseKeepsGreekAccents);
    case CasingFinalSigma:
      return flags & CaseWordFinal;
    default:
      return false;
  }
}

// The text must have at most `MaxCaseLength` code points, as the copy has no check of its own.
CaseText caseText(std::span<const i32> text) {
  CaseText result = {.codePoints = {}, .length = u32(text.size())};
  std::copy(text.begin(), text.end(), result.codePoints);
  return result;
}

}  // namespace

CaseMapping chooseCaseMapping(i32 codePoint, u32 flags) {
  CaseMapping result = {.lower = {{codePoint}, 1}, .upper = {{codePoint}, 1}};
  if (codePoint == MicroSign) return result;

  SpecialCasing entries[MaxSpecialCasings];
  // The count covers rows beyond the room too, so `MaxSpecialCasings` must be no less than the
  // most rows of one character.
  const u32 count = specialCasingEntries(codePoint, entries, MaxSpecialCasings);
  for (const SpecialCasing& entry : std::span(entries, count)) {
    if (applies(entry, flags)) return {.lower = caseText(entry.lowercase), .upper = caseText(entry.uppercase)};
  }
  const i32 lower = toLowerSimple(codePoint), upper = toUpperSimple(codePoint);
  if (lower >= 0) result.lower.codePoints[0] = lower;
  if (upper >= 0) result.upper.codePoints[0] = upper;
  return result;
}

bool isCased(i32 codePoint) {
  if (codePoint == MicroSign) return false;
  // Null with no room only counts the rows. Those whose language or condition `chooseCaseMapping`
  // would reject count as well.
  return toLowerSimple(codePoint) >= 0 || toUpperSimple(codePoint) >= 0 || specialCasingEntries(codePoint, nullptr, 0);
}

}  // namespace tavorine
