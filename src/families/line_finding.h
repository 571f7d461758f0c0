// Lines are found in two steps. A segmenter (`ParamGraph680`) cuts the strokes, in the order of writing, into runs that
// each lie on one line. An assembler (`ParamGraph682`) sorts these runs by their place and joins those that share a
// line, such as a word and the dots that were put on it later.
#pragma once

#include "core/ink/geometry.h"
#include "families/labels.h"
#include "tavorine/host_types.h"
#include "tavorine/ink_input.h"

namespace tavorine {

struct ProcessedInk;

/// Strokes that were written one after the other on one line.
struct LineSegment {
  u32 first, last;  ///< inclusive, counted from the first stroke that the segmenter was given
  Moments moments;  ///< weighted by length
  f64 minX, maxX, minY, maxY;
  f64 meanX, meanY;  ///< filled by the assembler
  u8 horizontal;     ///< the writing runs along x
  f64 cost;          ///< of this line and all after it
  LineSegment* next;
};
static_assert(sizeof(LineSegment) == 128);

/// The elements from `first` to `last` of an array of segments that is sorted across the direction of writing.
struct TextLine {
  LineSegment* first;
  LineSegment* last;
  u8 horizontal;
  f64 cost;  ///< of this text line and all after it
  TextLine* next;
};

/// How many segments or text lines a chain has.
template <class Line>
u32 countLines(const Line* line) {
  u32 count = 0;
  for (; line; line = line->next) count++;
  return count;
}

struct ParamGraph680 : Object {
  using Self = ParamGraph680;
  struct Methods {
    ObjectMethods object;
    void (*reset)(Context&, Self*);                                          // 2
    void (*setStrokeClass)(Context&, Self*, InkGroupClass);                  // 3
    i32 (*addStroke)(Context&, Self*, const WideSequenceList*, u32 stroke);  // 4
    i32 (*findLines)(Context&, Self*, f64 first, f64 size);                  // 5
    u32 (*lineCount)(Context&, Self*);                                       // 6
    LineSegment* (*firstLine)(Context&, Self*);                              // 7
    u8 (*horizontalPassEnabled)(Context&, Self*);                            // 8
    f32 (*ownerValue)(Context&, Self*);                                      // 9, may be null
    f32 (*lineCost)(Context&, Self*);                                        // 10
    void (*setLineCost)(Context&, Self*, f32);                               // 11
  };

  static constexpr u32 familyId = TypeId::LineSegmenter;

  const Methods& methods() const { return methodsOf(*this); }

  /// Forgets the strokes.
  void reset(Context& ctx) { methods().reset(ctx, this); }
  /// No cost depends on it.
  void setStrokeClass(Context& ctx, InkGroupClass strokeClass) { methods().setStrokeClass(ctx, this, strokeClass); }
  bool addStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
    return methods().addStroke(ctx, this, ink, stroke) != 0;
  }
  /// Takes the two size estimates of the ink; the second is the unit of all lengths.
  bool findLines(Context& ctx, f64 first, f64 size) { return methods().findLines(ctx, this, first, size) != 0; }
  u32 lineCount(Context& ctx) { return methods().lineCount(ctx, this); }
  /// Valid until the next `findLines` or `reset`.
  LineSegment* firstLine(Context& ctx) { return methods().firstLine(ctx, this); }
  u8 horizontalPassEnabled(Context& ctx) { return methods().horizontalPassEnabled(ctx, this); }
  /// What one more line costs.
  f32 lineCost(Context& ctx) { return methods().lineCost(ctx, this); }
  void setLineCost(Context& ctx, f32 cost) { methods().setLineCost(ctx, this, cost); }

  u32 firstStroke = 0;  ///< the number in the ink of the first stroke since the last reset
};
static_assert(sizeof(ParamGraph680::Methods) == 12 * sizeof(void*));

struct ParamGraph682 : Object {
  using Self = ParamGraph682;
  using LineCost = f64 (*)(Context&, Self*, const ProcessedInk&, const LineSegment* all, u32 i, u32 j, const u8* mask,
                           f64 unit);
  struct Methods {
    ObjectMethods object;
    void (*reset)(Context&, Self*);                                                                           // 2
    void (*setStrokeClass)(Context&, Self*, InkGroupClass);                                                   // 3
    i32 (*addStroke)(Context&, Self*, const WideSequenceList*, u32 stroke);                                   // 4
    i32 (*assembleLines)(Context&, Self*, ProcessedInk&, u32 guideCount, f64 guideOrigin, f64 guideSpacing);  // 5
    u32 (*textLineCount)(Context&, Self*);                                                                    // 6
    TextLine* (*firstTextLine)(Context&, Self*);                                                              // 7
    ParamGraph680* (*segmenter)(Context&, Self*);                                                             // 8
    LineCost horizontalLineCost;                                                                              // 9
    LineCost verticalLineCost;                                                                                // 10
  };

  static constexpr u32 familyId = TypeId::LineAssembler;

  const Methods& methods() const { return methodsOf(*this); }

  /// These three go to its segmenter.
  void reset(Context& ctx) { methods().reset(ctx, this); }
  void setStrokeClass(Context& ctx, InkGroupClass strokeClass) { methods().setStrokeClass(ctx, this, strokeClass); }
  bool addStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
    return methods().addStroke(ctx, this, ink, stroke) != 0;
  }
  /// With guide lines each text line sits on one of them, later ones further down. `guideOrigin` is the first base
  /// line.
  bool assembleLines(Context& ctx, ProcessedInk& ink, u32 guideCount, f64 guideOrigin, f64 guideSpacing) {
    return methods().assembleLines(ctx, this, ink, guideCount, guideOrigin, guideSpacing) != 0;
  }
  u32 textLineCount(Context& ctx) { return methods().textLineCount(ctx, this); }
  /// Valid until the next `assembleLines`.
  TextLine* firstTextLine(Context& ctx) { return methods().firstTextLine(ctx, this); }
  /// Null when it has not been loaded.
  ParamGraph680* segmenter(Context& ctx) { return methods().segmenter(ctx, this); }
  /// The price of segments i to j as one text line. `mask` is null, or not 0 for each segment that is left out.
  /// -1: no memory.
  f64 horizontalLineCost(Context& ctx, const ProcessedInk& ink, const LineSegment* all, u32 i, u32 j, const u8* mask,
                         f64 unit) {
    return methods().horizontalLineCost(ctx, this, ink, all, i, j, mask, unit);
  }
  f64 verticalLineCost(Context& ctx, const ProcessedInk& ink, const LineSegment* all, u32 i, u32 j, const u8* mask,
                       f64 unit) {
    return methods().verticalLineCost(ctx, this, ink, all, i, j, mask, unit);
  }
};
static_assert(sizeof(ParamGraph682::Methods) == 11 * sizeof(void*));

}  // namespace tavorine
