// Points at equal distances along the path of the pen, in single precision. Jumps between strokes have no length: what
// is left of a step at the end of one stroke counts towards the first point on the next.
#pragma once

#include "core/ink/ink_sequences.h"

namespace tavorine {

/// All points of the strokes [first, end).
template <class List>
auto pointsOfStrokes(const List& ink, u32 first, u32 end) {
  return ink.points.all().subspan(ink.startOf(first), ink.startOf(end) - ink.startOf(first));
}

template <class T>
f32 stepLength(Context& ctx, Point<T> from, Point<T> to) {
  const f32 dx = f32(to.x) - f32(from.x), dy = f32(to.y) - f32(from.y);
  return f32(ctx.maths->hostSqrt(f64(dx * dx + dy * dy)));
}

template <class List>
f32 lengthOfStrokes(Context& ctx, const List& ink, u32 first, u32 end) {
  f32 length = 0;
  for (u32 i = first; i < end; i++) {
    const auto stroke = ink.sequence(i);
    for (size_t j = 1; j < stroke.size(); j++) length += stepLength(ctx, stroke[j - 1], stroke[j]);
  }
  return length;
}

/// Which strokes keep their own first point.
enum class KeptStarts { FirstStroke, LaterStrokes };

/// Replaces `to` by the strokes [first, end) in `pointCount - 1` steps, at least one. Strokes on which no point falls
/// are left out. Ink without length keeps the first point of each stroke.
template <class List>
bool walkInEqualSteps(Context&, const List& ink, u32 first, u32 end, u32 pointCount, KeptStarts, WideSequenceList& to);

}  // namespace tavorine
