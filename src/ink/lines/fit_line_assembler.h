// `ParamGraph683`: the assembler that prices a text line by the empty bands between its segments and by their spread
// about a fitted straight line. Segments that the segmenter has just cut apart are dear to join again.
#pragma once

#include "core/object/stored_fields.h"
#include "ink/lines/intervals.h"
#include "ink/lines/line_assembler.h"

namespace tavorine {

class ParamGraph683 final : public LineAssembler<ParamGraph683> {
 public:
  static constexpr u32 typeId = TypeId::FitLineAssembler;

  struct Parameters {
    ParamGraph680* segmenter;  ///< taken over
    f32 textLineCost;
    f32 markedLineCost;              ///< of a line of one segment that begins or ends with a tagged stroke
    f32 adjacencyCost;               ///< of joining segments that were written one after the other
    f32 splitWeightX, splitWeightY;  ///< of the empty stretches along each axis
    f32 adjacentSplitWeight;         ///< of an empty band between such segments
    f32 spreadWeight, spreadNumerator, spreadCap;
    f32 fitLength;  ///< so much ink makes the fitted slope count in full; 0: no fit
  };

  bool init(Context&) { return true; }
  bool init(Context&, const ParamGraph683& source);
  bool init(Context&, const Parameters&);

  static constexpr u32 formatVersion = 257;
  template <class Form>
  bool storedForm(Form& form) {
    Parameters& p = params_;
    return form.object(segmenter_, ParamGraph680::familyId) &&
           storedNumbers(form, p.textLineCost, p.markedLineCost, p.adjacencyCost, p.splitWeightX) &&
           storedSince(form, 257, p.splitWeightY, p.splitWeightX) &&
           storedNumbers(form, p.adjacentSplitWeight, p.spreadWeight, p.spreadNumerator, p.spreadCap, p.fitLength);
  }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  friend LineAssembler;
  class Sums;
  bool reserveSums(Context& ctx, u32 segments) { return intervals_.reserve(ctx, segments); }
  static const f32* lineCostWithGuides() { return nullptr; }

  Parameters params_ = {};  ///< its segmenter is not read
  IntervalList intervals_;  ///< of the text line that is being priced, along it
};
static_assert(sizeof(void*) != 4 || sizeof(ParamGraph683::Parameters) == 44);

}  // namespace tavorine
