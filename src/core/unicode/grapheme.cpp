#include "core/unicode/grapheme.h"

#include "core/unicode/character_data.h"

namespace tavorine {

namespace {

constexpr i32 ZeroWidthJoiner = 0x200D, Shadda = 0x651, Lam = 0x644;
constexpr i32 ViramaClass = 9;

bool isAlef(i32 codePoint) {
  return codePoint == 0x627 || codePoint == 0x623 || codePoint == 0x625 || codePoint == 0x622 || codePoint == 0x671;
}

/// Scripts whose virama ties two consonants into one written form.
bool hasConjuncts(i32 script) {
  return script == ScriptDevanagari || script == ScriptGujarati || script == ScriptTamil;
}

}  // namespace

bool joinsGraphemeCluster(i32 beforePrevious, i32 previous, i32 next) {
  const i32 left = graphemeBreakOf(previous), right = graphemeBreakOf(next);
  if (left == GraphemeBreakCr && right == GraphemeBreakLf) return true;
  if ((left | right) & (GraphemeBreakCr | GraphemeBreakLf | GraphemeBreakControl)) return false;

  constexpr i32 syllables = GraphemeBreakLv | GraphemeBreakLvt;
  if (left == GraphemeBreakL && right & (GraphemeBreakL | GraphemeBreakV | syllables)) return true;
  if (left & (GraphemeBreakV | GraphemeBreakLv) && right & (GraphemeBreakV | GraphemeBreakT)) return true;
  if (left & (GraphemeBreakT | GraphemeBreakLvt) && right == GraphemeBreakT) return true;

  // These two are characters of their own in an alphabet.
  if (next == ZeroWidthJoiner || next == Shadda) return false;
  if (right == GraphemeBreakExtend) return true;
  if (previous == Lam) return isAlef(next);
  if (left != GraphemeBreakExtend || combiningClassOf(previous) != ViramaClass) return false;
  const i32 script = scriptOf(beforePrevious);
  return hasConjuncts(script) && scriptOf(next) == script;
}

}  // namespace tavorine
