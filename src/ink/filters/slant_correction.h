// `InkFilter588`: sets slanted writing upright. The slant is the mean angle of the steep steps of all strokes, weighted
// by their length. Each group is sheared about its centre, and shrinks by the cosine of that angle.
#pragma once

#include "ink/filters/filter_kit.h"

namespace tavorine {

/// In degrees from the vertical: the steps that count as steep.
struct SlantBlock {
  f32 lowestAngle = -30, highestAngle = 30;
};

struct SlantSettings {
  f32 minSlantAngle = -0.5235988f, maxSlantAngle = 0.5235988f;

  static SlantSettings of(const SlantBlock& block) {
    return {f32(radiansOf(block.lowestAngle)), f32(radiansOf(block.highestAngle))};
  }
  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form& form) {
    return storedNumbers(form, minSlantAngle, maxSlantAngle);
  }
};

class InkFilter588 final : public PlainFilter<InkFilter588, SlantSettings, SlantBlock> {
 public:
  static constexpr u32 typeId = TypeId::SlantFilter;

  bool apply(Context&, ProcessedInk&);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  f64 meanSlant(Context&, const ProcessedInk&) const;
};
static_assert(sizeof(InkFilter588::Parameters) == 8);

}  // namespace tavorine
