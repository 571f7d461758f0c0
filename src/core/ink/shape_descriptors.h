// Finds strokes that draw a loop around another stroke, such as a circled dot. The set keeps its own copy of a growing
// ink and looks only at the strokes that were added since the last time.
#pragma once

#include "core/ink/ink_sequences.h"
#include "core/object/light_object.h"

namespace tavorine {

class ShapeDescriptorSet final : public LightObject {
 public:
  static const LightClassRecord record;
  bool init(Context&, InitCursor&) { return true; }

  /// Copies the strokes of a growing ink that have no descriptor yet. `computeShapeDescriptors` must follow before more
  /// are added.
  bool addPointSequencesToShapeSet(Context&, const PointSequenceList&);
  bool addWideSequencesToShapeSet(Context&, const WideSequenceList&);
  /// Describes the strokes that were added. On failure they stay to be described.
  bool computeShapeDescriptors(Context&);
  void resetShapeDescriptorSet();

  u32 describedSequenceCount() const { return descriptors_.count(); }
  /// The first stroke that the last computation described.
  u32 previousDescribedCount() const { return previousCount_; }
  /// How round the stroke's best loop is, up to 1 for a closed circle; 0 without a loop or with nothing in it.
  f32 shapeDescriptor(u32 stroke) const { return descriptors_[stroke]; }

 private:
  struct Loop {
    f64 score = 0;
    std::span<const Point<f32>> polygon;
  };
  void measureStroke(Context&, std::span<const Point<f32>> stroke);
  Loop bestLoop(Context&, std::span<const Point<f32>> stroke) const;
  bool surroundsOtherStroke(const Loop&, u32 stroke) const;

  WideSequenceList ink_;
  u32 previousCount_ = 0;
  Array<f32, GrowExactly> descriptors_;
  // Of the stroke at hand, for each point: the way to it, and the turning points on that way.
  Array<f32> lengths_;
  Array<i32> extrema_;
};

}  // namespace tavorine
