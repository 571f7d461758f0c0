// `InkFilter641`: finds the line of characters that came one by one, written as groups of their own or typed into
// boxes. One character shows no line, but a run of them does: a segmenter groups their boxes, and an `InkFilter587`
// fits the line to what they were recognised as.
#pragma once

#include "ink/filters/character_line_filter.h"
#include "ink/lines/spread_line_segmenter.h"

namespace tavorine {

class InkFilter641 final : public InkFilter {
 public:
  static constexpr u32 typeId = TypeId::LineGroupingFilter;
  static constexpr u32 wrongBlockError = ErrorInvalidArgument;

  /// Both are taken over, unless the block is refused.
  struct Parameters {
    ParamGraph680* lineModel;
    InkFilter587* lineFitter;
  };

  bool init(Context&) { return true; }
  bool init(Context&, const InkFilter641& source);
  bool init(Context&, const Parameters&);

  bool reset(Context&, i32) { return true; }
  bool apply(Context&, ProcessedInk&);

  static constexpr u32 formatVersion = 265;
  template <class Form>
  bool storedForm(Form& form) {
    constexpr u32 InlineVersion = 259;
    if constexpr (Form::reading) {
      if (form.version < 265 && !readInlineSegmenter(form, InlineVersion, lineModel_)) return false;
    }
    return (form.version < 265 || form.object(lineModel_, ParamGraph680::familyId)) &&
           form.object(lineFitter_, InkFilter587::typeId);
  }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  Owned<ParamGraph680> lineModel_;
  Owned<InkFilter587> lineFitter_;
};
static_assert(sizeof(void*) != 4 || sizeof(InkFilter641::Parameters) == 8);

}  // namespace tavorine
