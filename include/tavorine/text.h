// How texts travel between host and component: byte buffers, text references with their codec, and the cursor that
// steps through a text cluster by cluster.
#pragma once

#include "tavorine/context.h"

namespace tavorine {

/// A growing text. Whoever owns it frees `data` with `freeMemory`.
struct TextBuffer {
  u8* data;
  u32 length, capacity;
};

struct TextCodec;

struct TextRef {
  const u8* bytes;
  u32 length;
  const TextCodec* codec;
};

struct TextCodec {
  void (*start)(Context&, const TextRef*, u32* position);
  /// One code point, or -1 when undecodable; moves on at least one unit and never past the end.
  i32 (*next)(Context&, const TextRef*, u32* position);
  i32 (*append)(Context&, TextBuffer*, i32 codePoint);
};

/// A text of a user of the host; a length of 0xFFFFFFFF means up to the NUL.
struct CallerText {
  const void* bytes;
  u32 length;
};

/// Where a user of the host wants a text: in, the room there is; out, the bytes that were written. When the text does
/// not fit, that is its beginning, and the call fails with `ErrorCapacityExhausted`.
struct CallerTextBuffer {
  void* bytes;
  u32 length;
};

/// As an argument it means the bytes from `clusterStart` to `position`: the cluster just passed, or a whole text.
struct TextCursor {
  TextRef text;
  u32 clusterStart, position, clusterCodePoints;
  u32 aheadPosition;
  i32 aheadCodePoint, aheadClass;  ///< aheadClass -1: nothing looked ahead
};

/// A cursor that stands for the whole text.
inline TextCursor wholeTextCursor(const TextRef& text) {
  return {.text = text,
          .clusterStart = 0,
          .position = text.length,
          .clusterCodePoints = 0,
          .aheadPosition = text.length,
          .aheadCodePoint = -1,
          .aheadClass = -1};
}

}  // namespace tavorine
