// SegmentNetworks: the networks that score the labels of a segment, one for each group of features, and what they read:
//
//   the group's features | the gap context, unless the network's tag has the bit 4 | with the bit 2: whether the
//   segment begins with a stroke, and whether it ends with one
#pragma once

#include "classifiers/common/label_networks.h"
#include "classifiers/segment/trace.h"
#include "resources/segment_resource.h"

namespace tavorine {

class SegmentNetworks {
 public:
  enum TagBit : u16 { ReadsBoundaries = 2, IgnoresContext = 4 };

  /// `options` are the recognizer's. Refuses networks that do not fit their inputs or the classes. The resource must
  /// outlive this.
  bool init(Context&, const SegmentClassifierResource&, u32 options, u32 contextLength);

  i32 mostStrokes() const { return features_.mostStrokes(); }
  /// Sets the inputs for positions [first, last]. False: more than `mostStrokes`, or no memory.
  bool load(Context&, const InkTrace&, i32 first, i32 last, std::span<const f32> context);
  /// The gap class stands for itself; the others share 1.
  void run(Context&);

  const LabelNetworks& networks() const { return networks_; }

 private:
  bool takePoints(Context&, const InkTrace&, i32 first, i32 last);
  void loadFeatures(Context&, u32 group);

  const SegmentClassifierResource* resource_ = nullptr;
  SegmentFeatures features_;
  LabelNetworks networks_;
  PointSequenceList points_;
};

}  // namespace tavorine
