// Ink that was gone over several times has a path that says little about its shape. Drawn with a broad pen and traced
// again, it becomes outlines that do not depend on how the pen moved.
#pragma once

#include "candidate_models/ink/ink_mapping.h"
#include "engines/images/image_ink_tracer.h"
#include "engines/images/ink_rasterizer.h"

namespace tavorine {

struct GroupModel;

/// Must stay where it is once it is on.
class ImageRoundTrip {
 public:
  /// The outlines are scaled into a square of `side`; at most `strokeLimit` of them are kept, the longest.
  bool init(Context&, const GroupModel&, f32 side, u32 strokeLimit);
  bool isOn() const { return bool(tracer_); }

  /// For the caller to fill before a run.
  WideSequenceList& rasterInk() { return rasterInk_; }
  bool run(Context&, std::optional<WritingLine>);

  const PointSequenceList& outlines() const { return outlines_; }
  InkReference reference() const { return reference_; }

 private:
  std::optional<WritingLine> placeInImage(Context&, std::optional<WritingLine>);
  bool chooseOutlines(Context&);

  struct Outline {
    f64 length;
    u32 stroke;
  };

  WideSequenceList rasterInk_, tracedInk_;
  Array<u8, GrowExactly> image_;
  Owned<InkRasterizer> rasterizer_;
  Owned<ImageInkTracer> tracer_;
  f32 side_ = 0;
  u32 strokeLimit_ = 0;
  Array<Outline> chosen_;
  PointSequenceList outlines_;
  InkReference reference_;
};

}  // namespace tavorine
