// `ParamGraph609`: the assembler that prices a text line by how far the centres of its segments drift apart, and by how
// much its thickness differs from that of one line of writing.
#pragma once

#include "ink/lines/line_assembler.h"
#include "ink/lines/spread_line_segmenter.h"

namespace tavorine {

class ParamGraph609 final : public LineAssembler<ParamGraph609> {
 public:
  static constexpr u32 typeId = TypeId::DriftLineAssembler;

  struct Parameters {
    f32 textLineCost = 1, driftWeight = 0.97f, thicknessWeight = 11;
    ParamGraph680* segmenter = nullptr;  ///< taken over
  };

  bool init(Context&) { return true; }
  bool init(Context&, const ParamGraph609& source);
  bool init(Context&, const Parameters&);

  static constexpr u32 formatVersion = 265;
  template <class Form>
  bool storedForm(Form& form) {
    if constexpr (Form::reading) {
      if (form.version < 265 && !readInlineSegmenter(form, form.version, segmenter_)) return false;
      if (form.version < 259) {
        params_ = {};
        return true;
      }
    }
    return (form.version < 265 || form.object(segmenter_, ParamGraph680::familyId)) &&
           storedNumbers(form, params_.textLineCost, params_.driftWeight, params_.thicknessWeight);
  }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  friend LineAssembler;
  class Sums;
  bool reserveSums(Context&, u32) { return true; }
  static const f32* lineCostWithGuides();

  Parameters params_;  ///< its segmenter is not read
};
static_assert(sizeof(void*) != 4 || sizeof(ParamGraph609::Parameters) == 16);

/// The segmenter's cost of a line when there are guide lines: it may cut more readily, since they tell what to join.
inline constexpr f32 LineCostWithGuides = 1.2f;

}  // namespace tavorine
