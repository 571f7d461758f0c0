// What the component does for its host: the class above the host's alphabets, and the table of text and maths services
// that comes with it. Component code calls the functions behind the table directly.
#pragma once

#include "core/labels/text_services.h"
#include "core/object/class_kit.h"

namespace tavorine {

/// Also the table of a static type of its own.
struct MathsServices {
  f64 (*mathExp)(Context&, f64);
  f64 (*mathLog)(Context&, f64);
  f64 (*mathSqrt)(Context&, f64);
  f64 (*mathAbs)(Context&, f64);
  f64 (*mathSlot3)(Context&, f64, f64);  ///< a to the power of b
  f64 (*mathSlot4)(Context&, f64, f64);  ///< the remainder of a / b
  f64 (*mathAtan2)(Context&, f64 y, f64 x);
  i32 (*fixedExp)(Context&, i32 x, u32 shift, i32 bias);
  i32 (*fixedTanh)(Context&, i32 x, u32 shift);
  i32 (*fixedSigmoid)(Context&, i32 x, u32 shift);
  i32 (*fixedLogTable)(Context&, i32 k);
  i32 (*fixedLog)(Context&, i32 n);
  u32 (*isqrt)(Context&, u32 n);
  f64 (*mathCos)(Context&, f64);
  f64 (*fastExp)(Context&, f64);
  f64 (*mathTan)(Context&, f64);
};
static_assert(offsetof(MathsServices, fixedExp) == 7 * sizeof(void*));
static_assert(offsetof(MathsServices, mathCos) == 13 * sizeof(void*));

class EngineServices final : public Object {
 public:
  static constexpr u32 typeId = 41;

  struct Statics {
    i32 (*textToLabels)(Context&, HostAlphabet&, const TextRef&, i32 strict, LabelBuffer&);
    i32 (*labelsToText)(Context&, const HostAlphabet&, const LabelBuffer&, TextBuffer&);
    i32 (*forwardTextMethod9)(Context&, const HostAlphabet&, Label);  ///< whether the label has case variants
    i32 (*isArabicText)(Context&, const HostAlphabet&, Label);
    i32 (*isAsciiDigitText)(Context&, const HostAlphabet&, Label);
    i32 (*isArabicIndicDigitText)(Context&, const HostAlphabet&, Label);
    MathsServices maths;
  };
  static const Statics statics;
  static const HostAlphabet::Methods table;

  bool init(Context&) { return true; }

  /// An alphabet's seven designated labels, none of them set.
  Label designatedLabels[7] = {LabelNone, LabelNone, LabelNone, LabelNone, LabelNone, LabelNone, LabelNone};
};
static_assert(offsetof(EngineServices::Statics, maths) == 6 * sizeof(void*));
static_assert(sizeof(EngineServices::Statics) == 22 * sizeof(void*));

}  // namespace tavorine
