// One code point from and to UTF-8.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

/// Reads the code point at `*position` and moves on behind it. Over-long forms, surrogates, cut sequences and values
/// beyond the last code point give -1; then the position moves past the bytes that could have started a character, at
/// least one. At the end of the text the answer is -1 and the position stays.
inline i32 decodeUtf8(const u8* text, u32 length, u32* position) {
  if (*position >= length) return -1;
  const u8 first = text[(*position)++];
  if (first < 0x80) return first;
  if (first < 0xC2 || first > 0xF4) return -1;

  const u32 following = first < 0xE0 ? 1 : first < 0xF0 ? 2 : 3;
  i32 codePoint = first & (0x3F >> following);
  // The second byte's bounds keep out over-long forms, surrogates and what lies beyond U+10FFFF.
  u8 lowest = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
  u8 highest = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
  for (u32 i = 0; i < following; ++i) {
    if (*position == length || text[*position] < lowest || text[*position] > highest) return -1;
    codePoint = codePoint << 6 | (text[(*position)++] & 0x3F);
    lowest = 0x80;
    highest = 0xBF;
  }
  return codePoint;
}

inline constexpr u32 MaxUtf8Length = 4;

/// Writes the code point and returns how many bytes it took; 0 when UTF-8 cannot express it.
inline u32 encodeUtf8(i32 codePoint, u8 (&out)[MaxUtf8Length]) {
  if (codePoint < 0 || codePoint > 0x10FFFF || (codePoint >= 0xD800 && codePoint <= 0xDFFF)) return 0;
  if (codePoint < 0x80) {
    out[0] = u8(codePoint);
    return 1;
  }
  const u32 length = codePoint < 0x800 ? 2 : codePoint < 0x10000 ? 3 : 4;
  for (u32 i = length - 1; i > 0; --i) {
    out[i] = u8(0x80 | (codePoint & 0x3F));
    codePoint >>= 6;
  }
  out[0] = u8(0xF00 >> length | codePoint);
  return length;
}

}  // namespace tavorine
