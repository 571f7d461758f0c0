// The code points that stand in a grammar's alphabet for the signs of an expression.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

struct GrammarSymbol {
  static constexpr i32 AnyCharacter = 0xF0005, LineEndA = 0xF0006, LineEndB = 0xF0007;
  static constexpr i32 FirstPrivate = 0xF0010, LastPrivateNumber = 8;
  static constexpr i32 FirstCharacterKind = 0xF0020;
};

/// What a negated class does not accept, though it is not among its members.
constexpr bool steersGrammar(i32 c) {
  using S = GrammarSymbol;
  return c == 0 || c == '\n' || (c >= S::AnyCharacter && c <= S::LineEndB) ||
         (c >= S::FirstPrivate && c <= S::FirstPrivate + S::LastPrivateNumber);
}

}  // namespace tavorine
