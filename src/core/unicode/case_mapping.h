// The lower and upper case of one character, as the case variants of an alphabet's labels need them.
#pragma once

#include <span>

#include "tavorine/types.h"

namespace tavorine {

enum CaseFlag : u32 {
  CaseKeepsGreekAccents = 1,  ///< an accented Greek letter keeps its accent as a capital, as at the start of a word
  CaseWordFinal = 2,          ///< a capital sigma becomes the final small one
};

/// The most code points that one becomes in another case.
inline constexpr u32 MaxCaseLength = 3;

struct CaseText {
  operator std::span<const i32>() const { return {codePoints, length}; }

  i32 codePoints[MaxCaseLength];
  u32 length;
};
struct CaseMapping {
  CaseText lower, upper;
};

/// Both cases of a character, whatever the language; the character itself where it has no case. `flags` are of
/// `CaseFlag`.
CaseMapping chooseCaseMapping(i32 codePoint, u32 flags);

/// Whether a character takes part in case mapping. The micro sign does not: it would turn into a Greek letter.
bool isCased(i32 codePoint);

}  // namespace tavorine
