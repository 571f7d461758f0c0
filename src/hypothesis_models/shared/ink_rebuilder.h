// Builds a new processed ink beside the old one, remembering for each new point which old one it stands for, and then
// hands both to the ink processor. Until then, and after any failure, the processor's ink is as it was.
#pragma once

#include "families/processed_ink_view.h"

namespace tavorine {

class InkRebuilder {
 public:
  explicit InkRebuilder(const WideSequenceList& old) : old_(old) {}

  /// Room for the old ink and so many points more; saves growing.
  bool reserve(Context&, u32 morePoints);

  /// The old strokes from `first` to before `end`, as they are.
  bool copyStrokes(Context&, u32 first, u32 end);
  /// A new stroke without points.
  bool openStroke(Context& ctx) { return openWideSequence(ctx, ink); }
  /// To the last stroke. `origin` counts the points of all old strokes.
  bool appendPoint(Context&, Point<f32> point, u32 origin);
  /// The same for the old points from `first` to before `end`.
  bool copyPoints(Context&, u32 first, u32 end);

  /// Once. The old ink is gone after a success.
  bool commit(Context& ctx, const ProcessedInkView& view) { return view.replaceInk(ctx, &ink, &origins, nullptr); }

  WideSequenceList ink;
  Array<u32> origins;  ///< one for each point of `ink`

 private:
  const WideSequenceList& old_;
};

}  // namespace tavorine
