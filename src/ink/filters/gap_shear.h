// `InkFilter589`: sets slanted writing upright by what was recognised in it. Upright characters have the widest gaps,
// so it tries a range of shears, each a pass over all points, and takes the mean of the best one and of the slant of
// the steep steps. A shear t moves a point by -t for each unit that it lies below the base line.
#pragma once

#include "ink/filters/filter_kit.h"

namespace tavorine {

/// As the settings, with the angles in degrees.
struct GapShearBlock {
  u8 minShearGaps = 3, fullShearGaps = 8;
  f32 minLabelFactor = 0.5f, labelShareScale = 0.8f;
  f32 lowestAngle = -30, highestAngle = 30, angleStep = 1;
};

struct GapShearSettings {
  u8 minShearGaps = 3, fullShearGaps = 8;  ///< from so many gaps to so many the range opens
  f32 minLabelFactor = 0.5f;               ///< the share of the range that is searched without any small letter
  f32 labelShareScale = 0.8f;              ///< the share of small letters that opens all of it
  f32 minShearAngle = -0.5235988f, maxShearAngle = 0.5235988f, shearAngleStep = 0.017453292f;
  f32 minShear = -0.57735026f, maxShear = 0.57735026f, shearStep = 0.019245008f;  ///< derived from the angles

  static GapShearSettings of(const GapShearBlock&);
  void deriveShears();

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    const bool complete = storedNumbers(form, minShearGaps, fullShearGaps, minLabelFactor, labelShareScale,
                                        minShearAngle, maxShearAngle, shearAngleStep);
    if (Form::reading && complete) deriveShears();
    return complete;
  }
};

class InkFilter589 final : public PlainFilter<InkFilter589, GapShearSettings, GapShearBlock> {
 public:
  static constexpr u32 typeId = TypeId::GapShearFilter;

  bool apply(Context&, ProcessedInk&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
};
static_assert(sizeof(InkFilter589::Parameters) == 24);

}  // namespace tavorine
