/*
 * Fills the constant table through which a host calls the component's text and maths functions.
 * Most entries are thin adapters that fit a function to the signature in the table and hold no
 * state; whatever they need comes from the context or the arguments.
 */
#include "core/engine_services.h"

#include <cmath>

#include "core/maths/fixed_maths.h"

namespace tavorine {

// Exponential, logarithm, square root, power, remainder and arc tangent go back to the host
// through `ctx.maths`, so they need a context whose maths table is set. Absolute value, cosine and
// tangent use the standard library, and the fixed-point entries ignore the context.
constinit const EngineServices::Statics EngineServices::statics = {
    .textToLabels = slot<&textToLabels>,
    .labelsToText = [](Context& ctx, const HostAlphabet& alphabet, const LabelBuffer& labels, TextBuffer& text) -> i32 {
      // Repacks the buffer as a pointer and a count; the labels are not copied here.
      return labelsToText(ctx, alphabet, {labels.data, labels.count}, text);
    },
    .forwardTextMethod9 = [](Context& ctx, const HostAlphabet& alphabet, Label label) -> i32 {
      return alphabet.labelTest(ctx, label);
    },
    .isArabicText = &isArabicText,
    .isAsciiDigitText = &isAsciiDigitText,
    .isArabicIndicDigitText = &isArabicIndicDigitText,
    .maths =
        {
            .mathExp = [](Context& ctx, f64 x) { return ctx.maths->hostExp(x); },
            .mathLog = [](Context& ctx, f64 x) { return ctx.maths->hostLog(x); },
            .mathSqrt = [](Context& ctx, f64 x) { return ctx.maths->hostSqrt(x); },
            .mathAbs = [](Context&, f64 x) { return std::fabs(x); },
            .mathSlot3 = [](Context& ctx, f64 a, f64 b) { return ctx.maths->hostPow(a, b); },
            .mathSlot4 = [](Context& ctx, f64 a, f64 b) { return ctx.maths->fmod(a, b); },
            .mathAtan2 = [](Context& ctx, f64 y, f64 x) { return ctx.maths->hostAtan2(y, x); },
            .fixedExp = [](Context&, i32 x, u32 shift, i32 bias) { return fixedExp(x, shift, bias); },
            .fixedTanh = [](Context&, i32 x, u32 shift) { return fixedTanh(x, shift); },
            .fixedSigmoid = [](Context&, i32 x, u32 shift) { return fixedSigmoid(x, shift); },
            .fixedLogTable = [](Context&, i32 k) { return fixedLogTable(k); },
            .fixedLog = [](Context&, i32 n) { return fixedLog(n); },
            .isqrt = [](Context&, u32 n) { return isqrt(n); },
            .mathCos = [](Context&, f64 x) { return std::cos(x); },
            .fastExp = &fastExp,
            .mathTan = [](Context&, f64 x) { return std::tan(x); },
        },
};

// Only the object methods are filled in; the alphabet slots keep their defaults.
constinit const HostAlphabet::Methods EngineServices::table = {.object = objectMethods<EngineServices>()};

}  // namespace tavorine
