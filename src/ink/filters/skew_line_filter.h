// `InkFilter586`: levels and scales each group by the four lines that the ink normaliser fits to the turning points of
// its strokes. The fewer there are, the less slope is believed.
#pragma once

#include "ink/filters/line_normalising.h"

namespace tavorine {

/// As the settings, with the slopes as angles in degrees.
struct SkewLineBlock {
  f32 targetBaseline = 0, targetHeight = 100;
  u8 skewOption = 1, minExtrema = 10, fullBoundExtrema = 10;
  f32 lowestAngle = -90, highestAngle = 90;
  u8 normalizeSize = 1;
};

struct SkewLineSettings {
  f32 targetBaseline = 0, targetHeight = 100;
  u8 skewOption = 1;         ///< the ends of strokes count as turning points
  u8 minExtrema = 10;        ///< with fewer no lines are fitted
  u8 fullBoundExtrema = 10;  ///< with so many the slope may reach its bounds
  f32 minSlope = -SlopeOfRightAngle, maxSlope = SlopeOfRightAngle;
  u8 normalizeSize = 1;

  static SkewLineSettings of(const SkewLineBlock& b) {
    return {b.targetBaseline,
            b.targetHeight,
            b.skewOption,
            b.minExtrema,
            b.fullBoundExtrema,
            slopeOfAngle(b.lowestAngle),
            slopeOfAngle(b.highestAngle),
            b.normalizeSize};
  }
  static constexpr u32 formatVersion = 258;
  template <class Form>
  bool storedForm(Form& form) {
    return addedIn(form, 257, targetBaseline, targetHeight, skewOption) &&
           addedIn(form, 258, minSlope, maxSlope, minExtrema, fullBoundExtrema, normalizeSize);
  }
};

class InkFilter586 final : public LineNormalisingFilter<InkFilter586, SkewLineSettings, SkewLineBlock> {
 public:
  static constexpr u32 typeId = TypeId::SkewLineFilter;

  bool estimate(Context&, const WideSequenceList&, u32 first, u32 end, u32 inputFlags, EstimatedLines&) const;

  static const Methods table;
  static const InterfaceEntry interfaces[];
};
static_assert(sizeof(InkFilter586::Parameters) == 24);

}  // namespace tavorine
