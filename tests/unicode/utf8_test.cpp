#include "core/unicode/utf8.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace tavorine {
namespace {

TEST(Utf8, ReadsWhatItWrites) {
  int written = 0;
  const auto room = std::make_unique<u8[]>(MaxUtf8Length);  // texts lie at its end, so that reading past them shows
  for (i32 c = -1; c <= 0x110000; ++c) {
    u8 bytes[MaxUtf8Length];
    const u32 length = encodeUtf8(c, bytes);
    written += length != 0;
    for (u32 cut = 1; cut <= length; ++cut) {
      u8* text = room.get() + MaxUtf8Length - cut;
      std::copy(bytes, bytes + cut, text);
      u32 position = 0;
      ASSERT_EQ(decodeUtf8(text, cut, &position), cut == length ? c : -1);
      ASSERT_EQ(position, cut);
    }
  }
  EXPECT_EQ(written, 0x110000 - 0x800);
}

// Every text of four bytes at the edges of their kinds: what is read is what would be written, so no character has a
// second spelling, and the position always moves on.
TEST(Utf8, RefusesAllElse) {
  const u8 edges[] = {0x00, 0x7F, 0x80, 0x8F, 0x90, 0x9F, 0xA0, 0xBF, 0xC0, 0xC1, 0xC2, 0xDF,
                      0xE0, 0xE1, 0xEC, 0xED, 0xEE, 0xEF, 0xF0, 0xF1, 0xF3, 0xF4, 0xF5, 0xFF};
  for (u8 a : edges) {
    for (u8 b : edges) {
      for (u8 c : edges) {
        for (u8 d : edges) {
          const u8 text[] = {a, b, c, d};
          for (u32 position = 0; position < 4;) {
            const u32 start = position;
            const i32 codePoint = decodeUtf8(text, 4, &position);
            ASSERT_TRUE(position > start && position <= 4);
            u8 bytes[MaxUtf8Length];
            if (codePoint < 0) continue;
            ASSERT_EQ(encodeUtf8(codePoint, bytes), position - start);
            ASSERT_TRUE(std::equal(bytes, bytes + position - start, text + start));
          }
        }
      }
    }
  }
  u32 position = 1;
  EXPECT_EQ(decodeUtf8(edges, 1, &position), -1);
  EXPECT_EQ(position, 1u);
}

}  // namespace
}  // namespace tavorine
