// `StrokeGroupAnalyzer` describes ink by the geometric shapes in it. The ink is resampled and brought to a fixed number
// of groups; for every subset of the groups that is not empty, a line, an ellipse, a triangle, a quadrilateral and a
// pair of lines are fitted. The Q10 vector has the constant 1 and then, subset by subset, the values that a mask
// selects. The cost doubles with every group.
#pragma once

#include "core/maths/numbers.h"
#include "core/object/light_object.h"
#include "engines/shapes/shape_fitter.h"
#include "engines/shapes/stroke_groups.h"

namespace tavorine {

class StrokeGroupAnalyzer final : public LightObject {
 public:
  /// Without any bit of `AnyMode` there are no groups. With neither order there are, but their records stay empty.
  enum Mode : u16 { StrokeOrder = 1, RandomOrder = 2, AnyMode = 15 };
  static constexpr u32 AllValues = 0xFFFFE07F;  ///< the other bits of a mask lengthen the vector by zeros

  static const LightClassRecord record;
  bool init(Context&, InitCursor&) { return true; }

  /// `maxSubsetSize` must lie from 1 to the group count, and limits nothing. The vector must count in 15 bits.
  bool setupStrokeGroupAnalyzer(Context&, u16 flags, u32 groupFeatureMask, i32 targetPointCount, i16 groupCount,
                                i16 maxSubsetSize);
  void resetStrokeGroupAnalyzer() { clearPointSequenceList(resampledInk_); }
  i16 groupFeatureCount() const;
  static constexpr i16 groupFeatureScale() { return OneQ10; }

  /// Strokes [first, end).
  bool computeGroupGeometry(Context&, const PointSequenceList* ink, i32 first, i32 end);
  /// Nothing for a null `out`. With both `lows` and `highs`, each value is stretched so that these become -1 and 1.
  void writeGroupFeatures(const i16* lows, const i16* highs, i16* out) const;
  /// Small subsets first, those of one size in lexicographic order.
  std::span<const SubsetRecord> records() const { return records_; }

 private:
  static constexpr u32 MostGroups = 15;
  void orderGroups();
  void fitSubsets(Context&);

  u16 flags_ = 0;
  u32 groupFeatureMask_ = 0, groupCount_ = 0;
  i32 targetPointCount_ = 0;
  u32 randomState_ = 0;
  u8 groupOrder_[MostGroups] = {};
  PointSequenceList resampledInk_;
  StrokeGroups groups_;
  ShapeFitter fitter_;
  Array<SubsetRecord, GrowExactly> records_;
};

}  // namespace tavorine
