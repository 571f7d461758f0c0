// The numbers that the networks of the alphabetic ink classifier read: the features of a segment, and those of a pair
// of strokes, which tell whether both belong to the same letter.
#pragma once

#include "classifiers/common/segment_features.h"
#include "resources/alphabetic_ink_resource.h"

namespace tavorine {

class NetworkInputs {
 public:
  /// `options` are the recognizer's; they may turn groups of features off.
  bool init(Context&, const ClassifierResource514&, u32 options);

  /// Strokes [first, end) as one segment; `extent` is the sum of theirs. False: too many strokes, or no memory.
  bool readSegment(Context& ctx, const WideSequenceList& ink, u32 first, u32 end, const StrokeExtent& extent) {
    return features_.read(ctx, ink, first, end, extent);
  }
  const SegmentFeatures& features() const { return features_; }

  struct Stroke {
    std::span<const Point<f32>> points;
    StrokeExtent extent;
  };
  /// `a` was written before `b`.
  bool readPair(Context&, const Stroke& a, const Stroke& b);
  std::span<const i16> pairVector() const { return {pairVector_, pairLength_}; }
  i16 pairScale() const { return features_.extractor().scale(); }

 private:
  SegmentFeatures features_;
  PointSequenceList fitted_;  ///< of a pair
  i16 pairVector_[33] = {};   ///< the constant and one for each bit of a mask
  u32 pairLength_ = 0;
};

}  // namespace tavorine
