// The tables through which ink and typed text reach an object: a full form and a short form, each for float, 32-bit and
// 16-bit coordinates. An operation that an object does not offer is a null slot.
#pragma once

#include "tavorine/object_model.h"

namespace tavorine {

enum InkInputId : u32 {
  InkInputFull = 154,
  InkInputShortToo = 155,
  InkInputShort = 156,
  InkInputShortI32 = 157,
  InkInputShortI16 = 158,
  InkInputFullToo = 159,
  InkInputFullThree = 160,
  InkInputFullI32 = 161,
  InkInputFullI16 = 162,
};

/// What the host says of the input that follows. Such a group lasts until the next one begins: nothing else ends it.
enum class InkGroupClass : u32 {
  Enclosure = 0x01000000,  ///< results tell it apart, as any other number; it groups nothing
  Character = 0x02000000,  ///< one character, as in a cell of a form; a whole word may come out as one letter. Begin
                           ///< one for every cell: an empty one between two filled ones leaves a blank, and several
                           ///< groups in a row are a word
  Word,                    ///< one word
  Line,                    ///< writing on one line
  Text,                    ///< any writing, as without groups; guides do not count
  None = 0xFFFFFFFF
};

/// One character that a box may hold: of a longer text the first counts. Scores lie between 0 and 1.
struct Alternative {
  const char* text;
  u32 length;
  f32 score;
};
static_assert(sizeof(void*) != 4 || sizeof(Alternative) == 12);

/// `host::Input` (host/engine.h) says what the guides' numbers mean.
template <class Coordinate>
struct InkInput {
  i32 (*resetInput)(Context&, Object*, i32 keep);  ///< `keep` keeps storage
  i32 (*setInputValue)(Context&, Object*, u32 flags);
  i32 (*beginInkGroup)(Context&, Object*, u32 kind);
  i32 (*endInkGroup)(Context&, Object*, u32 kind);
  i32 (*addTypedText)(Context&, Object*, const void* text, u32 length);
  i32 (*setInputCoordinate)(Context&, Object*, Coordinate dotsPerInch);
  i32 (*setGuideByGap)(Context&, Object*, Coordinate x, Coordinate top, Coordinate width, Coordinate gap);
  void* unused[4];
  i32 (*setGuideByKind)(Context&, Object*, u32 kind, Coordinate baseline, Coordinate third, Coordinate height);
  i32 (*setGuideRecord)(Context&, Object*, u32 lineCount, Coordinate firstBaseline, Coordinate spacing,
                        Coordinate height, Coordinate fourth, Coordinate fifth);
  /// Strides are in bytes, and y grows down.
  i32 (*addStroke)(Context&, Object*, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
  /// Later strokes have larger tags. They are for an analyzer alone: `host::Input::stroke` says what they cost.
  i32 (*addStrokeTagged)(Context&, Object*, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count,
                         u32 tag);
  i32 (*addTextAlternatives)(Context&, Object*, const Alternative*, u32 count, Coordinate x, Coordinate y,
                             Coordinate width, Coordinate height);
};
static_assert(sizeof(InkInput<f32>) == 16 * sizeof(void*));

/// Slot 0 is the full form's; slot k is the full form's slot k + 4.
template <class Coordinate>
struct ShortInkInput {
  i32 (*resetInput)(Context&, Object*, i32 keep);
  i32 (*setInputCoordinate)(Context&, Object*, Coordinate dotsPerInch);
  i32 (*setGuideByGap)(Context&, Object*, Coordinate x, Coordinate top, Coordinate width, Coordinate gap);
  void* unused[4];
  i32 (*setGuideByKind)(Context&, Object*, u32 kind, Coordinate baseline, Coordinate third, Coordinate height);
  i32 (*setGuideRecord)(Context&, Object*, u32 lineCount, Coordinate firstBaseline, Coordinate spacing,
                        Coordinate height, Coordinate fourth, Coordinate fifth);
  i32 (*addStroke)(Context&, Object*, const void* xs, i32 xStride, const void* ys, i32 yStride, i32 count);
};
static_assert(sizeof(ShortInkInput<f32>) == 10 * sizeof(void*));

}  // namespace tavorine
