// `StrokeDetector`: the family of those who tell marks from writing. A detector is given the strokes of a stretch of
// ink one by one, keeps an entry for each, and gives each a cost: about 1 or less says that it is such a mark. Entries
// are named by their position, which nothing checks. Lengths are compared with `scale`, the size of the writing.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/class_kit.h"
#include "tavorine/analysis.h"

namespace tavorine {

/// What a measure counts as when it cannot be taken, and what an inactive detector answers.
inline constexpr f64 UnlikeAMark = 1000;

struct StrokeDetector : Object {
  using Self = StrokeDetector;
  struct Methods {
    ObjectMethods object;
    void (*setParameters)(Context&, Self*, const f32* parameters);               // 2
    void (*clearStrokes)(Context&, Self*);                                       // 3
    i32 (*appendStroke)(Context&, Self*, const WideSequenceList*, u32 stroke);   // 4
    void (*clearSelection)(Context&, Self*);                                     // 5
    void (*selectStrokes)(Context&, Self*, u32 first, u32 last, u8 horizontal);  // 6
    void (*setStrokeValue)(Context&, Self*, u32 position, f32 value);            // 7
    f64 (*scoreStroke)(Context&, Self*, u32 position, i32* kind, f64 scale);     // 8
  };

  static constexpr u32 typeId = TypeId::StrokeDetector;
  bool init(Context&) { return true; }
  static const Methods table;

  const Methods& methods() const { return methodsOf(*this); }

  /// All analysis parameters, as the engine stores them. The entries must be made anew afterwards.
  void setParameters(Context& ctx, const f32* parameters) { methods().setParameters(ctx, this, parameters); }
  void clearStrokes(Context& ctx) { methods().clearStrokes(ctx, this); }
  /// All strokes are of one ink, which must stay as it is while they are scored.
  bool appendStroke(Context& ctx, const WideSequenceList* ink, u32 stroke) {
    return methods().appendStroke(ctx, this, ink, stroke) != 0;
  }
  void clearSelection(Context& ctx) { methods().clearSelection(ctx, this); }
  /// A mark is judged against the selected strokes. Selections add up; the last says which way the writing runs.
  void selectStrokes(Context& ctx, u32 first, u32 last, u8 horizontal) {
    methods().selectStrokes(ctx, this, first, last, horizontal);
  }
  /// How much the strokes around this one look like a character; negative: unknown.
  void setStrokeValue(Context& ctx, u32 position, f32 value) { methods().setStrokeValue(ctx, this, position, value); }
  /// `kind` may be null.
  f64 scoreStroke(Context& ctx, u32 position, i32* kind, f64 scale) {
    return methods().scoreStroke(ctx, this, position, kind, scale);
  }

  /// An inactive detector keeps no entries.
  bool isActive() const { return weight > 0; }

  f64 weight = 1;  ///< its costs are divided by this
};

/// The table of a detector that has all seven operations.
template <class T>
constexpr StrokeDetector::Methods detectorMethods() {
  return {
      .object = objectMethods<T>(),
      .setParameters = slot<&T::setParameters>,
      .clearStrokes = slot<&T::clearStrokes>,
      .appendStroke = slot<&T::appendStroke>,
      .clearSelection = slot<&T::clearSelection>,
      .selectStrokes = slot<&T::selectStrokes>,
      .setStrokeValue = slot<&T::setStrokeValue>,
      .scoreStroke = slot<&T::scoreStroke>,
  };
}

}  // namespace tavorine
